#include "SettingsPages.h"

#include <algorithm>
#include <cctype>

#include "Markdown.h"

namespace {

constexpr char kUsage[] =
    "`Config` reads a setting by its name and writes it with `Name=Value`. Names and booleans\n"
    "(`True`, `Yes`, `1`) may have any case. Unknown names answer -1. A value loses the blanks at "
    "its\n"
    "ends, and then a quote at each end: as `Name=\"Value\"`, any password arrives as it is.\n";

bool HasConfig(const ComponentType& type) {
    return std::ranges::any_of(type.methods, [](const MethodRow& row) {
        return row.name != nullptr && std::string_view(row.name) == "Config";
    });
}

bool HasNamedRows(const SettingTable* table) {
    return std::ranges::any_of(table->rows, [](const auto& row) { return !row.name.empty(); });
}

// "EDI readers" is edi-readers.md.
std::string FileName(const SettingTable& table) {
    std::string name;
    for (const char c : std::string_view(table.name)) {
        name += std::isalnum(static_cast<unsigned char>(c)) != 0 ? ToLowerAscii(c) : '-';
    }
    return name + ".md";
}

std::string DefaultCell(const SettingDefault& initial) {
    return initial.kind == SettingDefault::Kind::Value ? ValueCell(initial.text)
                                                       : Cell(initial.text);
}

}  // namespace

SettingsPages::SettingsPages(std::span<const ComponentType* const> components) {
    for (const ComponentType* type : components) {
        std::vector<const SettingTable*>& tables = tables_[type];
        if (HasConfig(*type)) {
            tables = ListSettingTables(*type->create());
            std::erase_if(tables, std::not_fn(HasNamedRows));
        }
        for (const SettingTable* table : tables) {
            users_[table].push_back(type);
        }
    }
}

std::string SettingsPages::Section(const ComponentType& type) const {
    const std::vector<const SettingTable*>& tables = tables_.at(&type);
    if (tables.empty()) {
        return "";
    }
    std::string text = std::string("\n## Settings\n\n") + kUsage +
                       "Where several of these tables have a name, the first one holds.\n";
    bool inList = false;
    for (const SettingTable* table : tables) {
        const std::string name = table->name;
        if (IsShared(table)) {
            text += inList ? "" : "\n";
            text += "- [" + name + "](../settings/" + FileName(*table) + ")\n";
        } else {
            text += "\n### " + name + "\n" + Rows(*table);
        }
        inList = IsShared(table);
    }
    return text;
}

std::vector<SettingsPages::SharedPage> SettingsPages::SharedPages() const {
    std::vector<SharedPage> pages;
    for (const auto& [table, users] : users_) {
        if (!IsShared(table)) {
            continue;
        }
        std::string head = "# Settings: " + std::string(table->name) +
                           "\n\nWritten by `scripts/describe` from a table that these components "
                           "share:";
        for (const ComponentType* user : users) {
            const std::string name = user->name;
            head += "\n[" + name + "](../components/" + name + ".md)";
            head += user == users.back() ? ".\n\n" : ",";
        }
        pages.push_back({FileName(*table), head + kUsage, Rows(*table)});
    }
    return pages;
}

std::string SettingsPages::Rows(const SettingTable& table) const {
    std::string text = "\n| Setting | Default | Meaning |\n|---|---|---|\n";
    for (const SettingRow& row : table.rows) {
        if (!row.name.empty()) {
            text += "| `" + std::string(row.name) + "` | " + DefaultCell(row.initial) + " | " +
                    Cell(Summary(table, row)) + " |\n";
        }
    }
    return text;
}

// A row that only changes a default borrows the words of a table behind its own.
std::string SettingsPages::Summary(const SettingTable& table, const SettingRow& row) const {
    const std::vector<const SettingTable*>& tables = tables_.at(users_.at(&table).front());
    for (auto next = std::ranges::find(tables, &table); next != tables.end(); ++next) {
        for (const SettingRow& other : (*next)->rows) {
            if (other.name == row.name && *other.summary != '\0') {
                return other.summary;
            }
        }
    }
    return "";
}

// Writes what hosts read about the components, from the tables that the components run on: the last
// section of the C header and its version, one reference page per component in DOCS/components, and
// one per shared table of settings in DOCS/settings. Each page has a marked place whose text is
// kept.
//
//     describe [--check] HEADER DOCS
//
// With --check nothing is written; files that would change are named, and the result is 1.
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <string>
#include <string_view>

#include "Markdown.h"
#include "SettingsPages.h"
#include "component/Components.h"
#include "platform/network/address.h"

namespace {

// The text between these two marks in the header is replaced on each run, while the marks stay.
// They are searched for byte by byte, including the line end, so an edited mark makes the program
// stop with 2.
constexpr std::string_view kSectionStart =
    "/* --- Components, written by scripts/describe --- */\n";
constexpr std::string_view kSectionEnd = "/* --- End of the components --- */\n";
constexpr std::string_view kHandwrittenStart =
    "<!-- handwritten: scripts/describe keeps the text from here -->\n";
constexpr std::string_view kHandwrittenEnd = "<!-- handwritten: to here -->\n";

bool IsUpper(char c) {
    return c >= 'A' && c <= 'Z';
}
bool IsLower(char c) {
    return c >= 'a' && c <= 'z';
}

// Whether a new word starts at the position: BUILD_DOM, SSL_CERT_ENCODED, X12_FILE. Two capitals
// don't make an acronym with a word behind it (XPATH), nor does its plural (MESSAGE_UIDS).
bool StartsWord(std::string_view name, std::size_t at) {
    if (at == 0 || !IsUpper(name[at])) {
        return false;
    }
    // A capital after a small letter or a digit starts a word: the D in BuildDOM, the F in
    // X12File.
    if (!IsUpper(name[at - 1])) {
        return true;
    }
    const std::string_view rest = name.substr(at + 1);
    // In MessageUIDs the D is followed by a lone s, so the s counts as a plural and the D starts
    // no word. An s with another small letter behind it begins ordinary text.
    const bool plural = rest.starts_with('s') && (rest.size() == 1 || !IsLower(rest[1]));
    // In SSLCert the C follows two capitals and has a small letter behind it, which gives
    // SSL_CERT. In XPath the P is at position 1, so the first test fails and the name stays whole.
    return at >= 2 && IsUpper(name[at - 2]) && !rest.empty() && IsLower(rest[0]) && !plural;
}

std::string UpperCase(std::string_view name) {
    std::string result;
    for (const char c : name) {
        result += ToUpperAscii(c);
    }
    return result;
}

std::string InWords(std::string_view name) {
    std::string result;
    for (std::size_t i = 0; i < name.size(); ++i) {
        result += StartsWord(name, i) ? "_" : "";
        result += ToUpperAscii(name[i]);
    }
    return result;
}

// --- The header ---

void PutVersion(std::string& header) {
    static constexpr struct {
        std::string_view name;
        int number;
    } kNumbers[] = {{"#define QUORVELEDI_VERSION_MAJOR ", VERSION_MAJOR},
                    {"#define QUORVELEDI_VERSION_MINOR ", VERSION_MINOR},
                    {"#define QUORVELEDI_VERSION_PATCH ", VERSION_PATCH}};
    for (const auto& [name, number] : kNumbers) {
        // A define that the header lacks is passed over without a message. Where it is found,
        // everything from the number to the end of the line is replaced, including a remark behind
        // it.
        if (std::size_t at = header.find(name); at != std::string::npos) {
            at += name.size();
            header.replace(at, header.find('\n', at) - at, std::to_string(number));
        }
    }
}

std::string HeaderSection() {
    std::string text;
    for (const ComponentType* type : Components()) {
        // The component's name is put in capitals without being split, so XmlReader would give
        // XMLREADER, while the names of its members are split into words.
        const std::string prefix = "    QUORVELEDI_" + UpperCase(type->name) + "_";
        std::string constants;
        const auto add = [&](const char* kind, const char* name, int id) {
            constants += prefix + kind + InWords(name) + " = " + std::to_string(id) + ",\n";
        };
        for (const PropertyRow& row : type->properties) {
            add("", row.name, row.id);
        }
        for (const MethodRow& row : type->methods) {
            // A method row without a name gets no constant here and no line in the reference page,
            // so its id stays unmentioned in both.
            if (row.name != nullptr) {
                add("DO_", row.name, row.id);
            }
        }
        // Events carry no id in their table; their number is their place in it, from 1. EventTable
        // counts the same way, and the two must agree. An event put in before others changes the
        // numbers of those behind it.
        int index = 0;
        for (const EventType* event : type->events) {
            add("ON_", event->name, ++index);
        }
        text += "\nQUORVELEDI_COMPONENT(" + std::string(type->name) + ")\n";
        // C allows no empty enum, so a component without constants gets just the line with the
        // macro.
        text += constants.empty() ? "" : "enum {\n" + constants + "};\n";
    }
    return text + "\n";
}

// --- The reference pages ---

const char* KindName(ValueKind kind) {
    // Indexed by the value of the enum, so the order here has to follow the order there. A new
    // kind needs its name at the same place, or the lookup reads the wrong entry or runs past the
    // end.
    static constexpr const char* kNames[] = {"",        "text",           "bytes", "integer",
                                             "boolean", "64-bit integer", "stream"};
    return kNames[static_cast<std::size_t>(kind)];
}

const char* KindName(EventParameterKind kind) {
    // Tied to its enum by position in the same way as the names above.
    static constexpr const char* kNames[] = {"",
                                             "text",
                                             "bytes",
                                             "integer",
                                             "boolean",
                                             "64-bit integer",
                                             "integer, in/out",
                                             "boolean, in/out",
                                             "text, in/out",
                                             "bytes, in/out"};
    return kNames[static_cast<std::size_t>(kind)];
}

// The first cells of a row: a property, method or event, and below it its constant in the header.
std::string NameCells(int id, const char* name, const char* constantStart) {
    return "| " + std::to_string(id) + " | `" + name + "`<br>`" + constantStart + InWords(name) +
           "` | ";
}

std::string ReadCell(const ComponentType& type, const PropertyRow& row) {
    // A fresh instance for each call, so that nothing but its construction has shaped the value.
    // It lives until the cell has been made, as the value may point into it.
    const std::unique_ptr<ObjectBase> engine = type.create();
    Value value;
    // A property that can't be read at index 0 gets an empty cell instead of stopping the run.
    if (row.get(*engine, 0, value) != 0) {
        return "";
    }
    switch (row.kind) {
        case ValueKind::Text:
            return ValueCell(value.text);
        case ValueKind::Bytes:
            // Bytes may contain zeros, so their length is taken from the value and not from a
            // terminator.
            return ValueCell({value.text, static_cast<std::size_t>(value.length)});
        case ValueKind::Boolean:
            return value.number != 0 ? "`true`" : "`false`";
        default:
            return ValueCell(std::to_string(value.number));
    }
}

// What a new instance answers, or why no such text can stand here. An indexed property has no value
// before the host adds an entry.
std::string DefaultCell(const ComponentType& type, const PropertyRow& row) {
    // Comes first because the calls below go through row.get, which is null for a property that
    // can only be written.
    if (row.set == nullptr || row.get == nullptr) {
        return row.set == nullptr ? "read only" : "write only";
    }
    if (row.range != nullptr) {
        return "";
    }
    const std::string cell = ReadCell(type, row);
    std::string machine;
    // The machine's name would make the page differ from one computer to the next, and --check
    // would then fail on all but the one that wrote it.
    if (platform::HostName(&machine) == 0 && cell == ValueCell(machine)) {
        return "the machine's name";
    }
    // Reads a second new instance. If the two answers differ, the value is made anew for each
    // instance, and printing it would change the page on every run.
    return cell == ReadCell(type, row) ? cell : "a new one";
}

std::string PropertyTable(const ComponentType& type) {
    std::string text =
        "\n## Properties\n\n| Id | Property, constant | Type | Default | Meaning |\n"
        "|---|---|---|---|---|\n";
    for (const PropertyRow& row : type.properties) {
        text += NameCells(row.id, row.name, "") + KindName(row.kind) +
                (row.range == nullptr ? "" : ", indexed") + " | " + DefaultCell(type, row) + " | " +
                row.summary + " |\n";
    }
    return text;
}

// The lists of what properties take.
std::string ValueTables(const ComponentType& type) {
    std::string text;
    for (const PropertyRow& row : type.properties) {
        // Just the properties with a list of values get a table of their own; values is a function
        // that returns the list.
        if (row.values == nullptr) {
            continue;
        }
        text += "\n### Values of " + std::string(row.name) + "\n\n| Value | Meaning |\n|---|---|\n";
        for (const ListedValue& value : row.values()) {
            text += "| " + ValueCell(value.value) + " | " + Cell(value.meaning) + " |\n";
        }
    }
    return text;
}

std::string MethodTable(const ComponentType& type) {
    std::string text =
        "\n## Methods\n\nThe numbers are places in the argument array.\n\n"
        "| Id | Method, constant | Arguments | Results | Effect |\n|---|---|---|---|---|\n";
    for (const MethodRow& row : type.methods) {
        if (row.name == nullptr) {
            continue;
        }
        // Arguments go into the first list, results into the second. Both keep their place in the
        // shared array, so numbers may skip: with a result at place 1, the arguments can read 0
        // and 2.
        std::string lists[2];
        for (int i = 0; i < row.argumentCount; ++i) {
            const MethodArgument& argument = row.arguments[i];
            std::string& list = lists[argument.isResult ? 1 : 0];
            const char* name = row.argumentNames[i] == nullptr ? "" : row.argumentNames[i];
            list += (list.empty() ? "" : ", ") + std::to_string(i) + " " + name + " (" +
                    KindName(argument.kind) + ")";
        }
        text += NameCells(row.id, row.name, "DO_") + lists[0] + " | " + lists[1] + " | " +
                row.summary + " |\n";
    }
    return text;
}

std::string EventTable(const ComponentType& type) {
    std::string text = "\n## Events\n\n| Id | Event, constant | Parameters |\n|---|---|---|\n";
    int index = 0;
    for (const EventType* event : type.events) {
        std::string list;
        for (int i = 0; i < event->ParameterCount(); ++i) {
            const EventParameter& parameter = event->parameters[i];
            list += (list.empty() ? "" : ", ") + std::string(parameter.name) + " (" +
                    KindName(parameter.kind) + ")";
        }
        text += NameCells(++index, event->name, "ON_") + list + " |\n";
    }
    return text;
}

std::string PageHead(const ComponentType& type) {
    return "# " + std::string(type.name) +
           "\n\nWritten by `scripts/describe` from the tables of the component. Its constants in\n"
           "`quorveledi.h` begin with `QUORVELEDI_" +
           UpperCase(type.name) + "_`. A new instance has the defaults.\n";
}

std::string PageBody(const ComponentType& type, const SettingsPages& settings) {
    // A table without rows is left out together with its heading. The settings come last, as the
    // part that SettingsPages supplies for this component.
    return (type.properties.empty() ? "" : PropertyTable(type) + ValueTables(type)) +
           (type.methods.empty() ? "" : MethodTable(type)) +
           (type.events.empty() ? "" : EventTable(type)) + settings.Section(type);
}

// --- Files ---

std::string ReadFile(const std::filesystem::path& path) {
    // Binary mode leaves line ends alone, so files are compared byte for byte. A file that can't
    // be opened reads as empty text, which DeliverPage relies on for pages that don't exist yet.
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// True when the file holds the text, or does now.
bool Deliver(const std::filesystem::path& path, const std::string& text, bool checkOnly) {
    // The question whether it exists is needed because a missing file reads like an empty one. A
    // file that already holds the text is not written again and keeps its time.
    if (std::filesystem::exists(path) && ReadFile(path) == text) {
        return true;
    }
    if (checkOnly) {
        std::fprintf(stderr, "%s differs from the tables: run scripts/describe\n", path.c_str());
        return false;
    }
    // A bare file name has an empty parent path, which can't be created. Making the path absolute
    // first gives a real folder.
    std::filesystem::create_directories(std::filesystem::absolute(path).parent_path());
    std::ofstream(path, std::ios::binary) << text;
    // The stream above is a temporary and is closed at the end of its statement, so the text is on
    // its way to the file before it is read back. A write that failed shows here as a difference.
    return ReadFile(path) == text;
}

// The same for a page, with the handwritten text that it has now between head and body.
bool DeliverPage(const std::filesystem::path& path, const std::string& head,
                 const std::string& body, bool checkOnly) {
    const std::string old = ReadFile(path);
    const std::size_t start = old.find(kHandwrittenStart);
    const std::size_t end = old.rfind(kHandwrittenEnd);
    std::string text = head + "\n";
    // If the start mark is missing, start is npos and the first test fails. If the end mark is
    // missing, end is npos and larger than any start, so it needs the second test. What is kept
    // runs from the start mark up to the end mark, which is put back below.
    if (start < end && end != std::string::npos) {
        text += old.substr(start, end - start);
    } else if (old.find("<!-- handwritten") == std::string::npos) {
        // No trace of a mark, as in a new page: it gets an empty place for handwritten text.
        // Whatever else the old file held is replaced.
        text += kHandwrittenStart;
    } else {
        // One mark is missing or they are in the wrong order, so it is unclear which text to keep.
        // The page is left as it is.
        std::fprintf(stderr, "%s: mend the marks around its handwritten text\n", path.c_str());
        return false;
    }
    text += kHandwrittenEnd;
    return Deliver(path, text + body, checkOnly);
}

// A page that no table asks for any more is named, not deleted: it may hold handwritten text.
bool DeliverSettingsPages(const std::filesystem::path& folder, const SettingsPages& settings,
                          bool checkOnly) {
    bool same = true;
    std::set<std::filesystem::path> paths;
    for (const SettingsPages::SharedPage& page : settings.SharedPages()) {
        const std::filesystem::path path = folder / page.fileName;
        // Two tables with one file name would overwrite each other's page in turn, and --check
        // could never succeed.
        if (!paths.insert(path).second) {
            std::fprintf(stderr, "two tables of settings are named for %s\n", path.c_str());
            return false;
        }
        // The &= form still makes the call when same is already false, so one run names all pages
        // that differ.
        same &= DeliverPage(path, page.head, page.body, checkOnly);
    }
    // The folder may be missing, for instance when no table is shared, and the iterator below
    // would throw.
    if (!std::filesystem::exists(folder)) {
        return same;
    }
    for (const std::filesystem::path& path : std::filesystem::directory_iterator(folder)) {
        // The iterator builds its paths from the folder as given plus the file name, just as the
        // loop above does, so they can be looked up in the set directly.
        if (path.extension() == ".md" && !paths.contains(path)) {
            std::fprintf(stderr, "%s belongs to no shared table: remove it\n", path.c_str());
            same = false;
        }
    }
    return same;
}

}  // namespace

int main(int argc, char** argv) {
    const bool checkOnly = argc > 1 && std::strcmp(argv[1], "--check") == 0;
    if (argc != (checkOnly ? 4 : 3)) {
        std::fputs("usage: describe [--check] HEADER DOCS\n", stderr);
        return 2;
    }
    // Counted from the end, the two paths are found at the same place with and without --check.
    const std::filesystem::path header = argv[argc - 2];
    const std::filesystem::path docs = argv[argc - 1];

    std::string text = ReadFile(header);
    const std::size_t start = text.find(kSectionStart);
    const std::size_t end = text.find(kSectionEnd);
    // A header that can't be read arrives here as empty text and ends the same way, before
    // anything has been written.
    if (start == std::string::npos || end == std::string::npos || end < start) {
        std::fprintf(stderr, "%s has no section for the components\n", header.c_str());
        return 2;
    }
    const std::size_t from = start + kSectionStart.size();
    // The positions were found in the old text, so the section goes in first; PutVersion may
    // change the length of lines and shift what follows.
    text.replace(from, end - from, HeaderSection());
    PutVersion(text);
    bool same = Deliver(header, text, checkOnly);
    const SettingsPages settings(Components());
    // Components whose pages fail don't stop the loop, so the others are still written or checked.
    for (const ComponentType* type : Components()) {
        same &= DeliverPage(docs / "components" / (std::string(type->name) + ".md"),
                            PageHead(*type), PageBody(*type, settings), checkOnly);
    }
    same &= DeliverSettingsPages(docs / "settings", settings, checkOnly);
    // 1 stands for files that differ under --check, and also for damaged marks, leftover pages and
    // failed writes. 2 is kept for a wrong command line or a header without the section.
    return same ? 0 : 1;
}

// The settings in the reference pages. A table that several components share has a page of its own,
// to which theirs link; any other stands on the page of its component.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "component/ComponentType.h"
#include "runtime/SettingTable.h"

class SettingsPages {
public:
    struct SharedPage {
        std::string fileName;  // in the folder `settings`, beside `components`
        std::string head;      // handwritten text goes between the two
        std::string body;
    };

    explicit SettingsPages(std::span<const ComponentType* const> components);

    // Empty for a component without the method Config.
    std::string Section(const ComponentType& type) const;
    std::vector<SharedPage> SharedPages() const;

private:
    bool IsShared(const SettingTable* table) const { return users_.at(table).size() > 1; }
    std::string Rows(const SettingTable& table) const;
    std::string Summary(const SettingTable& table, const SettingRow& row) const;

    std::map<const ComponentType*, std::vector<const SettingTable*>> tables_;
    std::map<const SettingTable*, std::vector<const ComponentType*>> users_;
};

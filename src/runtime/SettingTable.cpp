// The walks over the tables of settings.
#include "runtime/SettingTable.h"

#include <algorithm>

namespace {

const SettingRow* FindRow(const SettingTable& first, const ConfigSetting& request) {
    for (const SettingTable* table = &first; table != nullptr; table = table->base) {
        for (const SettingRow& row : table->rows) {
            if (row.apply != nullptr && request.NameIs(row.NameWithoutIndex())) {
                return &row;
            }
        }
    }
    return nullptr;
}

std::vector<ObjectBase*> ListMembers(ObjectBase& object, const SettingTable& first) {
    std::vector<ObjectBase*> members;
    for (const SettingTable* table = &first; table != nullptr; table = table->base) {
        for (const SettingRow& row : table->rows) {
            if (row.member != nullptr) {
                members.push_back(&row.member(object));
            }
        }
    }
    return members;
}

// The member that has the setting, itself or in one of its own members.
ObjectBase* FindMember(ObjectBase& object, const SettingTable& first,
                       const ConfigSetting& request) {
    for (ObjectBase* member : ListMembers(object, first)) {
        const SettingTable& table = member->GetSettingTable();
        if (FindRow(table, request) != nullptr || FindMember(*member, table, request) != nullptr) {
            return member;
        }
    }
    return nullptr;
}

void CollectTables(ObjectBase& object, std::vector<const SettingTable*>& tables) {
    const SettingTable& first = object.GetSettingTable();
    for (const SettingTable* table = &first; table != nullptr; table = table->base) {
        if (std::ranges::find(tables, table) == tables.end()) {
            tables.push_back(table);
        }
    }
    for (ObjectBase* member : ListMembers(object, first)) {
        CollectTables(*member, tables);
    }
}

}  // namespace

std::vector<const SettingTable*> ListSettingTables(ObjectBase& object) {
    std::vector<const SettingTable*> tables;
    CollectTables(object, tables);
    return tables;
}

int ObjectBase::Config(const ConfigSetting& request, ByteString& reply) {
    return ConfigFrom(GetSettingTable(), request, reply);
}

int ObjectBase::ConfigFrom(const SettingTable& table, const ConfigSetting& request,
                           ByteString& reply) {
    if (const SettingRow* row = FindRow(table, request)) {
        return row->apply(*this, request, reply);
    }
    ObjectBase* member = FindMember(*this, table, request);
    if (member == nullptr) {
        return ReportUnknownSetting(reply);
    }
    // A failure that brings no text must not be given that of an earlier one.
    member->SetErrorText("");
    const int code = member->Config(request, reply);
    return code == 0 ? 0 : ReportFailure(code, member->LastErrorText());
}

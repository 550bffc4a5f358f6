// Settings as tables. A class overrides GetSettingTable, and nothing else: ObjectBase::Config walks
// the chain, scripts/describe writes the reference pages from it, and a test compares every default
// with a new instance of every component.
//
//     const SettingTable& Client::GetSettingTable() const {
//         static constexpr SettingRow kRows[] = {
//             FieldSetting<&Client::keepAlive_>("KeepAlive", "True", "Keeps the connection open"),
//             FlagSetting<&Client::proxy_, &Proxy::tunnel>("Tunnel", "0", "Always uses CONNECT"),
//             FunctionSetting<&Client::ConfigHeader>("Header[i]", kReadOnly, "A received header"),
//             FunctionSetting<&Client::ConfigHost>("LocalHost", Varies("the machine's name"),
//             "..."), InheritedSetting("Timeout", "60"), MemberSettings<&Client::signer_>(),
//         };
//         static const SettingTable kTable{"HTTP clients", kRows, &Socket::GetSettingTable()};
//         return kTable;
//     }
//
// The first row with the name serves a request, so a row shadows those of the bases. Its function
// reaches them with ConfigFrom(Socket::GetSettingTable(), ...), never with Config, which would come
// back to it. "[i]" in a name is for the reader: the function finds the index in the request.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "runtime/ObjectBase.h"
#include "runtime/SecretString.h"
#include "runtime/codec/Escapes.h"
#include "runtime/text/TextHelpers.h"

// What a new instance answers to a query, letter for letter, or why there is no such text.
struct SettingDefault {
    enum class Kind : std::uint8_t { Value, Varies, ReadOnly, WriteOnly, Action };

    constexpr SettingDefault(const char* value) : kind(Kind::Value), text(value) {}
    constexpr SettingDefault(Kind why, const char* words) : kind(why), text(words) {}

    Kind kind;
    const char* text;
};

// A default that depends on the component or the machine, in words.
constexpr SettingDefault Varies(const char* words) {
    return {SettingDefault::Kind::Varies, words};
}
// A field that is read only ignores writes, and one that is write only answers an empty text. A
// function gets every request and decides for itself.
inline constexpr SettingDefault kReadOnly{SettingDefault::Kind::ReadOnly, "read only"};
inline constexpr SettingDefault kWriteOnly{SettingDefault::Kind::WriteOnly, "write only"};
inline constexpr SettingDefault kAction{SettingDefault::Kind::Action, "an action"};

struct SettingRow {
    std::string_view name;  // empty in a row that stands for a member
    SettingDefault initial;
    const char* summary;
    int (*apply)(ObjectBase& self, const ConfigSetting& request, ByteString& reply) = nullptr;
    ObjectBase& (*member)(ObjectBase& self) = nullptr;

    constexpr bool IsIndexed() const { return name.ends_with(']'); }
    constexpr std::string_view NameWithoutIndex() const { return name.substr(0, name.find('[')); }
};

struct SettingTable {
    const char* name;  // whose settings they are, as in "EDI readers"; names the reference page
    std::span<const SettingRow> rows;
    const SettingTable* base;
};

// The tables that serve an object, in the order in which they are asked: its class chain, then
// those of its members.
std::vector<const SettingTable*> ListSettingTables(ObjectBase& object);

// Reads or writes one value: texts as they are, booleans as "True" and "False", numbers in decimal.
template <class Value>
int ConfigValue(Value& value, const ConfigSetting& request, ByteString& reply) {
    if constexpr (std::is_same_v<Value, SecretString>) {
        return request.isQuery ? reply.AssignString(value) : value.Replace(request.value.View());
    } else if constexpr (std::is_same_v<Value, ByteString>) {
        return request.isQuery ? reply.AssignString(value) : value.AssignString(request.value);
    } else if constexpr (std::is_same_v<Value, std::string>) {
        if (request.isQuery) {
            return reply.Assign(value);
        }
        value = request.value.View();
        return 0;
    } else if constexpr (std::is_same_v<Value, bool>) {
        if (request.isQuery) {
            return reply.AssignStr(value ? "True" : "False");
        }
        value = request.GetBool();
        return 0;
    } else {
        static_assert(std::is_integral_v<Value> || std::is_enum_v<Value>);
        if (request.isQuery) {
            return reply.AssignInt64(static_cast<std::int64_t>(value));
        }
        value = static_cast<Value>(request.GetInt64());
        return 0;
    }
}

// A boolean that answers "1" or "0".
inline int ConfigFlag(bool& value, const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        return reply.AssignInt64(value ? 1 : 0);
    }
    value = request.GetBool();
    return 0;
}

// Bytes that are written as hex digits, and answer in lower case. 432 for any other text.
inline int ConfigHex(std::string& bytes, const ConfigSetting& request, ByteString& reply) {
    if (request.isQuery) {
        reply.Clear();
        return reply.AppendHexLower(bytes.data(), std::ssize(bytes));
    }
    if (!IsHexText(request.value.View())) {
        return kBadArgument;  // the decoder would take it for 0xFF
    }
    ByteString decoded;
    RETURN_IF_ERROR(decoded.AppendHexDecoded(request.value.Data()));
    bytes = decoded.View();
    return 0;
}

namespace setting_rows {

// The object as the class that has the member, which may be a second base beside ObjectBase.
template <class Class, class Type>
Class& OwnerOf(Type Class::*, ObjectBase& self) {
    if constexpr (std::is_base_of_v<ObjectBase, Class>) {
        return static_cast<Class&>(self);
    } else {
        return dynamic_cast<Class&>(self);
    }
}

template <auto kStep, auto... kRest, class Object>
auto& Follow(Object& object) {
    if constexpr (sizeof...(kRest) == 0) {
        return std::invoke(kStep, object);
    } else {
        return Follow<kRest...>(std::invoke(kStep, object));
    }
}

template <auto kFirst, auto... kRest>
auto& Reach(ObjectBase& self) {
    return Follow<kFirst, kRest...>(OwnerOf(kFirst, self));
}

template <auto... kPath>
int ApplyField(ObjectBase& self, const ConfigSetting& request, ByteString& reply) {
    return ConfigValue(Reach<kPath...>(self), request, reply);
}

template <auto... kPath>
int ApplyFlag(ObjectBase& self, const ConfigSetting& request, ByteString& reply) {
    return ConfigFlag(Reach<kPath...>(self), request, reply);
}

template <auto kApply, bool kQueries>
int ApplyOnly(ObjectBase& self, const ConfigSetting& request, ByteString& reply) {
    return request.isQuery == kQueries ? kApply(self, request, reply) : 0;
}

template <auto kApply>
constexpr SettingRow FieldRow(const char* name, SettingDefault initial, const char* summary) {
    if (initial.kind == SettingDefault::Kind::ReadOnly) {
        return {name, initial, summary, ApplyOnly<kApply, true>};
    }
    if (initial.kind == SettingDefault::Kind::WriteOnly) {
        return {name, initial, summary, ApplyOnly<kApply, false>};
    }
    return {name, initial, summary, kApply};
}

}  // namespace setting_rows

// A setting that is a field. The path leads to it from the class: each step is a field, or a
// function without arguments that returns a reference.
template <auto... kPath>
constexpr SettingRow FieldSetting(const char* name, SettingDefault initial, const char* summary) {
    return setting_rows::FieldRow<&setting_rows::ApplyField<kPath...>>(name, initial, summary);
}

// The same for a boolean that answers "1" or "0".
template <auto... kPath>
constexpr SettingRow FlagSetting(const char* name, SettingDefault initial, const char* summary) {
    return setting_rows::FieldRow<&setting_rows::ApplyFlag<kPath...>>(name, initial, summary);
}

// A setting with rules of its own: int Class::Function(const ConfigSetting&, ByteString& reply).
template <auto kFunction>
constexpr SettingRow FunctionSetting(const char* name, SettingDefault initial,
                                     const char* summary) {
    return {name, initial, summary,
            [](ObjectBase& self, const ConfigSetting& request, ByteString& reply) {
                return (setting_rows::OwnerOf(kFunction, self).*kFunction)(request, reply);
            }};
}

// Says that the constructor gives a setting of a base or a member another default. Requests pass
// this row by; without a summary the pages show that of the row which serves them.
constexpr SettingRow InheritedSetting(const char* name, SettingDefault initial,
                                      const char* summary = "") {
    return {name, initial, summary};
}

// Hands the names that the whole class chain lacks to the member object at the end of the path, if
// its tables have them. Its failures become those of the owner.
template <auto... kPath>
constexpr SettingRow MemberSettings() {
    return {"", "", "", nullptr,
            [](ObjectBase& self) -> ObjectBase& { return setting_rows::Reach<kPath...>(self); }};
}

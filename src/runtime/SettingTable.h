// Settings as tables: each class lists its names beside the fields or functions that they name.
//
//     const SettingRow EdiEngine::kSettings[] = {
//         FieldSetting<&EdiEngine::useXmlComments_>("UseXMLComments"),
//         FunctionSetting<&EdiEngine::ConfigDelimiter>("ElementDelimiter"),
//     };
//     int EdiEngine::Config(const ConfigSetting& request, ByteString& reply) {
//         if (const SettingRow* row = FindSetting(kSettings, request)) {
//             return row->apply(*this, request, reply);
//         }
//         return ObjectBase::Config(request, reply);
//     }
#pragma once

#include <cstdint>
#include <span>
#include <type_traits>

#include "runtime/ObjectBase.h"

struct SettingRow {
    const char* name;
    int (*apply)(ObjectBase& self, const ConfigSetting& request, ByteString& reply);
};

// The row whose name the request asks for, in any case; null when there is none.
const SettingRow* FindSetting(std::span<const SettingRow> rows, const ConfigSetting& request);

// Reads or writes one value: texts as they are, booleans as "True" and "False", numbers in decimal.
template <class Value>
int ConfigValue(Value& value, const ConfigSetting& request, ByteString& reply) {
    if constexpr (std::is_same_v<Value, ByteString>) {
        return request.isQuery ? reply.AssignString(value) : value.AssignString(request.value);
    } else if constexpr (std::is_same_v<Value, bool>) {
        if (request.isQuery) {
            return reply.AssignStr(value ? "True" : "False");
        }
        value = request.GetBool();
        return 0;
    } else {
        static_assert(std::is_integral_v<Value>);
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

template <class Member>
struct ClassOfMember;
template <class Class, class Type>
struct ClassOfMember<Type Class::*> {
    using type = Class;
};

// A setting that is a field of the class.
template <auto kField>
constexpr SettingRow FieldSetting(const char* name) {
    using Class = typename ClassOfMember<decltype(kField)>::type;
    return {name, [](ObjectBase& self, const ConfigSetting& request, ByteString& reply) {
                return ConfigValue(static_cast<Class&>(self).*kField, request, reply);
            }};
}

// A setting with rules of its own: int Class::Function(const ConfigSetting&, ByteString& reply).
template <auto kFunction>
constexpr SettingRow FunctionSetting(const char* name) {
    using Class = typename ClassOfMember<decltype(kFunction)>::type;
    return {name, [](ObjectBase& self, const ConfigSetting& request, ByteString& reply) {
                return (static_cast<Class&>(self).*kFunction)(request, reply);
            }};
}

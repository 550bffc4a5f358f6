// A component as data: what it is called, how its engine is made, and the tables of its
// properties, methods and events. One generic frame (ComponentInstance) serves them all.
//
// Rows are made from the engine's member functions and fields, whose types say what travels:
//
//     constexpr IndexRange kElements = Range<&EdiReader::GetElementCount>("Invalid ElementIndex");
//     constexpr PropertyRow kProperties[] = {
//         Property<&EdiReader::GetBuildDom, &EdiReader::SetBuildDom>(1, "BuildDOM"),
//         Property<&EdiReader::GetStandardVersion>(2, "StandardVersion"),          // read only
//         IndexedProperty<&EdiReader::GetElementValue>(23, "ElementValue", kElements),
//     };
//     constexpr MethodRow kMethods[] = {
//         Method<&EdiReader::HasXPath>(8, "HasXPath", {"path", "exists"}),
//     };
//
//   getter  -> const char* or ByteString: text; int, bool, enum: integer; int64_t: 64-bit;
//              int (std::string_view&): bytes, or an error code. Indexed ones take an int first.
//              BinaryText is a text that may hold NULs.
//   setter  <- const char*, int, bool, int64_t or std::string_view (bytes); returns int or void.
//              WriteOnlyProperty has nothing else.
//   method  <- the same, and HostStream* for streams, but no 64-bit values; references (const
//              char*&, int&, bool&, std::string_view&) are results. Arguments and results share
//              one order.
//
// The tables end in one ComponentType, which the compiler checks where it is exported:
//
//     extern constexpr ComponentType kX12Reader{"X12Reader", CreateEngine<EdiReader>, kProperties,
//                                               kMethods, kEvents};
//     EXPORT_COMPONENT(X12Reader, kX12Reader)
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

#include "runtime/EventSink.h"
#include "runtime/ListedValue.h"
#include "runtime/ObjectBase.h"
#include "runtime/io/HostStream.h"
#include "runtime/text/BinaryText.h"
#include "runtime/text/TextHelpers.h"

enum class ValueKind : std::uint8_t { None, Text, Bytes, Integer, Boolean, Int64, Stream };

// One value between the host's slots and an engine: texts by pointer, bytes with their length.
struct Value {
    const char* text = nullptr;
    std::int64_t length = 0;
    std::int64_t number = 0;
    HostStream* stream = nullptr;
};

// The valid indexes of the properties that share an array, or the ids of things that come and go.
struct IndexRange {
    bool (*contains)(ObjectBase& engine, int index);
    const char* message;  // the last error text after an index outside it
    int code;             // and the code of the read or write
    bool checksNumbers;   // false: reading a number outside it gives 0 and is no error
    const char* emptyMessage = nullptr;  // in place of the message, while the array is empty

    constexpr IndexRange WhenEmpty(const char* text) const {
        return {contains, message, code, checksNumbers, text};
    }
    const char* MessageFor(ObjectBase& engine) const {
        return emptyMessage != nullptr && !contains(engine, 0) ? emptyMessage : message;
    }
};

struct PropertyRow {
    int id;
    const char* name;
    ValueKind kind;
    const IndexRange* range;                                        // null: not indexed
    int (*get)(ObjectBase& engine, int index, Value& value);        // null: write only
    int (*set)(ObjectBase& engine, int index, const Value& value);  // null: read only
    const char* summary;                                            // for the reference pages
    // The same as `get` for an 8-bit text or an integer, which cannot fail: what the host receives.
    void* (*getSlot)(ObjectBase& engine, int index) = nullptr;
    ValueList (*values)() = nullptr;  // for the reference pages; null where all values are taken
};

inline constexpr int kMaxArguments = 8;

struct MethodArgument {
    ValueKind kind = ValueKind::None;
    bool isResult = false;
};

struct MethodRow {
    int id;
    const char* name;
    int argumentCount;  // results included
    MethodArgument arguments[kMaxArguments];
    const char* argumentNames[kMaxArguments];
    int (*call)(ObjectBase& engine, Value* values);
    const char* summary;
};

struct ComponentType {
    const char* name;
    std::unique_ptr<ObjectBase> (*create)();
    // Rows in the order of their ids.
    std::span<const PropertyRow> properties;
    std::span<const MethodRow> methods;
    std::span<const EventType* const> events;  // in alphabetical order: index 1 is the first
    // Work at load and unload of the library; null for none. Objects with destructors may be gone
    // before `unload` runs, when the process ends.
    void (*load)() = nullptr;
    void (*unload)() = nullptr;
};

namespace frame {

template <class T>
struct MemberTraits;
template <class C, class R, class... A>
struct MemberTraits<R (C::*)(A...)> {
    using Class = C;
    using Result = R;
    using Arguments = std::tuple<A...>;
};
template <class C, class R, class... A>
struct MemberTraits<R (C::*)(A...) const> : MemberTraits<R (C::*)(A...)> {};
template <class C, class R>
requires(!std::is_function_v<R>) struct MemberTraits<R C::*> {
    using Class = C;
    using Result = R;
    using Arguments = std::tuple<>;
};

template <class T>
constexpr ValueKind KindOf() {
    using Plain = std::remove_cvref_t<T>;
    if constexpr (std::is_same_v<Plain, const char*> || std::is_same_v<Plain, ByteString> ||
                  std::is_same_v<Plain, BinaryText>) {
        return ValueKind::Text;
    } else if constexpr (std::is_same_v<Plain, std::string_view>) {
        return ValueKind::Bytes;
    } else if constexpr (std::is_same_v<Plain, bool>) {
        return ValueKind::Boolean;
    } else if constexpr (std::is_same_v<Plain, std::int64_t>) {
        return ValueKind::Int64;
    } else if constexpr (std::is_same_v<Plain, HostStream*>) {
        return ValueKind::Stream;
    } else {
        static_assert(std::is_integral_v<Plain> || std::is_enum_v<Plain>);
        return ValueKind::Integer;
    }
}

template <class T>
void Store(const T& from, Value& value) {
    if constexpr (std::is_same_v<T, ByteString>) {
        value.text = from.Data();
        value.length = from.Length();
    } else if constexpr (std::is_same_v<T, const char*>) {
        value.text = from == nullptr ? kEmptyText : from;
        value.length = static_cast<std::int64_t>(std::string_view(value.text).size());
    } else if constexpr (std::is_base_of_v<std::string_view, T>) {
        value.text = from.data() == nullptr ? kEmptyText : from.data();
        value.length = static_cast<std::int64_t>(from.size());
    } else {
        value.number = static_cast<std::int64_t>(from);
    }
}

template <class T>
T Load(const Value& value) {
    if constexpr (std::is_same_v<T, const char*>) {
        return value.text;
    } else if constexpr (std::is_same_v<T, std::string_view>) {
        return {value.text, static_cast<std::size_t>(value.length)};
    } else if constexpr (std::is_same_v<T, BinaryText>) {
        return value.length == 0 ? BinaryText(value.text)
                                 : BinaryText(value.text, static_cast<std::size_t>(value.length));
    } else if constexpr (std::is_same_v<T, HostStream*>) {
        return value.stream;
    } else if constexpr (std::is_same_v<T, bool>) {
        return value.number != 0;
    } else {
        return static_cast<T>(value.number);
    }
}

// Getters of byte properties answer a code and fill a view: their kind is that of the view.
template <auto kGetter>
constexpr ValueKind GetterKind() {
    using Traits = MemberTraits<decltype(kGetter)>;
    constexpr std::size_t count = std::tuple_size_v<typename Traits::Arguments>;
    if constexpr (count > 0) {
        using Last = std::tuple_element_t<count - 1, typename Traits::Arguments>;
        if constexpr (std::is_same_v<Last, std::string_view&>) {
            return ValueKind::Bytes;
        }
    }
    return KindOf<typename Traits::Result>();
}

// Accessors of indexed properties take the index first.
template <auto kAccessor, bool kIndexed, class Class, class... Argument>
decltype(auto) CallAccessor(Class& self, [[maybe_unused]] int index, Argument&&... argument) {
    if constexpr (kIndexed) {
        return (self.*kAccessor)(index, std::forward<Argument>(argument)...);
    } else {
        return (self.*kAccessor)(std::forward<Argument>(argument)...);
    }
}

// Inlined, GetSlot spares the length of a text that nobody asks for.
template <auto kGetter, bool kIndexed>
[[gnu::always_inline]] inline int CallGetter(ObjectBase& engine, [[maybe_unused]] int index,
                                             Value& value) {
    using Traits = MemberTraits<decltype(kGetter)>;
    auto& self = static_cast<typename Traits::Class&>(engine);
    if constexpr (std::is_member_object_pointer_v<decltype(kGetter)>) {
        Store(self.*kGetter, value);
        return 0;
    } else if constexpr (GetterKind<kGetter>() == ValueKind::Bytes) {
        std::string_view bytes;
        const int code = CallAccessor<kGetter, kIndexed>(self, index, bytes);
        Store(bytes, value);
        return code;
    } else {
        Store<std::remove_cvref_t<typename Traits::Result>>(
            CallAccessor<kGetter, kIndexed>(self, index), value);
        return 0;
    }
}

template <auto kGetter, bool kIndexed>
void* GetSlot(ObjectBase& engine, int index) {
    Value value;
    (void)CallGetter<kGetter, kIndexed>(engine, index, value);
    return GetterKind<kGetter>() == ValueKind::Text ? const_cast<char*>(value.text)
                                                    : reinterpret_cast<void*>(value.number);
}

template <auto kSetter, bool kIndexed>
int CallSetter(ObjectBase& engine, [[maybe_unused]] int index, const Value& value) {
    using Traits = MemberTraits<decltype(kSetter)>;
    auto& self = static_cast<typename Traits::Class&>(engine);
    if constexpr (std::is_same_v<typename Traits::Result, ByteString>) {
        return (self.*kSetter).AssignStr(value.text);
    } else if constexpr (std::is_member_object_pointer_v<decltype(kSetter)>) {
        self.*kSetter = Load<typename Traits::Result>(value);
        return 0;
    } else {
        using Argument =
            std::remove_cvref_t<std::tuple_element_t<kIndexed ? 1 : 0, typename Traits::Arguments>>;
        if constexpr (std::is_void_v<typename Traits::Result>) {
            CallAccessor<kSetter, kIndexed>(self, index, Load<Argument>(value));
            return 0;
        } else {
            return CallAccessor<kSetter, kIndexed>(self, index, Load<Argument>(value));
        }
    }
}

template <auto kGetter, auto kSetter, bool kIndexed>
constexpr PropertyRow MakeProperty(int id, const char* name, const IndexRange* range,
                                   const char* summary) {
    PropertyRow row{id,      name,   GetterKind<kGetter>(), range, &CallGetter<kGetter, kIndexed>,
                    nullptr, summary};
    if constexpr (GetterKind<kGetter>() == ValueKind::Text ||
                  GetterKind<kGetter>() == ValueKind::Integer) {
        row.getSlot = &GetSlot<kGetter, kIndexed>;
    }
    if constexpr (!std::is_same_v<decltype(kSetter), std::nullptr_t>) {
        row.set = &CallSetter<kSetter, kIndexed>;
    }
    return row;
}

// Holds a result until the method has returned.
template <class T>
struct Slot {
    static constexpr bool kIsResult =
        std::is_lvalue_reference_v<T> && !std::is_const_v<std::remove_reference_t<T>>;
    std::remove_cvref_t<T> held;

    explicit Slot(const Value& value) : held(Load<std::remove_cvref_t<T>>(value)) {}
    void Finish(Value& value) const {
        if constexpr (kIsResult) {
            Store(held, value);
        }
    }
};

template <auto kMethod, class... A, std::size_t... I>
int CallWith(ObjectBase& engine, Value* values, std::tuple<A...>*, std::index_sequence<I...>) {
    using Traits = MemberTraits<decltype(kMethod)>;
    auto& self = static_cast<typename Traits::Class&>(engine);
    std::tuple<Slot<A>...> slots{Slot<A>(values[I])...};
    int code = 0;
    if constexpr (std::is_void_v<typename Traits::Result>) {
        (self.*kMethod)(std::get<I>(slots).held...);
    } else {
        code = (self.*kMethod)(std::get<I>(slots).held...);
    }
    (std::get<I>(slots).Finish(values[I]), ...);
    return code;
}

template <auto kMethod>
int CallMethod(ObjectBase& engine, [[maybe_unused]] Value* values) {
    using Arguments = typename MemberTraits<decltype(kMethod)>::Arguments;
    return CallWith<kMethod>(engine, values, static_cast<Arguments*>(nullptr),
                             std::make_index_sequence<std::tuple_size_v<Arguments>>());
}

template <class... A>
constexpr void DescribeArguments(MethodRow& row, std::tuple<A...>*) {
    static_assert(sizeof...(A) <= kMaxArguments);
    static_assert(((KindOf<A>() != ValueKind::Int64) && ...));
    ((row.arguments[row.argumentCount++] = MethodArgument{KindOf<A>(), Slot<A>::kIsResult}), ...);
}

}  // namespace frame

// The function is int (): the length of the array, or bool (int): whether the index is valid.
template <auto kFunction>
constexpr IndexRange Range(const char* message, int code = kBadArgument,
                           bool checksNumbers = true) {
    using Traits = frame::MemberTraits<decltype(kFunction)>;
    const auto contains = [](ObjectBase& engine, int index) {
        auto& self = static_cast<typename Traits::Class&>(engine);
        if constexpr (std::is_same_v<typename Traits::Result, bool>) {
            return (self.*kFunction)(index);
        } else {
            return index >= 0 && index < (self.*kFunction)();
        }
    };
    return {contains, message, code, checksNumbers};
}

template <auto kGetter, auto kSetter = nullptr>
constexpr PropertyRow Property(int id, const char* name, const char* summary = "") {
    return frame::MakeProperty<kGetter, kSetter, false>(id, name, nullptr, summary);
}

// A property that acts when it is written, and has no value.
template <auto kSetter>
constexpr PropertyRow WriteOnlyProperty(int id, const char* name, const char* summary = "") {
    using Arguments = typename frame::MemberTraits<decltype(kSetter)>::Arguments;
    return {id,      name,    frame::KindOf<std::tuple_element_t<0, Arguments>>(),
            nullptr, nullptr, &frame::CallSetter<kSetter, false>,
            summary};
}

template <auto kGetter, auto kSetter = nullptr>
constexpr PropertyRow IndexedProperty(int id, const char* name, const IndexRange& range,
                                      const char* summary = "") {
    return frame::MakeProperty<kGetter, kSetter, true>(id, name, &range, summary);
}

constexpr PropertyRow OneOf(ValueList (*values)(), PropertyRow row) {
    row.values = values;
    return row;
}

struct ArgumentNames {
    const char* names[kMaxArguments] = {};
};

template <auto kMethod>
constexpr MethodRow Method(int id, const char* name, ArgumentNames arguments = {},
                           const char* summary = "") {
    MethodRow row{id, name, 0, {}, {}, &frame::CallMethod<kMethod>, summary};
    frame::DescribeArguments(
        row, static_cast<typename frame::MemberTraits<decltype(kMethod)>::Arguments*>(nullptr));
    for (int i = 0; i < kMaxArguments; ++i) {
        row.argumentNames[i] = arguments.names[i];
    }
    return row;
}

// A method that the component has an id for, but only answers with a failure. It has no name, and
// no place in the reference pages.
template <int kCode>
constexpr MethodRow MissingMethod(int id) {
    const auto fail = [](ObjectBase& engine, Value*) {
        return engine.ReportFailure(kCode, "This functionality is not yet implemented.");
    };
    return {id, nullptr, 0, {}, {}, fail, ""};
}

template <class Engine>
std::unique_ptr<ObjectBase> CreateEngine() {
    return std::make_unique<Engine>();
}

// Ids are searched by halves, and the place of an event is its index: what a wrong order would
// break, the compiler finds.
template <class Row>
constexpr bool IdsAscend(std::span<const Row> rows) {
    return std::ranges::adjacent_find(rows, std::ranges::greater_equal{}, &Row::id) == rows.end();
}

constexpr bool IsAlphabetical(std::span<const EventType* const> events) {
    const auto inOrder = [](const EventType* a, const EventType* b) {
        return std::ranges::lexicographical_compare(
            std::string_view(a->name), std::string_view(b->name), {}, ToLowerAscii, ToLowerAscii);
    };
    return std::ranges::adjacent_find(events, std::not_fn(inOrder)) == events.end();
}

constexpr bool TablesAreInOrder(const ComponentType& type) {
    return IdsAscend(type.properties) && IdsAscend(type.methods) && IsAlphabetical(type.events);
}

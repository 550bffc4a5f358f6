// One value of a parsed JSON text. The parser owns all nodes of a tree together, so the links are
// plain pointers, and they are valid until the parser is reset or starts its next document.
#pragma once

#include <cstdint>

#include "runtime/ByteString.h"

// The numbers are part of the interface: key and schema readers compare them.
enum class JsonKind : std::uint8_t {
    Object = 0,
    Array = 1,
    String = 2,
    Number = 3,
    Boolean = 4,
    Null = 5,
};

struct JsonNode {
    ByteString name;   // empty for array elements; "json" for an object or array at the top
    ByteString value;  // the text of a scalar, as StringProcessingOptions made it
    JsonNode* parent = nullptr;
    JsonNode* nextSibling = nullptr;
    JsonNode* firstChild = nullptr;
    JsonNode* lastChild = nullptr;
    JsonNode* lastFound = nullptr;  // the child that a position found last: the next is often near
    // Where an object or array stands in the text; the end is 0 until it was read.
    std::int64_t start = 0;
    std::int64_t end = 0;
    int childCount = 0;
    int position = 1;  // among its siblings, from 1
    JsonKind kind = JsonKind::Object;

    // The paths that select this node: /json/a/[2] and $['a'][1].
    [[nodiscard]] int GetXPath(ByteString& path) const;
    [[nodiscard]] int GetJsonPath(ByteString& path) const;
};

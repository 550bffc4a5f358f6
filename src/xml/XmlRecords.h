// The layout of the records that make up a document block. The block is also a file format: sizes,
// offsets and padding are exact. Numbers are unsigned 32-bit little-endian.
#pragma once

#include <cstdint>
#include <cstring>

namespace xml {

inline constexpr char kElementKind = 'E';
inline constexpr char kAttributeKind = 'A';
inline constexpr char kNamespaceKind = 'P';
inline constexpr char kTextKind = 'T';

// Where the fields lie in a record. Every record has its kind at 0 and its size at 4.
enum Field : std::uint32_t {
    kSize = 4,

    kNextSibling = 8,         // where the records of the next sibling begin; 0 while open
    kChildCount = 12,         // signed; -1 for <a/>
    kParent = 16,             // 0 at the top
    kElementNamespace = 20,   // the record that its prefix stands for; 0 for none
    kNamespacesInScope = 24,  // when it started
    kFirstRecord = 28,        // of its own: a namespace, or the element itself
    kAttributeCount = 32,
    kText = 36,        // 0 for none
    kTagStart = 40,    // positions in the input
    kElementEnd = 44,  // 0 while open
    kContentStart = 48,
    kContentEnd = 52,
    kElementName = 56,

    kAttributeNamespace = 8,
    kAttributeName = 12,  // the value follows the name

    kScopeEnd = 8,  // 0 while in scope
    kPrefix = 12,   // the URI follows the prefix

    kTextContent = 8,
};

inline std::uint32_t LoadNumber(const char* from) {
    const auto* bytes = reinterpret_cast<const unsigned char*>(from);
    return static_cast<std::uint32_t>(bytes[0]) | static_cast<std::uint32_t>(bytes[1]) << 8 |
           static_cast<std::uint32_t>(bytes[2]) << 16 | static_cast<std::uint32_t>(bytes[3]) << 24;
}

inline void StoreNumber(char* to, std::uint32_t value) {
    for (int i = 0; i < 4; ++i) {
        to[i] = static_cast<char>(value >> (8 * i));
    }
}

}  // namespace xml

// The failures of parser, document and paths, with their standard texts.
#pragma once

#include "runtime/Errors.h"

inline constexpr Failure kUnbalancedTag{201, "Unbalanced element tag."};
inline constexpr Failure kUnknownElementPrefix{202,
                                               "Unknown element prefix (can't find namespace)."};
inline constexpr Failure kUnknownAttributePrefix{
    203, "Unknown attribute prefix (can't find namespace)."};
inline constexpr Failure kInvalidMarkup{204, "Invalid XML markup."};
inline constexpr Failure kInvalidEndState{205, "Invalid end state for parser."};
inline constexpr Failure kUnbalancedDocument{206, "Document contains unbalanced elements."};
// Returned for a step that can't be parsed and for an offset after «*» that is not a decimal
// number.
inline constexpr Failure kInvalidXPath{207, "Invalid XPath."};
// FindMatch also returns this when there is no document, since it then has no children to look
// through.
inline constexpr Failure kNoSuchChild{208, "No such child."};
// The first step was well formed, but its name fits the root in none of the accepted forms.
inline constexpr Failure kWrongTopElement{209, "Top element does not match start of path."};
// SelectXPath checks for a root before it reads the path, so this hides any mistake in the path.
// An empty path succeeds even without a root.
inline constexpr Failure kNoDocumentTree{
    210, "DOM tree unavailable (set BuildDOM to TRUE and reparse)."};
inline constexpr Failure kSeveralRoots{211,
                                       "Invalid XML: the document has more than one root element."};
inline constexpr Failure kTextOutsideRoot{
    212, "Invalid XML: the document contains text outside the root element."};
inline constexpr Failure kNoSubtree{214, "Subtree not available unless KeepOriginalText is set."};

// The standard text of any code that parsing may return.
const char* XmlErrorText(int code);

// Paths to the nodes of a reader's document: /IX[1]/FG[1]/TX[@ST01=850]/N1Loop1[last()].
//
// A step is ".", ".." or a name (see DomNode::MatchesName), with the position of the match or the
// value of an element of the node's key segment in brackets.
#pragma once

#include <string_view>

#include "edi/engine/reader/DocumentTree.h"

// From the root when the path begins with "/", else from the selected node, or the root when
// nothing is selected. Null when the path names no node, wrong paths included.
const DomNode* ResolvePath(const DocumentTree& tree, std::string_view path);

// Appends the path that names this node by positions alone; nothing for the root.
[[nodiscard]] int AppendPath(const DomNode& node, ByteString& out);

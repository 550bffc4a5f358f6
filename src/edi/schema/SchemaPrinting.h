// Loaded schemas as text for people: one line for each loop and segment.
#pragma once

#include "edi/schema/SchemaSet.h"

// Appends the tree of every set in load order.
[[nodiscard]] int PrintSchemas(const SchemaSet& schemas, ByteString& out);

// The loaders of all schema formats, and the choice among them.
//
// A loader reads load.Path(), fills load.Sets() and returns 0, or a code whose text the owner of
// the load has.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "edi/schema/SchemaCache.h"
#include "edi/schema/SchemaLoad.h"

[[nodiscard]] int LoadCompiledSchema(SchemaLoad& load);
[[nodiscard]] int LoadConfigSchema(SchemaLoad& load);
[[nodiscard]] int LoadJsonSchema(SchemaLoad& load);
[[nodiscard]] int LoadPySchema(SchemaLoad& load);
[[nodiscard]] int LoadSefSchema(SchemaLoad& load);
[[nodiscard]] int LoadXsdSchema(SchemaLoad& load);

// Loads the file in the given SchemaFormat and returns its transaction sets, frozen and in the
// order of the file; there may be several. Instances that load one unchanged file share them. For
// the automatic format, a compiled schema is known by its first bytes and the others by the ending
// of the name.
[[nodiscard]] int LoadSchemaSets(std::string_view path, int format, const SchemaSettings& settings,
                                 ObjectBase* owner, std::vector<SharedSchema>& sets);

// The name under which a loaded file is found: X12_00401_850.json gives X12-00401-850.JSON.
std::string SchemaFileKey(std::string_view path);

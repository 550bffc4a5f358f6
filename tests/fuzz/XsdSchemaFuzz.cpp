// XSD schemas of any content. What loads is compiled, and loaded again.
#include <cstdint>

#include "SchemaFuzz.h"
#include "edi/schema/CompiledSchema.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const std::string path = FuzzFile("a.xsd");
    static const std::string compiled = FuzzFile("a.compiled");
    WriteFuzzFile(path, {reinterpret_cast<const char*>(data), size});
    LoadFuzzSchema(path, SchemaFormat::Xsd);
    if (CompileXsdSchema(path, compiled, {}, nullptr) == 0) {
        LoadFuzzSchema(compiled, SchemaFormat::Binary);
    }
    return 0;
}

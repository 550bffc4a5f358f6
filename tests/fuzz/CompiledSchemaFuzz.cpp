// Compiled schemas of any content.
#include <cstdint>

#include "SchemaFuzz.h"

// The path is made once, on the first input, and every later input goes through the same file.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const std::string path = FuzzFile("a.compiled");
    WriteFuzzFile(path, {reinterpret_cast<const char*>(data), size});
    LoadFuzzSchema(path, SchemaFormat::Binary);
    return 0;
}

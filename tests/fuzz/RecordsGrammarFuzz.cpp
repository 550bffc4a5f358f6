// Records grammars of any content: one text serves as the grammar and as the records that it
// imports.
#include <cstdint>

#include "SchemaFuzz.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const std::string path = FuzzFile("records.py");
    std::string text = "from records import recorddefs\n";
    text.append(reinterpret_cast<const char*>(data), size);
    WriteFuzzFile(path, text);
    LoadFuzzSchema(path, SchemaFormat::Records);
    return 0;
}

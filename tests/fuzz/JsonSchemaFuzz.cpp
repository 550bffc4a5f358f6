// JSON schemas of any content: the text serves as the structure for a sound dictionary, and as the
// dictionary of a sound structure.
#include <cstdint>

#include "SchemaFuzz.h"

namespace {

constexpr const char* kStructure =
    R"({"Release": "any", "DocumentType": "850", "TransactionSet": [{"id": "ST"}, {"id": "REF"}]})";
constexpr const char* kDictionary =
    R"({"Segments": {"ST": {"Elements": [{}]}, "BEG": {}, "REF": {}, "N1": {}, "N3": {}, "N4": {},
        "PO1": {}, "PID": {}, "CTT": {}, "SE": {"Elements": [{"components": [{}]}]}}})";

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const std::string structure = FuzzFile("structure.json");
    static const std::string sound = [] {
        WriteFuzzFile(FuzzFile("00401.json"), kDictionary);
        WriteFuzzFile(FuzzFile("sound.json"), kStructure);
        return FuzzFile("sound.json");
    }();
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    WriteFuzzFile(structure, text);
    LoadFuzzSchema(structure, SchemaFormat::Json);
    WriteFuzzFile(FuzzFile("any.json"), text);
    LoadFuzzSchema(sound, SchemaFormat::Json);
    return 0;
}

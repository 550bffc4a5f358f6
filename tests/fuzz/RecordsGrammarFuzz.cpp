// Records grammars of any content: the text serves as the structure of a message for sound records,
// and as the records of a sound structure.
#include <cstdint>

#include "SchemaFuzz.h"

namespace {

constexpr const char* kImport = "from records1 import x\n";
constexpr const char* kStructure =
    "from records2 import x\n"
    "structure=[{ID:'ST',MIN:1,MAX:1,LEVEL:[{ID:'REF',MIN:0,MAX:1},{ID:'N1',MIN:0,MAX:9}]}]";
constexpr const char* kRecords =
    "recorddefs={'ST':[['BOTSID','M',3,'AN'],['ST01','M',3,'ID']],"
    "'REF':[['C040','C',[['1','M',(2,3),'ID']]]],'N1':[['N101','M',3,'ID']]}";

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const std::string structure = FuzzFile("structure.py");
    static const std::string sound = [] {
        WriteFuzzFile(FuzzFile("records1.py"), kRecords);
        WriteFuzzFile(FuzzFile("sound.py"), kStructure);
        return FuzzFile("sound.py");
    }();
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    WriteFuzzFile(structure, kImport + std::string(text));
    LoadFuzzSchema(structure, SchemaFormat::Records);
    WriteFuzzFile(FuzzFile("records2.py"), text);
    LoadFuzzSchema(sound, SchemaFormat::Records);
    return 0;
}

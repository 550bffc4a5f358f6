// XML configurations of any content: the text serves as the main file for sound definitions, and as
// the definitions and codes of a sound main file.
#include <cstdint>

#include "SchemaFuzz.h"

namespace {

constexpr const char* kMessage =
    "<c><Include href='any.segment'/><Include href='any.codelist'/><Group name='message'>"
    "<Segment ref='ST'/><Group><Segment ref='N1'/><Segment ref='REF'/></Group></Group></c>";
constexpr const char* kDefinitions =
    "<c><Data name='1'/><Composite name='C040'><Data ref='1'/></Composite><Segment name='ST'>"
    "<Data ref='1'/><Composite ref='C040'/></Segment><Segment name='N1'><Data "
    "ref='1'/></Segment></c>";

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const std::string any = FuzzFile("any.config");
    static const std::string sound = [] {
        WriteFuzzFile(FuzzFile("x12.segment"), kDefinitions);
        WriteFuzzFile(FuzzFile("x12.codelist"), "<c><Field Name='1'><Value Code='0'/></Field></c>");
        WriteFuzzFile(FuzzFile("sound.config"), kMessage);
        return FuzzFile("sound.config");
    }();
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    WriteFuzzFile(any, text);
    LoadFuzzSchema(any, SchemaFormat::XmlConfig);
    WriteFuzzFile(FuzzFile("any.segment"), text);
    WriteFuzzFile(FuzzFile("any.codelist"), text);
    LoadFuzzSchema(sound, SchemaFormat::XmlConfig);
    return 0;
}

// Documents of all five standards, read by a host whose event handler does whatever the interface
// offers: it parses, resets, loads schemas, changes settings and delimiters, selects nodes, reads
// every property, and destroys the instance.
#include <random>
#include <string>

#include "quorveledi.h"

namespace {

// Puts one reader instance through random calls of the C interface, many of them made from inside
// its own events. The entry point builds a Host from the first two bytes, parses the rest in two
// pieces and then, after a reset, as a whole. Events come back through OnEvent to HandleEvent,
// which may call Act and so re-enter the reader that is still at work. The choices are drawn from
// one generator seeded by the input, so the same input draws the same numbers. The methods share
// self_, which turns null once Act has destroyed the instance.
#define ID(name) QUORVELEDI_X12READER_##name

constexpr const char* kRequests[] = {
    "EDIStandard=1",
    "CheckISAQualifiers=False",
    "CheckISAQualifiers=True",
    "ISA11IsRepetitionSeparator=False",
    "StrictSchemaValidation=Fail",
    "StrictSchemaValidation=Warn",
    "StrictSchemaValidation=No",
    "CrossFieldValidationEnabled=True",
    "AllowShortISA=True",
    "AllowTrailingSeparator=False",
    "UseSchemaId=True",
    "ResolveXPathOnSet=True",
    "ElementDelimiter=:",
    "SegmentDelimiter=",
    "ComponentDelimiter=*",
    "ReleaseChar=\\",
    "PrintXML",
};
constexpr const char* kPaths[] = {
    "/", "..", "*", "*[2]", "*[last()]", "/IX[last()]/FG/TX[last()-1]", "/IX/*/*[@ST01=850]/*",
};

class Host {
public:
    // All components have the same frame: the functions of one drive the instances of each.
    Host(unsigned standard, unsigned seed) : random_(seed) {
        // The element type is taken from the X12 function, so a create function with another
        // signature would not compile here. The index wraps around: a first byte of 7 gives 7 % 5
        // = 2, the TRADACOMS reader.
        static constexpr decltype(&QuorvelEDI_X12Reader_Create) kCreate[] = {
            QuorvelEDI_X12Reader_Create, QuorvelEDI_EDIFACTReader_Create,
            QuorvelEDI_TRADACOMSReader_Create, QuorvelEDI_VDAReader_Create,
            QuorvelEDI_HL7Reader_Create};
        self_ = kCreate[standard % std::size(kCreate)](&Host::OnEvent, this, nullptr, 0);
    }
    // If Act has destroyed the instance, self_ is null here, so the old handle is not destroyed
    // twice.
    ~Host() { QuorvelEDI_X12Reader_Destroy(self_); }

    void Parse(std::string_view piece) {
        // A string_view has no terminator and Set passes 0 as the length, so the copy supplies the
        // terminating zero.
        const std::string text(piece);
        Set(ID(INPUT_DATA), text.c_str());
        Call(ID(DO_PARSE), "");
        // One more action outside any event. The parse before it may already have ended with self_
        // null.
        Act();
    }
    void ReadEverything() {
        const int count = Get(ID(ELEMENT_COUNT), 0);
        // Relies on the property numbers between these two being consecutive. Each one is read at
        // the first index, the last and one past the end: a count of 3 gives 0, 2 and 3, a count
        // of 0 gives 0, -1 and 0.
        for (int id = ID(BUILD_DOM); id <= ID(TRANSACTION_CODE); ++id) {
            Get(id, 0);
            Get(id, count - 1);
            Get(id, count);
        }
        Call(ID(DO_DUMP_DOM), "");
        Call(ID(DO_CHECK_END_OF_INPUT), "");
    }
    void Reset() { Call(ID(DO_RESET), ""); }

private:
    static int OnEvent(void* self, int, int, void**, int*) {
        return static_cast<Host*>(self)->HandleEvent();
    }
    int HandleEvent() {
        // Act can start another parse, which raises events in turn. The limit ends this nesting:
        // only the first 199 events act, later ones just return a code.
        if (self_ != nullptr && ++events_ < 200) {
            Act();
        }
        // The reader gets 0 or 1 as the result of the event, so both answers are exercised.
        return static_cast<int>(random_() % 2);
    }

    template <class Table>
    auto Pick(const Table& table) {
        return table[random_() % std::size(table)];
    }
    int Get(int property, int index) {
        std::int64_t value = 0;
        return QUORVELEDI_TO_INT(QuorvelEDI_X12Reader_Get(self_, property, index, nullptr, &value));
    }
    void Set(int property, const void* value, int index = 0) {
        QuorvelEDI_X12Reader_Set(self_, property, index, value, 0);
    }
    void Call(int method, const char* argument) {
        void* arguments[4] = {const_cast<char*>(argument)};
        int lengths[4] = {};
        QuorvelEDI_X12Reader_Do(self_, method, 1, arguments, lengths, nullptr);
    }

    void Act() {
        // Doubled labels make an action twice as likely: settings, paths and full reads have two
        // chances in 16 each. Only the value 15 reaches the default.
        switch (random_() % 16) {
            case 0:
                return Call(ID(DO_PARSE), "");
            case 1:
                return Reset();
            case 2:
                return Call(ID(DO_LOAD_SCHEMA), TEST_DATA "/edi/schemas/850.sef");
            case 3:
            case 4:
                return Call(ID(DO_CONFIG), Pick(kRequests));
            case 5:
            case 6:
                return Set(ID(XPATH), Pick(kPaths));
            case 7:
                return Call(ID(DO_TRY_SET_XPATH), Pick(kPaths));
            case 8:
                return Set(ID(BUILD_DOM), QUORVELEDI_INT(random_() % 4));
            case 9:
                return Set(ID(INPUT_DATA), "ISA*IEA*1~");
            case 10:
                return Set(ID(ELEMENT_REPEAT_INDEX), QUORVELEDI_INT(random_() % 3),
                           static_cast<int>(random_() % 4));
            case 11:
                return Set(ID(COMPONENT_INDEX), QUORVELEDI_INT(random_() % 3),
                           static_cast<int>(random_() % 4));
            case 12:
            case 13:
                return ReadEverything();
            case 14:
                // A second draw keeps destruction rare, at about one Act in 128, so that most runs
                // get further into the document.
                if (random_() % 8 == 0) {
                    QuorvelEDI_X12Reader_Destroy(self_);
                    // Must follow the destruction at once: HandleEvent tests self_, and the outer
                    // calls still to come pass it on.
                    self_ = nullptr;
                }
                return;
            default:
                return;
        }
    }

    std::minstd_rand random_;
    void* self_;
    int events_ = 0;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    if (size < 2) {
        return 0;
    }
    const std::string_view text(reinterpret_cast<const char*>(data) + 2, size - 2);
    const unsigned seed = data[1];
    // The generator turns a seed of 0 into 1, so adding 1 keeps all 256 values of the byte
    // distinct.
    Host host(data[0], seed + 1);
    // The second byte also places the cut: 100 bytes with a seed of 128 are cut at 50. The factor
    // stays below 1, so the second piece is empty only if the text is.
    const std::size_t middle = text.size() * seed / 256;
    host.Parse(text.substr(0, middle));
    host.Parse(text.substr(middle));
    host.ReadEverything();
    host.Reset();
    host.Parse(text);
    host.ReadEverything();
    return 0;
}

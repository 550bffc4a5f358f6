// The five reader components, through the shared library and as a host uses them.
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>

#include "components/ComponentHost.h"

namespace {

// The ids are the same for all five.
#define ID(name) QUORVELEDI_X12READER_##name

class Reader : public ComponentHost {
public:
    explicit Reader(const ComponentExports& exports = EXPORTS_OF(X12Reader))
        : ComponentHost(exports) {}

    // Sets the input first and then parses it, returning the code of the parse. EXPECT_EQ is used
    // because ASSERT_EQ cannot stand in a function that returns a value; a refused input fails the
    // test and the parse is still tried.
    int Parse(const std::string& text) {
        EXPECT_EQ(Set(ID(INPUT_DATA), text), 0);
        return Call(ID(DO_PARSE));
    }
};

// Later tests count on the details of this document. It has ten segments, REF02 has two
// repetitions (A:B and C) of which the first has two components, and XX is a unit that the 850
// schema does not list. ISA11 holds ^ and ISA16 holds :, which makes both signs separators in
// REF02. SE01 is 6 for ST, BEG, REF, PO1, CTT and SE.
const std::string kOrder =
    "ISA*00*          *00*          *ZZ*SENDER         *ZZ*RECEIVER       "
    "*260709*1200*^*00501*000000001*0*P*:~GS*PO*S1*R1*20260709*1200*1*X*004010~"
    "ST*850*0001~BEG*00*SA*PO-1**20260709~REF*IA*A:B^C~PO1*1*5*XX*1.5~CTT*1~SE*6*0001~"
    "GE*1*1~IEA*1*000000001~";

TEST(ReadersTest, EachReadsItsOwnStandard) {
    const struct {
        ComponentExports exports;
        const char* input;
        // The handler joins the first three parameters of the start event with spaces. TXS does
        // not stand in the VDA record, while 00023 and 511 do; for HL7 the caret of ADT^A01
        // becomes an underscore.
        const char* transaction;  // tag, control number, code
        const char* version;
    } kCases[] = {
        {EXPORTS_OF(X12Reader), kOrder.c_str(), "ST 0001 850", "004010"},
        {EXPORTS_OF(EDIFACTReader),
         "UNB+UNOC:3+A+C+260709:1200+7'UNH+1+ORDERS:D:96A:UN'UNT+2+1'UNZ+1+7'", "UNH 1 ORDERS",
         "D96A"},
        {EXPORTS_OF(TRADACOMSReader),
         "STX=ANA:1+S:S+R:R+260709:120000+X'MHD=1+ORDHDR:9'MTR=2'END=1'", "MHD 1 ORDHDR", "9"},
        {EXPORTS_OF(VDAReader), "51102110259012323625   00022000232401 231\r\n", "TXS 00023 511",
         "02"},
        {EXPORTS_OF(HL7Reader), "MSH|^~\\&|A|B|C|D|2026||ADT^A01|1|P|2.3\rPID|1\r", "MSH 1 ADT_A01",
         "2.3"},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.input);
        Reader reader(c.exports);
        std::string transaction;
        reader.handler = [&](int event, void** parameters) {
            // The text is appended and not assigned, so a second start event would lengthen it and
            // fail the comparison below.
            if (event == ID(ON_START_TRANSACTION)) {
                for (int i = 0; i < 3; ++i) {
                    transaction += i == 0 ? "" : " ";
                    transaction += static_cast<const char*>(parameters[i]);
                }
            }
            return 0;
        };
        EXPECT_EQ(reader.Parse(c.input), 0) << reader.LastError();
        EXPECT_EQ(transaction, c.transaction);
        EXPECT_EQ(reader.Text(ID(STANDARD_VERSION)), c.version);
    }
}

// A host sees all bytes, with their number, wherever it asks for them.
TEST(ReadersTest, BinaryElementsKeepTheirBytes) {
    // Eleven bytes are spelled out and the closing NUL of the literal is the twelfth, which is the
    // number that BIN01 announces. The value also holds the segment terminator twice, so a reader
    // that looked for ~ instead of counting would end it too early.
    const std::string bytes("%PDF\0~1.7~\xFF", 12);
    const std::string segment = "BIN*12*" + bytes + "~";
    std::string document = kOrder;
    // Replacing no characters inserts the segment between ST and BEG.
    document.replace(document.find("BEG*"), 0, segment);
    // With 0 there is a tree to ask after the parse. With 3 there is none, so the element has to
    // be read while its event runs.
    for (const int mode : {0, 3}) {
        Reader reader;
        EXPECT_EQ(reader.SetNumber(ID(BUILD_DOM), mode), 0);
        int found = 0;
        reader.handler = [&](int event, void** parameters) {
            if (event == ID(ON_SEGMENT) &&
                std::string(static_cast<char*>(parameters[0])) == "BIN") {
                ++found;
                EXPECT_EQ(reader.lengths[0], 0);  // only what holds a NUL has one
                // Parameter 3 is the whole segment with its terminator. It has to be built from
                // pointer and length, because from the pointer alone the string would end behind
                // %PDF.
                EXPECT_EQ(std::string(static_cast<char*>(parameters[3]),
                                      static_cast<std::size_t>(reader.lengths[3])),
                          segment);
                EXPECT_EQ(reader.Bytes(ID(FULL_SEGMENT)), segment);
                EXPECT_EQ(mode == 0 || reader.Bytes(ID(ELEMENT_VALUE), 1) == bytes, true);
            }
            return 0;
        };
        // The document holds a NUL, so it goes in through SetBytes and not through Parse, which
        // uses Set.
        EXPECT_EQ(reader.SetBytes(ID(INPUT_DATA), document), 0);
        EXPECT_EQ(reader.Bytes(ID(INPUT_DATA)), document);
        EXPECT_EQ(reader.Call(ID(DO_PARSE)), 0) << reader.LastError();
        EXPECT_EQ(reader.Call(ID(DO_CHECK_END_OF_INPUT)), 0);
        EXPECT_EQ(found, 1);
        if (mode == 0) {
            // Index 1 is BIN02, since indexes count from 0. The element has no components, so its
            // value and its component value are the same twelve bytes.
            EXPECT_EQ(reader.Set(ID(XPATH), "/IX/FG/TX/BIN"), 0);
            EXPECT_EQ(reader.Bytes(ID(ELEMENT_VALUE), 1), bytes);
            EXPECT_EQ(reader.Bytes(ID(COMPONENT_VALUE), 1), bytes);
        }
    }
}

// A host may give the length of its buffer, in which a longer document stood before.
TEST(ReadersTest, ATextEndsAtTheNulOfItsBuffer) {
    using namespace std::string_literals;
    const std::string message = "MSH|^~\\&|A|B|C|D|2026||ADT^A01|1|P|2.3\rPID|1\r";
    const std::string interchange = "STX=ANA:1+S:S+R:R+260709:120000+X'MHD=1+ORDHDR:9'MTR=2'END=1'";
    // The s suffix keeps the NULs in the string. The record has 41 characters, three NULs and a
    // line end, 46 bytes in all, so substr(0, 41) in the table is the record without its filling.
    const std::string filled = "51102110259012323625   00022000232401 231\0\0\0\r\n"s;
    const struct {
        ComponentExports exports;
        // Where the rest is not read, the buffer closes with a NUL. In \0TR=3' that NUL has
        // overwritten the M of an older MTR. The HL7 row whose buffer ends with CR is read whole,
        // with the NUL in it. The BIN row announces twelve bytes and has eight, four in the text
        // and four behind it, and its parse still returns 0.
        std::string text, behind;
        bool isRead;  // what stands behind the text
    } kCases[] = {
        {EXPORTS_OF(HL7Reader), message, "\0|1\rOBX|1|ST|HIV||positive\r\0\0"s, false},
        {EXPORTS_OF(TRADACOMSReader), interchange, "\0TR=3'END=1'\0"s, false},
        {EXPORTS_OF(VDAReader), "51102110259012323625   00022000232401 231\r\n", "\0abc\r\n\0"s,
         false},
        {EXPORTS_OF(HL7Reader), message, "\0|1\rOBX|1\r"s, true},
        // Several texts with a NUL behind each, and records that are filled with them.
        {EXPORTS_OF(HL7Reader), message + "\0\0"s + message, "\0"s, false},
        {EXPORTS_OF(TRADACOMSReader), interchange + "\r\n\0"s + interchange, "\0"s, false},
        {EXPORTS_OF(VDAReader), filled + filled, "\0abc\r\n\0"s, false},
        {EXPORTS_OF(VDAReader), filled.substr(0, 41), "\0\0"s, false},
        // A binary element may be cut behind any byte.
        {EXPORTS_OF(X12Reader), kOrder.substr(0, kOrder.find("BEG*")) + "BIN*12*%PDF", "\0~1\0"s,
         true},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.text);
        Reader reader(c.exports);
        EXPECT_EQ(reader.SetBytes(ID(INPUT_DATA), c.text + c.behind), 0);
        EXPECT_EQ(reader.Call(ID(DO_PARSE)), 0) << reader.LastError();
        // The parse returns 0 in every row, so it is the byte count that shows where reading
        // stopped.
        EXPECT_EQ(reader.Int64(ID(BYTES_PARSED)),
                  static_cast<std::int64_t>(c.text.size() + (c.isRead ? c.behind.size() : 0)));
    }
}

TEST(ReadersTest, WithoutTreeTheEventsTellTheirSegment) {
    Reader reader;
    // A value of 7 is taken without an error and reads back as 3.
    EXPECT_EQ(reader.SetNumber(ID(BUILD_DOM), 7), 0);
    EXPECT_EQ(reader.Number(ID(BUILD_DOM)), 3);
    std::string nodes;
    reader.handler = [&](int event, void**) {
        // The schema event belongs to no segment of its own and would add an extra entry to the
        // list.
        if (event != ID(ON_RESOLVE_SCHEMA)) {
            nodes += reader.Text(ID(NODE_TAG)) + std::to_string(reader.Number(ID(NODE_TYPE))) +
                     "#" + std::to_string(reader.Number(ID(SEGMENT_NUMBER))) + " ";
        }
        if (reader.Text(ID(NODE_NAME)) == "REF") {
            EXPECT_EQ(reader.Text(ID(FULL_SEGMENT)), "REF*IA*A:B^C~");
            EXPECT_EQ(reader.Number(ID(ELEMENT_COUNT)), 2);
            EXPECT_EQ(reader.Number(ID(COMPONENT_COUNT), 1), 2);
            // The first number is the new value and the second is the index of the element:
            // component 1 of element 1, which is the B of A:B.
            EXPECT_EQ(reader.SetNumber(ID(COMPONENT_INDEX), 1, 1), 0);
            EXPECT_EQ(reader.Text(ID(COMPONENT_VALUE), 1), "B");
        }
        return 0;
    };
    EXPECT_EQ(reader.Parse(kOrder), 0);
    // An entry is tag, node type and segment number, so ISA4#1 is ISA, type 4, segment 1. BEG,
    // REF, PO1 and CTT share type 7, while each envelope segment has a type of its own.
    EXPECT_EQ(nodes, "ISA4#1 GS11#2 ST6#3 BEG7#4 REF7#5 PO17#6 CTT7#7 SE9#8 GE10#9 IEA5#10 ");
    EXPECT_EQ(reader.Int64(ID(BYTES_PARSED)), static_cast<std::int64_t>(kOrder.size()));
    // Without a tree, setting a path is an error. The trying call returns 0 all the same and gives
    // its answer in second, which is null here.
    EXPECT_EQ(reader.Set(ID(XPATH), "/"), 1013);
    EXPECT_EQ(reader.Call(ID(DO_TRY_SET_XPATH), "/"), 0);
    EXPECT_EQ(reader.second, nullptr);
}

TEST(ReadersTest, TheTreeAnswersWithTheSchema) {
    Reader reader;
    int warnings = 0;
    reader.handler = [&](int event, void** parameters) {
        // The schema is loaded inside the event, in the middle of the parse, and already serves
        // the transaction being read. The warning, the loop in the path and the data types below
        // depend on it.
        if (event == ID(ON_RESOLVE_SCHEMA)) {
            EXPECT_STREQ(static_cast<const char*>(parameters[0]), "850");
            EXPECT_EQ(reader.Call(ID(DO_LOAD_SCHEMA), TEST_DATA "/edi/schemas/850.sef"), 0);
        }
        warnings += event == ID(ON_WARNING) ? 1 : 0;
        return 0;
    };
    EXPECT_EQ(reader.Parse(kOrder), 0);
    EXPECT_GT(warnings, 0);  // XX is no unit
    EXPECT_EQ(reader.Number(ID(ELEMENT_COUNT)), 0);

    EXPECT_EQ(reader.Set(ID(XPATH), "/IX/FG/TX[@ST01=850]/PO1Loop1[1]/PO1"), 0);
    EXPECT_EQ(reader.Text(ID(TRANSACTION_CODE)), "850");
    EXPECT_EQ(reader.Number(ID(NODE_TYPE)), 7);
    EXPECT_EQ(reader.Text(ID(ELEMENT_NAME), 2), "PO103");
    EXPECT_EQ(reader.Text(ID(ELEMENT_VALUE), 2), "XX");
    EXPECT_EQ(reader.Text(ID(COMPONENT_VALUE), 2), "XX");
    EXPECT_EQ(reader.Text(ID(COMPONENT_NAME), 2), "");
    EXPECT_EQ(reader.Text(ID(ELEMENT_DATA_TYPE), 2), "ID");
    EXPECT_EQ(reader.Text(ID(ELEMENT_DATA_TYPE), 3), "R");
    // PO1 has four elements, so 3 is the last index and 4 the first one outside. Each call tells
    // this in its own way: CheckIndex returns 280, Text gives an empty string and leaves 432 as
    // the last error, and SetNumber returns 432.
    EXPECT_EQ(reader.CheckIndex(ID(ELEMENT_VALUE), 3), 0);
    EXPECT_EQ(reader.CheckIndex(ID(ELEMENT_VALUE), 4), 280);
    EXPECT_EQ(reader.Text(ID(ELEMENT_VALUE), 4), "");
    EXPECT_EQ(reader.LastErrorCode(), 432);
    EXPECT_EQ(reader.LastError(), "Invalid ElementIndex (out of bounds).");
    EXPECT_EQ(reader.SetNumber(ID(ELEMENT_REPEAT_INDEX), 0, 4), 432);
    EXPECT_EQ(reader.Number(ID(ELEMENT_REPEAT_COUNT), 4), 0);  // numbers are no error
    EXPECT_EQ(reader.LastErrorCode(), 0);

    // The path is relative to PO1: one step up is PO1Loop1, two steps up is the transaction, which
    // holds REF.
    EXPECT_EQ(reader.Set(ID(XPATH), "../../REF"), 0);
    // An element without repetitions counts 0 and not 1.
    EXPECT_EQ(reader.Number(ID(ELEMENT_REPEAT_COUNT), 0), 0);
    EXPECT_EQ(reader.Number(ID(ELEMENT_REPEAT_COUNT), 1), 2);
    // The schema calls REF02 simple: its components come when they are asked for.
    EXPECT_EQ(reader.Number(ID(COMPONENT_COUNT), 1), 2);
    // Until a component is chosen, the value is the whole repetition.
    EXPECT_EQ(reader.Text(ID(COMPONENT_VALUE), 1), "A:B");
    EXPECT_EQ(reader.SetNumber(ID(COMPONENT_INDEX), 0, 1), 0);
    EXPECT_EQ(reader.Text(ID(COMPONENT_VALUE), 1), "A");
    EXPECT_EQ(reader.SetNumber(ID(COMPONENT_INDEX), 1, 1), 0);
    EXPECT_EQ(reader.Text(ID(COMPONENT_VALUE), 1), "B");
    // Setting the repeat index drops the chosen component even if the index stays the same, so the
    // value is A:B again and not B.
    EXPECT_EQ(reader.SetNumber(ID(ELEMENT_REPEAT_INDEX), 0, 1), 0);
    EXPECT_EQ(reader.Text(ID(COMPONENT_VALUE), 1), "A:B");
    EXPECT_EQ(reader.Number(ID(COMPONENT_INDEX), 1), 0);
    EXPECT_EQ(reader.SetNumber(ID(ELEMENT_REPEAT_INDEX), 1, 1), 0);
    EXPECT_EQ(reader.Text(ID(ELEMENT_VALUE), 1), "C");
    EXPECT_EQ(reader.SetNumber(ID(ELEMENT_REPEAT_INDEX), 2, 1), 1022);
    EXPECT_EQ(reader.LastError(), "Invalid repeat index value.");
    EXPECT_EQ(reader.SetNumber(ID(COMPONENT_INDEX), 5, 1), 1011);
    EXPECT_EQ(reader.LastError(), "Element REF02 does not have a component at position 5");

    // A path that finds nothing leaves the former one in force, in the words in which the host
    // gave it.
    EXPECT_EQ(reader.Set(ID(XPATH), "NoSuchNode"), 1012);
    EXPECT_EQ(reader.Text(ID(XPATH)), "../../REF");
    EXPECT_EQ(reader.Call(ID(DO_HAS_XPATH), "/IX"), 0);
    EXPECT_EQ(reader.second, QUORVELEDI_INT(1));
    EXPECT_EQ(reader.Call(ID(DO_PRINT_SCHEMAS)), 0);
    const std::string schemas = static_cast<const char*>(reader.first);
    EXPECT_NE(schemas.find("\r\n  PO1Loop1[1,100000]"), std::string::npos) << schemas;
    EXPECT_EQ(reader.Call(7), 702);
    EXPECT_EQ(reader.Call(10), 0);
}

TEST(ReadersTest, AFailingHandlerEndsNothing) {
    Reader reader;
    int errors = 0;
    int segments = 0;
    reader.handler = [&](int event, void** parameters) {
        if (event == ID(ON_ERROR)) {
            ++errors;
            EXPECT_EQ(QUORVELEDI_TO_INT(parameters[0]), 5);
        }
        // The handler fails for BEG, REF, PO1 and CTT, but only the first failure raises ON_ERROR.
        // The envelope segments have events of their own and are not counted here.
        segments += event == ID(ON_SEGMENT) ? 1 : 0;
        return event == ID(ON_SEGMENT) ? 5 : 0;
    };
    EXPECT_EQ(reader.Parse(kOrder), 0);
    EXPECT_EQ(segments, 4);
    EXPECT_EQ(errors, 1);
    EXPECT_EQ(reader.EventErrorCode(), 5);
    EXPECT_EQ(reader.EventError(), "An unhandled error occurred in the Segment event handler");
}

// Every event uses the instance for whatever it can do, and the last one destroys it.
TEST(ReadersTest, HandlersMayUseAndDestroyTheirInstance) {
    // Each round destroys the reader one event later than the round before. As events has to equal
    // destroyAt at the end, the document must raise at least eleven events.
    for (int destroyAt = 1; destroyAt < 12; ++destroyAt) {
        Reader reader;
        int events = 0;
        int eventsAfterDestroy = 0;
        reader.handler = [&](int, void**) {
            // The instance is gone by now, so a late event may only be counted and must not call
            // the reader.
            if (events == destroyAt) {
                ++eventsAfterDestroy;
                return 0;
            }
            ++events;
            // What would disturb the running parse is refused with 1100: another parse, a reset, a
            // change of standard. New input, other settings, schemas and the tree mode are taken,
            // and the parse still goes on through the old document.
            EXPECT_EQ(reader.Call(ID(DO_PARSE)), 1100);
            EXPECT_EQ(reader.Call(ID(DO_RESET)), 1100);
            EXPECT_EQ(reader.Set(ID(INPUT_DATA), "ISA*"), 0);
            EXPECT_EQ(reader.Call(ID(DO_CONFIG), "EDIStandard=5"), 1100);
            EXPECT_EQ(reader.Call(ID(DO_CONFIG), "CheckISAQualifiers=False"), 0);
            EXPECT_EQ(reader.Call(ID(DO_LOAD_SCHEMA), TEST_DATA "/edi/schemas/850.sef"), 0);
            EXPECT_EQ(reader.SetNumber(ID(BUILD_DOM), events % 4), 0);
            (void)reader.Call(ID(DO_TRY_SET_XPATH), "/IX[last()]/FG/TX/*[last()]");
            (void)reader.Text(ID(ELEMENT_VALUE), 0);
            if (events == destroyAt) {
                reader.Destroy();
            }
            return 0;
        };
        EXPECT_EQ(reader.Set(ID(INPUT_DATA), kOrder), 0);
        EXPECT_EQ(reader.Call(ID(DO_PARSE)), 0);
        EXPECT_EQ(events, destroyAt);
        EXPECT_EQ(eventsAfterDestroy, 0);
    }
}

[[noreturn]] void EndWhileThreadsRead(std::chrono::microseconds delay) {
    for (int i = 0; i < 4; ++i) {
        // Each thread has its own copy of the text, because std::exit destroys kOrder while these
        // detached threads still run.
        std::thread([text = kOrder] {
            while (true) {
                Reader reader;
                (void)reader.Set(ID(INPUT_DATA), text);
                (void)reader.Call(ID(DO_PARSE));
            }
        }).detach();
    }
    std::this_thread::sleep_for(delay);
    std::exit(0);
}

#ifndef SANITIZED  // their allocator itself leaves its locks to the child as they were
// It must not wait for a lock that a thread of its parent held.
TEST(ReadersTest, AForkedChildLoadsSchemasWhileItsParentDoes) {
    const auto load = [] {
        return Reader().Call(ID(DO_LOAD_SCHEMA), TEST_DATA "/edi/schemas/850.sef");
    };
    std::atomic<bool> goesOn{true};
    const auto loadOn = [&] {
        while (goesOn) {
            EXPECT_EQ(load(), 0);
        }
    };
    // Declared after the flag and the lambda, so that both outlive the threads. A jthread joins in
    // its destructor, and that join would not end if goesOn were still true.
    const std::jthread others[] = {std::jthread(loadOn), std::jthread(loadOn),
                                   std::jthread(loadOn)};
    int status = 0;
    for (int i = 0; i < 100 && status == 0; ++i) {
        // Only the forking thread lives on in the child. A lock that another thread held at this
        // moment stays locked in the child's copy.
        const pid_t child = fork();
        if (child == 0) {
            // SIGALRM kills a child that hangs on such a lock. Its status is then not 0 and the
            // loop stops, where waitpid would otherwise wait without end.
            alarm(20);
            _exit(load());
        }
        waitpid(child, &status, 0);
    }
    goesOn = false;
    EXPECT_EQ(status, 0);
}
#endif

// Runtimes with threads of their own leave them running.
TEST(ReadersDeathTest, TheProcessMayEndWhileThreadsRead) {
    for (int i = 0; i < 10; ++i) {
        // EXPECT_EXIT runs the call in a child process, and the empty pattern accepts any output.
        EXPECT_EXIT(EndWhileThreadsRead(std::chrono::milliseconds(20)), testing::ExitedWithCode(0),
                    "");
    }
    // While they create their first instances.
    for (int i = 0; i < 100; ++i) {
        // Delays from 0 to 198 microseconds let the process end at many different points of the
        // start.
        EXPECT_EXIT(EndWhileThreadsRead(std::chrono::microseconds(2 * i)),
                    testing::ExitedWithCode(0), "");
    }
}

}  // namespace

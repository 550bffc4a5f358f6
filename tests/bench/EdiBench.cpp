// MB/s and peak memory of reading EDI files as a host does, through the shared library: with an
// event for each segment, with every value fetched in it, with schema and validation, and with the
// whole document kept; beside parsers from npm on the same files. And of translating them to XML
// and JSON, and from there back.
//
//     npm install --prefix /tmp/peers x12-parser ts-edifact simple-hl7
//     edi_bench /tmp/peers [X12-FILE EDIFACT-FILE HL7-FILE]
//
// Without files it makes its own. Every measurement is a process of its own, and the best of a few
// rounds counts.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>

#include "bench/EdiInput.h"
#include "quorveledi.h"

namespace {

constexpr std::size_t kSize = 64 << 20;
constexpr int kRounds = 3;

struct Result {
    double megabytesPerSecond = 0;
    double peakMegabytes = 0;
};

// The work answers the seconds that it took; 0 for a failure.
Result MeasureApart(const std::function<double()>& work, double size) {
    // Stays at zeros when no round succeeds, which Print and the comparison with the peer take as
    // no result.
    Result best;
    for (int round = 0; round < kRounds; ++round) {
        int ends[2];
        if (pipe(ends) != 0) {
            return {};
        }
        const pid_t child = fork();
        // The child works on a copy of the parent's memory and sends back only its seconds. It
        // leaves by _exit, so that output buffered before the fork is not written a second time
        // and no exit handlers of the parent run.
        if (child == 0) {
            const double seconds = work();
            _exit(write(ends[1], &seconds, sizeof seconds) == sizeof seconds ? 0 : 1);
        }
        // The parent must close its writing end before it reads; otherwise a child that dies
        // without an answer would leave the read waiting forever.
        close(ends[1]);
        double seconds = 0;
        const bool answered = read(ends[0], &seconds, sizeof seconds) == sizeof seconds;
        close(ends[0]);
        rusage usage{};
        // Collects the child and the resources it used. Its peak includes processes it has waited
        // for itself, so the memory of a peer started through popen counts too. Linux gives
        // ru_maxrss in kilobytes.
        wait4(child, nullptr, 0, &usage);
        // Speed and memory come from the same round, the fastest: 64 MiB in 0.5 s are 134 MB/s.
        if (answered && seconds > 0 && size / 1e6 / seconds > best.megabytesPerSecond) {
            best = {size / 1e6 / seconds, static_cast<double>(usage.ru_maxrss) / 1e3};
        }
    }
    return best;
}

// All components have the same frame: the functions of one drive the instances of each.
#define READER(name) QUORVELEDI_X12READER_##name
#define TRANSLATOR(name) QUORVELEDI_X12TRANSLATOR_##name
using Create = decltype(&QuorvelEDI_X12Reader_Create);

struct Standard {
    const char* name;
    Create createReader;
    // Has the type of the reader's function, so the table compiles only while both have the same
    // signature.
    Create createTranslator;
    std::string (*make)(std::size_t);
    const char* schema;  // of what `make` gives
    // Both the label in the output and the parser name handed to edi_peers.js.
    const char* peer;
};

struct Reading {
    bool fetchesValues = false;
    // The runs for events, values and validation keep this 3; the one for the whole document
    // passes 0.
    int buildDom = 3;
    const char* schema = nullptr;
};

// What OnEvent works on: its address goes to the reader as the callback's parameter, so it must
// stay in place until parsing ends. The counts later let Read tell a real result from a run that
// did nothing.
struct Host {
    void* reader = nullptr;
    bool fetchesValues = false;
    long segments = 0;
    long filledValues = 0;
    long warnings = 0;

    void* Get(int property, int index = 0) const {
        return QuorvelEDI_X12Reader_Get(reader, property, index, nullptr, nullptr);
    }
    static int OnEvent(void* parameter, int event, int, void**, int*) {
        Host& host = *static_cast<Host*>(parameter);
        host.warnings += event == READER(ON_WARNING) ? 1 : 0;
        if (event != READER(ON_SEGMENT)) {
            return 0;
        }
        ++host.segments;
        // Numbers come back packed into the pointer itself, values as a pointer to text.
        const int count =
            host.fetchesValues ? QUORVELEDI_TO_INT(host.Get(READER(ELEMENT_COUNT))) : 0;
        for (int i = 0; i < count; ++i) {
            // Looks at the first character, so that each value is really touched, and counts those
            // that are not empty.
            host.filledValues += *static_cast<const char*>(host.Get(READER(ELEMENT_VALUE), i)) != 0;
        }
        return 0;
    }
};

// 0 when the method fails.
double SecondsOf(void* instance, int method, const char* argument = nullptr) {
    // One argument is passed to each method; for those that need none it is null.
    void* arguments[] = {const_cast<char*>(argument)};
    const auto start = std::chrono::steady_clock::now();
    const int code = QuorvelEDI_X12Reader_Do(instance, method, 1, arguments, nullptr, nullptr);
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    if (code != 0) {
        std::fprintf(stderr, "%d %s\n", code, QuorvelEDI_X12Reader_GetLastError(instance));
    }
    return code == 0 ? time.count() : 0;
}

// Gives the seconds of parsing alone, or 0 when the result cannot be relied on. It runs in the
// child of MeasureApart, whose exit releases the reader.
double Read(const Standard& standard, const std::string& path, const Reading& how) {
    Host host{.fetchesValues = how.fetchesValues};
    host.reader = standard.createReader(&Host::OnEvent, &host, nullptr, 0);
    QuorvelEDI_X12Reader_Set(host.reader, READER(BUILD_DOM), 0, QUORVELEDI_INT(how.buildDom), 0);
    QuorvelEDI_X12Reader_Set(host.reader, READER(INPUT_FILE), 0, path.c_str(), 0);
    // Loaded before the parse and timed apart, so that its cost does not enter the result.
    if (how.schema != nullptr && SecondsOf(host.reader, READER(DO_LOAD_SCHEMA), how.schema) == 0) {
        return 0;
    }
    const double seconds = SecondsOf(host.reader, READER(DO_PARSE));
    // A fast parse counts only if segments arrived, no warning came, values were filled exactly
    // when they were asked for, and the check for the end of the input succeeded.
    const bool isSound = host.segments > 0 && host.warnings == 0 &&
                         (host.filledValues > 0) == how.fetchesValues &&
                         SecondsOf(host.reader, READER(DO_CHECK_END_OF_INPUT)) > 0;
    return isSound ? seconds : 0;
}

// The form is a number of the translator components; the other side is the standard's EDI.
double Translate(const Standard& standard, int form, bool fromEdi, const std::string& input,
                 const std::string& output) {
    void* const translator = standard.createTranslator(nullptr, nullptr, nullptr, 0);
    const auto set = [translator](int property, const void* value) {
        QuorvelEDI_X12Translator_Set(translator, property, 0, value, 0);
    };
    // Read before the first set: the untouched input format of a new translator stands for its own
    // EDI standard, so no number per standard is needed here.
    const void* const edi =
        QuorvelEDI_X12Translator_Get(translator, TRANSLATOR(INPUT_FORMAT), 0, nullptr, nullptr);
    set(TRANSLATOR(INPUT_FORMAT), fromEdi ? edi : QUORVELEDI_INT(form));
    set(TRANSLATOR(OUTPUT_FORMAT), fromEdi ? QUORVELEDI_INT(form) : edi);
    set(TRANSLATOR(OVERWRITE), QUORVELEDI_INT(1));
    set(TRANSLATOR(INPUT_FILE), input.c_str());
    set(TRANSLATOR(OUTPUT_FILE), output.c_str());
    return SecondsOf(translator, TRANSLATOR(DO_TRANSLATE));
}

// The peer times itself: the seconds are what the script prints, not how long the command runs. If
// node fails or prints no number, the answer is 0.
double ReadWithPeer(const char* folder, const char* parser, const std::string& path) {
    const std::string command = "NODE_PATH=" + std::string(folder) + "/node_modules node " +
                                TEST_DATA "/../bench/edi_peers.js " + parser + " " + path;
    double seconds = 0;
    if (FILE* peer = popen(command.c_str(), "r")) {
        if (std::fscanf(peer, "%lf", &seconds) != 1) {
            seconds = 0;
        }
        pclose(peer);
    }
    return seconds;
}

void Print(const char* standard, const char* what, const Result& result, const Result& peer) {
    std::printf("%-8s %-22s %6.0f MB/s %7.0f MB", standard, what, result.megabytesPerSecond,
                result.peakMegabytes);
    if (peer.megabytesPerSecond > 0) {
        std::printf("  %6.1f times the peer", result.megabytesPerSecond / peer.megabytesPerSecond);
    }
    std::printf("\n");
    // Shows each line at once in a long run, also when the output goes to a pipe or a file.
    std::fflush(stdout);
}

double SizeOf(const std::string& path) {
    return static_cast<double>(std::filesystem::file_size(path));
}

void MeasureReading(const Standard& standard, const std::string& path, const char* peers,
                    const char* schema) {
    // Stays at zeros without a folder of peers, and Print then leaves the comparison out.
    Result peer;
    if (peers != nullptr) {
        peer = MeasureApart([&] { return ReadWithPeer(peers, standard.peer, path); }, SizeOf(path));
        Print(standard.name, standard.peer, peer, {});
    }
    const auto measure = [&](const char* what, const Reading& how) {
        const auto work = [&] { return Read(standard, path, how); };
        Print(standard.name, what, MeasureApart(work, SizeOf(path)), peer);
    };
    measure("segment events", {});
    measure("every value fetched", {.fetchesValues = true});
    if (schema != nullptr) {
        measure("schema and validation", {.schema = schema});
    }
    measure("whole document", {.buildDom = 0});
}

// For each form the EDI file is translated to the document, and then the document back to EDI that
// is dropped. The order matters: the way back reads what the way there wrote, and SizeOf throws if
// that file is missing. Each rate counts the bytes of its own input.
void MeasureTranslating(const Standard& standard, const std::string& path,
                        const std::string& document) {
    for (const int form : {0, 1}) {
        const auto there = [&] { return Translate(standard, form, true, path, document); };
        const auto back = [&] { return Translate(standard, form, false, document, "/dev/null"); };
        Print(standard.name, form == 0 ? "to XML" : "to JSON", MeasureApart(there, SizeOf(path)),
              {});
        Print(standard.name, form == 0 ? "from XML" : "from JSON",
              MeasureApart(back, SizeOf(document)), {});
        std::remove(document.c_str());
    }
}

// The order is also that of the files on the command line.
constexpr Standard kStandards[] = {
    {"X12", QuorvelEDI_X12Reader_Create, QuorvelEDI_X12Translator_Create, MakeX12,
     TEST_DATA "/edi/schemas/850.sef", "x12-parser"},
    {"EDIFACT", QuorvelEDI_EDIFACTReader_Create, QuorvelEDI_EDIFACTTranslator_Create, MakeEdifact,
     nullptr, "ts-edifact"},
    {"HL7", QuorvelEDI_HL7Reader_Create, QuorvelEDI_HL7Translator_Create, MakeHl7, nullptr,
     "simple-hl7"},
};

}  // namespace

int main(int argc, char** argv) {
    const std::string own = "/tmp/edi_bench." + std::to_string(getpid());
    // The first argument is the folder of the peers, so files start at the second. With only an
    // X12 file given, the other two standards make their own input.
    int argument = 2;
    for (const Standard& standard : kStandards) {
        const bool makesInput = argument >= argc;
        const std::string path = makesInput ? own : argv[argument++];
        if (makesInput) {
            // Apart, so that the memory of the input is not counted with that of its readers.
            const auto make = [&] {
                std::ofstream(path, std::ios::binary) << standard.make(kSize);
                // No seconds to report, so MeasureApart keeps no result; only the file that the
                // child wrote matters.
                return 0.0;
            };
            MeasureApart(make, kSize);
        }
        // The schema describes only the input made here, so files from the command line are read
        // without one.
        MeasureReading(standard, path, argc > 1 ? argv[1] : nullptr,
                       makesInput ? standard.schema : nullptr);
        MeasureTranslating(standard, path, own + ".form");
        // Removes only the file made here, never one from the command line; if there is none, the
        // failure is ignored.
        std::remove(own.c_str());
    }
}

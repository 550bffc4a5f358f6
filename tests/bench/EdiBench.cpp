// MB/s and peak memory of reading EDI files: with a callback for each segment, with schema and
// validation, and with the whole document kept; beside parsers from npm on the same files. And of
// translating them to XML and JSON, and from there back.
//
//     npm install --prefix /tmp/peers x12-parser ts-edifact simple-hl7
//     edi_bench /tmp/peers
//
// Every measurement is a process of its own, and the best of a few rounds counts.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>

#include "bench/EdiInput.h"
#include "edi/engine/EdiEvents.h"
#include "edi/engine/reader/EdiReader.h"
#include "edi/translate/EdiTranslatorCore.h"

namespace {

constexpr std::size_t kSize = 64 << 20;
constexpr int kRounds = 3;

struct Result {
    double megabytesPerSecond = 0;
    double peakMegabytes = 0;
};

// The work answers the seconds that it took; 0 for a failure.
Result MeasureApart(const std::function<double()>& work, double size = kSize) {
    Result best;
    for (int round = 0; round < kRounds; ++round) {
        int ends[2];
        if (pipe(ends) != 0) {
            return {};
        }
        const pid_t child = fork();
        if (child == 0) {
            const double seconds = work();
            _exit(write(ends[1], &seconds, sizeof seconds) == sizeof seconds ? 0 : 1);
        }
        close(ends[1]);
        double seconds = 0;
        const bool answered = read(ends[0], &seconds, sizeof seconds) == sizeof seconds;
        close(ends[0]);
        rusage usage{};
        wait4(child, nullptr, 0, &usage);
        if (answered && seconds > 0 && size / 1e6 / seconds > best.megabytesPerSecond) {
            best = {size / 1e6 / seconds, static_cast<double>(usage.ru_maxrss) / 1e3};
        }
    }
    return best;
}

class SegmentCounter : public EventSink {
public:
    int OnEvent(const EventType& type, std::span<EventArgument>) override {
        segments += &type == &edi_events::kSegment ? 1 : 0;
        warnings += &type == &edi_events::kWarning ? 1 : 0;
        return 0;
    }
    int segments = 0;
    int warnings = 0;
};

double Read(StandardId standard, const std::string& path, BuildDom tree, const char* schema) {
    EdiReader reader;
    SegmentCounter counter;
    reader.SetSink(&counter);
    if (reader.SelectStandard(static_cast<int>(standard)) != 0 ||
        (schema != nullptr && reader.LoadSchema(schema) != 0) ||
        reader.SetInputFile(path.c_str()) != 0) {
        return 0;
    }
    reader.SetBuildDom(static_cast<int>(tree));
    const auto start = std::chrono::steady_clock::now();
    const int code = reader.Parse();
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    if (code != 0 || counter.segments == 0 || counter.warnings != 0) {
        std::fprintf(stderr, "%d %s, %d warnings\n", code, reader.LastErrorText(),
                     counter.warnings);
        return 0;
    }
    return time.count();
}

// The formats are numbers of the translator components.
double Translate(StandardId standard, int from, const std::string& input, int to,
                 const std::string& output) {
    EdiTranslatorCore translator(standard);
    translator.SetInputFormat(from);
    translator.SetOutputFormat(to);
    translator.overwrite = true;
    if (translator.SetInputFile(input.c_str()) != 0 ||
        translator.SetOutputFile(output.c_str()) != 0) {
        return 0;
    }
    const auto start = std::chrono::steady_clock::now();
    const int code = translator.Translate();
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    if (code != 0) {
        std::fprintf(stderr, "%d %s\n", code, translator.LastErrorText());
        return 0;
    }
    return time.count();
}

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
    std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
    const struct {
        const char* name;
        StandardId standard;
        std::string (*make)(std::size_t);
        const char* schema;
        const char* peer;
    } kRows[] = {
        {"X12", StandardId::X12, MakeX12, TEST_DATA "/edi/schemas/850.sef", "x12-parser"},
        {"EDIFACT", StandardId::Edifact, MakeEdifact, nullptr, "ts-edifact"},
        {"HL7", StandardId::Hl7, MakeHl7, nullptr, "simple-hl7"},
    };
    for (const auto& row : kRows) {
        const std::string path = "/tmp/edi_bench." + std::to_string(getpid());
        // Apart, so that the memory of the input is not counted with that of its readers.
        MeasureApart([&] {
            std::ofstream(path, std::ios::binary) << row.make(kSize);
            return 0.0;
        });
        Result peer;
        if (argc > 1) {
            peer = MeasureApart([&] { return ReadWithPeer(argv[1], row.peer, path); });
            Print(row.name, row.peer, peer, {});
        }
        const auto measure = [&](const char* what, BuildDom tree, const char* schema) {
            const auto work = [&] { return Read(row.standard, path, tree, schema); };
            Print(row.name, what, MeasureApart(work), peer);
        };
        measure("segment events", BuildDom::Nothing, nullptr);
        if (row.schema != nullptr) {
            measure("schema and validation", BuildDom::Nothing, row.schema);
        }
        measure("whole document", BuildDom::Document, nullptr);

        const int edi = EdiTranslatorCore(row.standard).GetInputFormat();
        for (const int form : {0, 1}) {
            const std::string document = path + ".form";
            Print(row.name, form == 0 ? "to XML" : "to JSON",
                  MeasureApart([&] { return Translate(row.standard, edi, path, form, document); }),
                  {});
            const auto size = static_cast<double>(std::filesystem::file_size(document));
            Print(row.name, form == 0 ? "from XML" : "from JSON",
                  MeasureApart(
                      [&] { return Translate(row.standard, form, document, edi, "/dev/null"); },
                      size),
                  {});
            std::remove(document.c_str());
        }
        std::remove(path.c_str());
    }
}

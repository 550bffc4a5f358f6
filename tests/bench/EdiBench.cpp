// MB/s of EDI parsing, stage by stage.
#include <chrono>
#include <cstdio>
#include <functional>

#include "bench/EdiInput.h"
#include "edi/engine/EdiSegmentScanner.h"
#include "edi/engine/EdiStandard.h"

namespace {

constexpr std::size_t kSize = 64 << 20;
constexpr std::size_t kBlock = 1 << 16;

// Segments with their values, without envelope, schema and events.
std::size_t ScanSegments(std::string_view input, const EdiDelimiters& delimiters) {
    EdiSegmentScanner scanner;
    scanner.SetDelimiters(delimiters);
    EdiSegment segment;
    std::string text;
    std::size_t segments = 0;
    while (!input.empty()) {
        std::string_view block = input.substr(0, kBlock);
        input.remove_prefix(block.size());
        while (!block.empty()) {
            std::size_t used = 0;
            auto step = EdiSegmentScanner::Step::More;
            if (scanner.Scan(block, text.size(), used, step) != 0) {
                return 0;
            }
            text.append(block.substr(0, used));
            block.remove_prefix(used);
            if (step == EdiSegmentScanner::Step::SegmentRead) {
                if (scanner.TakeSegment(text, segment) != 0) {
                    return 0;
                }
                text.clear();
                ++segments;
            }
        }
    }
    return segments;
}

void Measure(const char* name, const std::string& input, const std::function<std::size_t()>& run) {
    double best = 0;
    std::size_t result = 0;
    for (int round = 0; round < 5; ++round) {
        const auto start = std::chrono::steady_clock::now();
        result = run();
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
        best = std::max(best, static_cast<double>(input.size()) / 1e6 / time.count());
    }
    std::printf("%-24s %7.0f MB/s  %zu segments\n", name, best, result);
}

}  // namespace

int main() {
    const struct {
        const char* name;
        StandardId standard;
        std::string input;
    } kInputs[] = {
        {"X12", StandardId::X12, MakeX12(kSize)},
        {"EDIFACT", StandardId::Edifact, MakeEdifact(kSize)},
        {"HL7", StandardId::Hl7, MakeHl7(kSize)},
    };
    for (const auto& each : kInputs) {
        Measure(each.name, each.input,
                [&each] { return ScanSegments(each.input, TableOf(each.standard).delimiters); });
    }
}

// Parses 50 MB of JSON in blocks of 4 KB without a tree, against jq on the same file.
#include <fstream>
#include <string>

#include "bench/Measuring.h"
#include "json/JsonParser.h"

namespace {

void WriteOrders(const std::string& path, long size) {
    std::ofstream file(path, std::ios::binary);
    file << "[";
    // The position is checked before each order, so the file exceeds the size by at most one order
    // and the closing bracket.
    for (int i = 0; file.tellp() < size; ++i) {
        file << (i == 0 ? "\n" : ",\n") << R"(  {"order": )" << i
             << R"(, "buyer": "M\u00fcller \"North\" Ltd", "paid": false, "note": null,)"
             << R"( "lines": [{"item": "4006381333931", "quantity": 12.50, "unit": "PCE"},)"
             << R"( {"item": "4006381333948", "quantity": 3, "unit": "KGM"}]})";
    }
    file << "\n]\n";
}

int ParseInBlocks(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    JsonParser parser;
    char block[4096];
    int code = 0;
    // The last, short read sets the stream's fail state but still reports its bytes through
    // gcount, so the tail is parsed too. The next read yields 0 and ends the loop.
    while (code == 0 && (file.read(block, sizeof block), file.gcount() > 0)) {
        code = parser.ParseText({block, static_cast<std::size_t>(file.gcount())});
    }
    // An error code goes out as it is. Input that ends inside the document gives -1, so 0 means
    // complete and valid.
    return code != 0 || parser.IsComplete() ? code : -1;
}

int RunJq(const std::string& path) {
    return std::system(("jq empty " + path).c_str());
}

}  // namespace

int main() {
    const std::string path = "json_parser_bench.json";
    WriteOrders(path, 50'000'000);
    // Taken after the file is written, so the growth is that of parsing alone. jq runs as another
    // process and does not count.
    const long before = PeakKilobytes();
    const double ours = Seconds([&] { Require(ParseInBlocks(path) == 0); });
    const long grown = PeakKilobytes() - before;
    const double jq = Seconds([&] { Require(RunJq(path) == 0); });
    std::printf("50 MB: %.3f s, jq %.3f s: %.1f times its speed; memory grew by %ld KB\n", ours, jq,
                jq / ours, grown);
    std::remove(path.c_str());
    return 0;
}

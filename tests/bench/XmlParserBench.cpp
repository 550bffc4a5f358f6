// Parses 50 MB of XML in blocks of 4 KB without a document, against xmllint on the same file.
#include <fstream>
#include <string>

#include "bench/Measuring.h"
#include "xml/XmlParser.h"

namespace {

void WriteOrders(const std::string& path, long size) {
    std::ofstream file(path, std::ios::binary);
    file << "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<o:Orders xmlns:o=\"urn:orders\">\n";
    // The size is tested before each order, so the file ends up to one order and the closing tag
    // above it.
    for (int i = 0; file.tellp() < size; ++i) {
        file << "  <o:Order number=\"" << i << "\" paid=\"false\">\n"
             << "    <Buyer>M\xC3\xBCller &amp; Sons, Harbour Road 12, 20457 Hamburg</Buyer>\n"
             << "    <Line item=\"4006381333931\" unit=\"PCE\"><Quantity>12.50</Quantity></Line>\n"
             << "    <Line item=\"4006381333948\" unit=\"KGM\"><Quantity>3</Quantity></Line>\n"
             << "  </o:Order>\n";
    }
    file << "</o:Orders>\n";
}

// Counts text so that ParseInBlocks can tell a real parse from one that delivered nothing.
class Counter : public XmlParserEvents {
public:
    long bytes = 0;
    int OnText(std::string_view text) override {
        bytes += static_cast<long>(text.size());
        return 0;
    }
};

int ParseInBlocks(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    XmlParser parser;
    Counter counter;
    parser.SetEvents(&counter);
    parser.SetEncoding("UTF-8");
    parser.settings.keepOriginalText = false;
    char block[4096];
    int code = 0;
    // The last block is usually short, which makes read fail although gcount is above 0. Testing
    // gcount instead of the stream still feeds that block, and the next round ends the loop.
    while (code == 0 && (file.read(block, sizeof block), file.gcount() > 0)) {
        code = parser.Feed({block, static_cast<std::size_t>(file.gcount())});
    }
    // Finish runs only if all blocks were accepted and some text arrived.
    return code != 0 || counter.bytes == 0 ? -1 : parser.Finish(true);
}

int RunXmllint(const std::string& path) {
    return std::system(("xmllint --stream --noout " + path).c_str());
}

}  // namespace

int main() {
    const std::string path = "xml_parser_bench.xml";
    WriteOrders(path, 50'000'000);
    // A peak never falls, so it is read after the file is written and again straight after our
    // parse.
    const long before = PeakKilobytes();
    const double ours = Seconds([&] { Require(ParseInBlocks(path) == 0); });
    const long grown = PeakKilobytes() - before;
    const double xmllint = Seconds([&] { Require(RunXmllint(path) == 0); });
    // The ratio is above 1 when we are faster: 0.5 s against 1.0 s prints 2.0.
    std::printf("50 MB: %.3f s, xmllint %.3f s: %.1f times its speed; memory grew by %ld KB\n",
                ours, xmllint, xmllint / ours, grown);
    std::remove(path.c_str());
    return 0;
}

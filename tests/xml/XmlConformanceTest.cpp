// Documents of the W3C suite. See tests/data/xml/README.md.
#include <gtest/gtest.h>

#include <filesystem>

#include "XmlTestTools.h"
#include "runtime/io/FileHelpers.h"
#include "xml/XmlReader.h"

namespace {

ByteString ReadFile(const std::filesystem::path& path) {
    ByteString content;
    EXPECT_EQ(ReadWholeFile(path.string(), content), 0) << path;
    return content;
}

std::string ParseInPieces(const ByteString& document, int pieceLength, bool build, bool keepText) {
    XmlParser parser;
    EventLog log(parser);
    parser.SetBuildDOM(build);
    parser.settings.keepOriginalText = keepText;
    parser.SetDocumentEncoding("UTF-8");
    int code = 0;
    for (int at = 0; code == 0 && at < document.Length(); at += pieceLength) {
        code = parser.Feed(document.View().substr(static_cast<std::size_t>(at),
                                                  static_cast<std::size_t>(pieceLength)));
    }
    if (code == 0) {
        code = parser.Finish(true);
    }
    return log.text + std::to_string(code) + parser.ErrorText() + "\n" + OutlineOf(parser);
}

}  // namespace

TEST(XmlConformanceTest, DocumentsGiveWhatXmllintFindsHoweverTheyAreCut) {
    int outlines = 0;
    int documents = 0;
    for (const auto& entry : std::filesystem::directory_iterator(TEST_DATA "/xml/conformance")) {
        if (entry.path().extension() != ".xml") {
            continue;
        }
        SCOPED_TRACE(entry.path());
        ++documents;
        std::filesystem::path expected = entry.path();
        expected.replace_extension(".outline");
        if (std::filesystem::exists(expected)) {
            XmlReader reader;
            reader.Parser().SetBuildDOM(true);
            EXPECT_EQ(reader.ParseFile(entry.path().string()), 0) << reader.LastErrorText();
            EXPECT_EQ(OutlineOf(reader.Parser()), ReadFile(expected).Data());
            ++outlines;
        }
        const ByteString document = ReadFile(entry.path());
        for (const bool build : {false, true}) {
            const std::string whole = ParseInPieces(document, document.Length() + 1, build, true);
            EXPECT_EQ(ParseInPieces(document, 1, build, true), whole);
            EXPECT_EQ(ParseInPieces(document, 7, build, false), whole);
        }
    }
    EXPECT_EQ(documents, 60);
    EXPECT_EQ(outlines, 42);
}

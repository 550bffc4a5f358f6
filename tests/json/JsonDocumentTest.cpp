#include "json/JsonDocument.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "TempFolder.h"
#include "Texts.h"

namespace {

std::string Escaped(std::string_view text, std::uint32_t codePage, bool escapeSlash = true) {
    ByteString out;
    EXPECT_EQ(JsonDocument::EscapeString(text, codePage, escapeSlash, out), 0);
    return out.Data();
}

TEST(JsonDocumentTest, EscapesForEveryCodePage) {
    EXPECT_EQ(Escaped("a/b\t\xE9", 1252), R"(a\/b\t\u00E9)");
    EXPECT_EQ(Escaped("a/b\t\xE9", 65001), "a\\/b\\t\xE9");
    EXPECT_EQ(Escaped("a/b\x01\"\\", 65001, false), R"(a/b\u0001\"\\)");
    EXPECT_EQ(Escaped("\x80\xFF", 1252), R"(\u20AC\u00FF)");
    // The default page: UTF-8 stays, what is none counts as Latin-1.
    EXPECT_EQ(Escaped("\xE2\x82\xAC \xE9/", 0), "\xE2\x82\xAC \\u00E9\\/");
    // The second byte of this character is that of a backslash.
    EXPECT_EQ(Escaped("\x95\x5C", 932), R"(\u8868)");
    // One character above U+FFFF.
    EXPECT_EQ(Escaped("\x94\x39\xFC\x36", 54936), R"(\uD83D\uDE00)");
}

TEST(JsonDocumentTest, NormalizesNumbers) {
    static constexpr const char* kCases[][2] = {
        {"-007", "-7"}, {"000.50", "0.50"}, {"-0", "0"}, {"+5", "+5"},    {" 12 ", "12"},
        {"", ""},       {".5", "0.5"},      {"0", "0"},  {"-.5", "-0.5"}, {"100", "100"},
    };
    for (const auto& [text, expected] : kCases) {
        ByteString out;
        EXPECT_EQ(JsonDocument::NormalizeNumber(text, out), 0);
        EXPECT_STREQ(out.Data(), expected) << text;
    }
}

// A value of every kind in every kind of container.
int WriteSample(JsonDocument& document) {
    RETURN_IF_ERROR(document.WriteToken("", JsonToken::StartObject));
    RETURN_IF_ERROR(
        document.WriteMember("name", "a/b \xE2\x82\xAC \xF0\x9F\x98\x80\x01", JsonToken::String));
    RETURN_IF_ERROR(document.WriteToken("list", JsonToken::Name));
    RETURN_IF_ERROR(document.WriteToken("", JsonToken::StartArray));
    RETURN_IF_ERROR(document.WriteToken("007.10", JsonToken::Number));
    RETURN_IF_ERROR(document.WriteToken("TRUE", JsonToken::Boolean));
    RETURN_IF_ERROR(document.WriteToken("", JsonToken::StartObject));
    RETURN_IF_ERROR(document.WriteToken("", JsonToken::EndObject));
    RETURN_IF_ERROR(document.WriteToken("[1]", JsonToken::Raw));
    RETURN_IF_ERROR(document.WriteToken("", JsonToken::EndArray));
    RETURN_IF_ERROR(document.WriteMember("none", "", JsonToken::Null));
    return document.WriteToken("", JsonToken::EndObject);
}

class OutputSink final : public EventSink {
public:
    int OnEvent(const EventType& type, std::span<EventArgument> arguments) override {
        if (&type == &kJsonOutputEvent) {
            output += arguments[0].Text();
        } else {
            events += std::string(type.name) + (arguments.empty() ? "" : "=") +
                      (arguments.empty() ? "" : arguments[0].Text()) + ";";
        }
        return 1;
    }
    std::string output;
    std::string events;
};

TEST(JsonDocumentTest, WritesWhatOthersRead) {
    JsonDocument document;
    OutputSink sink;
    document.SetSink(&sink);
    ASSERT_EQ(WriteSample(document), 0) << document.LastErrorText();
    ByteString text;
    ASSERT_EQ(document.TakeText(text, true), 0);
    EXPECT_EQ(text.View(),
              "{\"name\":\"a\\/b \xE2\x82\xAC \xF0\x9F\x98\x80\\u0001\","
              "\"list\":[7.10,true,{},[1]],\"none\":null}");
    EXPECT_EQ(sink.output, text.Data());
    EXPECT_EQ(document.WriteToken("", JsonToken::Null), 10232);
    EXPECT_STREQ(document.LastErrorText(),
                 "Invalid Action: Data cannot be written in the current state.");

    // The parser gives back what was written.
    document.Parser().settings.buildDom = true;
    document.Parser().settings.stringProcessingOptions = 3;
    ASSERT_EQ(document.Parser().ParseText(text.View()), 0);
    ASSERT_TRUE(document.Parser().HasXPath("/json/name"));
    EXPECT_EQ(document.Parser().GetValue().View(), "a/b \xE2\x82\xAC \xF0\x9F\x98\x80\x01");
}

TEST(JsonDocumentTest, PrettyOutputGoesToAFile) {
    const TempFolder folder;
    JsonDocument document;
    document.SetPrettyPrint(true);
    document.SetOutputFile(folder.At("out.json"));
    ASSERT_EQ(WriteSample(document), 0) << document.LastErrorText();
    // jq read this file when it was made.
    EXPECT_EQ(folder.Content("out.json"), ReadFile(TEST_DATA "/json/pretty.json"));

    document.Reset();
    document.SetOutputFile(folder.At("missing_folder/out.json"));
    EXPECT_EQ(document.WriteToken("", JsonToken::StartArray), 302);
    EXPECT_STREQ(document.LastErrorText(), "Cannot open file for writing.");
}

class ShortStream final : public HostStream {
public:
    std::int64_t Read(void*, std::int64_t) override { return -1; }
    std::int64_t Write(const void* bytes, std::int64_t count) override {
        const std::int64_t written =
            std::min<std::int64_t>({count, 3, limit - static_cast<std::int64_t>(text.size())});
        text.append(static_cast<const char*>(bytes), static_cast<std::size_t>(written));
        return written;
    }
    void Close() override { ++closed; }
    std::int64_t GetLength() override { return 0; }
    std::int64_t Seek(std::int64_t, int) override { return -1; }

    std::string text;
    std::int64_t limit = 1000;
    int closed = 0;
};

TEST(JsonDocumentTest, WritesToAHostStream) {
    JsonDocument document;
    ShortStream stream;
    document.SetOutputStream(&stream);
    ASSERT_EQ(WriteSample(document), 0);
    EXPECT_TRUE(stream.text.ends_with("\"none\":null}"));
    EXPECT_EQ(stream.closed, 1);

    document.Reset();
    ShortStream full;
    full.limit = 5;
    document.SetOutputStream(&full);
    EXPECT_EQ(WriteSample(document), 7);
    document.Reset();
    EXPECT_EQ(full.closed, 0);
}

TEST(JsonDocumentTest, RefusesTokensThatDoNotFit) {
    static constexpr struct {
        std::vector<JsonToken> (*before)();
        JsonToken token;
        const char* error;
    } kCases[] = {
        {[] { return std::vector<JsonToken>{}; }, JsonToken::Name,
         "Invalid Action: EndObject, EndArray and Property operations are not permitted in the "
         "current state."},
        {[] { return std::vector{JsonToken::StartObject}; }, JsonToken::String,
         "Invalid Action: Only properties may be written in the current state."},
        {[] {
             return std::vector{JsonToken::StartObject, JsonToken::Name};
         },
         JsonToken::EndObject,
         "Invalid Action: EndObject, EndArray and Property operations are not allowed in the "
         "current state."},
        {[] { return std::vector{JsonToken::StartArray}; }, JsonToken::EndObject,
         "Invalid Action: EndObject and Property operations are not allowed in the current "
         "state."},
        {[] { return std::vector{JsonToken::StartArray}; }, JsonToken::Boolean,
         "Bool values must be either 'true' or 'false'."},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.error);
        JsonDocument document;
        for (const JsonToken token : c.before()) {
            ASSERT_EQ(document.WriteToken("x", token), 0);
        }
        ByteString before;
        ByteString after;
        ASSERT_EQ(document.TakeText(before, false), 0);
        EXPECT_EQ(document.WriteToken("x", c.token), 10232);
        EXPECT_STREQ(document.LastErrorText(), c.error);
        ASSERT_EQ(document.TakeText(after, false), 0);
        EXPECT_TRUE(before.Equals(after));
    }
}

TEST(JsonDocumentTest, Settings) {
    static constexpr struct {
        const char* request;
        int code;
        const char* reply;  // or the error
    } kCases[] = {
        {"CacheContent", 0, "1"},
        {"ReturnRawString", 0, "1"},
        {"ReturnRawString=false", 0, ""},
        {"StringProcessingOptions", 0, "3"},
        {"StringProcessingOptions=1", 0, ""},
        {"returnrawstring", 0, "1"},
        {"ReturnRawString=True", 0, ""},
        {"StringProcessingOptions", 0, "0"},
        {"CloseOutputStreamAfterProcess", 0, "True"},
        {"RecordEndDelimiter=##", 0, ""},
        {"RecordEndDelimiter", 0, "##"},
        {"InputFormat=4", 202, "Invalid InputFormat value."},
        {"InputFormat=2", 0, ""},
        {"InputFormat", 0, "2"},
        {"IgnoreExtraChars=1", 0, ""},
        {"IgnoreExtraChars", 0, "1"},
        {"InputFormat=2", 202,
         "IgnoreExtraChars must be False when InputFormat is set to a non-zero value."},
        {"CodePage=1252", 0, ""},
        {"CodePage", 0, "1252"},
    };
    JsonDocument document;
    document.Reset();
    for (const auto& c : kCases) {
        SCOPED_TRACE(c.request);
        const char* reply = nullptr;
        EXPECT_EQ(document.ConfigText(c.request, reply), c.code);
        EXPECT_STREQ(c.code == 0 ? reply : document.LastErrorText(), c.reply);
    }
    EXPECT_EQ(document.Parser().GetCodePage(), 1252u);
}

TEST(JsonDocumentTest, TellsTheHostOfParserEvents) {
    JsonDocument document;
    OutputSink sink;
    document.SetSink(&sink);
    EXPECT_EQ(document.Parser().ParseText("{\"a\": 1}"), 0);
    EXPECT_EQ(sink.events,
              "StartDocument;StartElement=json;StartElement=a;IgnorableWhitespace= ;Characters=1;"
              "EndElement=a;EndElement=json;EndDocument;");
}

}  // namespace

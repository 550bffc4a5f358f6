// Writes down what a reader of responses hands on, in a form that does not show how it was cut.
#pragma once

#include <optional>
#include <string>

#include "http/reply/ContentDecoder.h"
#include "http/reply/ResponseSink.h"
#include "runtime/text/TextHelpers.h"

struct ResponseLog final : ResponseSink {
    int OnInterimReply() override { return Add("<interim>"); }
    int OnStatusLine(std::string_view, std::string_view version, int code,
                     std::string_view reason) override {
        return Add(std::string(version) + "|" + std::to_string(code) + "|" + std::string(reason));
    }
    int OnHeader(const HeaderLine& header, std::string_view) override {
        if (const auto coding = FindContentCoding(header.value);
            coding && EqualsNoCase(header.name, "Content-Encoding")) {
            decoder.emplace(*coding, 1 << 20);
        }
        return Add("[" + std::string(header.name) + "=" + std::string(header.value) + "]");
    }
    int OnHeadersEnd(const BodyFraming&) override { return Add("<body>"); }
    int OnResponseBody(std::string_view bytes) override {
        return decoder ? decoder->Feed(bytes, [&](auto block) { return Add(block); }) : Add(bytes);
    }
    int EndResponse() override {
        RETURN_IF_ERROR(decoder ? decoder->Finish() : 0);
        return Add("<end>");
    }

    int Add(std::string_view part) {
        text += part;
        return 0;
    }

    std::string text;
    std::optional<ContentDecoder> decoder;
};

// Gives `feed` the bytes in pieces of that size, up to its first failure.
template <class Feed>
int FeedInPieces(std::string_view bytes, std::size_t size, Feed&& feed) {
    for (std::size_t at = 0; at < bytes.size(); at += size) {
        RETURN_IF_ERROR(feed(bytes.substr(at, size)));
    }
    return 0;
}

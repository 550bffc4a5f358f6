// The lists of name=value in the challenges and responses of HTTP Digest and DIGEST-MD5.
#pragma once

#include <string>
#include <string_view>

// Reads directive by directive. The text must outlive the reader.
class DirectiveReader {
public:
    explicit DirectiveReader(std::string_view text) : rest_(text) {}

    // The value comes without its quotes and escapes. False at the end of the text.
    bool Next(std::string_view& name, std::string& value);

private:
    std::string ReadQuoted();

    std::string_view rest_;
};

// The value of the first directive with exactly this name; empty when there is none.
std::string SaslGetDirective(std::string_view text, std::string_view name);

// Between double quotes, with a backslash before each quote and backslash.
std::string QuoteDirective(std::string_view value);

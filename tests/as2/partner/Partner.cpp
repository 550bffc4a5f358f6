/*
 * Runs partner.py as a separate process and turns its output into messages. A command gets its
 * input on standard input, writes a message to standard output and its facts to standard error.
 * The server runs for longer and leaves each post in a numbered folder, from which the methods of
 * Server read on demand. Nothing is cached, so each call sees the posts that have arrived by then.
 */
#include "as2/partner/Partner.h"

#include <cctype>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>

namespace partner {
namespace {

std::vector<std::string> CommandLine(const char* command, const Options& options) {
    // -B keeps Python from writing bytecode files beside the script, and -S from loading its site
    // module.
    std::vector<std::string> words{"python3", "-BS", PARTNER_FOLDER "/partner.py", command};
    words.insert(words.end(), options.begin(), options.end());
    return words;
}

// Splits at the first equals sign, so a value may contain more of them: "a=b=c" gives b=c for a.
// Of two lines with one name the last one counts.
Facts ReadFacts(const std::string& text) {
    Facts facts;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        const std::size_t equals = line.find('=');
        facts[line.substr(0, equals)] = line.substr(equals + 1);
    }
    return facts;
}

// A failing command is reported with its error output, but the test goes on with whatever message
// came back.
Message Run(const char* command, const Options& options, std::string_view input,
            const std::string& folder = {}) {
    const peers::Result result =
        peers::Run({.arguments = CommandLine(command, options), .folder = folder}, input);
    EXPECT_EQ(result.exitCode, 0) << "partner.py " << command << ": " << result.errors;
    return Message::Split(result.output, ReadFacts(result.errors));
}

std::string QueryText(const std::string& option) {
    std::string text;
    // The unsigned type matters: isalnum is undefined for negative values, which bytes above 127
    // would have in a signed char.
    for (const unsigned char c : option) {
        char escape[4];
        // Both formats take the same argument. The longest result is a percent sign, two digits
        // and the final zero, which fills the four bytes: a comma becomes %2C.
        std::snprintf(escape, sizeof escape, std::isalnum(c) || c == '=' ? "%c" : "%%%02X", c);
        text += escape;
    }
    return text;
}

}  // namespace

Message Message::Split(std::string_view whole, Facts facts) {
    // The end of the last header line and the empty line are found together. In "A: b\r\n\r\nhi"
    // the match is at 4, so the headers are the first 6 bytes and the body starts at 8. Without an
    // empty line all of it is headers.
    const std::size_t end = whole.find("\r\n\r\n");
    if (end == std::string_view::npos) {
        return {std::string(whole), {}, std::move(facts)};
    }
    return {std::string(whole.substr(0, end + 2)), std::string(whole.substr(end + 4)),
            std::move(facts)};
}

std::string Message::operator[](const std::string& fact) const {
    const auto found = facts.find(fact);
    return found == facts.end() ? std::string() : found->second;
}

std::string KeyFile(std::string_view name) {
    return KEYS_FOLDER "/" + std::string(name);
}

Message Make(std::string_view payload, const Options& options) {
    // The payload goes through standard input, so it needs no file and may hold any bytes.
    Options all{"payload=/dev/stdin"};
    all.insert(all.end(), options.begin(), options.end());
    return Run("make", all, payload);
}

Message Receive(const Message& request, const TempFolder& folder, const Options& options) {
    return Run("receive", options, request.Whole(), folder.Path());
}

Message Check(const Message& receipt, const Options& options) {
    return Run("check", options, receipt.Whole());
}

Message Post(const std::string& url, const Message& request) {
    return Run("post", {"url=" + url}, request.Whole());
}

// Must come before Url, which depends on the port and on whether TLS is used.
testing::AssertionResult Server::Start(const std::string& tlsKeyFile) {
    usesTls_ = !tlsKeyFile.empty();
    Options options{"port=@PORT@"};
    if (usesTls_) {
        options.push_back("tls=" + tlsKeyFile);
    }
    return server_.Start({.arguments = CommandLine("serve", options)});
}

std::string Server::Url(const Options& options, std::string_view path) const {
    std::string url = usesTls_ ? "https://localhost:" : "http://127.0.0.1:";
    url += std::to_string(server_.Port()) + std::string(path);
    for (const std::string& option : options) {
        // The address tells the first option from the others: {"pss", "layers=sign"} gives
        // ?pss&layers=sign.
        url += (&option == options.data() ? "?" : "&") + QueryText(option);
    }
    return url;
}

// Counts the folders 1, 2, 3 and so on up to the first that is missing.
int Server::PostCount() const {
    int count = 0;
    while (std::filesystem::exists(server_.Folder().Path() + "/" + std::to_string(count + 1))) {
        ++count;
    }
    return count;
}

std::string Server::Read(int post, const std::string& name) const {
    // Post 0 is resolved to the last one at the time of the call. Before the first post this leads
    // to a folder 0, and the check below fails the test.
    const std::string path = std::to_string(post == 0 ? PostCount() : post) + "/" + name;
    std::ifstream file(server_.Folder().Path() + "/" + path, std::ios::binary);
    EXPECT_TRUE(file.is_open()) << "The partner has no " << path;
    std::ostringstream content;
    content << file.rdbuf();
    return content.str();
}

Message Server::Request(int post) const {
    return Message::Split(Read(post, "request"), ReadFacts(Read(post, "facts")));
}

Message Server::Receipt(int post) const {
    return Message::Split(Read(post, "receipt"));
}

std::string Server::Part(int index, int post) const {
    return Read(post, "part" + std::to_string(index));
}

}  // namespace partner

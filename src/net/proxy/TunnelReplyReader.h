// Reads an HTTP proxy's reply to CONNECT, in any cutting, and never a byte beyond it. A reply that
// opens the tunnel has no body, whatever its headers say; that of any other is passed over.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

class TunnelReplyReader {
public:
    static constexpr std::size_t kLongestHead = 65536;  // also of a chunk's size line, and trailers

    enum class Progress : std::uint8_t { NeedsMore, StatusRead, Complete, Malformed };

    // Only challenges of this scheme count.
    explicit TunnelReplyReader(std::string_view scheme) : scheme_(scheme) {}

    // Takes bytes off the front until they are used up, or there is something to tell.
    Progress Read(std::string_view& bytes);

    const std::string& StatusLine() const { return statusLine_; }
    std::string_view Code() const;
    std::string_view Reason() const;
    bool OpensTunnel() const { return Code().size() == 3 && Code().starts_with('2'); }
    // What follows the scheme in its last challenge that has more than the scheme.
    const std::string& Challenge() const { return challenge_; }

private:
    enum class State : std::uint8_t { Status, Headers, Body, ChunkSize, Chunk, Trailers };

    Progress SkipContent(std::string_view& bytes);
    Progress ReadLine(std::string_view& bytes);
    Progress OnLine(std::string_view line);
    Progress OnHeader(std::string_view line);
    Progress OnHeadersEnd();
    Progress OnChunkSize(std::string_view line);

    std::string scheme_;
    State state_ = State::Status;
    std::string line_;
    std::size_t room_ = kLongestHead;
    std::string statusLine_;
    std::string challenge_;
    bool chunked_ = false;
    std::uint64_t contentLeft_ = 0;
};

// A request on the disk, from which a post that was cut can go on: four private files that are
// named after its Etag. Nobody but the host removes them.
#pragma once

#include <string>
#include <string_view>

#include "as2/sender/RequestSpool.h"
#include "as2/sender/VerificationData.h"
#include "runtime/SecretString.h"

// The partner's name in base64, "_", and the text of the MIC in hex.
[[nodiscard]] int MakeEtag(std::string_view as2To, std::string_view micDigest, ByteString& etag);

class RestartSet {
public:
    // Every failure is 302, and leaves its text with the owner.
    RestartSet(std::string_view folder, std::string_view etag, ObjectBase& owner);

    // The body is a spool in that folder. A set that has a body is whole.
    [[nodiscard]] int Store(std::string_view url, std::string_view headers,
                            const VerificationData& info, RequestSpool& body) const;

    // The partner gets bytes of this set from now on, so a resumed post may go on behind them.
    void NoteFirstByte() const;

    [[nodiscard]] int ReadInfo(VerificationData& info) const;
    [[nodiscard]] int ReadHeaders(ByteString& headers) const { return Read(".headers", headers); }
    [[nodiscard]] int ReadUrl(SecretString& url) const { return Read(".url", url); }
    [[nodiscard]] int OpenBody(RequestSpool& body) const { return body.Open(base_ + ".body"); }

private:
    int Read(const char* extension, ByteString& text) const;

    std::string folder_;
    std::string base_;
    ObjectBase& owner_;
};

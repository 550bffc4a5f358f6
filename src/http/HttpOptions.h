// The settings of the HTTP client that are only stored until a request reads them.
#pragma once

#include <cstdint>
#include <new>
#include <string>

#include "runtime/io/HostStream.h"
#include "runtime/text/DualString.h"

enum class RedirectMode : int { Never, Always, SameScheme };
enum class ProxySslMode : int { Automatic, Always, Never, Tunnel };

// What ResetDefaults puts back.
struct HttpOptions {
    std::string acceptEncoding = "gzip, deflate";
    RedirectMode followRedirects = RedirectMode::Never;
    std::int64_t maxTransferredData = 0;
    int chunkSize = 16384;
    int createLocalFileAttributes = 0;
    bool absoluteUri = false;
    bool allowCompression = true;
    bool allowFallback = true;
    bool allowIdenticalRedirectUrl = false;
    bool alwaysFireStartTransfer = false;
    bool append = false;
    bool debugTrace = false;
    bool dontClearCookiesOnUrlChange = false;
    bool encodeQueryString = true;
    bool encodeRedirectLocation = false;
    bool encodeUrl = false;
    bool getOn302Redirect = false;
    bool keepAlive = false;
    bool keepsTranscript = false;
    bool postDataAfterNegotiate = true;
    bool readContentLength = false;
    bool refusesLongReplies = false;  // beyond maxTransferredData, in place of cutting them
    bool reuseDigest = false;
    bool useChunkedEncoding = false;
    bool useIdns = false;
    bool useInternalKerberos = false;
    bool usePlatformClient = false;
    bool useWinInet = false;
    bool useWinInetCookies = true;
};

// The name of a file that is copied with its owner.
struct CopiedName : DualString {
    CopiedName() = default;
    CopiedName(const CopiedName& other) : DualString() { *this = other; }
    CopiedName(CopiedName&&) = default;
    CopiedName& operator=(CopiedName&&) = default;
    CopiedName& operator=(const CopiedName& other) {
        if ((other.IsWide() ? SetWide(other.GetWide(0)) : SetAnsi(other.GetAnsi(0))) != 0) {
            throw std::bad_alloc();
        }
        return *this;
    }
};

// What the next request carries, and where its reply goes. Empty texts give no header. The streams
// are the host's; one that the client closes ("CloseStreamAfterTransfer") it also forgets.
struct HttpRequest {
    std::string accept;
    std::string from;
    std::string ifModifiedSince;
    std::string referer;
    std::string pragma;
    std::string range;
    std::string contentType;
    std::string otherHeaders;
    std::string cookiesOnce;  // "HttpCookies"

    // Behind the post data. The stream is sent from where it stands, in place of the file.
    CopiedName attachedFile;
    HostStream* postStream = nullptr;

    CopiedName localFile;
    HostStream* outputStream = nullptr;
};

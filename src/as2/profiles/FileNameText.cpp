/*
 * Turns a name into a file name and back by URL coding; each result is built aside, so a failure
 * leaves the output as it was.
 */
#include "as2/profiles/FileNameText.h"

#include "runtime/codec/Codecs.h"

int EncodeFileNameText(std::string_view text, ByteString& out) {
    const bool endsBadly = text.ends_with(' ') || text.ends_with('.');
    ByteString encoded;
    RETURN_IF_ERROR(ConvertBytes(*MakeUrlEncoder(""),
                                 text.substr(0, text.size() - (endsBadly ? 1 : 0)), encoded));
    RETURN_IF_ERROR(encoded.ReplaceAll("%20", " "));
    // Added after the replacement, which would turn this %20 back into a blank.
    RETURN_IF_ERROR(encoded.Append(!endsBadly ? "" : text.ends_with(' ') ? "%20" : "%2E"));
    out = std::move(encoded);
    return 0;
}

int DecodeFileNameText(std::string_view text, ByteString& out) {
    ByteString decoded;
    RETURN_IF_ERROR(ConvertBytes(*MakeUrlDecoder(), text, decoded));
    out = std::move(decoded);
    return 0;
}

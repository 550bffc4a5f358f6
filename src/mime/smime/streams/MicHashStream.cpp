/*
 * Gives a header block and then the bytes of a source, and hashes both as they pass. ReadNext
 * picks which of the two serves a read; Read hashes what came and completes the digests at the
 * end. Init closes what was there before, so one object can serve several entities in turn.
 */
#include "mime/smime/streams/MicHashStream.h"

#include <string>

#include "runtime/text/HeaderEnd.h"

namespace {

constexpr int kInvalidHash = 780;

}  // namespace

int MicHashStream::Init(InputStream* source, std::string_view headers, MicAlgorithm algorithm,
                        bool owned) {
    Close();
    // Stored ahead of any step that can fail, so that Close also deletes an owned source after a
    // failed Init.
    source_ = source;
    owned_ = owned;
    digests_.Clear();
    ByteString block;
    RETURN_IF_ERROR(block.AppendAll({headers, headers.empty() ? "" : MissingHeaderEnd(headers)}));
    if (!headers_.SetData(block.Data(), block.Length())) {
        return ReportFailure(kOutOfMemory);
    }
    RETURN_IF_ERROR(SetAlgorithm(algorithm));
    // ReadNext needs a source behind the headers, so without one the stream starts at its end.
    // After a failed Init it stays there too, as Close has set the flag.
    ended_ = source == nullptr;
    return 0;
}

int MicHashStream::SetAlgorithm(MicAlgorithm algorithm) {
    const DigestRow* digest = FindDigest(algorithm);
    // MicAlgorithm::None passes without a digest; any other value needs a row in the table.
    if (digest == nullptr && algorithm != MicAlgorithm::None) {
        const std::string number = std::to_string(static_cast<int>(algorithm));
        return ReportFailure(kInvalidHash, {"Invalid Hash algorithm '", number, "'."});
    }
    algorithm_ = algorithm;
    return digest == nullptr ? 0 : digests_.Add(*digest);
}

int MicHashStream::ReadNext(void* buffer, std::int64_t& count) {
    // One read serves from one of the two, so the last read of the headers may be short even
    // though the source has more.
    InputStream& from = headers_.Available() > 0 ? headers_ : *source_;
    const int code = from.Read(buffer, count);
    return code == 0 ? 0 : ReportFailure(code, from.LastErrorText());
}

int MicHashStream::Read(void* buffer, std::int64_t& count) {
    if (ended_) {
        count = -1;
        return 0;
    }
    if (count <= 0) {
        return 0;  // the source would take it for its end
    }
    RETURN_IF_ERROR(ReadNext(buffer, count));
    // Set before the digests are finished, so a further read returns at the top and cannot finish
    // them twice.
    ended_ = count <= 0;
    if (algorithm_ == MicAlgorithm::None) {
        return 0;
    }
    return ended_ ? digests_.FinishDigests()
                  : digests_.HashContent(
                        {static_cast<const char*>(buffer), static_cast<std::size_t>(count)});
}

std::int64_t MicHashStream::Available() {
    return headers_.Available() + (source_ == nullptr ? 0 : source_->Available());
}

int MicHashStream::Close() {
    if (owned_) {
        delete source_;
    }
    source_ = nullptr;
    owned_ = false;
    ended_ = true;
    // GetDigest looks its result up by this value, so the digest has to be fetched before Close.
    algorithm_ = MicAlgorithm::None;
    return headers_.Close();
}

int MicHashStream::GetDigestBase64(ByteString& text) const {
    text.Clear();
    return text.AppendBase64(GetDigest().data(), std::ssize(GetDigest()));
}

/*
 * Hashes content as it arrives, and in text mode also a second form in which each bare LF becomes
 * CR LF. While no bare LF has come, one hash serves both forms; at the first one textHash branches
 * off and both are fed from there. The digests are set up first, then come the content,
 * FinishDigests and the getters.
 */
#include "mime/cms/ContentDigests.h"

#include <algorithm>

namespace {

constexpr std::size_t kNone = std::string_view::npos;

// Skips each LF behind a CR. For an LF at position 0 that CR would be the last byte of the piece
// before, which followsCr tells.
std::size_t FindBareLf(std::string_view bytes, bool followsCr) {
    std::size_t at = bytes.find('\n');
    while (at != kNone && (at == 0 ? followsCr : bytes[at - 1] == '\r')) {
        at = bytes.find('\n', at + 1);
    }
    return at;
}

}  // namespace

int ContentDigests::Add(const DigestRow& digest) {
    Entry& entry = entries_.emplace_back();
    entry.algorithm = digest.id;
    return entry.hash.SetAlgorithmByName(digest.name);
}

int ContentDigests::AddAll() {
    for (const DigestRow& digest : AllDigests()) {
        RETURN_IF_ERROR(Add(digest));
    }
    return 0;
}

void ContentDigests::Clear() {
    entries_.clear();
    // Text mode ends here too, so AddTextForm has to be called again for the next content.
    mayBeText_ = hasBareLf_ = followsCr_ = false;
}

int ContentDigests::Hash(HashObject Entry::*hash, std::string_view bytes) {
    for (Entry& entry : entries_) {
        RETURN_IF_ERROR((entry.*hash).Update(bytes.data(), std::ssize(bytes)));
    }
    return 0;
}

int ContentDigests::HashContent(std::string_view bytes) {
    // One NUL ends text mode for good, even after the forms have parted; GetOfText is empty from
    // then on.
    mayBeText_ = mayBeText_ && bytes.find('\0') == kNone;
    if (!mayBeText_) {
        return Hash(&Entry::hash, bytes);
    }
    if (!hasBareLf_) {
        const std::string_view same = bytes.substr(0, FindBareLf(bytes, followsCr_));
        RETURN_IF_ERROR(Hash(&Entry::hash, same));
        // An empty stretch says nothing new about the byte before, so the old state holds.
        followsCr_ = same.empty() ? followsCr_ : same.ends_with('\r');
        bytes.remove_prefix(same.size());
        if (bytes.empty()) {
            return 0;
        }
        hasBareLf_ = true;
        for (Entry& entry : entries_) {
            // Has to come before the LF is hashed: up to here the two forms are byte for byte the
            // same.
            entry.textHash.ContinueFrom(entry.hash);
        }
    }
    RETURN_IF_ERROR(Hash(&Entry::hash, bytes));
    return HashText(bytes);
}

int ContentDigests::HashText(std::string_view bytes) {
    text_.clear();
    for (std::size_t at; (at = FindBareLf(bytes, followsCr_)) != kNone;) {
        text_.append(bytes.substr(0, at)).append("\r\n");
        bytes.remove_prefix(at + 1);
        // The byte just removed was an LF.
        followsCr_ = false;
    }
    followsCr_ = bytes.empty() ? followsCr_ : bytes.ends_with('\r');
    return Hash(&Entry::textHash, text_.append(bytes));
}

int ContentDigests::FinishDigests() {
    for (Entry& entry : entries_) {
        RETURN_IF_ERROR(entry.hash.Final());
        // Without a bare LF textHash was never started.
        RETURN_IF_ERROR(hasBareLf_ ? entry.textHash.Final() : 0);
    }
    return 0;
}

const ContentDigests::Entry* ContentDigests::Find(MicAlgorithm algorithm) const {
    const auto found = std::ranges::find(entries_, algorithm, &Entry::algorithm);
    return found == entries_.end() ? nullptr : &*found;
}

std::string_view ContentDigests::Get(MicAlgorithm algorithm) const {
    const Entry* entry = Find(algorithm);
    return entry == nullptr ? "" : entry->hash.digest.View();
}

std::string_view ContentDigests::GetOfText(MicAlgorithm algorithm) const {
    const Entry* entry = mayBeText_ && hasBareLf_ ? Find(algorithm) : nullptr;
    return entry == nullptr ? "" : entry->textHash.digest.View();
}

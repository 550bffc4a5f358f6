#include "mime/cms/ContentDigests.h"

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

int ContentDigests::HashContent(std::string_view bytes) {
    for (Entry& entry : entries_) {
        RETURN_IF_ERROR(entry.hash.Update(bytes.data(), std::ssize(bytes)));
    }
    return 0;
}

int ContentDigests::FinishDigests() {
    for (Entry& entry : entries_) {
        RETURN_IF_ERROR(entry.hash.Final());
    }
    return 0;
}

std::string_view ContentDigests::Get(MicAlgorithm algorithm) const {
    for (const Entry& entry : entries_) {
        if (entry.algorithm == algorithm) {
            return entry.hash.digest.View();
        }
    }
    return {};
}

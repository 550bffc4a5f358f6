// Finds out which formats the content of a store is in, and reads it into entries.
// One recogniser serves one content. The password, the message and the trace are borrowed.
#pragma once

#include <deque>
#include <initializer_list>
#include <string_view>
#include <vector>

#include "pki/keyfiles/Pem.h"
#include "pki/keyfiles/StoreContents.h"

// Nothing happens without a trace.
[[nodiscard]] int AppendTraceLine(ByteString* trace,
                                  std::initializer_list<std::string_view> pieces);

struct StoreTypePair {
    StoreType file, blob;
};

class StoreRecogniser {
public:
    // What the reader of a format gets, and where it appends what it has read.
    struct Reading {
        std::string_view bytes;  // the whole content, or the decrypted body of a PEM block
        KeyFilePassword& password;
        std::vector<StoreEntry>& entries;
        ByteString& message;  // a reader that sets it ends the recognition
    };

    StoreRecogniser(KeyFilePassword password, ByteString& message, ByteString* trace)
        : password_(password), message_(message), trace_(trace) {}

    [[nodiscard]] int Recognise(std::string_view content);

    std::vector<StoreEntry> TakeEntries() { return std::move(entries_); }
    StoreTypePair Types() const { return types_; }
    // The form of a private key that could not be read, as its tag tells it, or empty.
    const std::string& UnreadKey() const { return unreadKey_; }

private:
    int ReadBlocks(std::deque<PemBlock>& blocks, std::string_view content);
    int ReadSecurityKey(std::string_view content);
    int ReadBlock(PemBlock& block);
    int ReadOtherFormats(std::string_view content);
    void JoinEntries();
    void NoteUnreadKey(const PemBlock& block);
    int Fail(const Failure& failure);

    KeyFilePassword password_;
    ByteString& message_;
    ByteString* trace_;
    std::vector<StoreEntry> entries_;
    StoreTypePair types_{};
    std::string unreadKey_;
    bool hasCertificateBlock_ = false;
    bool hasPrivateKeyBlock_ = false;  // of a kind that goes with certificates
    bool hasLockedKey_ = false;        // it was decrypted and then didn't parse
};

// The recipients of a mail, read from and written as the text of an address header.
#pragma once

#include <string_view>
#include <vector>

#include "mime/headers/CodePages.h"
#include "runtime/ByteString.h"

// The kinds that mail headers know; others are the caller's own.
inline constexpr int kRecipientTo = 0;
inline constexpr int kRecipientCc = 1;

struct MailAddress {
    ByteString address;
    ByteString name;
    ByteString extra;  // the caller's own, such as the parameters of a command
    int kind = kRecipientTo;
    bool isAnswer = false;  // of a server that was asked about an address; no message goes there
};

class AddressList {
public:
    // Also sets the width and the Japanese flag back.
    void Reset() { *this = {}; }
    void Clear() { addresses_.clear(); }
    int Count() const { return static_cast<int>(addresses_.size()); }
    // Adds empty addresses or cuts the list; 432 for a negative count.
    [[nodiscard]] int SetCount(int count);
    [[nodiscard]] int CheckIndex(int index) const;
    // Null outside the list; valid until the list changes.
    MailAddress* At(int index) { return CheckIndex(index) == 0 ? &addresses_[index] : nullptr; }
    auto begin() const { return addresses_.begin(); }
    auto end() const { return addresses_.end(); }

    // Address and name are trimmed.
    [[nodiscard]] int Add(std::string_view address, std::string_view name, std::string_view extra,
                          int kind);
    void Remove(int index);
    // Replaces the last answer.
    [[nodiscard]] int AddAnswer(std::string_view address);
    void RemoveAnswers() {
        std::erase_if(addresses_, [](const MailAddress& entry) { return entry.isAnswer; });
    }
    // Adds `Name <address>`, `"Name" <address>`, `address (Name)` or a bare address. A word without
    // "@" is a name without an address.
    [[nodiscard]] int ParseOne(std::string_view text, int kind);
    // Replaces the addresses of that kind by those of a list with "," or ";" between them.
    [[nodiscard]] int Set(std::string_view text, int kind);

    // Both replace `out` by the addresses of that kind. The second folds and encodes them, and has
    // no answers. Outside the Japanese mode the code page tells which bytes of a name only look
    // like a backslash.
    [[nodiscard]] int Format(int kind, ByteString& out, int nameCodePage = kNoCodePage) const {
        return Join(kind, out, nameCodePage, true);
    }
    [[nodiscard]] int FormatHeader(int kind, ByteString& out, int nameCodePage = kNoCodePage) const;

    int width = 72;
    bool japanese = false;  // names are Shift-JIS

private:
    int CodePage() const;
    int Join(int kind, ByteString& out, int nameCodePage, bool withAnswers) const;

    std::vector<MailAddress> addresses_;
};

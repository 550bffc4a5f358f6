// The properties that AS2Sender and AS2Receiver have in common, each under the component's own id.
#pragma once

#include <algorithm>
#include <array>

#include "as2/As2Agent.h"
#include "as2/CertificateSlot.h"
#include "component/ComponentType.h"
#include "runtime/SettingTable.h"

namespace as2_rows {

// A property of a part of the engine, an ObjectBase whose failures become the engine's. `kPart` is
// a field of the engine, or a function that returns a reference.
template <auto kPart, auto kGetter, auto kSetter = nullptr, bool kIndexed = false>
constexpr PropertyRow PartProperty(int id, const char* name, const char* summary,
                                   const IndexRange* range = nullptr) {
    // The getter is filled in below, the setter only if one was given; otherwise it stays null.
    PropertyRow row{id, name, frame::GetterKind<kGetter>(), range, nullptr, nullptr, summary};
    // The lambda captures nothing: part, getter and indexing are all template arguments, so each
    // property gets a function of its own. The call runs on the part, and ReportResultOf then
    // takes its code over to the engine that the caller knows.
    row.get = [](ObjectBase& engine, int index, Value& value) {
        ObjectBase& part = setting_rows::Reach<kPart>(engine);
        const int code = frame::CallGetter<kGetter, kIndexed>(part, index, value);
        return ReportResultOf(engine, part, code);
    };
    // Decided at compile time, so that CallSetter is not instantiated with a null setter.
    if constexpr (!std::is_same_v<decltype(kSetter), std::nullptr_t>) {
        row.set = [](ObjectBase& engine, int index, const Value& value) {
            // Unlike the getter, this keeps the real type of the part, which the test for a
            // CertificateSlot needs.
            auto& part = setting_rows::Reach<kPart>(engine);
            if constexpr (std::is_same_v<decltype(part), CertificateSlot&>) {
                // The slot gets the engine's code page before each write, so a change of the
                // engine's page counts from the next write on.
                part.SetCodePage(engine.GetCodePage());
            }
            const int code = frame::CallSetter<kSetter, kIndexed>(part, index, value);
            return ReportResultOf(engine, part, code);
        };
    }
    return row;
}

// One table from groups of rows: Join(std::array{row, row}, CemDetails(11), ...).
template <std::size_t... kSizes>
constexpr auto Join(const std::array<PropertyRow, kSizes>&... groups) {
    // The size is the sum of the groups: two single rows and CemDetails make 2 + 13 = 15. At least
    // one group is needed, as an empty sum does not compile.
    std::array<PropertyRow, (kSizes + ...)> rows{};
    // Each copy moves this on to where the next group begins. The comma fold runs from left to
    // right, so the rows keep the order of the arguments; nothing sorts them by id.
    auto end = rows.begin();
    ((end = std::ranges::copy(groups, end).out), ...);
    return rows;
}

// --- Certificates ---

template <std::size_t kSize>
struct Text {
    // Lets a string literal be a template argument, which a plain pointer to one cannot be. The
    // constructor is implicit for that reason, and it copies the closing zero too.
    constexpr Text(const char (&text)[kSize]) { std::ranges::copy(text, characters); }
    char characters[kSize]{};
};

// A variable for each pair of texts, not a function result: the rows keep only a pointer to the
// name, so the characters need static storage.
template <Text kFirst, Text kSecond>
inline constexpr auto kJoined = [] {
    // Both sizes count a closing zero and only one is kept: "SigningCert" and "Encoded" give 12 +
    // 8 - 1 = 19, which is 18 characters and the zero.
    std::array<char, sizeof kFirst.characters + sizeof kSecond.characters - 1> text{};
    // The inner copy runs first. Its end, less one, is the place of the first text's zero, which
    // the second text overwrites.
    std::ranges::copy(kSecond.characters,
                      std::ranges::copy(kFirst.characters, text.begin()).out - 1);
    return text;
}();

// Five rows, as in Certificate<&AS2Sender::signingCert, "SigningCert">(88, "Signs the message").
template <auto kSlot, Text kName>
constexpr auto Certificate(int firstId, const char* summary) {
    using Slot = CertificateSlot;
    // The ids are consecutive: with 88 as the first, Encoded is 88, Store 89, StorePassword 90,
    // StoreType 91 and Subject 92, and the next free id is 93. The summary passed in goes to the
    // first row only.
    return std::array{
        PartProperty<kSlot, &Slot::GetEncoded, &Slot::SetEncoded>(
            firstId, kJoined<kName, "Encoded">.data(), summary),
        PartProperty<kSlot, &Slot::GetStore, &Slot::SetStore>(
            firstId + 1, kJoined<kName, "Store">.data(),
            "Name, file or content of the store with that certificate; its first one counts unless "
            "a subject is written behind it"),
        PartProperty<kSlot, &Slot::GetStorePassword, &Slot::SetStorePassword>(
            firstId + 2, kJoined<kName, "StorePassword">.data(), "Password of that store"),
        PartProperty<kSlot, &Slot::GetStoreType, &Slot::SetStoreType>(
            firstId + 3, kJoined<kName, "StoreType">.data(), "Type of that store, as in CertMgr"),
        PartProperty<kSlot, &Slot::GetSubject, &Slot::SetSubject>(
            firstId + 4, kJoined<kName, "Subject">.data(),
            "Writing opens that store and selects the certificate, so set it last"),
    };
}

// --- Certificate exchange ---

inline constexpr IndexRange kCemDetails{
    [](ObjectBase& engine, int index) {
        // With no details every index is out of range. The cast is unchecked, so these rows fit
        // only the tables of engines that derive from As2Agent.
        return index >= 0 && index < static_cast<As2Agent&>(engine).cem.Count();
    },
    "Invalid CEMDetailIndex (out of bounds).", kBadArgument, true};

// A row with an index: the index goes on to the getter and setter of the record, and kCemDetails
// gives its bounds.
template <auto kGetter, auto kSetter>
constexpr PropertyRow CemDetail(int id, const char* name, const char* summary) {
    return PartProperty<&As2Agent::cem, kGetter, kSetter, true>(id, name, summary, &kCemDetails);
}

// For details that are a plain text field of CEMDetail: the field pointer picks both accessors, so
// that they cannot refer to different fields.
template <auto kField>
constexpr PropertyRow CemText(int id, const char* name, const char* summary) {
    return CemDetail<&CemRequestRecord::GetText<kField>, &CemRequestRecord::SetText<kField>>(
        id, name, summary);
}

// Thirteen rows, from CEMDetailCount on.
constexpr auto CemDetails(int id) {
    using Cem = CemRequestRecord;
    // The rows take the ids from id to id + 12, so CemDetails(11) fills 11 to 23. The count itself
    // has no index and no range, since it is what the range of the others is measured by. The
    // store password is read like the other texts but has a setter of its own.
    return std::array{
        PartProperty<&As2Agent::cem, &Cem::Count, &Cem::SetCount>(
            id, "CEMDetailCount", "Certificates that an exchange offers or answers"),
        CemDetail<&Cem::IsAccepted, &Cem::SetAccepted>(id + 1, "CEMDetailAccepted",
                                                       "In a response: accepted, or else rejected"),
        CemText<&CEMDetail::contentId>(id + 2, "CEMDetailCertContentId",
                                       "Content-ID of its part; made when it is empty"),
        CemText<&CEMDetail::issuer>(id + 3, "CEMDetailCertIssuer", "Its issuer"),
        CemText<&CEMDetail::serialNumber>(id + 4, "CEMDetailCertSerialNumber",
                                          "Its serial number, in decimal"),
        CemDetail<&Cem::GetStore, &Cem::SetStore>(id + 5, "CEMDetailCertStore",
                                                  "Name, file or content of its store"),
        CemDetail<&Cem::GetText<&CEMDetail::storePassword>, &Cem::SetStorePassword>(
            id + 6, "CEMDetailCertStorePassword", "Password of that store"),
        CemDetail<&Cem::GetStoreType, &Cem::SetStoreType>(id + 7, "CEMDetailCertStoreType",
                                                          "Type of that store, as in CertMgr"),
        CemText<&CEMDetail::subject>(id + 8, "CEMDetailCertSubject", "Selects it in that store"),
        CemDetail<&Cem::GetUsage, &Cem::SetUsage>(
            id + 9, "CEMDetailCertUsage", "Bits: 1 TLS client, 2 TLS server, 4 encrypts, 8 signs"),
        CemText<&CEMDetail::rejectionReason>(id + 10, "CEMDetailRejectionReason",
                                             "In a response: why it is rejected"),
        CemText<&CEMDetail::respondByDate>(id + 11, "CEMDetailRespondByDate",
                                           "In a request: when the response is due"),
        CemText<&CEMDetail::responseUrl>(id + 12, "CEMDetailResponseURL",
                                         "In a request: where the response is to go"),
    };
}

// --- The log and the receipt ---

// Two rows: LogDirectory and LogFile.
constexpr auto Log(int id) {
    // LogDirectory is written to one member and read through another, so a value need not read
    // back as it was written. LogFile has no setter.
    return std::array{
        PartProperty<&As2Agent::log, &As2LogFile::Directory, &As2LogFile::directoryTemplate>(
            id, "LogDirectory",
            "Folder of the logs, with the names of LogFilename; empty for none. Reads as the "
            "folder of the last log"),
        PartProperty<&As2Agent::log, &As2LogFile::BasePath>(
            id + 1, "LogFile", "Path of the last message's log files, without extension"),
    };
}

// Eight rows, from Content to Message, whose names begin with "MDNReceipt" or "Receipt".
template <Text kName>
constexpr auto Receipt(int id) {
    using Record = ReceiptRecord;
    constexpr auto kReceipt = &As2Agent::receipt;
    // Not const, because two of the rows get their setters afterwards. As listed, only HeaderIndex
    // can be written.
    std::array rows{
        PartProperty<kReceipt, &Record::GetContent>(id, kJoined<kName, "Content">.data(),
                                                    "Body of the receipt"),
        PartProperty<kReceipt, &Record::GetHeaderCount>(
            id + 1, kJoined<kName, "HeaderCount">.data(), "Headers of the receipt"),
        PartProperty<kReceipt, &Record::GetHeaderField>(
            id + 2, kJoined<kName, "HeaderField">.data(), "Name of the header at the index"),
        PartProperty<kReceipt, &Record::headerIndex, &Record::headerIndex>(
            id + 3, kJoined<kName, "HeaderIndex">.data(), "Selects a header, from 0"),
        PartProperty<kReceipt, &Record::headersText>(
            id + 4, kJoined<kName, "Headers">.data(),
            "Header block of the receipt; writing decodes it, so set the content first"),
        PartProperty<kReceipt, &Record::GetHeaderValue>(
            id + 5, kJoined<kName, "HeaderValue">.data(), "Value of the header at the index"),
        PartProperty<kReceipt, &Record::mdnText>(id + 6, kJoined<kName, "MDN">.data(),
                                                 "The receipt's fields, for programs"),
        PartProperty<kReceipt, &Record::humanText>(id + 7, kJoined<kName, "Message">.data(),
                                                   "The receipt's text, for people"),
    };
    // These two setters belong to the engine and not to the receipt, so they are called on it
    // directly, without PartProperty. The positions are those of Content and Headers in the list
    // above, and must follow if rows are moved.
    rows[0].set = frame::CallSetter<&As2Agent::SetReceiptContent, false>;
    rows[4].set = frame::CallSetter<&As2Agent::SetMdnText, false>;
    return rows;
}

}  // namespace as2_rows

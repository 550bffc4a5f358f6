// A certificate exchange message (CEM): its entries, its XML, and the multipart/related around it.
#pragma once

#include <deque>
#include <string_view>

#include "as2/exchange/CEMDetail.h"
#include "runtime/ObjectBase.h"

class As2XmlReader;

inline constexpr char kCemMediaType[] = "application/ediint-cert-exchange+xml";

// Hosts know the numbers.
enum class CemKind { None, Request, Response };

class CemRequestRecord : public ObjectBase {
public:
    // Keeps the setting.
    void Reset();

    // Made when there is none, and kept.
    const ByteString& GetRequestId();
    const ByteString& GetMessageOriginated();

    // --- Sending. ---
    // Starts a message: completes the entries from their stores; 620 for one that names no
    // certificate.
    [[nodiscard]] int PrepareEntries(CemKind kind);
    std::string WriteRequestXml();
    std::string WriteResponseXml();
    // Of prepared entries: the multipart body, and the Content-Type that goes with it.
    [[nodiscard]] int BuildCemMessage(CemKind kind, ByteString& contentType, ByteString& body);

    // --- Receiving. ---
    // Adds the entries of the document. One that is neither kind changes nothing.
    [[nodiscard]] int ParseXml(const ByteString& text, CemKind& kind);
    // The index of the first entry with that Content-ID, or -1.
    int FindEntry(std::string_view contentId) const;

    // --- The properties; their rows check the index. ---
    int Count() const { return static_cast<int>(entries.size()); }
    [[nodiscard]] int SetCount(int count);
    template <auto kField>
    const auto& Get(int index) const {
        return entries[static_cast<std::size_t>(index)].*kField;
    }
    template <auto kField>
    const char* GetText(int index) const {
        return Get<kField>(index).Data();
    }
    template <auto kField>
    [[nodiscard]] int SetText(int index, const char* text) {
        return (At(index).*kField).AssignStr(text);
    }
    int GetStore(int index, std::string_view& bytes) const;
    [[nodiscard]] int SetStore(int index, std::string_view bytes) {
        return At(index).store.Replace(bytes);
    }
    [[nodiscard]] int SetStorePassword(int index, const char* text);
    StoreType GetStoreType(int index) const { return Get<&CEMDetail::storeType>(index); }
    void SetStoreType(int index, StoreType type) { At(index).storeType = type; }
    int GetUsage(int index) const { return Get<&CEMDetail::usage>(index); }
    void SetUsage(int index, int bits) { At(index).usage = bits; }
    bool IsAccepted(int index) const {
        return Get<&CEMDetail::status>(index) == CemStatus::Accepted;
    }
    void SetAccepted(int index, bool accepted) {
        At(index).status = accepted ? CemStatus::Accepted : CemStatus::Rejected;
    }
    CEMDetail& At(int index) { return entries[static_cast<std::size_t>(index)]; }

    std::deque<CEMDetail> entries;
    ByteString name;  // the AS2 name of who wrote the message
    ByteString messageOriginated;
    ByteString requestId;
    bool normalizesIssuer = true;

private:
    std::string WriteStart(std::string_view root);
    int ParseEntries(As2XmlReader& reader, CemKind kind);
};

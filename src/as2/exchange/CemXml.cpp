// The two documents of a certificate exchange.
#include "as2/As2Xml.h"
#include "as2/exchange/CemRequestRecord.h"
#include "runtime/text/TextHelpers.h"

namespace {

constexpr char kRequestRoot[] = "EDIINTCertificateExchangeRequest";
constexpr char kResponseRoot[] = "EDIINTCertificateExchangeResponse";
// Word n stands for bit n.
constexpr std::string_view kUsageWords[] = {"tlsClient", "tlsServer", "keyEncipherment",
                                            "digitalSignature"};
// Indexed by CemStatus, so the order must follow the enum; the assertion catches a status added
// without its word.
constexpr std::string_view kStatusWords[] = {"", "Accepted", "Rejected"};
static_assert(std::size(kStatusWords) == static_cast<std::size_t>(CemStatus::Count));

// Nothing is escaped here. Callers pass finished markup, or text that has been through XmlEscaped.
std::string Line(std::size_t indent, std::string_view text) {
    return std::string(indent, ' ').append(text) + "\r\n";
}

std::string Line(std::size_t indent, std::string_view name, const ByteString& text) {
    return Line(indent, XmlElement(name, text.View()));
}

// The lines go between the tags unchanged, so they must bring their own indents and line ends.
std::string Group(std::size_t indent, const std::string& name, const std::string& lines) {
    return Line(indent, "<" + name + ">") + lines + Line(indent, "</" + name + ">");
}

// The ds prefix is bound on the root element by WriteStart, so this fragment is valid only inside
// such a document.
std::string Identifier(std::size_t indent, const std::string& name, const CEMDetail& entry) {
    return Group(indent, name,
                 Line(indent + 2, "ds:X509IssuerName", entry.issuer) +
                     Line(indent + 2, "ds:X509SerialNumber", entry.serialNumber));
}

std::string WriteTrustRequest(const CEMDetail& entry) {
    std::string lines;
    for (std::size_t bit = 0; bit < std::size(kUsageWords); ++bit) {
        // A usage of 5 has bits 0 and 2 set and gives two CertUsage elements, tlsClient and
        // keyEncipherment. Bits above 3 have no word and are left out.
        if ((entry.usage >> bit & 1) != 0) {
            lines += Line(4, XmlElement("CertUsage", kUsageWords[bit]));
        }
    }
    lines += Line(4, "RespondByDate", entry.respondByDate);
    lines += Line(4, "ResponseURL", entry.responseUrl);
    // The id written here is the one that BuildCemMessage gives to the certificate's part; by it
    // the receiver joins the two.
    lines +=
        Group(4, "EndEntity",
              Identifier(6, "CertificateIdentifier", entry) +
                  Group(6, "CertificateContentID", Line(8, XmlEscaped(entry.contentId.View()))));
    return Group(2, "TrustRequest", lines);
}

std::string WriteTrustResponse(const CEMDetail& entry) {
    std::string lines =
        Line(4, XmlElement("CertStatus", kStatusWords[static_cast<int>(entry.status)]));
    // A reason left over from an earlier rejection is not sent once the entry has been accepted.
    if (entry.status == CemStatus::Rejected && !entry.rejectionReason.IsEmpty()) {
        lines += Line(4, "ReasonForRejection", entry.rejectionReason);
    }
    return Group(2, "TrustResponse", lines + Identifier(4, "CertificateReference", entry));
}

// The text of the element that these names lead to from the selected one, which stays selected.
std::string_view TextBelow(XmlDocument& document, std::initializer_list<std::string_view> path) {
    const std::uint32_t start = document.Selection();
    // Each name moves the selection one level down, and the search stops at the first that is not
    // found. A missing element therefore reads the same as an empty one.
    const bool found = std::ranges::all_of(
        path, [&](std::string_view name) { return document.FindChild(name) == 0; });
    const std::string_view text = found ? Trimmed(document.GetText()) : "";
    // Going back to the start lets callers read one path after another from the same element.
    return document.Select(start) == 0 ? text : "";
}

// Selects each child of that name in turn, and then their parent again.
template <class Visit>
int ForEachChild(XmlDocument& document, std::string_view name, Visit visit) {
    // The next sibling is counted from the current selection, so a visit must leave its child
    // selected; the readers below do, since TextBelow returns to where it began. An error from a
    // visit ends the walk at once, without going back to the parent.
    const std::uint32_t parent = document.Selection();
    for (int code = document.SelectChild(1); code == 0; code = document.SelectNextSibling()) {
        RETURN_IF_ERROR(EqualsNoCase(document.GetLocalName(), name) ? visit() : 0);
    }
    return document.Select(parent);
}

int ReadTrustRequest(XmlDocument& document, CEMDetail& entry) {
    RETURN_IF_ERROR(ForEachChild(document, "CertUsage", [&] {
        for (std::size_t bit = 0; bit < std::size(kUsageWords); ++bit) {
            // Bits are added up over repeated elements: tlsServer and digitalSignature give 2 | 8
            // = 10. An unknown word adds nothing.
            entry.usage |=
                EqualsNoCase(Trimmed(document.GetText()), kUsageWords[bit]) ? 1 << bit : 0;
        }
        return 0;
    }));
    RETURN_IF_ERROR(entry.respondByDate.Assign(TextBelow(document, {"RespondByDate"})));
    RETURN_IF_ERROR(entry.responseUrl.Assign(TextBelow(document, {"ResponseURL"})));
    RETURN_IF_ERROR(entry.issuer.Assign(
        TextBelow(document, {"EndEntity", "CertificateIdentifier", "X509IssuerName"})));
    RETURN_IF_ERROR(entry.serialNumber.Assign(
        TextBelow(document, {"EndEntity", "CertificateIdentifier", "X509SerialNumber"})));
    return entry.contentId.Assign(TextBelow(document, {"EndEntity", "CertificateContentID"}));
}

int ReadTrustResponse(XmlDocument& document, CEMDetail& entry) {
    // A missing or unknown word matches neither status and leaves the entry's status as it was.
    for (const CemStatus status : {CemStatus::Accepted, CemStatus::Rejected}) {
        if (EqualsNoCase(TextBelow(document, {"CertStatus"}),
                         kStatusWords[static_cast<int>(status)])) {
            entry.status = status;
        }
    }
    RETURN_IF_ERROR(
        entry.issuer.Assign(TextBelow(document, {"CertificateReference", "X509IssuerName"})));
    RETURN_IF_ERROR(entry.serialNumber.Assign(
        TextBelow(document, {"CertificateReference", "X509SerialNumber"})));
    return entry.rejectionReason.Assign(TextBelow(document, {"ReasonForRejection"}));
}

}  // namespace

// The start tag stays open over several lines, and the requestId line closes it; the caller must
// write the end tag. Asking for the id and the time may create them, which is why the writers are
// not const.
std::string CemRequestRecord::WriteStart(std::string_view root) {
    return Line(0, "<" + std::string(root)) +
           Line(3, "xmlns=\"urn:ietf:params:xml:ns:ediintcertificateexchange\"") +
           Line(3, "xmlns:ds=\"http://www.w3.org/2000/09/xmldsig#\"") +
           Line(3, "xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\"") +
           Line(3, "requestId=\"" + XmlEscaped(GetRequestId().View()) + "\">") +
           Group(2, "TradingPartnerInfo",
                 Line(4, "<Name qualifier=\"AS2\">" + XmlEscaped(name.View()) + "</Name>") +
                     Group(4, "MessageOriginated",
                           Line(6, XmlEscaped(GetMessageOriginated().View()))));
}

// The entries must have been through PrepareEntries, as issuer, serial number and Content-ID are
// written just as they stand.
std::string CemRequestRecord::WriteRequestXml() {
    std::string xml =
        Line(0, "<?xml version=\"1.0\" standalone=\"yes\"?>") + WriteStart(kRequestRoot);
    for (const CEMDetail& entry : entries) {
        xml += WriteTrustRequest(entry);
    }
    return xml + "</" + kRequestRoot + ">";
}

std::string CemRequestRecord::WriteResponseXml() {
    std::string xml = Line(0, "<?xml version=\"1.0\"?>") + WriteStart(kResponseRoot);
    for (const CEMDetail& entry : entries) {
        xml += WriteTrustResponse(entry);
    }
    return xml + "</" + kResponseRoot + ">\r\n";
}

// Text that is no XML, or has another root, is not an error here: the result is 0 with a kind of
// None, and ReadCemDocument turns that into its own failure. The kind is set first, so that no
// earlier value survives.
int CemRequestRecord::ParseXml(const ByteString& text, CemKind& kind) {
    kind = CemKind::None;
    As2XmlReader reader;
    if (reader.ParseDocument(text) != 0) {
        return 0;
    }
    // The path that succeeds also selects the root, from which ParseEntries reads its attribute
    // and children.
    if (reader.SetXPath(std::string("/") + kRequestRoot) == 0) {
        kind = CemKind::Request;
    } else if (reader.SetXPath(std::string("/") + kResponseRoot) == 0) {
        kind = CemKind::Response;
    }
    return kind == CemKind::None ? 0 : ParseEntries(reader, kind);
}

int CemRequestRecord::ParseEntries(As2XmlReader& reader, CemKind kind) {
    XmlDocument& document = reader.Parser();
    // The partner's id, name and time replace those of the record, so GetRequestId makes no new id
    // afterwards.
    RETURN_IF_ERROR(requestId.Assign(ViewOf(reader.GetAttribute("requestId"))));
    RETURN_IF_ERROR(name.Assign(TextBelow(document, {"TradingPartnerInfo", "Name"})));
    RETURN_IF_ERROR(
        messageOriginated.Assign(TextBelow(document, {"TradingPartnerInfo", "MessageOriginated"})));
    const bool isRequest = kind == CemKind::Request;
    return ForEachChild(document, isRequest ? "TrustRequest" : "TrustResponse", [&] {
        // The new entry is added first and then filled in place as the last one. On an error, the
        // entries read so far stay, the unfinished one included.
        RETURN_IF_ERROR(SetCount(Count() + 1));
        return (isRequest ? ReadTrustRequest : ReadTrustResponse)(document, entries.back());
    });
}

/*
 * Reads signed data from DER into records and writes it back without its content. ParseDer takes
 * the fields in their fixed order and uses ReadList for the repeated ones, which adds a record per
 * element through the parse method it is given. Encode puts the bare content type between the
 * leading and the trailing fields, which gives the form of a detached signature. The methods for
 * these two halves open no SEQUENCE of their own, so their caller must have opened the outer one.
 */
#include "mime/cms/CmsSignedData.h"

namespace {

// Adds a record for every element inside the next one.
template <class Record>
int ReadList(DerReader& fields, std::uint8_t tag, int (Record::*parse)(std::string_view),
             std::vector<Record>& list) {
    DerReader elements;
    RETURN_IF_ERROR(fields.Enter(tag, elements));
    while (!elements.AtEnd()) {
        DerElement element;
        RETURN_IF_ERROR(elements.Read(element));
        // The record is added first and parsed in place, so an error leaves a possibly half filled
        // last entry.
        RETURN_IF_ERROR((list.emplace_back().*parse)(element.encoding));
    }
    return 0;
}

int ReadContent(DerReader& fields, ByteString& type, ByteString& content) {
    DerReader inner;
    RETURN_IF_ERROR(fields.Enter(DerTag::kSequence, inner));
    RETURN_IF_ERROR(inner.ReadOid(type));
    // A detached signature carries the type alone. That is a success, and content stays empty.
    if (inner.AtEnd()) {
        return 0;
    }
    DerElement element;
    // The tag [0] is explicit, so it is opened first, and the element inside it holds the content.
    RETURN_IF_ERROR(inner.Enter(DerTag::ContextConstructed(0), inner));
    RETURN_IF_ERROR(inner.Read(element));
    return content.Assign(element.content);
}

}  // namespace

int CmsSignedData::ParseDer(std::string_view der) {
    *this = {};
    DerReader fields;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    // The step over five elements is made on a copy, so fields still stands before the version.
    // The four mandatory elements alone do not reach that number.
    RETURN_IF_ERROR(DerReader(fields).Skip(5));
    RETURN_IF_ERROR(fields.ReadInteger(version));
    RETURN_IF_ERROR(
        ReadList(fields, DerTag::kSet, &AlgorithmIdentifier::ParseDer, digestAlgorithms));
    RETURN_IF_ERROR(ReadContent(fields, contentType, content));
    if (fields.NextIs(kCertificatesTag)) {
        RETURN_IF_ERROR(
            ReadList(fields, kCertificatesTag, &CertificateChainEntry::Parse, certificates));
    }
    // Revocation lists are stepped over and not kept, so Encode cannot write them again.
    RETURN_IF_ERROR(fields.NextIs(kCrlsTag) ? fields.Skip() : 0);
    return ReadList(fields, DerTag::kSet, &CmsSignerInfo::Parse, signerInfos);
}

int CmsSignedData::Encode(DerWriter& writer) const {
    writer.DerOpenConstructed();
    EncodeLeadingFields(writer);
    writer.DerOpenConstructed();
    writer.DerAppendOid(contentType.View());
    writer.DerCloseConstructed();
    EncodeTrailingFields(writer);
    return writer.DerCloseConstructed();
}

int CmsSignedData::EncodeLeadingFields(DerWriter& writer) const {
    writer.DerAppendInteger(version);
    writer.DerOpenConstructed(DerTag::kSet);
    for (const AlgorithmIdentifier& algorithm : digestAlgorithms) {
        algorithm.Encode(writer, true);
    }
    return writer.DerCloseConstructed();
}

int CmsSignedData::EncodeTrailingFields(DerWriter& writer) const {
    // The certificates are optional, so an empty list writes no field at all, whereas the SET of
    // signers below is written even when empty.
    if (!certificates.empty()) {
        writer.DerOpenConstructed(kCertificatesTag);
        for (const CertificateChainEntry& entry : certificates) {
            entry.Encode(writer);
        }
        writer.DerCloseConstructed();
    }
    writer.DerOpenConstructed(DerTag::kSet);
    for (const CmsSignerInfo& signer : signerInfos) {
        signer.Encode(writer);
    }
    return writer.DerCloseConstructed();
}

// After an error the members copied so far already have the new values, and the later ones still
// have the old.
int CmsSignedData::CopyFrom(const CmsSignedData& source) {
    version = source.version;
    RETURN_IF_ERROR(CopyList(source.digestAlgorithms, digestAlgorithms));
    RETURN_IF_ERROR(contentType.AssignString(source.contentType));
    RETURN_IF_ERROR(content.AssignString(source.content));
    certificates = source.certificates;
    return CopyList(source.signerInfos, signerInfos);
}

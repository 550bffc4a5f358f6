#include "pki/stores/token/SecurityKeyText.h"

#include "pki/keyfiles/Pem.h"
#include "pki/keyfiles/pkcs/Pkcs8.h"
#include "runtime/text/TextHelpers.h"

namespace {

using namespace SecurityKeyField;

constexpr int kWrongFields = 202;

constexpr std::string_view kFieldsOfBlock[] = {
    kSlotId,     kSlotDescription,   kSlotManufacturer, kHardwareVersion, kFirmwareVersion,
    kTokenLabel, kTokenManufacturer, kTokenModel,       kSerialNumber,    kPublicKeyPem,
    kKeyId,      kKeyLabel,          kPrivateKeyHandle, kPublicKeyHandle,
};
constexpr std::size_t kPemPlace = 9;
static_assert(kFieldsOfBlock[kPemPlace] == kPublicKeyPem);

int ReadValues(std::string_view der, std::vector<std::string_view>& values) {
    DerReader fields;
    RETURN_IF_ERROR(DerReader(der).Enter(DerTag::kSequence, fields));
    while (!fields.AtEnd() && values.size() < std::size(kFieldsOfBlock)) {
        DerElement field;
        RETURN_IF_ERROR(fields.Read(field));
        values.push_back(field.content);
    }
    return fields.AtEnd() && values.size() == std::size(kFieldsOfBlock) ? 0 : kWrongFields;
}

int ReadPublicPart(std::string_view pem, CertificatePtr& certificate, KeyMaterial& key) {
    ByteString der;
    if (pem.starts_with("-----BEGIN CERTIFICATE-----")) {
        RETURN_IF_ERROR(DecodePemSection(pem, "CERTIFICATE", der));
        RETURN_IF_ERROR(X509Certificate::ParseFromDer(der, certificate));
        return key.CopyFrom(certificate->tbs.publicKey.key);
    }
    RETURN_IF_ERROR(DecodePemSection(pem, "PUBLIC KEY", der));
    RETURN_IF_ERROR(ReadPublicKeyInfo(der.View(), key));
    return CompleteReadKey(key);
}

}  // namespace

int WriteSecurityKeyText(const KeyMaterial& fields, ByteString& text) {
    const auto has = [&](std::string_view name) {
        return fields.AttributeNames().IndexOf(name) >= 0;
    };
    DerWriter writer;
    for (const std::string_view name : kFieldsOfBlock) {
        writer.Fail(has(name) && has(kModulePath) ? 0 : kWrongFields);
        writer.DerAppendString(fields.GetAttribute(name));
    }
    RETURN_IF_ERROR(writer.DerWrapContents(DerTag::kSequence));
    text.Clear();
    RETURN_IF_ERROR(
        text.AppendAll({fields.GetAttribute(kModulePath), "\r\n-----BEGIN SECURITY KEY-----\n"}));
    RETURN_IF_ERROR(text.AppendBase64(writer.View().data(), std::ssize(writer.View()), true));
    return text.Append("\n-----END SECURITY KEY-----");
}

int ReadSecurityKeyText(std::string_view text, CertificatePtr& certificate, KeyPtr& key) {
    ByteString lines, der;
    RETURN_IF_ERROR(lines.Assign(text));
    RETURN_IF_ERROR(lines.ReplaceAll("\r\n", "\n"));
    RETURN_IF_ERROR(lines.ReplaceAll("\r", "\n"));
    const int pathLength = lines.FindChar('\n');
    if (pathLength < 0) {
        return kWrongFields;
    }
    std::vector<std::string_view> values;
    RETURN_IF_ERROR(DecodePemSection(lines.View().substr(pathLength + 1), kSecurityKeyTag, der));
    RETURN_IF_ERROR(ReadValues(der.View(), values));

    auto read = std::make_shared<KeyMaterial>();
    RETURN_IF_ERROR(ReadPublicPart(values[kPemPlace], certificate, *read));
    RETURN_IF_ERROR(read->AddAttribute(kModulePath, lines.View().substr(0, pathLength)));
    for (std::size_t i = 0; i < values.size(); i++) {
        RETURN_IF_ERROR(read->AddAttribute(kFieldsOfBlock[i], values[i]));
    }
    key = std::move(read);
    return 0;
}

std::uint64_t NumberInField(const KeyMaterial& fields, std::string_view name) {
    std::uint64_t number = 0;
    return ParseDecimalU64(fields.GetAttribute(name), number) ? number : 0;
}

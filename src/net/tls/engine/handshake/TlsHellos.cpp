#include "net/tls/engine/handshake/TlsHellos.h"

#include <algorithm>

std::vector<TlsExtension> ReadExtensions(ByteReader& reader) {
    std::vector<TlsExtension> extensions;
    for (ByteReader list = reader.Open(2); list.HasMore();) {
        extensions.push_back({static_cast<ExtensionType>(list.U16()), list.Field(2)});
    }
    return extensions;
}

const TlsExtension* FindExtension(std::span<const TlsExtension> extensions, ExtensionType type) {
    for (const TlsExtension& extension : extensions) {
        if (extension.type == type) {
            return &extension;
        }
    }
    return nullptr;
}

bool ClientHello::Read(ByteReader& body) {
    version = body.U16();
    random = body.Bytes(kHelloRandomLength);
    sessionId = body.Field(1);
    const std::vector<std::uint16_t> ids = body.U16List(2);
    suites.assign(ids.begin(), ids.end());
    allowsNoCompression = body.Field(1).find('\0') != std::string_view::npos;
    if (body.HasMore()) {
        for (const TlsExtension& extension : ReadExtensions(body)) {
            if (!ReadExtension(extension)) {
                return false;
            }
        }
    }
    return body.Finish() && sessionId.size() <= kSessionIdLength;
}

bool ClientHello::ReadExtension(const TlsExtension& extension) {
    ByteReader data(extension.data);
    switch (extension.type) {
        case ExtensionType::SupportedGroups:
            groups = data.U16List(2);
            break;
        case ExtensionType::SignatureAlgorithms:
            signatureSchemes = data.U16List(2);
            break;
        case ExtensionType::SupportedVersions:
            supportedVersions = data.U16List(1);
            break;
        case ExtensionType::PskKeyExchangeModes:
            data.Field(1);
            break;
        case ExtensionType::KeyShare:
            for (ByteReader list = data.Open(2); list.HasMore();) {
                keyShares.push_back({list.U16(), list.Field(2)});
            }
            break;
        case ExtensionType::RenegotiationInfo:
            renegotiationInfo = data.Field(1);
            break;
        case ExtensionType::EcPointFormats:
            hasPointFormats = true;
            return true;
        default:
            return true;
    }
    return data.Finish();
}

bool ClientHello::ReadSsl2(ByteReader& body) {
    version = body.U16();
    const std::size_t suitesLength = body.U16();
    const std::size_t sessionIdLength = body.U16();
    const std::size_t challengeLength = body.U16();
    for (ByteReader list(body.Bytes(suitesLength)); list.Rest().size() >= 3;) {
        suites.push_back(list.Number(3));
    }
    body.Bytes(sessionIdLength);
    random = body.Bytes(challengeLength);
    return body.Finish();
}

bool ClientHello::Offers(std::uint32_t suite) const {
    return std::find(suites.begin(), suites.end(), suite) != suites.end();
}

bool ServerHello::Read(ByteReader& body) {
    version = body.U16();
    random = body.Bytes(kHelloRandomLength);
    sessionId = body.Field(1);
    suite = body.U16();
    compression = body.U8();
    if (body.HasMore()) {
        extensions = ReadExtensions(body);
    }
    if (const TlsExtension* extension =
            FindExtension(extensions, ExtensionType::SupportedVersions)) {
        ByteReader data(extension->data);
        selectedVersion = data.U16();
        if (!data.Finish()) {
            return false;
        }
    }
    return body.Finish() && sessionId.size() <= kSessionIdLength;
}

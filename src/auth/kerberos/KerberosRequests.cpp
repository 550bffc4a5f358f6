#include "auth/kerberos/KerberosRequests.h"

#include <memory>

#include "auth/TaggedFields.h"
#include "pki/asn1/DerWriter.h"
#include "platform/system.h"
#include "runtime/ByteOrder.h"
#include "runtime/time/DateTime.h"

namespace {

constexpr int kVersion = 5;
// Each is also the number of the message's APPLICATION tag.
constexpr int kAuthenticator = 2, kAsRequest = 10, kTgsRequest = 12, kApRequest = 14;
constexpr int kPaTgsRequest = 1, kPaTimestamp = 2;
constexpr int kUnknownName = 0, kUserName = 1, kServiceInstanceName = 2;
constexpr std::uint32_t kMutualRequired = 0x20000000;

// A SEQUENCE of tagged fields. As in DerWriter the first failure sticks, and it passes from a part
// to the whole.
class Fields {
public:
    Fields& Integer(int number, std::int32_t value) {
        Open(number).DerAppendInteger(value);
        return Close();
    }
    Fields& String(int number, std::string_view content, std::uint8_t tag = DerTag::kOctetString) {
        Open(number).DerAppendString(content, tag);
        return Close();
    }
    Fields& Flags(int number, std::uint32_t flags) {
        char bits[4];
        StoreBig(bits, flags);
        Open(number).DerAppendBitString({bits, sizeof bits});
        return Close();
    }
    Fields& Now(int number) {
        ByteString time;
        Check(FormatDateOffsetDays(0, "yyyyMMddHHmmssZ", time));
        return String(number, time.View(), DerTag::kGeneralizedTime);
    }
    Fields& Encoded(int number, std::string_view der) {
        Open(number).Append(der);
        return Close();
    }
    Fields& Nested(int number, Fields&& inner) { return Encoded(number, Take(inner)); }

    // The DER of a part, which is finished by this and must outlive the result.
    std::string_view Take(Fields& part, int application = 0) {
        part.writer_->DerWrapHeader(DerTag::kSequence);
        if (application != 0) {
            part.writer_->DerWrapContents(ApplicationTag(application));
        }
        Check(part.writer_->Status());
        return part.writer_->View();
    }
    void Check(int code) { writer_->Fail(code); }
    // For the items of a SEQUENCE OF, which have no tags.
    DerWriter& Items() { return *writer_; }

private:
    DerWriter& Open(int number) {
        writer_->DerOpenConstructed(DerTag::ContextConstructed(number));
        return *writer_;
    }
    Fields& Close() {
        writer_->DerCloseConstructed();
        return *this;
    }

    std::unique_ptr<DerWriter> writer_ = std::make_unique<DerWriter>();  // which cannot move
};

Fields KrbBuildPrincipalName(std::string_view text, int type) {
    Fields name, components;
    const std::size_t cut = text.find(text.find('/') != text.npos ? '/' : '@');
    components.Items().DerAppendString(text.substr(0, cut), kGeneralStringTag);
    if (cut != text.npos) {
        components.Items().DerAppendString(text.substr(cut + 1), kGeneralStringTag);
    }
    name.Integer(0, type).Nested(1, std::move(components));
    return name;
}

// The form of both a key and a checksum.
Fields TypedBytes(int type, std::string_view bytes) {
    Fields fields;
    fields.Integer(0, type).String(1, bytes);
    return fields;
}

Fields KrbBuildEncryptedData(const KerberosKey& key, KeyUsage usage, Fields& plain,
                             int application = 0) {
    Fields data;
    ByteString cipherText;
    data.Check(KrbEncrypt(key, usage, data.Take(plain, application), cipherText));
    data.Integer(0, key.type).String(2, cipherText.View());
    return data;
}

Fields BuildPaData(int type, Fields& value, int application = 0) {
    Fields list, entry;
    entry.Integer(1, type).String(2, entry.Take(value, application));
    list.Items().Append(list.Take(entry));
    return list;
}

Fields BuildRequestBody(const KdcRequest& request, int messageType, Fields&& server) {
    Fields body, types;
    for (const int type : request.encTypes) {
        types.Items().DerAppendInteger(type);
    }
    body.Flags(0, request.options);
    if (messageType == kAsRequest) {
        body.Nested(1, KrbBuildPrincipalName(request.client.name, kUserName));
    }
    body.String(2, request.client.realm, kGeneralStringTag)
        .Nested(3, std::move(server))
        .String(5, "19700101000000Z", DerTag::kGeneralizedTime)  // for as long as possible
        .Integer(7, request.nonce)
        .Nested(8, std::move(types));
    return body;
}

Fields BuildAuthenticator(const KerberosPrincipal& client, Fields&& checksum) {
    Fields authenticator;
    authenticator.Integer(0, kVersion)
        .String(1, client.realm, kGeneralStringTag)
        .Nested(2, KrbBuildPrincipalName(client.name, kUserName))
        .Nested(3, std::move(checksum))
        .Integer(4, 0)
        .Now(5);
    return authenticator;
}

Fields BuildApReq(const KerberosCredential& credential, std::uint32_t options, KeyUsage usage,
                  Fields& authenticator) {
    Fields request;
    request.Integer(0, kVersion)
        .Integer(1, kApRequest)
        .Flags(2, options)
        .Encoded(3, credential.ticket.View())
        .Nested(4, KrbBuildEncryptedData(credential.key, usage, authenticator, kAuthenticator));
    return request;
}

int Finish(Fields& message, int application, ByteString& out) {
    Fields whole;
    whole.Items().Append(whole.Take(message, application));
    return whole.Items().Finish(out);
}

}  // namespace

int KrbBuildAsRequest(const KdcRequest& request, const KerberosKey* clientKey, ByteString& out) {
    Fields message;
    message.Integer(1, kVersion).Integer(2, kAsRequest);
    if (clientKey != nullptr) {
        Fields timestamp;
        Fields encrypted = KrbBuildEncryptedData(*clientKey, KeyUsage::Timestamp, timestamp.Now(0));
        message.Nested(3, BuildPaData(kPaTimestamp, encrypted));
    }
    const std::string server = "krbtgt@" + std::string(request.client.realm);
    message.Nested(4, BuildRequestBody(request, kAsRequest,
                                       KrbBuildPrincipalName(server, kServiceInstanceName)));
    return Finish(message, kAsRequest, out);
}

int KrbBuildTgsRequest(const KdcRequest& request, std::string_view service,
                       const KerberosCredential& granting, ByteString& out) {
    Fields message;
    Fields body =
        BuildRequestBody(request, kTgsRequest, KrbBuildPrincipalName(service, kUnknownName));
    const std::string_view bodyDer = message.Take(body);
    int checksumType = 0;
    ByteString checksum;
    RETURN_IF_ERROR(
        KrbChecksum(granting.key, KeyUsage::TgsRequestChecksum, bodyDer, checksumType, checksum));
    Fields authenticator =
        BuildAuthenticator(request.client, TypedBytes(checksumType, checksum.View()));
    Fields proof = BuildApReq(granting, 0, KeyUsage::TgsAuthenticator, authenticator);
    message.Integer(1, kVersion)
        .Integer(2, kTgsRequest)
        .Nested(3, BuildPaData(kPaTgsRequest, proof, kApRequest))
        .Encoded(4, bodyDer);
    return Finish(message, kTgsRequest, out);
}

int KrbBuildGssToken(const KerberosPrincipal& client, const KerberosCredential& service,
                     ByteString& out) {
    // RFC 4121, section 4.1.1: the length of the bindings, no bindings, and the flag "mutual".
    constexpr int kGssChecksumType = 0x8003;
    constexpr char kGssChecksum[24] = {16, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                       0,  0, 0, 0, 0, 0, 0, 0, 0, 2};
    constexpr std::string_view kApRequestTokenId("\1\0", 2);

    KerberosKey subkey;
    subkey.type = service.key.type;
    RETURN_IF_ERROR(KrbRandomKey(subkey));
    Fields authenticator = BuildAuthenticator(
        client, TypedBytes(kGssChecksumType, {kGssChecksum, sizeof kGssChecksum}));
    authenticator.Nested(6, TypedBytes(subkey.type, subkey.bytes.View()))
        .Integer(7, KrbRandomNumber());
    Fields request =
        BuildApReq(service, kMutualRequired, KeyUsage::ServiceAuthenticator, authenticator);
    ByteString der;
    RETURN_IF_ERROR(Finish(request, kApRequest, der));

    DerWriter token;
    token.DerAppendOid(kKerberosOid);
    token.Append(kApRequestTokenId);
    token.Append(der.View());
    token.DerWrapContents(ApplicationTag(0));
    return token.Finish(out);
}

std::int32_t KrbRandomNumber() {
    std::int32_t number = 0;
    while (number >> 24 == 0) {
        platform::FillRandom(&number, sizeof number);
        number &= 0x3FFFFFFF;
    }
    return number;
}

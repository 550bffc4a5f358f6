// One end of our own TLS engine meets an honest one, with the fuzzer on the wire between them. The
// null cipher lets the input reach the protected messages.
//
// The first byte chooses the kind of handshake. Each further step deals with the honest end's next
// record: it passes, is dropped, is changed, or bytes of the input go before it.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <deque>

#include "net/tls/EngineEnd.h"

class TlsEngineFuzz {
public:
    TlsEngineFuzz(TlsRole victim, std::uint8_t choice)
        : kind_(kKinds[choice % std::size(kKinds)]),
          pair_(kind_.mask, kind_.identity, (choice & 0x10) != 0 ? "ed25519" : ""),
          victim_(pair_.End(victim)),
          honest_(pair_.End(OtherSide(victim))) {
        pair_.UseNullCipher();
        pair_.client.settings.enabledCipherSuites = kind_.suites;
        if ((choice & 0x20) != 0) {
            pair_.client.settings.tls13KeyShares = "";
        }
        victim_.settings.logPackets = (choice & 0x40) != 0;
        for (EngineEnd* end : {&victim_, &honest_}) {
            end->settings.tls13Groups = "ecdhe_x25519,ecdhe_secp256r1,ffdhe_2048";
            end->onCertificate = [](const PeerCertificate&, bool& accept) { accept = true; };
            end->Start();
        }
    }

    void Run(ByteReader& input) {
        while (input.HasMore() && victim_.failureCode == 0) {
            Step(input);
            victim_.log.clear();
        }
        if ((victim_.handshakes == 0 && !victim_.data.empty()) ||
            (victim_.handshakes > 0 && victim_.engine->Session()->peerChain.empty() &&
             (&victim_ == &pair_.client || victim_.settings.authenticateClients))) {
            std::abort();
        }
        victim_.engine->OnRemoteClose(0);
    }

private:
    struct Kind {
        std::uint32_t mask;
        const char *identity, *suites;
    };
    static constexpr Kind kKinds[] = {
        {kAllVersions, "ed25519", ""},
        {0x3000, "p256", ""},
        {0xC00, "p256", ""},
        {0xC00, "rsa", "TLS_RSA_WITH_AES_128_CBC_SHA"},
        {0xC00, "rsa", "TLS_DHE_RSA_WITH_AES_128_GCM_SHA256"},
        {0xC00, "p256", "TLS_ECDH_ECDSA_WITH_AES_128_CBC_SHA"},
        {0xC0, "p256", ""},
        {0x30, "rsa", ""},
    };

    std::string NextRecord() {
        honest_.Receive(victim_.TakeOutput());
        for (std::string& record : SplitRecords(honest_.TakeOutput())) {
            waiting_.push_back(std::move(record));
        }
        std::string record;
        if (!waiting_.empty()) {
            record = std::move(waiting_.front());
            waiting_.pop_front();
        }
        return record;
    }

    // Replaces some bytes of a message by others, and mends the two lengths in front.
    static void Splice(std::string& record, ByteReader& input) {
        constexpr std::size_t kBodyStart = kRecordHeaderLength + kMessageHeaderLength;
        const std::size_t place = input.U16(), count = input.U8();
        const std::string_view fresh = input.Field(1);
        if (record.size() <= kBodyStart) {
            return;
        }
        const std::size_t typeLength = record[0] == '\x17' ? 1 : 0;
        std::string body = record.substr(kBodyStart, record.size() - kBodyStart - typeLength);
        body.replace(place % (body.size() + 1), count, fresh);
        TlsWriter content;
        content.U8(record[kRecordHeaderLength]).Field(3, body);
        content.Bytes(record.substr(record.size() - typeLength));
        record = MakeRecord(static_cast<ContentType>(record[0]), content.View());
    }

    void Step(ByteReader& input) {
        std::string bytes;
        switch (input.U8() % 6) {
            case 0:
                bytes = NextRecord();
                break;
            case 1:
                NextRecord();
                break;
            case 2:
                bytes = NextRecord();
                Splice(bytes, input);
                break;
            case 3:
                bytes = input.Field(1);
                break;
            case 4: {
                const auto type = static_cast<ContentType>(20 + input.U8() % 4);
                bytes = MakeRecord(type, input.Field(1));
                break;
            }
            default:  // a client renegotiates when it is asked to
                pair_.client.Receive(MakeRecord(ContentType::Handshake, std::string(4, '\0')));
        }
        victim_.Receive(bytes);
    }

    const Kind& kind_;
    EnginePair pair_;
    EngineEnd &victim_, &honest_;
    std::deque<std::string> waiting_;
};

inline int FuzzTlsEngine(TlsRole victim, const std::uint8_t* data, std::size_t size) {
    ByteReader input({reinterpret_cast<const char*>(data), size});
    TlsEngineFuzz(victim, input.U8()).Run(input);
    return 0;
}

// The files that tests/data/pki/make-keyfiles has made with other programs.
#pragma once

#include <algorithm>
#include <string>

#include <gtest/gtest.h>

#include "Texts.h"
#include "pki/keyfiles/Pem.h"
#include "pki/keyfiles/StoreContents.h"
#include "pki/keyfiles/pkcs/Pkcs8.h"
#include "runtime/io/FileHelpers.h"
#include "runtime/text/TextHelpers.h"

inline std::string FixturePath(std::string_view name) {
    return TEST_DATA "/pki/keyfiles/" + std::string(name);
}

inline std::string Fixture(std::string_view name) {
    ByteString content;
    EXPECT_EQ(ReadWholeFile(FixturePath(name), content), 0) << name;
    return std::string(content.View());
}

inline std::string ReplacedAll(std::string_view text, std::string_view find, std::string_view by) {
    ByteString result(text);
    EXPECT_TRUE(result.Contains(find)) << find;
    EXPECT_EQ(result.ReplaceAll(find, by), 0);
    return std::string(result.View());
}

inline std::string Armoured(std::string_view bytes, std::string_view tag) {
    ByteString text;
    EXPECT_EQ(WritePem(bytes, tag, text), 0);
    return text.Data();
}

inline std::string BodyOf(std::string_view pem) {
    ByteString body;
    EXPECT_EQ(DecodePemSection(pem, "", body), 0);
    return std::string(body.View());
}

struct Opened {
    explicit Opened(std::string_view text, std::string_view password = {}, bool mayNameFile = false)
        : code(contents.Load({text, password, mayNameFile}, message, &trace)) {}

    // The first private key, else the first public one; a key without a kind after a failure.
    KeyPtr Key() const {
        for (const StoreEntry& entry : contents.Entries()) {
            for (int i = 0; i < std::max(entry.CertificateCount(), 1); i++) {
                if (entry.KeyAt(i)->HasPrivateKey()) {
                    return entry.KeyAt(i);
                }
            }
        }
        return contents.Entries().empty() ? std::make_shared<KeyMaterial>()
                                          : contents.Entries()[0].KeyAt(0);
    }

    StoreContents contents;
    ByteString message, trace;
    int code;
};

// The key of NAME.pem.
inline KeyPtr FixtureKey(const std::string& name) {
    return Opened(Fixture(name + ".pem")).Key();
}

// The text that OpenSSL writes for this key, if all of it was read and is written rightly.
inline std::string PemOf(const KeyMaterial& key, bool publicOnly = false) {
    SecretString text;
    EXPECT_EQ(WriteKeyInfo(key, true, text, publicOnly), 0);
    return WithoutCr(text.View());
}

/*
 * Feeds DecodeEcParameters with curve parameters that the openssl program writes during the test,
 * so that program must be installed.
 */
#include <gtest/gtest.h>

#include "peers/Process.h"
#include "pki/asn1/EcParameters.h"

TEST(EcParametersTest, KnowsThreeCurvesByNameAndByNumbers) {
    // A named curve is only an identifier, and an unknown one gives -1. Explicit parameters spell
    // out the numbers; there an unknown curve, or a generator point in compressed form, gives 446.
    const struct {
        const char *name, *encoding, *pointForm;
        int code;
        CurveId curve;
    } kCases[] = {
        {"secp521r1", "named_curve", "uncompressed", 0, CurveId::P521},
        {"secp256k1", "named_curve", "uncompressed", -1, CurveId::Unknown},
        {"prime256v1", "explicit", "uncompressed", 0, CurveId::P256},
        {"secp384r1", "explicit", "uncompressed", 0, CurveId::P384},
        {"secp521r1", "explicit", "uncompressed", 0, CurveId::P521},
        {"secp384r1", "explicit", "compressed", 446, CurveId::Unknown},
        {"secp256k1", "explicit", "uncompressed", 446, CurveId::Unknown},
    };
    for (const auto& c : kCases) {
        SCOPED_TRACE(&c - kCases);
        const peers::Result made =
            peers::Run({{"openssl", "ecparam", "-name", c.name, "-param_enc", c.encoding,
                         "-conv_form", c.pointForm, "-outform", "DER"}});
        ASSERT_EQ(made.exitCode, 0) << made.errors;
        EcKeyParts parts;
        // Set beforehand, since the rows that fail expect to find Unknown here.
        parts.curveId = CurveId::Unknown;
        EXPECT_EQ(DecodeEcParameters(made.output, parts), c.code);
        EXPECT_EQ(parts.curveId, c.curve);
    }
}

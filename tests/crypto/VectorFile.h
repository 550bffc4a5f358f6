// Reads the response files (.rsp) in which NIST and others publish test vectors, and runs tests
// with every set of kernels that the processor has.
#pragma once

#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

#include "crypto/symmetric/cpu.h"
#include "runtime/ByteString.h"

// One record of "NAME = value" lines, up to an empty line. Letter case of names does not count.
class VectorCase {
public:
    // Whether the record has the line; lines without a value ("FAIL") count as well.
    bool Has(const std::string& name) const;
    // The text behind the "="; empty when the line is missing.
    std::string Text(const std::string& name) const;
    int Number(const std::string& name) const;
    // The hex digits as bytes, or the text between double quotes.
    std::string Bytes(const std::string& name) const;

    // Where the record starts, for SCOPED_TRACE.
    std::string place;
    // The last line of the form "[ENCRYPT]". The values of "[KEYLEN = 128]" are lines of every
    // record that follows, until another such line changes them.
    std::string section;

private:
    friend std::vector<VectorCase> ReadVectorFile(const std::string& path);

    std::map<std::string, std::string> lines_;
};

// All records of a file; a relative path starts at tests/data/. An unreadable file fails the test.
std::vector<VectorCase> ReadVectorFile(const std::string& path);

// Lower-case hex digits, for comparing with a message that can be read.
std::string ToHex(std::string_view bytes);
inline std::string ToHex(const ByteString& bytes) {
    return ToHex(bytes.View());
}

// A fixture whose tests run once with all instructions of the processor, once without AVX-512, and
// once with the portable kernels. Use TEST_P, and ON_ALL_KERNELS(MyTest) once behind the class.
class KernelsTest : public testing::TestWithParam<CpuLimit> {
protected:
    void SetUp() override { LimitCpu(GetParam()); }
    void TearDown() override { LimitCpu(CpuLimit::None); }
};

std::string NameOfKernels(const testing::TestParamInfo<CpuLimit>& info);

#define ON_ALL_KERNELS(fixture)                                                                    \
    INSTANTIATE_TEST_SUITE_P(                                                                      \
        Kernels, fixture, testing::Values(CpuLimit::None, CpuLimit::NoAvx512, CpuLimit::Portable), \
        NameOfKernels)

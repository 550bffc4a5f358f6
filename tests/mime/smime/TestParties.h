// The keys of tests/data/smime, and what else the tests, fuzz targets and benchmarks share.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <map>
#include <string>

#include "pki/stores/CertStore.h"
#include "runtime/io/InputStream.h"

inline const std::string kSmimeData = TEST_DATA "/smime/";

inline const CertStore& Party(const std::string& name) {
    static std::map<std::string, CertStore> parties;
    CertStore& store = parties[name];
    if (!store.HasSelection() &&
        store.Load(kSmimeData + name + ".pem", "", "*", StoreType::PemFile) != 0) {
        std::abort();
    }
    return store;
}

// Gives borrowed bytes, at most `step` in a call.
class SteppedStream : public InputStream {
public:
    explicit SteppedStream(std::string_view bytes, std::int64_t step = INT32_MAX)
        : rest_(bytes), step_(step) {}

    int Read(void* buffer, std::int64_t& count) override {
        const std::size_t got = rest_.copy(static_cast<char*>(buffer), std::min(count, step_));
        rest_.remove_prefix(got);
        count = got == 0 ? -1 : static_cast<std::int64_t>(got);
        return 0;
    }

private:
    std::string_view rest_;
    std::int64_t step_;
};

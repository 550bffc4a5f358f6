/*
 * Hands the input to the shared engine fuzzer, with the client as victim.
 */
#include "fuzz/TlsEngineFuzz.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    return FuzzTlsEngine(TlsRole::Client, data, size);
}

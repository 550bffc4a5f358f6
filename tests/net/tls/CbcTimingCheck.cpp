// Run under valgrind: a record and all that is decrypted from it count as undefined memory, so it
// reports every branch and every index that depends on them before the verdict.
#include <valgrind/memcheck.h>

#include <string>
#include <vector>

#include "net/tls/engine/TlsCipherState.h"

int main() {
    const std::string secret(48, 's');
    // Only AES: DES looks its state up in tables, under the same check.
    for (const std::uint16_t id : {0x002F, 0x003C, 0xC028}) {
        const TlsCipherSuite& suite = *FindCipherSuiteById(id);
        const std::string_view bytes = secret;
        const RecordKeys keys{bytes.substr(0, suite.keyLength),
                              bytes.substr(0, suite.RecordIvLength()),
                              bytes.substr(0, DigestLength(suite.macHash))};
        for (TlsVersion version = suite.minimumVersion; version <= kTls12; version++) {
            for (const std::size_t length : {1, 100, 1000}) {
                const auto writer = MakeCipherState(suite, version, keys, RecordDirection::Write);
                std::vector<std::uint8_t> fragment(writer->FragmentLength(length));
                if (writer->Seal(ContentType::Alert, std::string(length, 'x'), fragment.data()) !=
                    0) {
                    return 1;
                }
                VALGRIND_MAKE_MEM_UNDEFINED(fragment.data(), fragment.size());
                OpenedRecord opened = MakeCipherState(suite, version, keys, RecordDirection::Read)
                                          ->Open(ContentType::Alert, version, fragment);
                VALGRIND_MAKE_MEM_DEFINED(&opened, sizeof opened);
                if (opened.isAuthentic == 0 || opened.length != length) {
                    return 1;
                }
            }
        }
    }
    return 0;
}

// Prints the speed of reading and checking certificates, that of libcrypto and the ratio.
// Arguments choose rows by a part of their name.
#include <algorithm>
#include <cstdio>

#include <malloc.h>
#include <openssl/pkcs12.h>
#include <openssl/x509v3.h>

#include "bench/CryptoBench.h"
#include "bench/Measuring.h"
#include "pki/keyfiles/StoreContents.h"
#include "pki/stores/CertificateSpec.h"
#include "pki/x509/Fixtures.h"
#include "pki/x509/PeerCertificate.h"

namespace {

std::shared_ptr<X509> Decode(const std::string& der) {
    // d2i_X509 moves the pointer that it is given past what it has read, so it gets a local one.
    const auto* bytes = reinterpret_cast<const unsigned char*>(der.data());
    X509* certificate = d2i_X509(nullptr, &bytes, std::ssize(der));
    Require(certificate != nullptr);
    return {certificate, X509_free};
}

CryptoBenchRow ParseRow(const char* name, const std::string& der) {
    // The row runs after this function has returned, so each side keeps its own copy of the bytes.
    return {name, 0, [der] { Parsed(der); }, [der] { Decode(der); }};
}

// Real certificates, with long names and many extensions.
CryptoBenchRow ParseBundleRow() {
    std::ifstream file(X509_get_default_cert_file());
    const std::string text(std::istreambuf_iterator<char>(file), {});
    std::deque<PemBlock> blocks;
    ByteString error;
    Require(ParsePemBlocks(text, blocks, error) == 0);
    // Copies the bodies out of the blocks, which go away with this function, while the row needs
    // them later.
    std::vector<std::string> all;
    for (const PemBlock& block : blocks) {
        all.emplace_back(block.body.View());
    }
    // One run goes through all the certificates of the file, so the figure stands for the bundle
    // and not for one certificate.
    return {"parse the bundle", 0, [all] { std::for_each(all.begin(), all.end(), Parsed); },
            [all] { std::for_each(all.begin(), all.end(), Decode); }};
}

// libcrypto has the root decoded already; we are given its PEM text every time, as by TLS.
CryptoBenchRow CheckPeerRow() {
    const std::string leaf = CertificateDer("direct"), root = CertificateDer("root");
    const std::shared_ptr<X509_STORE> store(X509_STORE_new(), X509_STORE_free);
    // The store takes a reference of its own, so the certificate decoded here may be released at
    // the end of the line.
    Require(X509_STORE_add_cert(store.get(), Decode(root).get()) == 1);
    const auto ours = [leaf, trusted = PemOf(root)] {
        // Only a view of the captured leaf. It is made anew in each run and needs to last no
        // longer than the check.
        const std::string_view sent[] = {leaf};
        Require(CheckPeerCertificate({sent, true, "www.bank.example", 0, trusted}).status.code ==
                0);
    };
    // Decodes the leaf inside the timing, as our side is also given its bytes. No other
    // certificates are passed along, so the check succeeds only if the root in the store issued
    // the leaf.
    const auto theirs = [leaf, store] {
        const std::shared_ptr<X509> certificate = Decode(leaf);
        X509_STORE_CTX* context = X509_STORE_CTX_new();
        Require(X509_STORE_CTX_init(context, store.get(), certificate.get(), nullptr) == 1 &&
                X509_verify_cert(context) == 1);
        X509_STORE_CTX_free(context);
    };
    return {"check peer", 0, ours, theirs};
}

std::vector<CryptoBenchRow> CertificateRows() {
    return {ParseRow("parse RSA certificate", CertificateDer("direct")),
            ParseRow("parse EC certificate", CertificateDer("leaf")), ParseBundleRow(),
            CheckPeerRow()};
}

// As OpenSSL writes it by default: PBES2 with AES-256, and 2048 iterations three times.
CryptoBenchRow OpenPfxRow() {
    // Read once, ahead of the runs, so that the disk has no part in the figure.
    std::ifstream file(TEST_DATA "/pki/keyfiles/rsa-openssl.pfx", std::ios::binary);
    const std::string pfx(std::istreambuf_iterator<char>(file), {});
    const auto ours = [pfx] {
        StoreContents contents;
        ByteString message;
        // Asks for the private key too, so a run counts only if the key came out of the container
        // along with the rest.
        Require(contents.Load({pfx, "secret"}, message, nullptr) == 0 &&
                contents.Entries()[0].KeyAt(0)->HasPrivateKey());
    };
    const auto theirs = [pfx] {
        const auto* bytes = reinterpret_cast<const unsigned char*>(pfx.data());
        PKCS12* container = d2i_PKCS12(nullptr, &bytes, std::ssize(pfx));
        EVP_PKEY* key = nullptr;
        X509* certificate = nullptr;
        // The key and the certificate belong to the caller afterwards, and are freed in each run
        // along with the container.
        Require(PKCS12_parse(container, "secret", &key, &certificate, nullptr) == 1);
        X509_free(certificate);
        EVP_PKEY_free(key);
        PKCS12_free(container);
    };
    return {"open PFX", 0, ours, theirs};
}

// By the subject of its last certificate. Also prints what the selection keeps in memory.
CryptoBenchRow SelectInBundleRow() {
    const std::string path = X509_get_default_cert_file();
    // Adds the bytes in blocks that malloc has mapped on their own, which uordblks leaves out. A
    // large buffer, such as the text of the bundle, may well be one of them.
    const std::size_t before = mallinfo2().uordblks + mallinfo2().hblkhd;
    CertStore store;
    Require(store.Load(path, "", "*", StoreType::PemFile) == 0);
    // Taken right after Load and before other strings are made, so the difference is what the
    // store holds on to.
    const std::size_t kept = mallinfo2().uordblks + mallinfo2().hblkhd - before;
    std::printf("a selection in the bundle keeps %.1f times the size of its file\n",
                static_cast<double>(kept) / store.Selection().Contents()->Content().Length());

    // For a search from the front, the last certificate is the longest way.
    const std::string subject = store.Selection().ListCertificates().back()->tbs.subject.Data();
    const auto ours = [=] {
        CertStore fresh;
        // Compares the subject as well, so that finding some other certificate does not pass as
        // success.
        Require(fresh.Load(path, "", subject, StoreType::PemFile) == 0 &&
                fresh.GetSubject() == subject);
    };
    // Loads every certificate of the file as a trust anchor and selects none, so the two sides do
    // related work, not the same.
    const auto theirs = [path] {
        const std::shared_ptr<X509_STORE> anchors(X509_STORE_new(), X509_STORE_free);
        Require(X509_STORE_load_file(anchors.get(), path.c_str()) == 1);
    };
    return {"select in the bundle", 0, ours, theirs};
}

// Here the other column is our own Load.
CryptoBenchRow CopyPfxRow() {
    // Shared by both sides of the row: load fills it again in each of its runs, and the copies
    // read from it. The shared pointer keeps it alive after this function has returned.
    const auto source = std::make_shared<CertificateSpec>();
    const auto load = [source] {
        Require(source->Load(TEST_DATA "/pki/keyfiles/rsa-openssl.pfx", StoreType::PfxFile,
                             "secret", "*") == 0);
    };
    // The copying side may run before the other, and needs a loaded source.
    load();
    return {"copy PFX, against Load", 0,
            [source] { Require(CertificateSpec().CopyFrom(*source) == 0); }, load};
}

}  // namespace

int main(int argc, char** argv) {
    // The rows are built in full before any is run, so their setup, and the line that
    // SelectInBundleRow prints, come first.
    RunBenchRows({CertificateRows(), {OpenPfxRow(), SelectInBundleRow(), CopyPfxRow()}}, argc,
                 argv);
}

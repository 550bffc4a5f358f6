/*
 * Ties algorithms to their sizes and to functions that work on an engine stored as raw bytes.
 * Blocks turns a block cipher class into a BlockEngine, the lambdas after it make the
 * StreamEngines, and kCiphers joins them with ids, names and size rules. setKey or start builds
 * the engine in a CipherState, and the other functions then reach it through In. Nothing in the
 * bytes tells which type lies there, so a state must go to functions of the row that started it;
 * Cipher keeps schedule_ for that.
 */
#include "crypto/symmetric/cipher/CipherEngines.h"

#include <iterator>
#include <new>
#include <type_traits>

#include "crypto/symmetric/ByteHelpers.h"
#include "crypto/symmetric/aes/Aes.h"
#include "crypto/symmetric/aes/Gcm.h"
#include "crypto/symmetric/aes/Rijndael.h"
#include "crypto/symmetric/block/Blowfish.h"
#include "crypto/symmetric/block/Cast128.h"
#include "crypto/symmetric/block/Des.h"
#include "crypto/symmetric/block/Idea.h"
#include "crypto/symmetric/block/Rc2.h"
#include "crypto/symmetric/block/Tea.h"
#include "crypto/symmetric/block/Twofish.h"
#include "crypto/symmetric/cipher/CipherErrors.h"
#include "crypto/symmetric/stream/ChaCha20Poly1305.h"
#include "crypto/symmetric/stream/Rc4.h"
#include "crypto/symmetric/stream/Salsa20.h"
#include "runtime/Errors.h"

namespace {

// Cipher copies and wipes engines as bytes.
template <class Engine>
constexpr bool kFits = sizeof(Engine) <= sizeof(CipherState) &&
                       alignof(Engine) <= 16 && std::is_trivially_copyable_v<Engine>;

// Starts the life of an Engine in the bytes, over whatever lay there. Plain fields get no value
// from this: a new Twofish has unset tables until SetKey. No destructor call is owed, as a
// trivially copyable type has a trivial one.
template <class Engine>
Engine& Create(CipherState& state) {
    // Stops the build if an engine outgrows the state. Twofish takes 40 * 4 + 4 * 256 * 4 = 4256
    // of the 4352 bytes.
    static_assert(kFits<Engine>);
    return *new (state.bytes) Engine;
}

// The bytes are an array of another type, so launder is needed to get a valid pointer to the
// object made there. Engine must be the type last created in this state.
template <class Engine>
Engine& In(CipherState& state) {
    return *std::launder(reinterpret_cast<Engine*>(state.bytes));
}

template <class Engine>
const Engine& In(const CipherState& state) {
    return *std::launder(reinterpret_cast<const Engine*>(state.bytes));
}

const std::uint8_t* BytesOf(std::string_view view) {
    return reinterpret_cast<const std::uint8_t*>(view.data());
}

int LengthOf(std::string_view view) {
    return static_cast<int>(view.size());
}

// Makes the functions of a row from a class that encrypts and decrypts single blocks, or many at
// once where it has a faster way.
template <class Engine>
struct Blocks {
    // The call is checked for compiling and not run, so the null key does not matter. Twofish,
    // whose SetKey takes two arguments, gives false.
    static constexpr bool kHasInverseSchedule = requires(Engine engine) {
        engine.SetKey(nullptr, 0, KeySchedule::Inverse);
    };

    static std::size_t LengthOf(const Engine& engine) {
        if constexpr (requires { Engine::kBlockLength; }) {
            return Engine::kBlockLength;
        } else {
            return static_cast<std::size_t>(engine.BlockLength());
        }
    }

    static void SetKey(CipherState& state, const BlockKey& key) {
        Engine& engine = Create<Engine>(state);
        // Comes before the key, since a schedule can depend on the block length, as the number of
        // rounds in Rijndael does.
        if constexpr (requires { engine.SetBlockLength(0); }) {
            engine.SetBlockLength(key.blockLength);
        }
        if constexpr (kHasInverseSchedule) {
            engine.SetKey(key.bytes, key.length, key.direction);
        } else {
            engine.SetKey(key.bytes, key.length);
        }
    }

    static void Encrypt(const CipherState& state, const std::uint8_t* in, std::uint8_t* out,
                        std::size_t count) {
        const Engine& engine = In<Engine>(state);
        if constexpr (requires { engine.EncryptBlocks(in, out, count); }) {
            engine.EncryptBlocks(in, out, count);
        } else {
            const std::size_t length = LengthOf(engine);
            // Three blocks of Twofish are handled at offsets 0, 16 and 32; a count of 0 does
            // nothing.
            for (; count > 0; count--, in += length, out += length) {
                engine.EncryptBlock(in, out);
            }
        }
    }

    static void Decrypt(const CipherState& state, const std::uint8_t* in, std::uint8_t* out,
                        std::size_t count) {
        const Engine& engine = In<Engine>(state);
        if constexpr (requires { engine.DecryptBlocks(in, out, count); }) {
            engine.DecryptBlocks(in, out, count);
        } else {
            const std::size_t length = LengthOf(engine);
            for (; count > 0; count--, in += length, out += length) {
                engine.DecryptBlock(in, out);
            }
        }
    }

    static void CryptCounters(const CipherState& state, std::uint8_t* counter,
                              const std::uint8_t* in, std::uint8_t* out, std::size_t count) {
        const Engine& engine = In<Engine>(state);
        if constexpr (requires { engine.CryptCounters(counter, in, out, count); }) {
            engine.CryptCounters(counter, in, out, count);
        } else {
            const std::size_t length = LengthOf(engine);
            for (; count > 0; count--, in += length, out += length) {
                // out first holds the keystream and then gets the input XORed in. If in and out
                // were the same, the input would be lost before the XOR.
                engine.EncryptBlock(counter, out);
                XorBytes(out, in, length);
                // Leaves the caller's counter at the next unused block, so a later call can go on
                // from there.
                IncrementCounter(counter, length);
            }
        }
    }

    static void EncryptChain(const CipherState& state, const std::uint8_t* previous,
                             const std::uint8_t* in, std::uint8_t* out, std::size_t count) {
        const Engine& engine = In<Engine>(state);
        if constexpr (requires { engine.EncryptChain(previous, in, out, count); }) {
            engine.EncryptChain(previous, in, out, count);
        } else {
            const std::size_t length = LengthOf(engine);
            for (; count > 0; count--, in += length, out += length) {
                // With blocks of 16 bytes, the first is XORed with the caller's previous, the
                // second with the result at offset 0, the third with that at 16.
                XorBytes(out, in, previous, length);
                engine.EncryptBlock(out, out);
                // The caller's own pointer does not move, so to continue the chain it must pass
                // the last output block next time.
                previous = out;
            }
        }
    }
};

// The order follows the fields of BlockEngine. Encrypt and Decrypt have the same type, so swapping
// them would still compile.
template <class Engine>
constexpr BlockEngine kBlocks = {Blocks<Engine>::kHasInverseSchedule,
                                 Blocks<Engine>::SetKey,
                                 Blocks<Engine>::Encrypt,
                                 Blocks<Engine>::Decrypt,
                                 Blocks<Engine>::CryptCounters,
                                 Blocks<Engine>::EncryptChain};

// Ciphers that only XOR a keystream.
template <class Engine>
int Crypt(CipherState& state, const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
    In<Engine>(state).Crypt(in, out, length);
    return 0;
}

// XORing the same keystream twice gives the input back, so Crypt serves both directions. The null
// finish tells Cipher that there is no tag, which also opens CryptBlock to these ciphers.
template <class Engine>
constexpr StreamEngine KeystreamEngine(int (*start)(CipherState&, const MessageStart&)) {
    return {start, Crypt<Engine>, Crypt<Engine>, nullptr};
}

constexpr StreamEngine kRc4 =
    KeystreamEngine<Rc4>([](CipherState& state, const MessageStart& message) {
        // The key setup of RC4 takes indexes modulo the key length, so an empty key would divide
        // by zero. One arrives here when no key was set, as StartStream checks no size.
        if (message.key.empty()) {
            return kCipherKeySize;
        }
        Create<Rc4>(state).SetKey(BytesOf(message.key), LengthOf(message.key));
        return 0;
    });

constexpr StreamEngine kChaCha20 =
    KeystreamEngine<ChaCha20>([](CipherState& state, const MessageStart& message) {
        // isKeyInPlace is not used: key and IV go into a new engine for each message.
        return Create<ChaCha20>(state).SetKey(BytesOf(message.key), LengthOf(message.key),
                                              BytesOf(message.iv), LengthOf(message.iv));
    });

constexpr StreamEngine kXSalsa20 =
    KeystreamEngine<Salsa20>([](CipherState& state, const MessageStart& message) {
        return Create<Salsa20>(state).Init(BytesOf(message.key), LengthOf(message.key),
                                           BytesOf(message.iv), LengthOf(message.iv));
    });

constexpr StreamEngine kChaCha20Poly1305 = {
    [](CipherState& state, const MessageStart& message) {
        using TagForm = ChaCha20Poly1305::TagForm;
        auto& engine = Create<ChaCha20Poly1305>(state);
        RETURN_IF_ERROR(engine.Init(BytesOf(message.key), LengthOf(message.key),
                                    BytesOf(message.iv), LengthOf(message.iv),
                                    message.sshTagForm ? TagForm::Ssh : TagForm::Rfc8439));
        // In RFC 8439 the tag takes the additional data ahead of the ciphertext, so this must
        // precede the first Encrypt or Decrypt.
        engine.AddData(BytesOf(message.additionalData), message.additionalData.size());
        return 0;
    },
    [](CipherState& state, const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
        In<ChaCha20Poly1305>(state).Encrypt(in, out, length);
        return 0;
    },
    [](CipherState& state, const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
        In<ChaCha20Poly1305>(state).Decrypt(in, out, length);
        return 0;
    },
    [](CipherState& state, std::uint8_t* tag) { In<ChaCha20Poly1305>(state).Finish(tag); }};

constexpr StreamEngine kGcm = {
    [](CipherState& state, const MessageStart& message) {
        // With the key in place the engine is kept with its tables, and Start alone readies it for
        // the new message.
        if (!message.isKeyInPlace) {
            // StartStream does not compare the key with the row, and one of 8 bytes may remain
            // from DES.
            if (message.key.size() != 16 && message.key.size() != 24 && message.key.size() != 32) {
                return kCipherKeySize;
            }
            Create<Gcm>(state).SetKey(BytesOf(message.key), LengthOf(message.key));
        }
        return In<Gcm>(state).Start(message.iv, message.additionalData);
    },
    [](CipherState& state, const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
        const int code = In<Gcm>(state).Encrypt(in, out, length);
        // Encrypt can return the code for too much decrypted data, which is exchanged here for the
        // one that names encryption.
        return code == kGcmDecryptedTooMuch ? kGcmEncryptedTooMuch : code;
    },
    [](CipherState& state, const std::uint8_t* in, std::uint8_t* out, std::size_t length) {
        return In<Gcm>(state).Decrypt(in, out, length);
    },
    // Never out of order: the cipher has just passed the last piece.
    [](CipherState& state, std::uint8_t* tag) { (void)In<Gcm>(state).Finish(tag); }};

constexpr SizeRule kAny = {0, INT64_MAX, 1};
constexpr SizeRule kNothing = {0, 0, 1};

constexpr SizeRule Only(int bits) {
    return {bits, bits, 1};
}

// Steps count from 0, not from the smallest size: {128, 256, 64} accepts 128, 192 and 256. Sizes
// are in bits, so {8, 2048, 8} for RC4 means 1 to 256 bytes. A row with a single name leaves the
// second empty.
constexpr CipherRow kCiphers[] = {
    // in the order of CipherId
    // id, names, key bits, accepted keys, block bits, accepted IVs and blocks, engine
    {CipherId::Aes, {"aes"}, 256, {128, 256, 64}, 128, Only(128), &kBlocks<Aes>, nullptr},
    {CipherId::Des, {"des"}, 64, Only(64), 64, Only(64), &kBlocks<Des>, nullptr},
    {CipherId::TripleDes,
     {"3des", "tripledes"},
     128,
     {128, 192, 64},
     64,
     Only(64),
     &kBlocks<TripleDes>,
     nullptr},
    {CipherId::Cast128,
     {"cast5", "cast128"},
     128,
     {40, 128, 8},
     64,
     Only(64),
     &kBlocks<Cast128>,
     nullptr},
    {CipherId::Blowfish, {"blowfish"}, 128, {1, 448, 1}, 64, Only(64), &kBlocks<Blowfish>, nullptr},
    {CipherId::Twofish,
     {"twofish"},
     256,
     {128, 256, 8},
     128,
     Only(128),
     &kBlocks<Twofish>,
     nullptr},
    {CipherId::Idea, {"idea"}, 128, Only(128), 64, Only(64), &kBlocks<Idea>, nullptr},
    {CipherId::Rc4, {"rc4", "arcfour"}, 128, {8, 2048, 8}, 64, kAny, nullptr, &kRc4},
    {CipherId::Rc2, {"rc2"}, 64, {8, 128, 8}, 64, Only(64), &kBlocks<Rc2>, nullptr},
    {CipherId::Tea, {"tea"}, 128, Only(128), 64, Only(64), &kBlocks<Tea>, nullptr},
    {CipherId::Xtea, {"xtea", "blocktea"}, 128, Only(128), 64, Only(64), &kBlocks<Xtea>, nullptr},
    {CipherId::Xxtea,
     {"xxtea", "correctedblocktea"},
     128,
     Only(128),
     64,
     {64, INT32_MAX, 32},
     &kBlocks<Xxtea>,
     nullptr},
    {CipherId::AesGcm, {"aes-gcm"}, 256, {128, 256, 64}, 128, kNothing, nullptr, &kGcm},
    {CipherId::Rijndael,
     {"rijndael"},
     256,
     {128, 256, 64},
     128,
     {128, 256, 64},
     &kBlocks<Rijndael>,
     nullptr},
    {CipherId::ChaCha20, {"chacha20"}, 256, Only(256), 512, kAny, nullptr, &kChaCha20},
    {CipherId::ChaCha20Poly1305,
     {"chacha20-poly1305"},
     256,
     Only(256),
     128,
     kNothing,
     nullptr,
     &kChaCha20Poly1305},
    {CipherId::XSalsa20, {"salsa20"}, 256, {128, 256, 128}, 512, kAny, nullptr, &kXSalsa20},
};

// FindCipher uses the id as an index, so a row out of place would give the wrong cipher; this
// check stops the build instead. An id added at the end of the enum without a row still passes,
// and FindCipher returns null for it.
constexpr bool RowsFollowIds() {
    for (std::size_t i = 0; i < std::size(kCiphers); i++) {
        if (kCiphers[i].id != static_cast<CipherId>(i)) {
            return false;
        }
    }
    return true;
}
static_assert(RowsFollowIds());

}  // namespace

const CipherRow* FindCipher(CipherId id) {
    // A negative id becomes a huge index and gives null, like one from 17 up. The rows live as
    // long as the program, so Cipher can keep and compare pointers to them.
    const auto index = static_cast<std::size_t>(id);
    return index < std::size(kCiphers) ? &kCiphers[index] : nullptr;
}

const CipherRow* FindCipherByName(std::string_view name) {
    for (const CipherRow& row : kCiphers) {
        // An empty name would otherwise match the first row without a second name, which is AES.
        // The comparison is exact; SetAlgorithmByName has already lowered the case and cut the
        // blanks.
        if (!name.empty() && (name == row.names[0] || name == row.names[1])) {
            return &row;
        }
    }
    return nullptr;
}

// The modes of block ciphers (NIST SP 800-38A) and the paddings.
#include <algorithm>
#include <cstring>

#include "crypto/symmetric/ByteHelpers.h"
#include "crypto/symmetric/Random.h"
#include "crypto/symmetric/cipher/Cipher.h"
#include "crypto/symmetric/cipher/CipherErrors.h"

namespace {

// Long enough to keep the widest kernels busy, short enough to stay in the nearest cache.
constexpr std::size_t kKeystreamLength = 2048;

// What the modes work with. `last` is the register: the block that the next one depends on.
struct BlockRun {
    const BlockEngine& engine;
    const CipherState& state;
    std::size_t blockLength;
    std::uint8_t* last;
    std::uint8_t* keystream;  // room for `groupLength` bytes, whole blocks
    std::size_t groupLength;
    const std::uint8_t* in;
    std::uint8_t* out;  // never the input: results are appended to the output
    std::size_t length;

    void KeepLast(const std::uint8_t* blocks, std::size_t count) const {
        if (count > 0) {
            std::memcpy(last, blocks + (count - 1) * blockLength, blockLength);
        }
    }
};

// Passes the data to `process(run, count)` in groups that fit into the keystream; only the last one
// may end within a block.
template <class Process>
void ForGroups(BlockRun run, Process&& process) {
    const std::size_t end = run.length;
    for (std::size_t done = 0; done < end; done += run.length) {
        run.length = std::min(run.groupLength, end - done);
        process(run, (run.length + run.blockLength - 1) / run.blockLength);
        run.in += run.length;
        run.out += run.length;
    }
}

void RunEcb(const BlockRun& run, bool encrypting) {
    (encrypting ? run.engine.encryptBlocks : run.engine.decryptBlocks)(
        run.state, run.in, run.out, run.length / run.blockLength);
}

void RunCbc(const BlockRun& run, bool encrypting) {
    const std::size_t count = run.length / run.blockLength;
    if (encrypting) {
        run.engine.encryptChain(run.state, run.last, run.in, run.out, count);
        run.KeepLast(run.out, count);
        return;
    }
    ForGroups(run, [](const BlockRun& group, std::size_t groupCount) {
        group.engine.decryptBlocks(group.state, group.in, group.out, groupCount);
        XorBytes(group.out, group.last, group.blockLength);
        XorBytes(group.out + group.blockLength, group.in, group.length - group.blockLength);
        group.KeepLast(group.in, groupCount);
    });
}

// The keystream is what CBC makes of zeros.
void RunOfb(const BlockRun& run) {
    ForGroups(run, [](const BlockRun& group, std::size_t count) {
        std::memset(group.keystream, 0, count * group.blockLength);
        group.engine.encryptChain(group.state, group.last, group.keystream, group.keystream, count);
        XorBytes(group.out, group.in, group.keystream, group.length);
        group.KeepLast(group.keystream, count);
    });
}

// A call that ends within a block leaves the ciphertext so far and the rest of the keystream.
void RunCfb(const BlockRun& run, bool encrypting) {
    ForGroups(run, [encrypting](const BlockRun& group, std::size_t count) {
        const std::size_t blockLength = group.blockLength;
        std::uint8_t* second = group.keystream + blockLength;
        std::memcpy(group.keystream, group.last, blockLength);
        if (encrypting) {
            // Each block is the plaintext before it, XORed with the block before it and encrypted:
            // CBC, begun with the encrypted register.
            group.engine.encryptBlocks(group.state, group.keystream, group.keystream, 1);
            group.engine.encryptChain(group.state, group.keystream, group.in, second, count - 1);
        } else {
            std::memcpy(second, group.in, (count - 1) * blockLength);
            group.engine.encryptBlocks(group.state, group.keystream, group.keystream, count);
        }
        XorBytes(group.out, group.in, group.keystream, group.length);
        group.KeepLast(group.keystream, count);
        const std::size_t before = (count - 1) * blockLength;
        std::memcpy(group.last, (encrypting ? group.out : group.in) + before,
                    group.length - before);
    });
}

// OFB and CFB with feedback of one byte: every byte costs a block.
void RunByteFeedback(const BlockRun& run, bool isCfb, bool encrypting) {
    for (std::size_t i = 0; i < run.length; i++) {
        run.engine.encryptBlocks(run.state, run.last, run.keystream, 1);
        const std::uint8_t before = run.in[i], after = before ^ run.keystream[0];
        std::memmove(run.last, run.last + 1, run.blockLength - 1);
        run.last[run.blockLength - 1] = !isCfb ? run.keystream[0] : (encrypting ? after : before);
        run.out[i] = after;
    }
}

void RunCtr(const BlockRun& run) {
    run.engine.cryptCounters(run.state, run.last, run.in, run.out, run.length / run.blockLength);
}

std::uint8_t PaddingByte(CipherPadding padding, std::uint8_t count, bool isLast) {
    switch (padding) {
        case CipherPadding::Pkcs5:
            return count;
        case CipherPadding::AnsiX923:
            return isLast ? count : 0;
        case CipherPadding::Iso10126:
            return isLast ? count : static_cast<std::uint8_t>(Rand());
        default:
            return 0;
    }
}

}  // namespace

int Cipher::ProcessBlocksByMode(Bytes data, ByteString& output) {
    if (mode < CipherMode::Cbc || mode > CipherMode::Ctr || mode == CipherMode::Gcm) {
        return kUnknownCipherMode;
    }
    if (data.empty()) {
        return 0;
    }
    if (mode == CipherMode::CbcCts) {
        return ProcessCts(data, output);
    }
    return RunMode(mode, data, output);
}

int Cipher::RunMode(CipherMode which, Bytes data, ByteString& output) {
    RETURN_IF_ERROR(PrepareBlocks());
    const std::size_t blockLength = BlockLength();
    const std::size_t group =
        std::max(kKeystreamLength / blockLength, std::size_t{1}) * blockLength;
    // An IV shorter than a block, or none, is filled up with zeros.
    RETURN_IF_ERROR(register_.Resize(static_cast<std::int64_t>(blockLength)));
    if (which == CipherMode::Ofb || which == CipherMode::Cfb) {
        RETURN_IF_ERROR(keystream_.SetLength(static_cast<std::int64_t>(group)));
    }
    const int start = output.Length();
    const char* source = reinterpret_cast<const char*>(data.data());
    RETURN_IF_ERROR(output.Extend(static_cast<std::int64_t>(data.size()), source));
    hasBlocks_ = true;

    const BlockRun run = {*row_->blocks,
                          state_,
                          blockLength,
                          register_.Bytes(),
                          keystream_.Bytes(),
                          group,
                          reinterpret_cast<const std::uint8_t*>(source),
                          output.Bytes() + start,
                          data.size()};
    if (which == CipherMode::Ecb) {
        RunEcb(run, encrypting_);
    } else if (which == CipherMode::Cbc) {
        RunCbc(run, encrypting_);
    } else if (which == CipherMode::Ctr) {
        RunCtr(run);
    } else if (feedbackBits == 8) {
        RunByteFeedback(run, which == CipherMode::Cfb, encrypting_);
    } else if (which == CipherMode::Ofb) {
        RunOfb(run);
    } else {
        RunCfb(run, encrypting_);
    }
    return 0;
}

// Ciphertext stealing exchanges the last two blocks, so that more than one and at most two blocks
// wait for the end of the message.
int Cipher::ProcessCts(Bytes data, ByteString& output) {
    const std::size_t blockLength = BlockLength();
    RETURN_IF_ERROR(ctsPending_.Append(data.data(), static_cast<std::int64_t>(data.size())));
    const auto total = static_cast<std::size_t>(ctsPending_.Length());
    if (total <= 2 * blockLength) {
        return 0;
    }
    const std::size_t ready = (total - blockLength - 1) / blockLength * blockLength;
    RETURN_IF_ERROR(RunMode(CipherMode::Cbc, {ctsPending_.Bytes(), ready}, output));
    ctsPending_.DeleteLeft(static_cast<std::int64_t>(ready));
    return 0;
}

int Cipher::FinishCts(Bytes data, ByteString& output) {
    RETURN_IF_ERROR(ProcessCts(data, output));
    const std::size_t blockLength = BlockLength();
    const auto pending = static_cast<std::size_t>(ctsPending_.Length());
    if (pending <= blockLength) {
        return kCipherMessageShort;
    }
    const std::size_t lastLength = pending - blockLength;
    RETURN_IF_ERROR(ctsPending_.Resize(static_cast<std::int64_t>(2 * blockLength)));
    std::uint8_t* first = ctsPending_.Bytes();
    std::uint8_t* second = first + blockLength;
    if (!encrypting_) {
        // The first block holds the last piece of the message and the end of the block before it.
        // Decrypted alone, it gives back that end; the other bytes are XORed with what is there.
        RETURN_IF_ERROR(PrepareBlocks());
        row_->blocks->decryptBlocks(state_, first, first, 1);
        std::memcpy(second + lastLength, first + lastLength, blockLength - lastLength);
        XorBytes(first, second, lastLength);
        std::swap_ranges(first, second, second);
    }
    const int start = output.Length();
    if (encrypting_) {
        RETURN_IF_ERROR(RunMode(CipherMode::Cbc, {first, 2 * blockLength}, output));
        std::uint8_t* out = output.Bytes() + start;
        std::swap_ranges(out, out + blockLength, out + blockLength);
    } else {
        RETURN_IF_ERROR(RunMode(CipherMode::Cbc, {first, blockLength}, output));
        RETURN_IF_ERROR(output.Append(second, static_cast<std::int64_t>(lastLength)));
    }
    ctsPending_.Wipe();
    return output.SetLength(start + static_cast<std::int64_t>(blockLength + lastLength));
}

int Cipher::EncryptPadded(Bytes data, ByteString& output) {
    const std::size_t blockLength = BlockLength();
    const std::size_t rest = data.size() % blockLength;
    if (rest > 0 && padding == CipherPadding::None && !IsFeedbackMode()) {
        return kCipherDataLength;
    }
    if (padding == CipherPadding::None || mode == CipherMode::Ofb) {
        return ProcessBlocksByMode(data, output);
    }
    // The last block first: the data may lie in the output, which moves when it grows.
    SecretString last;
    const auto wanted = static_cast<std::int64_t>(blockLength);
    RETURN_IF_ERROR(last.Reserve(wanted));
    RETURN_IF_ERROR(
        last.Assign(data.data() + (data.size() - rest), static_cast<std::int64_t>(rest)));
    const auto count = static_cast<std::uint8_t>(blockLength - rest);
    while (last.Length() < wanted) {
        const bool isLast = last.Length() + 1 == wanted;
        RETURN_IF_ERROR(last.AppendChar(static_cast<char>(PaddingByte(padding, count, isLast))));
    }
    RETURN_IF_ERROR(ProcessBlocksByMode(data.first(data.size() - rest), output));
    return ProcessBlocksByMode({last.Bytes(), blockLength}, output);
}

int Cipher::DecryptPadded(Bytes data, ByteString& output) {
    const bool anyLength =
        mode == CipherMode::Ofb || (mode == CipherMode::Cfb && padding == CipherPadding::None);
    if (!anyLength && data.size() % BlockLength() != 0) {
        return kCipherDataLength;
    }
    RETURN_IF_ERROR(ProcessBlocksByMode(data, output));
    return mode == CipherMode::Ofb ? 0 : RemovePadding(output);
}

int Cipher::RemovePadding(ByteString& output) {
    const int length = output.Length();
    int count = 0;
    if (padding == CipherPadding::Zeros) {
        while (count < length && output.CharAt(length - 1 - count) == 0) {
            count++;
        }
    } else if (padding != CipherPadding::None) {
        count = static_cast<std::uint8_t>(output.CharAt(length - 1));
    }
    // What the output held before this message is no padding.
    const bool isNoPkcs5 = count == 0 || count > static_cast<int>(BlockLength()) || !hasBlocks_;
    hasBlocks_ = false;  // nor is what this message leaves there
    if (count > length || (padding == CipherPadding::Pkcs5 && isNoPkcs5)) {
        return kCipherPadding;
    }
    return output.SetLength(length - count);
}

#include "runtime/codec/BlockCodec.h"

#include <algorithm>
#include <cstring>

int BlockCodec::ConvertTo(ByteString& output, std::string_view input, bool last,
                          std::size_t& used) {
    const int oldLength = output.Length();
    const char* noSource = nullptr;
    RETURN_IF_ERROR(output.Extend(MostOutput(static_cast<std::int64_t>(input.size())), noSource));
    Block block{input.data(), input.data() + input.size(), last, output.Data() + oldLength};
    const int result = Convert(block);
    used = static_cast<std::size_t>(block.in - input.data());
    RETURN_IF_ERROR(output.SetLength(block.out - output.Data()));
    return result;
}

// Joins what the last piece left with the start of this one: enough to read all of the old bytes.
int BlockCodec::FinishLeft(std::string_view& input, bool last, ByteString& output) {
    const std::size_t added = std::min(sizeof left_ - leftLength_, input.size());
    if (added > 0) {
        std::memcpy(left_ + leftLength_, input.data(), added);
    }
    const std::size_t length = leftLength_ + added;
    std::size_t used = 0;
    RETURN_IF_ERROR(ConvertTo(output, {left_, length}, last && added == input.size(), used));
    if (used >= leftLength_) {
        input.remove_prefix(used - leftLength_);
        leftLength_ = 0;
    } else {
        input.remove_prefix(added);
        leftLength_ = length - used;
        std::memmove(left_, left_ + used, leftLength_);
    }
    return 0;
}

int BlockCodec::Update(std::string_view input, bool last, ByteString& output) {
    // The room for a block is given back before the next one, so that a large text that hardly
    // grows needs no multiple of its length.
    constexpr std::size_t kBlockSize = 32768;
    if (leftLength_ > 0) {
        const bool isAllIn = input.size() <= sizeof left_ - leftLength_;
        RETURN_IF_ERROR(FinishLeft(input, last, output));
        if (input.empty() && isAllIn) {
            return 0;
        }
    }
    while (input.size() > kBlockSize) {
        std::size_t used = 0;
        RETURN_IF_ERROR(ConvertTo(output, input.substr(0, kBlockSize), false, used));
        input.remove_prefix(used);
    }
    std::size_t used = 0;
    RETURN_IF_ERROR(ConvertTo(output, input, last, used));
    leftLength_ = input.size() - used;
    if (leftLength_ > 0) {
        std::memcpy(left_, input.data() + used, leftLength_);
    }
    return 0;
}

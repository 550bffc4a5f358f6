// XML character entities, over the bytes of a text.
#include <algorithm>

#include "runtime/codec/BlockCodec.h"
#include "runtime/codec/Codecs.h"
#include "runtime/text/TextHelpers.h"

namespace {

// One table serves both directions: the encoder searches it by character, the decoder by name.
struct Entity {
    char character;
    std::string_view name;
};
constexpr Entity kEntities[] = {
    {'"', "quot"}, {'&', "amp"}, {'\'', "apos"}, {'<', "lt"}, {'>', "gt"}};

// Gives back the end of what it wrote, so that calls nest: the innermost one writes first.
char* Copy(std::string_view text, char* out) {
    return std::copy(text.begin(), text.end(), out);
}

class EntityEncoder : public BlockCodec {
public:
    int Convert(Block& block) override {
        for (; block.in < block.end; ++block.in) {
            block.out = Write(*block.in, block.out);
        }
        return 0;
    }
    // Six is the longest result for one byte: "&quot;", "&apos;" and "&#233;" have six characters
    // each.
    std::int64_t MostOutput(std::int64_t inputSize) const override { return inputSize * 6; }

private:
    static char* Write(char c, char* out) {
        const auto byte = static_cast<unsigned char>(c);
        // Works on bytes, not characters. From 128 to 255 a value has exactly three digits, so no
        // leading zero can occur: 0xE9 gives "&#233;".
        if (byte >= 0x80) {
            const char digits[] = {'&',
                                   '#',
                                   static_cast<char>('0' + byte / 100),
                                   static_cast<char>('0' + byte / 10 % 10),
                                   static_cast<char>('0' + byte % 10),
                                   ';'};
            return Copy({digits, sizeof digits}, out);
        }
        const auto* entity = std::find_if(std::begin(kEntities), std::end(kEntities),
                                          [c](const Entity& e) { return e.character == c; });
        if (entity == std::end(kEntities)) {
            *out++ = c;
            return out;
        }
        return Copy(";", Copy(entity->name, Copy("&", out)));
    }
};

// Unknown names are dropped with their "&" and ";".
class EntityDecoder : public Codec {
public:
    // isInName_ and name_ outlast the call, so a block may end inside an entity. Within a name
    // only ";" is looked for, thus a second "&" becomes part of the name.
    int Update(std::string_view input, bool last, ByteString& output) override {
        while (!input.empty()) {
            // Without a separator, find answers npos, which min turns into the whole rest.
            const std::size_t end = std::min(input.find(isInName_ ? ';' : '&'), input.size());
            ByteString& target = isInName_ ? name_ : output;
            RETURN_IF_ERROR(target.Append(input.substr(0, end)));
            if (end == input.size()) {
                break;
            }
            if (isInName_) {
                RETURN_IF_ERROR(AppendValue(output));
            }
            isInName_ = !isInName_;
            input.remove_prefix(end + 1);
        }
        // A name without its ";" at the end of the text comes out without its "&": "a&lt" gives
        // "alt".
        return last ? output.AppendString(name_) : 0;
    }

private:
    int AppendValue(ByteString& output) {
        // name_ has to be empty again before the next "&", since Update appends to it.
        const ByteString name = std::move(name_);
        if (name.StartsWith("#")) {
            std::uint64_t value = 0;
            const bool isNumber = ParseDecimalU64(name.View().substr(1), value);
            // A number stands for one byte, as the encoder writes it: "#233" gives 0xE9. What
            // ParseDecimalU64 refuses becomes a zero byte.
            return output.AppendChar(isNumber ? static_cast<char>(value) : '\0');
        }
        for (const Entity& entity : kEntities) {
            if (name.EqualsNoCase(entity.name)) {
                return output.AppendChar(entity.character);
            }
        }
        return 0;
    }

    bool isInName_ = false;
    ByteString name_;
};

}  // namespace

std::unique_ptr<Codec> MakeEntityEncoder() {
    return std::make_unique<EntityEncoder>();
}

std::unique_ptr<Codec> MakeEntityDecoder() {
    return std::make_unique<EntityDecoder>();
}

// Random operations on the byte strings, step by step against std::string. Lengths gather where a
// content moves between the inline buffer and the heap, and sources often lie in the string itself.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "runtime/ByteString.h"

namespace {

// Draws every random choice of a run from one engine, so the same seed repeats the same steps.
// Limits must not be negative, since a limit of -1 would make the divisor in UpTo zero.
class Dice {
public:
    explicit Dice(unsigned seed) : engine_(seed) {}

    // From 0 to the limit, both included.
    int UpTo(int limit) { return static_cast<int>(engine_() % (static_cast<unsigned>(limit) + 1)); }
    // Picks an edge and moves it by -2 to +2: the edge 2 gives 0 to 4, so no length is negative,
    // and 1024 gives 1022 to 1026. Draws from 6 to 40 all take the last edge, so about 35 of 41
    // lengths lie around 1024.
    int Length() {
        constexpr int kEdges[] = {2, 20, 31, 99, 100, 150, 1024};
        return kEdges[std::min(UpTo(40), 6)] - 2 + UpTo(4);
    }
    // Few different bytes, so that searches find something.
    std::string Bytes(int count) {
        // The explicit length keeps the zero byte and the byte after it; a view made from the bare
        // literal would end behind the blank.
        constexpr std::string_view kAlphabet("ab \0\xC3", 5);
        std::string bytes(static_cast<std::size_t>(count), '\0');
        std::generate(bytes.begin(), bytes.end(), [&] { return kAlphabet[UpTo(4)]; });
        return bytes;
    }
    // A range of the content.
    std::string_view PartOf(std::string_view content) {
        // The start may be the end of the content and the length may be 0, so empty ranges occur
        // too. The result points into the content and holds only until that changes.
        const int start = UpTo(static_cast<int>(content.size()));
        return content.substr(start, UpTo(static_cast<int>(content.size()) - start));
    }

private:
    std::mt19937 engine_;
};

// Turns the npos of std::string into the -1 that the searches of the byte strings return.
int IndexFrom(std::size_t position) {
    return position == std::string::npos ? -1 : static_cast<int>(position);
}

// One operation, done on both strings. The lambdas below capture nothing, so they convert to this
// plain function pointer.
template <class String>
using Step = void (*)(String& text, std::string& model, Dice& dice);

// Operations that both string types offer. Each step changes the model and the text in the same
// way and leaves the comparison of the contents to RunSteps.
template <class String>
constexpr Step<String> kCommonSteps[] = {
    [](String& text, std::string& model, Dice& dice) {
        model = dice.Bytes(dice.Length());
        EXPECT_EQ(text.Assign(model), 0);
    },
    [](String& text, std::string& model, Dice& dice) {
        // The source lies in the text itself. The model has to copy it first, because Assign
        // overwrites the bytes that the view points to.
        const std::string_view part = dice.PartOf(text.View());
        model = std::string(part);
        EXPECT_EQ(text.Assign(part), 0);
    },
    [](String& text, std::string& model, Dice& dice) {
        const std::string more = dice.Bytes(dice.UpTo(40));
        model += more;
        EXPECT_EQ(text.Append(more), 0);
    },
    [](String& text, std::string& model, Dice& dice) {
        // Appending may move the content to new memory while the source still points into the old,
        // so the model takes its copy before the call.
        const std::string_view part = dice.PartOf(text.View());
        model += std::string(part);
        EXPECT_EQ(text.Append(part), 0);
    },
    [](String& text, std::string& model, Dice& dice) {
        const char byte = dice.Bytes(1)[0];
        model += byte;
        EXPECT_EQ(text.AppendChar(byte), 0);
    },
    [](String& text, std::string& model, Dice& dice) {
        const int count = dice.UpTo(50);
        model.append(static_cast<std::size_t>(count), 'r');
        EXPECT_EQ(text.AppendRepeat(count, 'r'), 0);
    },
    [](String& text, std::string& model, Dice& dice) {
        const int length = dice.Length();
        // std::string fills the new bytes with zeros, so Resize has to do the same when it grows.
        model.resize(static_cast<std::size_t>(length));
        EXPECT_EQ(text.Resize(length), 0);
    },
    [](String& text, std::string& model, Dice& dice) {
        // Up to two bytes more than there are. The model's erase stops at the end of the string,
        // and DeleteLeft must do so too.
        const int count = dice.UpTo(text.Length() + 2);
        model.erase(0, static_cast<std::size_t>(count));
        text.DeleteLeft(count);
    },
    [](String& text, std::string& model, Dice&) {
        // pop_back is undefined on an empty std::string, whereas Chop has to accept an empty text.
        if (!model.empty()) {
            model.pop_back();
        }
        text.Chop();
    },
    [](String& text, std::string&, Dice& dice) { EXPECT_EQ(text.Reserve(dice.Length()), 0); },
    [](String& text, std::string&, Dice&) {
        // The model stays as it is: the content goes out and comes back, and in between the source
        // must be empty.
        String moved(std::move(text));
        EXPECT_EQ(text.Length(), 0);
        text = std::move(moved);
    },
    [](String& text, std::string& model, Dice& dice) {
        // At least one byte, because for an empty pattern Find does not agree with std::string.
        const std::string wanted = dice.Bytes(1 + dice.UpTo(3));
        const int start = dice.UpTo(text.Length());
        EXPECT_EQ(text.Find(wanted, start), IndexFrom(model.find(wanted, start)));
        EXPECT_EQ(text.FindChar(wanted[0], start), IndexFrom(model.find(wanted[0], start)));
    },
};

// Operations that run on ByteString only, in addition to the common ones.
constexpr Step<ByteString> kTextSteps[] = {
    [](ByteString& text, std::string& model, Dice& dice) {
        const std::string wanted = dice.Bytes(1 + dice.UpTo(3));
        const int start = dice.UpTo(text.Length());
        EXPECT_EQ(text.ReverseFind(wanted, start), IndexFrom(model.rfind(wanted, start)));
        EXPECT_EQ(text.ReverseFindChar(wanted[0], start), IndexFrom(model.rfind(wanted[0], start)));
    },
    [](ByteString& text, std::string& model, Dice& dice) {
        // The replacement is up to five digits and may be empty, so the text can shrink, keep its
        // length or grow.
        const std::string wanted = dice.Bytes(1 + dice.UpTo(1));
        const std::string replacement(dice.PartOf("12345"));
        for (std::size_t at = 0; (at = model.find(wanted, at)) != std::string::npos;) {
            model.replace(at, wanted.size(), replacement);
            // Continues behind the replacement, so bytes that only now stand together are not
            // matched. Removing "ab" from "aabb" leaves "ab", not an empty string.
            at += replacement.size();
        }
        EXPECT_EQ(text.ReplaceAll(wanted, replacement), 0);
    },
    [](ByteString& text, std::string& model, Dice&) {
        // Compares as unsigned, since 0xC3 would be negative in a signed char and be trimmed like
        // a blank.
        const auto isKept = [](char c) { return static_cast<unsigned char>(c) > ' '; };
        // base() is the position behind the last kept byte. If no byte is kept, it is the
        // beginning and everything goes.
        model.erase(std::find_if(model.rbegin(), model.rend(), isKept).base(), model.end());
        model.erase(model.begin(), std::find_if(model.begin(), model.end(), isKept));
        text.Trim();
    },
    [](ByteString& text, std::string& model, Dice& dice) {
        const std::string_view part = dice.PartOf(text.View());
        constexpr char kDigits[] = "0123456789abcdef";
        std::string hex;
        for (const char c : part) {
            // The cast keeps the index in the table: 0xC3 gives 12 and 3, hence "c3", while
            // shifting a negative char would give a negative index.
            hex += kDigits[static_cast<unsigned char>(c) >> 4];
            hex += kDigits[c & 15];
        }
        model += hex;
        EXPECT_EQ(text.AppendHexLower(part.data(), static_cast<int>(part.size())), 0);
    },
};

// Runs random steps on a text and its model and compares both after each one. The first difference
// ends the run, since all later steps would build on it.
template <class String>
void RunSteps(const std::vector<Step<String>>& steps, int count) {
    // A fixed seed, so the operation number and the kind in a failure message lead to the same
    // step again.
    Dice dice(4711);
    String text;
    std::string model;
    for (int i = 0; i < count; ++i) {
        // Appending parts of the content to itself makes it grow quickly; starting again keeps the
        // lengths near the edges.
        if (model.size() > 3000) {
            model.clear();
            text.Clear();
        }
        const int step = dice.UpTo(static_cast<int>(steps.size()) - 1);
        steps[static_cast<std::size_t>(step)](text, model, dice);
        ASSERT_EQ(text.View(), model) << "after operation " << i << ", kind " << step;
        // The byte behind the content must be zero, even though the content may hold zeros itself.
        ASSERT_EQ(text.Data()[text.Length()], 0) << "after operation " << i << ", kind " << step;
        ASSERT_LE(text.Length(), text.Capacity());
    }
}

// Runs each test with wiping off and on. The switch is global, so TearDown turns it off again for
// the tests that follow.
class ByteStringModelTest : public testing::TestWithParam<bool> {
protected:
    void SetUp() override { wipeReleasedMemory = GetParam(); }
    void TearDown() override { wipeReleasedMemory = false; }
};

TEST_P(ByteStringModelTest, ByteStringAgreesWithStdString) {
    std::vector<Step<ByteString>> steps(std::begin(kCommonSteps<ByteString>),
                                        std::end(kCommonSteps<ByteString>));
    steps.insert(steps.end(), std::begin(kTextSteps), std::end(kTextSteps));
    RunSteps(steps, 100'000);
}

TEST_P(ByteStringModelTest, WorkBufferAgreesWithStdString) {
    // The type is named because it cannot be deduced from a braced list.
    RunSteps<ByteString1024>(
        {std::begin(kCommonSteps<ByteString1024>), std::end(kCommonSteps<ByteString1024>)},
        100'000);
}

INSTANTIATE_TEST_SUITE_P(Wiping, ByteStringModelTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "On" : "Off"; });

}  // namespace

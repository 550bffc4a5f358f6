/*
 * Checks two lists of strings: one that packs its entries into a single run of bytes and one whose
 * texts keep their addresses while it grows. ListOf builds a packed list and EntriesOf reads it
 * back through its iterators, so that whole contents can be compared with vectors. The changing
 * calls return a code, 0 for success, and the tests pin both the code and what is left in the list
 * after a refusal.
 */
#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "runtime/lists/PackedStringList.h"
#include "runtime/lists/ShortStringList.h"

namespace {

using namespace std::string_view_literals;
using Texts = std::vector<std::string>;

Texts EntriesOf(const PackedStringList& list) {
    return {list.begin(), list.end()};
}

PackedStringList ListOf(std::initializer_list<std::string_view> texts) {
    PackedStringList list;
    for (const std::string_view text : texts) {
        // EXPECT is used because a fatal ASSERT returns without a value and so does not compile in
        // a function that returns a list.
        EXPECT_EQ(list.Add(text), 0);
    }
    return list;
}

TEST(PackedStringListTest, PacksLengthBytesAndTerminator) {
    const PackedStringList list = ListOf({"a", ""});
    // Each entry is a three-byte length, high byte first, then the text and a NUL: 3+1+1 bytes for
    // "a" and 3+0+1 for "" make 9.
    EXPECT_EQ(std::string_view(list.Data(), 9), "\0\0\1a\0\0\0\0\0"sv);
    EXPECT_EQ(list.Count(), 2);
}

// Random changes against a vector; texts hold NUL bytes and often come from the list itself.
TEST(PackedStringListTest, AgreesWithAVectorOfStrings) {
    std::mt19937 random(42);
    PackedStringList list;
    Texts model;
    for (int step = 0; step < 20'000; ++step) {
        // The index may be one past the end, so refused removals are tried too. On an empty model
        // it is 0 and inside is false.
        const auto index = random() % (model.size() + 1);
        const bool inside = index < model.size();
        std::string text(random() % 40, '\0');
        for (char& c : text) {
            c = "ab\0"[random() % 3];
        }
        std::string_view source = text;
        if (inside && random() % 2 == 0) {
            text = model[index];
            // The argument now points into the list's own storage, which the call may move or
            // shift while it reads. The model is updated from the copy in text, because the view
            // may be stale after the call.
            source = list.ViewAt(static_cast<int>(index));
        }
        // Avoids a modulo by zero. An empty list then gets SetAt(0), which must answer 432.
        const auto other = model.empty() ? 0 : random() % model.size();
        switch (random() % 6) {
            case 0:
            case 1:
                model.push_back(text);
                ASSERT_EQ(list.Add(source), 0);
                break;
            case 2:
                ASSERT_EQ(list.SetAt(static_cast<int>(other), source), model.empty() ? 432 : 0);
                if (!model.empty()) {
                    model[other] = text;
                }
                break;
            case 3:
                ASSERT_EQ(list.RemoveAt(static_cast<int>(index)), inside ? 0 : 432);
                if (inside) {
                    model.erase(model.begin() + static_cast<int>(index));
                }
                break;
            case 4:
                ASSERT_EQ(list.AppendToLast(source), 0);
                // Appending to an empty list creates its first entry, so the model needs one as
                // well.
                if (model.empty()) {
                    model.emplace_back();
                }
                model.back() += text;
                break;
            default:
                // Reached in about one step of 24, so that the list can grow in between. The new
                // count of 0 to 11 either cuts the list or fills it up with empty entries.
                if (random() % 4 == 0) {
                    model.resize(random() % 12);
                    ASSERT_EQ(list.SetCount(static_cast<int>(model.size())), 0);
                }
        }
        ASSERT_EQ(EntriesOf(list), model) << "after step " << step;
        ASSERT_EQ(list.Count(), static_cast<int>(model.size()));
    }
}

TEST(PackedStringListTest, AnswersOutsideItsRange) {
    PackedStringList list = ListOf({"12", "x"});
    EXPECT_STREQ(list.GetAt(-1), "");
    EXPECT_STREQ(list.GetAt(2), "");
    EXPECT_EQ(list.GetLengthAt(2), 0);
    EXPECT_EQ(list.GetIntAt(0), 12);
    EXPECT_EQ(list.SetAt(2, "y"), 432);
    // A negative count succeeds without changing anything. 2^40 must arrive in 64 bits: cut to 32
    // bits it would be 0 and empty the list instead of giving 200.
    EXPECT_EQ(list.SetCount(-1), 0);
    EXPECT_EQ(list.SetCount(std::int64_t{1} << 40), 200);
    EXPECT_EQ(EntriesOf(list), (Texts{"12", "x"}));

    EXPECT_EQ(list.RemoveLast(), 0);
    const PackedStringList moved = std::move(list);
    // The source of a move must be left as a usable empty list, whose RemoveLast answers 433 and
    // not the 432 of a bad index.
    EXPECT_EQ(moved.Count(), 1);
    EXPECT_EQ(list.Count(), 0);
    EXPECT_EQ(list.RemoveLast(), 433);
}

TEST(PackedStringListTest, LimitsTheLengthOfAnEntry) {
    const std::string longest(PackedStringList::kMaxEntryLength, 'x');
    PackedStringList list;
    ASSERT_EQ(list.Add(longest), 0);
    EXPECT_EQ(list.GetLengthAt(0), PackedStringList::kMaxEntryLength);
    // One byte above the limit is refused by all three ways to lengthen an entry, and the stored
    // text stays whole.
    EXPECT_EQ(list.Add(longest + 'x'), 200);
    EXPECT_EQ(list.SetAt(0, longest + 'x'), 200);
    EXPECT_EQ(list.AppendToLast("x"), 200);
    EXPECT_EQ(list.Count(), 1);
    EXPECT_EQ(list.ViewAt(0), longest);
}

TEST(PackedStringListTest, SearchesAndJoins) {
    const PackedStringList list = ListOf({"a", "b", "", "a"});
    EXPECT_EQ(list.IndexOf("a"), 0);
    EXPECT_EQ(list.IndexOf("a", 1), 3);
    EXPECT_EQ(list.IndexOf("c"), -1);
    ByteString text("old");
    ASSERT_EQ(list.Join(", ", text), 0);
    EXPECT_EQ(text.View(), "a, b, , a");
    // Takes entries 1 and 2, "b" and "", so the separator ends the result.
    ASSERT_EQ(list.Join("+", 1, 2, text), 0);
    EXPECT_EQ(text.View(), "b+");
    ASSERT_EQ(PackedStringList().Join(",", text), 0);
    EXPECT_TRUE(text.IsEmpty());
}

// The four lists are columns, and equal indexes form a row. (2,a,b,c) matches the present
// (1,a,b,c) and is dropped; (3,a,b,d) and (4,a,b,d) are both added, so a new row is not weighed
// against rows added by the same call.
TEST(PackedStringListTest, MergesUnknownRowsOnly) {
    PackedStringList targets[] = {ListOf({"1"}), ListOf({"a"}), ListOf({"b"}), ListOf({"c"})};
    // The first row is known, though its first column differs; the second comes twice.
    const PackedStringList sources[] = {ListOf({"2", "3", "4"}), ListOf({"a", "a", "a"}),
                                        ListOf({"b", "b", "b"}), ListOf({"c", "d", "d"})};
    ASSERT_EQ(PackedStringList::MergeRows({&targets[0], &targets[1], &targets[2], &targets[3]},
                                          {&sources[0], &sources[1], &sources[2], &sources[3]}),
              0);
    EXPECT_EQ(EntriesOf(targets[0]), (Texts{"1", "3", "4"}));
    EXPECT_EQ(EntriesOf(targets[3]), (Texts{"c", "d", "d"}));
}

TEST(ShortStringListTest, KeepsTheAddressesOfItsTexts) {
    ShortStringList list;
    ASSERT_EQ(list.Add("first"), 0);
    const char* first = list.GetText(0);
    for (int i = 0; i < 100; ++i) {
        ASSERT_EQ(list.Add("more"), 0);
    }
    // Compares addresses, not characters: a hundred later additions must not move the first text.
    EXPECT_EQ(list.GetText(0), first);
    EXPECT_STREQ(first, "first");
    EXPECT_EQ(list.IndexOf("more"), 1);
    EXPECT_EQ(list.IndexOf("less"), -1);
    EXPECT_STREQ(list.GetText(101), "");
    EXPECT_STREQ(list.GetText(-1), "");
    ASSERT_EQ(list.AddInt(-7), 0);
    EXPECT_EQ(list.LastSlot()->View(), "-7");
    list.Clear();
    EXPECT_EQ(list.LastSlot(), nullptr);
}

TEST(PackedStringListTest, RemovesARowUntilAListLacksIt) {
    PackedStringList first, second, third;
    // The operator | runs both calls and gives 0 only if both succeed.
    ASSERT_EQ(first.AddInt64(1) | third.AddInt64(3), 0);
    // The second list is empty, so the call fails there: the first list has already lost its entry
    // and does not get it back, and the third is not touched.
    EXPECT_NE(RemoveAtThreeLists(0, first, second, third), 0);
    EXPECT_EQ(first.Count(), 0);
    EXPECT_EQ(third.Count(), 1);
}

}  // namespace

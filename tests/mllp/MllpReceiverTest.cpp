/*
 * Feeds short readable byte strings to an MLLP receiver through ReceiverLog, which turns its
 * events into one text, and compares that text. Since the log does not show where the input was
 * cut, one expected text serves for each step size. The other tests check what remains of an
 * abandoned frame and how a failed store is answered.
 */
#include <gtest/gtest.h>

#include "TempFolder.h"
#include "mllp/ReceiverLog.h"

namespace {

// Frames that can be read: "<" starts one, ">" and "." end it, "y" and "n" are the answers.
void UseReadableBytes(ReceiverLog& log) {
    log.settings.startBlock.value = '<';
    log.settings.endBlock.value = '>';
    log.settings.eol.value = '.';
    log.settings.ack.value = 'y';
    log.settings.nak.value = 'n';
}

TEST(MllpReceiverTest, FindsTheSameFramesInAnyCutting) {
    // In "<a><b>." the first frame lacks its ".", so an E, the content and a negative answer are
    // expected before the second frame goes through as usual.
    const struct {
        const char* input;
        const char* found;
    } kCases[] = {
        {"<one>.<two>.", "(one)+(two)+"}, {"<y>.<n>.<x>.", "AN(x)+"},
        {"<yes>.<y>", "(yes)+"},          {"<>.", "()+"},  // no fourth byte is awaited
        {"junk<a<b.>.more", "J(a<b.)+J"}, {"<a><b>.", "E(a)-(b)+"},
        {"<y>x<b>.", "E(y)-J(b)+"},       {"<><b>.", "E()-(b)+"},
    };
    for (const auto& c : kCases) {
        for (const std::size_t step : {1, 2, 3, 4, 100}) {
            ReceiverLog log;
            UseReadableBytes(log);
            EXPECT_EQ(log.Feed(c.input, step), c.found) << c.input << " in steps of " << step;
        }
    }
}

TEST(MllpReceiverTest, LaterBytesDoNotCompleteAnAbandonedFrame) {
    // "<y" could still become an answer, "<stale" is already content. After Abandon the ">." is
    // junk in both cases.
    for (const char* start : {"<y", "<stale"}) {
        ReceiverLog log;
        UseReadableBytes(log);
        log.Feed(start);
        log.receiver.Abandon();
        EXPECT_EQ(log.Feed(">.<new>."), "J(new)+");
    }
}

TEST(MllpReceiverTest, WhatWasNotStoredGetsANegativeAnswer) {
    const TempFolder folder;
    // The first cannot be created, as its folder is missing; the second opens, but writing to it
    // fails.
    for (const std::string& name : {folder.At("missing/out"), std::string("/dev/full")}) {
        ReceiverLog log;
        UseReadableBytes(log);
        ASSERT_EQ(log.receiver.outputFile.Assign(name), 0);
        EXPECT_EQ(log.Feed("<lost message>.", 4), "673(lost message elsewhere)-");
        EXPECT_TRUE(log.receiver.outputData.IsEmpty());

        log.text.clear();
        ASSERT_EQ(log.receiver.outputFile.Assign(folder.At("\xFC")), 0);
        EXPECT_EQ(log.Feed("<kept>."), "(kept elsewhere)+");
    }
    // 0xFC is "ü" in code page 1252 and C3 BC in UTF-8. Both rounds append to this one file.
    EXPECT_EQ(folder.Content("\xC3\xBC"), "keptkept");
}

}  // namespace

// Tells whether the peer of a connection speaks version 1, in which a message is answered with a
// message. It matches such answers by the control ids of HL7 and knows no socket.
//
// A peer that has sent an acknowledgement of version 2 speaks that, and is not looked at any more.
#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <string_view>

// What an HL7 acknowledgement says: the message that it names, and whether that was accepted.
struct Hl7Answer {
    bool isOne = false;
    std::string_view controlId;
    bool positive = false;
};

// They read the start of a message, however it goes on.
std::string_view FindControlId(std::string_view message);
Hl7Answer FindAnswer(std::string_view message);

class MllpAnswers {
public:
    // The content of a message, in pieces.
    void StartMessage() {
        start_.clear();
        ++received_;
    }
    void AddContent(std::string_view piece);
    // Whether the message that has ended answers one of ours.
    Hl7Answer FindAnswerToUs();
    // The peer sends one message after the other, and never acknowledges ours, or answers that name
    // no message: it may be answering our acknowledgements, which would go on for ever.
    bool IsTalkingPastUs() const;

    void NoteSent(std::string_view controlId);
    void NoteAnswer();
    void NoteAcknowledgement();

    // From a second after the first answer on: till then the acknowledgement may follow.
    bool IsVersion1() const;
    bool IsVersion2() const { return acknowledges_; }

private:
    std::string start_;
    std::list<std::string> sent_;   // an empty deque takes memory, and a close must not fail
    int received_ = 0;              // messages, since ours
    int nameless_ = 0;              // answers without a control id, in a row
    std::uint64_t answeredAt_ = 0;  // 0: not yet
    bool acknowledges_ = false;
};

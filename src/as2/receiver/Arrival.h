// What the steps of one ParseRequest hand to each other. What is still here at its end is dropped.
#pragma once

#include <optional>
#include <string>

#include "as2/receiver/AS2Receiver.h"
#include "as2/receiver/payload/DuplicateMarker.h"
#include "as2/receiver/payload/PayloadDecoder.h"
#include "as2/receiver/payload/PayloadNames.h"

struct AS2Receiver::Arrival {
    // A failure to write or publish the content.
    Verdict ContentFailure() const;

    PayloadDecoder decoder;
    TeeInputStream requestLog{};
    bool isProtected = false;
    bool isExchange = false;
    bool lacksLog = false;  // no folder is named for it when the message comes

    std::optional<DuplicateMarker> marker{};  // while duplicates are looked for
    std::string markerNotice{};               // why a stored message has none
    std::optional<std::string> firstMic{};    // of a message that is known already

    payload_names::PayloadName name{};
    bool isNameTaken = false;
    std::unique_ptr<Attachments> attachments{};
};

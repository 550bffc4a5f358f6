// What a receiver makes of a byte stream, as one text that does not depend on its cutting.
#pragma once

#include <string>
#include <string_view>

#include "mllp/MllpReceiver.h"

class ReceiverLog final : MllpSink {
public:
    MllpSettings::Values settings;
    MllpReceiver receiver{settings, *this};
    // "(content)" for a message, "+" and "-" for our answers, "A" and "N" for the peer's, "J" for
    // junk, "E" for a missing EOL, and the code of any other error.
    std::string text;

    const std::string& Feed(std::string_view bytes, std::size_t step = std::string_view::npos) {
        for (; !bytes.empty(); bytes.remove_prefix(std::min(step, bytes.size()))) {
            receiver.ProcessData(bytes.substr(0, step));
        }
        return text;
    }

private:
    void OnStartTransfer() override { transferred_.clear(); }
    void OnTransfer(std::int64_t count, std::string_view content) override {
        transferred_ += content;
        text += count == std::ssize(transferred_) ? "" : "MISCOUNTED";
    }
    void OnEndTransfer() override {
        const bool stored = receiver.outputData.Equals(transferred_);
        text += "(" + transferred_ + (stored ? ")" : " elsewhere)");
    }
    void OnAckIn(bool positive) override { text += positive ? "A" : "N"; }
    void OnAckOut(int&) override {}
    void SendAcknowledgement(bool positive) override { text += positive ? "+" : "-"; }
    void OnError(int code, const char* description) override {
        if (code != kMllpFramingError) {
            text += std::to_string(code);
        } else if (std::string_view(description).starts_with("An EOL")) {
            text += "E";
        } else if (!text.ends_with('J')) {
            text += "J";
        }
    }
    void OnLog(int, const char*) override {}
    std::uint32_t CodePage() const override { return 1252; }
    bool IsListening() const override { return true; }

    std::string transferred_;
};

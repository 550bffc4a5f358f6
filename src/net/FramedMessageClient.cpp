#include "net/FramedMessageClient.h"

#include "net/NetEvents.h"

void FramedMessageClient::Init() {
    ProtocolClient::Init();
    SetPauseAfterReply(false);
}

void FramedMessageClient::OnDataIn(std::string_view bytes, bool endOfLine) {
    GetRecordLength() > 0 ? SplitRecords(bytes) : OnMessageData(bytes, endOfLine);
}

void FramedMessageClient::OnMessageData(std::string_view bytes, bool endOfLine) {
    // What nobody waits for must not pile up.
    if (Reply().Length() > 20 * std::int64_t{GetMaxLineLength()}) {
        Reply().Recycle();
    }
    if (GetTimeout() != 0 && ProtocolClient::FireDataIn(bytes, endOfLine) != 0) {
        return;
    }
    FireDataIn(bytes, endOfLine);
}

int FramedMessageClient::FireDataIn(std::string_view bytes, bool endOfLine) {
    if (consumer_ != nullptr) {
        return consumer_->OnMessageData(bytes, GetRemoteAddressText(), GetRemotePort());
    }
    // Hosts may read it as a text, up to its NUL.
    return Sink() == nullptr ? 0 : RaiseEvent(kDataInEvent, ByteString(bytes), endOfLine);
}

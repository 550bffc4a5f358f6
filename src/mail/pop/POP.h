// A POP3 client that also keeps the headers and recipients of the retrieved message.
#pragma once

#include "mail/pop/PopClient.h"

// PopClient drives the retrieval and calls the private overrides here: AddHeader for a header line
// as it arrives, and FinishMessage once the whole message is in. Inside FinishMessage the headers
// are therefore complete.
class POP : public PopClient {
public:
    // Closes, and restores the options. The account stays.
    void Reset();

    AddressList& Recipients() override { return recipients_; }
    HeaderList& Headers() override { return headers_; }
    const SettingTable& GetSettingTable() const override;

    ByteString messageCc;
    ByteString messageDate;
    ByteString messageFrom;
    ByteString messageReplyTo;
    ByteString messageSubject;
    ByteString messageTo;

private:
    // Copies the option beside those that the base copies, so that a change to autoDecodeSubject_
    // while an action runs counts from the next action on.
    void TakeOrder() override {
        decodesWords_ = autoDecodeSubject_;
        PopClient::TakeOrder();
    }
    void ClearMessage() override;
    int AddHeader(std::string_view name, std::string_view value) override {
        return headers_.AddLine(name, value);
    }
    int FinishMessage(bool wasJis) override;
    const char* HeaderValue(std::string_view name) const {
        return headers_.GetValue(headers_.IndexOf(name));
    }
    // Compares with the code page as it is at the call, not with a copy taken by TakeOrder.
    bool IsShiftJis() const { return GetCodePage() == kShiftJisCodePage; }
    int DecodeWords(ByteString& out, std::string_view text);
    int ReadAddresses(std::string_view name, int kind, ByteString& text);
    int DecodeHeaderValues();
    int JoinAddressHeaders(std::string_view name, ByteString& list) const;
    int ConvertText();

    HeaderList headers_;
    AddressList recipients_;
    bool autoDecodeSubject_ = true;
    bool decodesWords_ = true;  // in the running action
    bool allowTerminationOctetInBody_ = false;
};

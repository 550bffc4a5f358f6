// What readers and translators share: an engine that reads documents. It owns the input and the
// parser and raises the events that tell hosts the structure of a document.
//
// While a parse runs, whatever would disturb it answers 1100: another parse, Reset and the choice
// of the standard. LoadSchema, settings and reads work in event handlers. What a handler returns
// never ends the parse.
#pragma once

#include <memory>
#include <string_view>

#include "edi/engine/EdiEngine.h"
#include "edi/engine/parser/EdiParser.h"
#include "edi/engine/parser/EdiParserListener.h"
#include "runtime/text/BinaryText.h"

class CodecStream;

inline constexpr Failure kOpenTransaction{
    1015, "Invalid input: Document contains an open transaction set."};
inline constexpr Failure kOpenGroup{1015,
                                    "Invalid input: Document contains an open functional group."};

class EdiInputEngine : public EdiEngine, protected EdiParserListener {
public:
    EdiInputEngine();
    ~EdiInputEngine() override;

    [[nodiscard]] int SelectStandard(int id) override;

    const ByteString& GetInputData() const { return *inputData_; }
    [[nodiscard]] int SetInputData(const char* text) { return SetInputText(ViewOf(text)); }
    [[nodiscard]] int SetInputText(std::string_view text);  // any bytes
    [[nodiscard]] int SetInputBytes(BinaryText text) { return SetInputText(text); }
    const ByteString& GetInputFile() const { return inputFile_; }
    [[nodiscard]] int SetInputFile(const char* path) { return inputFile_.AssignStr(path); }

    // 1014 inside a segment, 1015 for an envelope that has not got its trailer, here or earlier,
    // and for a message without trailer that lacks what its schema requires. Nothing ends here:
    // what is parsed afterwards goes on.
    [[nodiscard]] int CheckEndOfInput();

protected:
    // Marks the engine as busy. The mark goes on every way out, an exception included.
    class BusyScope {
    public:
        explicit BusyScope(EdiInputEngine& engine) : engine_(engine) { engine.busy_ = true; }
        ~BusyScope() { engine_.busy_ = false; }
        BusyScope(const BusyScope&) = delete;
        BusyScope& operator=(const BusyScope&) = delete;

    private:
        EdiInputEngine& engine_;
    };

    [[nodiscard]] int CheckBusy();
    // Feeds the parser until the end, or until a handler destroys the instance: nobody waits for
    // the rest then. A failed read ends it too, and stays in the stream's error field.
    [[nodiscard]] int FeedStream(CodecStream& stream);
    void ResetInput();
    void ResetParseState();
    // Whether the input has cut off a segment. One of HL7 doesn't go on in what begins with a
    // header.
    bool EndPendingText();

    // --- EdiParserListener: each raises its event ---
    int StartInterchange(EdiSegment& header) override;
    int EndInterchange(EdiSegment& trailer) override;
    int StartFunctionalGroup(EdiSegment& header) override;
    int EndFunctionalGroup(EdiSegment& trailer) override;
    int StartTransaction(EdiSegment& header) override;
    int EndTransaction(EdiSegment& trailer) override;
    int StartLoop(std::string_view name) override;
    int EndLoop() override;
    int Segment(EdiSegment& segment) override;
    int ResolveSchema(const EdiStandard& standard, std::string_view transactionType,
                      std::shared_ptr<const SchemaTransactionSet>& schema) override;

    std::shared_ptr<const ByteString> inputData_;  // a running parse holds on to its own
    ByteString inputFile_;
    EdiParser parser_;
    bool interchangeOpen_ = false;

private:
    // Raises the end of a message that has no trailer: the next one may never come.
    virtual void TellEndOfMessage() {}
    void NoteCutOff(Envelope level);
    int CheckTrailerControlNumber(const EdiSegment& trailer, const char* missing,
                                  ByteString& controlNumber);
    int ReportMissingControlNumber(const EdiSegment& segment, std::string_view text,
                                   std::string_view interchangeCode = "000");

    bool busy_ = false;
    bool groupOpen_ = false;
    bool transactionOpen_ = false;
    struct {
        bool transaction = false;
        bool group = false;
        bool interchange = false;
    } cutOff_;
};

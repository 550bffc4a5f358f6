// Receives the structure of a document in the order of its nesting: a reader, which builds its tree
// and raises events, or a translator, which replays it on a writer.
//
// Segments are the parser's own and valid until the operation returns. Texts are NUL-ended. An
// error ends the parse.
#pragma once

#include <memory>
#include <string_view>

class EdiSegment;
class EdiStandard;
class SchemaTransactionSet;

class EdiParserListener {
public:
    [[nodiscard]] virtual int StartInterchange(EdiSegment& header) = 0;
    [[nodiscard]] virtual int EndInterchange(EdiSegment& trailer) = 0;
    [[nodiscard]] virtual int StartFunctionalGroup(EdiSegment& header) = 0;
    [[nodiscard]] virtual int EndFunctionalGroup(EdiSegment& trailer) = 0;
    [[nodiscard]] virtual int StartTransaction(EdiSegment& header) = 0;
    [[nodiscard]] virtual int EndTransaction(EdiSegment& trailer) = 0;
    // The name is that of the loop in the schema.
    [[nodiscard]] virtual int StartLoop(std::string_view name) = 0;
    [[nodiscard]] virtual int EndLoop() = 0;
    // Every segment that is no header or trailer.
    [[nodiscard]] virtual int Segment(EdiSegment& segment) = 0;
    // Looks for the schema of a transaction; null when there is none.
    [[nodiscard]] virtual int ResolveSchema(
        const EdiStandard& standard, std::string_view transactionType,
        std::shared_ptr<const SchemaTransactionSet>& schema) = 0;

protected:
    ~EdiParserListener() = default;
};

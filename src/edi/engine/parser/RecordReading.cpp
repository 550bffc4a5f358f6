// Records of fixed length. The length of a record comes from its definition, so that must be known
// before its end; the type of a message's first record names the schema, together with the version
// that follows it.
#include "edi/engine/parser/EdiParser.h"
#include "edi/schema/SchemaModel.h"

int EdiParser::ReadRecords(std::string_view block, std::size_t& used) {
    using Step = EdiFixedTokenizer::Step;
    Step step = Step::More;
    while (used < block.size() && step == Step::More) {
        step = records_.Put(block[used++]);
    }
    RETURN_IF_ERROR(TakeBytes(block.substr(0, used), step != Step::More));
    if (step == Step::SegmentRead) {
        return FinishRecord();
    }
    if (step != Step::More) {
        RETURN_IF_ERROR(step == Step::TagRead ? PlaceRecord() : ResolveRecordSchema());
        EndUnit();
    }
    return 0;
}

int EdiParser::FinishRecord() {
    RETURN_IF_ERROR(records_.TakeSegment(segment_));
    return FinishSegment();
}

// Finds the definition of a record in the open message.
int EdiParser::PlaceRecord() {
    if (!cursor_.IsActive()) {
        return 0;
    }
    // The first record once more is not one too many: it begins the next message.
    const SchemaNode* first = schema_->Child(0);
    if (first != nullptr && first == cursor_.CurrentChild() && first->GetTag() == records_.Tag() &&
        first->maxOccurs == cursor_.CurrentCount()) {
        return 0;
    }
    EdiSegment probe;
    RETURN_IF_ERROR(probe.SetTag(records_.Tag()));
    MatchContext context = CursorContext();
    context.reportsUnplaced = false;  // it may begin the next message
    RETURN_IF_ERROR(cursor_.Match(probe, context, structureFindings_));
    records_.SetRecordDefinition(probe.Definition());
    return 0;
}

// For a record that has no place in an open message: it begins one if it names a schema.
int EdiParser::ResolveRecordSchema() {
    const std::string tag(records_.Tag());
    std::shared_ptr<const SchemaTransactionSet> schema;
    standard_->SetVersion(records_.Text());
    RETURN_IF_ERROR(listener_.ResolveSchema(*standard_, tag, schema));
    EdiSegment probe;
    RETURN_IF_ERROR(probe.SetTag(tag));
    if (schema != nullptr) {
        // Only looked up: the record takes its place when the transaction has been opened.
        SchemaCursor preview;
        preview.Start(*schema);
        int findings = 0;
        RETURN_IF_ERROR(preview.Match(probe, {}, findings));
    }
    if (probe.Definition() == nullptr ||
        (envelope_.transactionOpen && probe.Definition() != schema->FirstSegment())) {
        records_.KeepRecordLength();
        return 0;
    }
    records_.SetRecordDefinition(probe.Definition());
    return CloseTransactionWithoutTrailer();
}

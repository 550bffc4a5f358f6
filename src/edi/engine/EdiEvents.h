// The events of the readers, translators and writers.
#pragma once

#include "runtime/EventSink.h"

namespace edi_events {

// Describes events by their names and by the names and kinds of their parameters. RaiseEvent gets
// its values by position, so adding, removing or moving a parameter here means changing the calls
// in the engines too. Readers and translators share one list of events, while writers have a
// warning of their own.
inline constexpr EventParameterKind kText = EventParameterKind::Text;
inline constexpr EventParameterKind kInteger = EventParameterKind::Integer;

// Count is the number written in the trailer, not one counted while reading. EdiInputEngine sends
// 0 when the trailer has none.
inline constexpr EventType kEndFunctionalGroup{
    "EndFunctionalGroup",
    {{"Tag", kText}, {"ControlNumber", kText}, {"Count", kInteger}, {"FullSegment", kText}}};
inline constexpr EventType kEndInterchange{
    "EndInterchange", {{"Tag", kText}, {"ControlNumber", kText}, {"FullSegment", kText}}};
// It carries no name, so a host that needs one must keep a stack of the names from StartLoop.
inline constexpr EventType kEndLoop{"EndLoop"};
inline constexpr EventType kEndTransaction{
    "EndTransaction",
    {{"Tag", kText}, {"ControlNumber", kText}, {"Count", kInteger}, {"FullSegment", kText}}};
// Raised when no loaded schema fits the transaction. The lookup is repeated after the event, so a
// handler can load the schema while it runs.
inline constexpr EventType kResolveSchema{"ResolveSchema",
                                          {{"TransactionCode", kText}, {"StandardVersion", kText}}};
// LoopName is the loop directly around the segment in its schema.
inline constexpr EventType kSegment{
    "Segment", {{"Tag", kText}, {"Name", kText}, {"LoopName", kText}, {"FullSegment", kText}}};
inline constexpr EventType kStartFunctionalGroup{
    "StartFunctionalGroup", {{"Tag", kText}, {"ControlNumber", kText}, {"FullSegment", kText}}};
inline constexpr EventType kStartInterchange{
    "StartInterchange", {{"Tag", kText}, {"ControlNumber", kText}, {"FullSegment", kText}}};
inline constexpr EventType kStartLoop{"StartLoop", {{"Name", kText}}};
// Code is the type of the transaction, such as 850 for a purchase order in X12.
inline constexpr EventType kStartTransaction{
    "StartTransaction",
    {{"Tag", kText}, {"ControlNumber", kText}, {"Code", kText}, {"FullSegment", kText}}};
// The error codes are texts because a code such as 024 would lose its leading zero as an integer.
inline constexpr EventType kWarning{"Warning",
                                    {{"WarnCode", kInteger},
                                     {"Message", kText},
                                     {"SegmentNumber", kInteger},
                                     {"SegmentTag", kText},
                                     {"TechnicalErrorCode", kText},
                                     {"SegmentErrorCode", kText},
                                     {"ElementErrorCode", kText},
                                     {"ElementPosition", kInteger}}};

// What readers and translators tell their hosts, in the order of the names.
inline constexpr const EventType* kInputEvents[] = {
    &kEndFunctionalGroup, &kEndInterchange, &kEndLoop,          &kEndTransaction,
    &kErrorEvent,         &kResolveSchema,  &kSegment,          &kStartFunctionalGroup,
    &kStartInterchange,   &kStartLoop,      &kStartTransaction, &kWarning,
};

// Writers raise kErrorEvent, and these two.
inline constexpr EventType kOutput{"Output", {{"Data", EventParameterKind::Bytes}}};
// Hosts see the same name as for kWarning, but TechnicalErrorCode is left out, so SegmentErrorCode
// is the fifth parameter here and the sixth there.
inline constexpr EventType kWriterWarning{"Warning",
                                          {{"WarnCode", kInteger},
                                           {"Message", kText},
                                           {"SegmentNumber", kInteger},
                                           {"SegmentTag", kText},
                                           {"SegmentErrorCode", kText},
                                           {"ElementErrorCode", kText},
                                           {"ElementPosition", kInteger}}};

}  // namespace edi_events

// The numbers of findings, which hosts get as the WarnCode of a Warning event. The page of results
// shows them with these comments.
#pragma once

enum WarningCode : int {
    kUndefinedComponent = 0,      // An element has more components than the schema defines
    kWrongSegmentCount = 1,       // The trailer of a transaction counts its segments otherwise
    kWrongTransactionCount = 2,   // The trailer of a group counts its transactions otherwise
    kWrongGroupCount = 3,         // The trailer of an interchange counts its content otherwise
    kOtherInterchangeNumber = 4,  // The trailer of an interchange has another control number
    kOtherGroupNumber = 5,        // The trailer of a group has another control number
    kOtherTransactionNumber = 6,  // The trailer of a transaction has another control number
    kMissingElement = 10,         // A required element is missing
    kWrongLength = 11,            // A value is shorter or longer than the schema allows
    kUnknownValue = 12,           // A value is not in its list of codes, or no date or time
    kMissingComponent = 13,       // A required component is missing
    kUndefinedElement = 14,       // A segment has more elements or separators than it may have
    kMisplacedSegment = 30,       // A required segment is missing, or one has no place here
    kMissingLoop = 31,            // A required loop is missing
    kTooMany = 32,                // An element, segment or loop occurs too often
    kTooFew = 33,                 // A segment or loop occurs too rarely
    kBrokenPair = 40,             // Of these elements, all or none must be there
    kNoneOfRequired = 41,         // At least one of these elements must be there
    kBrokenExclusion = 42,        // At most one of these elements may be there
    kBrokenCondition = 43,        // The first element needs all the others
    kBrokenListCondition = 44,    // The first element needs one of the others
    kFirstWithOthers = 45,        // The first element excludes the others
    kSeveralOfOne = 46,           // At most one of these elements may be there
};

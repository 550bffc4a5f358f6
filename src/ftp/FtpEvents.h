// The events of FTP besides those of all network clients, and the failures that its parts share.
#pragma once

#include "runtime/Errors.h"
#include "runtime/EventSink.h"

namespace ftp {

// Shared by kUnexpectedReply and the failure for a bad EPSV reply, so a host can tell these two
// apart only by their text.
inline constexpr int kProtocolError = 141;
// Also used by listings, for a line longer than the limit.
inline constexpr Failure kUnexpectedReply{kProtocolError, "Unexpected server reply."};
inline constexpr Failure kBusy{143, "Busy performing current action."};

using Kind = EventParameterKind;
// FileSize is an Int64 because sizes from 2 GiB on do not fit a signed 32-bit integer.
inline constexpr EventType kDirListEvent{"DirList",
                                         {{"DirEntry", Kind::Text},
                                          {"FileName", Kind::Text},
                                          {"IsDir", Kind::Boolean},
                                          {"FileSize", Kind::Int64},
                                          {"FileTime", Kind::Text}}};
inline constexpr EventType kEndTransferEvent{"EndTransfer", {{"Direction", Kind::Integer}}};
inline constexpr EventType kPiTrailEvent{"PITrail",
                                         {{"Direction", Kind::Integer}, {"Message", Kind::Text}}};
inline constexpr EventType kStartTransferEvent{"StartTransfer", {{"Direction", Kind::Integer}}};
// Text is of kind Bytes because a piece of a file may hold zeros or end inside a character.
// Downloads fill it only when neither a file nor a stream takes the data, and their count includes
// the offset at which they started.
inline constexpr EventType kTransferEvent{"Transfer",
                                          {{"Direction", Kind::Integer},
                                           {"BytesTransferred", Kind::Int64},
                                           {"PercentDone", Kind::Integer},
                                           {"Text", Kind::Bytes}}};

}  // namespace ftp

// The events of SFTP that are its own.
#pragma once

#include "runtime/EventSink.h"

namespace sftp_events {

using Kind = EventParameterKind;

inline constexpr int kUpload = 0;  // the directions
inline constexpr int kDownload = 1;

inline constexpr EventType kDirList{"DirList",
                                    {{"DirEntry", Kind::Text},
                                     {"FileName", Kind::Text},
                                     {"IsDir", Kind::Boolean},
                                     {"FileSize", Kind::Int64},
                                     {"FileTime", Kind::Text},
                                     {"IsSymlink", Kind::Boolean}}};
inline constexpr EventType kEndTransfer{
    "EndTransfer",
    {{"Direction", Kind::Integer}, {"LocalFile", Kind::Text}, {"RemoteFile", Kind::Text}}};
inline constexpr EventType kError{"Error",
                                  {{"ErrorCode", Kind::Integer},
                                   {"Description", Kind::Text},
                                   {"LocalFile", Kind::Text},
                                   {"RemoteFile", Kind::Text}}};
inline constexpr EventType kStartTransfer{
    "StartTransfer",
    {{"Direction", Kind::Integer}, {"LocalFile", Kind::Text}, {"RemoteFile", Kind::Text}}};
inline constexpr EventType kTransfer{"Transfer",
                                     {{"Direction", Kind::Integer},
                                      {"LocalFile", Kind::Text},
                                      {"RemoteFile", Kind::Text},
                                      {"BytesTransferred", Kind::Int64},
                                      {"PercentDone", Kind::Integer},
                                      {"Text", Kind::Bytes},
                                      {"Cancel", Kind::BooleanInOut}}};

}  // namespace sftp_events

// The lines of CMS in the log. Level 1 has the steps, 2 details and dumps, 3 data. Users read the
// dumps, so their labels stay as they are. No key is ever among them.
//
// A null sink gets nothing, and a failure of the sink does not disturb the work.
#pragma once

#include <initializer_list>

#include "mime/cms/CmsEnvelopedData.h"
#include "mime/cms/CmsSignedData.h"
#include "runtime/LogSink.h"

void LogText(LogSink* sink, int level, std::initializer_list<std::string_view> pieces,
             const char* category = "INFO");
// If the sink wants copies of data.
void LogStageData(LogSink* sink, const char* suffix, std::string_view bytes);

// "identifier (name)".
std::string DescribeAlgorithm(std::string_view oid);
// "(2 bytes)", the separator and the bytes in hexadecimal.
std::string DescribeBytes(std::string_view bytes, std::string_view separator = " ");

// The count of recipients and the content cipher.
void LogEnvelope(LogSink* sink, const char* category, const CmsEnvelopedData& envelope);

// These do nothing below level 2, and while the sink wants no data.
void DumpSignedDataCertificates(LogSink* sink, const char* category,
                                const CmsSignedData& signedData);
void DumpSignerInfos(LogSink* sink, const char* category, const CmsSignedData& signedData);
void DumpCertificate(LogSink* sink, const char* category, const X509Certificate& certificate);
void DumpRecipientInfo(LogSink* sink, const char* category, const KeyTransRecipientInfo& recipient,
                       std::size_t index);

// The hosts of the library that net_bench runs, each in a process of its own where memory counts.
#pragma once

#include <string>

// Answers in version 1, for ever: a short message with itself, "peak" with PeakMegabytes, and a
// large one with "ok". With a file, it stores the messages there and speaks version 2.
int Serve(int port, const std::string& outputFile);

// Sends the file in version 2, and prints PeakMegabytes of this process.
int SendFile(int port, const std::string& file);

// Round trips a second with the message.
double MeasureClient(int port, const std::string& message, int count);

// The most memory that this process has had.
double PeakMegabytes();

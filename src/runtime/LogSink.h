// Where streams leave log lines and copies of the data that pass them. The AS2 log implements it.
#pragma once

class LogSink {
public:
    virtual bool IsDataLogOn() = 0;
    virtual int GetLogLevel() = 0;
    // `category` is a word such as "INFO" or "SIGN".
    virtual int LogLine(int level, const char* text, const char* category) = 0;
    // Both append bytes to the log item that the suffix names, such as ".decrypt"; the second one
    // is for copies that a TeeInputStream takes.
    virtual int LogData(const char* suffix, const void* bytes, int count) = 0;
    virtual int WriteData(const char* suffix, const void* bytes, int count) = 0;

protected:
    ~LogSink() = default;
};

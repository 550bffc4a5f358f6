// Where the parts of the Kerberos client leave their lines. Keys arrive here only as masks.
#pragma once

#include <string_view>

enum class KdcDirection { Sent, Received };

class KerberosLog {
public:
    // Levels are 1 for information, 2 for details and 3 for data.
    virtual void Log(int level, std::string_view text, const char* kind) = 0;
    virtual void LogMessage(KdcDirection direction, const char* name, std::string_view message) = 0;

    void LogInfo(std::string_view text) { Log(1, text, "Info"); }
    void LogVerbose(std::string_view text) { Log(2, text, "Verbose"); }

protected:
    ~KerberosLog() = default;
};

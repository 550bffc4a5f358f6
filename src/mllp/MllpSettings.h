// The version and the special bytes of the protocol: one set for a client, one for a whole server.
#pragma once

#include <string>

#include "runtime/ObjectBase.h"

class MllpSettings : public ObjectBase {
public:
    // A byte, and the text that it was last given as.
    struct SpecialByte {
        char value;
        std::string text;
    };
    struct Values {
        int version = 2;  // 2 adds the commit acknowledgements
        SpecialByte startBlock{0x0B, "0x0B"};
        SpecialByte endBlock{0x1C, "0x1C"};
        SpecialByte eol{0x0D, "0x0D"};
        SpecialByte ack{0x06, "0x06"};
        SpecialByte nak{0x15, "0x15"};
        int receiveTimeoutSeconds = 0;
        int logLevel = 1;
    };

    Values values;

    // Reports a failure to the component.
    [[nodiscard]] int SetVersion(int version, ObjectBase& component);

    const SettingTable& GetSettingTable() const override;

private:
    template <auto kByte>
    int ConfigByte(const ConfigSetting& request, ByteString& reply);
};

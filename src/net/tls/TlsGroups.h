// The ten groups in which TLS agrees on secrets.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "crypto/publickey/curves/CurveId.h"

struct TlsGroup {
    std::uint16_t id;
    std::string_view name;
    CurveId curve;  // Unknown for a finite field
    int primeBits;  // of a finite field

    bool IsEcGroup() const { return curve != CurveId::Unknown; }
};

// All give null for what they don't know. Names may be in any letter case.
const TlsGroup* FindGroup(std::uint16_t id);
const TlsGroup* FindGroupByName(std::string_view name);
// An Edwards curve gives the group of its Montgomery form.
const TlsGroup* CurveToGroup(CurveId curve);

std::string GroupName(std::uint16_t id);

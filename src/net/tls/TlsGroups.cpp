/*
 * Finds key exchange groups by id, name or curve in one fixed table and gives pointers into it
 * that never expire.
 */
#include "net/tls/TlsGroups.h"

#include <algorithm>
#include <iterator>

#include "runtime/text/TextHelpers.h"

namespace {

// An elliptic group has a curve and 0 prime bits, a finite field has Unknown and its size;
// IsEcGroup() depends on this.
constexpr TlsGroup kGroups[] = {
    {23, "ecdhe_secp256r1", CurveId::P256, 0},   {24, "ecdhe_secp384r1", CurveId::P384, 0},
    {25, "ecdhe_secp521r1", CurveId::P521, 0},   {29, "ecdhe_x25519", CurveId::X25519, 0},
    {30, "ecdhe_x448", CurveId::X448, 0},        {256, "ffdhe_2048", CurveId::Unknown, 2048},
    {257, "ffdhe_3072", CurveId::Unknown, 3072}, {258, "ffdhe_4096", CurveId::Unknown, 4096},
    {259, "ffdhe_6144", CurveId::Unknown, 6144}, {260, "ffdhe_8192", CurveId::Unknown, 8192},
};

template <class Test>
const TlsGroup* FindIf(Test test) {
    const TlsGroup* group = std::find_if(std::begin(kGroups), std::end(kGroups), test);
    return group == std::end(kGroups) ? nullptr : group;
}

}  // namespace

const TlsGroup* FindGroup(std::uint16_t id) {
    return FindIf([=](const TlsGroup& group) { return group.id == id; });
}

const TlsGroup* FindGroupByName(std::string_view name) {
    constexpr std::string_view kCurve = "ecdhe_";
    return FindIf([=](const TlsGroup& group) {
        const std::string_view whole = group.name;
        // The prefix is optional for curves only: "x25519" finds ecdhe_x25519, but "2048" doesn't
        // find ffdhe_2048.
        return EqualsNoCase(whole, name) ||
               (whole.starts_with(kCurve) && EqualsNoCase(whole.substr(kCurve.size()), name));
    });
}

const TlsGroup* CurveToGroup(CurveId curve) {
    if (IsEdwardsCurve(curve)) {
        // The table has no Edwards curves, so without this step Ed25519 and Ed448 would find
        // nothing.
        curve = curve == CurveId::Ed25519 ? CurveId::X25519 : CurveId::X448;
    }
    // All finite fields carry Unknown as their curve, so without IsEcGroup() an Unknown curve
    // would give ffdhe_2048.
    return FindIf([=](const TlsGroup& group) { return group.IsEcGroup() && group.curve == curve; });
}

std::string GroupName(std::uint16_t id) {
    const TlsGroup* group = FindGroup(id);
    return group != nullptr ? std::string(group->name)
                            : "Unknown group name for id: " + std::to_string(id);
}

// The module, its slots and the session of a Pkcs11Token.
#include "pki/stores/token/Pkcs11Token.h"

#include <algorithm>

#include "pki/stores/token/SecurityKeyText.h"

using namespace pkcs11;
using namespace SecurityKeyField;

namespace {

constexpr Failure kNoToken{kTokenFailed,
                           "Can't connect to token, make sure one USB Token has been inserted."};
constexpr std::string_view kNotReopened = "Failed to load certificate: ";

template <std::size_t kSize>
std::string_view Whole(const char (&field)[kSize]) {
    return {field, kSize};
}

}  // namespace

int Pkcs11Token::CheckRv(Result result, const char* function) {
    return result == kOk ? 0
                         : ReportFailure(kTokenFailed, {"Failed to call function ", function, ": ",
                                                        DescribeResult(result)});
}

int Pkcs11Token::RequireDllPath() {
    return module_.IsLoaded() ? 0 : ReportFailure(kTokenMisused, "Please set DllPath first.");
}

int Pkcs11Token::RequireLogin() {
    RETURN_IF_ERROR(RequireDllPath());
    return session_ ? 0 : ReportFailure(kTokenMisused, "Please login first.");
}

void Pkcs11Token::Reset() {
    if (session_) {
        module_.LogoutIfLast(*session_);
        module_.C_CloseSession.call(*session_);
    }
    module_.Release();
    slot_.reset();
    session_.reset();
    pin_.Wipe();
    results_.clear();
    currentKey_ = -1;
    parameter_.clear();
    keyId_.clear();
    keyLength_ = 0;
}

int Pkcs11Token::LoadModule(std::string_view path) {
    modulePath_ = path;
    Reset();
    return modulePath_.empty() ? 0 : module_.Load(modulePath_, *this);
}

int Pkcs11Token::ListSlots(std::vector<Handle>& slots) {
    constexpr unsigned char kWithToken = 1;
    RETURN_IF_ERROR(RequireDllPath());
    Ulong count = 0;
    RETURN_IF_ERROR(Call(module_.C_GetSlotList, kWithToken, nullptr, &count));
    slots.assign(count, 0);
    if (count > 0) {
        RETURN_IF_ERROR(Call(module_.C_GetSlotList, kWithToken, slots.data(), &count));
        slots.resize(std::min<std::size_t>(count, slots.size()));
    }
    return slots.empty() ? ReportFailure(kNoToken) : 0;
}

int Pkcs11Token::Login(std::string_view pin) {
    RETURN_IF_ERROR(RequireDllPath());
    if (session_) {
        return 0;
    }
    if (!slot_) {
        return ReportFailure(kTokenMisused, "Please set the slot id first.");
    }
    RETURN_IF_ERROR(pin_.Replace(pin));
    Handle session = 0;
    RETURN_IF_ERROR(
        Call(module_.C_OpenSession, *slot_, kSerialReadWriteSession, nullptr, nullptr, &session));
    const Result result = module_.Login(session, pin_.View());
    if (result == kOk) {
        session_ = session;
    } else {
        module_.C_CloseSession.call(session);
    }
    return CheckRv(result, module_.C_Login.name);
}

int Pkcs11Token::Logout() {
    RETURN_IF_ERROR(RequireLogin());
    const Handle session = *std::exchange(session_, std::nullopt);
    const Result loggedOut = module_.LogoutIfLast(session);
    const Result closed = module_.C_CloseSession.call(session);
    RETURN_IF_ERROR(CheckRv(loggedOut, module_.C_Logout.name));
    return CheckRv(closed, module_.C_CloseSession.name);
}

int Pkcs11Token::ListSlot(Handle slot, std::string_view pin) {
    SetSlot(slot);
    RETURN_IF_ERROR(Login(pin));
    const int code = FindKeys();
    const ByteString text(LastErrorText());
    (void)Logout();  // what was read holds all the same
    return ReportResult(*this, code, text.View());
}

int Pkcs11Token::Enumerate(std::string_view modulePath, std::string_view pin) {
    std::vector<Handle> slots;
    RETURN_IF_ERROR(LoadModule(modulePath));
    RETURN_IF_ERROR(ListSlots(slots));
    std::vector<std::unique_ptr<CertStore>> keys;
    bool hasOpenedOne = false;
    int firstCode = 0;
    std::string firstText;
    for (const Handle slot : slots) {
        const int code = ListSlot(slot, pin);
        if (code == 0) {
            hasOpenedOne = true;
            std::ranges::move(results_, std::back_inserter(keys));
        } else if (firstCode == 0) {
            firstCode = code;
            firstText = LastErrorText();
        }
    }
    results_ = std::move(keys);
    return hasOpenedOne ? 0 : ReportFailure(firstCode, firstText);
}

int Pkcs11Token::DescribeSlot(KeyMaterial& fields) {
    SlotInfo slot{};
    TokenInfo token{};
    RETURN_IF_ERROR(Call(module_.C_GetSlotInfo, *slot_, &slot));
    module_.C_GetTokenInfo.call(*slot_, &token);  // one that tells nothing is known by its zeros
    const std::string slotId = std::to_string(*slot_);
    const std::pair<std::string_view, std::string_view> values[] = {
        {kModulePath, modulePath_},
        {kSlotId, slotId},
        {kSlotDescription, Whole(slot.description)},
        {kSlotManufacturer, Whole(slot.manufacturer)},
        {kHardwareVersion, Whole(slot.hardwareVersion)},
        {kFirmwareVersion, Whole(slot.firmwareVersion)},
        {kTokenLabel, Whole(token.label)},
        {kTokenManufacturer, Whole(token.manufacturer)},
        {kTokenModel, Whole(token.model)},
        {kSerialNumber, Whole(token.serialNumber)},
    };
    for (const auto& [name, value] : values) {
        RETURN_IF_ERROR(fields.AddAttribute(name, value));
    }
    return 0;
}

int Pkcs11Token::CheckSlot(const KeyMaterial& stored) {
    KeyMaterial present;
    RETURN_IF_ERROR(DescribeSlot(present));
    const auto differ = [&](std::initializer_list<std::string_view> names) {
        return std::ranges::any_of(names, [&](std::string_view name) {
            return stored.GetAttribute(name) != present.GetAttribute(name);
        });
    };
    if (stored.GetAttribute(kHardwareVersion).size() != 2 ||
        stored.GetAttribute(kFirmwareVersion).size() != 2) {
        return ReportFailure(kTokenMisused, {kNotReopened, "Invalid PKCS#11 Certificate store"});
    }
    if (differ({kSlotDescription, kSlotManufacturer, kHardwareVersion, kFirmwareVersion})) {
        return ReportFailure(kTokenMisused, {kNotReopened, "Slot is not consistent"});
    }
    if (differ({kTokenLabel, kTokenManufacturer, kTokenModel, kSerialNumber})) {
        return ReportFailure(kTokenMisused, {kNotReopened, "Token is not consistent"});
    }
    return 0;
}

int Pkcs11Token::Open(const CertStore& store) {
    if (!store.Selection().IsPkcs11Key()) {
        return ReportFailure(kTokenMisused, "Cannot load a non-PKCS#11 certificate");
    }
    // The store may be one of our results, which go with the old module.
    const KeyPtr stored = store.GetSelectedKey();
    const SecretString pin(store.GetPassword());
    RETURN_IF_ERROR(LoadModule(stored->GetAttribute(kModulePath)));
    RETURN_IF_ERROR(RequireDllPath());
    SetSlot(NumberInField(*stored, kSlotId));
    // Before the login: the PIN would use up the tries of another token in this slot.
    RETURN_IF_ERROR(CheckSlot(*stored));
    RETURN_IF_ERROR(Login(pin.View()));

    KeyPair pair;
    pair.id = stored->GetAttribute(kKeyId);
    pair.label = stored->GetAttribute(kKeyLabel);
    RETURN_IF_ERROR(FindKeyPair(pair));
    if (pair.pem != stored->GetAttribute(kPublicKeyPem)) {
        return ReportFailure(kTokenMisused, {kNotReopened, "Invalid PKCS#11 certificate store"});
    }
    if (pair.publicKey == 0) {
        return ReportFailure(kTokenMisused, {kNotReopened, "No matched Certificate found"});
    }
    ByteString text;
    RETURN_IF_ERROR(BuildSecurityKeyText(pair, text));
    RETURN_IF_ERROR(AddResult(text));
    currentKey_ = 0;
    return 0;
}

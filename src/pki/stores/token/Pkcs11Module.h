// One use of a loaded PKCS #11 module.
//
// Initialisation and login belong to the whole process, which other instances and the host itself
// may share. So the uses are counted: only the last one logs out and finalises, and none does where
// the host had initialised the module.
#pragma once

#include "pki/stores/token/Pkcs11.h"
#include "runtime/ObjectBase.h"

inline constexpr int kTokenMisused = 202;
inline constexpr int kTokenFailed = 900;

class Pkcs11Module : public pkcs11::Functions {
public:
    Pkcs11Module() = default;
    Pkcs11Module(const Pkcs11Module&) = delete;
    Pkcs11Module& operator=(const Pkcs11Module&) = delete;
    ~Pkcs11Module() { Release(); }

    // -1 when it is no library, 202 when a function is missing, 900 when it won't initialise. The
    // owner gets the text.
    [[nodiscard]] int Load(const std::string& path, ObjectBase& owner);
    void Release();
    bool IsLoaded() const { return library_ != nullptr; }

    pkcs11::Result Login(pkcs11::Handle session, std::string_view pin);
    pkcs11::Result LogoutIfLast(pkcs11::Handle session);

private:
    const char* Bind(void* library);
    pkcs11::Result Join(void* library);

    void* library_ = nullptr;
};

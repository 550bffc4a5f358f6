#include "pki/stores/token/Pkcs11Module.h"

#include <map>
#include <mutex>
#include <utility>

#include "platform/system.h"

using namespace pkcs11;

namespace {

struct Users {
    int count = 0;
    bool isInitializedByHost = false;
};

struct Registry {
    std::mutex lock;
    std::map<void*, Users> modules;  // by library, which is the same under all its paths
};

// Never destroyed: a host may release its instances while the process ends.
Registry& Modules() {
    static auto* const registry = new Registry;
    return *registry;
}

}  // namespace

// Gives the name of the first function that is missing, or null.
const char* Pkcs11Module::Bind(void* library) {
    // Some modules export nothing but this one.
    const auto getList = reinterpret_cast<Result (*)(FunctionList**)>(
        platform::FindSymbol(library, "C_GetFunctionList"));
    FunctionList* list = nullptr;
    if (getList != nullptr && getList(&list) != kOk) {
        list = nullptr;
    }
    const char* missing = nullptr;
    const auto bind = [&]<class Type>(Function<Type>& function, int place) {
        function.call =
            reinterpret_cast<Type*>(list != nullptr ? list->functions[place]
                                                    : platform::FindSymbol(library, function.name));
        if (function.call == nullptr && missing == nullptr) {
            missing = function.name;
        }
    };
#define BIND_FUNCTION(name, place, ...) bind(name, place);
    PKCS11_FUNCTIONS(BIND_FUNCTION)
#undef BIND_FUNCTION
    // The spelling stays: hosts may compare the text.
    return missing == C_UnwrapKey.name ? "C_UnWrapKey" : missing;
}

Result Pkcs11Module::Join(void* library) {
    const std::lock_guard guard(Modules().lock);
    Users& users = Modules().modules[library];
    if (users.count == 0) {
        InitializeArguments arguments{{}, kOsLockingOk, nullptr};
        Result result = C_Initialize.call(&arguments);
        if (result == kCantLock) {
            result = C_Initialize.call(nullptr);
        }
        if (result != kOk && result != kAlreadyInitialized) {
            Modules().modules.erase(library);
            return result;
        }
        users.isInitializedByHost = result == kAlreadyInitialized;
    }
    users.count++;
    return kOk;
}

int Pkcs11Module::Load(const std::string& path, ObjectBase& owner) {
    Release();
    void* library = path.find('\0') == path.npos ? platform::OpenLibrary(path.c_str()) : nullptr;
    if (library == nullptr) {
        return owner.ReportFailure(-1, "Failed to load library");
    }
    if (const char* missing = Bind(library); missing != nullptr) {
        platform::CloseLibrary(library);
        return owner.ReportFailure(kTokenMisused,
                                   {"Invalid library: Can't load ", missing, " function."});
    }
    if (const Result result = Join(library); result != kOk) {
        platform::CloseLibrary(library);
        return owner.ReportFailure(kTokenFailed,
                                   {"Failed to initialize the PKCS#11 library, ErrroCode: ",
                                    std::to_string(static_cast<int>(result)), "."});
    }
    library_ = library;
    return 0;
}

void Pkcs11Module::Release() {
    if (library_ == nullptr) {
        return;
    }
    const std::lock_guard guard(Modules().lock);
    if (Users& users = Modules().modules[library_]; --users.count == 0) {
        if (!users.isInitializedByHost) {
            C_Finalize.call(nullptr);
        }
        Modules().modules.erase(library_);
    }
    platform::CloseLibrary(std::exchange(library_, nullptr));
}

// Under the lock, so that no logout comes between another's "already logged in" and its work.
Result Pkcs11Module::Login(Handle session, std::string_view pin) {
    const std::lock_guard guard(Modules().lock);
    const Result result = C_Login.call(session, kNormalUser, pin.data(), pin.size());
    return result == kUserAlreadyLoggedIn ? kOk : result;
}

Result Pkcs11Module::LogoutIfLast(Handle session) {
    const std::lock_guard guard(Modules().lock);
    const Users& users = Modules().modules[library_];
    return users.count == 1 && !users.isInitializedByHost ? C_Logout.call(session) : kOk;
}

/*
 * Authenticates a client or a server through GSS-API, whose functions are bound at run time.
 * Acquire turns a package name and an account into a credential; Step then trades tokens with the
 * other side until the exchange is complete, after which Wrap, Unwrap, Sign and GetClientName work
 * on its context. All of them share one State, where Check and Require record the latest failure
 * for Status and Message. Small owners release what the library allocates, and plain descriptors
 * lend it the caller's bytes for a call.
 */
#include "platform/security/auth.h"

#include <algorithm>

#include <gssapi/gssapi.h>
#include <gssapi/gssapi_ext.h>
#include <krb5.h>
#include <strings.h>

#include "platform/security/SystemLibrary.h"

namespace platform {
namespace {

// The one list behind both the fields of Functions and the lookups in Bind, so a function added
// here is declared and bound together. Each name must be declared by the headers above and be
// exported under the same spelling.
#define SECURITY_FUNCTIONS(EACH)         \
    EACH(gss_accept_sec_context)         \
    EACH(gss_acquire_cred)               \
    EACH(gss_acquire_cred_with_password) \
    EACH(gss_delete_sec_context)         \
    EACH(gss_display_name)               \
    EACH(gss_display_status)             \
    EACH(gss_get_mic)                    \
    EACH(gss_import_name)                \
    EACH(gss_init_sec_context)           \
    EACH(gss_inquire_context)            \
    EACH(gss_release_buffer)             \
    EACH(gss_release_cred)               \
    EACH(gss_release_name)               \
    EACH(gss_unwrap)                     \
    EACH(gss_wrap)                       \
    EACH(krb5_free_context)              \
    EACH(krb5_free_default_realm)        \
    EACH(krb5_get_default_realm)         \
    EACH(krb5_init_context)

struct Functions {
// The leading :: picks the header's declaration, whose type the field of the same name takes over.
#define DECLARE(name) decltype(&::name) name = nullptr;
    SECURITY_FUNCTIONS(DECLARE)
#undef DECLARE
};

bool Bind(void* library, Functions& functions) {
// Expands to a chain of && behind the true in Bind, which stops at the first function that isn't
// found. One missing function thus makes the whole library count as missing.
#define BIND(name) &&BindSymbol(library, #name, functions.name)
    return true SECURITY_FUNCTIONS(BIND);
#undef BIND
}

// Null as long as loading fails, and tried again at the next call. After one success it stays
// non-null, so whoever holds a handle from the library can call through this without a test;
// everybody else asks HasSecurityLibrary first.
const Functions* Library() {
    static constinit SystemLibrary<Functions> library("libgssapi_krb5.so.2", Bind);
    return library.Load();
}

// Object identifiers, as the content of their DER element.
constexpr std::string_view kKerberos = "\x2A\x86\x48\x86\xF7\x12\x01\x02\x02";
constexpr std::string_view kNtlm = "\x2B\x06\x01\x04\x01\x82\x37\x02\x02\x0A";
constexpr std::string_view kUserName = "\x2A\x86\x48\x86\xF7\x12\x01\x02\x01\x01";
constexpr std::string_view kHostBasedName = "\x2A\x86\x48\x86\xF7\x12\x01\x02\x01\x04";
constexpr std::string_view kPrincipalName = "\x2A\x86\x48\x86\xF7\x12\x01\x02\x02\x01";

constexpr struct {
    std::string_view package;  // in lower case
    std::string_view oid;
} kMechanisms[] = {
    {"negotiate", "\x2B\x06\x01\x05\x05\x02"},
    {"kerberos", kKerberos},
    {"ntlm", kNtlm},
};

// Setting bit 0x20 turns an ASCII capital into its small letter, as 'N' (0x4E) into 'n' (0x6E), so
// only the caller's text needs it. An unknown package gives an empty view, which AcquireFor
// refuses as a bad mechanism.
std::string_view FindMechanism(std::string_view package) {
    for (const auto& row : kMechanisms) {
        if (std::ranges::equal(package, row.package, {}, [](char c) { return c | 0x20; })) {
            return row.oid;
        }
    }
    return {};
}

// The library's structures have no const, but it does not write through these.
gss_OID_desc AsOid(std::string_view bytes) {
    return {static_cast<OM_uint32>(bytes.size()), const_cast<char*>(bytes.data())};
}
// Borrows the bytes: the text behind the view has to outlive the call that gets the descriptor.
gss_buffer_desc AsBuffer(std::string_view bytes) {
    return {bytes.size(), const_cast<char*>(bytes.data())};
}

// Bytes that the library has allocated.
struct OwnedBuffer : gss_buffer_desc {
    OwnedBuffer() : gss_buffer_desc{0, nullptr} {}
    OwnedBuffer(const OwnedBuffer&) = delete;
    ~OwnedBuffer() {
        OM_uint32 minor;
        Library()->gss_release_buffer(&minor, this);
    }
    std::string_view Bytes() const { return {static_cast<const char*>(value), length}; }
    // Some mechanisms count the terminator of a text.
    std::string_view Text() const { return Bytes().substr(0, Bytes().find('\0')); }
};

// Holds an imported name under the same condition as OwnedBuffer. Left at GSS_C_NO_NAME, it stands
// for the default identity when credentials are acquired.
struct OwnedName {
    OwnedName() = default;
    OwnedName(const OwnedName&) = delete;
    ~OwnedName() {
        OM_uint32 minor;
        Library()->gss_release_name(&minor, &handle);
    }
    gss_name_t handle = GSS_C_NO_NAME;
};

struct TypedName {
    std::string text;
    std::string_view type;
};

TypedName NameOfAccount(const SecurityContext::Account& account, bool ntlm) {
    const std::string user(account.user), domain(account.domain);
    if (domain.empty()) {
        return {user, kUserName};
    }
    if (ntlm) {
        return {domain + '\\' + user, kUserName};
    }
    return {user.find('@') == user.npos ? user + '@' + domain : user, kUserName};
}

// "web" becomes "host@web", and "HTTP@web" stays as it is. "HTTP/web" becomes "HTTP@web".
// "HTTP/web@REALM" stays whole as a principal, except for NTLM, which has no realms and gets
// "HTTP@web".
TypedName NameOfTarget(std::string_view target, bool ntlm) {
    const std::size_t slash = target.find('/'), at = target.find('@');
    if (slash == target.npos || at < slash) {
        // A host alone is refused.
        return {(at == target.npos ? "host@" : "") + std::string(target), kHostBasedName};
    }
    if (at != target.npos && !ntlm) {
        return {std::string(target), kPrincipalName};
    }
    // Here the slash comes before any '@', so its index is still valid after the realm is cut off.
    // Without an '@' the cut takes the whole target.
    std::string text(target.substr(0, at));
    text[slash] = '@';
    return {text, kHostBasedName};
}

// Fetches the first message for the code. When the library has none, the buffer stays empty and so
// does the result, which Check uses to fall back from one kind of code to the other.
std::string DescribeStatus(OM_uint32 status, int kind) {
    OM_uint32 minor, position = 0;
    OwnedBuffer text;
    Library()->gss_display_status(&minor, status, kind, GSS_C_NO_OID, &position, &text);
    return std::string(text.Text());
}

}  // namespace

bool HasSecurityLibrary() {
    return Library() != nullptr;
}

std::uint32_t GetDefaultRealm(std::string& realm) {
    if (!HasSecurityLibrary()) {
        return 0xFFFFFFFF;
    }
    krb5_context context = nullptr;
    krb5_error_code code = Library()->krb5_init_context(&context);
    if (code == 0) {
        char* name = nullptr;
        // The name belongs to the library and is released with the same context, hence before the
        // context itself. The caller's string is written on success alone.
        code = Library()->krb5_get_default_realm(context, &name);
        if (code == 0) {
            realm = name;
            Library()->krb5_free_default_realm(context, name);
        }
        Library()->krb5_free_context(context);
    }
    return static_cast<std::uint32_t>(code);
}

std::string RealmOfDomain(const std::string& domain) {
    std::string realm;
    if (GetDefaultRealm(realm) == 0) {
        // With the default realm "EXAMPLE.COM", both "example.com" and "example" answer
        // "EXAMPLE.COM", in the realm's own case, which matters because Kerberos realms are
        // case-sensitive. A realm without a dot yields the same name twice.
        for (const std::string& name : {realm, realm.substr(0, realm.find('.'))}) {
            if (strcasecmp(name.c_str(), domain.c_str()) == 0) {
                return realm;
            }
        }
    }
    return domain;
}

struct SecurityContext::State {
    // Points at the constants above and owns nothing. The client hands it over at each step, so
    // its bytes must last as long as the exchange.
    gss_OID_desc mechanism{};
    bool ntlm = false;
    bool serverSide = false;
    bool complete = false;
    gss_cred_id_t credentials = GSS_C_NO_CREDENTIAL;
    gss_ctx_id_t context = GSS_C_NO_CONTEXT;
    OM_uint32 minor = 0;  // of the latest call
    OM_uint32 status = 0;
    std::string message;

    // Keeps what there is to say about a status other than success.
    bool Check(OM_uint32 major) {
        // Everything but plain success counts as a failure here, even GSS_S_CONTINUE_NEEDED, which
        // Step therefore handles itself. A success leaves the status and message of an earlier
        // failure in place, so they mean something only after a false.
        if (major == GSS_S_COMPLETE) {
            return true;
        }
        status = major;
        message.clear();
        // The mechanism's own code is the more exact one and goes first; the general status is
        // described when that gives no words. Without the library the message stays empty, and the
        // status has to do.
        if (HasSecurityLibrary() && minor != 0) {
            message = DescribeStatus(minor, GSS_C_MECH_CODE);
        }
        if (HasSecurityLibrary() && message.empty()) {
            message = DescribeStatus(major, GSS_C_GSS_CODE);
        }
        return false;
    }
    bool Require(bool condition, OM_uint32 otherwise) {
        // These failures come from this class and not from a call, so the minor code of an earlier
        // call must not be described as their cause.
        minor = 0;
        return condition || Check(otherwise);
    }
    bool Import(const TypedName& name, OwnedName& imported) {
        gss_buffer_desc text = AsBuffer(name.text);
        gss_OID_desc type = AsOid(name.type);
        return Check(Library()->gss_import_name(&minor, &text, &type, &imported.handle));
    }
};

SecurityContext::SecurityContext() : state_(std::make_unique<State>()) {}

SecurityContext::~SecurityContext() {
    DeleteContext();
    FreeCredentials();
}

bool SecurityContext::Acquire(std::string_view package, const Account& account, bool serverSide) {
    const std::string_view oid = FindMechanism(package);
    if (account.domain.empty() || oid == kNtlm) {
        return AcquireFor(oid, account, serverSide);
    }
    // The account below only borrows this string, which therefore has to live until the last
    // AcquireFor returns.
    const std::string realm = RealmOfDomain(std::string(account.domain));
    const Account inRealm{account.user, realm, account.password};
    // Negotiate ends with NTLM where there is no ticket, and NTLM wants the domain as it is.
    const bool takesRealm =
        oid == kKerberos || realm == account.domain || AcquireFor(kKerberos, inRealm, serverSide);
    // The trial above may have left a Kerberos credential, which this call frees before it
    // acquires the one to keep. For domain "corp" and default realm "CORP.EXAMPLE.COM", Negotiate
    // uses the realm if the trial worked and "corp" if not. A failed trial leaves its status
    // behind even when this succeeds.
    return AcquireFor(oid, takesRealm ? inRealm : account, serverSide);
}

bool SecurityContext::AcquireFor(std::string_view oid, const Account& account, bool serverSide) {
    State& s = *state_;
    // Goes first, so that a failure on any path below leaves no credential and Step refuses to go
    // on. A context from an earlier exchange is not touched; DeleteContext ends that.
    FreeCredentials();
    // The order matters: nothing below may call the library before it is known to be there.
    if (!s.Require(HasSecurityLibrary(), GSS_S_UNAVAILABLE) ||
        !s.Require(!oid.empty(), GSS_S_BAD_MECH)) {
        return false;
    }
    s.mechanism = AsOid(oid);
    s.ntlm = oid == kNtlm;
    s.serverSide = serverSide;

    OwnedName name;
    if (!account.user.empty() && !s.Import(NameOfAccount(account, s.ntlm), name)) {
        return false;
    }
    // Limits the credential to this one mechanism, where the library would otherwise choose a set
    // of its own.
    gss_OID_set_desc mechanisms{1, &s.mechanism};
    const gss_cred_usage_t usage = serverSide ? GSS_C_ACCEPT : GSS_C_INITIATE;
    // A password without a user is ignored, and the default identity is taken.
    if (account.user.empty() || account.password.empty()) {
        return s.Check(Library()->gss_acquire_cred(&s.minor, name.handle, GSS_C_INDEFINITE,
                                                   &mechanisms, usage, &s.credentials, nullptr,
                                                   nullptr));
    }
    gss_buffer_desc password = AsBuffer(account.password);
    return s.Check(Library()->gss_acquire_cred_with_password(&s.minor, name.handle, &password,
                                                             GSS_C_INDEFINITE, &mechanisms, usage,
                                                             &s.credentials, nullptr, nullptr));
}

bool SecurityContext::HasCredentials() const {
    return state_->credentials != GSS_C_NO_CREDENTIAL;
}

void SecurityContext::FreeCredentials() {
    if (HasCredentials()) {
        Library()->gss_release_cred(&state_->minor, &state_->credentials);
        // Set here as well, so that HasCredentials is false whatever the release answered, and a
        // second call does nothing.
        state_->credentials = GSS_C_NO_CREDENTIAL;
    }
}

bool SecurityContext::Step(const Request& request, std::string_view input, std::string& output) {
    State& s = *state_;
    // The library would take the logged-on user in place of an account that was refused.
    if (!s.Require(HasCredentials(), GSS_S_NO_CRED)) {
        return false;
    }
    // The zeroed address fields mean that no addresses are given, so only the application data is
    // compared.
    gss_channel_bindings_struct bindings{};
    bindings.application_data = AsBuffer(request.channelBindings);
    auto* const bindingsOrNone = request.channelBindings.empty() ? nullptr : &bindings;
    gss_buffer_desc received = AsBuffer(input);
    OwnedBuffer token;
    OM_uint32 major;
    // The context handle starts as GSS_C_NO_CONTEXT, which tells either function to begin an
    // exchange; it is then updated in place for the next step. The server side reads nothing of
    // the request but its bindings.
    if (s.serverSide) {
        major = Library()->gss_accept_sec_context(&s.minor, &s.context, s.credentials, &received,
                                                  bindingsOrNone, nullptr, nullptr, &token, nullptr,
                                                  nullptr, nullptr);
    } else {
        OwnedName target;
        // The name is imported anew at each step, so a client must give the same target throughout
        // an exchange.
        if (!s.Import(NameOfTarget(request.target, s.ntlm), target)) {
            return false;
        }
        const OM_uint32 flags = (request.mutual ? GSS_C_MUTUAL_FLAG : 0) |
                                (request.integrity ? GSS_C_INTEG_FLAG : 0) |
                                (request.delegation ? GSS_C_DELEG_FLAG : 0);
        major = Library()->gss_init_sec_context(&s.minor, s.credentials, &s.context, target.handle,
                                                &s.mechanism, flags, 0, bindingsOrNone, &received,
                                                nullptr, &token, nullptr, nullptr);
    }
    s.complete = major == GSS_S_COMPLETE;
    // Set before the result is judged, because a failed step can also produce a token, one that
    // tells the other side of the error.
    output = token.Bytes();
    return major == GSS_S_CONTINUE_NEEDED || s.Check(major);
}

bool SecurityContext::HasContext() const {
    return state_->context != GSS_C_NO_CONTEXT;
}

bool SecurityContext::IsComplete() const {
    return state_->complete;
}

// Keeps the credential, so the next Step begins a fresh exchange with the same account.
void SecurityContext::DeleteContext() {
    if (HasContext()) {
        Library()->gss_delete_sec_context(&state_->minor, &state_->context, GSS_C_NO_BUFFER);
        state_->context = GSS_C_NO_CONTEXT;
    }
    state_->complete = false;
}

bool SecurityContext::Wrap(std::string_view data, bool encrypt, std::string& output) {
    State& s = *state_;
    if (!s.Require(HasContext(), GSS_S_NO_CONTEXT)) {
        return false;
    }
    gss_buffer_desc input = AsBuffer(data);
    OwnedBuffer token;
    int encrypted = 0;
    // The library may succeed with integrity protection alone. When encryption was asked for, that
    // counts as a failure, and the readable token never reaches the output.
    if (!s.Check(Library()->gss_wrap(&s.minor, s.context, encrypt, GSS_C_QOP_DEFAULT, &input,
                                     &encrypted, &token)) ||
        !s.Require(encrypted != 0 || !encrypt, GSS_S_UNAVAILABLE)) {
        return false;
    }
    output = token.Bytes();
    return true;
}

bool SecurityContext::Unwrap(std::string_view token, std::string& data, bool& wasEncrypted) {
    State& s = *state_;
    if (!s.Require(HasContext(), GSS_S_NO_CONTEXT)) {
        return false;
    }
    gss_buffer_desc input = AsBuffer(token);
    OwnedBuffer plain;
    int encrypted = 0;
    if (!s.Check(Library()->gss_unwrap(&s.minor, s.context, &input, &plain, &encrypted, nullptr))) {
        return false;
    }
    data = plain.Bytes();
    // A token that was merely signed is accepted too; the caller has to look at this flag if it
    // insists on secrecy.
    wasEncrypted = encrypted != 0;
    return true;
}

// The signature stands apart from the data, which the other side must get separately to check it.
bool SecurityContext::Sign(std::string_view data, std::string& signature) {
    State& s = *state_;
    if (!s.Require(HasContext(), GSS_S_NO_CONTEXT)) {
        return false;
    }
    gss_buffer_desc input = AsBuffer(data);
    OwnedBuffer token;
    if (!s.Check(Library()->gss_get_mic(&s.minor, s.context, GSS_C_QOP_DEFAULT, &input, &token))) {
        return false;
    }
    signature = token.Bytes();
    return true;
}

bool SecurityContext::GetClientName(std::string& name) {
    State& s = *state_;
    if (!s.Require(HasContext(), GSS_S_NO_CONTEXT)) {
        return false;
    }
    OwnedName client;
    OwnedBuffer text;
    // The first name that the library reports is the initiator's, so on the client side this is
    // the own account. The owner releases it even when it can't be displayed.
    if (!s.Check(Library()->gss_inquire_context(&s.minor, s.context, &client.handle, nullptr,
                                                nullptr, nullptr, nullptr, nullptr, nullptr)) ||
        !s.Check(Library()->gss_display_name(&s.minor, client.handle, &text, nullptr))) {
        return false;
    }
    name = text.Text();
    return true;
}

std::uint32_t SecurityContext::Status() const {
    return state_->status;
}

const std::string& SecurityContext::Message() const {
    return state_->message;
}

}  // namespace platform

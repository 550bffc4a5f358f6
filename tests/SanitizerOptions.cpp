// Options of the sanitizers for every test program, however it is started. The environment
// (ASAN_OPTIONS and its like) overrides them.

#define OPTIONS_HOOK extern "C" __attribute__((visibility("default"), used)) const char*

// Oversized requests answer null, as they do without a sanitizer: the library has to cope. The
// small quarantine leaves the fuzz targets room below their memory limit.
#define ADDRESS_OPTIONS                                         \
    "allocator_may_return_null=1:check_initialization_order=1:" \
    "detect_stack_use_after_return=1:strict_string_checks=1:quarantine_size_mb=64"

// Defined in programs that use peers/Kdc.h or auth/GssAcceptor.h.
extern "C" __attribute__((weak)) const char kUsesSystemMechanisms;

// The system's NTLM mechanism leaks what it fetches from libcrypto. Only the slow unwinder can tell
// that from a leak of ours.
OPTIONS_HOOK __asan_default_options() {
    return &kUsesSystemMechanisms == nullptr ? ADDRESS_OPTIONS
                                             : ADDRESS_OPTIONS
               ":fast_unwind_on_malloc=0:print_suppressions=0";
}

OPTIONS_HOOK __lsan_default_suppressions() {
    return "leak:gssntlmssp.so\n";
}

// It also gives strndup names without a terminator. That is sound, but the
// strict check looks for one.
OPTIONS_HOOK __asan_default_suppressions() {
    return "interceptor_via_lib:gssntlmssp.so\n";
}

OPTIONS_HOOK __tsan_default_options() {
    return "allocator_may_return_null=1:second_deadlock_stack=1";
}

OPTIONS_HOOK __ubsan_default_options() {
    return "print_stacktrace=1";
}

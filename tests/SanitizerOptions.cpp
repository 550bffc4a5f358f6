// Options of the sanitizers for every test program, however it is started. The environment
// (ASAN_OPTIONS and its like) overrides them.

#define OPTIONS_HOOK extern "C" __attribute__((visibility("default"), used)) const char*

// Oversized requests answer null, as they do without a sanitizer: the library has to cope. The
// small quarantine leaves the fuzz targets room below their memory limit.
OPTIONS_HOOK __asan_default_options() {
    return "allocator_may_return_null=1:check_initialization_order=1:"
           "detect_stack_use_after_return=1:strict_string_checks=1:quarantine_size_mb=64";
}

OPTIONS_HOOK __tsan_default_options() {
    return "allocator_may_return_null=1:second_deadlock_stack=1";
}

OPTIONS_HOOK __ubsan_default_options() {
    return "print_stacktrace=1";
}

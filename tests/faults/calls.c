/* The program's symbols come before those of the C library, so the shared library calls these. */
#define _GNU_SOURCE
#include "faults/calls.h"

#include <dirent.h>
#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <netdb.h>
#include <stdarg.h>
#include <stdlib.h>
#include <string.h>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/random.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

/* Makes chosen system calls and allocations fail while a test runs, and only for calls that come
   from the library under test. Each wrapper below bears the name of a C library function and asks
   fails_now whether its turn has come; if so it reports an error, and otherwise it hands the call
   to the real function. What is to fail stands in `planned`, which the wrappers share in whatever
   thread they run. `left` and `more` have to be in place before `counts` is switched on for a
   kind, since from then on each matching call counts down. */
struct PlannedFailure planned;

/* The cheap test of `counts` comes first, so calls that nobody counts don't pay for dladdr. The
   caller's address is then traced to the file it was loaded from. A call from the test program or
   another library returns 0 before the countdown, so it uses up no turn. */
int fails_now(int kind, const void* caller, const char* name) {
    Dl_info place;
    if (__atomic_load_n(&planned.counts[kind], __ATOMIC_RELAXED) == 0 ||
        dladdr(caller, &place) == 0 || strstr(place.dli_fname, "libquorveledi") == NULL) {
        return 0;
    }
    /* The atomic decrement gives each call a number of its own, so two threads cannot both reach
       0. With left = 3 and more = 1, successive calls get 2, 1, 0, -1 and -2: the third and fourth
       fail, and the fifth passes again. */
    const int left = __atomic_sub_fetch(&planned.left[kind], 1, __ATOMIC_RELAXED);
    if (left > 0 || left < -planned.more) {
        return 0;
    }
    /* Failures behind the first leave the name alone, so it stays that of the call that began the
       trouble. The callers here pass string literals, so the pointer stays valid. */
    if (left == 0) {
        planned.failed = name;
    }
    return 1;
}

/* A macro, because the return address must be taken in the wrapper itself. Taken inside fails_now,
   it would point into the wrapper, and no call would seem to come from the library. */
#define FAILS(name) fails_now(kSystemCalls, __builtin_return_address(0), #name)

/* A connection that fails once is gone for both sides. */
static int reset(int fd) {
    /* shutdown acts on the connection and not just on this descriptor, so the peer notices too.
       The descriptor stays open, and its owner still has to close it. */
    shutdown(fd, SHUT_RDWR);
    return ECONNRESET;
}

/* `parameters` and `arguments` are lists in parentheses, pasted behind the name to form the
   definition and the call. RTLD_NEXT finds the definition behind this one; a plain lookup could
   find the wrapper again and recurse. `error` is pasted into the failing branch alone, so an
   expression such as reset(fd) has its effect only when the call is to fail. */
#define DEFINE(type, name, parameters, arguments, error, failure)         \
    __attribute__((visibility("default"))) type name parameters {         \
        static type(*next) parameters;                                    \
        if (next == NULL) {                                               \
            next = (type(*) parameters)dlsym(RTLD_NEXT, #name);           \
        }                                                                 \
        return FAILS(name) ? (errno = (error), failure) : next arguments; \
    }

/* A planned failure in this list never reaches the real function, so nothing on disk changes. Two
   failure values differ from the usual -1 or NULL: posix_fallocate returns the error number
   itself, and getaddrinfo returns EAI_SYSTEM, which sends its caller to errno. */
DEFINE(int, fstat, (int fd, struct stat* s), (fd, s), EIO, -1)
DEFINE(int, stat, (const char* path, struct stat* s), (path, s), EIO, -1)
DEFINE(int, lstat, (const char* path, struct stat* s), (path, s), EIO, -1)
DEFINE(int, statx, (int fd, const char* path, int flags, unsigned mask, struct statx* s),
       (fd, path, flags, mask, s), EIO, -1)
DEFINE(int, fsync, (int fd), (fd), EIO, -1)
DEFINE(int, syncfs, (int fd), (fd), EIO, -1)
DEFINE(int, ftruncate, (int fd, off_t size), (fd, size), EIO, -1)
DEFINE(int, posix_fallocate, (int fd, off_t at, off_t size), (fd, at, size), ENOSPC, ENOSPC)
DEFINE(int, fallocate, (int fd, int mode, off_t at, off_t size), (fd, mode, at, size), ENOSPC, -1)
DEFINE(off_t, lseek, (int fd, off_t offset, int origin), (fd, offset, origin), EIO, -1)
DEFINE(int, fchmod, (int fd, mode_t mode), (fd, mode), EPERM, -1)
DEFINE(int, fchown, (int fd, uid_t user, gid_t group), (fd, user, group), EPERM, -1)
DEFINE(int, flock, (int fd, int operation), (fd, operation), ENOLCK, -1)
DEFINE(int, mkdir, (const char* path, mode_t mode), (path, mode), ENOSPC, -1)
DEFINE(int, unlink, (const char* path), (path), EIO, -1)
DEFINE(int, rename, (const char* from, const char* to), (from, to), EIO, -1)
DEFINE(int, renameat2, (int fd, const char* from, int toFd, const char* to, unsigned flags),
       (fd, from, toFd, to, flags), EIO, -1)
DEFINE(int, link, (const char* from, const char* to), (from, to), ENOSPC, -1)
DEFINE(int, linkat, (int fd, const char* from, int toFd, const char* to, int flags),
       (fd, from, toFd, to, flags), ENOSPC, -1)
DEFINE(ssize_t, read, (int fd, void* out, size_t size), (fd, out, size), EIO, -1)
DEFINE(ssize_t, pread, (int fd, void* out, size_t size, off_t at), (fd, out, size, at), EIO, -1)
DEFINE(ssize_t, write, (int fd, const void* bytes, size_t size), (fd, bytes, size), ENOSPC, -1)
DEFINE(DIR*, opendir, (const char* path), (path), EMFILE, NULL)
DEFINE(struct dirent*, readdir, (DIR * folder), (folder), EIO, NULL)
DEFINE(char*, getcwd, (char* out, size_t size), (out, size), ENOMEM, NULL)
DEFINE(char*, realpath, (const char* path, char* out), (path, out), ENOMEM, NULL)
DEFINE(void*, dlopen, (const char* path, int flags), (path, flags), EMFILE, NULL)
DEFINE(ssize_t, getrandom, (void* out, size_t size, unsigned flags), (out, size, flags), EPERM, -1)

DEFINE(int, socket, (int family, int type, int protocol), (family, type, protocol), EMFILE, -1)
DEFINE(int, connect, (int fd, const struct sockaddr* to, socklen_t size), (fd, to, size),
       ECONNREFUSED, -1)
DEFINE(int, accept4, (int fd, struct sockaddr* from, socklen_t* size, int flags),
       (fd, from, size, flags), EMFILE, -1)
DEFINE(ssize_t, recv, (int fd, void* out, size_t size, int flags), (fd, out, size, flags),
       reset(fd), -1)
DEFINE(ssize_t, recvmsg, (int fd, struct msghdr* message, int flags), (fd, message, flags),
       reset(fd), -1)
DEFINE(ssize_t, send, (int fd, const void* bytes, size_t size, int flags), (fd, bytes, size, flags),
       reset(fd), -1)
DEFINE(ssize_t, sendmsg, (int fd, const struct msghdr* message, int flags), (fd, message, flags),
       reset(fd), -1)
DEFINE(int, epoll_create1, (int flags), (flags), EMFILE, -1)
DEFINE(int, epoll_ctl, (int fd, int operation, int of, struct epoll_event* event),
       (fd, operation, of, event), ENOMEM, -1)
DEFINE(int, eventfd, (unsigned value, int flags), (value, flags), EMFILE, -1)
DEFINE(int, getaddrinfo,
       (const char* node, const char* service, const struct addrinfo* hints, struct addrinfo** out),
       (node, service, hints, out), EMFILE, EAI_SYSTEM)

__attribute__((visibility("default"))) int open(const char* path, int flags, ...) {
    /* The optional argument keeps DEFINE from forwarding this one: the mode has to be taken out
       and passed on by name. Where 0 stands in for it, the real open ignores it, as no file is
       created. */
    static int (*next)(const char*, int, ...);
    if (next == NULL) {
        next = (int (*)(const char*, int, ...))dlsym(RTLD_NEXT, "open");
    }
    va_list arguments;
    va_start(arguments, flags);
    const mode_t mode = (flags & (O_CREAT | O_TMPFILE)) != 0 ? va_arg(arguments, mode_t) : 0;
    va_end(arguments);
    return FAILS(open) ? (errno = EMFILE, -1) : next(path, flags, mode);
}

/* The descriptor is gone all the same, and what was written may be lost. */
__attribute__((visibility("default"))) int close(int fd) {
    static int (*next)(int);
    if (next == NULL) {
        next = (int (*)(int))dlsym(RTLD_NEXT, "close");
    }
    /* The real close comes first, even if a failure is reported afterwards. Otherwise each planned
       failure would leak a descriptor, as callers on Linux must not close it a second time. */
    const int result = next(fd);
    return FAILS(close) ? (errno = EIO, -1) : result;
}

/* Sanitizers bring an allocator of their own. */
#ifndef SANITIZED
extern void* __libc_malloc(size_t size);
extern void* __libc_realloc(void* block, size_t size);

/* Calls the C library's inner function directly, since dlsym may allocate and would end up here
   again. free needs no wrapper, because the blocks still come from the usual allocator. */
__attribute__((visibility("default"))) void* malloc(size_t size) {
    return fails_now(kAllocations, __builtin_return_address(0), "malloc") ? NULL
                                                                          : __libc_malloc(size);
}
/* On a planned failure the old block is neither moved nor freed, as realloc promises, so the
   caller still owns it. */
__attribute__((visibility("default"))) void* realloc(void* block, size_t size) {
    return fails_now(kAllocations, __builtin_return_address(0), "realloc")
               ? NULL
               : __libc_realloc(block, size);
}
#endif

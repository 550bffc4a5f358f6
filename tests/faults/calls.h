/* What the functions in calls.c share with FailingCalls.cpp. */
#ifndef FAULTS_CALLS_H
#define FAULTS_CALLS_H

#include <stddef.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { kSystemCalls, kAllocations, kCallKinds };

struct PlannedFailure {
    int counts[kCallKinds]; /* whether calls of this kind are counted now */
    int left[kCallKinds];   /* the call that takes it to 0 fails */
    int more;               /* and so many behind it */
    const char* failed;     /* the function that did, or null */
};
extern struct PlannedFailure planned;

/* Whether the call from this place in the program's memory is the one to fail. */
int fails_now(int kind, const void* caller, const char* name);

#ifdef __cplusplus
}
#endif

#endif

// Stores and keys of the user and the machine in a folder of the test.
#pragma once

#include <cstdlib>

#include "TempFolder.h"
#include "platform/security/credentials.h"

class OwnStores : public TempFolder {
public:
    OwnStores() {
        setenv("XDG_DATA_HOME", At("user").c_str(), 1);
        platform::MoveMachineStateFolder(At("machine"));
    }
};

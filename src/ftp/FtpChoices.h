// What the host has chosen for an FTP session, besides what every network client has. Each
// operation works on a copy.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "ftp/FtpListing.h"
#include "net/RemoteFolder.h"
#include "runtime/SecretString.h"
#include "runtime/io/HostStream.h"

struct FtpChoices {
    static constexpr int kAscii = 1, kBinary = 2;

    // --- The session ---
    std::string user;
    std::shared_ptr<const SecretString> password;  // null for none
    std::string account;
    std::string virtualHostName;
    RemoteFolder remotePath;
    int transferMode = 0;  // other values than the two are binary, unless the host sends a TYPE
    bool singleLineCommandResponse = false;
    bool useOldAuthSsl = false;
    bool useClearChannel = false;
    bool useClearDataChannel = false;
    bool useProtWhenImplicit = true;

    // --- Data connections ---
    bool passive = true;
    bool useEpsv = false;
    bool useEprt = false;
    bool autoSelectDataIp = true;
    bool useRemoteHostAddressForPassive = false;
    bool blockConnectOnPasv = false;
    bool reuseControlSession = true;
    bool reuseDataSessions = true;
    bool ResumesControlSession() const { return reuseControlSession && reuseDataSessions; }
    std::string activeModeIp;
    std::string activeModePortAddress;
    std::string portRange;
    int portRangeLastPort = 0;
    int dataLocalPort = 0;

    // --- Transfers ---
    std::string remoteFile;
    std::string localFile;
    std::string startByte;
    // Borrowed.
    HostStream* downloadStream = nullptr;
    HostStream* uploadStream = nullptr;
    bool overwrite = false;
    bool appendToLocalFile = false;
    bool preserveFileTime = false;
    bool calculatePercentDone = true;
    bool useModeZ = false;
    int modeZLevel = 7;
    bool realTimeUpload = false;
    int realTimeAgeLimitSeconds = 1;
    int dataBufferSize = 0;       // as set
    int uploadBlockSize = 16000;  // between two Transfer events
    std::string fileTimeFormat{"M/d/yyyy hh:mm:ss tt"};

    // --- Listings ---
    bool useMlsd = false;
    bool useMlst = false;
    ListingFilter listingFilter;
};

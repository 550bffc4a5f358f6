// An HTTP server on loopback that keeps the bytes of each request. It is also the way through a
// proxy to itself, and an AS2 partner that answers with unsigned receipts.
#pragma once

#include "components/whole/UsedInstance.h"

std::unique_ptr<OtherSide> StartHttpOtherSide();

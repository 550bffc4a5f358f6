// The list "AllowedClients": patterns of addresses and names of hosts, separated by commas. Blanks
// belong to the entries.
#pragma once

#include <string_view>

#include "platform/network/address.h"

// An empty list allows everybody. Names are looked up now, which blocks.
bool IsClientAllowed(std::string_view allowedClients, const platform::Address& client);

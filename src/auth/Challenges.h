// The challenges in the value of a WWW-Authenticate or Proxy-Authenticate header, which may hold
// several: Basic realm="a", Negotiate, Digest realm="b", nonce="c"
#pragma once

#include <string_view>

struct AuthChallenge {
    std::string_view scheme;
    std::string_view data;  // a token or parameters; it may be empty
};

// Takes the first one off the value; the scheme is empty when nothing is left.
AuthChallenge TakeChallenge(std::string_view& value);

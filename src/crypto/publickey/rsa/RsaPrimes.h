// The private operation of RSA through the two primes, four times as fast as without them.
#pragma once

#include "crypto/publickey/KeyParts.h"
#include "crypto/publickey/bignum/Montgomery.h"

// power = message^D modulo P * Q, which fills as many limbs as `power` has. Needs odd primes above
// 1 and all five parts that go with them, without zero bytes in front. Parts that don't belong
// together give a wrong result.
void PowerThroughPrimes(const RsaKeyParts& key, const LimbVector& message, LimbVector& power);

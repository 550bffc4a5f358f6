// The digests and MACs of the Encoder: pass MakeDigestCodec to its constructor.
#pragma once

#include <memory>

#include "runtime/codec/Codec.h"

// A codec that gives the raw digest of its whole input, or the MAC when there is a key.
std::unique_ptr<Codec> MakeDigestCodec(int algorithm, const ByteString* hmacKey);

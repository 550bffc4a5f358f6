// What readers, writers and stores need to know about keys of any kind.
#pragma once

#include <memory>

#include "crypto/publickey/KeyMaterial.h"

// A complete key, which stores and their copies share.
using KeyPtr = std::shared_ptr<const KeyMaterial>;

// As KeyMaterial::CompletePublicParts, for keys out of files: 271 for numbers so long that
// computing with them would block the thread, and for a curve's key whose halves don't fit.
[[nodiscard]] int CompleteReadKey(KeyMaterial& key);
[[nodiscard]] int CompleteReadKey(DsaKeyParts& parts);

// Stored keys are shared and never change, so writers work on a completed copy.
[[nodiscard]] int CopyCompleted(const KeyMaterial& key, KeyMaterial& copy);
// The same for private key files: 290 for a key without its private part, or one that can't be
// completed.
[[nodiscard]] int CopyCompletedPrivate(const KeyMaterial& key, KeyMaterial& copy);

// Whether two complete keys are halves of one pair, or the same key.
bool HaveSamePublicKey(const KeyMaterial& left, const KeyMaterial& right);

// Room for all parts of the key as text, with their names. A buffer that gets a private key
// reserves it first, since growing would leave copies behind.
std::int64_t RoomForKey(const RsaKeyParts& parts);
std::int64_t RoomForKey(const DsaKeyParts& parts);
std::int64_t RoomForKey(const KeyMaterial& key);

/*
 * Runs single and triple DES on eight-byte blocks. The direction is settled when the key is set,
 * so a block is only loaded, passed through the schedules in order and stored.
 */
#include "crypto/symmetric/block/Des.h"

void Des::SetKey(const std::uint8_t* key, int, KeySchedule schedule) {
    const bool forward = schedule == KeySchedule::Forward;
    MakeDesSchedule(key, forward ? DesDirection::Encrypt : DesDirection::Decrypt, schedule_);
}

void Des::EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    DesBlock block = LoadDesBlock(in);
    RunDesRounds(schedule_, block);
    StoreDesBlock(block, out);
}

// The middle step runs opposite to the outer two, and the inverse takes the keys last first:
// decrypt with the third, encrypt with the second, decrypt with the first.
void TripleDes::SetKey(const std::uint8_t* key, int length, KeySchedule schedule) {
    const std::uint8_t* const keys[3] = {key, key + 8, length > 16 ? key + 16 : key};
    const bool forward = schedule == KeySchedule::Forward;
    for (int i = 0; i < 3; i++) {
        const bool encrypts = forward == (i != 1);
        MakeDesSchedule(keys[forward ? i : 2 - i],
                        encrypts ? DesDirection::Encrypt : DesDirection::Decrypt, schedules_[i]);
    }
}

void TripleDes::EncryptBlock(const std::uint8_t* in, std::uint8_t* out) const {
    DesBlock block = LoadDesBlock(in);
    for (const DesSchedule& schedule : schedules_) {
        RunDesRounds(schedule, block);
    }
    StoreDesBlock(block, out);
}

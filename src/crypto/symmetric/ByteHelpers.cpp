/*
 * Brings a big-endian number to a given length by dropping or adding zero bytes in front, which
 * keeps its value; an empty one stays empty.
 */
#include "crypto/symmetric/ByteHelpers.h"

int FitToLength(int length, ByteString& number) {
    const int excess = number.Length() - length;
    if (number.IsEmpty() || excess == 0) {
        return 0;
    }
    if (excess > 0) {
        // All surplus bytes are checked before any is deleted, so a number that is too large stays
        // unchanged.
        for (int i = 0; i < excess; i++) {
            if (number.CharAt(i) != 0) {
                return kBadArgument;
            }
        }
        number.DeleteLeft(excess);
        return 0;
    }
    const int before = number.Length();
    RETURN_IF_ERROR(number.Resize(length));
    // `excess` is negative here, so this moves the number right; the ranges may overlap, hence
    // memmove. Growing from 3 to 5 bytes shifts by 2.
    std::memmove(number.Data() - excess, number.Data(), static_cast<std::size_t>(before));
    std::memset(number.Data(), 0, static_cast<std::size_t>(-excess));
    return 0;
}

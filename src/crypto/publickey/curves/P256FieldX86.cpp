#if defined(__x86_64__)

#include "crypto/publickey/curves/P256Field.h"

// Six registers take turns as limbs of the sum: one leaves at the low end with every factor, and
// comes back at the high end.

// sum += left * right[offset / 8]. Two chains of carries run side by side, one for the low halves
// of the products and one for the high halves; l5 starts as zero.
// clang-format off
#define ADD_PRODUCT(offset, l0, l1, l2, l3, l4, l5)   \
    "movq " offset "(%[right]), %%rdx\n\t"            \
    "xorl %k[" l5 "], %k[" l5 "]\n\t" /* no carries */ \
    "mulx (%[left]), %%rax, %%rcx\n\t"                \
    "adcx %%rax, %[" l0 "]\n\t"                       \
    "adox %%rcx, %[" l1 "]\n\t"                       \
    "mulx 8(%[left]), %%rax, %%rcx\n\t"               \
    "adcx %%rax, %[" l1 "]\n\t"                       \
    "adox %%rcx, %[" l2 "]\n\t"                       \
    "mulx 16(%[left]), %%rax, %%rcx\n\t"              \
    "adcx %%rax, %[" l2 "]\n\t"                       \
    "adox %%rcx, %[" l3 "]\n\t"                       \
    "mulx 24(%[left]), %%rax, %%rcx\n\t"              \
    "adcx %%rax, %[" l3 "]\n\t"                       \
    "adox %%rcx, %[" l4 "]\n\t"                       \
    "adcx %[" l5 "], %[" l4 "]\n\t"                   \
    "adox %[" l5 "], %[" l5 "]\n\t"                   \
    "adcq $0, %[" l5 "]\n\t"

// sum += l0 * prime, as ClearLimb does it in P256Field.cpp.
#define CLEAR_LOWEST(l0, l1, l2, l3, l4, l5)          \
    "movq %[" l0 "], %%rax\n\t"                       \
    "movq %[" l0 "], %%rdx\n\t"                       \
    "movq %[" l0 "], %%rcx\n\t"                       \
    "shlq $32, %%rax\n\t"                             \
    "shrq $32, %%rdx\n\t"                             \
    "subq %%rax, %%rcx\n\t"                           \
    "sbbq %%rdx, %[" l0 "]\n\t"                       \
    "addq %%rax, %[" l1 "]\n\t"                       \
    "adcq %%rdx, %[" l2 "]\n\t"                       \
    "adcq %%rcx, %[" l3 "]\n\t"                       \
    "adcq %[" l0 "], %[" l4 "]\n\t"                   \
    "adcq $0, %[" l5 "]\n\t"

#define STEP(offset, l0, l1, l2, l3, l4, l5)          \
    ADD_PRODUCT(offset, l0, l1, l2, l3, l4, l5)       \
    CLEAR_LOWEST(l0, l1, l2, l3, l4, l5)
// clang-format on

void P256FieldAdx::Multiply(Element& out, const Element& left, const Element& right) {
    Limb a = 0, b = 0, c = 0, d = 0, e = 0, f;
    __asm__(STEP("0", "a", "b", "c", "d", "e", "f")   //
            STEP("8", "b", "c", "d", "e", "f", "a")   //
            STEP("16", "c", "d", "e", "f", "a", "b")  //
            STEP("24", "d", "e", "f", "a", "b", "c")  //
            : [a] "+&r"(a), [b] "+&r"(b), [c] "+&r"(c), [d] "+&r"(d), [e] "+&r"(e), [f] "=&r"(f)
            : [left] "r"(left.data()), [right] "r"(right.data()), "m"(left), "m"(right)
            : "rax", "rcx", "rdx", "cc");
    SubtractPrimeOnce(out, e, f, a, b, c);
}

#endif

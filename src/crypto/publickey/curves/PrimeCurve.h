// A curve over a prime field with its base point, and what keys, signatures and agreements compute
// on it. Behind the one interface, each field has its own arithmetic.
//
// Scalars are secret, and nothing depends on them in time or memory access, except in Verify.
// Points and signatures are public. All numbers are limbs, the least significant first.
#pragma once

#include <memory>

#include "crypto/publickey/Wiped.h"
#include "crypto/publickey/bignum/limbs.h"
#include "crypto/publickey/curves/CurveId.h"
#include "crypto/publickey/curves/CurveTable.h"
#include "runtime/ByteString.h"

class PrimeCurve {
public:
    using Number = CurveNumber;
    static constexpr std::size_t kMaxLimbs = std::tuple_size_v<Number>;
    using SecretNumber = Wiped<Number>;
    struct Point {
        Number x, y;
    };

    // The NIST curves, made on first use and kept; null for other ids.
    static const PrimeCurve* Find(CurveId curve);
    // Any curve of the table over a prime field.
    static std::unique_ptr<PrimeCurve> Make(const CurveRow& row);

    // Big-endian bytes. False for a number that takes more than `length` of them; the time doesn't
    // depend on the value.
    static bool Read(std::string_view bytes, int length, Number& out);
    [[nodiscard]] static int Write(const Number& number, int length, ByteString& out);
    // Coordinates as long as the field, or longer by zero bytes in front.
    bool ReadPoint(std::string_view x, std::string_view y, Point& out) const {
        return Read(x, FieldLength(), out.x) && Read(y, FieldLength(), out.y);
    }

    virtual ~PrimeCurve() = default;

    std::size_t OrderBits() const { return orderBits_; }
    int FieldLength() const { return static_cast<int>((fieldBits_ + 7) / 8); }
    int OrderLength() const { return static_cast<int>((orderBits_ + 7) / 8); }
    const Number& Order() const { return order_; }
    const Point& Base() const { return base_; }
    // Between 1 and the order less 1.
    void DrawScalar(Number& out) const;
    bool IsScalar(const Number& number) const;

    // Whether the coordinates are below the prime, and the point on the curve.
    virtual bool Contains(const Point& point) const = 0;
    // Finds y, even or odd. False if no point has this x.
    virtual bool Decompress(Point& point, bool isOdd) const = 0;

    // Reads the octets of a point (SEC 1), compressed or not. Only a compressed one is sure to be
    // on the curve.
    bool Decode(std::string_view octets, Point& out) const;

    // Any scalar counts by its remainder. False when the product is infinity.
    virtual bool MultiplyBase(Point& out, const Number& scalar) const = 0;
    // The point must be on the curve.
    virtual bool Multiply(Point& out, const Point& point, const Number& scalar) const = 0;

    struct Signature {
        Number r, s;
    };
    // `once` is a scalar that no other signature may use. False when it doesn't serve.
    virtual bool Sign(Signature& out, const Number& hash, const Number& privateKey,
                      const Number& once) const = 0;
    virtual bool Verify(const Signature& signature, const Number& hash,
                        const Point& publicKey) const = 0;

protected:
    explicit PrimeCurve(const CurveRow& row);

    Number prime_, a_, b_, order_;
    Point base_;
    std::size_t fieldBits_, orderBits_;
};

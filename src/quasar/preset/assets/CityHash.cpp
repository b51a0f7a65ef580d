/*
 * Hashes a string to 64 bits and picks the route by length: up to 16 bytes, up to 32, up to 64, or
 * longer. The short routes read words from both ends of the string, which may overlap, so that
 * each byte counts and none behind the end is read. Longer input stirs a state of x, y, z and the
 * pairs v and w with blocks of 64 bytes, then joins it into one number. Words are taken in the
 * machine's byte order.
 */
#include "quasar/preset/assets/CityHash.h"
#include <cstring>
#include <utility>

inline namespace vxdsp {

static constexpr uint64_t k0 = 0xc3a5c85c97cb3127, k1 = 0xb492b66fbe98f273, k2 = 0x9ae16a3b2f90404f,
                          k3 = 0xc949d7c7509e6557;

using TPair = std::pair<uint64_t, uint64_t>;

template <class T = uint64_t> static T Word(char const* p)
{
    T value;
    std::memcpy(&value, p, sizeof value);
    return value;
}

// Without the test, 0 bits would shift by 64, which is undefined for a 64-bit number.
static uint64_t Turn(uint64_t u, unsigned uBits) { return uBits ? u >> uBits | u << (64 - uBits) : u; }

static uint64_t Mix(uint64_t u) { return u ^ u >> 47; }

static uint64_t Join(uint64_t u, uint64_t v)
{
    constexpr uint64_t kMul = 0x9ddfea08eb382d69;
    return Mix((v ^ Mix((u ^ v) * kMul)) * kMul) * kMul;
}

// Adds 32 bytes to the state (a, b)
static TPair Take32(char const* p, uint64_t a, uint64_t b)
{
    const uint64_t w = Word(p), x = Word(p + 8), y = Word(p + 16), z = Word(p + 24);
    a += w;
    b = Turn(b + a + z, 21);
    const uint64_t c = a;
    a += x + y;
    return { a + z, b + Turn(a, 44) + c };
}

static uint64_t Short(char const* p, size_t n)
{
    if (n > 8) {
        const uint64_t b = Word(p + n - 8);
        return Join(Word(p), Turn(b + n, unsigned(n))) ^ b;
    }
    // Two words of 4 bytes cover 4 to 8 bytes. With 5 bytes they are bytes 0 to 3 and 1 to 4.
    if (n >= 4)
        return Join(n + (uint64_t(Word<uint32_t>(p)) << 3), Word<uint32_t>(p + n - 4));
    if (n == 0)
        return k2;
    // The cast to uint8_t keeps bytes above 127 from becoming negative where char is signed.
    const auto byte = [p](size_t i) { return uint32_t(uint8_t(p[i])); };
    // First, middle and last byte cover up to 3 bytes; with one byte, all three are the same.
    const uint32_t y = byte(0) + (byte(n >> 1) << 8), z = uint32_t(n) + (byte(n - 1) << 2);
    return Mix(y * k2 ^ z * k3) * k2;
}

static uint64_t UpTo32(char const* p, size_t n)
{
    const uint64_t a = Word(p) * k1, b = Word(p + 8), c = Word(p + n - 8) * k2, d = Word(p + n - 16) * k0;
    return Join(Turn(a - b, 43) + Turn(c, 30) + d, a + Turn(b ^ k3, 20) - c + n);
}

static TPair Half(uint64_t a, uint64_t z, uint64_t uSecond, uint64_t uThird)
{
    const uint64_t b = Turn(a + z, 52);
    uint64_t c = Turn(a, 37);
    a += uSecond;
    c += Turn(a, 7);
    a += uThird;
    return { a + z, b + Turn(a, 31) + c };
}

static uint64_t UpTo64(char const* p, size_t n)
{
    const TPair v = Half(Word(p) + (n + Word(p + n - 16)) * k0, Word(p + 24), Word(p + 8), Word(p + 16)),
                w = Half(Word(p + 16) + Word(p + n - 32), Word(p + n - 8), Word(p + n - 24), Word(p + n - 16));
    const uint64_t r = Mix((v.first + w.second) * k2 + (w.first + v.second) * k0);
    return Mix(r * k0 + v.second) * k2;
}

uint64_t CityHash64(std::string_view s)
{
    char const* p = s.data();
    size_t n = s.size();
    if (n <= 64)
        return n <= 16 ? Short(p, n) : n <= 32 ? UpTo32(p, n) : UpTo64(p, n);

    // The end first, then 64 bytes at a time
    uint64_t x = Word(p), y = Word(p + n - 16) ^ k1, z = Word(p + n - 56) ^ k0;
    TPair v = Take32(p + n - 64, n, y), w = Take32(p + n - 32, n * k1, k0);
    z += Mix(v.second) * k1;
    x = Turn(z + x, 39) * k1;
    y = Turn(y, 33) * k1;
    // The last 64 bytes are in the state already, so only whole blocks before them remain: 128
    // bytes give one round, 129 give two.
    for (n = (n - 1) & ~size_t(63); n > 0; n -= 64, p += 64) {
        x = Turn(x + y + v.first + Word(p + 16), 37) * k1;
        y = Turn(y + v.second + Word(p + 48), 42) * k1;
        x ^= w.second;
        y ^= v.first;
        z = Turn(z ^ w.first, 33);
        v = Take32(p, v.second * k1, x + w.first);
        w = Take32(p + 32, z + w.second, y);
        std::swap(z, x);
    }
    return Join(Join(v.first, w.first) + Mix(y) * k1 + z, Join(v.second, w.second) + x);
}
}

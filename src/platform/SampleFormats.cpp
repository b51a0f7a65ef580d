/*
 * Converts between float samples and interleaved file formats. A template reads and writes single
 * samples, and the loops around it are compiled for each format; WithFormat turns the size and
 * kind known at run time into a pointer to the right loop. A caller thus chooses once and then
 * converts whole blocks. Nothing here keeps state.
 */
#include "platform/SampleFormats.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <type_traits>

inline namespace vxdsp {

template <class T> static T Swapped(T value)
{
    auto* const p = reinterpret_cast<unsigned char*>(&value);
    std::reverse(p, p + sizeof value);
    return value;
}

namespace {
// Reads and writes one sample of a format; iBytes may be 3 for 24 bits
template <int iBytes, bool bFloat, bool bSwap> struct TSample
{
    using TFloat = std::conditional_t<iBytes == 8, double, float>;

    static float Load(unsigned char const* p)
    {
        if constexpr (bFloat) {
            TFloat f;
            std::memcpy(&f, p, sizeof f);
            return float(bSwap ? Swapped(f) : f);
        } else {
            uint32_t u = 0; // gets the sample's bytes at its top, so that the sign bit is in place
            // For 24 bits the shifts are 8, 16 and 24, and the lowest byte stays zero. A 16-bit
            // 0x4000 becomes 0x40000000, which times 2^-31 is 0.5.
            for (int i = 0; i < iBytes; ++i)
                u |= uint32_t(p[bSwap ? iBytes - 1 - i : i]) << (8 * (4 - iBytes + i));
            return float(int32_t(u)) * 0x1p-31f;
        }
    }
    static void Store(unsigned char* p, float f)
    {
        if constexpr (bFloat) {
            const TFloat value = bSwap ? Swapped(TFloat(f)) : TFloat(f);
            std::memcpy(p, &value, sizeof value);
        } else {
            constexpr double dScale = double(uint32_t(1) << (8 * iBytes - 1));
            // NaN becomes silence, since converting it to an integer is undefined.
            const double d = f == f ? double(f) * dScale : 0.0;
            // With 16 bits, 1.0 gives 32768 and is clipped to 32767, while -1.0 fits as -32768.
            // The clamp works in double because a float can't hold 2^31 - 1.
            const int32_t i32 = int32_t(std::clamp(std::nearbyint(d), -dScale, dScale - 1.0));
            for (int i = 0; i < iBytes; ++i)
                p[bSwap ? iBytes - 1 - i : i] = (unsigned char)(i32 >> (8 * i));
        }
    }

    static void ToFloat(float* pFirst, void const* pSource, long lFrames, float* pSecond, long lChannels)
    {
        auto const* p = static_cast<unsigned char const*>(pSource);
        for (long i = 0; i < lFrames; ++i, p += iBytes * lChannels) {
            pFirst[i] = Load(p);
            if (pSecond)
                pSecond[i] = Load(p + iBytes);
        }
    }
    static void FromFloat(void* pTo, float const* pFirst, long lFrames, float const* pSecond, long lChannels)
    {
        auto* p = static_cast<unsigned char*>(pTo);
        // Channels that aren't given keep the bytes they had in pTo.
        for (long i = 0; i < lFrames; ++i, p += iBytes * lChannels) {
            Store(p, pFirst[i]);
            if (pSecond)
                Store(p + iBytes, pSecond[i]);
        }
    }
};
} // namespace

// Integers are put together from the low byte up, floats are copied as they lie in memory. Only on
// a little-endian machine does bSwap mean the same order for both.
static_assert(std::endian::native == std::endian::little);

// Calls choose with the format's TSample; answers null for an unknown format
template <class F>
static auto WithFormat(int iBytes, int iKind, F&& choose) -> decltype(choose(TSample<2, false, false>()))
{
    // Folds kind and size into one number: 8-byte floats in the other order give -800. Other kinds
    // become 0, which no case has.
    switch (iKind == 0 ? iBytes : iKind == 1 ? 100 * iBytes : 0) {
    case 1:
    case -1: return choose(TSample<1, false, false>());
    case 2: return choose(TSample<2, false, false>());
    case -2: return choose(TSample<2, false, true>());
    case 3: return choose(TSample<3, false, false>());
    case -3: return choose(TSample<3, false, true>());
    case 4: return choose(TSample<4, false, false>());
    case -4: return choose(TSample<4, false, true>());
    case 400: return choose(TSample<4, true, false>());
    case -400: return choose(TSample<4, true, true>());
    case 800: return choose(TSample<8, true, false>());
    case -800: return choose(TSample<8, true, true>());
    default: return nullptr;
    }
}

TConvertToFloat GetConvertNToFloat(int iBytes, int iKind)
{
    return WithFormat(iBytes, iKind, [](auto sample) -> TConvertToFloat { return &decltype(sample)::ToFloat; });
}
TConvertFromFloat GetConvertFloatToN(int iBytes, int iKind)
{
    return WithFormat(iBytes, iKind, [](auto sample) -> TConvertFromFloat { return &decltype(sample)::FromFloat; });
}

void SilenceDamage(float* pSamples, long lSamples)
{
    constexpr float kLoudest = 1e6f;
    // The comparison is negated because NaN compares false with everything, so that NaN is
    // replaced too.
    std::replace_if(
        pSamples, pSamples + lSamples, [](float f) { return !(std::abs(f) < kLoudest); }, 0.0f);
}
}

#pragma once

inline namespace vxdsp {

// Sample formats of files: signed integers of 1 to 4 bytes (kind 0) or floats of 4 or 8 bytes (kind 1), full scale 1.0.
// A negative number of bytes means the other byte order. Unknown formats give null. Also for the audio thread.

// From interleaved samples of lChannels to one or two channels; pSecond may be null
using TConvertToFloat = void (*)(float* pFirst, void const* pSource, long lFrames, float* pSecond, long lChannels);
TConvertToFloat GetConvertNToFloat(int iBytes, int iKind);

// The way back; integers are rounded, and clipped at full scale
using TConvertFromFloat = void (*)(void* pTo, float const* pFirst, long lFrames, float const* pSecond, long lChannels);
TConvertFromFloat GetConvertFloatToN(int iBytes, int iKind);

// Silences damaged samples: NaN or infinity would stay in a filter for good, and an absurdly loud sample would drown
// everything else. Even 16-bit integers that nobody scaled stay far below that limit.
void SilenceDamage(float* pSamples, long lSamples);
}

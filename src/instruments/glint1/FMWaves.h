#pragma once
#include "platform/AlignedBuffer.h"
#include <vector>

inline namespace vxdsp {

// The modulator's ten waves, from a sine to spectra with 128 partials, and the one that is played: a mix of two
// neighbours. Each wave exists in kLevels versions with fewer and fewer partials, against aliasing.
class CFMWaves
{
public:
    static constexpr long kWaves = 10, kPartials = 128, kLevels = 8, kSamples = 1024;
    static constexpr long kRow = 2 * kSamples; // for each sample its value and the difference to the next one

    // The version with as many partials as fit below Nyquist. fStep: cycles per frame.
    static long LevelFor(float fStep)
    {
        long lLevel = 0;
        while (lLevel < kLevels - 1 && float(kPartials >> lLevel) * fStep > 0.5f)
            ++lLevel;
        return lLevel;
    }

    CFMWaves() : m_Played(size_t(kLevels * kRow)) { Play(0.0f); }
    void Play(float fWave); // 0 to 9
    float const* Played() const { return m_Played.data(); }

private:
    static CAlignedBuffer<float> const& Tables();

    CAlignedBuffer<float> m_Played;
    float m_fWave = -1.0f;
};
}

/*
 * Works out all echoes of both sides in the constructor, from the settings and a seeded random
 * sequence. The order of the draws is part of the result: another order gives each seed another
 * pattern.
 */
#include "effects/reverb/velvet/EarlyPattern.h"
#include "dsp/RandomSequence.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr float kInaudible = 1e-5f; // gain of all echoes together

TEarlyPattern::TEarlyPattern(const TSettings& s, float fFs)
{
    const long lWanted = long(s.m_fDensity * (s.m_fSize / s.m_fDistance));
    m_lTaps = std::clamp(lWanted, 1L, kMaxTaps);
    // With the default settings 10 echoes are wanted and long(1.5) = 1 rises; echo 1 gets 0.9 and
    // echo 2 starts the fall.
    const long lRising = long(s.m_fAttack * float(lWanted) * 0.3f);
    TRandomSequence draw{ uint32_t(10.0f * s.m_fSeed) };
    if (draw.m_uState == 0)
        draw.m_uState = 51;
    float aBefore[2] = {}, fLevel = 0.9f;
    for (long i = 0; i < m_lTaps; ++i) {
        const float fTime = m_lTaps > 1 ? s.m_fSize * float(i) / float(m_lTaps - 1) : 0.0f;
        for (long c = 0; c < 2; ++c) {
            // Shifts the echo by a share of the gap since the same side's last one.
            const float fAt = fTime + 0.5f * draw() * (fTime - aBefore[c]);
            m_aaTaps[c][i].m_lDelay = std::max(long(fAt * 0.001f * fFs), 1L);
            aBefore[c] = fAt;
        }
        const float aSign[2] = { draw() < 0.0f ? -1.0f : 1.0f, draw() < 0.0f ? -1.0f : 1.0f };
        if (i > lRising)
            fLevel *= s.m_fDecay;
        // The rest sums to at most 1.2 * fLevel / (1 - decay), a geometric series.
        if (1.2f * fLevel < kInaudible * (1.0f - s.m_fDecay)) { // inaudible, as all that would follow
            m_lTaps = i;
            return;
        }
        for (long c = 0; c < 2; ++c)
            m_aaTaps[c][i].m_fGain = i < lRising    ? aSign[c] * s.m_fDecay * float(i + 1) / float(lRising)
                                     : i == lRising ? 0.9f
                                                    : aSign[c] * fLevel * (1.0f - 0.2f * draw());
    }
}
}

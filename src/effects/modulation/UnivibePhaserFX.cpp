/*
 * Sends the sound through four allpass stages whose corner frequencies follow a sweep, and mixes
 * the result with the input. For each block OnProcess loads the channels into the lanes of a
 * vector, runs the LFO, turns its swing into light and the light into a resistance, and filters
 * sample by sample. The filter states and the glide of the intensity carry over from block to
 * block until Reset.
 */
#include "effects/modulation/UnivibePhaserFX.h"
#include "dsp/FastMath.h"
#include "effects/modulation/AllpassLanes.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr double kResistance = 4700.0, kCapacitances[] = { 15e-9, 220e-9, 470e-9, 4.7e-9 };

// The photocells' resistance in the dark and in full light, as a multiple of kResistance, in octaves
static constexpr float kDark = 0.7721433f * 3.3219281f, kBright = -0.2550070f * 3.3219281f;

// The sweep runs at four times the set rate, as presets expect
CUnivibePhaserFX::CUnivibePhaserFX(float fFs, long lChannels, long)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, kPiece), m_Lfo(fFs, kPiece, 4.0f),
      m_Channels(std::clamp(lChannels, 0L, 2L), kPiece), m_IntensityGlide(CGlide::Frames(30.0f, fFs))
{
    // At 48 kHz the first stage gets 4700 * 15e-9 * 96000, about 6.77. With a resistance of 1 its
    // coefficient is then (1 - 6.77) / (1 + 6.77), about -0.74.
    for (long k = 0; k < kStages; ++k)
        m_aTime[k] = float(kResistance * kCapacitances[k] * 2.0 * double(fFs));
}

void CUnivibePhaserFX::Coefficients(long lParam, float fValue)
{
    switch (lParam) {
    case kOffset: m_Lfo.SetOffset(fValue); break;
    case kIntensity: m_fIntensity = fValue; break;
    case kRate: m_Lfo.SetRate(fValue); break;
    case kRange: m_Lfo.SetRange(fValue); break;
    case kStereoWidth: m_Lfo.SetStereoWidth(fValue); break;
    default: break;
    }
}

void CUnivibePhaserFX::Reset()
{
    m_Lfo.Reset();
    std::fill_n(m_avState, kStages, TFloat4{});
    // The next block takes the intensity at once instead of gliding from the old one.
    m_bStarts = true;
}

long CUnivibePhaserFX::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    if (m_lNumOutputs != 1 && m_lNumOutputs != 2)
        return lFrames;
    if (m_bStarts)
        m_IntensityGlide.JumpTo(m_fIntensity);
    m_bStarts = false;
    for (long c = 0; c < m_lNumOutputs; ++c) {
        m_Channels.SetInput(c, pInfo->m_ppInputs[c]);
        m_Channels.SetOutput(c, pInfo->m_ppOutputs[c]);
    }
    m_Channels.ReadInputs(lFrames);
    m_Lfo.Process(lFrames);
    const TRamp intensity = m_IntensityGlide.To(m_fIntensity, lFrames);
    const float *const pOffset = m_Lfo.Offset(), *const pLeft = m_Lfo.Swing(0), *const pRight = m_Lfo.Swing(1);
    TFloat4* const p = m_Channels.Group(0, lFrames);
    TFloat4 avState[kStages];
    std::copy_n(m_avState, kStages, avState);
    for (long i = 0; i < lFrames; ++i) {
        // An offset to either side leaves less room to swing
        const float fOffset = pOffset[i], fRoom = 1.0f - std::max(std::abs(fOffset), 0.2f);
        const TFloat4 vSwing = { pLeft[i], pRight[i], 0.0f, 0.0f };
        // At offset 0 the room is 0.8, so a swing of -1 to 1 gives light from 0.1 to 0.9. At
        // offset 0.5 it gives 0.5 to 1, and at offset 1 the light stands still.
        const TFloat4 vLight = 0.5f + 0.5f * (fOffset + fRoom * vSwing);
        const TFloat4 vResistance = ExactExp2(kDark + vLight * (kBright - kDark));
        TFloat4 v = p[i];
        for (long k = 0; k < kStages; ++k) {
            const TFloat4 x = vResistance * m_aTime[k];
            v = Allpass1(v, (1.0f - x) / (1.0f + x), avState[k]);
        }
        // An intensity of 0 leaves the input, and 1 leaves only the filtered sound. At 0.5 both
        // are equally strong and cancel where the stages together turn the phase by half a cycle.
        p[i] += intensity.At(i) * (v - p[i]);
    }
    for (long k = 0; k < kStages; ++k)
        m_avState[k] = Kept(avState[k]);
    m_Channels.WriteOutputs(lFrames);
    return lFrames;
}
}

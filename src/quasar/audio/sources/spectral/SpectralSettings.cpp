/*
 * Provides steps for the frames of a spectral voice: picking a transform, running two effects one
 * after the other, and shaping a spectrum by a curve or a band. SpectralEffectPair keeps its
 * effects from frame to frame and replaces them when the type or the frame size changes.
 * GetCurveGains writes gains in the layout that MulGains reads.
 */
#include "quasar/audio/sources/spectral/SpectralSettings.h"
#include "dsp/Units.h"
#include "quasar/audio/signals/Envelope.h"
#include "quasar/audio/sources/spectral/SpectralEffect.h"
#include <algorithm>
#include <bit>
#include <cmath>

namespace QuasarAudioLib2 {

float SpectralSettings::Source::Ratio() const { return m_fHz / HzOfNote(float(m_iRootKey)); }

// iBins has to be a power of two from 32 to 1024: 32 has 5 trailing zeros and takes transform 0,
// 1024 takes transform 5.
FFTWrapper& SpectralWork::Transform(int iBins) { return m_aTransforms[std::countr_zero(unsigned(iBins)) - 5]; }

void SpectralEffectPair::reset()
{
    for (Slot& slot : m_aSlots)
        slot = {};
}

float SpectralEffectPair::process(SpectralSettings const& settings, SpectralEffectManager& manager, float fHz,
                                  int iBins, Spectrum& left, Spectrum* pRight, VXRandomnessSource& random)
{
    float fClean = 1.0f;
    for (int i = 0; i < 2; ++i) {
        Slot& slot = m_aSlots[i];
        // Assigning gives the old effects back to the manager; new ones are made below, within the
        // same frame.
        if (slot.m_eType != settings.m_aEffects[i] || slot.m_iBins != iBins)
            slot = { settings.m_aEffects[i], iBins, {} };
        if (slot.m_eType == kSpectralNone)
            continue;
        for (int c = 0; c < (pRight ? 2 : 1); ++c) {
            SpectralEffectPtr& pEffect = slot.m_apEffects[c];
            if (!pEffect) {
                pEffect = manager.createNewEffect(slot.m_eType, random);
                // This channel goes on without the effect, and the next frame tries again.
                if (!pEffect)
                    continue;
                pEffect->reset(iBins);
            }
            pEffect->process(c ? *pRight : left, settings.m_aaEffectParams[i], fHz, settings.m_fTempo);
        }
        // A wet share of 0.05 leaves 0.5, and two such effects leave 0.25.
        fClean *= std::clamp(1.0f - 10.0f * settings.m_aaEffectParams[i][0], 0.0f, 1.0f);
    }
    return fClean;
}

void GetCurveGains(Envelope const& curve, float fShift, int iBins, float* pGains)
{
    static const struct Places // where the bins of the largest frames lie on the curve
    {
        Places()
        {
            for (int k = 0; k <= Spectrum::kMaxBins; ++k) {
                const double dHz = 22050.0 * double(k) / double(Spectrum::kMaxBins);
                // Bin 0 is 0 Hz and has no note. Below, note 12 lies at 0.5 and note 132 at 1.5; a
                // shift of 0.5 brings them to 0 and 1.
                const double dNote = k ? std::max(NoteOfHz(dHz), 0.0) : 0.0;
                m_a[k] = float((dNote - 12.0) / 120.0 + 0.5);
            }
        }
        float m_a[Spectrum::kMaxBins + 1];
    } s_Places;
    int iHint = 0;
    for (int k = 0; k <= iBins; ++k) {
        // Smaller frames skip through the table in equal steps, so iBins has to divide kMaxBins.
        const float f = curve.getCurveValueAt(s_Places.m_a[k * (Spectrum::kMaxBins / iBins)] - fShift, iHint);
        pGains[k] = f * f * f;
    }
}

void MulGains(Spectrum& spectrum, float const* pGains, int iBins)
{
    for (int k = 0; k <= iBins; ++k) {
        spectrum.m_aRe[k] *= pGains[k];
        spectrum.m_aIm[k] *= pGains[k];
    }
}

void LimitBand(SpectralSettings const& settings, int iBins, Spectrum& spectrum, bool bWithLast)
{
    const auto Bin = [&](float fHz) { return std::clamp(int(fHz * float(iBins) / 22050.0f + 0.5f), 0, iBins); };
    // With 1024 bins, 1000 Hz gives bin 46. bWithLast also keeps the bin of the high cut; bin
    // iBins itself is left as it is.
    const int iLow = Bin(settings.m_fLowCutHz), iHigh = std::min(Bin(settings.m_fHighCutHz) + bWithLast, iBins);
    for (float* p : { spectrum.m_aRe, spectrum.m_aIm }) {
        std::fill(p, p + iLow, 0.0f);
        std::fill(p + iHigh, p + iBins, 0.0f);
    }
}
}

#pragma once
#include "platform/Random.h"
#include "quasar/Types.h"
#include "quasar/audio/samples/FFTWrapper.h"
#include "quasar/audio/sources/spectral/SpectralEffectManager.h"
#include "quasar/audio/sources/spectral/Spectrum.h"

namespace QuasarAudioLib2 {
class Envelope;
class FormantFilters;
class ZoneSpectralData;

// Settings of a spectral voice for a block
struct SpectralSettings
{
    struct Source
    {
        float Ratio() const; // how much higher it is played than it was recorded
        float Weight(float fWay) const { return m_fWeightStart + fWay * (m_fWeightEnd - m_fWeightStart); }
        float Time(float fWay) const { return m_fTimeStart + fWay * (m_fTimeEnd - m_fTimeStart); }

        ZoneSpectralData const* m_pData = nullptr; // null: it takes no part
        Envelope const* m_pCurve = nullptr;        // cube roots of gains over the pitch; null: none
        float m_fWeightStart = 0.0f, m_fWeightEnd = 0.0f;
        float m_fTimeStart = 0.0f, m_fTimeEnd = 0.0f; // seconds
        float m_fHz = 0.0f;
        int m_iRootKey = 60;
    };
    Source m_aSources[kQuasarSources];
    bool m_bOver = false;                     // no new frames begin, and the last ones fade out
    bool m_bNoise = false;                    // plays noise instead of tones
    float m_aLevels[kQuasarBlockPoints] = {}; // volume controls
    float m_fLowCutHz = 0.0f, m_fHighCutHz = 22050.0f;
    float m_fCurveShift = 0.5f;            // 0.5: the curve stays where it is
    SpectralEffectType m_aEffects[2] = {}; // none: switched off
    float m_aaEffectParams[2][4] = {};
    float m_fTempo = 120.0f;
    FormantFilters* m_pFormants = nullptr;
    bool m_bAutoGain = false;        // formants don't change the loudness of morphed sources
    bool m_bLegacyNoiseGain = false; // noise of today's spectra at a quarter of its level
    bool m_bLegacyGain = false;      // old sounds twice as loud
    bool m_bNarrow = false;          // for small devices: tones up to 16.5 kHz
};

// Work buffers, which all voices of an engine use in turn
struct SpectralWork
{
    FFTWrapper& Transform(int iBins);

    const std::shared_ptr<SpectralEffectManager> m_pEffects = SpectralEffectManager::get();
    Spectrum m_aSums[2], m_Source, m_Reference;
    Spectrum m_aOriginals[2]; // of a sharp start, as recorded
    float m_aaSamples[2][2 * Spectrum::kMaxBins], m_aWindow[2 * Spectrum::kMaxBins];
    float m_aGains[Spectrum::kSize];

private:
    FFTWrapper m_aTransforms[6] = { FFTWrapper(6), FFTWrapper(7),  FFTWrapper(8),
                                    FFTWrapper(9), FFTWrapper(10), FFTWrapper(11) };
};

// The two effects of a source. A note takes them when they are switched on and gives them back when it ends.
class SpectralEffectPair
{
public:
    void reset();
    // pRight may be null. Answers 1 if the frames stay as they are, and 0 from a tenth of an effect on
    float process(SpectralSettings const& settings, SpectralEffectManager& manager, float fHz, int iBins,
                  Spectrum& left, Spectrum* pRight, VXRandomnessSource& random);

private:
    struct Slot
    {
        SpectralEffectType m_eType = kSpectralNone;
        int m_iBins = 0;
        SpectralEffectPtr m_apEffects[2]; // left and right
    };
    Slot m_aSlots[2];
};

// Common steps on the way to a frame
void GetCurveGains(Envelope const& curve, float fShift, int iBins, float* pGains); // bins 0 to iBins
void MulGains(Spectrum& spectrum, float const* pGains, int iBins);
void LimitBand(SpectralSettings const& settings, int iBins, Spectrum& spectrum, bool bWithLast = false);
}

#pragma once
#include "quasar/ProgressBar.h"
#include "quasar/audio/samples/SpectralSoundAnalyser.h"
#include "quasar/audio/signals/Envelope.h"
#include "quasar/audio/sources/spectral/SpectralVoice.h"
#include <cmath>
#include <vector>

constexpr float kMiddleC = 261.6256f;

// What an import makes of sounds at 44100 Hz. pRight may be null
inline std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> Analyse(std::vector<float> const& vLeft,
                                                                  std::vector<float> const* pRight = nullptr)
{
    auto pData = std::make_shared<QuasarAudioLib2::ZoneSpectralData>();
    bool bSharp = false;
    QuasarAudioLib2::SpectralSoundAnalyser::analyse(
        1024, int(vLeft.size()), vLeft.data(), pRight ? pRight->data() : nullptr, *pData, bSharp, QuasarJob(), false);
    pData->analysisFileFlag = bSharp;
    QuasarAudioLib2::SpectralSoundAnalyser::computeZoneSpectralPeakBins(*pData, false, QuasarAudioLib2::Envelope(), 0);
    return pData;
}

// A tone with eight harmonics, of which the second is as loud as the first
inline std::vector<float> Tone(float fHz, float fSeconds, float fLevel = 0.25f)
{
    std::vector<float> v(size_t(fSeconds * 44100.0f));
    for (int i = 1; i <= 8; ++i)
        for (size_t n = 0; n < v.size(); ++n)
            v[n] += fLevel / float(i < 3 ? 1 : i) *
                    float(std::sin(2.0 * M_PI * double(fHz) * double(i) * double(n) / 44100.0 + double(i)));
    return v;
}

// What old versions kept of a tone: frames of some size, each a quarter of it after the one before
inline std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> OldData(float fHz, int iBins, int iFrames)
{
    auto pData = std::make_shared<QuasarAudioLib2::ZoneSpectralData>();
    pData->clearData(iBins, 1, true);
    pData->stereo = false;
    const float fBinHz = 22050.0f / float(iBins), fPlace = fHz / fBinHz;
    std::vector<float> v(size_t(3 * (iBins + 1)));
    const int iPeak = int(fPlace + 0.5f);
    for (int k = std::max(iPeak - 1, 0); k <= iPeak + 1; ++k) {
        const double x = double(float(k) - fPlace) + 1e-9; // a sine through a Hann window
        v[size_t(k)] = float(0.25 * 0.5 * iBins * std::abs(std::sin(M_PI * x) / (M_PI * x) / (1.0 - x * x)));
        v[size_t(iBins + 1 + k)] = fHz;
    }
    for (int f = 0; f < iFrames; ++f)
        pData->legacyFrames.insert(float(f * iBins / 2) / 44100.0f, v);
    return pData;
}

// One spectral voice, outside of an engine
template <class Voice = QuasarAudioLib2::SpectralVoice> struct SpectralRig
{
    SpectralRig(std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> pData, float fRate = 48000.0f)
        : m_pData(std::move(pData)), m_fRate(fRate)
    {
        m_Settings.m_aSources[0].m_pData = m_pData.get();
        m_Settings.m_aSources[0].m_fWeightStart = m_Settings.m_aSources[0].m_fWeightEnd = 1.0f;
        m_Settings.m_aSources[0].m_fHz = kMiddleC; // its root key
        for (float& f : m_Settings.m_aLevels)
            f = 1.0f;
        Reset();
    }
    void Reset()
    {
        const int aWaits[kQuasarSources] = {};
        if constexpr (requires { m_pVoice->reset(aWaits); })
            m_pVoice->reset(aWaits);
        else
            m_pVoice->reset();
        m_fTime = 0.0f;
    }

    // Plays on at some speed
    std::vector<float> Run(float fSeconds, float fSpeed = 1.0f)
    {
        std::vector<float> v(size_t(fSeconds * m_fRate) / kQuasarBlock * kQuasarBlock);
        m_vRight.assign(v.size(), 0.0f);
        for (size_t n = 0; n < v.size(); n += kQuasarBlock) {
            const float fEnd = m_fTime + fSpeed * float(kQuasarBlock) / m_fRate;
            for (auto& source : m_Settings.m_aSources) {
                source.m_fTimeStart = m_fTime;
                source.m_fTimeEnd = fEnd;
            }
            m_pVoice->process(0, m_Settings, m_fRate, *m_pWork, &v[n], m_bStereo ? &m_vRight[n] : nullptr, m_Random);
            m_fTime = fEnd;
        }
        return v;
    }

    std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> m_pData;
    float m_fRate, m_fTime = 0.0f;
    bool m_bStereo = false;
    std::unique_ptr<QuasarAudioLib2::SpectralWork> m_pWork{ new QuasarAudioLib2::SpectralWork };
    std::unique_ptr<Voice> m_pVoice{ new Voice };
    QuasarAudioLib2::SpectralSettings m_Settings;
    VXRandomnessSource m_Random{ "Test", 1, true };
    std::vector<float> m_vRight; // of the last run
};

// How loud a frequency is in the middle of a sound: the height of a sine there
inline float LevelAt(std::vector<float> const& v, float fRate, float fHz)
{
    double dRe = 0, dIm = 0, dSum = 0;
    for (size_t n = 0; n < v.size(); ++n) {
        const double dWindow = 0.5 - 0.5 * std::cos(2.0 * M_PI * double(n) / double(v.size()));
        const double d = 2.0 * M_PI * double(fHz) * double(n) / double(fRate);
        dRe += dWindow * double(v[n]) * std::cos(d);
        dIm += dWindow * double(v[n]) * std::sin(d);
        dSum += dWindow;
    }
    return float(2.0 * std::hypot(dRe, dIm) / dSum);
}
// The error of a tone's harmonics (see Tone), as a share of the first one
inline float ToneError(std::vector<float> const& v, float fRate, float fHz, float fLevel)
{
    float f = 0.0f;
    for (int i = 1; i <= 8; ++i)
        f = std::max(f, std::abs(LevelAt(v, fRate, fHz * float(i)) / fLevel - 1.0f / float(i < 3 ? 1 : i)));
    return f;
}
inline float Rms(std::vector<float> const& v, size_t uFrom = 0)
{
    double d = 0;
    for (size_t n = uFrom; n < v.size(); ++n)
        d += double(v[n]) * double(v[n]);
    return float(std::sqrt(d / double(v.size() - uFrom)));
}

/*
 * Supplies what a test needs to run an elastic audio engine on sound in memory. TStretch holds the
 * settings, MakeEngine builds an engine from them and from a TSource, and Render pulls output from
 * it block by block at rising positions. Stretched does all of this in one call. The engine is
 * handed plain addresses, so the source and the map have to outlive it.
 */
#pragma once
#include "Sound.h"
#include "analysis/notes/PitchChunk.h"
#include "analysis/stretch/AudioDataProvider.h"
#include "analysis/stretch/ElasticAudio.h"
#include "analysis/stretch/WarpMarkerProviders.h"

// A source in memory
struct TSource final : CAudioDataProvider
{
    explicit TSource(TSound sound, double dFs = 48000.0) : m_Sound(std::move(sound)), m_dFs(dFs) {}
    unsigned numFrames() const override { return unsigned(m_Sound[0].size()); }
    double samplerate() const override { return m_dFs; }
    unsigned numChannels() const override { return unsigned(m_Sound.size()); }
    using CAudioDataProvider::read;
    bool read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse, bool,
              unsigned*) override
    {
        for (unsigned c = 0; c < uChannels; ++c)
            for (size_t i = 0; i < uFrames; ++i) {
                // Backwards, uStart counts from the end. Beyond the first sample the unsigned
                // difference wraps to a huge number, so the one comparison below turns both ends
                // into silence: with 100 frames, uStart 98 and i 2 give -1, which wraps.
                const size_t uFrom = bReverse ? m_Sound[c].size() - 1 - uStart - i : uStart + i;
                ppTo[c][i] = uFrom < m_Sound[c].size() ? m_Sound[c][uFrom] : 0.0f;
            }
        return uStart < numFrames();
    }
    TSound m_Sound;
    double m_dFs;
};

// Always the same pitch
struct TPitch final : EAPitchProvider
{
    explicit TPitch(float fPeriod) : m_fPeriod(fPeriod) {}
    float PeriodForFrame(unsigned) const override { return m_fPeriod; }
    float m_fPeriod;
};

struct TStretch
{
    CElasticAudio::eElasticAudioType m_eType = CElasticAudio::ePhaseVocoder;
    WarpMarkerProvider* m_pMap = nullptr;
    double m_dTranspose = 0.0;
    long m_lStart = 0;
    unsigned m_uBlock = 512;
    unsigned m_uChannels = 2;
    float m_fPeriod = 48000.0f / 440.0f;
};

inline CElasticAudio::TPtr MakeEngine(TSource& source, const TStretch& s)
{
    auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(s.m_eType, true, int(s.m_uChannels), int(s.m_uBlock));
    pEngine->SetSamplerate(48000.0);
    pEngine->SetAudioDataProvider(&source);
    pEngine->SetWarpMarkerProvider(s.m_pMap);
    // Static because the engine gets its address and leaves this function. All engines share the
    // one object, so making another engine with a different period changes it for the earlier ones
    // too.
    static TPitch s_Pitch(0.0f);
    s_Pitch.m_fPeriod = s.m_fPeriod;
    pEngine->SetEAPitchProvider(&s_Pitch);
    pEngine->SetTransposeAndTempo(s.m_dTranspose, 0.0f, PreRenderOff);
    pEngine->reset();
    return pEngine;
}

// The buffers hold something before, which must not be heard
inline void Render(CElasticAudio& engine, TSound& out, long lStart, unsigned uBlock)
{
    for (size_t uDone = 0, n; uDone < out[0].size(); uDone += n) {
        // The last block may be shorter: 1300 frames in blocks of 512 are 512, 512 and 276.
        n = std::min<size_t>(uBlock, out[0].size() - uDone);
        std::vector<float*> vp;
        for (auto& v : out)
            vp.push_back(v.data() + uDone);
        engine.renderStretchedLoop(double(lStart) + double(uDone), unsigned(n), vp.data());
    }
}

inline TSound Stretched(TSource& source, const TStretch& s, long lFrames)
{
    TSound out(s.m_uChannels, std::vector<float>(size_t(lFrames), 9.0f));
    Render(*MakeEngine(source, s), out, s.m_lStart, s.m_uBlock);
    return out;
}

#pragma once
#include "quasar/audio/effects/KAEffect.h"
#include "quasar/audio/filters/BandRejectMix.h"
#include "quasar/audio/filters/KAFilterBiquad.h"

namespace QuasarAudioLib2 {

// A low cut and a high cut of fourth order, each with a resonance of its own. The signal that they remove is kept for a
// band reject in the same rack.
class BPFilter final : public KAEffect
{
public:
    BPFilter() { reset(m_fSampleRate); }
    void reset(float fSampleRate) override;
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    void fadeRejected(const float* pGains) override;
    // Hz; 64 frames
    void process(float fLowCut, float fHighCut, float fLowResonance, float fHighResonance, float* pLeft, float* pRight);

    BandRejectMix& getBandRejectMix() { return m_Reject; }

private:
    // Two equal sections for each channel
    struct TCut
    {
        float m_fFrequency = -1.0f, m_fResonance = 0.0f; // of the present design; -1: none
        KAFilterBiquad m_aaSections[2][2];               // by channel
    };
    template <class F> void Design(TCut& cut, float fFrequency, float fResonance, F&& make);

    TCut m_Low, m_High;
    BandRejectMix m_Reject;
};

// Adds the signal that a band-pass filter of the same rack has removed
class BPReject final : public KAEffect
{
public:
    void reset(float fSampleRate) override { m_fSampleRate = fSampleRate; }
    void process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float fTempo,
                 double dSongPosition) override;
    void setBPFilter(KAEffect* pFilter, bool bComesLater) override
    {
        m_pFilter = static_cast<BPFilter*>(pFilter);
        m_bAhead = bComesLater;
    }
    bool bringsBack() const override { return m_fMix > 0.0f; }

private:
    BPFilter* m_pFilter = nullptr;
    bool m_bAhead = false; // the filter comes later in the rack
    float m_fMix = 0.0f;   // of the last block
};

} // namespace QuasarAudioLib2

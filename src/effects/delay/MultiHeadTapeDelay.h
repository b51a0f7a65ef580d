#pragma once
#include "dsp/filters/BiquadChain.h"
#include "effects/delay/TapeDelay.h"
#include <memory>

inline namespace vxdsp {

// A tape echo with four heads at one to four times the delay. The sum of the heads goes back onto the tape, which makes
// the echo swell. Belongs to the audio thread.
class CMultiHeadTapeDelay : public CBasicFX
{
public:
    static constexpr int kHeads = 4;
    struct TSettings
    {
        float m_fDry = 0.0f, m_fEcho = 100.0f; // %
        float m_fTime = 200.0f;                // ms to the first head; synced: ms at 1 beat a minute
        bool m_bSynced = false;
        float m_fFeedback = 0.0f, m_fSwell = 0.0f;      // %: of each head, up to 600; of the heads' average
        float m_fHighCut = 4000.0f, m_fLowCut = 400.0f; // Hz
        float m_fWear = 0.0f;                           // %: flutter and stereo spread, above 11 also diffuse
        bool m_aHeads[kHeads] = { false, false, false, true };
    };

    CMultiHeadTapeDelay(float fFs, long lChannels);

    void Set(const TSettings& settings);
    void SetTempo(float fBPM);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kReturn = 64; // frames by which the sum of the heads returns late; pieces are no longer

    std::unique_ptr<CTapeDelay> m_apHeads[kHeads];
    CProcData m_ProcData;
    CBiquadChain m_Tone;
    CGlide m_Dry, m_Echo, m_Swell, m_aHeads[kHeads];
    std::vector<CDelayLine> m_vReturns;
    CAlignedBuffer<float> m_Bus, m_Head, m_Sum; // by channel
    bool m_bFresh = true;                       // nothing was played since the reset
};
}

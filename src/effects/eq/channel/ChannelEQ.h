#pragma once
#include "dsp/blocks/HistoryBuffer.h"
#include "dsp/filters/BiquadChainDualRateFX.h"
#include "dsp/glide/Glide.h"
#include "dsp/spectral/SpectrumAnalyzerFX.h"
#include "effects/eq/channel/LinearPhaseEQ.h"

inline namespace vxdsp {

// An equaliser with eight bands and a master gain, in minimum or linear phase. It works on both channels, on one of
// them, or on their middle or side. Every setting glides. Belongs to the audio thread.
class CChannelEQ final : public CBasicFX
{
public:
    enum EProcessing : long { kStereo, kLeftOnly, kRightOnly, kMidOnly, kSideOnly };
    enum ETap : long { kTapOff, kTapBefore, kTapBehind }; // where the analyser listens

    CChannelEQ(float fFs, long lChannels, bool bLinearPhase);

    void SetBand(long lBand, TEQBand const& band); // only in minimum phase; in linear phase use Linear()->Update
    void SetDoubleRate(bool bOn) { m_bWantsDoubleRate = m_pChain && DoubleRate(bOn); }
    void SetProcessing(EProcessing e) { m_eProcessing = e; }
    void SetMasterGain(float fGain) { m_fMasterGain = fGain; }
    void SetAnalyzer(CSpectrumAnalyzerFX* pAnalyzer, ETap eTap) // if middle or side is equalised, it hears these two
    {
        m_pAnalyzer = pAnalyzer;
        m_eTap = eTap;
    }

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    CLinearPhaseEQ* Linear() { return m_pLinear.get(); } // null in minimum phase
    long GetDelay(bool bDoubleRate) const
    {
        return m_pLinear ? m_lLinearDelay : DoubleRate(bDoubleRate) ? m_lDoubleDelay : 0;
    }

private:
    static constexpr long kMaxFrames = 512; // CBasicFX cuts longer blocks up
    // Shares in each output: the channel's own filtered and plain sound, and those of the other channel (cross)
    enum EShare { kWet0, kWet1, kWetCross, kDry0, kDry1, kDryCross, kNumShares };

    // A gliding band: frequency and Q move in octaves, the gain in dB. Switching a band, or the slope of a cut, fades
    // instead.
    struct TMovingBand
    {
        TEQBand m_Now, m_Target;
        // Frames until it has arrived. As long as this is more than a glide takes, the band waits until switched
        // filters have faded in.
        long m_lLeft = 0;
    };

    bool DoubleRate(bool bAsked) const { return bAsked || m_fFs < 40000.0f; } // low rates need it for their top octave
    void ApplyBand(long lBand, TEQBand const& band, float fMilliseconds);
    void MoveBands(long lFrames);
    void TakeDoubleRate();
    void FindShares(float (&aShares)[kNumShares]) const;
    void Mix(float** ppOut, long lFrames);
    void Analyze(float** ppSound, long lFrames);

    std::unique_ptr<CBiquadChainDualRateFX> m_pChain;
    std::unique_ptr<CLinearPhaseEQ> m_pLinear;
    long m_lLinearDelay = 0, m_lDoubleDelay = 0;
    TMovingBand m_aBands[kNumEQBands];
    bool m_bMoves = false; // any band does
    bool m_bDoubleRate = false, m_bWantsDoubleRate = false;

    EProcessing m_eProcessing = kStereo;
    float m_fMasterGain = 1.0f;
    CGlide m_aShares[kNumShares];
    long m_lDryDelay = 0;
    CHistoryBuffer m_aDry[2];
    float const* m_apDry[2] = {}; // the present block, delayed like the filtered sound

    CSpectrumAnalyzerFX* m_pAnalyzer = nullptr;
    ETap m_eTap = kTapOff;
    float m_aScratch[2][kMaxFrames];
};
}

#pragma once
#include "dsp/RingFrames.h"
#include "effects/modulation/ModulationDelayBank.h"
#include "framework/BasicFX.h"

inline namespace vxdsp {

// The modulated delay behind choruses and flangers, mono to surround. In stereo it can subtract some of the other
// side's delayed sound, which widens the image.
class CModulationDelay final : public CBasicFXPlusNew
{
public:
    // Everything that the plug-ins set at once, in their units
    struct TSettings
    {
        float m_fMix = 0.0f;                                             // %
        float m_fDelay = 0.0f, m_fWidth = 0.0f;                          // tens of samples at 44.1 kHz
        CModulationDelayBank::TRates m_Rates = {};                       // linked channels take the left ones
        float m_fLfoMix = 0.0f, m_fFeedback = 0.0f, m_fVolumeMod = 0.0f; // %
        bool m_bDeWarble = false, m_bConstantMod = false, m_bAllpass = false, m_bUnlinked = false;
        float m_fPhaseSpread = 180.0f; // degrees
        float m_fAllpassFreqL = 100.0f, m_fAllpassFreqR = 100.0f;
        long m_lPhaseMode = 0, m_lRandomSeed = 0;
        float m_fLowCut = 20.0f, m_fHighCut = 20000.0f; // Hz; off at these values
        float m_fOutputCrossMix = 0.0f;                 // %
    };

    // Frames for which it rings on. fLongest: delay and width together; it and fFeedback are in the settings' units.
    static long RegionGate(float fLongest, float fFeedback, float fFs)
    {
        return RingFrames(fLongest / 4.41f, 0.01f * std::abs(fFeedback), fFs);
    }

    // eFormat 0: the usual layout for so many channels; if more than two channels are unlinked, all of them then have
    // the right-hand rates. bFine: see CModulationDelayChannel.
    CModulationDelay(float fFs, long lInputs, long lChannels, long lMaxFrames, float fMaxDelayMs,
                     TAudioBusFormat eFormat, bool bFine);

    void Coefficients(const TSettings& settings);
    void SetParameter(ModulationDelay::TParaID eID, float fValue, long lChannel = -1); // -1: all channels
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    // To be called after changes of the public members below
    void SetSpeedsAndPhaseMode();
    void SetAllpassFrequencies() { m_Bank.SetAllpassFrequencies(m_fAllpassFreqL, m_fAllpassFreqR); }
    void CalcDryWetMixer(); // stereo only; for other layouts set kMix

    // iLfo: oscillator 0 or 1. lChannel -1: all channels. See CModulationDelayChannel.
    void SetLfoSyncPhase(int iLfo, float fPhase, long lMode, long lChannel);
    void SetLfoSyncPoint(int iLfo, long lOffset, long lChannel);
    // Sets the rate of both sides. fPhase: at the next block's first frame.
    void FollowSong(int iLfo, float fHz, float fPhase);
    void SetLfoPhase(int iCount) { m_Bank.FollowFirstChannel(iCount); }
    long GetLfoGraphData(int iLfo, float* pPoints, long lCount);
    bool GetLfoGraphDirty(int iLfo);

    float m_fLfo1RateL = 0.0f, m_fLfo1RateR = 0.0f, m_fLfo2RateL = 0.0f, m_fLfo2RateR = 0.0f; // Hz
    float m_fAllpassFreqL = 1000.0f, m_fAllpassFreqR = 1000.0f;
    float m_fMix = 0.0f, m_fOutputCrossMix = 0.0f; // %; the cross mix only works in stereo
    long m_lPhaseMode = 0;
    bool m_bLinkedLfos = false;

private:
    void Core(float* pIn, float* pOut, long lFrames, long lChannel) override { m_Bank.Process(pIn, pOut, lChannel); }
    void CrossMix(TProcessInfo* pInfo);
    bool IsStereo() const { return m_Bank.GetNumChannels() == 2; }

    CModulationDelayBank m_Bank;
    CAlignedBuffer<float> m_avDry[2]; // only used in stereo
    CGlide m_WetGlide, m_CrossGlide;
    bool m_bStarts = true;
};
}

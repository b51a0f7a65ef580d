/*
 * Drives a bank of modulated delays, one per channel, and adds a cross mix for stereo. Rates,
 * phase mode, allpass frequencies and mix are kept here, because the bank takes several of them
 * together or in another form; other parameters go straight to the bank. In each block the bank is
 * prepared first, then the channels are processed. In stereo CrossMix surrounds that step: it
 * saves the dry sound before and blends it in afterwards if needed.
 */
#include "effects/modulation/ModulationDelay.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

using namespace ModulationDelay;

CModulationDelay::CModulationDelay(float fFs, long lInputs, long lChannels, long lMaxFrames, float fMaxDelayMs,
                                   TAudioBusFormat eFormat, bool bFine)
    : CBasicFXPlusNew(fFs, lInputs, lChannels, nullptr, lMaxFrames, eFormat),
      m_Bank(fFs, lChannels, lMaxFrames, fMaxDelayMs, bFine,
             CSurroundPhase(eFormat ? eFormat : FormatForChannelCount(lChannels)),
             eFormat ? AngleForChannelTab(eFormat) : nullptr),
      m_WetGlide(CGlide::Frames(40.0f, fFs)), m_CrossGlide(CGlide::Frames(40.0f, fFs))
{
    // Just CrossMix reads these buffers, and it runs in stereo alone.
    if (IsStereo())
        for (auto& v : m_avDry)
            v.Allocate(size_t(lMaxFrames));
    SetSubBlockSize(256); // short enough for the nearest cache
}

void CModulationDelay::SetParameter(TParaID eID, float fValue, long lChannel)
{
    switch (eID) {
    // The bank takes spread and seed in one call, so each of the two cases passes the other's
    // present value along.
    case kRandomSeed: m_Bank.SetPhaseSpread(m_Bank.GetPhaseSpread(), long(fValue)); break;
    case kPhaseSpread: m_Bank.SetPhaseSpread(fValue, m_Bank.GetRandomSeed()); break;
    case kPhaseMode:
        m_lPhaseMode = long(fValue);
        SetSpeedsAndPhaseMode();
        break;
    case kUnlinkLfos:
        m_bLinkedLfos = fValue == 0.0f;
        SetSpeedsAndPhaseMode();
        break;
    case kLfo1RateL:
    case kLfo1RateR:
    case kLfo2RateL:
    case kLfo2RateR: {
        // Indexed by the distance from kLfo1RateL, so the four enumerators have to be consecutive
        // and in this order.
        float* const apRates[] = { &m_fLfo1RateL, &m_fLfo1RateR, &m_fLfo2RateL, &m_fLfo2RateR };
        *apRates[eID - kLfo1RateL] = fValue;
        SetSpeedsAndPhaseMode();
        break;
    }
    case kAllpassFreqL:
    case kAllpassFreqR:
        (eID == kAllpassFreqL ? m_fAllpassFreqL : m_fAllpassFreqR) = fValue;
        SetAllpassFrequencies();
        break;
    case kOutputCrossMix:
        m_fOutputCrossMix = fValue;
        CalcDryWetMixer();
        break;
    case kMix:
        m_fMix = fValue;
        // In stereo the mix depends on the cross mix and holds for both channels; lChannel is
        // ignored.
        if (IsStereo())
            CalcDryWetMixer();
        else
            m_Bank.SetParameter(kMix, fValue, lChannel);
        break;
    default: m_Bank.SetParameter(eID, fValue, lChannel); break;
    }
}

// Fills the members first and passes them on afterwards. The cross mix must be set before kMix,
// since in stereo that call reads it to decide who mixes, the channels or CrossMix.
void CModulationDelay::Coefficients(const TSettings& s)
{
    m_fLfo1RateL = s.m_Rates.m_fLfo1L;
    m_fLfo1RateR = s.m_Rates.m_fLfo1R;
    m_fLfo2RateL = s.m_Rates.m_fLfo2L;
    m_fLfo2RateR = s.m_Rates.m_fLfo2R;
    m_fAllpassFreqL = s.m_fAllpassFreqL;
    m_fAllpassFreqR = s.m_fAllpassFreqR;
    m_fOutputCrossMix = s.m_fOutputCrossMix;
    m_bLinkedLfos = !s.m_bUnlinked;
    m_lPhaseMode = s.m_lPhaseMode;

    // Delay and width count in tens of samples at 44.1 kHz: a delay of 5 is 50 samples there and
    // 100 at 88.2 kHz, which is the same time.
    const float fScale = 10.0f * m_fFs / 44100.0f;
    SetParameter(kMix, s.m_fMix);
    m_Bank.SetParameter(kDelaySamples, s.m_fDelay * fScale);
    m_Bank.SetParameter(kWidthSamples, s.m_fWidth * fScale);
    m_Bank.SetParameter(kLfoMix, s.m_fLfoMix);
    m_Bank.SetParameter(kFeedback, s.m_fFeedback);
    m_Bank.SetParameter(kVolumeMod, s.m_fVolumeMod);
    m_Bank.SetParameter(kDeWarble, s.m_bDeWarble);
    m_Bank.SetParameter(kConstantMod, s.m_bConstantMod);
    m_Bank.SetParameter(kAllpassOn, s.m_bAllpass);
    m_Bank.SetParameter(kLowCut, s.m_fLowCut);
    m_Bank.SetParameter(kHighCut, s.m_fHighCut);
    m_Bank.SetPhaseSpread(s.m_fPhaseSpread, s.m_lRandomSeed);
    SetAllpassFrequencies();
    SetSpeedsAndPhaseMode();
}

void CModulationDelay::SetSpeedsAndPhaseMode()
{
    // Here both left rates come before the right ones, unlike in SetParameter.
    m_Bank.SetRates({ m_fLfo1RateL, m_fLfo2RateL, m_fLfo1RateR, m_fLfo2RateR }, m_bLinkedLfos, m_lPhaseMode);
}

// With a cross mix the channels output their delayed sound alone, and CrossMix adds the dry sound behind them
void CModulationDelay::CalcDryWetMixer()
{
    if (!IsStereo())
        return;
    const bool bCross = m_fOutputCrossMix > 0.0f;
    m_Bank.SetParameter(kMix, bCross ? 100.0f : m_fMix);
    m_Bank.SetParameter(kDeWarbleBypass, bCross);
}

void CModulationDelay::SetLfoSyncPhase(int iLfo, float fPhase, long lMode, long lChannel)
{
    m_Bank.ForChannels(lChannel, [=](auto& channel) { channel.SetLfoSyncPhase(iLfo, fPhase, lMode); });
}

void CModulationDelay::SetLfoSyncPoint(int iLfo, long lOffset, long lChannel)
{
    m_Bank.ForChannels(lChannel, [=](auto& channel) { channel.SetLfoSyncPoint(iLfo, lOffset); });
}

// Can be called repeatedly: the rates are passed on only if they differ, while the phase is placed
// each time. With linked LFOs placing it in the first channel is enough.
void CModulationDelay::FollowSong(int iLfo, float fHz, float fPhase)
{
    float &fLeft = iLfo == 0 ? m_fLfo1RateL : m_fLfo2RateL, &fRight = iLfo == 0 ? m_fLfo1RateR : m_fLfo2RateR;
    if (fLeft != fHz || fRight != fHz) {
        fLeft = fRight = fHz;
        SetSpeedsAndPhaseMode();
    }
    m_Bank.ForChannels(m_bLinkedLfos ? 0 : -1, [=](auto& channel) { channel.PlaceLfo(iLfo, fPhase); });
}

long CModulationDelay::GetLfoGraphData(int iLfo, float* pPoints, long lCount)
{
    long lDone = 0;
    m_Bank.ForChannels(0, [&](auto& channel) { lDone = channel.GetLfoGraphData(iLfo, pPoints, lCount); });
    return lDone;
}

bool CModulationDelay::GetLfoGraphDirty(int iLfo)
{
    bool bDirty = false;
    m_Bank.ForChannels(0, [&](auto& channel) { bDirty = channel.GetLfoGraphDirty(iLfo); });
    return bDirty;
}

void CModulationDelay::Reset()
{
    m_Bank.Reset();
    // Makes the next CrossMix jump to its gains, so no glide from before the reset is heard.
    m_bStarts = true;
}

long CModulationDelay::OnProcess(TProcessInfo* pInfo)
{
    // Must come before the channels are processed. The stereo test then goes first, because
    // CrossMix also handles one input into two outputs.
    m_Bank.BeginBlock(*pInfo);
    if (IsStereo())
        CrossMix(pInfo);
    else if (m_lNumInputs == 1)
        Independent_Channel_Processing_MonoIn(pInfo);
    else if (m_lNumInputs == m_lNumOutputs)
        Independent_Channel_Processing(pInfo);
    else if (m_lNumInputs == 2)
        Independent_Channel_Processing_StereoIn(pInfo);
    return pInfo->m_lFrames;
}

// With a cross mix: mixes dry and delayed sound, and subtracts some of the other side's delayed sound
void CModulationDelay::CrossMix(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    const bool bCross = m_fOutputCrossMix > 0.0f;
    // Without a cross mix the channels have mixed dry and delayed sound themselves, so the neutral
    // gains are 1 and 0. With a mix of 50 and a cross mix of 100 they are 0.5 and -0.25.
    const float fWet = bCross ? 0.01f * m_fMix : 1.0f, fCross = bCross ? -0.005f * m_fOutputCrossMix * fWet : 0.0f;
    if (m_bStarts) {
        m_WetGlide.JumpTo(fWet);
        m_CrossGlide.JumpTo(fCross);
        m_bStarts = false;
    }
    const TRamp wet = m_WetGlide.To(fWet, lFrames), cross = m_CrossGlide.To(fCross, lFrames);
    // After the cross mix is switched off, the blend goes on until both glides have arrived. At
    // gains of 1 and 0 it would return the channels' output unchanged, so it can then be left out
    // without a jump.
    const bool bMixes = bCross || wet.Moves() || cross.Moves();
    // Copied before processing, which may overwrite the input if it shares a buffer with the
    // output. A mono input serves as the dry sound of both sides.
    if (bMixes)
        for (int c = 0; c < 2; ++c)
            Vec::Copy(pInfo->m_ppInputs[m_lNumInputs == 2 ? c : 0], m_avDry[c].data(), Vec::TLen(lFrames));
    if (m_lNumInputs == 2)
        Independent_Channel_Processing(pInfo);
    else
        Independent_Channel_Processing_MonoIn(pInfo);
    if (!bMixes)
        return;
    float *const pL = pInfo->m_ppOutputs[0], *const pR = pInfo->m_ppOutputs[1];
    const float *const pDryL = m_avDry[0].data(), *const pDryR = m_avDry[1].data();
    for (long i = 0; i < lFrames; ++i) {
        // Both sides are read before either is written, since each needs the other's delayed
        // sound. With dry 0.2, l 0.6, r 0.4 and gains of 0.5 and -0.25, the left output is 0.2 +
        // 0.2 - 0.1 = 0.3.
        const float l = pL[i], r = pR[i], g = wet.At(i), x = cross.At(i);
        pL[i] = pDryL[i] + g * (l - pDryL[i]) + x * r;
        pR[i] = pDryR[i] + g * (r - pDryR[i]) + x * l;
    }
}
}

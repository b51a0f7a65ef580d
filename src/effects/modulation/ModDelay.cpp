/*
 * Runs a bank of modulated delays as a chorus for one to eight outputs. Coefficients limits the
 * settings, converts them to samples and passes them to the bank; OnProcess then prepares the bank
 * for the block and picks the base class's loop that fits the channel layout, which comes back
 * through Core for each channel.
 */
#include "effects/modulation/ModDelay.h"
#include "dsp/RangeCheck.h"
#include <stdexcept>

inline namespace vxdsp {

using namespace ModulationDelay;

// Called while the base class is being initialised, so a layout that can't be served throws before
// the bank is built. Two inputs into six outputs pass if angles are given; three into five don't.
static long CheckedOutputs(long lInputs, long lOutputs, float const* pfAngles)
{
    if (lOutputs > 8 || lInputs > lOutputs || (lInputs != lOutputs && lInputs != 1 && lInputs != 2) ||
        (lOutputs > 2 && !pfAngles))
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}

CModDelay::CModDelay(float fFs, long lInputs, long lOutputs, long lMaxFrames, float const* pfAngles)
    : CBasicFXPlus(fFs, lInputs, CheckedOutputs(lInputs, lOutputs, pfAngles), nullptr, lMaxFrames, pfAngles),
      m_Bank(fFs, lOutputs, lMaxFrames, 100.0f, true, CSurroundPhase(lOutputs, pfAngles, nullptr), pfAngles)
{
    SetSubBlockSize(256);
    m_Bank.ForChannels(-1, [](auto& channel) { channel.SetBaseDelay(1); });
}

long CModDelay::Coefficients(const TSettings& s)
{
    CRangeCheck clamp;
    const float fMix = clamp(s.m_fMix, 0.0f, 100.0f);
    // The fraction is dropped before the multiplication: 2.9 gives 21 frames, not 30. The range is
    // 1 to 1001.
    const long lDelay = 10 * long(clamp(s.m_fDelay, 0.0f, 100.0f)) + 1; // frames at any rate: songs rely on it
    const float fDepth = 10.0f * clamp(s.m_fDepth, 0.0f, 100.0f);
    CModulationDelayBank::TRates rates = s.m_Rates;
    rates.m_fLfo1L = clamp(rates.m_fLfo1L, 0.0f, 20.0f);
    rates.m_fLfo2L = clamp(rates.m_fLfo2L, 0.0f, 20.0f);
    m_Bank.SetParameter(kMix, fMix);
    m_Bank.SetParameter(kLfoMix, clamp(s.m_fLfoMix, 0.0f, 100.0f));
    m_Bank.SetParameter(kFeedback, clamp(s.m_fFeedback, -99.0f, 99.0f));
    m_Bank.SetParameter(kVolumeMod, clamp(s.m_fVolumeMod, 0.0f, 100.0f));
    m_Bank.SetParameter(kDeWarble, s.m_bSecondTap);
    m_Bank.SetParameter(kAllpassOn, s.m_bAllpass);
    m_Bank.SetAllpassFrequencies(s.m_fAllpassFreqL, s.m_fAllpassFreqR);
    m_Bank.SetPhaseSpread(clamp(s.m_fPhaseSpread, -180.0f, 360.0f), s.m_lRandomSeed);
    m_Bank.SetRates(rates, !s.m_bUnlinked, s.m_lPhaseMode);

    if (!s.m_bConstantMod)
        m_fDepth = fDepth * m_fFs / 44100.0f;
    else if (rates.m_fLfo1L > 0.0f) // at rate 0 the last depth stays
        m_fDepth = fDepth / rates.m_fLfo1L * m_fFs / 44100.0f;
    // Needed above all for the division by slow rates, which can make the depth very large.
    m_fDepth = std::min(m_fDepth, CSingleModDelay::WidestSweep(m_fFs));
    m_Bank.ForChannels(-1, [=](auto& channel) { channel.SetBaseDelay(lDelay); });
    m_Bank.SetParameter(kWidthSamples, m_fDepth);
    // A depth of 500 and a delay of 101 samples give 3005 frames.
    m_lRegionGate = long(5.0f * (m_fDepth + float(lDelay)));
    return clamp.Status();
}

long CModDelay::OnProcess(TProcessInfo* pInfo)
{
    m_Bank.BeginBlock(*pInfo);
    if (m_lNumInputs == m_lNumOutputs)
        Independent_Channel_Processing(pInfo);
    else if (m_lNumInputs == 2)
        Independent_Channel_Processing_StereoIn(pInfo);
    else
        Independent_Channel_Processing_MonoIn(pInfo);
    return pInfo->m_lFrames;
}

void CModDelay::Core(float* pIn, float* pOut, long, long lChannel)
{
    if (pIn && pOut)
        m_Bank.Process(pIn, pOut, lChannel);
}
}

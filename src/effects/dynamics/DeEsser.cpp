/*
 * Lowers sharp sounds while they stand out. A mono side chain is filtered to the sharp band, and
 * its level, either absolute or relative to the full band, is compared with a threshold to get
 * gains in dB steps of one to one up to a limit. These gains act on the whole signal or on the
 * band alone, which is the input minus what m_Split leaves over. Coefficients sets targets;
 * OnProcess moves towards them block by block, and after Reset the threshold and the limit start
 * at their targets at once.
 */
#include "effects/dynamics/DeEsser.h"
#include "dsp/FastMath.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

CDeEsser::CDeEsser(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames)
    : CBasicFX(fFs, lInputs, lOutputs, pHost, lMaxFrames),
      m_lChannels(lInputs == lOutputs && lInputs <= 2 ? lInputs : 0), m_ProcData(lMaxFrames, fFs, 1L),
      m_Split(int(std::max(m_lChannels, 1L)), 1, m_ProcData, true, false), m_Filter(1, 1, m_ProcData, true, false),
      m_FullBand(m_ProcData), m_Band(m_ProcData)
{
    // The buffers are wired once: the side chain feeds m_Filter and the full-band detector, and
    // the filtered signal feeds the band detector. With an unsupported layout m_lChannels is 0 and
    // OnProcess leaves the outputs alone.
    for (auto* pBuffer : { &m_aRest[0], &m_aRest[1], &m_SideChain, &m_Filtered, &m_BandLevel, &m_FullLevel })
        pBuffer->Allocate(size_t(lMaxFrames));
    for (long c = 0; c < m_lChannels; ++c)
        m_Split.SetOutput(c, m_aRest[c].data());
    m_Filter.SetInput(0, m_SideChain.data());
    m_Filter.SetOutput(0, m_Filtered.data());
    m_FullBand.SetInput(m_SideChain.data());
    m_FullBand.SetOutput(m_FullLevel.data());
    m_Band.SetInput(m_Filtered.data());
    m_Band.SetOutput(m_BandLevel.data());
    m_FullBand.SetScaleTodB(true);
    m_Band.SetScaleTodB(true);
    Coefficients({}, fFs);
}

long CDeEsser::Coefficients(const TSettings& settings, float fFs)
{
    CRangeCheck clamp;
    clamp(fFs, 11000.0f, 400000.0f);
    m_fMaxReduction = clamp(settings.m_fMaxReduction, -25.0f, 0.0f);
    m_fThreshold = clamp(settings.m_fThreshold, -100.0f, 100.0f);
    const float fFrequency = clamp(settings.m_fFrequency, 20.0f, 20000.0f);
    m_bSolo = clamp(settings.m_fFilterSolo, 0.0f, 3.0f) > 0.0f;
    m_bWide = settings.m_bWide;
    m_bAbsolute = settings.m_bAbsolute;
    const eFilterMode eMode = settings.m_eMode;
    // Types are set on a change of mode only, and an unknown mode keeps the former one. The two
    // filters are a pair: m_Split passes what stays untouched, m_Filter what is measured.
    if (int(eMode) != m_iMode && (eMode == kShelving || eMode == kBandStop)) {
        m_iMode = int(eMode);
        const bool bBand = eMode == kBandStop;
        m_Split.SetType(-1, 0, bBand ? eBQNotch : eBQLowPass, false);
        m_Split.SetQ(-1, 0, bBand ? 1.0f : 0.70710677f, 3.0f, false);
        m_Filter.SetType(-1, 0, bBand ? eBQBandPass : eBQHighPass, false);
        m_Filter.SetQ(-1, 0, bBand ? 1.0f : 0.71f, 3.0f, false);
        m_Split.CalcCoeffs(-1, 0);
        m_Filter.CalcCoeffs(-1, 0);
    }
    // Sets a target; the filters themselves follow in OnProcess.
    m_Frequency.SetFreq(fFrequency);
    return clamp.Status();
}

void CDeEsser::Reset()
{
    m_fShownReduction = 0.0f;
    m_fShownLevel = -100.0f;
    m_bStarts = true;
    m_Frequency.Reset();
    m_Split.Reset();
    m_Filter.Reset();
    m_FullBand.Reset();
    m_Band.Reset();
}

bool CDeEsser::Glides() const
{
    // The glide comes ever closer without quite arriving, so a distance of 0.01 dB counts as done.
    const auto moves = [](float f, float fTo) { return std::abs(fTo - f) > 0.01f; };
    return m_Frequency.Moves() ||
           (!m_bStarts && (moves(m_fPlayedThreshold, m_fThreshold) || moves(m_fPlayedMaxReduction, m_fMaxReduction)));
}

// Turns the side chain into gains in m_BandLevel
void CDeEsser::FindGains(long lFrames, float fGlide)
{
    const auto uFrames = Vec::TLen(lFrames);
    if (m_bStarts) {
        m_fPlayedThreshold = m_fThreshold;
        m_fPlayedMaxReduction = m_fMaxReduction;
        m_bStarts = false;
    }
    // The values at the block's start; the loop below ramps from them to the new ones, which
    // avoids a jump between blocks.
    const float fThreshold = m_fPlayedThreshold, fMax = -m_fPlayedMaxReduction;
    m_fPlayedThreshold += fGlide * (m_fThreshold - m_fPlayedThreshold);
    m_fPlayedMaxReduction += fGlide * (m_fMaxReduction - m_fPlayedMaxReduction);
    float *pGains = m_BandLevel.data(), *pFullLevel = m_FullLevel.data();
    m_Filter.Process();
    if (m_bAbsolute) {
        m_Band.Process();
    } else {
        CRmsLevelDetector::ProcessPair(m_Band, m_FullBand);
        // With a threshold of -10 the floor is -90. If band and full band are both at -105, the
        // result is -15 and stays below the threshold; the plain difference would be 0 and cause
        // reduction.
        const float fFloor = -100.0f - m_fPlayedThreshold; // so that a band below -100 dB is never reduced
        for (long i = 0; i < lFrames; ++i)
            pGains[i] -= pFullLevel[i] > fFloor ? pFullLevel[i] : fFloor;
    }
    // Has to be read here, as the loop below overwrites these levels with gains.
    m_fShownLevel = Vec::MaxValue(pGains, uFrames);
    // Compares with the lower end of the threshold's ramp. If this is false, m_BandLevel still
    // holds levels, so OnProcess must not use it as gains.
    m_bReduces = m_fShownLevel > std::min(fThreshold, m_fPlayedThreshold);
    m_fShownReduction = 0.0f;
    if (m_bReduces) {
        const float fStep = 1.0f / float(lFrames), fThresholdStep = (m_fPlayedThreshold - fThreshold) * fStep,
                    fMaxStep = (-m_fPlayedMaxReduction - fMax) * fStep;
        // The full-band level is no longer needed, so its buffer holds the reductions.
        float* pReduction = m_FullLevel.data();
        for (long i = 0; i < lFrames; ++i) {
            const float x = float(int(i) + 1), fOver = pGains[i] - (fThreshold + x * fThresholdStep),
                        fMost = fMax + x * fMaxStep;
            // With threshold -20 and a limit of 6 dB, a level of -17 is lowered by 3 dB and one of
            // -10 by 6 dB.
            const float fReduction = fOver > 0.0f ? (fOver < fMost ? fOver : fMost) : 0.0f;
            pReduction[i] = fReduction;
            pGains[i] = FastGainFromDb(-fReduction);
        }
        m_fShownReduction = Vec::MaxValue(pReduction, uFrames);
    }
}

long CDeEsser::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    const auto uFrames = Vec::TLen(lFrames);
    if (!m_lChannels || lFrames <= 0)
        return lFrames;
    // The frequency is set once per block, so a long block is cut up while something moves, to
    // keep the steps small.
    if (lFrames > CFilterGlide::kMaxFrames && Glides()) {
        ProcessPieces(pInfo, CFilterGlide::kMaxFrames);
        return lFrames;
    }
    m_ProcData.BeginBlock(lFrames, pInfo->m_lPosition);
    float *apIn[2], *apOut[2];
    for (long c = 0; c < m_lChannels; ++c) {
        // Unconnected inputs read as silence, and unconnected outputs go to a buffer that nobody
        // hears.
        apIn[c] = pInfo->m_ppInputs[c] ? pInfo->m_ppInputs[c] : CGen::m_pNullBuf;
        apOut[c] = pInfo->m_ppOutputs[c] ? pInfo->m_ppOutputs[c] : m_ProcData.m_pDummyBuf;
        m_Split.SetInput(c, apIn[c]);
    }
    // One side chain for both channels gives them the same gains, so the stereo image does not
    // shift. It is a sum: two equal channels measure 6 dB above one.
    if (m_lChannels == 2)
        Vec::Add(apIn[0], apIn[1], m_SideChain.data(), uFrames);
    else
        Vec::Copy(apIn[0], m_SideChain.data(), uFrames);
    // Weighted by the block's length, so that a glide lasts about as long with short blocks as
    // with long ones.
    const float fGlide = SmoothingWeight(30.0f, m_fFs / float(lFrames));
    if (m_Frequency.Step(fGlide)) {
        m_Split.SetFrequency(-1, 0, m_Frequency.Freq(), true);
        m_Filter.SetFrequency(-1, 0, m_Frequency.Freq(), true);
    }
    // Runs even when its output is not used below, so that the filter's state is current when
    // reduction sets in.
    m_Split.Process();
    FindGains(lFrames, fGlide);

    const float* pGains = m_BandLevel.data();
    for (long c = 0; c < m_lChannels; ++c) {
        const float *pIn = apIn[c], *pRest = m_aRest[c].data();
        float* pOut = apOut[c];
        // Solo puts the mono filtered signal on each output. Without reduction the input is passed
        // on unchanged. In the last case an input of 0.5 with a rest of 0.3 and a gain of 0.5
        // gives 0.2 * 0.5 + 0.3 = 0.4.
        if (m_bSolo)
            Vec::Copy(m_Filtered.data(), pOut, uFrames);
        else if (!m_bReduces)
            Vec::Copy(pIn, pOut, uFrames);
        else if (m_bWide)
            Vec::Mul(pIn, pGains, pOut, uFrames);
        else
            for (long i = 0; i < lFrames; ++i)
                pOut[i] = (pIn[i] - pRest[i]) * pGains[i] + pRest[i];
    }
    if (m_pSyncValues) {
        // Stamped with the end of the block, as the values describe all of it.
        m_pSyncValues->Post(kReduction, m_fShownReduction, pInfo->m_lPosition + lFrames);
        m_pSyncValues->Post(kLevel, m_fShownLevel, pInfo->m_lPosition + lFrames);
    }
    return lFrames;
}
}

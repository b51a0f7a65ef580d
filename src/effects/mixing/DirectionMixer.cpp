/*
 * Sends the input through a matrix of levels either directly to the main image or through a
 * crossover, whose lows get the second image. Coefficients sets the images and decides whether to
 * split; SetPath starts the change and OnProcess carries it out over the next blocks.
 * m_bSplitWanted is the goal, while m_bSplitRuns says whether the crossover still has to be
 * computed.
 */
#include "effects/mixing/DirectionMixer.h"
#include "dsp/RangeCheck.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

static constexpr float kRampMs = 20.0f;

CDirectionMixer::CDirectionMixer(float fFs, long lInputs, bool bSkipNeutral)
    : CBasicFX(fFs, lInputs, 2, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L),
      m_Main(m_ProcData, kRampMs, false), m_Low(m_ProcData, kRampMs, true), m_Paths(m_ProcData, 2, 4, kRampMs, false),
      m_Crossover(m_ProcData, 2, 2), m_bSkipNeutral(bSkipNeutral)
{
    for (unsigned c = 0; c < 2; ++c) {
        m_Paths.SetOutput(c, m_aDirect[c]);
        m_Paths.SetOutput(c + 2, m_aSplit[c]);
        m_Paths.SetLevelForInOut(1.0f, c, c, 0.0f);
        m_Crossover.SetInput(c, m_aSplit[c]);
        m_Crossover.SetOutputForBand(c, 0, m_aLow[c]);
        m_Crossover.SetOutputForBand(c, 1, m_aHigh[c]);
        m_Low.SetInput(c, m_aLow[c]);
    }
    m_Crossover.SetFrequencyForIdx(0, 200.0f); // so that it isn't silent when it is first switched on
}

long CDirectionMixer::Coefficients(TSettings const& settings)
{
    CRangeCheck clamp;
    const auto Set = [&](CMixWithDirection& mixer, TImage const& image) {
        mixer.SetInputMode(settings.m_bMidSide ? CMixWithDirection::eMidSide : CMixWithDirection::eLeftRight);
        mixer.SetDirection(clamp(image.m_fDirection, -180.0f, 180.0f));
        mixer.SetBasisWidth(clamp(image.m_fSpread, 0.0f, 2.0f));
    };
    Set(m_Main, settings.m_Image);
    Set(m_Low, settings.m_Low);

    const float fHz = settings.m_fCrossover;
    // With 0 the old frequency stays, so the crossover rings out unchanged while it fades.
    if (fHz > 0.0f && fHz < m_fFs && fHz != m_Crossover.FrequencyForIdx(0))
        m_Crossover.SetFrequencyForIdx(0, fHz);
    const bool bNeutral = settings.m_Image == TImage() && settings.m_Low == TImage();
    SetPath(fHz > 0.0f && !(m_bSkipNeutral && bNeutral));
    return clamp.Status();
}

// The crossover delays the sound. So the direct sound stays until the crossover's arrives, or waits until that has
// ended.
void CDirectionMixer::SetPath(bool bSplit)
{
    // Repeating the same wish must not start the fade or the tail again.
    if (bSplit == m_bSplitWanted)
        return;
    m_bSplitWanted = bSplit;
    const long lDelay = m_Crossover.GetDelay();
    if (bSplit)
        m_bSplitRuns = true;
    // At 48 kHz a delay of 480 frames means a wait of 10 ms for the direct sound and a tail of
    // 1440 frames.
    m_lTail = bSplit ? 0 : 3 * lDelay;
    for (unsigned c = 0; c < 2; ++c) {
        m_Paths.SetLevelForInOut(bSplit ? 0.0f : 1.0f, c, c, 1000.0f * float(lDelay) / m_fFs);
        m_Paths.SetLevelForInOut(bSplit ? 1.0f : 0.0f, c, c + 2, 0.0f);
    }
}

void CDirectionMixer::Reset()
{
    m_Main.Reset();
    m_Low.Reset();
    m_Paths.SetAllLevelsToTargetLevel(); // jumps now, because it may take long until its first block
    m_Crossover.Reset();
    m_bSplitRuns = m_bSplitWanted;
    m_lTail = 0;
}

long CDirectionMixer::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    m_ProcData.BeginBlock(lFrames);
    // The comparison serves as an index, 0 or 1, so a mono input feeds both sides.
    float* const apIn[2] = { pInfo->m_ppInputs[0], pInfo->m_ppInputs[m_lNumInputs > 1] };
    for (long c = 0; c < 2; ++c)
        m_Main.SetOutput(c, pInfo->m_ppOutputs[c]);
    if (m_bSplitRuns) {
        ProcessSplit(apIn, pInfo->m_ppOutputs);
        // A tail of 0 means no countdown. 1440 frames in blocks of 512 end with the third block.
        if (m_lTail > 0 && (m_lTail -= lFrames) <= 0)
            m_bSplitRuns = false;
    } else {
        for (long c = 0; c < 2; ++c)
            m_Main.SetInput(c, apIn[c]);
        m_Main.Process();
    }
    return lFrames;
}

void CDirectionMixer::ProcessSplit(float* const* ppIn, float* const* ppOut)
{
    for (long c = 0; c < 2; ++c)
        m_Paths.SetInput(c, ppIn[c]);
    m_Paths.Process();
    m_Crossover.Process();
    for (long c = 0; c < 2; ++c) {
        // Direct sound and highs are summed, so the main image also applies to both during a
        // cross-fade.
        Vec::Add(m_aDirect[c], m_aHigh[c], m_aHigh[c], Vec::TLen(m_ProcData.m_lFrames));
        m_Main.SetInput(c, m_aHigh[c]);
        m_Low.SetOutput(c, ppOut[c]);
    }
    m_Main.Process();
    m_Low.Process();
}
}

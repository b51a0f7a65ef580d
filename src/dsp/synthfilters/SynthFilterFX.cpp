/*
 * Runs one multichannel filter over a track's audio while cutoff, resonance and drive glide to
 * their new values. Parameter changes set smoother targets; in every block the smoothers then fill
 * the buffers that the filter reads as modulation 0 to 2.
 */
#include "dsp/synthfilters/SynthFilterFX.h"
#include "platform/Convert.h"

inline namespace vxdsp {

CSynthFilterFX::CSynthFilterFX(float fFs, long lChannels, long lMaxFrames)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_ProcData(lMaxFrames, fFs, 16.0f / 44100.0f),
      m_Filter(m_ProcData, lChannels, eType_4poleTV_LP12dB, { .m_bOversample = true })
{
    // The smoothers write to these buffers and the filter reads them through addresses bound only
    // here, so they must not be allocated again later.
    for (long i = 0; i < 3; ++i) {
        m_aModulation[i].Allocate(size_t(m_ProcData.m_lNumControlBlocks));
        m_aSmoothers[i].SetTime(m_fSmoothing);
        m_aSmoothers[i].SetOutput(0, m_aModulation[i].data());
        m_Filter.SetModulation(i, m_aModulation[i].data());
    }
}

void CSynthFilterFX::Reset()
{
    m_Filter.OnReset();
    for (CSource& smoother : m_aSmoothers)
        smoother.Reset();
}

void CSynthFilterFX::SetModulationSmoothingTime(float fMilliseconds)
{
    if (m_fSmoothing.Exchange(fMilliseconds) != fMilliseconds)
        for (CSource& smoother : m_aSmoothers)
            smoother.SetTime(fMilliseconds);
}

void CSynthFilterFX::Coefficients(long lParam, float fValue)
{
    if (lParam == kType)
        m_Filter.SetTypeAndMode(ToInt32(fValue));
    else if (lParam >= kCutoff && lParam <= kDrive)
        m_aSmoothers[lParam - kCutoff].SetValue(fValue, false);
    else if (lParam == kSmoothing)
        SetModulationSmoothingTime(fValue);
}

long CSynthFilterFX::OnProcess(TProcessInfo* pInfo)
{
    m_ProcData.BeginBlock(pInfo->m_lFrames);
    for (long c = 0; c < m_lNumInputs; ++c) {
        m_Filter.SetInput(c, pInfo->m_ppInputs[c]);
        m_Filter.SetOutput(c, pInfo->m_ppOutputs[c]);
    }
    // Has to run before the filter, which would otherwise use the modulation of the previous
    // block.
    for (CSource& smoother : m_aSmoothers)
        smoother.Process();
    m_Filter.Process();
    return pInfo->m_lFrames;
}
}

/*
 * Turns blocks of samples into level frames and long-term levels. Process collects squared peaks
 * of sample groups until FinishFrame shifts a new frame into the history. Gather then reads the
 * same block again for the long-term sums, which last across frames.
 */
#include "analysis/notes/MusicLevels.h"
#include "dsp/Units.h"
#include <algorithm>

inline namespace vxdsp {

// Rounded down to whole groups, so that Process meets the frame end exactly: 44100 Hz gives 22050,
// thus 1378 groups or 22048 samples.
CMusicLevels::CMusicLevels(float fFs) : m_lFrameLength(std::max(long(0.5f * fFs) / kGroup, 1L) * kGroup) {}

bool CMusicLevels::Process(float const* pIn, long lFrames)
{
    bool bFrame = false;
    for (long i = 0; i < lFrames; ++i) {
        m_fGroupPeak = std::max(m_fGroupPeak, std::abs(pIn[i]));
        if (++m_lDone % kGroup != 0)
            continue;
        m_fPeak = std::max(m_fPeak, m_fGroupPeak);
        m_fSum += m_fGroupPeak * m_fGroupPeak;
        m_fGroupPeak = 0.0f;
        if (m_lDone == m_lFrameLength) {
            FinishFrame();
            bFrame = true;
        }
    }
    Gather(pIn, lFrames);
    return bFrame;
}

void CMusicLevels::FinishFrame()
{
    static constexpr float kLowest = -70.0f;
    // The sum holds one squared peak per group, so this is the RMS of group peaks, not of samples.
    const float fRMS = std::sqrt(m_fSum * float(kGroup) / float(m_lFrameLength));
    std::rotate(m_aFrames.begin(), m_aFrames.begin() + 1, m_aFrames.end());
    m_aFrames.back() = { std::max(FastLinToDB(fRMS), kLowest), std::max(FastLinToDB(m_fPeak), kLowest),
                         m_fHarmonicity };
    m_fLongTermPeak = std::max(m_fLongTermPeak, FastLinToDB(m_fPeak));
    m_fSum = m_fPeak = m_fHarmonicity = 0.0f;
    m_lDone = 0;
}

void CMusicLevels::Gather(float const* pIn, long lFrames)
{
    // Stays fixed for the block and rests on earlier blocks. With none counted yet, only zero
    // samples fail it.
    const float fGate = m_llCount > 0 ? float(1e-4 * m_dSum / double(m_llCount)) : 0.0f;
    float fSum = 0.0f;
    for (long i = 0; i < lFrames; ++i)
        if (const float fPower = pIn[i] * pIn[i]; fPower > fGate) {
            fSum += fPower;
            ++m_llCount;
        }
    m_dSum += double(fSum);
    // Also takes in the unfinished frame, as far as its groups are complete.
    m_fLongTermPeak = std::max(m_fLongTermPeak, FastLinToDB(m_fPeak));
}

float CMusicLevels::LongTermRMS() const
{
    return FastLinToDB(m_llCount > 0 ? float(std::sqrt(m_dSum / double(m_llCount))) : 0.0f);
}

float CMusicLevels::MeanRMS() const
{
    return 0.25f * (Back(0).m_fRMS + Back(1).m_fRMS + Back(2).m_fRMS + Back(3).m_fRMS);
}
}

/*
 * Adds a block of a looped, recorded noise to the output. process copies or interpolates the table
 * into a local block, applies the gain, runs both cuts and then adds the result, so the filters
 * don't touch what the output already holds. reset must come first, as it sets the filters' sample
 * rate, draws the start position and marks the cutoffs as not set.
 */
#include "quasar/audio/sources/analog/VANoise.h"
#include "platform/Random.h"
#include "quasar/Types.h"
#include <algorithm>

namespace QuasarAudioLib2 {

void VANoise::StartAnywhere(int iFrames, VXRandomnessSource& random)
{
    // Scales 16 random bits to a frame from 0 to iFrames - 1: with 48000 frames, 0xffff gives
    // 47999. The product has 64 bits and can't overflow.
    m_dPosition = iFrames < 1 ? 0.0 : double((random.Next() & 0xffff) * uint64_t(iFrames - 1) / 0xffff);
}

void VANoise::reset(float fSampleRate, const NoiseTable& table, VXRandomnessSource& random)
{
    for (KAFilterBiquad* p : { &m_aHighCuts[0], &m_aHighCuts[1], &m_aLowCuts[0], &m_aLowCuts[1] })
        p->setSampleRate(fSampleRate);
    m_fHighCut = m_fLowCut = -1.0f;
    m_pTable = table.m_pLeft;
    StartAnywhere(table.m_iFrames, random);
}

void VANoise::SetCutoffs(float fHighCut, float fLowCut)
{
    // Must be read before m_fHighCut is overwritten below.
    const bool bFirst = m_fHighCut < 0.0f;
    if (m_fHighCut != fHighCut)
        for (KAFilterBiquad& filter : m_aHighCuts)
            filter.setCutoff(fHighCut);
    if (m_fLowCut != fLowCut)
        for (KAFilterBiquad& filter : m_aLowCuts)
            filter.setCutoff(fLowCut);
    m_fHighCut = fHighCut;
    m_fLowCut = fLowCut;
    if (bFirst) // no glide
        for (KAFilterBiquad* p : { &m_aHighCuts[0], &m_aHighCuts[1], &m_aLowCuts[0], &m_aLowCuts[1] })
            p->clearHistory();
}

void VANoise::process(const Settings& settings, const NoiseTable& table, float* pLeft, float* pRight,
                      VXRandomnessSource& random)
{
    const int iFrames = table.m_iFrames;
    if (!table.m_pLeft || iFrames < 1)
        return;
    // The position carries over to a new table if it lies within it; otherwise a new random one is
    // drawn.
    if (table.m_pLeft != m_pTable) {
        m_pTable = table.m_pLeft;
        if (m_dPosition >= iFrames)
            StartAnywhere(iFrames, random);
    }
    SetCutoffs(settings.m_fHighCut, settings.m_fLowCut);

    const float* const apTables[2] = { table.m_pLeft, table.m_pRight ? table.m_pRight : table.m_pLeft };
    float* const apOut[2] = { pLeft, pRight };
    const int iChannels = pRight ? 2 : 1;
    float aaBlock[2][kQuasarBlock];
    if (m_dPosition >= iFrames)
        m_dPosition = 0.0;
    // At a steady rate of 1 the samples are copied in runs up to the table's end. This drops a
    // fraction of the position left by an earlier rate.
    if (settings.m_Rate == ValuePair{ 1.0f, 1.0f }) {
        int k = int(m_dPosition);
        for (int iDone = 0; iDone < kQuasarBlock;) {
            const int iRun = std::min(kQuasarBlock - iDone, iFrames - k);
            for (int c = 0; c < iChannels; ++c)
                std::copy_n(apTables[c] + k, iRun, aaBlock[c] + iDone);
            iDone += iRun;
            k = k + iRun < iFrames ? k + iRun : 0;
        }
        m_dPosition = k;
    } else {
        const float fRateStep = (settings.m_Rate.m_fEnd - settings.m_Rate.m_fStart) / float(kQuasarBlock);
        for (int i = 0; i < kQuasarBlock; ++i) {
            const int k = int(m_dPosition), iNext = k + 1 < iFrames ? k + 1 : 0;
            const float f = float(m_dPosition - k);
            for (int c = 0; c < iChannels; ++c)
                aaBlock[c][i] = apTables[c][k] + f * (apTables[c][iNext] - apTables[c][k]);
            m_dPosition += double(settings.m_Rate.m_fStart + float(i) * fRateStep);
            while (m_dPosition >= iFrames)
                m_dPosition -= iFrames;
        }
    }

    // The last frame is one step short of m_fEnd, so a next block that starts there goes on
    // without a repeated value.
    const float fGain = settings.m_Gain.m_fStart, fGainStep = (settings.m_Gain.m_fEnd - fGain) / float(kQuasarBlock);
    for (int c = 0; c < iChannels; ++c)
        for (int i = 0; i < kQuasarBlock; ++i)
            aaBlock[c][i] *= fGain + float(i) * fGainStep;
    for (KAFilterBiquad* const p : { m_aHighCuts, m_aLowCuts })
        if (pRight)
            p[0].process2(aaBlock[0], aaBlock[1], kQuasarBlock, &p[1]);
        else
            p[0].process(aaBlock[0], kQuasarBlock);
    for (int c = 0; c < iChannels; ++c)
        for (int i = 0; i < kQuasarBlock; ++i)
            apOut[c][i] += aaBlock[c][i];
}
}

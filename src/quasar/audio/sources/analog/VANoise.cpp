#include "quasar/audio/sources/analog/VANoise.h"
#include "platform/Random.h"
#include "quasar/Types.h"

namespace QuasarAudioLib2 {

void VANoise::StartAnywhere(int iFrames, VXRandomnessSource& random)
{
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
    if (table.m_pLeft != m_pTable) {
        m_pTable = table.m_pLeft;
        if (m_dPosition >= iFrames)
            StartAnywhere(iFrames, random);
    }
    SetCutoffs(settings.m_fHighCut, settings.m_fLowCut);

    // Where each frame reads; the last sample's neighbour is the first
    int aFirst[kQuasarBlock], aSecond[kQuasarBlock];
    float aBetween[kQuasarBlock];
    const float fRateStep = (settings.m_Rate.m_fEnd - settings.m_Rate.m_fStart) / float(kQuasarBlock);
    double dPosition = m_dPosition < iFrames ? m_dPosition : 0.0;
    if (settings.m_Rate == ValuePair{ 1.0f, 1.0f })
        dPosition = double(int(dPosition));
    for (int i = 0; i < kQuasarBlock; ++i) {
        const int k = int(dPosition);
        aFirst[i] = k;
        aSecond[i] = k + 1 < iFrames ? k + 1 : 0;
        aBetween[i] = float(dPosition - k);
        dPosition += double(settings.m_Rate.m_fStart + float(i) * fRateStep);
        while (dPosition >= iFrames)
            dPosition -= iFrames;
    }
    m_dPosition = dPosition;

    const float* const apTables[2] = { table.m_pLeft, table.m_pRight ? table.m_pRight : table.m_pLeft };
    float* const apOut[2] = { pLeft, pRight };
    const float fGain = settings.m_Gain.m_fStart, fGainStep = (settings.m_Gain.m_fEnd - fGain) / float(kQuasarBlock);
    for (int c = 0; c < (pRight ? 2 : 1); ++c) {
        const float* const p = apTables[c];
        float aBlock[kQuasarBlock];
        for (int i = 0; i < kQuasarBlock; ++i)
            aBlock[i] = (fGain + float(i) * fGainStep) * (p[aFirst[i]] + aBetween[i] * (p[aSecond[i]] - p[aFirst[i]]));
        m_aHighCuts[c].process(aBlock, kQuasarBlock);
        m_aLowCuts[c].process(aBlock, kQuasarBlock);
        for (int i = 0; i < kQuasarBlock; ++i)
            apOut[c][i] += aBlock[i];
    }
}
}

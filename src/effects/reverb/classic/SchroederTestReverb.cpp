/*
 * Sums the input and its echoes in m_aaEarly, filters that sum in place with m_Cut, and lets
 * LateReverb turn a copy of it into the tail before OnProcess mixes the dry, early and late parts.
 * The setters for decay time, first delay, ratio and number of combs all end in SetRT60Main, which
 * works out delay and feedback of the combs together. The delay lines are addressed by the frame
 * count m_uNow, which Reset does not rewind. There is no tail until combs exist and both a decay
 * time and a comb delay are set.
 */
#include "effects/reverb/classic/SchroederTestReverb.h"
#include "dsp/FiniteSound.h"
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

static constexpr float kMaxCombMs = 500.0f, kMaxAllpassMs = 8.0f, kMaxReflectionMs = 200.0f;

static long CheckedOutputs(long lInputs, long lOutputs)
{
    // The arrays per channel have two elements, hence the limit. The check runs in the initializer
    // of the base class, so it throws before any member is built.
    if (lInputs > lOutputs || lOutputs > 2)
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}

CSchroederTestReverb::CSchroederTestReverb(float fFs, long lInputs, long lOutputs)
    : CBasicFX(fFs, lInputs, CheckedOutputs(lInputs, lOutputs), nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L),
      m_Cut(int(lOutputs), 2, m_ProcData, true, false)
{
    for (long c = 0; c < lOutputs; ++c) {
        // The last echo lies 4 x 50 = 200 ms back.
        m_aInputs[c].Allocate(long(0.001f * kMaxReflectionMs * fFs) + kMaxFrames, size_t(c));
        m_Cut.SetInput(c, m_aaEarly[c]);
        m_Cut.SetOutput(c, m_aaEarly[c]);
    }
    // The two sections together form one fourth-order filter, so they share a frequency and are
    // switched together.
    for (int i = 0; i < 2; ++i)
        m_Cut.SetQ_VariButtN(-1, i, 0.707f, 4, i + 1, false);
    Set1stCut(8000.0f);
    Set1stCutActive(false);
    for (CGlide* p : { &m_Dry, &m_Wet, &m_Early, &m_Late })
        p->SetLength(CGlide::Frames(20.0f, fFs));
    // The levels must be set before Reset, which ends their glides.
    SetLevels(1.0f, 0.0f, 0.0f, 0.0f);
    Reset();
}

void CSchroederTestReverb::Set1stCut(float fHz)
{
    for (int i = 0; i < 2; ++i)
        m_Cut.SetFrequency(-1, i, fHz, true);
}

void CSchroederTestReverb::Set1stCutActive(bool bOn)
{
    for (int i = 0; i < 2; ++i)
        m_Cut.SetActive(-1, i, bOn, false);
}

void CSchroederTestReverb::SetLevels(float fDry, float fWet, float fEarly, float fLate)
{
    m_Dry.Set(fDry);
    m_Wet.Set(fWet);
    m_Early.Set(fEarly);
    m_Late.Set(fLate);
}

void CSchroederTestReverb::AddFilters(std::vector<TFilter>& vFilters, int iCount, float fMaxMs, float fFs)
{
    const size_t uOld = vFilters.size();
    vFilters.resize(size_t(std::clamp(iCount, 0, int(kMaxFilters))));
    // Filters that existed before keep their lines. Each new line gets room for the longest delay,
    // so that later changes of the delay need no allocation.
    for (size_t k = uOld; k < vFilters.size(); ++k)
        for (size_t c = 0; c < 2; ++c)
            vFilters[k].m_aLines[c].Allocate(long(0.001f * fMaxMs * fFs), 2 * k + c);
}

void CSchroederTestReverb::SetNumCombFilter(int iCount)
{
    AddFilters(m_vCombs, iCount, kMaxCombMs, m_fFs);
    // New combs start with a feedback of 0, which LateReverb skips, and the spacing depends on the
    // count, so all of them are computed again.
    SetRT60Main(m_fTime);
}

void CSchroederTestReverb::SetNumAllpassFilter(int iCount)
{
    AddFilters(m_vAllpasses, iCount, kMaxAllpassMs, m_fFs);
    for (size_t k = 0; k < m_vAllpasses.size(); ++k) {
        // Four allpasses get 7, 6, 5 and 4 ms. The first has 7 ms at any count, so all stay below
        // kMaxAllpassMs.
        const float fMs = 5.0f - 4.0f * (float(k) / float(m_vAllpasses.size()) - 0.5f);
        m_vAllpasses[k].m_lDelay = std::max(long(0.001f * fMs * m_fFs), 1L);
    }
}

void CSchroederTestReverb::SetCombDelayTime_ms(float fMs)
{
    m_fCombMs = fMs;
    SetRT60Main(m_fTime);
}

void CSchroederTestReverb::SetParallelCombRatio(float fRatio)
{
    m_fRatio = fRatio;
    SetRT60Main(m_fTime);
}

// From the first to the last comb the delays grow by equal factors, with a little random variation
void CSchroederTestReverb::SetRT60Main(float fSeconds)
{
    m_fTime = fSeconds;
    // A ratio of 3 gives ln 2, which makes the last comb twice as long as the first. The lower
    // limit keeps the logarithm finite for ratios up to 1.
    const float fGrowth = std::log(std::max(m_fRatio - 1.0f, 1e-3f));
    for (size_t k = 0; k < m_vCombs.size(); ++k) {
        TFilter& comb = m_vCombs[k];
        // The negated form also catches NaN. A feedback of 0 takes the comb out of LateReverb.
        if (!(m_fTime > 0.0f && m_fCombMs > 0.0f)) {
            comb.m_fFeedback = 0.0f;
            continue;
        }
        // The first comb is treated apart, as a single comb would otherwise divide by zero.
        const float fPlace = k == 0 ? 0.0f : fGrowth * float(k) / float(m_vCombs.size() - 1);
        const float fShaken = k == 0 ? 0.0f : 0.5f * fPlace * m_Random() / float(k);
        const float fMs = std::clamp(m_fCombMs * std::exp(fPlace) + fShaken, 0.1f, kMaxCombMs);
        comb.m_lDelay = std::max(long(0.001f * fMs * m_fFs), 1L);
        // For example, 50 ms and 2 s give 10^-0.075, about 0.84 or -1.5 dB a pass, and 40 passes
        // fit into the 2 s.
        comb.m_fFeedback = std::pow(10.0f, -0.003f * fMs / m_fTime); // -60 dB after m_fTime
    }
}

void CSchroederTestReverb::Reset()
{
    for (CReverbLine<float>& line : m_aInputs)
        line.Begin(m_uNow);
    for (auto* pFilters : { &m_vCombs, &m_vAllpasses })
        for (TFilter& filter : *pFilters)
            for (CReverbLine<float>& line : filter.m_aLines)
                line.Begin(m_uNow);
    m_Cut.Reset();
    for (CGlide* p : { &m_Dry, &m_Wet, &m_Early, &m_Late })
        p->Jump();
}

long CSchroederTestReverb::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    const TRamp dry = m_Dry.Next(lFrames), wet = m_Wet.Next(lFrames), early = m_Early.Next(lFrames),
                late = m_Late.Next(lFrames);
    float aaIn[2][kMaxFrames];
    for (long c = 0; c < m_lNumOutputs; ++c) {
        // A mono input feeds both channels. All inputs are copied before the first output is
        // written, so the two may share buffers.
        CopyFinite(pInfo->m_ppInputs[std::min(c, m_lNumInputs - 1)], aaIn[c], lFrames);
        for (long lDone = 0, n; lDone < lFrames; lDone += n) {
            n = std::min(lFrames - lDone, CReverbLine<float>::kMaxFrames);
            float* const pEarly = m_aaEarly[c] + lDone;
            m_aInputs[c].Write(m_uNow + size_t(lDone), aaIn[c] + lDone, n);
            std::copy_n(aaIn[c] + lDone, n, pEarly);
            for (long k = 1; k <= 4; ++k) {
                // At 48 kHz the echoes lie 2400, 4800, 7200 and 9600 frames back, with gains of
                // 0.7, 0.35, 0.23 and 0.175.
                const float* const p = m_aInputs[c].Read(m_uNow + size_t(lDone), long(0.05f * float(k) * m_fFs));
                for (long i = 0; i < n; ++i)
                    pEarly[i] += 0.7f / float(k) * p[i];
            }
        }
    }
    m_ProcData.BeginBlock(lFrames);
    m_Cut.Process();
    for (long c = 0; c < m_lNumOutputs; ++c) {
        float aLate[kMaxFrames];
        // The tail takes the sum before the early level is applied, so an early level of 0 does
        // not mute it.
        std::copy_n(m_aaEarly[c], lFrames, aLate);
        for (long lDone = 0, n; lDone < lFrames; lDone += n) {
            n = std::min(lFrames - lDone, CReverbLine<float>::kMaxFrames);
            LateReverb(aLate + lDone, c, m_uNow + size_t(lDone), n);
        }
        early.Scale(m_aaEarly[c], m_aaEarly[c], lFrames);
        late.Add(aLate, m_aaEarly[c], lFrames);
        dry.Scale(aaIn[c], pInfo->m_ppOutputs[c], lFrames);
        wet.Add(m_aaEarly[c], pInfo->m_ppOutputs[c], lFrames);
    }
    // Both channels use the same count for their lines, so it moves on after the last of them.
    m_uNow += size_t(lFrames);
    return lFrames;
}

void CSchroederTestReverb::LateReverb(float* pInOut, long lChannel, size_t uNow, long lFrames)
{
    float aSum[CReverbLine<float>::kMaxFrames] = {};
    for (TFilter& comb : m_vCombs)
        for (long lDone = 0, n; comb.m_fFeedback > 0.0f && lDone < lFrames; lDone += n) {
            // A comb reads what it wrote one delay earlier, so a longer step would need samples
            // that are still to be written.
            n = std::min(lFrames - lDone, comb.m_lDelay);
            float aNew[CReverbLine<float>::kMaxFrames];
            CReverbLine<float>& line = comb.m_aLines[lChannel];
            const float* const p = line.Read(uNow + size_t(lDone), comb.m_lDelay);
            for (long i = 0; i < n; ++i) {
                const float fIn = pInOut[lDone + i], fOut = p[i] + fIn / 128.0f;
                aNew[i] = fIn + comb.m_fFeedback * fOut;
                aSum[lDone + i] += fOut;
            }
            line.Write(uNow + size_t(lDone), aNew, n);
        }
    std::copy_n(aSum, lFrames, pInOut);
    for (TFilter& allpass : m_vAllpasses)
        RunAllpass(allpass.m_aLines[lChannel], uNow, allpass.m_lDelay, allpass.m_lDelay, 0.5f, {}, pInOut, pInOut,
                   lFrames);
}
}

/*
 * Shifts pitch by reading a delay line through two taps that drift against the write position.
 * When the active tap is half a window past the lead, the other is set back by whole windows and a
 * crossfade moves over to it. A window is one period of the detected pitch, so both taps meet in
 * phase. In each call Analyse must run before Shift, which takes its pitch and ratio for every
 * control block from there. Two outputs share one set of taps unless the second is inverted.
 */
#include "dsp/spectral/PitchShifter.h"
#include "dsp/FiniteSound.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

// Runs inside the base class's arguments, so a bad size throws before any member is built.
static long CheckFrames(long lMaxFrames)
{
    if (lMaxFrames < 1)
        throw std::invalid_argument("buffer size > 0 required");
    return lMaxFrames;
}

// The line's length is a power of two, so that Shift can wrap positions with a mask: 44100 Hz
// gives 65536 frames.
CPS::CPS(long lMaxFrames, float fFs, long lInputs, long lOutputs,
         std::unique_ptr<IPitchAnalyser> (*pNewAnalyser)(CProcData&))
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, CheckFrames(lMaxFrames)),
      m_ControlData(std::min(lMaxFrames + CProcData::ControlRateForFsAndTimeResolution(fFs, kControlTime),
                             CGen::kMaxFrames), // whole control blocks are analysed, at most so many frames
                    fFs, kControlTime),
      m_SampleData(lMaxFrames, fFs, 1L), m_pAnalyser(pNewAnalyser ? pNewAnalyser(m_ControlData) : nullptr),
      m_Ratio(m_ControlData, 0), m_Mix(m_SampleData, 0),
      m_lLength(long(std::bit_ceil((unsigned long)(std::max(fFs, 1024.0f)))))
{
    for (long c = 0; c < std::clamp(lOutputs, 0L, 2L); ++c)
        m_aLines[c].Allocate(size_t(m_lLength));
    for (CAlignedBuffer<float>* p : { &m_Sum, &m_Mixes })
        p->Allocate(size_t(lMaxFrames));
    m_Heard.Allocate(size_t(lMaxFrames + m_ControlData.m_lControlBlockSize));
    for (CAlignedBuffer<float>* p : { &m_Pitches, &m_Ratios })
        p->Allocate(size_t(m_ControlData.m_lNumControlBlocks + 1));
    // Entry 0 is kept free for the last result of the previous call; new results start at entry 1.
    m_Ratio.SetOutput(0, m_Ratios.data() + 1);
    m_Mix.SetOutput(0, m_Mixes.data());
    for (CSource* p : { &m_Ratio, &m_Mix }) {
        p->SetTime(200.0f);
        p->SetValue(1.0f, true);
    }
    if (m_pAnalyser) {
        m_pAnalyser->SetMaxFrequency(4000.0f);
        m_pAnalyser->Node().SetOutput(1, m_Pitches.data() + 1);
    }
    SetMaxWindow(std::max(fFs * 0.05f, float(Latency())));
}

void CPS::SetMaxWindow(float fFrames)
{
    // NaN and negative sizes end up as 4. Input is written this far ahead of lWrite, so half the
    // line is left for what lies behind.
    m_fMaxWindow = std::clamp(fFrames > 0.0f ? fFrames : 0.0f, 4.0f, float(m_lLength / 2));
}

void CPS::SetPitchRatio(double dRatio)
{
    // NaN, zero and negative ratios leave the old one in force; the rest is held within four
    // octaves either way.
    if (dRatio > 0.0)
        m_fRatio = float(std::clamp(dRatio, 1.0 / 16.0, 16.0));
}

void CPS::Coefficients(long lIndex, float fValue)
{
    // A crossfade of 50 gives a factor of 2, so a fade lasts half a window; 0 makes it a switch
    // within one frame. The longest window is given in milliseconds above 25.
    if (lIndex == kCrossFade)
        m_fFadeFactor = fValue > 0.0f ? 100.0f / fValue : 1e30f;
    else if (lIndex == kLongestWindow)
        SetMaxWindow((0.025f + 0.001f * fValue) * m_fFs);
    if (!m_pAnalyser)
        return;
    if (lIndex == kGlideMs)
        m_pAnalyser->SetGlide(fValue);
    else if (lIndex == kQuantizeStrength)
        m_pAnalyser->SetQuantizeStrength(0.01f * fValue);
    else if (lIndex == kReferenceHz)
        m_pAnalyser->CreateQuantizeTable(fValue, nullptr);
    else if (lIndex >= kFirstNote && lIndex < kFirstNote + 12)
        m_pAnalyser->SetQuantizeNote(lIndex - kFirstNote, fValue == 1.0f);
    else if (lIndex == kHighestHz)
        m_pAnalyser->SetMaxFrequency(fValue);
    else if (lIndex == kOverlap)
        m_pAnalyser->SetOverlap(int(std::clamp(fValue > 0.0f ? fValue : 0.0f, 1.0f, 16.0f)));
}

void CPS::Reset()
{
    for (CAlignedBuffer<float>* p : { &m_aLines[0], &m_aLines[1], &m_Sum, &m_Heard, &m_Pitches, &m_Ratios })
        p->Clear();
    m_lHeard = m_lBlocks = 0;
    // Makes Analyse begin with the wanted ratio instead of the one left from before.
    m_bFresh = true;
    for (TTaps& taps : m_aTaps)
        taps = TTaps{ { m_fLead, m_fLead } };
    if (m_pAnalyser)
        m_pAnalyser->Node().Reset();
    m_Ratio.Reset();
    m_Mix.Reset();
}

void CPS::TickleMemory()
{
    for (const CAlignedBuffer<float>* p : { &m_aLines[0], &m_aLines[1], &m_Sum, &m_Heard, &m_Pitches, &m_Ratios })
        TickleMemoryRange(p->data(), p->size() * sizeof(float));
    if (m_pAnalyser)
        m_pAnalyser->TickleMemory();
}

long CPS::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    if (lFrames < 1 || m_lNumInputs < 1 || m_lNumOutputs < 1)
        return lFrames;
    m_SampleData.BeginBlock(lFrames);
    if (m_fTimeNow != m_fTime) {
        m_fTimeNow = m_fTime;
        m_Ratio.SetTime(m_fTimeNow);
    }
    // Only the target is set here: Analyse runs the ratio once per control block, while the mix
    // runs for every frame.
    m_Ratio.SetValue(m_fRatio, false);
    m_Mix.SetValue(m_fWet, false);
    m_Mix.Process();

    // A single input feeds both channels; an unconnected one is silence.
    const auto in = [&](long c) {
        float* const p = pInfo->m_ppInputs[c < m_lNumInputs ? c : 0];
        return p ? p : CGen::m_pNullBuf;
    };
    const auto out = [&](long c) {
        float* const p = pInfo->m_ppOutputs[c];
        return p ? p : m_ControlData.m_pDummyBuf;
    };
    const bool bInvert = m_bInvert && m_lNumOutputs > 1;
    if (bInvert && !m_bInverts) // until now both channels shared the first one's taps
        m_aTaps[1] = m_aTaps[0];
    m_bInverts = bInvert;
    if (bInvert) {
        float* pSecond = in(1);
        if (pSecond == out(0)) { // read before the first channel writes over it
            Vec::Copy(pSecond, m_Sum.data(), Vec::TLen(lFrames));
            pSecond = m_Sum.data();
        }
        // Channel 0 has to go first: only its call runs Analyse, and channel 1 uses the same
        // results.
        Core(in(0), out(0), lFrames, 0);
        Core(pSecond, out(1), lFrames, 1);
    } else if (m_lNumOutputs > 1)
        Core(in(0), in(1), out(0), out(1), lFrames);
    else
        Core(in(0), out(0), lFrames, 0);
    return lFrames;
}

// Analyses whole control blocks, wherever the host's blocks end. The result of each counts during the next one.
void CPS::Analyse(const float* pIn, long lFrames)
{
    const long lControl = long(m_ControlData.m_lControlBlockSize);
    m_Pitches[0] = m_Pitches[m_lBlocks];
    m_Ratios[0] = m_bFresh ? float(m_fRatio) : m_Ratios[m_lBlocks];
    m_bFresh = false;
    // Frames until the first result is due. With control blocks of 64 and 50 frames held, a call
    // of 100 uses entry 0 for 14 frames, entry 1 for 64 and entry 2 for the last 22.
    m_lFirst = lControl - m_lHeard;
    CopyFinite(pIn, m_Heard.data() + m_lHeard, lFrames);
    m_lHeard += lFrames;
    m_lBlocks = m_lHeard / lControl;
    // Too little for a control block: entry 0 serves the whole call.
    if (m_lBlocks == 0)
        return;
    const long lWhole = m_lBlocks * lControl;
    m_ControlData.BeginBlock(lWhole);
    if (m_pAnalyser) {
        m_pAnalyser->Node().SetInput(0, m_Heard.data());
        m_pAnalyser->Node().Process();
    }
    m_Ratio.Process();
    m_lHeard -= lWhole;
    std::copy_n(m_Heard.data() + lWhole, m_lHeard, m_Heard.data());
}

void CPS::Core(float* pIn, float* pOut, long lFrames, long lChannel)
{
    if (lChannel == 0)
        Analyse(pIn, lFrames);
    if (lChannel >= 0 && lChannel < 2 && !m_aLines[lChannel].empty())
        Shift<1>(m_aTaps[lChannel], lChannel, &pIn, &pOut, lFrames);
}

void CPS::Core(float* pInL, float* pInR, float* pOutL, float* pOutR, long lFrames)
{
    // One analysis of the sum and one set of taps keep the two channels in step with each other.
    Vec::Add(pInL, pInR, m_Sum.data(), Vec::TLen(lFrames));
    Analyse(m_Sum.data(), lFrames);
    float* const apIn[2] = { pInL, pInR };
    float* const apOut[2] = { pOutL, pOutR };
    Shift<2>(m_aTaps[0], 0, apIn, apOut, lFrames);
}

template <int N> void CPS::Shift(TTaps& taps, long lFirst, float* const* ppIn, float* const* ppOut, long lFrames)
{
    const long lMask = m_lLength - 1, lControl = long(m_ControlData.m_lControlBlockSize), lGap = long(m_fMaxWindow);
    const float fFactor = m_fFadeFactor, fReach = 1.0f + 1.0f / fFactor; // windows that a tap moves in its life
    // fRoom is the way from the lead to the newest input, less one frame for the interpolation.
    const float fLead = m_fLead, fRoom = m_fMaxWindow - fLead - 1.0f, fDefault = 0.05f * m_fFs;
    float* apLines[N];
    const float* apDry[N];
    for (int c = 0; c < N; ++c) {
        apLines[c] = m_aLines[lFirst + c].data();
        apDry[c] = m_ppDry && m_ppDry[lFirst + c] ? m_ppDry[lFirst + c] : ppIn[c];
    }

    float aOffset[2] = { taps.aOffset[0], taps.aOffset[1] }, fFade = taps.fFade, fStep = taps.fStep;
    long lWrite = taps.lWrite;
    int iActive = taps.iActive;
    for (long lBlock = 0, n = 0; n < lFrames; ++lBlock) {
        const float fPitch = m_Pitches[lBlock], fRatio = m_Ratios[lBlock];
        // The drift is relative to lWrite, which itself moves one frame at a time: ratio 2 drifts
        // by 1, and the inverted channel, at 0.5, by -0.5.
        const float fDrift = (lFirst == 0 ? fRatio : 1.0f / fRatio) - 1.0f; // SetInvert: opposite direction
        float fWindow = fPitch > 0.0f ? 1.0f / fPitch : fDefault;
        // Shifting up, the old tap runs on while it fades out; shifting down, the new tap starts
        // half a window beyond the lead. Hence the two limits.
        fWindow = std::min(fWindow, fDrift > 0.0f ? fRoom / fReach : 2.0f * fRoom); // a tap must not overtake the input
        fWindow = std::clamp(fWindow, 2.0f, float(m_lLength / 4));
        // Shifting up shortens the fade by the ratio, so the tap still reads the same stretch:
        // with a window of 100, factor 2 and ratio 2 it takes 25 frames and reads 50.
        const float fFadeStep = fFactor / fWindow * (fDrift > 0.0f ? fDrift + 1.0f : 1.0f);
        const float fDirection = fDrift >= 0.0f ? 1.0f : -1.0f;
        fStep = iActive ? fFadeStep : -fFadeStep;
        // Written as a negation so that NaN is caught too.
        for (float& f : aOffset)
            if (!(std::abs(f) < float(m_lLength)))
                f = 0.0f;

        for (const long lEnd = std::min(m_lFirst + lBlock * lControl, lFrames); n < lEnd; ++n) {
            aOffset[0] += fDrift;
            aOffset[1] += fDrift;
            if (const float fAway = fDirection * (aOffset[iActive] - fLead); fAway >= 0.5f * fWindow) {
                iActive ^= 1;
                // Whole windows keep the phase, even if the window has just shrunk: 260 frames
                // away with a window of 100 goes back by 300, to 40 before the lead.
                aOffset[iActive] = aOffset[iActive ^ 1] - fDirection * fWindow * std::floor(fAway / fWindow + 0.5f);
                fStep = iActive ? fFadeStep : -fFadeStep;
            }
            fFade = std::clamp(fFade + fStep, 0.0f, 1.0f);

            long alAt[2];
            float afRest[2];
            for (int t = 0; t < 2; ++t) {
                // Rounded down, not towards zero: -0.25 becomes -1 with a rest of 0.75, so the
                // rest stays between 0 and 1.
                const float fWhole = std::floor(aOffset[t]);
                alAt[t] = lWrite + long(fWhole);
                afRest[t] = aOffset[t] - fWhole;
            }
            float aIn[N], aDry[N]; // all before the first output, which may be an input
            for (int c = 0; c < N; ++c) {
                aIn[c] = ppIn[c][n];
                aDry[c] = apDry[c][n];
            }
            const float fMix = m_Mixes[n];
            for (int c = 0; c < N; ++c) {
                float* const p = apLines[c];
                // Written before the taps read, since they may reach up to this frame. NaN,
                // infinity and huge values are stored as silence. The mask also wraps negative
                // positions.
                p[(lWrite + lGap) & lMask] = (std::abs(aIn[c]) < 1e10f ? aIn[c] : 0.0f) + 1e-10f;
                float aTap[2];
                for (int t = 0; t < 2; ++t) {
                    const float f = p[alAt[t] & lMask];
                    aTap[t] = f + afRest[t] * (p[(alAt[t] + 1) & lMask] - f);
                }
                const float fWet = aTap[0] + fFade * (aTap[1] - aTap[0]);
                ppOut[c][n] = fMix * fWet + (1.0f - fMix) * aDry[c];
            }
            lWrite = (lWrite + 1) & lMask;
        }
    }
    // The next call resumes from here, even in the middle of a fade.
    taps = TTaps{ { aOffset[0], aOffset[1] }, fFade, fStep, lWrite, iActive };
}
}

/*
 * Supplies a single biquad, a pair of biquads in series, and a filter that lowers the sample rate
 * by averaging. The pair hands each setting and buffer on to its two sections and runs them in
 * order, the second one in place on the output of the first. The averaging filter sums the input
 * until a window is full, then puts out the mean until the next window is full; each channel has
 * its own window, which lives on between calls.
 */
#include "dsp/synthfilters/BQFilter.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CMMFilterType* NewFilterModelBiquad(const TMMFilterArgs& args)
{
    return new CBQFilter(args.m_ProcData, args.m_lChannels, args.m_fFreqMin, args.m_fFreqMax, args.m_bLinearCutoff,
                         args.m_lCompatMode);
}

namespace {
// A band-pass and a peaking section one after the other, with the same controls
class CFilterBiquadBP final : public CMMFilterType
{
public:
    explicit CFilterBiquadBP(const TMMFilterArgs& args)
        : CMMFilterType(args.m_ProcData, args.m_lChannels, args.m_fFreqMin, args.m_fFreqMax, args.m_bLinearCutoff, 0),
          m_aSections{ Section(args, CBQFilter::kBandPass), Section(args, CBQFilter::kPeakingStrong) }
    {}
    void SetInput(long lChannel, float* pBuffer) override { m_aSections[0].SetInput(lChannel, pBuffer); }
    void SetOutput(long lChannel, float* pBuffer) override
    {
        m_aSections[0].SetOutput(lChannel, pBuffer);
        // The second section reads the buffer that the first one writes and then overwrites it, so
        // the pair needs no buffer in between.
        m_aSections[1].SetInput(lChannel, Out(pBuffer));
        m_aSections[1].SetOutput(lChannel, pBuffer);
    }
    void SetModulation(long lIndex, float* pBuffer) override
    {
        for (CBQFilter& s : m_aSections)
            s.SetModulation(lIndex, pBuffer);
    }
    void SetCutoff(float f) override
    {
        // The base class is not called in these setters: its own copies of the settings stay as
        // they were, and just the sections work with the new ones.
        for (CBQFilter& s : m_aSections)
            s.SetCutoff(f);
    }
    void SetResonance(float f) override
    {
        for (CBQFilter& s : m_aSections)
            s.SetResonance(f);
    }
    void SetDrive(float f) override
    {
        for (CBQFilter& s : m_aSections)
            s.SetDrive(f);
    }
    void Reset() override
    {
        for (CBQFilter& s : m_aSections)
            s.Reset();
    }
    void Process() override
    {
        // The order matters: the second section's input is valid only after the first has run.
        for (CBQFilter& s : m_aSections)
            s.Process();
    }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override
    {
        // The group is handled here for the pair as a whole. The sections then get nullptr, so
        // that they don't receive the group a second time.
        lOffset = RunGroup(lStride, lOffset, ppNodes, lStride == 1 ? m_pProcData.m_lFrames : 1);
        for (CBQFilter& s : m_aSections)
            s.Process(lStride, lOffset, nullptr);
    }

private:
    static CBQFilter Section(const TMMFilterArgs& args, long lMode)
    {
        CBQFilter section(args.m_ProcData, args.m_lChannels, args.m_fFreqMin, args.m_fFreqMax, args.m_bLinearCutoff,
                          args.m_lCompatMode);
        // The pair has no SetMode that reaches its sections, so each keeps the mode it is given
        // here.
        section.SetMode(lMode);
        section.SetSmoothing(true);
        return section;
    }

    CBQFilter m_aSections[2];
};
} // namespace

CMMFilterType* NewFilterModelBandPassPair(const TMMFilterArgs& args) { return new CFilterBiquadBP(args); }

namespace {
// Holds the average of a window of samples; the cutoff sets the window's length
class CFilterDownsample final : public CMMFilterType
{
public:
    explicit CFilterDownsample(const TMMFilterArgs& args)
        : CMMFilterType(args.m_ProcData, args.m_lChannels, 20.0f, 20000.0f, false, 0)
    {}

    void Reset() override
    {
        std::fill_n(m_aWindows, kMaxChannels, TWindow());
        m_bReset = true;
    }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen**) override
    {
        const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
        const bool bReset = m_bReset;
        m_bReset = false;
        // The test for frames protects the reading of pIn[0] below.
        for (long c = 0; c < m_lNumChannels && lFrames > 0; ++c) {
            const float* pIn = m_pfIn[c] + lOffset;
            float* pOut = m_pfOut[c] + lOffset;
            TWindow w = m_aWindows[c];
            // Until the first window is full the held value is heard. Starting from the first
            // sample avoids a stretch of silence.
            if (bReset)
                w.m_fHeld = pIn[0];
            for (long lStart = 0, k = lOffset; lStart < lFrames; lStart += lBlock, k += lStride) {
                const float fCutoff = Modulated(0, m_fCutoff, 1.0f, k);
                // The window lasts half a period of the cutoff frequency: 1000 Hz at a rate of 48
                // kHz gives 24 samples.
                const float fLength =
                    0.5f * m_pProcData.m_fFs / (m_fFreqMin * std::pow(10.0f, fCutoff * m_fLogFreqRatio));
                for (long i = lStart * lStride; i < std::min(lStart + lBlock, lFrames) * lStride; i += lStride) {
                    w.m_fSum += pIn[i];
                    w.m_fCount += 1.0f;
                    w.m_fPhase += 1.0f;
                    if (w.m_fPhase >= fLength) {
                        // The count is at least 1 here, as it has just been raised.
                        w.m_fHeld = w.m_fSum / w.m_fCount;
                        w.m_fSum = w.m_fCount = 0.0f;
                        // The fraction goes over to the next window: a length of 2.5 gives windows
                        // of 3 and 2 samples in turn. A length below 1 is taken as 1 in fmod, and
                        // each sample passes through.
                        w.m_fPhase = std::fmod(w.m_fPhase, std::max(fLength, 1.0f)); // the length may have shrunk
                    }
                    pOut[i] = w.m_fHeld;
                }
            }
            m_aWindows[c] = w;
        }
    }

private:
    struct TWindow
    {
        // The count is kept apart from the phase, because the phase may start with a fraction left
        // over while the mean needs the true number of samples.
        float m_fSum = 0.0f, m_fCount = 0.0f, m_fPhase = 0.0f, m_fHeld = 0.0f;
    };
    TWindow m_aWindows[kMaxChannels];
};
} // namespace

CMMFilterType* NewFilterModelDownsample(const TMMFilterArgs& args) { return new CFilterDownsample(args); }
}

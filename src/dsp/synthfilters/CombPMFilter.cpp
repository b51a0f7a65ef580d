/*
 * Feeds the input into a delay line whose output returns to it, which gives resonances at the
 * pitch of the delay. For each control block Process derives a delay and a TLoop from the
 * modulated parameters and hands them to RunFractional, which interpolates and damps, or to
 * RunWhole, which fades between whole delays. Both glide from m_Loop to the new settings and store
 * these there, so the next block starts where the last one ended. After all blocks, the optional
 * limiter and then the DC blocker go over the finished output.
 */
#include "dsp/synthfilters/MMFilterType.h"
#include "dsp/Units.h"
#include "platform/AlignedBuffer.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace {
// A delay line with damped feedback: cutoff is its pitch, resonance the feedback, drive the damping
class CCombPMFilter final : public CMMFilterType
{
public:
    CCombPMFilter(CProcData& procData, long lChannels, bool bLimiter);
    void Reset() override { m_bReset = true; }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;

private:
    // Limit of the line's values, for damaged input: at full feedback a full-scale tone in tune comes up to this
    static constexpr float kMost = 1e4f;
    enum EMode : long { kBothSigns, kPositive, kNegative };
    // A filter that is applied twice
    struct TDamping
    {
        // H(z) = (m_b0 + m_b1 / z) / (1 + m_a / z); these defaults let the signal through
        // unchanged. LoopFor keeps m_b0 + m_b1 = 1 + m_a, so the gain at 0 Hz is 1 and damping
        // can't raise the feedback there.
        float m_a = 0.0f, m_b0 = 1.0f, m_b1 = 0.0f;
    };
    struct TChannel
    {
        CAlignedBuffer<float> m_vLine;
        // One damping state for each of the two passes, then the memory of BlockDC.
        float m_aDamping[2] = {}, m_fLastIn = 0.0f, m_fLastOut = 0.0f;
    };
    // The loop's settings, which glide over a control block
    struct TLoop
    {
        float m_fFeedback = 0.0f, m_fInput = 0.0f;
        TDamping m_Damping;
        // The settings at the share f of the way to others
        TLoop Towards(const TLoop& to, float f) const
        {
            const auto mix = [f](float a, float b) { return a + f * (b - a); };
            return { mix(m_fFeedback, to.m_fFeedback),
                     mix(m_fInput, to.m_fInput),
                     { mix(m_Damping.m_a, to.m_Damping.m_a), mix(m_Damping.m_b0, to.m_Damping.m_b0),
                       mix(m_Damping.m_b1, to.m_Damping.m_b1) } };
        }
    };

    float Frequency(float fCutoff) const;
    TLoop LoopFor(float fFeedback, float fDamping, float fPeriod, float fDelay) const;
    void RunFractional(long lFrom, long lFrames, long lStride, const TLoop& to, float fStep);
    void RunWhole(long lFrom, long lFrames, long lStride, const TLoop& to);
    void Limit(long lOffset, long lStride);
    void BlockDC(long lOffset, long lStride);
    // Corrects by one length at most, so an index may lie no further than that outside the line.
    long Wrap(long l) const { return l < 0 ? l + m_lLength : l >= m_lLength ? l - m_lLength : l; }

    long m_lLength, m_lWrite = 0;
    TChannel m_aChannels[kMaxChannels];
    TLoop m_Loop;                                          // as reached at the end of the last control block
    float m_fInvDelay = 0.0f;                              // 1 / delay, since that glides as a frequency
    float m_fOldTap = 0.0f, m_fTap = 0.0f, m_fFade = 1.0f; // of the modes that fade between whole delays
    bool m_bLimiter;
    float m_fEnvelope = 0.0f, m_fGain = 1.0f, m_fGainStep = 0.0f;
};
} // namespace

// The line holds 62 ms, 2734 samples at 44.1 kHz. The 50 ms period of 20 Hz, 2205 samples, fits in
// with room for the interpolation.
CCombPMFilter::CCombPMFilter(CProcData& procData, long lChannels, bool bLimiter)
    : CMMFilterType(procData, std::clamp(lChannels, 1L, kMaxChannels), 20.0f, 20000.0f, false, 0),
      m_lLength(std::max(long(0.062f * procData.m_fFs + 0.5f), 16L)), m_bLimiter(bLimiter)
{
    m_fDrive = 1.0f;
    for (long c = 0; c < m_lNumChannels; ++c)
        m_aChannels[c].m_vLine = CAlignedBuffer<float>(size_t(m_lLength));
}

float CCombPMFilter::Frequency(float f) const
{
    // Three decades: 0 gives 20 Hz, 0.5 gives 632 Hz and 1 gives 20 kHz.
    if (m_lCompatMode == 0)
        return 20.0f * std::pow(10.0f, 3.0f * f);
    return HzOfNote(NoteOfCutoff(f));
}

CCombPMFilter::TLoop CCombPMFilter::LoopFor(float r, float d, float fPeriod, float fDelay) const
{
    TLoop loop;
    TDamping& damping = loop.m_Damping;
    if (m_lMode == kBothSigns) {
        // Resonance 0.5 means no feedback, and the sign changes there: 0.75 gives 1 - 0.0001^0.5 =
        // 0.99, 0.25 gives -0.99. The ends reach 0.9999 in size, so the loop stays below 1. As the
        // input gain is the same number, at 0.5 the line gets nothing and the output is the plain
        // input.
        loop.m_fFeedback = loop.m_fInput =
            r > 0.5f ? 1.0f - std::pow(0.0001f, 2.0f * r - 1.0f) : std::pow(0.0001f, 1.0f - 2.0f * r) - 1.0f;
        // v is the gain of one damping pass at the Nyquist frequency. The period is in the
        // exponent because a long loop is passed less often: it damps more each time, and the loss
        // per second is the same at every pitch.
        const float v = std::pow(10.0f, -125.0f * d * d * fPeriod);
        damping.m_a = (v - 1.0f) / (v + 1.0f);
        damping.m_b0 = (0.5f + 0.5f * v) * (1.0f + damping.m_a);
        damping.m_b1 = (0.5f - 0.5f * v) * (1.0f + damping.m_a);
    } else {
        loop.m_fFeedback = m_lMode == kNegative ? -0.99f * r : 0.99f * r;
        loop.m_fInput = m_lMode <= kNegative ? loop.m_fFeedback : 1.0f;
        // The corner lies at four times the loop's frequency, held below half the sample rate,
        // where the tangent has its pole. A delay of 100 samples gives 0.04, one of 4 samples
        // would give 1 and is cut to 0.49. At the Nyquist frequency one pass has the gain e, which
        // is 1 without drive and 0.25 at full drive.
        const float w = std::tan(float(M_PI) * std::min(4.0f / fDelay, 0.49f)), c = 1.0f / (1.0f - 0.5f * d),
                    e = 1.0f / (c * c);
        damping.m_a = (w - c) / (w + c);
        damping.m_b0 = 0.5f * ((1.0f - damping.m_a) * e + 1.0f + damping.m_a);
        damping.m_b1 = 0.5f * ((damping.m_a - 1.0f) * e + 1.0f + damping.m_a);
    }
    return loop;
}

void CCombPMFilter::RunFractional(long lFrom, long lFrames, long lStride, const TLoop& to, float fStep)
{
    const float fShare = 1.0f / float(lFrames);
    for (long c = 0; c < m_lNumChannels; ++c) {
        TChannel& channel = m_aChannels[c];
        float* const pLine = channel.m_vLine.data();
        float const* pIn = m_pfIn[c] + lFrom;
        float* pOut = m_pfOut[c] + lFrom;
        float z0 = channel.m_aDamping[0], z1 = channel.m_aDamping[1], fInvDelay = m_fInvDelay;
        long lWrite = m_lWrite;
        for (long n = 1, i = 0; n <= lFrames; ++n, i += lStride) {
            // Counting from 1 makes the last frame use exactly the settings in to.
            const TLoop loop = m_Loop.Towards(to, float(n) * fShare);
            const TDamping& d = loop.m_Damping;
            const float t = 1.0f / fInvDelay, x = pIn[i];
            const long lWhole = long(t), j = Wrap(lWrite - lWhole);
            const float u = t - float(lWhole), u2 = u * u, u3 = u2 * u;
            // A cubic through four neighbours. At u = 0 only j + 2 counts, towards u = 1 the
            // weight moves to j + 1, so the signal is delayed by t - 2: for t = 100.25 by 98.25
            // samples. With t at least 4, j + 3 is at most the sample written last.
            const float y = 0.5f * ((2.0f * u2 - u3 - u) * pLine[Wrap(j + 3)] +
                                    (3.0f * u3 - 5.0f * u2 + 2.0f) * pLine[Wrap(j + 2)] +
                                    (u + 4.0f * u2 - 3.0f * u3) * pLine[Wrap(j + 1)] + (u3 - u2) * pLine[j]);
            const float v = loop.m_fFeedback * y, s0 = d.m_b0 * v + z0, s1 = d.m_b0 * s0 + z1;
            z0 = d.m_b1 * v - d.m_a * s0;
            z1 = d.m_b1 * s0 - d.m_a * s1;
            // Only the input is scaled by m_fInput here; the feedback has been applied before the
            // damping. The line is written after it was read, since the interpolation needs values
            // of earlier frames.
            pLine[lWrite] = std::clamp(s1 + loop.m_fInput * x, -kMost, kMost);
            pOut[i] = x + y;
            lWrite = Wrap(lWrite + 1);
            fInvDelay += fStep;
        }
        channel.m_aDamping[0] = z0;
        channel.m_aDamping[1] = z1;
    }
    // Set after the channel loop, like the two members below: every channel has to start from the
    // same settings, delay and write position.
    m_Loop = to;
    m_fInvDelay += fStep * float(lFrames);
    m_lWrite = (m_lWrite + lFrames) % m_lLength;
}

void CCombPMFilter::RunWhole(long lFrom, long lFrames, long lStride, const TLoop& to)
{
    // A fade between two delays takes 10 ms, 441 frames at 44.1 kHz.
    const float fFadeStep = 1.0f / (0.01f * m_pProcData.m_fFs);
    for (long i = 0; i < lFrames; ++i) {
        const long lOld = Wrap(m_lWrite - std::min(long(m_fOldTap), m_lLength - 1)),
                   lNew = Wrap(m_lWrite - std::min(long(m_fTap), m_lLength - 1));
        // Of the loop only the feedback is used: the line gets the input at full level and
        // undamped feedback, and the output is the delayed signal alone.
        const float fFeedback = m_Loop.Towards(to, float(i + 1) / float(lFrames)).m_fFeedback;
        for (long c = 0; c < m_lNumChannels; ++c) {
            float* const pLine = m_aChannels[c].m_vLine.data();
            const float y = m_fFade >= 1.0f ? pLine[lNew] : (1.0f - m_fFade) * pLine[lOld] + m_fFade * pLine[lNew];
            pLine[m_lWrite] = m_pfIn[c][lFrom + i * lStride] + fFeedback * y;
            m_pfOut[c][lFrom + i * lStride] = y;
        }
        m_lWrite = Wrap(m_lWrite + 1);
        // m_fOldTap follows only when the fade is complete. Until then both taps must stay as they
        // are, or the sound would jump.
        if (m_fFade < 1.0f && (m_fFade += fFadeStep) >= 1.0f) {
            m_fFade = 1.0f;
            m_fOldTap = m_fTap;
        }
    }
    m_Loop = to;
}

// Turns the output down within milliseconds when it rises above 1, and slowly up again
void CCombPMFilter::Limit(long lOffset, long lStride)
{
    // The envelope moves in straight lines: up by 1 in 7.5 ms, down by 1 in 50 ms, both times
    // fScale. A peak of 160 gives a scale of 10.
    const float fRise = 1.0f / (0.0075f * m_pProcData.m_fFs), fFall = 1.0f / (0.05f * m_pProcData.m_fFs);
    for (long i = lOffset, n = m_pProcData.m_lFrames; n > 0; --n, i += lStride) {
        float fPeak = 0.0f;
        for (long c = 0; c < m_lNumChannels; ++c)
            fPeak = std::max(fPeak, std::abs(m_pfOut[c][i]));
        // Feedback can make sounds far louder than 16: the envelope keeps up with them
        const float fScale = std::max(1.0f, std::max(m_fEnvelope, std::min(fPeak, kMost)) / 16.0f);
        m_fEnvelope -= fFall * fScale;
        if (fPeak > m_fEnvelope)
            m_fEnvelope += std::min(fPeak - m_fEnvelope, fRise * fScale);
        m_fEnvelope = std::max(m_fEnvelope, 0.0f);
        // The gain only drops here, and the step is set to bring it back to 1 in 7.5 seconds: an
        // envelope of 2 gives a gain of 0.5, which then climbs by 0.5 over that time unless a
        // louder moment pulls it down again.
        if (m_fEnvelope > 1.0f && 1.0f / m_fEnvelope < m_fGain) {
            m_fGain = 1.0f / m_fEnvelope;
            m_fGainStep = (1.0f - m_fGain) / (7.5f * m_pProcData.m_fFs);
        }
        if (m_fGain < 1.0f) {
            for (long c = 0; c < m_lNumChannels; ++c)
                m_pfOut[c][i] *= m_fGain;
            m_fGain += m_fGainStep;
        }
    }
}

void CCombPMFilter::BlockDC(long lOffset, long lStride)
{
    for (long c = 0; c < m_lNumChannels; ++c) {
        float fIn = m_aChannels[c].m_fLastIn, fOut = m_aChannels[c].m_fLastOut;
        for (long i = lOffset, n = m_pProcData.m_lFrames; n > 0; --n, i += lStride) {
            const float x = m_pfOut[c][i];
            fOut = x - fIn + 0.9992876f * fOut; // a high-pass at 5 Hz, if the rate is 44.1 kHz
            fIn = x;
            m_pfOut[c][i] = fOut;
        }
        m_aChannels[c].m_fLastIn = fIn;
        // fOut feeds on itself, so a NaN kept here would go on in all later blocks.
        m_aChannels[c].m_fLastOut = std::isfinite(fOut) ? fOut : 0.0f;
    }
}

void CCombPMFilter::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    lOffset = RunGroup(lStride, lOffset, ppNodes, lStride == 1 ? lFrames : 1);
    bool bReset = std::exchange(m_bReset, false);
    if (!GetUsed() || lFrames < 1)
        return;
    const float fFs = m_pProcData.m_fFs;
    for (long lStart = 0, k = 0; lStart < lFrames; lStart += lBlock, ++k) {
        // Index of the block's modulation value. Interleaved voices step by the stride: lane 2 of
        // 4 reads 2, 6, 10. With stride 1 the offset counts frames, so 128 with blocks of 32
        // starts at 4.
        const long lMod = (lStride == 1 ? lOffset / lBlock : lOffset) + k * lStride,
                   n = std::min(lBlock, lFrames - lStart);
        const float fPeriod = 1.0f / Frequency(Modulated(0, m_fCutoff, 1.0f, lMod));
        const bool bWhole = m_lCompatMode != 0 && (m_lMode == kPositive || m_lMode == kNegative);
        // The interpolation shortens the delay by two samples, and reads up to three after the delayed one
        const float fDelay =
            bWhole ? fPeriod * fFs + 0.5f : std::clamp(fPeriod * fFs + 2.0f, 4.0f, float(m_lLength - 4));
        const TLoop loop =
            LoopFor(Modulated(1, m_fResonance, 1.0f, lMod), Modulated(2, m_fDrive, 1.0f, lMod), fPeriod, fDelay);
        // Only the first block after a reset comes here. It takes its own settings as the starting
        // point, so nothing glides in from the sound before.
        if (std::exchange(bReset, false)) {
            m_Loop = loop;
            m_lWrite = std::min(long(fPeriod * fFs + 0.5f), m_lLength - 1);
            for (TChannel& channel : m_aChannels) {
                channel.m_vLine.Clear();
                std::fill_n(channel.m_aDamping, 2, 0.0f);
                channel.m_fLastIn = channel.m_fLastOut = 0.0f;
            }
            m_fOldTap = m_fTap = fDelay;
            m_fInvDelay = 1.0f / fDelay;
            m_fFade = m_fGain = 1.0f;
            m_fEnvelope = m_fGainStep = 0.0f;
        }
        if (bWhole) {
            // A new delay that arrives during a fade waits: the comparison is made again at the
            // next control block, with the delay that is wanted by then.
            if (m_fFade >= 1.0f && fDelay != m_fTap) {
                m_fOldTap = m_fTap;
                m_fTap = fDelay;
                m_fFade = 0.0f;
            }
            RunWhole(lOffset + lStart * lStride, n, lStride, loop);
            // Kept within the range of the fractional path, so that a change of mode glides on
            // from a delay which that path may read.
            m_fInvDelay = 1.0f / std::clamp(fDelay, 4.0f, float(m_lLength - 4));
        } else {
            RunFractional(lOffset + lStart * lStride, n, lStride, loop, (1.0f / fDelay - m_fInvDelay) / float(n));
        }
    }
    if (m_bLimiter)
        Limit(lOffset, lStride);
    BlockDC(lOffset, lStride);
}

CMMFilterType* NewFilterModelComb(const TMMFilterArgs& args)
{
    return new CCombPMFilter(args.m_ProcData, args.m_lChannels, args.m_lCompatMode == 0);
}
}

/*
 * Replaces the input by a sine oscillator whose phase the input pushes around. For each control
 * block Process computes a target TVoice from the modulated parameters and glides to it from
 * m_Voice, sample by sample. The channels share one running phase but keep their own last two
 * outputs for the feedback. In mode 1 Level also measures the input through an envelope follower,
 * and the sine follows that loudness.
 */
#include "dsp/blocks/dynamics/EnvFollower.h"
#include "dsp/synthfilters/MMFilterType.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

namespace {
// Outputs a sine whose phase the input modulates: cutoff is its pitch, resonance the depth, drive its feedback
class CFMFilter final : public CMMFilterType
{
public:
    explicit CFMFilter(const TMMFilterArgs& args)
        : CMMFilterType(args.m_ProcData, std::clamp(args.m_lChannels, 1L, kMaxChannels), args.m_fFreqMin,
                        args.m_fFreqMax, args.m_bLinearCutoff, 0),
          m_FollowerData(args.m_ProcData.m_lControlBlockSize, args.m_ProcData.m_fFs,
                         args.m_ProcData.m_lControlBlockSize),
          m_aFollowers{ CEnvFollower(m_FollowerData), CEnvFollower(m_FollowerData) }
    {
        for (CEnvFollower& follower : m_aFollowers) {
            follower.SetMaximum(1.0f);
            follower.SetAttack(10.0f);
            follower.SetRelease(200.0f);
        }
    }
    void Reset() override { m_bReset = true; }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;

private:
    // In cycles per sample, and cycles per unit of input and of output
    struct TVoice
    {
        float m_fStep, m_fDepth, m_fFeedback;
    };
    float Level(long lChannel, long lFrom, long lFrames, long lStride);

    // Must stay ahead of the followers, which are constructed with it.
    CProcData m_FollowerData; // the level is followed one control block at a time
    CEnvFollower m_aFollowers[kMaxChannels];
    TVoice m_Voice = {};
    float m_fPhase = 0.0f, m_aLevel[kMaxChannels] = {}, m_aLast[kMaxChannels] = {}, m_aBefore[kMaxChannels] = {};
};
} // namespace

// Answers the level at the end of the frames. The samples may be interleaved, so they are gathered
// into a plain buffer in pieces of up to 256: a block of 600 runs as 256, 256 and 88. Input and
// output are connected anew on each call because both are local.
float CFMFilter::Level(long c, long lFrom, long lFrames, long lStride)
{
    CEnvFollower& follower = m_aFollowers[c];
    float fLevel = 0.0f, aIn[256];
    float* pIn = m_pfIn[c] + lFrom;
    follower.SetOutput(0, &fLevel);
    for (long l = 0; l < lFrames; l += 256) {
        const long n = std::min(lFrames - l, 256L);
        for (long i = 0; i < n; ++i)
            aIn[i] = pIn[(l + i) * lStride];
        follower.SetInput(0, aIn);
        m_FollowerData.BeginBlock(n);
        follower.Process();
    }
    return fLevel;
}

void CFMFilter::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    lOffset = RunGroup(lStride, lOffset, ppNodes, lStride == 1 ? lFrames : 1);
    bool bReset = std::exchange(m_bReset, false);
    if (!GetUsed())
        return;
    for (long lStart = 0, k = 0; lStart < lFrames; lStart += lBlock, ++k) {
        const long lMod = (lStride == 1 ? lOffset / lBlock : lOffset) + k * lStride,
                   n = std::min(lBlock, lFrames - lStart), lFrom = lOffset + lStart * lStride;
        const float fNote = NoteOfCutoff(Modulated(0, m_fCutoff, 1.0f, lMod));
        // Note 69 gives 69 / 12 - 5.75 = 0 and so 440 Hz, 0.00998 cycles per sample at 44.1 kHz.
        // Full resonance makes an input of 1 shift the phase by 4 cycles. Full drive adds 0.25
        // times the sum of two outputs, at most half a cycle.
        const TVoice target = { 440.0f / m_pProcData.m_fFs * std::exp2(fNote / 12.0f - 5.75f),
                                4.0f * Modulated(1, m_fResonance, m_fResonanceClamp, lMod),
                                0.25f * Modulated(2, m_fDrive, 1.0f, lMod) };
        if (std::exchange(bReset, false)) {
            m_fPhase = 0.0f;
            // Makes the steps below zero, so the first block starts right at its target.
            m_Voice = target;
            for (int c = 0; c < kMaxChannels; ++c) {
                m_aLevel[c] = m_aLast[c] = m_aBefore[c] = 0.0f;
                m_aFollowers[c].Reset();
            }
        }
        const float fInv = 1.0f / float(n);
        const TVoice step = { (target.m_fStep - m_Voice.m_fStep) * fInv, (target.m_fDepth - m_Voice.m_fDepth) * fInv,
                              (target.m_fFeedback - m_Voice.m_fFeedback) * fInv };
        float fPhase = 0.0f;
        for (long c = 0; c < m_lNumChannels; ++c) {
            // Each channel repeats the same glide and phase from the start of the block; only
            // after the last one are m_Voice and m_fPhase moved on.
            TVoice voice = m_Voice;
            fPhase = m_fPhase;
            float fLevel = m_lMode == 1 ? m_aLevel[c] : 1.0f, fLevelStep = 0.0f;
            if (m_lMode == 1) {
                // The new level is known only for the end of the block, so the gain runs there
                // from the level of the block before.
                m_aLevel[c] = Level(c, lFrom, n, lStride);
                fLevelStep = (m_aLevel[c] - fLevel) * fInv;
            }
            for (long i = lFrom; i < lFrom + n * lStride; i += lStride) {
                fPhase += voice.m_fStep;
                // Held between 0 and 1, since a growing phase would lose precision.
                fPhase -= std::floor(fPhase);
                const float fCycles =
                    fPhase + voice.m_fDepth * m_pfIn[c][i] + voice.m_fFeedback * (m_aLast[c] + m_aBefore[c]);
                // Whole cycles are removed before the sine for the same reason: a strong input can
                // add many.
                const float y = std::sin(float(2.0 * M_PI) * (fCycles - std::floor(fCycles))) * fLevel;
                m_aBefore[c] = m_aLast[c];
                // Zero instead of NaN, which would come back through the feedback forever.
                m_aLast[c] = std::isfinite(y) ? y : 0.0f;
                m_pfOut[c][i] = m_aLast[c];
                fLevel += fLevelStep;
                voice.m_fStep += step.m_fStep;
                voice.m_fDepth += step.m_fDepth;
                voice.m_fFeedback += step.m_fFeedback;
            }
        }
        m_fPhase = fPhase;
        m_Voice = target;
    }
}

CMMFilterType* NewFilterModelFM(const TMMFilterArgs& args) { return new CFMFilter(args); }
}

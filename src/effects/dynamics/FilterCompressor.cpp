// A compressor among the choices of the synth filters: the cutoff is its threshold, the resonance its ratio, the drive
// its make-up
#include "dsp/FastMath.h"
#include "dsp/synthfilters/MMFilterType.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace {
// A linked stereo compressor whose detector is smoothed by a 100 Hz low-pass
class CMMCompressorPower
{
public:
    // m_b1, m_a1 and m_a2 have no initial values, so they are computed here for the default 44.1
    // kHz.
    CMMCompressorPower() { Design(); }
    virtual ~CMMCompressorPower() = default;

    void reset(float fFs)
    {
        m_fFs = fFs;
        Design();
        m_aDetectors[0] = m_aDetectors[1] = {};
        m_fEnvelope = 0.0f;
    }

    // Threshold in dB; the knee's width grows with its setting
    void process(bool bPeak, float fAttackMs, float fReleaseMs, float fThreshold, float fRatio, float fKneeSetting,
                 int iFrames, float* pInL, float* pInR, float* pOutL, float* pOutR, int iStride)
    {
        // The attack is the weight of the new level, the release the part of the envelope that
        // stays. At 44.1 kHz, 10 ms give about 0.0023 and 200 ms about 0.99989.
        const float fAttack = -std::expm1(-1000.0f / (fAttackMs * m_fFs)),
                    fRelease = std::exp(-1000.0f / (fReleaseMs * m_fFs));
        const float fWidth = 6.0f + 0.18f * fKneeSetting, fSlope = 1.0f - 1.0f / fRatio;
        for (int i = 0; i < iFrames; ++i) {
            const float l = pInL[i * iStride], r = pInR[i * iStride];
            const float fSmoothL = Smooth(m_aDetectors[0], std::abs(l)),
                        fSmoothR = Smooth(m_aDetectors[1], std::abs(r));
            const float fLevel = bPeak ? std::max(std::abs(l), std::abs(r)) : std::max(fSmoothL, fSmoothR);
            // On release the envelope falls towards 0, not towards the level; once it is below the
            // level, the attack branch lifts it again.
            m_fEnvelope =
                fLevel > m_fEnvelope ? m_fEnvelope + fAttack * (fLevel - m_fEnvelope) : m_fEnvelope * fRelease;
            // A factor of 2 counts as 6 dB
            const float fOver = 6.0f * ExactLog2(std::max(m_fEnvelope, 1e-20f)) - fThreshold;
            // Counted from the lower end of the knee, half its width below the threshold. With a
            // width of 8.16 dB and a ratio of 4, the reduction is 0.765 dB at the threshold and
            // 3.06 dB at the upper end, where curve and straight line meet.
            const float fBend = fOver + 0.5f * fWidth;
            const float fDB = fBend <= 0.0f    ? 0.0f
                              : fBend < fWidth ? 0.5f * fSlope * fBend * fBend / fWidth
                                               : fSlope * fOver;
            const float fGain = ExactExp2(-fDB / 6.0f);
            pOutL[i * iStride] = l * fGain;
            pOutR[i * iStride] = r * fGain;
        }
        // One sum tests all three, as a NaN or an infinity in any of them makes it non-finite. By
        // now the block has been written, so the reset helps from the next one on.
        if (!std::isfinite(m_fEnvelope + m_aDetectors[0].m_y1 + m_aDetectors[1].m_y1))
            reset(m_fFs); // NaN or infinity must not stay in the state
    }

    // From 0 to 1: fAmount, the threshold (-40 to 0 dB), ratio and make-up
    void process(float* pInL, float* pInR, float* pOutL, float* pOutR, int iStride, int iFrames, float fAmount,
                 float fRatio, float fMakeUp)
    {
        // The knee setting 12 gives a width of 8.16 dB. The ratio rises slowly at first: 1.1 at 0,
        // about 1.69 at 0.5 and 10 at 1.
        process(false, 10.0f, 200.0f, -40.0f * (1.0f - fAmount),
                1.1f + 8.9f * (std::pow(200.0f, fRatio) - 1.0f) / 199.0f, 12.0f, iFrames, pInL, pInR, pOutL, pOutR,
                iStride);
        const float fGain = std::pow(10.0f, 1.2f * fMakeUp);
        for (int i = 0; i < iFrames; ++i) {
            pOutL[i * iStride] *= fGain;
            pOutR[i * iStride] *= fGain;
        }
    }

private:
    struct TDetector
    {
        double m_x1 = 0.0, m_x2 = 0.0, m_y1 = 0.0, m_y2 = 0.0;
    };

    void Design() // low-pass, Q 0.5
    {
        // These weights give a constant input a gain of 1, and at this Q a step doesn't overshoot,
        // so a steady level isn't read too high.
        const double w = 2.0 * M_PI * 100.0 / double(m_fFs), s = 1.0 + std::sin(w);
        m_b1 = (1.0 - std::cos(w)) / s;
        m_a1 = -2.0 * std::cos(w) / s;
        m_a2 = (2.0 - s) / s;
    }
    float Smooth(TDetector& d, float fIn) const
    {
        const double y = m_b1 * (0.5 * (double(fIn) + d.m_x2) + d.m_x1) - m_a1 * d.m_y1 - m_a2 * d.m_y2;
        // Tiny outputs become 0, so that a decay into silence doesn't end in slow denormal
        // numbers. The list is read in full before d changes.
        d = { fIn, d.m_x1, std::abs(y) < 1e-20 ? 0.0 : y, d.m_y1 };
        return float(y);
    }

    float m_fFs = 44100.0f, m_fEnvelope = 0.0f;
    double m_b1, m_a1, m_a2;
    TDetector m_aDetectors[2];
};

class CMMCompressor final : public CMMFilterType
{
public:
    explicit CMMCompressor(const TMMFilterArgs& args)
        : CMMFilterType(args.m_ProcData, args.m_lChannels, 20.0f, 20000.0f, false, 0)
    {}

    // Just a request: the next Process that gets past GetUsed carries it out, with the sample rate
    // of that time.
    void Reset() override { m_bReset = true; }
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override
    {
        RunGroup(lStride, lOffset, ppNodes, lStride == 1 ? m_pProcData.m_lFrames : 1);
        if (!GetUsed())
            return;
        if (m_bReset)
            m_Compressor.reset(m_pProcData.m_fFs);
        m_bReset = false;
        const long lRight = m_lNumChannels > 1 ? 1 : 0; // a single channel compresses itself
        // A control without modulation has a null pointer here. The sum is limited, so 0.8 plus
        // 0.5 counts as 1.
        const auto setting = [this](float f, long lIndex, long b) {
            return std::clamp(f + (m_pfMod[lIndex] ? m_pfMod[lIndex][b] : 0.0f), 0.0f, 1.0f);
        };
        // The last sub-block may be shorter: with 100 frames and control blocks of 32, the fourth
        // starts at 96 and has 4.
        for (long b = 0; b < m_pProcData.m_lNumSubBlocks; ++b) {
            const long lFrom = b * m_pProcData.m_lControlBlockSize,
                       lFrames = std::min<long>(m_pProcData.m_lControlBlockSize, m_pProcData.m_lFrames - lFrom);
            const float fAmount = setting(m_fCutoff, 0, b), fRatio = setting(m_fResonance, 1, b),
                        fMakeUp = setting(m_fDrive, 2, b);
            m_Compressor.process(m_pfIn[0] + lFrom * lStride, m_pfIn[lRight] + lFrom * lStride,
                                 m_pfOut[0] + lFrom * lStride, lRight ? m_pfOut[1] + lFrom * lStride : m_pDummyBuf,
                                 int(lStride), int(lFrames), fAmount, fRatio, fMakeUp);
        }
    }

private:
    CMMCompressorPower m_Compressor;
};
} // namespace

CMMFilterType* NewFilterModelCompressor(const TMMFilterArgs& args) { return new CMMCompressor(args); }
}

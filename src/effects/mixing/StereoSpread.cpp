/*
 * Adds a filtered copy of the summed sides to the left output and subtracts it from the right one,
 * so that with two outputs left plus right is unchanged. Coefficients writes targets and sets a
 * flag; the next OnProcess turns them into steps per frame, or jumps to them after a reset. A
 * glide may last for several blocks, with m_lMoving counting the frames left. The bands are stored
 * in groups of eight lanes, and each group keeps its filter states from block to block.
 */
#include "effects/mixing/StereoSpread.h"
#include "dsp/FiniteSound.h"
#include "dsp/RangeCheck.h"
#include "dsp/glide/Glide.h"
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

// The number of groups is rounded up: 12 bands need (12 + 7) / 8 = 2 groups, which have 16 lanes.
CStereoSpread::CStereoSpread(float fFs, long lInputs, long lOutputs, long lMaxBands)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, kMaxFrames), m_lMaxBands(lMaxBands),
      m_vBands(size_t((lMaxBands + kLanes - 1) / kLanes))
{
    if (lInputs > lOutputs || lOutputs > 2)
        throw std::invalid_argument("configuration issue");
}

long CStereoSpread::Coefficients(float fLowHz, float fHighHz, float fBands, float fLowIntensity, float fHighIntensity)
{
    CRangeCheck clamp;
    const float fFirst = clamp(fLowHz, 20.0f, 20000.0f), fLast = clamp(fHighHz, 20.0f, 20000.0f);
    // At least 2 bands, because the intensity below is divided by lBands - 1. If m_lMaxBands is
    // smaller than that, the loop still stops at m_lMaxBands.
    const long lBands = long(clamp(fBands, 2.0f, float(std::max(m_lMaxBands, 2L))));
    const double dFrom = 0.01 * double(clamp(fLowIntensity, -100.0f, 100.0f)),
                 dTo = 0.01 * double(clamp(fHighIntensity, -100.0f, 100.0f));

    // Equal limits would give a ratio of 1 and a division by zero in dQ. So 1000 Hz twice becomes
    // 950 to 1000 Hz.
    const double dLow = fFirst == fLast ? 0.95 * double(fFirst) : double(std::min(fFirst, fLast));
    // From 200 to 2000 Hz with 8 bands the ratio is 10^(1/8) = 1.33 and Q is about 3. The last
    // band lies one ratio below the upper limit, here at about 1500 Hz.
    const double dRatio = std::pow(double(std::max(fFirst, fLast)) / dLow, 1.0 / double(lBands));
    const double dQ = 1.0 / (dRatio - 1.0); // as wide as the gap to the next band
    for (long b = 0; b < std::min(lBands, m_lMaxBands); ++b) {
        const double dIntensity = dFrom + (dTo - dFrom) * double(b) / double(lBands - 1);
        SetBand(b, dLow * std::pow(dRatio, double(b)), dQ, b % 2 ? -dIntensity : dIntensity);
    }
    // Lanes without a band get a gain of zero but keep their other coefficients, so bands that are
    // dropped fade out in the glide. With 8 bands in 16 lanes these are lanes 8 to 15.
    for (long b = lBands; b < long(m_vBands.size()) * kLanes; ++b)
        m_vBands[b / kLanes].m_Target.m_vGain[b % kLanes] = 0.0f;
    m_bChanged = true;
    return clamp.Status();
}

void CStereoSpread::SetBand(long lBand, double dHz, double dQ, double dGain)
{
    TBands::TCoeffs& c = m_vBands[lBand / kLanes].m_Target;
    const long i = lBand % kLanes;
    // The limit of 0.45 keeps the centre below half the sample rate, where the tangent would grow
    // without bound.
    c.m_vG[i] = float(std::tan(M_PI * std::min(dHz / double(m_fFs), 0.45)));
    // As wide as a resonator whose poles have the radius r. Otherwise high bands would be too narrow.
    const double dWidth = M_PI * dHz / (dQ * double(m_fFs)), r = std::max(1.0 - dWidth, 0.0);
    // The sine is that of the centre's angle. For low, narrow bands the result comes close to 1 /
    // Q: the right factor is then about dWidth, half the angle divided by Q.
    c.m_vDamping[i] = float(2.0 / std::sin(2.0 * std::atan(double(c.m_vG[i]))) * (1.0 - r * r) / (1.0 + r * r));
    c.m_vGain[i] = float(dGain);
}

void CStereoSpread::Reset()
{
    // The next block takes the targets over at once, as there is no sound left to glide from.
    m_bJump = true;
    for (TBands& bands : m_vBands)
        bands.m_vBand = bands.m_vLow = TFloat8{};
}

void CStereoSpread::TBands::Add(const float* pIn, float* pSum, long lMoving, long lFrames)
{
    TCoeffs c = m_Now;
    TFloat8 vBand = m_vBand, vLow = m_vLow, vA, vAG, vAGG, vIn, vGain;
    const auto design = [&] {
        const TFloat8 vOne = Splat8(1.0f);
        // These factors solve the feedback loop of the two integrators in advance, so that a frame
        // needs no iteration. They depend on m_vG and m_vDamping and must be renewed whenever
        // those move.
        vA = 1.0f / (1.0f + c.m_vG * (c.m_vG + c.m_vDamping));
        vAG = vA * c.m_vG;
        vAGG = vAG * c.m_vG;
        // Narrow bands are attenuated at the input instead of the output: otherwise their stored energy would burst out
        // when they become wide
        vIn = c.m_vDamping < 1.0f ? c.m_vDamping : vOne;
        // Input and output factor multiply to the damping, which cancels the band's peak gain of 1
        // / damping. A damping of 0.25 gives 0.25 and 1, a damping of 2 gives 1 and 2.
        vGain = c.m_vGain * (c.m_vDamping < 1.0f ? vOne : c.m_vDamping);
    };
    design();
    const auto run = [&](long lFrom, long lTo, auto move) {
        for (long i = lFrom; i < lTo; ++i) {
            move();
            const TFloat8 vHigh = vIn * pIn[i] - vLow, vOut = vA * vBand + vAG * vHigh;
            // vLow has to be updated first, since it needs the vBand of the previous frame.
            vLow += 2.0f * (vAG * vBand + vAGG * vHigh);
            vBand = 2.0f * vOut - vBand;
            const TFloat8 v = vGain * vOut;
            pSum[i] += ((v[0] + v[1]) + (v[2] + v[3])) + ((v[4] + v[5]) + (v[6] + v[7]));
        }
    };
    run(0, lMoving, [&] {
        c.m_vG += m_Step.m_vG;
        c.m_vDamping += m_Step.m_vDamping;
        c.m_vGain += m_Step.m_vGain;
        design();
    });
    // Once the coefficients stand still, the division in design is no longer needed for each
    // frame.
    run(lMoving, lFrames, [] {});
    m_Now = c;
    m_vBand = vBand;
    m_vLow = vLow;
}

long CStereoSpread::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    if (m_bChanged || m_bJump) {
        m_lMoving = m_bJump ? 0 : CGlide::Frames(20.0f, m_fFs);
        const float fStep = 1.0f / float(std::max(m_lMoving, 1L));
        for (TBands& b : m_vBands) {
            TBands::TCoeffs const &to = b.m_Target, &now = b.m_Now;
            // The steps start from m_Now, so a change in the middle of a glide begins a new one
            // from where the coefficients are.
            b.m_Step = { (to.m_vG - now.m_vG) * fStep, (to.m_vDamping - now.m_vDamping) * fStep,
                         (to.m_vGain - now.m_vGain) * fStep };
            if (m_bJump)
                b.m_Now = to;
        }
        m_bChanged = m_bJump = false;
    }
    // The comparison serves as an index: with one input both pointers are the same, and the sum is
    // twice that input.
    const float *const pLeft = pInfo->m_ppInputs[0], *const pRight = pInfo->m_ppInputs[m_lNumInputs > 1];
    Vec::Add(pLeft, pRight, m_aSum, Vec::TLen(lFrames));
    // The filters have memory: a single sample that isn't finite would stay in their states.
    CopyFinite(m_aSum, m_aSum, lFrames);
    Vec::Clear(m_aLean, Vec::TLen(lFrames));
    const long lMoving = std::min(m_lMoving, lFrames);
    m_lMoving -= lMoving;
    for (TBands& b : m_vBands) {
        b.Add(m_aSum, m_aLean, lMoving, lFrames);
        // Adding up steps leaves rounding errors, so the last block of a glide sets the exact
        // targets.
        if (lMoving > 0 && m_lMoving == 0)
            b.m_Now = b.m_Target;
    }
    // The right output is written first. With mono input both sides read the same buffer, and
    // output 0 may share it.
    if (m_lNumOutputs > 1)
        Vec::Sub(pRight, m_aLean, pInfo->m_ppOutputs[1], Vec::TLen(lFrames));
    Vec::Add(pLeft, m_aLean, pInfo->m_ppOutputs[0], Vec::TLen(lFrames));
    return lFrames;
}
}

/*
 * Turns settings into a plan of delays and gains, and runs audio through it. Coefficients fills
 * m_Next, and TakePlan moves it to m_Now once no fade is running, keeping the former plan in m_Old
 * so that both can be blended. RunPiece writes the filtered input to the delay lines, from which
 * RunReflections reads the early echoes and RunTank feeds the combs and allpasses. The lines share
 * m_uNow as their clock, so it may advance only after a piece is finished.
 */
#include "effects/reverb/classic/JuniperVerb.h"
#include "dsp/FiniteSound.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

// By room shape: how far each echo of a mono output has travelled, in room sizes
static constexpr float kMonoDistance[5][11] = {
    { 1.091f,    1.477f,    1.523f,   1.568f,  1.772f,   1.818f,  1.841f,   1.932f, 1.955f, 2.045f, 2.341f },
    { 1.093f,    1.814f,    1.721f,   1.616f,  1.605f,   1.465f,  1.907f,   1.628f, 1.581f, 1.477f },
    { 1.454545f, 1.61f,     1.844f,   1.7922f, 1.532f,   2.0779f, 1.519f,   1.688f },
    { 1.23333f,  1.983333f, 1.55f,    1.8f,    1.86666f, 1.45f,   1.51666f },
    { 1.5f,      1.6f,      1.63333f, 1.8f,    1.56666f },
};
// The same for a stereo output, and the angles from which the echoes come, in radians
static constexpr float kStereoDistance[5][11] = {
    { 1.841f, 1.954f, 1.772f,   1.818f,  1.932f,   2.045f, 2.341f,   1.911f, 1.568f, 1.477f, 1.528f },
    { 1.814f, 1.721f, 1.616f,   1.605f,  1.465f,   1.907f, 1.628f,   1.581f, 1.477f, 1.931f },
    { 2.078f, 1.61f,  1.844f,   1.7922f, 1.532f,   1.455f, 1.519f,   1.688f },
    { 1.516f, 1.983f, 1.55f,    1.8f,    1.866f,   1.45f,  1.62333f },
    { 1.5f,   1.6f,   1.63333f, 1.8f,    1.56666f },
};
static constexpr float kStereoAngle[5][11] = {
    { 1.448f,  0.873f,  -0.593f, -2.0595f, 2.897f,   2.705f, 1.832f, 1.571f, 1.571f, 1.571f, 1.571f },
    { 1.449f,  1.745f,  0.733f,  2.531f,   -0.227f,  -1.92f, 1.571f, 1.571f, 1.571f, 1.571f },
    { 1.099f,  1.588f,  2.263f,  -2.007f,  -0.0523f, 1.571f, 1.571f, 1.571f },
    { 1.1519f, 1.7977f, 2.7227f, -1.1693f, 1.571f,   1.571f, 1.571f },
    { -2.234f, 1.0297f, 2.0594f, 1.571f,   1.571f },
};
// Entries in use per row, from 3 corners to 7. The rest of a row is zero and must not be read: the
// mono gain divides by the square of the distance.
static constexpr long kTaps[5] = { 11, 10, 8, 7, 5 };

static constexpr float kSpeedOfSound = 344.0f; // m/s
// Lengths at a spread factor of 1, see PlanTank. Left and right differ a little, which widens the sound.
static constexpr float kCombs[] = { 1.0f, 1.45f, 1.2193f, 1.711f, 1.8521f, 1.3531f, 1.109f }; // in units of 40 m
static constexpr float kAllpasses[2][4] = { { 0.001f, 0.00585f, 0.0197f, 0.0093f },           // in units of 3.1 s
                                            { 0.00101f, 0.00595f, 0.01901f, 0.00925f } };

static long CheckedOutputs(long lInputs, long lOutputs)
{
    if (lInputs > lOutputs || lOutputs > 2)
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}

CJuniperVerb::CJuniperVerb(float fFs, long lInputs, long lOutputs, long lMaxFrames)
    : CBasicFX(fFs, lInputs, CheckedOutputs(lInputs, lOutputs), nullptr, std::min(lMaxFrames, kMaxBlock)),
      m_ProcData(kMaxBlock, fFs, 1L), m_HighCut(int(lOutputs), 1, m_ProcData, true, false),
      m_Crossover(2, 1, m_ProcData, true, true)
{
    m_Fade.SetLength(CGlide::Frames(30.0f, fFs));
    for (size_t c = 0; c < 2; ++c) {
        // The line lengths follow from the tables and the top settings, so check them when either
        // grows. The latest mono echo at 200 m comes after 0.2 s + 200 * (2.341 - 1.091) / 344 =
        // 0.93 s. At the top spread factor of 1.1 the longest allpass takes 3.1 * 0.0197 * 1.1 =
        // 0.067 s, and the longest comb 1.8521 * 40 / 344 * 1.1 = 0.237 s.
        m_aInputs[c].Allocate(long(1.5f * fFs), c);
        for (CReverbLine<float>& line : m_aaAllpasses[c])
            line.Allocate(long(0.068f * fFs));
    }
    for (size_t k = 0; k < kMaxCombs; ++k) {
        m_aCombs[k].Allocate(long(0.238f * fFs) + CJVDelay::kMaxFrames, 2 * k);
        m_aLowCombs[k].Allocate(long(0.238f * fFs) + CJVDelay::kMaxFrames, 2 * k + 1);
    }
    m_Crossover.SetType(0, 0, eBQHighPass, true);
    m_Crossover.SetType(1, 0, eBQLowPass, true);
    m_Crossover.SetGlideTime(-1, 0, 20.0f);
    m_HighCut.SetGlideTime(-1, 0, 20.0f);
    // Both bands are filtered in place. Until the allpasses run, m_aaReverb[0] holds the high band
    // for both outputs.
    m_Crossover.SetInput(0, m_aaReverb[0]);
    m_Crossover.SetInput(1, m_aLow);
    m_Crossover.SetOutput(0, m_aaReverb[0]);
    m_Crossover.SetOutput(1, m_aLow);
    for (long c = 0; c < lOutputs; ++c) {
        m_HighCut.SetInput(c, m_aaInput[c]);
        m_HighCut.SetOutput(c, m_aaInput[c]);
    }
    for (CGlide* p : { &m_Dry, &m_Reverb, &m_Early, &m_LowLevel, &m_TankInput })
        p->SetLength(CGlide::Frames(20.0f, fFs));
}

// Gains and filter frequencies get their new targets here, while delays and loop gains go to
// m_Next and wait for TakePlan.
long CJuniperVerb::Coefficients(TSettings s)
{
    CRangeCheck clamp;
    const auto hold = [&](float& f, float fMin, float fMax) { f = clamp(f, fMin, fMax); };
    hold(s.m_fDry, 0.0f, 100.0f);
    hold(s.m_fWet, 0.0f, 100.0f);
    hold(s.m_fPreDelay, 0.0f, 200.0f);
    hold(s.m_fInitialDelay, 0.0f, 200.0f);
    hold(s.m_fRoomSize, 1.0f, 200.0f);
    hold(s.m_fTime, 0.5f, 200.0f);
    hold(s.m_fDensity, 0.0f, 100.0f);
    hold(s.m_fLowRatio, 20.0f, 200.0f);
    hold(s.m_fCrossover, 20.0f, 10000.0f);
    hold(s.m_fLowLevel, -100.0f, 12.0f);
    hold(s.m_fBalance, 0.0f, 100.0f);
    hold(s.m_fHighCut, 1000.0f, 6000.0f);
    hold(s.m_fSpread, 0.0f, 200.0f);
    hold(s.m_fShape, 3.0f, 7.0f);
    hold(s.m_fBase, 0.0f, 2.0f);
    hold(s.m_fDiffusion, 0.0f, 100.0f);

    const float fWet = 0.012f * s.m_fWet * (1.0f - 0.007f * s.m_fDensity); // more combs are louder
    m_Dry.Set(0.01f * s.m_fDry);
    m_Reverb.Set(fWet * 0.2f * 0.01f * s.m_fBalance);
    m_bTank = s.m_fBalance > 0.0f;
    m_Early.Set(fWet * 3.0f * (1.0f - 0.01f * s.m_fBalance));
    m_LowLevel.Set(s.m_fLowLevel == -100.0f ? 0.0f : GainFromDb(s.m_fLowLevel));
    m_HighCut.SetFrequency(-1, 0, s.m_fHighCut, true);
    m_Crossover.SetFrequency(-1, 0, s.m_fCrossover, true);
    PlanReflections(s);
    PlanTank(s);
    return clamp.Status();
}

void CJuniperVerb::PlanReflections(const TSettings& s)
{
    // Shape is cut to a whole number: 5.9 counts as 5 corners and picks row 2. The clamp to 3 to 7
    // keeps the index within the tables.
    const size_t uShape = size_t(s.m_fShape) - 3;
    const float fPerMetre = m_fFs / kSpeedOfSound;
    m_Next.m_lPreDelay = long(double(s.m_fPreDelay) * double(m_fFs) * 0.001 + 1.0);
    m_Next.m_lTaps = kTaps[uShape];
    // Taps that the shape doesn't use are cleared because TakePlan compares whole plans: leftovers
    // of an earlier shape would count as a change and start a needless fade.
    for (auto& aTaps : m_Next.m_aaTaps)
        std::fill_n(aTaps, kMaxTaps, TTap{});
    if (m_lNumOutputs == 1) {
        // The first distance has to be the smallest of its row, or delays would turn negative. For
        // 3 corners, 10 m and 48000 Hz the second echo comes 10 * 139.53 * (1.477 - 1.091) = 538
        // frames after the first.
        const float* const pDistance = kMonoDistance[uShape];
        for (long i = 0; i < m_Next.m_lTaps; ++i)
            m_Next.m_aaTaps[0][i] = { long(s.m_fRoomSize * fPerMetre * (pDistance[i] - pDistance[0])),
                                      0.8f / (pDistance[i] * pDistance[i]) };
        return;
    }
    // Distances to each ear by the law of cosines. The earliest of all echoes comes right after the pre-delay.
    long lFirst = std::numeric_limits<long>::max();
    for (long i = 0; i < m_Next.m_lTaps; ++i) {
        // d is the distance from the middle of the head, h from there to an ear. As d is at least
        // 1.45 and h at most 1, the squared distance can't reach zero. At 1.571, about a right
        // angle, both ears get nearly the same echo.
        const float d = s.m_fRoomSize * kStereoDistance[uShape][i], h = 0.5f * s.m_fBase;
        const float fTowards = 2.0f * h * d * std::cos(kStereoAngle[uShape][i]);
        for (long c = 0; c < 2; ++c) {
            const float fSquare = d * d + h * h + (c == 0 ? -fTowards : fTowards);
            TTap& tap = m_Next.m_aaTaps[c][i];
            tap = { long(fPerMetre * std::sqrt(fSquare)), 0.8f * s.m_fRoomSize * s.m_fRoomSize / fSquare };
            lFirst = std::min(lFirst, tap.m_lDelay);
        }
    }
    for (auto& aTaps : m_Next.m_aaTaps)
        for (long i = 0; i < m_Next.m_lTaps; ++i)
            aTaps[i].m_lDelay -= lFirst;
}

void CJuniperVerb::PlanTank(const TSettings& s)
{
    // From 0.1 to 1.1: a spread of 100 % gives 0.6, and 180 % gives 1.
    const float fSpread = s.m_fSpread / 200.0f + 0.1f;
    m_Next.m_lToTank = m_Next.m_lPreDelay + std::max(long(s.m_fInitialDelay * m_fFs * 0.001f), 1L);
    // One comb at density 0, four at 50, seven at 100.
    m_Next.m_lCombs = long(1.0 + 6.0 * double(s.m_fDensity) / 100.0);
    m_Next.m_bLowCombs = s.m_fLowRatio != 100.0f;
    // All seven combs are planned whatever the density, because RunTank gives a comb that comes or
    // goes the loops of both plans.
    for (long k = 0; k < kMaxCombs; ++k) {
        const float fLength = m_fFs / kSpeedOfSound * kCombs[k] * 40.0f * fSpread;
        // Exponent of ten for one trip round the loop. At spread 100 % and 2 s the first comb
        // takes 0.0698 s, which gives -3 * 0.0698 / 2 = -0.105 and a gain of 0.79. A low ratio of
        // 60 % divides the exponent by 0.6, for a gain of 0.67.
        const float fDecay = -3.0f * fLength / (m_fFs * s.m_fTime); // -60 dB after m_fTime
        const long lLength = std::max(long(fLength), CJVDelay::kMaxFrames);
        m_Next.m_aCombs[k] = { lLength, std::pow(10.0f, fDecay) };
        m_Next.m_aLowCombs[k] = { lLength, std::pow(10.0f, fDecay * 100.0f / s.m_fLowRatio) };
    }
    m_Next.m_fAllpass = 0.007f * s.m_fDiffusion;
    for (long c = 0; c < 2; ++c)
        for (long k = 0; k < kMaxAllpasses; ++k)
            m_Next.m_aaAllpasses[c][k] = std::max(long(m_fFs * 3.1f * fSpread * kAllpasses[c][k]), 1L);
}

// Called when the fade to the last plan is over: until then a new one waits
void CJuniperVerb::TakePlan()
{
    if (!m_bFresh && m_Next == m_Now)
        return;
    // After a reset both plans are the new one, so nothing is blended. The flag for the low combs
    // is written back to m_Next as well: if it stayed false there, the plans would keep differing
    // and one fade would follow another.
    m_Old = m_bFresh ? m_Next : m_Now;
    m_Now = m_Next;
    if (!m_bFresh)
        m_Fade.Start();
    // Once the lows have combs of their own they keep them, because their tail is in there
    m_Now.m_bLowCombs = m_Next.m_bLowCombs = m_Next.m_bLowCombs || m_Old.m_bLowCombs;
    // Combs that the old plan left out start anew, or they would bring back what they held when
    // they last ran.
    for (long k = m_Old.m_lCombs; k < m_Now.m_lCombs; ++k) {
        m_aCombs[k].Begin(m_uNow);
        m_aLowCombs[k].Begin(m_uNow);
    }
    if (m_Now.m_bLowCombs && !m_Old.m_bLowCombs)
        for (CJVDelay& comb : m_aLowCombs)
            comb.Begin(m_uNow);
    m_bFresh = false;
}

// Leaves the input lines alone, since the reflections read them too and the restarted tank takes
// its input from them.
void CJuniperVerb::ForgetTank()
{
    for (long k = 0; k < kMaxCombs; ++k) {
        m_aCombs[k].Begin(m_uNow);
        m_aLowCombs[k].Begin(m_uNow);
    }
    for (auto& aLines : m_aaAllpasses)
        for (CReverbLine<float>& line : aLines)
            line.Begin(m_uNow);
    m_Crossover.Reset();
}

void CJuniperVerb::Reset()
{
    for (CReverbLine<float>& line : m_aInputs)
        line.Begin(m_uNow);
    ForgetTank();
    m_HighCut.Reset();
    for (CGlide* p : { &m_Dry, &m_Reverb, &m_Early, &m_LowLevel })
        p->Jump();
    // The tank is empty now, so its input may start at full gain. At 0, RunPiece would clear it
    // again.
    m_TankInput.JumpTo(1.0f);
    m_Fade.Stop();
    m_bFresh = true;
}

long CJuniperVerb::OnProcess(TProcessInfo* pInfo)
{
    if (m_bFresh)
        Reset(); // settings made since the last reset apply from the first frame on
    for (long lDone = 0, n; lDone < pInfo->m_lFrames; lDone += n) {
        if (!m_Fade.Moves())
            TakePlan();
        n = m_Fade.Next(pInfo->m_lFrames - lDone);
        float *apIn[2], *apOut[2];
        for (long c = 0; c < m_lNumOutputs; ++c) {
            apIn[c] = pInfo->m_ppInputs[std::min(c, m_lNumInputs - 1)] + lDone;
            apOut[c] = pInfo->m_ppOutputs[c] + lDone;
        }
        RunPiece(apIn, apOut, n);
        m_uNow += size_t(n);
        // From here on nothing blends, and combs that the new plan dropped stop running, because
        // RunTank goes by the larger of the two counts.
        if (m_Fade.Advance(n))
            m_Old = m_Now;
    }
    return pInfo->m_lFrames;
}

void CJuniperVerb::RunPiece(float* const (&apIn)[2], float* const (&apOut)[2], long lFrames)
{
    const TRamp dry = m_Dry.Next(lFrames), early = m_Early.Next(lFrames), reverb = m_Reverb.Next(lFrames);
    const TPlanShare<float> share = m_Fade.Share<float>();
    m_ProcData.BeginBlock(lFrames);
    // The inputs are copied before the first output is written, so a caller may pass the same
    // buffers for both. The dry copy misses the high cut, which works on m_aaInput.
    for (long c = 0; c < m_lNumOutputs; ++c) {
        CopyFinite(apIn[c], m_aaDry[c], lFrames);
        std::copy_n(m_aaDry[c], lFrames, m_aaInput[c]);
    }
    m_HighCut.Process();
    // The whole piece goes into the lines before anything is read, since an echo may lie just one
    // frame back.
    for (long lDone = 0, n; lDone < lFrames; lDone += n) { // the lines take short pieces
        n = std::min(lFrames - lDone, CReverbLine<float>::kMaxFrames);
        for (long c = 0; c < m_lNumOutputs; ++c)
            m_aInputs[c].Write(m_uNow + size_t(lDone), m_aaInput[c] + lDone, n);
    }

    // After the balance goes to 0 the tank runs on until the reverb gain has glided down, so its
    // tail doesn't break off.
    const bool bEarly = !early.Is(0.0f), bTank = m_bTank || !reverb.Is(0.0f);
    if (bEarly)
        RunReflections(share, lFrames);
    if (bTank) {
        if (m_TankInput.Value() == 0.0f) // the tank was off, and holds an old tail
            ForgetTank();
        RunTank(share, lFrames);
    } else {
        m_TankInput.JumpTo(0.0f); // a sudden start of the input would go round as a click
    }
    for (long c = 0; c < m_lNumOutputs; ++c) {
        dry.Scale(m_aaDry[c], apOut[c], lFrames);
        if (bEarly)
            early.Add(m_aaEarly[c], apOut[c], lFrames);
        if (bTank)
            reverb.Add(m_aaReverb[c], apOut[c], lFrames);
    }
}

void CJuniperVerb::RunReflections(const TPlanShare<float>& share, long lFrames)
{
    for (long c = 0; c < m_lNumOutputs; ++c)
        for (long lDone = 0, n; lDone < lFrames; lDone += n) {
            n = std::min(lFrames - lDone, CReverbLine<float>::kMaxFrames);
            const auto add = [&](const TPlan& plan, float* pSum) {
                for (long k = 0; k < plan.m_lTaps; ++k) {
                    const TTap& tap = plan.m_aaTaps[c][k];
                    const float* const p = m_aInputs[c].Read(m_uNow + size_t(lDone), plan.m_lPreDelay + tap.m_lDelay);
                    for (long i = 0; i < n; ++i)
                        pSum[i] += tap.m_fGain * p[i];
                }
            };
            float* const pOut = m_aaEarly[c] + lDone;
            std::fill_n(pOut, n, 0.0f);
            add(m_Now, pOut);
            if (share.Moves()) {
                float aOld[CReverbLine<float>::kMaxFrames] = {};
                add(m_Old, aOld);
                for (long i = 0; i < n; ++i)
                    pOut[i] = share.Mix(aOld[i], pOut[i], lDone + i);
            }
        }
}

// The combs work on the sum of the channels. Stereo arises in the allpasses, whose lengths differ
// per channel.
void CJuniperVerb::RunTank(const TPlanShare<float>& share, long lFrames)
{
    float* const pHigh = m_aaReverb[0];
    std::fill_n(pHigh, lFrames, 0.0f);
    std::fill_n(m_aLow, lFrames, 0.0f);
    const TRamp input = m_TankInput.To(1.0f, lFrames);
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(lFrames - lDone, CJVDelay::kMaxFrames);
        const size_t uNow = m_uNow + size_t(lDone);
        const TPlanShare<float> part = share.From(lDone);
        float aIn[CJVDelay::kMaxFrames] = {}, aRead[CJVDelay::kMaxFrames + 1];
        for (long c = 0; c < m_lNumOutputs; ++c) {
            // Starts one frame earlier and reads one more, so that two neighbouring frames can be
            // summed. This doubles the lowest tones and cancels those at half the sample rate: 1,
            // 1 gives 2, but 1, -1 gives 0.
            const float* const p =
                m_aInputs[c].Read(uNow, m_Old.m_lToTank + 1, m_Now.m_lToTank + 1, part, aRead, n + 1);
            for (long i = 0; i < n; ++i)
                aIn[i] += p[i] + p[i + 1];
        }
        for (long i = 0; input.Moves() && i < n; ++i)
            aIn[i] *= input.At(lDone + i);
        // Combs that fade out must run as well: going from seven to four, those with index 4 to 6
        // run on until the fade ends.
        for (long k = 0; k < std::max(m_Old.m_lCombs, m_Now.m_lCombs); ++k) {
            const EPart ePart = PartOf(k, m_Old.m_lCombs, m_Now.m_lCombs);
            m_aCombs[k].Process(uNow, m_Old.m_aCombs[k], m_Now.m_aCombs[k], part, ePart, aIn, pHigh + lDone, n);
            if (m_Now.m_bLowCombs)
                m_aLowCombs[k].Process(uNow, m_Old.m_aLowCombs[k], m_Now.m_aLowCombs[k], part,
                                       m_Old.m_bLowCombs ? ePart : EPart::Comes, aIn, m_aLow + lDone, n);
        }
    }
    // The crossover needs a signal for each band. Without low combs both bands start from the same
    // sum; while the low combs fade in, the low band moves over from that sum to theirs.
    if (!m_Now.m_bLowCombs)
        std::copy_n(pHigh, lFrames, m_aLow);
    else if (!m_Old.m_bLowCombs)
        for (long i = 0; i < lFrames; ++i)
            m_aLow[i] = share.Mix(pHigh[i], m_aLow[i], i);

    m_Crossover.Process();
    m_LowLevel.Next(lFrames).Add(m_aLow, pHigh, lFrames);
    for (long c = m_lNumOutputs; c-- > 0;) { // the first output last: its buffer holds the allpasses' input
        const float* pIn = pHigh;
        for (long k = 0; k < kMaxAllpasses; ++k) {
            for (long lDone = 0, n; lDone < lFrames; lDone += n) {
                n = std::min(lFrames - lDone, CReverbLine<float>::kMaxFrames);
                RunAllpass(m_aaAllpasses[c][k], m_uNow + size_t(lDone), m_Old.m_aaAllpasses[c][k],
                           m_Now.m_aaAllpasses[c][k], m_Old.m_fAllpass, m_Now.m_fAllpass, share.From(lDone),
                           pIn + lDone, m_aaReverb[c] + lDone, n);
            }
            pIn = m_aaReverb[c];
        }
    }
}
}

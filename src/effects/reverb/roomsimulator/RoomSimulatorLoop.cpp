/*
 * Runs a bank of feedback loops, each a delay and an allpass with separate gains for lows, mids
 * and highs. Design and DesignEnhanced turn the parameters into target coefficients, Set starts a
 * glide towards them, and Process runs first the gliding and then the steady part of a block.
 * SetRoom changes the delay lengths at once and must be followed by Reset, as the rings still hold
 * sound laid out for the old lengths. The bank at the end keeps that order and shares the feeds
 * out among its loops.
 */
#include "effects/reverb/roomsimulator/RoomSimulatorLoop.h"
#include "dsp/glide/Glide.h"
#include "platform/Memory.h"
#include <algorithm>
#include <bit>
#include <cmath>

inline namespace vxdsp {

// Frames at 32 kHz of the allpass and of the whole loop, for every room size
static constexpr struct { short m_sAllpass, m_sLoop; } kDelays[RoomSimulatorLoops::kNumRoomSizes][RoomSimulatorLoopsQRS::kLoops] = {
    { { 4, 52 }, { 5, 58 }, { 5, 60 }, { 5, 61 }, { 5, 64 }, { 6, 65 }, { 6, 69 }, { 6, 74 },
      { 7, 80 }, { 8, 85 }, { 8, 88 }, { 9, 92 }, { 9, 93 }, { 9, 94 }, { 9, 97 }, { 10, 102 } },
    { { 10, 120 }, { 8, 109 }, { 10, 127 }, { 10, 125 }, { 11, 136 }, { 10, 133 }, { 11, 154 }, { 11, 144 },
      { 18, 163 }, { 13, 167 }, { 14, 178 }, { 15, 183 }, { 15, 191 }, { 16, 194 }, { 16, 195 }, { 16, 202 } },
    { { 19, 246 }, { 18, 223 }, { 21, 263 }, { 21, 258 }, { 22, 277 }, { 21, 264 }, { 22, 287 }, { 23, 284 },
      { 26, 320 }, { 24, 301 }, { 29, 347 }, { 27, 330 }, { 30, 371 }, { 29, 356 }, { 34, 415 }, { 32, 392 } },
    { { 120, 491 }, { 110, 443 }, { 130, 524 }, { 125, 514 }, { 134, 552 }, { 130, 527 }, { 140, 572 }, { 140, 565 },
      { 158, 639 }, { 149, 600 }, { 173, 693 }, { 163, 658 }, { 182, 741 }, { 173, 709 }, { 207, 1235 }, { 192, 783 } },
    { { 72, 888 }, { 80, 984 }, { 85, 1029 }, { 86, 1048 }, { 86, 1054 }, { 91, 1106 }, { 93, 1132 }, { 94, 1144 },
      { 99, 1202 }, { 106, 1279 }, { 109, 1317 }, { 122, 1484 }, { 117, 1420 }, { 114, 1501 }, { 130, 1567 }, { 136, 1657 } },
    { { 547, 2447 }, { 512, 2228 }, { 608, 2625 }, { 571, 2585 }, { 653, 2766 }, { 615, 2638 }, { 626, 2871 }, { 663, 2834 },
      { 749, 3204 }, { 672, 3009 }, { 800, 3457 }, { 736, 3297 }, { 882, 3713 }, { 775, 3556 }, { 952, 4145 }, { 925, 3918 } },
    { { 1031, 4437 }, { 1104, 4897 }, { 1215, 5123 }, { 1156, 5230 }, { 1178, 5275 }, { 1362, 5507 }, { 1288, 5658 }, { 1252, 5714 },
      { 1325, 5992 }, { 1460, 6376 }, { 1546, 6587 }, { 1580, 6920 }, { 1551, 7101 }, { 1672, 7394 }, { 1811, 7850 }, { 1916, 8268 } },
};

// Enhanced: feedback gain of the even and the odd loops
static constexpr float kEnhanceFeedback[RoomSimulatorLoops::kNumRoomSizes][2] = {
    { 0.5993317f, 0.6166131f },
    { 0.6271191f, 0.6251445f },
    { 0.6245967f, 0.6275318f },
    { 0.6231241f, 0.6259174f },
    { 0.6239643f, 0.6248599f },
    { 0.6243109f, 0.6246352f },
    { 0.6248328f, 0.6247716f },
};

// Enhanced: length of the even and the odd loops in seconds; 0: the loop is silent
static constexpr float kEnhanceDelays[RoomSimulatorLoops::kNumRoomSizes][2][8] = {
    { { 0.0020026f, 0.00210156f, 0.00221224f, 0.00245182f, 0.00264974f, 0.00280078f, 0.00309635f, 0.0f },
      { 0.00165885f, 0.00195182f, 0.00205078f, 0.00215234f, 0.0023138f, 0.00254948f, 0.00270052f, 0.00295182f } },
    { { 0.00365104f, 0.00390104f, 0.00444922f, 0.00510156f, 0.0055f, 0.00560286f, 0.00604948f, 0.0f },
      { 0.00315365f, 0.00360156f, 0.00385156f, 0.00415104f, 0.00480078f, 0.0052526f, 0.00554557f, 0.00580078f } },
    { { 0.00755208f, 0.00795182f, 0.00826042f, 0.00920312f, 0.00995182f, 0.01065365f, 0.01190365f, 0.0f },
      { 0.00640234f, 0.00740234f, 0.00760156f, 0.00815234f, 0.00864974f, 0.00945313f, 0.01020312f, 0.0112526f } },
    { { 0.01500391f, 0.01585417f, 0.01640365f, 0.01830599f, 0.01985547f, 0.02125521f, 0.02370703f, 0.0f },
      { 0.01270313f, 0.01475391f, 0.01510547f, 0.01620443f, 0.01720443f, 0.01885547f, 0.02035547f, 0.02245703f } },
    { { 0.03005859f, 0.03170963f, 0.03280989f, 0.03666146f, 0.0398125f, 0.0425625f, 0.04751432f, 0.0f },
      { 0.02550781f, 0.02950911f, 0.03025911f, 0.03245964f, 0.03445964f, 0.03776172f, 0.04071224f, 0.04491276f } },
    { { 0.06301823f, 0.06601953f, 0.07017057f, 0.07672266f, 0.08302474f, 0.08847526f, 0.09977995f, 0.0f },
      { 0.05361589f, 0.06291927f, 0.06321875f, 0.06786979f, 0.07302213f, 0.08002344f, 0.08692709f, 0.09352735f } },
    { { 0.12733854f, 0.12953906f, 0.1394414f, 0.15364583f, 0.16689974f, 0.17880338f, 0.19850911f, 0.0f },
      { 0.10643229f, 0.12213672f, 0.12803777f, 0.13654037f, 0.14584374f, 0.15754817f, 0.17345183f, 0.18870573f } },
};

static constexpr float kTableFs = 32000.0f, kLowsHz = 200.0f, kDiffusion = 0.618034f; // 1 / golden ratio

RoomSimulatorLoop::RoomSimulatorLoop(float fFs, int iIndex)
    : m_fFs(fFs), m_iIndex(iIndex), m_lGlide(CGlide::Frames(RoomSimulatorLoops::kGlideMs, fFs))
{
    // A one-pole low-pass by the bilinear transform. Run sums two neighbouring frames for it, and
    // with that sum these two values give a gain of exactly 1 at 0 Hz.
    const float k = 1.0f / std::tan(float(M_PI) * kLowsHz / fFs);
    m_fLowPassGain = 1.0f / (1.0f + k);
    m_fLowPassBack = (k - 1.0f) / (k + 1.0f);
    const auto& longest = kDelays[RoomSimulatorLoops::kNumRoomSizes - 1][iIndex];
    // Sized once for the largest room, so SetRoom never allocates. A power of two lets a mask wrap
    // the positions: 8268 frames of the table are 12402 at 48 kHz, and the ring gets 16384.
    const size_t uRing = std::bit_ceil(size_t(float(longest.m_sLoop) * fFs / kTableFs) + 2);
    m_AllpassRing.Allocate(uRing);
    m_DelayRing.Allocate(uRing);
}

RoomSimulatorLoop::TCoeffs RoomSimulatorLoop::Design(const RoomSimulator::Parameter& parameter) const
{
    const float fLoopTime = float(kDelays[parameter.m_iRoomSize][m_iIndex].m_sLoop) / kTableFs;
    // The gain per turn that leaves 0.001, or -60 dB, after fReverbTime. A loop of 0.1 s with 1 s
    // of reverb gets 0.001^0.1 = 0.501, and ten turns of that make 0.001.
    const auto gain = [=](float fReverbTime) { return std::pow(0.001f, fLoopTime / fReverbTime); };
    const float fMids = gain(parameter.m_fReverbTime);
    TCoeffs a{};
    a[kAllpass] = kDiffusion;
    // A frozen loop has a feedback of 1, for which this would be zero. It counts as 10 s here, so
    // that it can still take in sound.
    a[kInput] = std::sqrt(1.0f - (parameter.m_bFreeze ? gain(10.0f) : fMids)); // the same loudness for any reverb time
    // Checked before the freeze, so a flush empties a frozen loop too: the feedback gains all stay
    // zero.
    if (parameter.m_bFlush)
        return a;
    if (parameter.m_bFreeze) {
        a[kMiddleTap] = 1.0f;
        return a;
    }
    const float fLows = gain(parameter.m_fReverbTime * parameter.m_fLowFactor),
                fHighs = gain(parameter.m_fReverbTime * parameter.m_fHighFactor);
    // The taps add up to fMids at 0 Hz and to fHighs at half the sampling rate. With 0.8 and 0.4,
    // the outer ones are 0.1 and the middle one 0.6: 0.6 + 0.2 = 0.8 and 0.6 - 0.2 = 0.4. The
    // low-pass adds what turns fMids into fLows at the bottom.
    a[kOuterTaps] = 0.25f * (fMids - fHighs);
    a[kMiddleTap] = 0.5f * (fMids + fHighs);
    a[kLows] = (fLows - fMids) * m_fLowPassGain;
    return a;
}

RoomSimulatorLoop::TCoeffs RoomSimulatorLoop::DesignEnhanced(const RoomSimulator::Parameter& parameter) const
{
    TCoeffs a{};
    // With kAllpass left at zero, that stage is a plain delay that turns the sign. The negative
    // gain makes the feedback around the loop positive again.
    a[kMiddleTap] = -kEnhanceFeedback[parameter.m_iRoomSize][m_iIndex % 2];
    // Even loops read the first row and odd ones the second, so loop 14 finds the zero and gets no
    // input.
    if (kEnhanceDelays[parameter.m_iRoomSize][m_iIndex % 2][m_iIndex / 2] > 0.0f)
        a[kInput] = m_iIndex == 0 ? 0.31554708f : 1.0f;
    return a;
}

void RoomSimulatorLoop::Set(const RoomSimulator::Parameter& parameter)
{
    m_aTarget = parameter.m_bEnhance ? DesignEnhanced(parameter) : Design(parameter);
    // The steps start from the current values, so a Set in the middle of a glide causes no jump.
    for (size_t i = 0; i < kNumCoeffs; ++i)
        m_aStep[i] = (m_aTarget[i] - m_aCurrent[i]) / float(m_lGlide);
    m_lGlideLeft = m_lGlide;
}

void RoomSimulatorLoop::SetRoom(const RoomSimulator::Parameter& parameter)
{
    long lLoop;
    if (parameter.m_bEnhance) {
        lLoop = std::max(long(m_fFs * kEnhanceDelays[parameter.m_iRoomSize][m_iIndex % 2][m_iIndex / 2]), 10L);
        m_lAllpass = lLoop / 2;
    } else {
        const auto& delays = kDelays[parameter.m_iRoomSize][m_iIndex];
        lLoop = long(float(delays.m_sLoop) * m_fFs / kTableFs);
        m_lAllpass = std::max(long(float(delays.m_sAllpass) * m_fFs / kTableFs), 1L);
    }
    // The middle tap of the filter adds one more frame. At 32 kHz, loop 0 of the largest room has
    // 1031 + 3405 + 1 = 4437 frames, as in the table.
    m_lDelay = std::max(lLoop - m_lAllpass - 1, 1L);
    // Both rings use as much memory as the longer delay needs: 3405 frames give a mask of 4095.
    m_uMask = std::bit_ceil(size_t(std::max(m_lAllpass, m_lDelay)) + 1) - 1;
}

void RoomSimulatorLoop::Reset()
{
    // Clearing up to the mask is enough, as Run touches nothing beyond it. m_uNow may stay where
    // it is, because every position now holds zero.
    std::fill_n(m_AllpassRing.data(), m_uMask + 1, 0.0f);
    std::fill_n(m_DelayRing.data(), m_uMask + 1, 0.0f);
    m_fX1 = m_fX2 = m_fLow = 0.0f;
    m_aCurrent = m_aTarget;
    m_lGlideLeft = 0;
}

void RoomSimulatorLoop::TickleMemory() const
{
    for (const CAlignedBuffer<float>* p : { &m_AllpassRing, &m_DelayRing })
        TickleMemoryRange(p->data(), (m_uMask + 1) * sizeof(float));
}

template <bool kGlides> void RoomSimulatorLoop::Run(const float* pIn, float* pOut, long lFrames)
{
    TCoeffs a = m_aCurrent;
    const TCoeffs aStep = m_aStep;
    const float fLowPassBack = m_fLowPassBack;
    float *const pAllpass = m_AllpassRing.data(), *const pDelay = m_DelayRing.data();
    const size_t uMask = m_uMask, uAllpass = size_t(m_lAllpass), uDelay = size_t(m_lDelay);
    size_t uNow = m_uNow;
    float x1 = m_fX1, x2 = m_fX2, fLow = m_fLow;
    for (long i = 0; i < lFrames; ++i, ++uNow) {
        if (kGlides)
            for (size_t k = 0; k < kNumCoeffs; ++k)
                a[k] += aStep[k];
        const float x = pDelay[(uNow - uDelay) & uMask], v = pAllpass[(uNow - uAllpass) & uMask];
        fLow = x + x1 + fLowPassBack * fLow;
        const float fRound = a[kOuterTaps] * (x + x2) + a[kMiddleTap] * x1 + a[kLows] * fLow;
        const float u = fRound - a[kInput] * pIn[i] + a[kAllpass] * v;
        pAllpass[uNow & uMask] = u;
        pDelay[uNow & uMask] = a[kAllpass] * u - v;
        pOut[i] = x;
        x2 = x1;
        x1 = x;
    }
    m_uNow = uNow;
    m_fX1 = x1;
    m_fX2 = x2;
    m_fLow = fLow;
    if (kGlides)
        m_aCurrent = a;
}

void RoomSimulatorLoop::Process(const float* pIn, float* pOut, long lFrames)
{
    // With 36 frames of glide left, a block of 64 runs 36 with moving gains and 28 with fixed
    // ones. Copying the target at the end removes the rounding errors that the steps pile up.
    const long lGliding = std::min(m_lGlideLeft, lFrames);
    if (lGliding > 0) {
        Run<true>(pIn, pOut, lGliding);
        if ((m_lGlideLeft -= lGliding) == 0)
            m_aCurrent = m_aTarget;
    }
    Run<false>(pIn + lGliding, pOut + lGliding, lFrames - lGliding);
}

RoomSimulatorLoopsQRS::RoomSimulatorLoopsQRS(float fFs)
{
    for (int i = 0; i < kLoops; ++i)
        m_vLoops.emplace_back(fFs, i);
    Design(true);
}

void RoomSimulatorLoopsQRS::Design(bool bNewRoom)
{
    for (RoomSimulatorLoop& loop : m_vLoops) {
        // Reset comes last, as it needs the target from Set and the mask from SetRoom. In the same
        // room the loops keep sounding and just glide to the new gains.
        loop.Set(m_Parameter);
        if (bNewRoom) {
            loop.SetRoom(m_Parameter);
            loop.Reset();
        }
    }
}

void RoomSimulatorLoopsQRS::Reset()
{
    for (RoomSimulatorLoop& loop : m_vLoops)
        loop.Reset();
}

void RoomSimulatorLoopsQRS::TickleMemory() const
{
    for (const RoomSimulatorLoop& loop : m_vLoops)
        loop.TickleMemory();
}

void RoomSimulatorLoopsQRS::Process(std::span<float* const> feeds, float* const* ppOut, long lFrames)
{
    // The feeds go round the loops: with two, even loops take feed 0 and odd ones feed 1; with
    // eight, loops 3 and 11 share feed 3. The span must not be empty.
    for (size_t i = 0; i < m_vLoops.size(); ++i)
        m_vLoops[i].Process(feeds[i % feeds.size()], ppOut[i], lFrames);
}
}

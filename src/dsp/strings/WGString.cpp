/*
 * Sounds a string as a loop: in each frame the wave leaves a delay line, passes a chain of
 * allpasses, a low-pass and a gain, and is written back, while up to two pickups read the same
 * line for the output. SetStart works out what depends on the note and has to come before Start,
 * since it looks whether the string still sounds. Process then calls Tune once per control block,
 * to fit losses and delay to the pitch, and Run for the frames. The loudness that Run measures
 * sharpens the pitch in the next Tune.
 */
#include "dsp/strings/WGString.h"
#include "dsp/strings/LoopDelay.h"
#include "framework/Smoothing.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kDefaultKeys[] = { 24.0f, 96.0f };
static constexpr float kLowestHz = 25.0f, kSilence = 3e-5f, kPickupGlideMs = 5.0f, kShortest = 1.1f;

// At 48000 Hz the line is made for 48000 / 25 + 2 = 1922 frames. The scalings stand in the order
// of EScale; the two for the damper have points at the end keys only.
CWGString::CWGString(CProcData& procData, float const* pKeys, long lKeys)
    : COscillator(procData), m_Delay(long(procData.m_fFs / kLowestHz) + 2), m_aScales([&] {
          const CInterpolator all(pKeys ? pKeys : kDefaultKeys, pKeys ? lKeys : long(std::size(kDefaultKeys)));
          const float afEnds[] = { all.GetBreakpoints()[0], all.GetBreakpoints()[all.GetNumPoints() - 1] };
          const float afInner[] = { 0.5f, 0.5f }, afMedia[] = { 0.0f, 0.0f };
          return std::array<CInterpolator, kNumScales>{
              all, all, all, all, all, all, CInterpolator(afEnds, afInner, 2), CInterpolator(afEnds, afMedia, 2)
          };
      }()),
      m_fRate(44100.0f * procData.m_fInvFs)
{
    SetBase(1.0f);
}

void CWGString::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pStrike = In(pBuffer);
}

void CWGString::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        COscillator::SetOutput(0, pBuffer);
    else if (lIndex == 1)
        m_pRight = pBuffer;
}

void CWGString::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        COscillator::SetModulation(0, pBuffer);
    else if (lIndex == 1)
        m_pDamper = In(pBuffer);
}

// ---- Notes

void CWGString::Reset()
{
    m_Delay.Reset();
    m_bSounds = false;
    // Makes the next Tune set delay, pickups and gain at once, instead of gliding there from the
    // old note.
    m_bNew = true;
    m_Loop.m_fLow = m_Loop.m_fPeak = m_Loop.m_fLoudness = m_Loop.m_fHold = 0.0f;
    std::fill(std::begin(m_afSpread), std::end(m_afSpread), 0.0f);
    std::fill(std::begin(m_afStates), std::end(m_afStates), 0.0f);
    for (TPickup& pickup : m_aPickups)
        pickup.m_afHeard[0] = pickup.m_afHeard[1] = 0.0f;
}

void CWGString::Start()
{
    m_bSounds = m_bHeld = true;
    m_Loop.m_lSilent = 0;
    m_Loop.m_fLevel = 1.0f;
    m_Loop.m_fLevelStep = 0.0f;
}

void CWGString::Shutdown(long lControlBlocks)
{
    // From level 1, 4 blocks of 32 frames give a fall of 1/128 a frame. Run holds the level at 0,
    // and Process then ends the note.
    if (GetSignal())
        m_Loop.m_fLevelStep = -m_Loop.m_fLevel / float(std::max(lControlBlocks, 1L) * m_pProcData.m_lControlBlockSize);
}

bool CWGString::GetSignal()
{
    // Once false, this stays false until Start, even if the loop gets louder again.
    m_bSounds = m_bSounds && float(m_Loop.m_lSilent) < m_pProcData.m_fFs;
    return m_bSounds;
}

float CWGString::OfKey(float const (&af)[2]) const
{
    return std::lerp(af[0], af[1], std::clamp((m_fNote - 24.0f) / 72.0f, 0.0f, 1.0f));
}

void CWGString::SetStart(float, float fNote, float fUp, float fDown)
{
    const float fFs = m_pProcData.m_fFs;
    // Makes room for the longest period a bend can ask for. If that is not known, the line keeps
    // its length and Tune clamps the delay to it.
    if (fDown >= 0.0f)
        m_Delay.SetMaxDelay(long(fFs / GetFrequency(fNote - fDown)) + 2);
    const float fHz = GetFrequency(fNote), fStep = fHz / fFs;
    m_fNote = fNote;
    for (size_t i = 0; i < m_aScales.size(); ++i)
        m_afScaled[i] = m_aScales[i].GetValue(fNote);
    SpreadPartials(fStep, fUp >= 0.0f ? std::min(std::exp2(fUp / 12.0f) * fStep, 0.49f) : fStep);
    // Within one period, 1 / fStep frames, the peak falls to a fifth.
    m_Loop.m_fPeakFall = std::pow(0.2f, fStep);
    m_Loop.m_fLoudnessWeight = SmoothingWeight(100.0f / fHz, fFs);

    const float fLeak = OfKey(m_afLeaks);
    // Keeps the leak per second the same at all sample rates: 0.9 at 44100 Hz becomes about 0.949
    // at 88200 Hz.
    m_fLeak = std::pow(fLeak, m_fRate);
    // Integrators that leak less grow larger, so their gain is lower: at 44100 Hz about 0.105 for
    // a leak of 0.9 and 0.053 for 1, where the factor 0.9 keeps the logarithm from being 0.
    m_fPickupGain = std::pow(m_fRate, m_fLeak) * std::log(0.9f * fLeak) * -0.5f;
    // A string that still sounds glides to the new note; a silent one starts afresh.
    m_bNew = m_bNew || !m_bSounds;
    m_bPickupsMove = true;
}

// Sets as many allpasses as leave room for the delay when the string is bent
void CWGString::SpreadPartials(float fStep, float fHighestStep)
{
    const float w = 2.0f * float(M_PI) * fStep, fTop = 8820.0f * m_pProcData.m_fInvFs;
    const long lWanted = std::clamp(long(m_afScaled[kStiff] * m_fStiffness * float(kMaxStages)), 0L, kMaxStages);
    const float fCut = std::min(fStep * std::max(m_fStiffCut * m_afScaled[kStiffCut], 1.0f), fTop);
    const float fNow = m_Delay.Tap(std::max(long(m_fDelay), 1L));
    m_fSpreadDelay = 0.0f;
    for (m_lStages = 0; m_lStages < lWanted; ++m_lStages) {
        const float f = fCut + float(m_lStages) * m_fStiffSlope * (fTop - fCut) / float(lWanted);
        // At low frequencies an allpass delays by about t frames, at half the sample rate by 1, so
        // high partials arrive earlier. For f = 0.1, t is about 1.98 and the coefficient -0.33.
        const float t = 0.6436f / std::tan(float(M_PI) * std::clamp(f, 1e-4f, 0.49f)), fCoeff = (1.0f - t) / (1.0f + t);
        const float fMore = AllpassDelay(fCoeff, w);
        // With a shortest period of 50 frames, the allpasses have to stay below 50 - 1.2 - 1.1 =
        // 47.7. m_lStages ends as the number that fitted.
        if (m_fSpreadDelay + fMore >= 1.0f / fHighestStep - 1.2f - kShortest)
            break;
        m_fSpreadDelay += fMore;
        if (m_afSpread[m_lStages] == fCoeff)
            continue;
        m_afSpread[m_lStages] = fCoeff;
        // For a constant x, v = x - c * v in Run settles at x / (1 + c).
        m_afStates[m_lStages] = m_bSounds ? fNow / (1.0f + fCoeff) : 0.0f; // as if the allpass had heard this for long
    }
}

// ---- The pickups

void CWGString::SetPickupMode(long lMode)
{
    m_lPickupMode = lMode;
    m_bPickupsMove = true;
}

// Sets where the pickups read the wave, and how loud each is on either side
void CWGString::AimPickups(float fPeriod, long lFrames, bool bAtOnce)
{
    m_bPickupsMove = false;
    const bool bFirst = m_lPickupMode == 0 || m_lPickupMode == 2 || m_lPickupMode == 3;
    const bool abOn[] = { bFirst, m_lPickupMode >= 1 && m_lPickupMode <= 3 };
    const float fPan = m_fPan + m_fKeyStereo * (m_fNote - 60.0f) / 30.0f;
    // Each call aims at what is left of the way, so a tap slows down near its goal: at 48000 Hz,
    // 32 frames cover 32 / 240 of it. Blocks longer than the glide take lFrames instead, so that
    // no tap overshoots.
    const float fGlide = 1.0f / std::max(0.001f * kPickupGlideMs * m_pProcData.m_fFs, float(lFrames));
    float fNearest = 1.0f;
    for (long i = 0; i < kPickups; ++i) {
        TPickup& pickup = m_aPickups[i];
        const float fPlace = OfKey(m_aafPlaces[i]), fNear = std::max(0.5f * fPeriod * fPlace, 1.0f);
        fNearest = std::min(fNearest, fPlace);
        // With a period of 100 frames and a place of 0.2, the taps are at 10 and 90.
        const float afTap[] = { fNear, std::max(fPeriod - fNear, 1.0f) };
        for (long t = 0; t < 2; ++t) {
            // The last 0.01 frames are jumped; the step is then 0, and m_bPickupsMove can stay
            // false.
            if (bAtOnce || std::abs(afTap[t] - pickup.m_afTap[t]) < 0.01f)
                pickup.m_afTap[t] = afTap[t];
            pickup.m_afStep[t] = (afTap[t] - pickup.m_afTap[t]) * fGlide;
            m_bPickupsMove = m_bPickupsMove || pickup.m_afStep[t] != 0.0f;
        }
        const float fSide = abOn[0] && abOn[1] ? (i == 0 ? m_fPickupStereo : -m_fPickupStereo) : 0.0f;
        const float x = std::clamp(0.5f * (fPan + fSide) + 0.5f, 0.0f, 1.0f);
        // A pickup that is off gets the goal 0, so that Run fades it out instead of cutting it.
        const float fGain = !abOn[i] ? 0.0f : m_lPickupMode == 2 && i == 1 ? -m_fPickupGain : m_fPickupGain;
        pickup.m_afGoal[0] = fGain * (1.0f - x * x);
        pickup.m_afGoal[1] = fGain * (1.0f - (1.0f - x) * (1.0f - x));
        if (bAtOnce)
            std::copy_n(pickup.m_afGoal, 2, pickup.m_afGain);
    }
    // 20 allpasses and a nearest place of 0.2 leave 2 behind the strike. A pickup that is off
    // counts too.
    m_lBehind = long(0.5f * fNearest * float(m_lStages));
}

// What a pickup hears: the difference of both places, integrated, is the string's speed there
float CWGString::Hear(TPickup& pickup) const
{
    // Advances the integrators, so it may run only once per frame and pickup. A constant offset in
    // the wave settles to the same value in both and cancels out.
    for (long t = 0; t < 2; ++t) {
        const long l = long(pickup.m_afTap[t]);
        const float f = std::lerp(m_Delay.Tap(l), m_Delay.Tap(l + 1), pickup.m_afTap[t] - float(l));
        pickup.m_afHeard[t] = m_fLeak * pickup.m_afHeard[t] + f;
    }
    return pickup.m_afHeard[0] - pickup.m_afHeard[1];
}

// ---- The sound

// Once a control block: losses and the length of the delay
void CWGString::Tune(long lStep, long lFrames, float fDamper)
{
    // What a loss leaves: 0.1 with an amount of 2 leaves 0.9 * 0.9 = 0.81; an amount of 0 leaves
    // everything.
    const auto left = [](float fLoss, float fAmount) {
        return std::clamp(std::pow(std::max(1.0f - fLoss, 0.0f), fAmount), 0.0f, 1.0f);
    };
    const float fDamping = m_bHeld ? 0.0f : std::min(m_afScaled[kDamping], 1.0f), d2 = fDamper * fDamper;
    const float fInner = left(m_afScaled[kInner], m_fInnerLoss) * left(fDamping, m_fDamping * m_fDampingInner) *
                         (1.0f - d2 * m_afScaled[kDamperInner]);
    m_Loop.m_fTone = std::clamp(WeightOfShare(fInner, m_fRate), 0.001f, 1.0f);
    m_Loop.m_fHoldGoal =
        left(m_afScaled[kMedia], m_fMediaLoss) * left(fDamping, m_fDamping) * (1.0f - d2 * m_afScaled[kDamperMedia]);
    m_Loop.m_fHoldWeight = SmoothingWeight(m_bHeld ? 100.0f : 3000.0f, m_pProcData.m_fFs);

    const float fMore = m_fTensionMod > 1.0f ? 0.125f * (m_fTensionMod - 1.0f) * (m_fTensionMod - 1.0f) : 0.0f;
    const float fTension = 0.001f * (m_fTensionMod * m_afScaled[kTension] + fMore);
    const float fStep = std::max(m_pStepBuf[lStep], 1e-5f), w = 2.0f * float(M_PI) * fStep;
    // With a delay of 400 frames, a tension of 0.001 and a loudness of 0.1, the pitch rises by 4
    // %. m_fDelay is still that of the previous block.
    const float fPeriod = 1.0f / (fStep * (1.0f + m_fDelay * fTension * m_Loop.m_fLoudness));
    // A round has to last one period, filters included: of 100 frames, with 20 in the allpasses
    // and 0.5 in the low-pass, 79.5 are left for the line.
    const float fDelay =
        std::clamp(fPeriod - m_fSpreadDelay - LowPassDelay(m_Loop.m_fTone, w), kShortest, m_Delay.GetMaxDelay() - 1.0f);
    if (m_bNew || std::abs(fDelay - m_fDelay) > 2e-5f * fDelay)
        m_Delay.SetDelay(fDelay, m_bNew ? 0 : std::max(lFrames, 8L));
    m_fDelay = fDelay;
    // m_fPeriod is the period last aimed for, so slow drifts add up until they count.
    if (m_bNew || m_bPickupsMove || std::abs(fPeriod - m_fPeriod) > 0.01f) {
        m_fPeriod = fPeriod;
        AimPickups(fPeriod, lFrames, m_bNew);
    }
    if (m_bNew)
        m_Loop.m_fHold = m_Loop.m_fHoldGoal;
    m_bNew = false;
}

// kHeard: how many pickups, from the first one on
template <long kHeard> void CWGString::Run(long lFrom, long lEnd, long lStride, long lOffset)
{
    TLoop loop = m_Loop;
    std::array<TPickup, kPickups> pickups = m_aPickups;
    const float fGainWeight = SmoothingWeight(kPickupGlideMs, m_pProcData.m_fFs);
    const long lStages = m_lStages, lBefore = m_lStages - m_lBehind;
    float* const pRight = m_pRight;
    for (long i = lFrom; i < lEnd; ++i) {
        float fLeft = 0.0f, fRight = 0.0f;
        for (size_t p = 0; p < kHeard; ++p) {
            TPickup& pickup = pickups[p];
            const float f = Hear(pickup);
            for (long t = 0; t < 2; ++t) {
                pickup.m_afTap[t] += pickup.m_afStep[t];
                pickup.m_afGain[t] += fGainWeight * (pickup.m_afGoal[t] - pickup.m_afGain[t]);
            }
            fLeft += f * pickup.m_afGain[0];
            fRight += f * pickup.m_afGain[1];
        }
        loop.m_fLevel = std::max(loop.m_fLevel + loop.m_fLevelStep, 0.0f);
        m_pOutput[lOffset + i * lStride] += loop.m_fLevel * fLeft;
        if (pRight)
            pRight[lOffset + i * lStride] += loop.m_fLevel * fRight;

        float x = m_Delay.ReadAllpassOutput();
        const float fStrike = m_pStrike[i];
        for (long s = 0; s < lStages; ++s) {
            // With no allpass behind the strike, s never reaches lBefore, and the strike is added
            // after the loop instead.
            if (s == lBefore)
                x += fStrike;
            const float v = x - m_afSpread[s] * m_afStates[s];
            x = m_afStates[s] + m_afSpread[s] * v;
            m_afStates[s] = v;
        }
        if (lBefore == lStages)
            x += fStrike;
        // The peak rises at once and falls slowly; m_fLoudness is its smoothed form, which Tune
        // reads.
        loop.m_fPeak = std::max(std::abs(m_fRate * x), loop.m_fPeakFall * loop.m_fPeak);
        loop.m_fLoudness += loop.m_fLoudnessWeight * (loop.m_fPeak - loop.m_fLoudness);
        loop.m_fHold += loop.m_fHoldWeight * (loop.m_fHoldGoal - loop.m_fHold);
        loop.m_fLow += loop.m_fTone * (x - loop.m_fLow);
        const float y = loop.m_fHold * loop.m_fLow;
        loop.m_lSilent = std::abs(y) > kSilence ? 0 : loop.m_lSilent + 1;
        m_Delay.Write(y);
    }
    m_Loop = loop;
    m_aPickups = pickups;
}

void CWGString::Process(long lStride, long lOffset, ICGen** ppStrings)
{
    lOffset = RunGroup(lStride, lOffset, ppStrings);
    if (!m_lUsed || !HasOutput())
        return;
    if (m_bAllowStepCalc)
        COscillator::Process(1, 0);
    const long lFrames = long(m_pProcData.m_lFrames), lBlock = long(m_pProcData.m_lControlBlockSize);
    const long lStep = m_bInterleaved ? lStride : 1, lFirst = m_bInterleaved ? lOffset : 0;
    for (long j = 0, i = 0; i < lFrames; ++j, i += lBlock) {
        const long lEnd = std::min(i + lBlock, lFrames);
        Tune(j, lEnd - i, m_pDamper[j]);
        TPickup& second = m_aPickups[1];
        if (m_lPickupMode == 0 && std::abs(second.m_afGain[0]) + std::abs(second.m_afGain[1]) < 1e-5f) {
            for (long t = 0; t < 2; ++t) {
                second.m_afHeard[t] = 0.0f;
                // Goes as far as Run<2> would have moved the tap, so the second pickup is in place
                // when it is switched on again.
                second.m_afTap[t] += second.m_afStep[t] * float(lEnd - i);
            }
            Run<1>(i, lEnd, lStep, lFirst);
        } else {
            Run<2>(i, lEnd, lStep, lFirst);
        }
    }
    if (m_Loop.m_fLevel <= 0.0f)
        m_bSounds = false;
}
}

/*
 * Renders struck strings as delay loops, eight to a bank, one per vector lane. For each frame, Run
 * reads the line about one period back, feeds the pickups, sends the sample through the allpasses
 * together with the tangent's force, and stores it again after the losses. Start prepares a
 * string's lane and its tangent; later changes of tone or pitch wait for the next piece.
 * BeginPiece aims the glides, Run moves along them, and EndPiece lands on them and retires quiet
 * strings. Banks share m_lNow, m_lPieceDone and the scratch buffer m_Force, so a call to Process
 * must not cross the end of a piece.
 */
#include "instruments/clavinet/Strings.h"
#include "dsp/strings/LoopDelay.h"
#include "framework/Smoothing.h"
#include "platform/LaneLimits.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

inline namespace vxdsp {

using T = TStringTone;

static constexpr float kPi = 3.14159265f, kLowest = 20.0f; // Hz
// Compared with the loop signal before the level is applied, so a fade alone does not make a
// string count as silent.
static constexpr float kSilence = 3e-6f;

void CTangent::Strike(TTangentTone const& tone, float v, float fFs)
{
    m_Tone = tone;
    m_bStrikes = true;
    // About 1001 frames at 44.1 kHz. The longest contact, 15 ms at v = 0, ends well before that,
    // which leaves time for the force to die away.
    m_lLeft = long(0.0227f * fFs);
    // Height times time is constant, so a hard strike is short and high: v = 1 gives 2 ms and
    // 0.125, v = 0 gives 15 ms and 0.0167, both times m_fLevel.
    const float fTime = 0.013f * (1.0f - v) * (1.0f - v) + 0.002f, fHeight = 0.00025f / fTime * tone.m_fLevel;
    m_lContact = m_lLength = long(fTime * fFs);
    const float fShape = std::lerp(tone.m_fShapeSoft, tone.m_fShapeHard, v);
    // The force starts at fHeight * (1 - fShape) and climbs to about fHeight * (1 + fShape), so
    // its mean stays near fHeight whatever the shape.
    m_fForce = fHeight * (1.0f - fShape);
    m_fStep = 2.0f * fHeight * fShape / float(m_lLength);
    m_fSoft = m_fOut = 0.0f;
    const auto weight = [=](float fHardness) {
        const float f = std::max(0.0f, 1.0f - fHardness);
        return SmoothingWeight(f * f, fFs);
    };
    m_fWeight = weight(tone.m_fRubber);
    m_fSupportWeight = weight(tone.m_fSupport);
    m_fOutWeight = SmoothingWeight(0.1f, fFs);
    m_fNoise = tone.m_fNoise * std::pow(v, tone.m_fNoiseVelocity);
}

void CTangent::Release(TTangentTone const& tone, float u, float fFs)
{
    m_Tone = tone;
    m_bStrikes = false;
    m_lLeft = long(0.0227f * fFs);
    // Runs from 1 - m_fReleaseVelocity / 2 at u = -1 to 1 at u = 1. With a sensitivity of 0 the
    // velocity has no effect.
    const float fQuick = m_Tone.m_fReleaseVelocity * (0.5f + 0.5f * std::clamp(0.5f * (u + 1.0f), 0.0f, 1.0f)) + 1.0f -
                         m_Tone.m_fReleaseVelocity;
    // 50 frames at 44.1 kHz for fQuick = 1, 100 for 0.5. The force below shrinks by the same
    // factor, so the push keeps its area. m_fSoft is not cleared: the release moves on from the
    // force that is still there.
    m_lContact = fQuick > 0.0f ? long(50.0f / fQuick * fFs / 44100.0f) : 0;
    m_fForce = -0.0625f * fQuick * m_Tone.m_fReleaseLevel;
    const float fDark = 1.0f - m_Tone.m_fReleaseTone;
    m_fWeight = SmoothingWeight(fDark * fDark * float(m_lContact) / fFs * 1000.0f, fFs);
}

void CTangent::Process(float* pOut, long lStride, long lFrames)
{
    // Frames after the tangent's time are written as zeros, because the buffer still holds the
    // force of an earlier call or another bank.
    const long lActive = std::clamp(m_lLeft, 0L, lFrames);
    m_lLeft -= lActive;
    for (long i = lActive; i < lFrames; ++i)
        pOut[i * lStride] = 0.0f;
    for (long i = 0; i < lActive; ++i) {
        float fGain = 1.0f;
        if (m_lContact > 1) {
            if (m_bStrikes && m_Tone.m_fDent > 0.0f) {
                // x falls from about 2 to 0 during the contact, so f peaks at 1 halfway. The
                // fourth power keeps the dent narrow: a quarter of the way in, f = 0.5 takes off
                // only a sixteenth of m_fDent.
                const float x = 2.0f * float(m_lContact - 1) / float(m_lLength), f = x < 1.0f ? x : 2.0f - x;
                fGain = 1.0f - m_Tone.m_fDent * f * f * f * f;
            }
            --m_lContact;
        } else if (m_lContact == 1) {
            // The contact ends here. The target drops to zero and m_fSoft decays towards it, after
            // a strike at the speed set by the support's hardness. At 0 neither branch runs again.
            m_lContact = 0;
            m_fForce = m_fStep = 0.0f;
            if (m_bStrikes)
                m_fWeight = m_fSupportWeight;
        }
        if (m_bStrikes)
            m_fForce += m_fStep;
        m_fSoft += m_fWeight * (m_fForce - m_fSoft);
        if (m_bStrikes) {
            // Unsigned overflow is wanted here. Read as signed and scaled, the value lies between
            // -1 and 1; it multiplies the force, so the noise fades with it.
            m_uRandom = m_uRandom * 1664525 + 1013904223;
            const float fNoise = m_fNoise * float(int32_t(m_uRandom)) * 0x1p-31f;
            m_fOut += m_fOutWeight * (fGain * m_fSoft * (1.0f + fNoise) - m_fOut);
        } else {
            m_fOut = m_fSoft;
        }
        pOut[i * lStride] = m_fOut;
    }
}

CStrings::CStrings(CProcData& procData)
    : m_fFs(procData.m_fFs), m_fStep(44100.0f / procData.m_fFs),
      m_lMask(long(std::bit_ceil(size_t(procData.m_fFs / kLowest) + 4)) - 1),
      m_lPiece(64 * long(std::bit_ceil(unsigned(std::ceil(procData.m_fFs / 48000.0f))))),
      m_Force(size_t(m_lPiece * kLanes))
{
    for (TBank& bank : m_aBanks)
        bank.m_Line = CAlignedBuffer<float>(size_t(m_lMask + 1) * kLanes);
    Reset();
}

void CStrings::Reset()
{
    for (TBank& bank : m_aBanks) {
        // The line is taken out and put back so that clearing the bank keeps its memory and
        // allocates nothing.
        CAlignedBuffer<float> line = std::move(bank.m_Line);
        bank = {};
        bank.m_Line = std::move(line);
        std::fill_n(bank.m_Line.data(), (m_lMask + 1) * kLanes, 0.0f);
    }
    for (CTangent& tangent : m_aTangents)
        tangent.Reset();
    m_lPieceDone = 0;
}

void CStrings::Aim(TBank& b, int l, T const& tone)
{
    b.m_vToneGoal[l] = b.m_afTone[l] = std::max(WeightOfShare(std::clamp(tone.m_fTone, 0.0f, 1.0f), m_fStep), 0.001f);
    b.m_vHoldGoal[l] = std::clamp(tone.m_fHold, 0.0f, 1.0f);
    // The delay in frames grows with the sample rate, so at 96 kHz the factor 0.5 keeps the
    // product, and with it the sharpening, the same.
    b.m_afTension[l] = tone.m_fTension * std::min(48000.0f / m_fFs, 1.0f); // Tune multiplies it by the delay in frames
    // Keeps the decay per second: a leak of 0.99 becomes about 0.995 at 88.2 kHz, where twice as
    // many frames pass.
    b.m_vLeakGoal[l] = std::pow(tone.m_fLeak, m_fStep);
    for (int p = 0; p < 2; ++p) {
        // The flag stays set until Tune takes it, so a second call with the same place does not
        // lose the move.
        b.m_abMoved[l] = b.m_abMoved[l] || b.m_aafPlace[p][l] != tone.m_afPlace[p];
        b.m_aafPlace[p][l] = tone.m_afPlace[p];
        for (int c = 0; c < 2; ++c)
            b.m_aavGainGoals[p][c][l] = tone.m_aafGains[p][c];
    }
}

void CStrings::SetTone(int iString, T const& tone) { Aim(At(iString), iString % kLanes, tone); }

void CStrings::Start(int iString, T const& tone, float fHz, TTangentTone const& tangent, float fVelocity)
{
    TBank& b = At(iString);
    const int l = iString % kLanes;
    const bool bNew = !b.m_abSounds[l] || b.m_vLevel[l] <= 0.0f; // the last: faded out
    if (bNew) {
        // Only this lane is cleared; the other seven belong to strings that may be sounding.
        for (long i = 0; i <= m_lMask; ++i)
            b.m_Line[i * kLanes + l] = 0.0f;
        b.m_vLow[l] = b.m_vPeak[l] = b.m_vLoudness[l] = b.m_avPickup[0][l] = b.m_avPickup[1][l] = 0.0f;
        b.m_Loop.m_vLastIn[l] = b.m_Loop.m_vLastOut[l] = 0.0f;
    }
    b.m_abSounds[l] = true;
    // A new loop starts out at zero. Counting afresh gives the tangent time to set it moving
    // before EndPiece would retire it.
    b.m_alSilent[l] = 0;
    b.m_afHz[l] = fHz;
    b.m_vLevel[l] = 1.0f;
    b.m_vLevelStep[l] = 0.0f;
    // The peak falls to a fifth in one period, so it bridges the gaps between the peaks of a low
    // note.
    b.m_vPeakFall[l] = std::pow(0.2f, fHz / m_fFs);
    Aim(b, l, tone);
    if (bNew) {
        b.m_vTone[l] = b.m_vToneGoal[l];
        b.m_vHold[l] = b.m_vHoldGoal[l];
        b.m_vLeak[l] = b.m_vLeakGoal[l];
        // Start may come in the middle of a piece, after BeginPiece or with the bank skipped so
        // far. Old steps would then pull the new string off its goals.
        b.m_vToneStep[l] = b.m_vHoldStep[l] = b.m_vLeakStep[l] = 0.0f;
        for (int p = 0; p < 2; ++p)
            for (int c = 0; c < 2; ++c) {
                b.m_aavGains[p][c][l] = b.m_aavGainGoals[p][c][l];
                b.m_aavGainSteps[p][c][l] = 0.0f;
            }
    }
    // What the allpasses may delay, in frames, if the line is to keep about 3 even when the pitch
    // rises by 13 percent. At 1 kHz and 44.1 kHz that is 39 - 3 = 36, less the low-pass's delay.
    // Stages that no longer fit are dropped, which leaves high notes with fewer.
    const float w = 2.0f * kPi * fHz / m_fFs, fRoom = m_fFs / (fHz * 1.13f) - 3.0f - LowPassDelay(b.m_afTone[l], w);
    float fDelay = 0.0f;
    int iStages = 0;
    for (; iStages < tone.m_iStages; ++iStages) {
        const float fMore = AllpassDelay(tone.m_afSpread[iStages], w);
        if (fDelay + fMore >= fRoom)
            break;
        fDelay += fMore;
    }
    b.m_afSpread[l] = fDelay;
    const float fNow = b.m_Loop.m_vLastOut[l];
    for (int i = 0; i < T::kStages; ++i) {
        const bool bOn = i < iStages;
        const float a = bOn ? tone.m_afSpread[i] : 0.0f;
        // For a constant input x the state settles at x / (1 + a), and the stage then puts out x
        // itself. Starting there avoids a jump when a sounding string gets new coefficients.
        if (bNew || b.m_avIn[i][l] != a)
            b.m_avState[i][l] = bNew || !bOn ? 0.0f : fNow / (1.0f + a); // settled, for a constant input fNow
        b.m_avIn[i][l] = a;
        // An unused stage passes its input through unchanged. That is needed because Run takes all
        // lanes of a bank through as many stages as its longest string has.
        b.m_avOut[i][l] = bOn ? a : 1.0f;
        b.m_avKeep[i][l] = bOn ? 1.0f - a * a : 0.0f;
    }
    b.m_aiStages[l] = iStages;
    for (int i = 0; i <= T::kStages; ++i)
        b.m_avStruck[i][l] = i == std::max(iStages - tone.m_iBehind, 0) ? 1.0f : 0.0f;
    // Needs the tone goal and m_afSpread set above. A string that still sounds is left to the next
    // BeginPiece, which glides to the new pitch.
    if (bNew)
        Tune(b, l, true);
    m_aTangents[iString].Strike(tangent, fVelocity, m_fFs);
}

void CStrings::FadeOut(int iString, long lFrames)
{
    TBank& b = At(iString);
    const int l = iString % kLanes;
    b.m_vLevelStep[l] =
        std::min(b.m_vLevelStep[l], -b.m_vLevel[l] / float(std::max(lFrames, 1L))); // a faster fade may have begun
}

void CStrings::Silence(int iString)
{
    At(iString).m_abSounds[iString % kLanes] = false;
    // Run computes silent lanes too while another string of the bank sounds; a level of 0 keeps
    // this one out of the sum.
    At(iString).m_vLevel[iString % kLanes] = 0.0f;
}

// Sets where the loop and the pickups read at the end of the piece. False: they read there already.
bool CStrings::Tune(TBank& b, int l, bool bNew)
{
    // m_afDelay is still the delay of the last tuning. A delay of 400, a tension of 0.001 and a
    // loudness of 0.05 raise the pitch by 2 percent.
    const float fHz = b.m_afHz[l] * (1.0f + b.m_afDelay[l] * b.m_afTension[l] * b.m_vLoudness[l]),
                w = 2.0f * kPi * b.m_afHz[l] / m_fFs, fPeriod = m_fFs / fHz;
    const float fDelay =
        std::clamp(fPeriod - b.m_afSpread[l] - LowPassDelay(b.m_vToneGoal[l], w), 1.5f, float(m_lMask - 1));
    // The exchange stands first so that the flag is taken in every case. The threshold is about
    // 0.03 cents; smaller changes are not worth a glide, which reads each tap twice.
    if (!std::exchange(b.m_abMoved[l], false) && !bNew && std::abs(fDelay - b.m_afDelay[l]) < 2e-5f * fPeriod)
        return false;
    b.m_afDelay[l] = fDelay;
    // Leaves 0.5 to 1.5 frames to the allpass, which keeps its weight between -0.2 and 1/3. A
    // delay of 100.7 gives 100 frames, a rest of 0.7 and a weight of 0.176.
    const int iFrames = int(fDelay - 0.5f);
    const float fRest = fDelay - float(iFrames), fWeight = (1.0f - fRest) / (1.0f + fRest);
    // The allpass gets the state that it would have if it had always read at the new place
    const auto line = [&](int iAgo) { return b.m_Line[((m_lNow - iAgo) & m_lMask) * kLanes + l]; };
    // Starts from a linear guess six frames back and runs the allpass over the line from there.
    // Each step shrinks the guess's error to a third or less, so after five less than 1/240 is
    // left.
    float fOut = std::lerp(line(iFrames + 6), line(iFrames + 7), fRest);
    for (int i = 5; i > 0; --i)
        fOut = fWeight * (line(iFrames + i) - fOut) + line(iFrames + i + 1);
    const int iPeriod = int(fPeriod);
    for (TLoop* p : { &b.m_LoopTo, &b.m_Loop }) {
        p->m_Tap.m_aiFrames[l] = iFrames;
        p->m_vWeight[l] = fWeight;
        p->m_vLastIn[l] = line(iFrames + 1);
        p->m_vLastOut[l] = fOut;
        if (!bNew) // only a new string reads there at once; the others glide
            break;
    }
    for (int p = 0; p < 2; ++p) {
        // The wave passes a pickup twice per period. For 441 frames and place 0.5 the taps are 110
        // and 331 frames ago. At least 1, because the current frame is not written yet when Run
        // reads.
        const int iNear = std::max(int(0.5f * fPeriod * b.m_aafPlace[p][l]), 1);
        const int aiFrames[2] = { iNear, std::max(iPeriod - iNear, 1) };
        for (int t = 0; t < 2; ++t) {
            b.m_aaTapsTo[p][t].m_aiFrames[l] = aiFrames[t];
            if (bNew)
                b.m_aaTaps[p][t].m_aiFrames[l] = aiFrames[t];
        }
    }
    return true;
}

void CStrings::BeginPiece(TBank& b)
{
    // Must precede Tune, which changes only the lanes that move. The others then glide between
    // equal places, since m_bGlides holds for the whole bank.
    b.m_LoopTo = b.m_Loop;
    std::copy_n(&b.m_aaTaps[0][0], 4, &b.m_aaTapsTo[0][0]);
    for (int l = 0; l < kLanes; ++l)
        if (b.m_abSounds[l] && Tune(b, l, false))
            b.m_bGlides = true;
    const float fShare = 1.0f / float(m_lPiece);
    b.m_vToneStep = (b.m_vToneGoal - b.m_vTone) * fShare;
    b.m_vHoldStep = (b.m_vHoldGoal - b.m_vHold) * fShare;
    b.m_vLeakStep = (b.m_vLeakGoal - b.m_vLeak) * fShare;
    for (int p = 0; p < 2; ++p)
        for (int c = 0; c < 2; ++c)
            b.m_aavGainSteps[p][c] = (b.m_aavGainGoals[p][c] - b.m_aavGains[p][c]) * fShare;
}

void CStrings::EndPiece(TBank& b)
{
    // The last frame of a glide has a share of 1, so the new places take over without a jump.
    if (std::exchange(b.m_bGlides, false)) {
        b.m_Loop = b.m_LoopTo;
        std::copy_n(&b.m_aaTapsTo[0][0], 4, &b.m_aaTaps[0][0]);
    }
    const TFloat8 vLoudest = std::exchange(b.m_vLoudest, TFloat8{});
    for (int l = 0; l < kLanes; ++l) {
        // Counts whole pieces. More than 0.1 s without a sample above kSilence frees the string,
        // as does a finished fade.
        b.m_alSilent[l] = vLoudest[l] > kSilence ? 0 : b.m_alSilent[l] + m_lPiece;
        if (b.m_abSounds[l] && (b.m_vLevel[l] <= 0.0f || float(b.m_alSilent[l]) > 0.1f * m_fFs)) {
            b.m_abSounds[l] = false;
            b.m_vLevel[l] = 0.0f;
        }
    }
}

template <bool bGlides> void CStrings::Run(TBank& b, float* pLeft, float* pRight, long lFrames, bool bStruck)
{
    int iStages = 0;
    for (int l = 0; l < kLanes; ++l)
        iStages = std::max(iStages, b.m_abSounds[l] ? b.m_aiStages[l] : 0);
    const TFloat8 vToneStep = b.m_vToneStep, vHoldStep = b.m_vHoldStep, vLeakStep = b.m_vLeakStep;
    TFloat8 aavGainSteps[2][2];
    std::copy_n(&b.m_aavGainSteps[0][0], 4, &aavGainSteps[0][0]);
    const TFloat8 vEnvelopeWeight = Splat8(SmoothingWeight(3.0f, m_fFs)), vZero = {};
    TFloat8 vLoudest = b.m_vLoudest;
    const float fShare = 1.0f / float(m_lPiece);
    // A piece may be spread over several calls. With 16 of 64 frames done the glide goes on from
    // 0.25, and it reaches 1 in the last frame.
    float fGlide = fShare * float(m_lPieceDone);
    const auto read = [](TLoop& loop, TFloat8 x) {
        loop.m_vLastOut = loop.m_vWeight * (x - loop.m_vLastOut) + loop.m_vLastIn;
        loop.m_vLastIn = x;
        return loop.m_vLastOut;
    };
    TLoop loop = b.m_Loop, to = b.m_LoopTo;
    for (long i = 0; i < lFrames; ++i) {
        const long lNow = m_lNow + i;
        fGlide += fShare;
        TFloat8 x = read(loop, Load(b, loop.m_Tap, lNow));
        if constexpr (bGlides)
            x += fGlide * (read(to, Load(b, to.m_Tap, lNow)) - x);
        // The pickups
        TFloat8 vL = vZero, vR = vZero;
        for (int p = 0; p < 2; ++p) {
            TFloat8 vHeard = Load(b, b.m_aaTaps[p][0], lNow) - Load(b, b.m_aaTaps[p][1], lNow);
            if constexpr (bGlides)
                vHeard += fGlide * (Load(b, b.m_aaTapsTo[p][0], lNow) - Load(b, b.m_aaTapsTo[p][1], lNow) - vHeard);
            b.m_avPickup[p] = b.m_vLeak * b.m_avPickup[p] + vHeard;
            for (int c = 0; c < 2; ++c)
                b.m_aavGains[p][c] += aavGainSteps[p][c];
            vL += b.m_avPickup[p] * b.m_aavGains[p][0];
            vR += b.m_avPickup[p] * b.m_aavGains[p][1];
        }
        // The level scales only what is heard, not the loop, so a string struck again during a
        // fade still has its vibration.
        pLeft[i] += Sum8(vL * b.m_vLevel);
        pRight[i] += Sum8(vR * b.m_vLevel);
        b.m_vLevel = Max8(b.m_vLevel + b.m_vLevelStep, vZero);
        // The end of a round through the loop: allpasses with the tangent's force between them, then the losses
        if (bStruck) {
            const TFloat8 vForce = Load8(&m_Force[i * kLanes]);
            for (int s = 0; s < iStages; ++s) {
                x += b.m_avStruck[s] * vForce;
                const TFloat8 v = x - b.m_avIn[s] * b.m_avState[s];
                x = b.m_avKeep[s] * b.m_avState[s] + b.m_avOut[s] * x;
                b.m_avState[s] = v;
            }
            // For strings whose force comes after the last stage that the loop ran.
            x += b.m_avStruck[iStages] * vForce;
        } else {
            for (int s = 0; s < iStages; ++s) {
                const TFloat8 v = x - b.m_avIn[s] * b.m_avState[s];
                x = b.m_avKeep[s] * b.m_avState[s] + b.m_avOut[s] * x;
                b.m_avState[s] = v;
            }
        }
        // Measured after the force and before the losses. The smoothed peak is the loudness that
        // Tune turns into sharpness at the next piece.
        const TFloat8 vAbs = Max8(x, -x);
        b.m_vPeak = Max8(vAbs, b.m_vPeak * b.m_vPeakFall);
        b.m_vLoudness += vEnvelopeWeight * (b.m_vPeak - b.m_vLoudness);
        b.m_vTone += vToneStep;
        b.m_vHold += vHoldStep;
        b.m_vLeak += vLeakStep;
        b.m_vLow += b.m_vTone * (x - b.m_vLow);
        Store8(&b.m_Line[(lNow & m_lMask) * kLanes], b.m_vHold * b.m_vLow);
        vLoudest = Max8(vAbs, vLoudest);
    }
    b.m_Loop = loop;
    b.m_LoopTo = to;
    b.m_vLoudest = vLoudest;
}

// Renders the tangents' force on all strings of a bank into m_Force. False: no tangent touches a string.
bool CStrings::Strike(int iBank, long lFrames)
{
    CTangent* const p = &m_aTangents[size_t(iBank * kLanes)];
    // If this returns false, m_Force holds old values and Run must not read it, hence bStruck.
    if (std::none_of(p, p + kLanes, [](CTangent const& tangent) { return tangent.IsActive(); }))
        return false;
    for (int l = 0; l < kLanes; ++l)
        p[l].Process(&m_Force[l], kLanes, lFrames);
    return true;
}

void CStrings::Process(float* pLeft, float* pRight, long lFrames)
{
    const bool bBegins = m_lPieceDone == 0, bEnds = m_lPieceDone + lFrames == m_lPiece;
    for (int k = 0; k < kBanks; ++k) {
        TBank& b = m_aBanks[size_t(k)];
        if (std::none_of(b.m_abSounds, b.m_abSounds + kLanes, [](bool bOn) { return bOn; }))
            continue;
        if (bBegins)
            BeginPiece(b);
        // Directly before Run, since the next bank overwrites m_Force.
        const bool bStruck = Strike(k, lFrames);
        if (b.m_bGlides)
            Run<true>(b, pLeft, pRight, lFrames, bStruck);
        else
            Run<false>(b, pLeft, pRight, lFrames, bStruck);
        if (bEnds)
            EndPiece(b);
    }
    // Moved on only after the loop, so that all banks work on the same frames and the same part of
    // the piece.
    m_lNow += lFrames;
    m_lPieceDone = bEnds ? 0 : m_lPieceDone + lFrames;
}
}

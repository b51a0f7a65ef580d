/*
 * Renders the organ's sound from keys, drawbars and parameters. Calls between blocks mostly change
 * state: SetKey moves contacts on the wheels, KeyPressed adds clicks and percussion, and new
 * tunings set m_bRetune for MoveMotor to act on. Process then runs the wheels into buses, adds
 * clicks, filters the buses, folds the lower manual and the percussion into the upper bus, and
 * passes that through the effects. Once no key or tail is left and the output has been silent for
 * two seconds, it rests, and the next key finds its levels in place without a glide.
 */
#include "instruments/organ/OrganBackplane.h"
#include "dsp/Units.h"
#include "framework/Smoothing.h"
#include "instruments/organ/Organ.h"
#include "instruments/organ/OrganParams.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

using namespace organ;

using W = CTonewheels;

static constexpr float kToneLevel = 0.2238f; // -13 dB, which the bass is lifted by

COrganBackplane::COrganBackplane(CProcData& procData, COrgan& organ, long lOutputs, bool bSimple)
    : CSynthBackplane(procData, lOutputs, 0), m_Effects(procData, lOutputs, bSimple), m_Organ(organ),
      m_bSimple(bSimple), m_fFs(procData.m_fFs), m_Wheels(m_fFs, bSimple),
      m_Leakage(m_fFs), m_aHighPass{ CStateVarFilter(procData), CStateVarFilter(procData), CStateVarFilter(procData),
                                     CStateVarFilter(procData) },
      m_ClickColour(procData), m_aClicks{ CManualClick(m_fFs), CManualClick(m_fFs), CManualClick(m_fFs),
                                          CManualClick(m_fFs) },
      m_Tone(3, 1, procData, true, true), m_PercussionTone(1, 4, procData, false, false), m_Vibrato(procData, !bSimple)
{
    m_b14BitControllers = false; // drawbars use all controllers
    const size_t uFrames = size_t(procData.m_lMaxFrames);
    for (size_t b = 0; b < W::kBuses; ++b) {
        m_aBuses[b].Allocate(uFrames);
        m_aHigh[b].Allocate(uFrames);
        m_aHighPass[b].SetParameter(250.0f, 1.0f, 0.71f, CStateVarFilter::kHighPass);
        // The filter works in place on the high part of its bus, which Process then adds to the
        // low part.
        m_aHighPass[b].SetInput(0, m_aHigh[b].data());
        m_aHighPass[b].SetOutput(0, m_aHigh[b].data());
    }
    m_aLeakageRows.Allocate(8 * uFrames);
    m_aNoise.Allocate(uFrames);
    m_ClickColour.SetInput(0, m_aNoise.data());
    m_ClickColour.SetOutput(0, m_aNoise.data());
    for (CGlide& volume : m_aVolumes) {
        volume.SetLength(CGlide::Frames(20.0f, m_fFs));
        volume.Set(1.0f);
    }

    for (int m = 0; m < int(kManuals); ++m) {
        // The manual is the index of both filter channel and bus, so the buses of the manuals must
        // follow the order of EManual.
        m_Tone.SetInput(m, m_aBuses[m].data());
        m_Tone.SetOutput(m, m_aBuses[m].data());
        m_Tone.SetGlideTime(m, 0, 20.0f);
        if (m == kPedal) {
            m_Tone.SetType(m, 0, eBQLowPass, false);
            m_Tone.SetFrequency(m, 0, 600.0f, true);
            continue;
        }
        m_Tone.SetType(m, 0, eBQPeak, false);
        m_Tone.SetFrequency(m, 0, 130.0f, false);
        m_Tone.SetQ(m, 0, 0.35f, -3.0f, false);
        // At 130 Hz the lift of 13 dB times kToneLevel is 4.467 * 0.2238, about 1: the bass keeps
        // its level, and the rest falls by up to 13 dB.
        m_Tone.SetGaindB(m, 0, 13.0f, false);
        m_Tone.SetGain(m, 0, kToneLevel, true);
    }
    float* const pPercussion = m_aBuses[W::kPercussionBus].data();
    m_PercussionTone.SetInput(0, pPercussion);
    m_PercussionTone.SetOutput(0, pPercussion);
    for (int i = 0; i < 3; ++i) {
        m_PercussionTone.SetType(0, i, eBQHighPass1, false);
        m_PercussionTone.SetFrequency(0, i, 100.0f, true);
    }
    m_PercussionTone.SetType(0, 3, eBQHighShelf1, false);
    m_PercussionTone.SetFrequency(0, 3, 5000.0f, false);
    m_PercussionTone.SetGaindB(0, 3, -7.5f, false);
    m_PercussionTone.SetGain(0, 3, 1.5f, true);

    m_Vibrato.SetInput(0, m_aBuses[W::kUpperBus].data());
    m_Vibrato.SetInput(1, m_aBuses[W::kLowerBus].data());
    // Two inputs share one output, so the lower manual ends up in the upper bus, and Process
    // doesn't add it there itself.
    m_Vibrato.SetOutput(0, m_aBuses[W::kUpperBus].data());
    m_PercussionShare.SetLength(CGlide::Frames(10.0f, m_fFs));
    std::fill_n(m_aTuning, kWheels, 1.0f);
    SetLevels();
}

void COrganBackplane::Reset()
{
    m_Wheels.Reset();
    m_Leakage.Reset();
    for (CStateVarFilter& filter : m_aHighPass)
        filter.Reset();
    m_ClickColour.Reset();
    for (CManualClick& click : m_aClicks)
        click.Reset();
    m_bRests = true; // the first key jumps to the levels that come with it
    m_Vibrato.Reset();
    m_Effects.Reset();
    m_fMotor = MotorTarget(); // the player still holds the bender
    m_bRetune = true;
    // Percussion without a decay needs no strike: its envelope stands at the level from the start.
    m_fPercEnvelope = m_fPercCeiling = m_fPercDecay == 0.0f ? m_fPercLevel : 0.0f;
    m_fPercGain = 0.0f;
    m_uNoise = 0;
    m_lHold = 0;
    m_lPressed = -1;
}

void COrganBackplane::TickleMemory()
{
    COrganLeakage::TickleMemory();
    m_Effects.TickleMemory();
}

// Keys

void COrganBackplane::SetKey(EManual eManual, int iKey, float fVelocity, bool bDown)
{
    // Pedal keys are row numbers already. On the manuals the offset leaves the lowest twelve rows
    // to the extended bass.
    const int iRow = eManual == kPedal ? iKey : iKey + m_iRowOffset;
    m_Wheels.SetKey(eManual, iRow, std::clamp(fVelocity, 0.0f, 1.0f), bDown);
    // In polyphonic mode a key strikes for itself, and KeyPressed leaves the percussion alone.
    // With m_fPercVelocity at 1, a velocity of 0.5 gives 0.125 of the level; at 0 the velocity
    // doesn't matter.
    if (bDown && eManual == kUpper && m_lPercussionMode == kPolyphonic && iRow < kRows)
        m_Wheels.TriggerPercussion(iRow, m_fPercLevel *
                                             (1.0f - m_fPercVelocity * (1.0f - fVelocity * fVelocity * fVelocity)));
    if (bDown && eManual == kUpper && m_lPercussionMode == kPolyphonic && m_bPercussion && m_bSimple)
        m_aClicks[kPercussionNoise].Press(fVelocity);
}

void COrganBackplane::KeyPressed(EManual eManual, float fVelocity, bool bFirst)
{
    if (bFirst)
        EndTails(eManual);
    // The two manuals of a full organ have clicks in their contacts instead, which the wheels
    // render.
    if (m_bSimple || eManual == kPedal)
        m_aClicks[eManual].Press(fVelocity);
    // First-key mode strikes only if no other key of the manual was down.
    if (eManual != kUpper || (m_lPercussionMode != kEveryKey && !(bFirst && m_lPercussionMode == kFirstKey)))
        return;
    // With the percussion off, the strike is only remembered; SetPercussion can make up for it
    // when it turns the percussion on.
    if (m_bPercussion)
        TriggerPercussion(fVelocity);
    else
        m_fMissedStrike = fVelocity;
}

void COrganBackplane::EndTails(EManual eManual)
{
    if (m_bSmartSustain)
        m_Wheels.CutTails(eManual);
}

void COrganBackplane::KeyReleased(EManual eManual, float fVelocity)
{
    if (m_bSimple || eManual == kPedal)
        m_aClicks[eManual].Release(fVelocity);
}

void COrganBackplane::TriggerPercussion(float fVelocity)
{
    if (m_bSimple)
        m_aClicks[kPercussionNoise].Press(fVelocity);
    if (m_fPercDecay == 0.0f)
        return; // the percussion never dies away
    m_fPercEnvelope = m_fPercLevel * (1.0f - m_fPercVelocity * (1.0f - fVelocity * fVelocity * fVelocity));
    // This is where the envelope will be after 20 ms, which is 960 frames at 48 kHz. RunPercussion
    // limits its target to it, so that stays flat until the envelope has fallen this far.
    m_fPercCeiling = m_fPercEnvelope * std::pow(1.0f - m_fPercDecay, 0.02f * m_fFs); // held for 20 ms
}

// Tuning

void COrganBackplane::SetPitchbend(float fSemitones)
{
    m_bRetune |= !m_bSimple && m_fBend != fSemitones;
    m_fBend = m_bSimple ? 0.0f : fSemitones;
}

void COrganBackplane::SetBendRange(float fUp, float fDown)
{
    // The raw bender runs from -8192 to 8191, so the two sides need their own divisors to reach
    // their full range: -4096 with 2 down gives -1 semitone. Starting from the raw value lets a
    // new range act on a bender that is held.
    const float fBend = float(m_alControllerRaw[kPitchBend]);
    SetPitchbend(fBend >= 0.0f ? fBend * fUp / 8191.0f : fBend * fDown / 8192.0f);
}

void COrganBackplane::SetKeyDetune(EManual eManual, int iKey, float fSemitones)
{
    const float fRatio = std::exp2(fSemitones / 12.0f);
    const int iWheel = iKey + (eManual == kPedal ? 12 : m_iRowOffset); // the wheel of the 8'
    if (iWheel < 0 || iWheel >= kWheels || std::abs(m_aTuning[iWheel] - fRatio) < 1e-6f)
        return; // tuned already by the host, which may stretch the octaves
    // The wheels of the same note in the other octaves take the ratio, too: wheel 29 also sets 5,
    // 17, 41 and so on.
    for (int i = iWheel % 12; i < kWheels; i += 12)
        m_aTuning[i] = fRatio;
    m_bRetune = true;
}

void COrganBackplane::SetWheelTuning(const float* pCents)
{
    // Wheel 0 is note 24, so pCents must reach 24 entries beyond the last wheel. 1200 cents double
    // the frequency.
    for (int i = 0; i < kWheels; ++i)
        m_aTuning[i] = std::exp2(pCents[i + 24] / 1200.0f);
    m_bRetune = true;
}

void COrganBackplane::Retune()
{
    m_bRetune = false;
    // The fixed seed gives a wheel the same deviation at each retuning. With a running one, the
    // wheels would jump about while the motor moves.
    uint32_t uRandom = 14;
    for (int i = 0; i < kWheels; ++i) {
        uRandom = 1013904223u + 1664525u * uRandom;
        const float fRandom = 0.001f * float(int32_t(uRandom) % 1000),
                    fStretch = i < 49 ? m_fLowerStretch : m_fUpperStretch;
        // A stretch setting of 0 leaves the wheel as it is, and 1 applies the whole of
        // WheelStretch. The random part only sharpens, by just under 1% at a warmth of 1.
        m_Wheels.SetHertz(i, m_fMotor * WheelHertz(i) * (1.0f + fStretch * (WheelStretch(i) - 1.0f)) *
                                 (1.0f + 0.01f * m_fWarmth * std::abs(fRandom)) * m_aTuning[i]);
    }
    m_Vibrato.SetRate(m_fMotor * m_fVibratoRate);
}

float COrganBackplane::MotorTarget() const
{
    const float fTune = m_fTune / 1200.0f;
    // With the brake, a bend of -0.5 leaves 0.75 of the speed, and -1 stops the motor. Otherwise
    // 12 semitones double the speed.
    return Brakes() ? (1.0f - m_fBend * m_fBend) * std::exp2(fTune) : std::exp2(m_fBend / 12.0f + fTune);
}

// The motor is heavy: it takes its time to follow the bender, and more to stop
void COrganBackplane::MoveMotor(long lFrames)
{
    const float fTarget = MotorTarget();
    if (m_fMotor != fTarget) {
        // The further the bender is down, the slower the motor follows: 20 ms near 0, 5010 ms at
        // -0.5 and 10 seconds at -1.
        const float fMs = Brakes() ? (m_fBend + 1.0f) * 20.0f - 10000.0f * m_fBend : 20.0f;
        // One step for a piece of lFrames, so the weight is for the rate of such pieces, and the
        // glide takes about the same time whatever their length.
        m_fMotor += SmoothingWeight(fMs, m_fFs / float(lFrames)) * (fTarget - m_fMotor);
        // The steps get ever smaller but would go on retuning the wheels, so close to the target
        // the motor jumps onto it.
        if (m_bSimple || std::abs(fTarget - m_fMotor) < 1e-4f * fTarget)
            m_fMotor = fTarget;
        m_bRetune = true;
    }
    if (m_bRetune)
        Retune();
}

// Levels

void COrganBackplane::SetLevels()
{
    for (int i = 0; i < kWheels; ++i) {
        // With ultra bass the lowest twelve wheels take the record of wheel 12 in place of their
        // own.
        const float fRecord = 0.1f * kWheelRecords[i < 12 && m_bUltraBass ? 12 : i].m_fLevel;
        // From wheel 12 up, a balance of 0 makes the levels 1, and a balance of 1 takes the
        // records: 0.6 becomes 0.8 at a balance of 0.5.
        m_Wheels.SetLevel(i, i < 12 ? fRecord : 1.0f - m_fTonalBalance * (1.0f - fRecord));
        static constexpr float kDeep[2][4] = { { -0.4f, -0.3f, -0.2f, -0.1f }, { 1.0f, 1.0f, 0.9f, 0.8f } };
        m_Wheels.SetShape(i, i < 8 ? (m_bUltraBass ? 1.0f : -0.5f) : i < 12 ? kDeep[m_bUltraBass][i - 8] : m_fShape);
    }
}

void COrganBackplane::SetDrawbars(EManual eManual, const float* pLevels)
{
    if (eManual == kPedal) {
        const float d16 = pLevels[0], d8 = pLevels[1];
        const float aLevels[] = { 0.5f * d16, 0.62f * d16 + 0.76f * d8, 0.03f * d16 + 0.76f * d8,
                                  0.03f * d16 + 0.44f * d8 };
        // Contacts share a level in pairs. With only the first drawbar out, the levels are 0.5,
        // 0.62, 0.03 and 0.03.
        for (int i = 0; i < kPedalContacts; ++i)
            m_Wheels.SetBusbar(kPedal, i, aLevels[i / 2]);
        m_aNorms[kPedal] = std::max(d16, d8);
    } else {
        float fSquares = 0.0f;
        for (int i = 0; i < kBusbars; ++i) {
            int d = 0;
            // Finds the last drawbar whose first busbar isn't beyond i. A drawbar may thus drive
            // several busbars, and counts in the sum once for each.
            while (d < kDrawbars - 1 && i >= kFirstBusbar[d + 1])
                ++d;
            m_Wheels.SetBusbar(eManual, i, pLevels[d]);
            fSquares += pLevels[d] * pLevels[d];
        }
        m_aNorms[eManual] = std::sqrt(fSquares);
    }
    // The clicks of the manuals scale with the norms that were just set.
    UpdateClicks();
}

void COrganBackplane::UpdateClicks()
{
    // In the order of m_aClicks: the manuals, then the percussion. With its drawbars all in, a
    // manual has a norm of 0, and its click is silent as well.
    const float aLevels[kClicks] = { m_aNorms[kUpper], m_aNorms[kLower], m_fPedalClick * m_aNorms[kPedal],
                                     0.25f * m_fPercLevel };
    for (int i = 0; i < kClicks; ++i) {
        m_aClicks[i].m_fOnLevel = 5.0f * m_fClickOn * aLevels[i];
        m_aClicks[i].m_fOffLevel = 10.0f * m_fClickOff * aLevels[i];
    }
    m_Wheels.m_Clicks.m_fClosing = m_fClickOn;
    m_Wheels.m_Clicks.m_fOpening = 10.0f * m_fClickOff;
}

void COrganBackplane::SetPercussion(bool bOn, EStrike eStrike)
{
    const bool bNew = bOn != m_bPercussion;
    if (bNew) {
        m_bPercussion = bOn;
        m_Tone.SetGain(kUpper, 0, kToneLevel * (bOn ? m_fUpperLevel : 1.0f), true);
    }
    if (bNew && bOn) {
        // Only after a complete fade-out: to reset filters that still sound would cut them off.
        if (m_PercussionShare.Value() == 0.0f) { // its filters stood still, and would ring on
            m_PercussionTone.Reset();
            m_aClicks[kPercussionNoise].Reset();
            m_fPercGain = 0.0f;
            // Polyphonic: held keys have decays of their own, which fade in
            m_PercussionShare.JumpTo(m_lPercussionMode != kPolyphonic || !m_Organ.IsPlaying(kUpper));
        }
        // Has to come before the strikes below, which it would wipe out.
        m_fPercEnvelope = m_fPercCeiling = m_fPercDecay == 0.0f ? m_fPercLevel : 0.0f;
    }
    // A strike that was missed goes first and has its own velocity. One that the caller asks for
    // uses 0.5, and needs first-key mode and a key held on the upper manual.
    if (bNew && bOn && m_fMissedStrike > 0.0f)
        TriggerPercussion(m_fMissedStrike);
    else if (bOn && (eStrike == kStrike || (eStrike == kIfNew && bNew)) && m_lPercussionMode == kFirstKey &&
             m_Organ.IsPlaying(kUpper))
        TriggerPercussion(0.5f);
}

void COrganBackplane::PresetChanged(EManual eManual, bool bSounds)
{
    // Held keys click as if their contacts had moved. Passing false for bFirst keeps the tails and
    // spares first-key percussion a new strike.
    if (m_Organ.IsPlaying(eManual))
        bSounds ? KeyPressed(eManual, 0.5f, false) : KeyReleased(eManual, 0.5f);
}

void COrganBackplane::Coefficients(long lParam, float f)
{
    const long l = long(f);
    // Only a real change asks for a retuning, and |= keeps an earlier request that still waits.
    const auto retune = [this](float& fSetting, float fNew) {
        m_bRetune |= fSetting != fNew;
        fSetting = fNew;
    };
    CLeslie& rotary = m_Effects.m_Rotary;
    switch (lParam) {
    // Generator
    case kBassFilter: m_Tone.SetFrequency(kPedal, 0, f, true); break;
    case kLeakage:
        m_fLeakageLevel = f;
        m_Wheels.SetLeakage(10.0f * f);
        break;
    case kCrosstalk: m_Wheels.SetCrosstalk(f); break;
    case kTonalBalance:
        m_fTonalBalance = f;
        SetLevels();
        break;
    case kShape:
        m_fShape = f;
        SetLevels();
        break;
    case kUltraBass:
        m_bUltraBass = f != 0.0f;
        m_Wheels.SetFirstWheelsDown(m_bUltraBass);
        SetLevels();
        break;
    case kFilterAge: m_Wheels.SetFilterDeviation(1.0f + 0.25f * f); break;
    case kUpperStretch: retune(m_fUpperStretch, f); break;
    case kLowerStretch: retune(m_fLowerStretch, f); break;
    case kWarmth: retune(m_fWarmth, f); break;
    case kTune: retune(m_fTune, f); break;
    case kRandomFM: m_Wheels.SetRandomFM(f); break;
    case kMaxWheels: m_Wheels.SetMostWheels(int(l)); break;
    case kUpperSustain:
    case kLowerSustain:
    case kPedalSustain: {
        const EManual eManual = EManual(lParam - kUpperSustain);
        m_Wheels.SetRelease(eManual, f);
        m_Wheels.SetReleaseClick(eManual, f == 5.0f);
        break;
    }
    case kSustainMode: m_bSmartSustain = f != 0.0f; break;
    // Clicks
    case kClickOn:
        m_fClickOn = f;
        UpdateClicks();
        break;
    case kClickOff:
        m_fClickOff = f;
        UpdateClicks();
        break;
    case kPedalClick:
        m_fPedalClick = f;
        UpdateClicks();
        break;
    case kClickMin:
    case kClickMax:
        // Milliseconds to frames: 5 ms at 48 kHz are 240.
        for (CManualClick& click : m_aClicks)
            (lParam == kClickMin ? click.m_fShortest : click.m_fLongest) = 0.001f * f * m_fFs;
        if (lParam == kClickMax)
            m_Wheels.m_Clicks.m_iLength = std::max(int32_t(0.001f * f * m_fFs), 1);
        break;
    case kClickColor: m_ClickColour.SetParameter(f, 1.0f, 0.7f, CStateVarFilter::kLowPass); break;
    case kVeloToClick:
        for (CManualClick& click : m_aClicks)
            click.m_fVelocityAmount = f;
        m_Wheels.m_Clicks.m_fSensitivity = f;
        break;
    // Vibrato
    case kVibratoUpper: m_Vibrato.SetBypass(0, f == 0.0f); break;
    case kVibratoLower: m_Vibrato.SetBypass(1, f == 0.0f); break;
    case kVibratoMode: m_Vibrato.SetMode(eVibratoMode(l)); break;
    case kChorusInt: m_Vibrato.SetChorusInt(f); break;
    case kVibratoRate: retune(m_fVibratoRate, f); break;
    case kScannerMode: m_Vibrato.SetScannerMode(f); break;
    // Percussion
    case kUpperLevel:
        m_fUpperLevel = GainFromDb(f);
        if (m_bPercussion)
            m_Tone.SetGain(kUpper, 0, kToneLevel * m_fUpperLevel, true);
        break;
    case kPercHarmonic: m_Wheels.SetPercussionBusbar(f == 0.0f ? 5 : 6); break;
    case kPercTime:
    case kPercussionPolyphonic:
        // From 1000 ms on, the decay is 0 and the percussion stays. The other branch compares
        // polyphonic before and after, so a change between first-key and every-key mode leaves the
        // strikes alone.
        if (lParam == kPercTime)
            m_fPercDecay = f < 1000.0f ? SmoothingWeight(f, m_fFs) : 0.0f;
        else if ((std::exchange(m_lPercussionMode, l) == kPolyphonic) != (l == kPolyphonic)) {
            m_fPercEnvelope = m_fPercCeiling = m_fPercGain = 0.0f; // strikes of the other kind would stand still
            m_Wheels.EndPercussion();
        }
        m_Wheels.SetPolyphonicPercussion(m_lPercussionMode == kPolyphonic, m_fPercDecay);
        if (m_fPercDecay == 0.0f)
            m_fPercEnvelope = m_fPercCeiling = m_fPercLevel;
        break;
    case kPercLevel:
        m_fPercLevel = f;
        // Without a decay no strike will bring in the new level, so the envelope takes it here.
        if (m_fPercDecay == 0.0f)
            m_fPercEnvelope = m_fPercCeiling = f;
        UpdateClicks();
        break;
    case kPercVelocity: m_fPercVelocity = f; break;
    // Effects
    case kWahRange: m_Effects.m_Wah.SetRangeScale(f); break;
    case kBite: m_Effects.m_Wah.SetQScale(std::exp2(2.0f * f)); break;
    case kWahPedalAngle: m_Effects.m_Wah.SetPedalPosition(f); break;
    case kDistType: m_Effects.SetDistortionType(l); break;
    case kDistTone: m_Effects.SetTone(f); break;
    case kFXChain: m_Effects.SetChain(l); break;
    case kEffectBypass: m_bPedalRoundEffects = l == 1; break;
    case kReverbPosition: m_Effects.SetReverbBehind(f != 0.0f); break;
    case kExpression: m_Effects.m_Expression.SetPedal(f); break;
    case kVolume:
    case kLowerVolume:
    // kVolume lands in the slot of the upper manual, which Process applies to the outputs as a
    // whole. At -100 dB and below the gain is exactly 0.
    case kPedalVolume: m_aVolumes[lParam - kVolume].Set(f > -100.0f ? GainFromDb(f) : 0.0f); break;
    // Rotary speaker
    case kCabinet: m_Effects.SetCabinet(l); break;
    case kRotorSpeed:
        m_lSpeed = l;
        SendSpeed(l);
        break;
    case kRotorFastRate:
        // The two rotors get rates that differ a little: a setting of 6 gives 6.12 above and 5.88
        // below.
        rotary.SetUpperFastRate(1.02f * f);
        rotary.SetLowerFastRate(0.98f * f);
        break;
    case kAccDecScale: rotary.SetAccDecScale(f); break;
    case kHornDeflector: rotary.SetHornType(l); break;
    case kMicDistance: rotary.SetMicDistance(f); break;
    case kMicAngle: rotary.SetMicAngle(f); break;
    case kMotorControl: rotary.SetRotorMode(l); break;
    case kRotorOn: rotary.SetLeslieOnOff(f != 0.0f); break;
    case kDryLevel: rotary.SetDryGain(0.63f * GainFromDb(f)); break;
    case kBrake: rotary.SetBrakeIsDry(f != 0.0f); break;
    case kHornBrakePos: rotary.SetUpperStopPosition(f); break;
    case kDrumBrakePos: rotary.SetLowerStopPosition(f); break;
    case kHornMic: rotary.SetDynIRHornMicType(int(l)); break;
    case kHornWidth: rotary.SetDynIRHornStereoWidth(f); break;
    case kDrumMic: rotary.SetDynIRDrumMicType(int(l)); break;
    case kDrumWidth: rotary.SetDynIRDrumStereoWidth(f); break;
    case kBalance: rotary.SetDynIRBalance(f); break;
    // MIDI
    case kPitchbendDown: m_bBrake = l == 13; break;
    case kMIDIMode: m_lMidiMode = l == 5 ? 0 : l; break;
    case kWahController:
        m_lWahController = l;
        CheckControllers();
        break;
    case kMorphController:
        m_lMorphController = l;
        CheckControllers();
        break;
    case kSpeedControl: SetSpeedControl(l); break;
    default: break;
    }
}

// Sound

void COrganBackplane::RenderWheels(long lFrames)
{
    for (long lDone = 0; lDone < lFrames;) {
        // The loop counts on n being at least 1 and no more than what is left.
        const long n = m_Wheels.NextPiece(lFrames - lDone);
        // Before the wheels are processed, so that the pitch moves from piece to piece and not in
        // steps of a whole block.
        MoveMotor(n);
        if (m_fLeakageLevel > 0.0f && !m_bSimple)
            m_Leakage.Process(m_aLeakageRows.data(), n, m_fMotor);
        m_Wheels.Process(m_Piece, m_aLeakageRows.data(), n);
        for (size_t b = 0; b < W::kBuses; ++b) {
            std::copy_n(m_Piece[b][W::kLow], n, m_aBuses[b].data() + lDone);
            std::copy_n(m_Piece[b][W::kHigh], n, m_aHigh[b].data() + lDone);
        }
        lDone += n;
    }
}

void COrganBackplane::RunPercussion(float* pSound, long lFrames)
{
    // The gain follows the lower of envelope and ceiling with a smoothing of 5 ms, so that a
    // strike doesn't begin with a step.
    const float fWeight = SmoothingWeight(5.0f, m_fFs), fKeep = 1.0f - m_fPercDecay, fCeiling = m_fPercCeiling;
    float a = m_fPercEnvelope, b = m_fPercGain;
    for (long i = 0; i < lFrames; ++i) {
        a *= fKeep;
        b += fWeight * (std::min(a, fCeiling) - b);
        pSound[i] *= b;
    }
    m_fPercEnvelope = a;
    m_fPercGain = b;
}

// Levels that were set in silence have nothing to glide from
void COrganBackplane::JumpToLevels()
{
    m_Tone.Reset();
    m_PercussionTone.Reset();
    for (CGlide& volume : m_aVolumes)
        volume.Jump();
    m_PercussionShare.JumpTo(m_bPercussion);
    m_Effects.JumpToLevels();
}

void COrganBackplane::Process(float**, float** ppOut)
{
    const long lFrames = m_pProcData.m_lFrames;
    if (lFrames < 1)
        return;
    const auto uFrames = Vec::TLen(lFrames);
    m_lPressed += m_lPressed >= 0 ? lFrames : 0;
    m_Wheels.ApplyBusbars();
    const bool bPlays = m_Organ.GetNumActiveVoices() > 0 || !m_Wheels.IsSilent();
    // The motor is moved at rest, too, so that a bend or a new tuning isn't left for the next key
    // to catch up with.
    if (!bPlays && m_lHold <= 0) {
        m_bRests = true;
        MoveMotor(lFrames);
        m_Effects.Rest();
        return; // the outputs are silent already
    }
    // Only on the way out of a rest: in sound that goes on, a jump in level would be heard.
    if (bPlays && std::exchange(m_bRests, false))
        JumpToLevels();
    RenderWheels(lFrames);

    if (std::any_of(m_aClicks, m_aClicks + kClicks, [](const CManualClick& c) { return c.IsHeard(); })) {
        uint32_t u = m_uNoise;
        // 2^-31 brings a 32-bit integer to the range -1 to 1. A motor that brakes takes the noise
        // down with it, while one above normal speed makes it no louder.
        const float fScale = std::min(m_fMotor, 1.0f) * 0x1p-31f; // the noise comes from the wheels, too
        for (long i = 0; i < lFrames; ++i) {
            u = u * 1664525u + 32767u;
            m_aNoise[i] = fScale * float(int32_t(u));
        }
        m_uNoise = u;
        m_ClickColour.Process();
    }
    for (size_t b = 0; b < W::kBuses; ++b) {
        m_aHighPass[b].Process();
        Vec::Add(m_aBuses[b].data(), m_aHigh[b].data(), m_aBuses[b].data(), uFrames);
        if (b != W::kPedalBus && b != W::kPercussionBus && m_aClicks[b].IsHeard())
            m_aClicks[b].Process(m_aNoise.data(), m_aBuses[b].data(), lFrames);
    }
    m_Tone.Process();
    // After m_Tone, unlike the clicks of the manuals: the low-pass of the pedal would take much of
    // this one away.
    if (m_aClicks[kPedalNoise].IsHeard())
        m_aClicks[kPedalNoise].Process(m_aNoise.data(), m_aBuses[W::kPedalBus].data(), lFrames);
    // The slot of the upper manual is missing here because it serves as the overall volume at the
    // end.
    for (const EManual m : { kLower, kPedal })
        m_aVolumes[m].Next(lFrames).Scale(m_aBuses[m].data(), m_aBuses[m].data(), lFrames);

    float* const pPercussion = m_aBuses[W::kPercussionBus].data();
    // Fades the percussion in and out over 10 ms. Once it stays at 0, the work below is skipped.
    const TRamp share = m_PercussionShare.To(m_bPercussion, lFrames);
    if (!share.Is(0.0f)) {
        // Polyphonic strikes have their decays in the wheels.
        if (m_lPercussionMode != kPolyphonic)
            RunPercussion(pPercussion, lFrames);
        if (m_aClicks[kPercussionNoise].IsHeard())
            m_aClicks[kPercussionNoise].Process(m_aNoise.data(), pPercussion, lFrames);
        m_PercussionTone.Process();
        share.Scale(pPercussion, pPercussion, lFrames);
    }
    m_Vibrato.Process();

    float *const pMix = m_aBuses[W::kUpperBus].data(), *const pPedal = m_aBuses[W::kPedalBus].data();
    // After m_Vibrato, so the percussion stays free of vibrato.
    if (!share.Is(0.0f))
        Vec::Add(pMix, pPercussion, pMix, uFrames);
    if (!m_bPedalRoundEffects)
        Vec::Add(pMix, pPedal, pMix, uFrames);
    // If the pedal goes into the mix, it is there by now and is scaled with it. Its own scaling
    // below matters when it goes round the effects.
    Vec::Scale(pMix, 0.1f, pMix, uFrames);
    Vec::Scale(pPedal, 0.1f, pPedal, uFrames);
    m_Effects.Process(pMix, m_bPedalRoundEffects ? pPedal : nullptr, ppOut);

    const TRamp volume = m_aVolumes[kUpper].Next(lFrames);
    float fPeak = 0.0f;
    for (long c = 0; c < m_lNumOutputs; ++c) {
        // Measured before the volume, or a volume of 0 would let the organ rest while its effects
        // still ring.
        fPeak = std::max(fPeak, Vec::MaxMagnitude(ppOut[c], uFrames));
        volume.Scale(ppOut[c], ppOut[c], lFrames);
    }
    // Below this peak a new key may jump to its levels although the effects still run. The hold is
    // set to two seconds, 96000 frames at 48 kHz, as long as there is sound, and counts down after
    // that.
    m_bRests = !bPlays && fPeak < 3e-4f;
    // Reverbs and rotors may be silent for a while before they speak
    m_lHold = bPlays || fPeak > 1e-6f ? long(2.0f * m_fFs) : m_lHold - lFrames;
}
}

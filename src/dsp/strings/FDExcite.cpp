/*
 * Acts on a string that is computed element by element: it strikes, bows, plucks, blows, damps or
 * confines it. SetStart and Start arm a note, ProcessBlockStart launches it and prepares the
 * block's signal, ProcessOneCRStep turns settings and modulation into coefficients, and Act
 * applies them to the string's next positions once a sample. Contacts that depend on how the
 * string gives way record what they gave, so that Touch can take it back and solve them again. A
 * window of weights spreads the effect over elements, and the difference between two successive
 * positions serves as speed.
 */
#include "dsp/strings/FDExcite.h"
#include "dsp/strings/FDPickup.h"
#include "framework/ControlSteps.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

static constexpr float kSide = -1.0f, kDistance = 2.0f; // bodies come from below, from this far away
static constexpr float kGone = 2.0f * kDistance;
// Stands for "no position yet" until the first sample puts the body on the string. Tests compare
// with a tenth of it, not for equality.
static constexpr float kNotPlaced = -1e11f;
// The most by which a ball or overlapping obstacles move the string in a sample: it would otherwise grow without end
static constexpr float kMostPush = 0.1f;
static constexpr float kEndDrive = 0.0015f; // a stronger drive of the left end would only sound overtones
static float Cube(float f) { return f * f * f; }

// Speeds per sample are tuned for 44100 Hz. m_fRate adapts them to the host's rate and its square
// adapts accelerations: at 88200 Hz they are 0.5 and 0.25. If the caller brings a signal buffer,
// the own one stays empty.
CFDExcite::CFDExcite(CProcData& procData, float* pSignal)
    : CGen(procData), m_fOwnRate(44100.0f * procData.m_fInvFs), m_fRate(m_fOwnRate), m_fForceScale(m_fRate * m_fRate),
      m_OwnSignal(pSignal ? 0 : size_t(procData.m_lMaxFrames)), m_vCutoffMod(size_t(procData.m_lNumControlBlocks)),
      m_pSignal(pSignal ? pSignal : m_OwnSignal.data()), m_Noise(procData), m_Filter(procData, 1),
      m_fGlide(WeightOfTime(procData, CFDPickup::kGlideMs))
{
    std::fill(std::begin(m_apMod), std::end(m_apMod), m_pNullBuf);
    // Noise and filter share one buffer: the filter reads the noise there and overwrites it in
    // place.
    m_Noise.SetOutput(0, m_pSignal);
    m_Filter.SetOutput(0, m_pSignal);
    m_Filter.SetMode(CStateVarTV::kLowPass);
    m_Filter.SetQMode(3);
}

void CFDExcite::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pExternal = In(pBuffer);
}

void CFDExcite::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < long(std::size(m_apMod)))
        m_apMod[lIndex] = In(pBuffer);
}

void CFDExcite::SetType(long lType)
{
    if (lType < kNone || lType >= kNumTypes)
        return;
    // The body and coefficients of the old type mean nothing to the new one, so it has to wait for
    // the next trigger.
    m_bActive = false;
    m_lType = lType;
}

// ---- Notes

void CFDExcite::Reset()
{
    m_fBody = m_fBodyBefore = 1.0f;
    m_Noise.Reset();
    m_Filter.Reset();
}

void CFDExcite::SetStart(float fVelocity, float fKey, long lElements)
{
    m_lElements = std::max(lElements, 1L);
    m_fFewer = 1.0f;
    // Without sensitivity each note counts as 0.75, with full sensitivity as its own velocity.
    // Half of it turns a velocity of 1 into 0.875.
    m_fVelocity = (1.0f - m_fVeloSens) * 0.75f + m_fVeloSens * fVelocity;
    m_fKey = fKey;
    // Key 60 is neutral. The factor doubles over 60 keys: 1 at key 60, 2 at key 120, 0.5 at key 0.
    m_fKeyOffset = (fKey - 60.0f) / 60.0f;
    m_fKeyFactor = std::exp2(m_fKeyOffset);
    float fWidth = 1.0f;
    switch (m_lType) {
    case kNoise: m_Noise.Start(); break;
    case kPick:
    case kBouncing: m_fBody = kNotPlaced; break;
    case kBlowEnd:
    case kBlow:
        m_Noise.Start();
        m_Filter.Reset();
        break;
    case kDisturb: fWidth = m_aSet[kVariationValue]; break;
    case kDamp: fWidth = 2.0f * (m_aSet[kVariationValue] + 1.0f); break;
    }
    CalcWidth(fWidth);
}

void CFDExcite::Start()
{
    m_bTrigger = m_bActive = m_lUsed && m_lGateMode != kKeyOff; // switched on later, it waits for the next note
    m_fGate = m_bActive ? 1.0f : 0.0f;
    m_bShapeWindow = true;
    // A new note begins right at its place; gliding there is for changes while it sounds.
    m_fPosition = m_fPositionTarget;
}

void CFDExcite::Stop()
{
    if (!m_lUsed) {
        m_bActive = false;
        return;
    }
    // In the mode kKeyOn the release closes the gate, which takes the force away but leaves the
    // exciter active. In the others the gate stays or becomes open, and kKeyOff has its trigger
    // only now.
    m_fGate = m_lGateMode == kKeyOn ? 0.0f : 1.0f;
    if (m_lGateMode == kKeyOff)
        m_bTrigger = m_bActive = true;
}

void CFDExcite::SetStop(float fVelocity)
{
    // The release brings its own velocity, while key and length stay those of the note.
    if (m_lGateMode == kKeyOff)
        SetStart(fVelocity, m_fKey, m_lElements);
}

// ---- Where it touches the string

void CFDExcite::CalcWidth(float fFactor)
{
    // A setting below 1 is a share of the string, from 1 on it counts elements. 0.1 of 100
    // elements is 9.95, which needs a window of 10. Zero or negative factors end at the width 1.
    float fWidth = m_fWidthSetting * fFactor;
    if (m_fWidthSetting < 1.0f)
        fWidth *= float(m_lElements) - 0.5f;
    fWidth = std::clamp(fWidth, 1.0f, float(kMaxWidth));
    if (fWidth == m_fWidth)
        return;
    m_fWidth = fWidth;
    m_lWindow = long(std::ceil(fWidth));
    m_bShapeWindow = true;
}

void CFDExcite::KeepPlace(long lElements)
{
    // For a string whose number of elements changes while it sounds. The middle of the window
    // keeps its relative place: from 101 to 51 elements, 50 becomes 25. m_fFewer collects the
    // ratio of the lengths since the note's start and scales the forces of impulse, hammer and
    // pick.
    const float fHalf = HalfWidth();
    m_fElement = (m_fElement + fHalf) * float(lElements - 1) / float(std::max(m_lElements - 1, 1L)) - fHalf;
    m_fFewer *= float(lElements + 1) / float(m_lElements + 1);
    m_lElements = lElements;
    m_bShapeWindow = true;
}

float CFDExcite::PositionAt(long lStep) const
{
    // Answers the left edge of the window, not its middle, so it can be negative near the left
    // end.
    return float(m_lElements - 1) * std::clamp(m_fPosition + m_apMod[0][lStep], 0.0f, 1.0f) - HalfWidth();
}

// Weights the elements that the width covers by a bell curve
void CFDExcite::PlaceWindow()
{
    m_bShapeWindow = false;
    // A wide window begins with the first element at or right of its edge: 9.3 gives 10, and 10.0
    // stays 10. A single element is the one that the edge lies in.
    m_lFirst = long(std::floor(m_lWindow > 1 ? m_fElement + 0.9999f : m_fElement));
    if (m_lWindow == 1) {
        m_aWeights[0] = 1.0f;
        return;
    }
    float fSum = 0.0f;
    for (long k = 0; k < m_lWindow; ++k) {
        // x runs from 0 to 2 across the width. The cubic below rises smoothly from 0 to 2 in the
        // middle and falls back to 0.
        const float x = std::clamp(2.0f * (float(m_lFirst + k) - m_fElement) / m_fWidth, 0.0f, 2.0f);
        const float z = x > 1.0f ? x - 1.5f : 0.5f - x;
        fSum += m_aWeights[k] = 1.0f - z * (3.0f - 4.0f * z * z);
    }
    // The weights add up to 1, so that a wider window spreads the same force instead of adding to
    // it. The lower limit covers a window whose elements all lie on its edges.
    for (long k = 0; k < m_lWindow; ++k)
        m_aWeights[k] /= std::max(fSum, 1e-6f);
}

// ---- Once a block and a control block

void CFDExcite::ReadValues(long lStep)
{
    // Modulation 0 belongs to the position, so the values start at 1, and the pitch follows after
    // the last of them.
    const auto value = [=, this](EValue e) { return m_aSet[e] + m_apMod[1 + e][lStep]; };
    m_fStrength = std::clamp(value(kStrengthValue), 0.0f, 1.0f);
    m_fTimbre = std::clamp(value(kTimbreValue), -1.0f, 1.0f);
    m_fVariation = std::clamp(value(kVariationValue), -1.0f, 1.0f);
    m_fTweak = std::clamp(value(kTweakValue), -1.0f, 1.0f);
    KeepPace(m_apMod[1 + kNumValues][lStep]);
}

// A note that glides up to its pitch begins on a slower string. A strike as strong as for the note itself would make it
// swing much too far, so hammers and picks are slowed down like the string.
void CFDExcite::KeepPace(float fSemitones)
{
    const bool bStrikes = m_lType == kImpulse || m_lType == kStrike || m_lType == kGravStrike || m_lType == kPick;
    // Twelve semitones below the note halve the speed per sample and quarter the force scale.
    const float fRate = bStrikes && fSemitones != 0.0f ? m_fOwnRate * std::exp2(fSemitones / 12.0f) : m_fOwnRate;
    if (fRate == m_fRate)
        return;
    // The speed is only stored as the distance between two positions, so the earlier one has to
    // move when the rate changes under a flying body.
    m_fBodyBefore = m_fBody + (m_fBodyBefore - m_fBody) * fRate / m_fRate;
    m_fRate = fRate;
    m_fForceScale = fRate * fRate;
}

void CFDExcite::Throw(float fInvMass)
{
    const float fForce = m_fGate * m_fKeyFactor * m_fStrength;
    // A slow body starts nearer to the string
    m_fBody = kSide * kDistance * std::clamp(m_fRate / m_fOwnRate, 0.25f, 1.0f);
    // The earlier position lies farther below, which makes the body fly upwards. Its speed grows
    // with the root of the inverse mass, so a light and a heavy body carry the same energy.
    m_fBodyBefore = m_fBody + kSide * m_fKeyFactor * std::sqrt(fInvMass * float(m_lElements)) * 0.05f * m_fRate *
                                  m_fVelocity * fForce * fForce;
}

// Whether the body touches the string or can still reach it
bool CFDExcite::IsNear() const
{
    // A pick that isn't placed yet counts as near, or it would be switched off before its first
    // sample.
    if (m_lType == kPick)
        return m_fBody <= 0.1f * kNotPlaced || std::abs(m_fBody) < kGone;
    if (m_lType == kGravStrike && m_fGravity < 0.0f)
        return true; // it falls back
    // A fast body can be beyond the limit and still matter: when it passed the rest position
    // within the last sample, or while it is still coming closer.
    return (m_lType != kStrike && m_lType != kGravStrike) || std::abs(m_fBody) < kGone ||
           m_fBody * m_fBodyBefore < 0.0f || std::abs(m_fBody) < std::abs(m_fBodyBefore);
}

void CFDExcite::PlaySignal(float* pInput, float fCutoff, EValue eCutoffMod, bool bResonant, long lSteps)
{
    Vec::Scale(m_apMod[1 + eCutoffMod], 0.4375f, m_vCutoffMod.data(), Vec::TLen(lSteps));
    m_Filter.SetInput(0, pInput);
    m_Filter.SetCutoff(fCutoff);
    m_Filter.SetModulation(0, m_vCutoffMod.data());
    m_Filter.SetQ(bResonant ? m_aSet[kVariationValue] : 0.0f);
    m_Filter.SetModulation(1, bResonant ? m_apMod[1 + kVariationValue] : nullptr);
    m_Filter.Process();
    // Act takes one value per call from here on, so a block must not have more calls than the
    // signal has frames.
    m_pNextSample = m_pSignal;
}

void CFDExcite::ProcessBlockStart(long lSteps, long lElements)
{
    if (!m_lUsed || !m_bActive)
        return;
    m_lStep = 0;
    m_lElements = std::max(lElements, 1L);
    // The launch below needs strength, timbre and rate already, before the first control step
    // reads them.
    if (m_bTrigger)
        ReadValues(0);

    const float fLoudness = 0.5f * m_fVelocity + 0.5f;
    switch (m_lType) {
    case kImpulse:
        if (m_bTrigger) {
            const float fForce = m_fGate * m_fKeyFactor * m_fStrength;
            m_fForce = std::sqrt(float(m_lElements)) * m_fRate * 0.05f * m_fVelocity * fForce * fForce;
            // Harder hits are narrower. With a variation of 0 the factor is 1 at half velocity,
            // and at full velocity it is 0, which ends at one element. A variation of -1 makes the
            // width independent of velocity.
            CalcWidth((1.0f - m_fTimbre) * (1.0f - (1.0f + m_fVariation) * (2.0f * m_fVelocity - 1.0f)));
        }
        break;
    case kStrike:
    case kGravStrike:
        // The same inverse mass as in ProcessOneCRStep, but without the force scale, because the
        // speed takes the rate into account itself.
        if (m_bTrigger)
            Throw(m_lType == kStrike ? 1.0f / (0.45f * Cube(1.0f - m_fTimbre) + 0.05f) : 2.0f);
        break;
    case kNoise:
    case kExternal: {
        const float fCutoff = 0.33f * m_fKeyOffset + fLoudness * (0.5f * m_aSet[kTimbreValue] + 0.5f);
        if (m_lType == kNoise) {
            m_Noise.Process();
            PlaySignal(m_pSignal, fCutoff, kTimbreValue, true, lSteps);
        } else if (m_pExternal != m_pNullBuf) {
            PlaySignal(m_pExternal, fCutoff, kTimbreValue, false, lSteps);
        } else {
            m_pNextSample = m_pNullBuf;
        }
        break;
    }
    case kBlowEnd:
    case kBlow:
        m_Noise.Process();
        PlaySignal(m_pSignal, fLoudness * (0.5f * m_aSet[kVariationValue] + 0.5f), kVariationValue, false, lSteps);
        break;
    }

    // Comes after the switch, because the left edge depends on the width that an impulse has just
    // set.
    if (std::exchange(m_bTrigger, false)) {
        m_fElement = PositionAt(0);
        m_fElementStep = 0.0f;
        PlaceWindow();
    }
}

void CFDExcite::ProcessOneCRStep(long lFrames)
{
    m_bActive = m_bActive && IsNear();
    if (!m_lUsed || !m_bActive)
        return;
    // The weight is adapted to the share of a control period that these frames make up, so short
    // steps glide at the same pace.
    m_fPosition +=
        WeightOfShare(m_fGlide, float(lFrames) * m_pProcData.m_fInvControlRate) * (m_fPositionTarget - m_fPosition);
    const float fWay = PositionAt(m_lStep) - m_fElement;
    // Moving means shaping the window again in each sample, so distances up to a hundredth of an
    // element wait. They aren't lost: the way is measured anew from the actual place each time.
    m_bMoving = std::abs(fWay) > 0.01f;
    m_fElementStep = m_bMoving ? fWay / float(lFrames) : 0.0f;
    ReadValues(m_lStep++);

    const float fElements = float(m_lElements), fForce = m_fStrength * m_fGate;
    const float fBreath = 0.9f * m_fVelocity + 0.1f; // for all that blow
    const float fOpen = 1.0f + m_fTimbre;
    switch (m_lType) {
    case kStrike:
        m_fGravity = m_fTweak * m_fGate * 0.001f * m_fForceScale;
        m_fHardness = 0.495f * (m_fVariation + 1.0f) + 0.01f;
        // The timbre sets the mass, from 3.65 at -1 down to 0.05 at 1.
        m_fInvMass = m_fForceScale / (0.45f * Cube(1.0f - m_fTimbre) + 0.05f);
        break;
    case kGravStrike:
        // Never positive. As MoveBody subtracts it, it pulls the body up towards the string, and a
        // body that flew off comes back.
        m_fGravity = (-1.0f - m_fVariation) * m_fStrength * m_fStrength * m_fGate * 0.002f * m_fForceScale;
        m_fHardness = 0.495f * fOpen + 0.01f;
        m_fInvMass = 2.0f * m_fForceScale;
        break;
    case kBow:
    case kBowWide:
        m_fStickRange = 0.00625f * Cube(m_fTweak + 1.0f);
        // The friction left when the bow slides: 0.25 for a variation of 0, none at 1, and 0.99 at
        // most.
        m_fFriction = std::min(0.25f * (1.0f - m_fVariation) * (1.0f - m_fVariation), 0.99f);
        m_fForce = 0.25f * fOpen * fOpen * m_fGate * 0.005f / m_fKeyFactor;
        m_fSpeed = (0.8f * m_fVelocity + 0.2f) * m_fStrength * m_fKeyFactor * 0.005f;
        break;
    case kExternal: CalcWidth(2.0f * (m_fVariation + 1.0f)); [[fallthrough]];
    case kNoise:
        m_fForce = m_fStrength * fForce * m_fKeyFactor * m_fKeyFactor * 0.0002f * fElements * m_fForceScale *
                   std::sqrt(m_fWidth);
        break;
    case kPick:
        // For the pick this is the force at which it slips off, not one that it exerts.
        m_fForce = m_fVelocity * m_fKeyFactor * fForce * 0.033f;
        m_fSpeed = (0.9f * Cube(fOpen) + 0.1f) * m_fVelocity * m_fKeyFactor * fForce * 0.01f * m_fRate;
        // A positive variation makes the pick a linear spring, a negative one a cubic spring, and
        // around 0 damping dominates.
        m_fStiffness = std::max(0.5f * m_fVariation, 0.0f);
        m_fCubic = std::max(-0.5f * m_fVariation, 0.0f);
        m_fDamping = 1.0f - std::abs(m_fVariation);
        break;
    case kDisturb: CalcWidth(m_fVariation); [[fallthrough]];
    case kDisturbBoth:
    case kDisturbBelow:
        m_fHeight = 0.1f * m_fTimbre;
        m_fStiffness = m_fStrength * fForce;
        break;
    case kBouncing:
        m_fGravity = -fForce * 0.001f * m_fForceScale;
        // Divided by the force scale, which Bounce multiplies in again: the spring moves the
        // string by at most 0.9 of the overlap in a sample, at any rate.
        m_fStiffness = (0.4995f * fOpen + 0.001f) * 0.9f / m_fForceScale;
        m_fInvMass = m_fForceScale / (0.45f * Cube(m_fTweak + 1.0f) + 0.05f);
        m_fDamping = m_fVariation > 0.0f ? 2.0f * m_fVariation * m_fVariation / m_fForceScale : 0.0f;
        m_fAirDamping = (m_fDamping + 0.01f) * 0.01f;
        break;
    case kMass: m_fMass = 10.0f * Cube(fForce); break;
    case kBlowEnd:
        m_fEnd = fBreath * (0.5f * fOpen * fOpen + 0.1f) * m_fGate * kEndDrive * fElements;
        m_fEndLimit = m_fStrength * 0.01f * fBreath / m_fKeyFactor;
        break;
    case kBlow: {
        const float fOpening = (0.5f * (1.0f - 0.7f * m_fTimbre) + 0.02f) * (0.5f * m_fVelocity + 0.5f);
        // Kept below 1, because the slope divides by what is missing to 1.
        const float fKnee = std::min(m_fVariation, 0.99f);
        m_fJet = m_fRate * (m_fStrength * m_fStrength + m_fStrength) * 0.25f * m_fGate * fBreath / fOpening * 0.01f *
                 fElements;
        m_fHigh = fOpening * 0.025f / m_fKeyFactor;
        m_fLow = std::max(fKnee, 0.0f) * m_fHigh;
        m_fSlope = 1.0f / ((1.0f - fKnee) * m_fHigh);
        m_fEnd = fBreath * (0.5f * fOpen * fOpen + 0.1f) * m_fGate * kEndDrive * fElements;
        m_fEndLimit = m_fStrength * 0.01f * fBreath / m_fKeyFactor;
        break;
    }
    case kBound: {
        const float fFree = (1.0f - fForce) * (1.0f - fForce);
        // Positive values throw the string back by up to a quarter of the excess. Negative ones
        // let it keep a part of the excess, as a soft barrier would.
        m_fRestitution = m_fVariation > 0.0f ? 0.25f * m_fVariation : 0.999f * m_fVariation;
        // The timbre tilts the barrier around the middle: with a timbre of 0.5 it stands at half
        // of fFree on the left and rises towards 1.5 times fFree on the right.
        m_fHeight = fFree * (1.0f - m_fTimbre);
        m_fSlope = 2.0f * fFree * m_fTimbre / fElements;
        break;
    }
    case kDamp: {
        CalcWidth(2.0f * (m_fVariation + 1.0f));
        const float f = 0.5f * Cube(fForce) * m_fOwnRate; // the same per second at every sample rate
        m_fNeighbours = (1.0f - m_fTimbre) * f;
        m_fDamping = fOpen * f;
        break;
    }
    case kValve:
        m_fHeight = m_fStrength * fForce * fBreath / m_fRate;
        m_fForce = 0.5f * fOpen;
        // Act divides by this, so it must not reach 0.
        m_fStickRange = std::max(5.0f * (m_fVariation + 1.0f), 1e-3f);
        break;
    }
}

// ---- Every sample

// How far a springy contact closes in two samples. It was closed by fBefore (below 0: open) and would close by fFree
// more without the spring. fHalf: half the way by which the spring, closed by 1, pushes the string back. The spring
// gives back exactly what it took, however hard it is.
static float WayInto(float fBefore, float fFree, float fHalf)
{
    if (fBefore <= 0.0f) {
        const float d = -fBefore, b = fFree - 2.0f * d;
        if (fFree <= d)
            return fFree; // doesn't touch
        // The spring's mean force is its gain in energy divided by the way, which leads to a
        // quadratic equation. Open by 1, with fFree = 2 and fHalf = 1, the way is 1.707: 0.707
        // into the spring.
        return d + (b + std::sqrt(b * b + 4.0f * (1.0f + fHalf) * d * (fFree - d))) / (2.0f * (1.0f + fHalf));
    }
    // Closed before and after, the mean force is linear and so is the equation. The result only
    // counts if it doesn't open the contact.
    const float fWay = (fFree - 2.0f * fHalf * fBefore) / (1.0f + fHalf);
    if (fWay >= -fBefore)
        return fWay;
    return 0.5f * (fFree - std::sqrt(fFree * fFree + 4.0f * fHalf * fBefore * fBefore)); // opens again
}

// The force of a felt that gets harder the deeper it is pressed. Like the spring above it gives back exactly what it
// took, so that no blow is too fast.
static float FeltForce(float fBefore, float fFree, float fHardness, float fYield)
{
    if (fBefore + fFree <= 0.0f && fBefore <= 0.0f)
        return 0.0f;
    // x: how deep the felt is pressed in the end. The mean force grows with x, ever faster: Newton's steps approach the
    // solution from one side.
    const float a = fBefore, h = 0.25f * fHardness;
    float x = a + fFree, fForce = 0.0f;
    for (int i = 0; i < 24; ++i) {
        float fSlope;
        // The force is the cube of the depth times the hardness, its energy a fourth power.
        // Written as a product, the mean force needs no division by x - a, which would lose all
        // precision for a small way.
        if (x > 0.0f && a > 0.0f) {
            fForce = h * (x + a) * (x * x + a * a);
            fSlope = h * (3.0f * x * x + 2.0f * x * a + a * a);
        } else {
            // Only one end of the way is inside the felt, or neither, so the whole energy at that
            // end is divided by the way. From 0 to 2 with a hardness of 1 the mean force is 2.
            const float fIn = std::max({ x, a, 0.0f }), fWay = std::max(std::abs(x - a), 1e-20f);
            fForce = h * fIn * fIn * fIn * fIn / fWay;
            fSlope = x > a ? (4.0f * h * fIn * fIn * fIn - fForce) / fWay : fForce / fWay;
        }
        // Newton's step for x = a + fFree - fYield * force. It normally ends by the precision
        // below; the count of 24 limits the time that a sample can take.
        const float fStep = (x - a - fFree + fYield * fForce) / (1.0f + fYield * fSlope);
        x -= fStep;
        if (std::abs(fStep) <= 1e-6f * std::abs(fFree))
            break;
    }
    return fForce;
}

template <class F> void CFDExcite::OverWindow(F&& act) const
{
    // Parts of the window beyond the ends of the string are dropped, and the remaining weights are
    // not raised for it.
    const long lEnd = std::min(m_lFirst + m_lWindow, m_lElements);
    for (long i = std::max(m_lFirst, 0L); i < lEnd; ++i)
        act(i, m_aWeights[i - m_lFirst]);
}

void CFDExcite::LoadOnto(float* pEase) const
{
    // A loaded element gives way less. Contacts that read pEase afterwards then reckon with the
    // added mass.
    OverWindow([&](long i, float fWeight) { pEase[i] /= 1.0f + fWeight * m_fMass; });
}

bool CFDExcite::Yields() const
{
    // The force of these depends on where the string would go without them, so it can be withdrawn
    // and solved again by Touch. The others act once.
    switch (m_lType) {
    case kStrike:
    case kGravStrike:
    case kBouncing:
    case kDisturb:
    case kDisturbBoth:
    case kDisturbBelow:
    case kDamp: return Acts();
    default: return false;
    }
}

void CFDExcite::Act(float* pNow, float const* pBefore, float* pNext, float const* pEase)
{
    // Expects the string's own next positions in pNext already, and a place left of element 0,
    // which blowing and the valve use. The window moves before anything acts, and must then stay
    // until the last Touch of the sample, because the record of what was given counts from it.
    if (m_bMoving)
        m_fElement += m_fElementStep;
    if (m_bMoving || m_bShapeWindow)
        PlaceWindow();

    switch (m_lType) {
    case kImpulse: // moves the string now but not its next position, which gives it a speed
        OverWindow([&](long i, float fWeight) { pNow[i] += m_fForce * m_fFewer * fWeight; });
        m_bActive = false;
        break;
    case kBow: {
        // The bow has one speed and one force for all elements it covers. kBowWide lets each
        // element stick or slide by itself.
        float fSpeed = 0.0f;
        OverWindow([&](long i, float fWeight) { fSpeed += fWeight * (pNow[i] - pBefore[i]); });
        const float fForce = Rub(fSpeed);
        OverWindow([&](long i, float fWeight) { pNext[i] += fForce * fWeight; });
        break;
    }
    case kBowWide: OverWindow([&](long i, float fWeight) { pNext[i] += Rub(pNow[i] - pBefore[i]) * fWeight; }); break;
    case kNoise:
    case kExternal: {
        const float fForce = m_fForce * *m_pNextSample++;
        OverWindow([&](long i, float fWeight) { pNext[i] += fForce * fWeight; });
        break;
    }
    case kPick: Pick(pNow, pBefore, pNext); break;
    case kMass:
        OverWindow([&](long i, float fWeight) {
            // Where the element would go by its inertia alone. The mass reduces only the deviation
            // from that, so a load of 1 halves the acceleration and a resting or evenly moving
            // element isn't disturbed.
            const float fFree = 2.0f * pNow[i] - pBefore[i];
            pNext[i] = fFree + (pNext[i] - fFree) / (1.0f + fWeight * m_fMass);
        });
        break;
    case kBlowEnd:
    case kBlow: Blow(pNow, pBefore, pNext, *m_pNextSample++); break;
    case kBound: Bound(pBefore, pNext); break;
    case kFret:
        // Holds the element at a fixed 0.125 and leaves the next three 0.25, 0.5 and 0.75 of their
        // distance from rest.
        for (long k = 0, i = Element(); k < 4 && i + k < m_lElements; ++k)
            pNext[i + k] = k == 0 ? 0.125f : 0.25f * float(k) * pNext[i + k];
        break;
    case kValve:
        if (const float p = m_fHeight - pNext[-1]; p < m_fForce * m_fStickRange) {
            // The flow grows with the root of the pressure difference, while the same difference
            // closes the valve. The condition above ends it where the opening would become
            // negative.
            const float fPull = std::sqrt(std::abs(p)) * (m_fForce - p / m_fStickRange) * m_fForceScale;
            pNext[-1] += std::copysign(std::min(fPull, std::abs(p)), p); // never beyond the level
        }
        break;
    default:
        if (!Yields())
            break;
        // What was given in the last sample belongs to other positions. If it stayed, Touch would
        // subtract it from this sample's.
        if (std::exchange(m_fGiven, 0.0f) != 0.0f)
            std::fill(std::begin(m_afGiven), std::end(m_afGiven), 0.0f);
        // Once a sample, apart from Touch: the free flight must not advance again when the contact
        // is solved repeatedly.
        MoveBody(pNow, pBefore);
        Touch(pBefore, pNext, pEase);
    }
}

void CFDExcite::Give(float* pNext, long lElement, float fWay)
{
    m_fGiven += std::abs(fWay);
    pNext[lElement] += fWay;
    // One place further, because a damper also handles the element left of the window.
    m_afGiven[lElement - Element() + 1] += fWay;
}

bool CFDExcite::Touch(float const* pBefore, float* pNext, float const* pEase)
{
    // First takes back what this exciter gave before, so that the new solution starts from the
    // string as everything else has left it.
    const float fGiven = std::exchange(m_fGiven, 0.0f);
    for (long k = 0; k < kReach && fGiven != 0.0f; ++k)
        if (const float f = std::exchange(m_afGiven[k], 0.0f); f != 0.0f)
            pNext[Element() - 1 + k] -= f;
    switch (m_lType) {
    case kStrike:
    case kGravStrike: Hammer(pNext); break;
    case kBouncing: Bounce(pNext); break;
    case kDisturb: Disturb(pBefore, pNext, pEase); break;
    case kDisturbBoth:
    case kDisturbBelow: {
        const long i = Element();
        if (m_lType == kDisturbBoth && m_fHeight < 0.0f) { // they overlap, and never leave the string alone
            Give(pNext, i, m_fPush * m_fForceScale * pEase[i]);
            break;
        }
        const float fHeight = std::max(m_fHeight, 0.0f), fYield = m_fForceScale * pEase[i];
        Give(pNext, i,
             m_lType == kDisturbBoth ? PushBack(pBefore[i], pNext[i], fHeight, fYield)
                                     : Push(-fHeight - pBefore[i], -fHeight - pNext[i], fYield) * fYield);
        break;
    }
    case kDamp: Damp(pBefore, pNext, pEase); break;
    }
    // Tells whether the result moved by more than a thousandth, so that a caller with several
    // contacts knows if they still disturb each other.
    return std::abs(m_fGiven - fGiven) > 0.001f * fGiven;
}

void CFDExcite::MoveBody(float const* pNow, float const* pBefore)
{
    const long i = Element();
    // A bouncing body starts on the string and with the string's speed, so the first contact is no
    // blow.
    if (m_lType == kBouncing && m_fBody <= 0.1f * kNotPlaced) {
        m_fBody = pNow[i];
        m_fBodyBefore = pBefore[i];
    }
    const float fSpeed = m_fBody - m_fBodyBefore;
    // The overlap one sample ago, positive when the body is above the string's position, that is,
    // pressing from below.
    m_fInside = m_fBodyBefore - pBefore[i];
    m_fBodyFree = m_fBody + fSpeed - m_fGravity;
    if (m_lType == kBouncing)
        m_fBodyFree -= m_fInvMass * m_fAirDamping * fSpeed;
    // Divided here and multiplied again when given, so the limit holds for the movement at any
    // sample rate.
    const auto limited = [=, this](float f) { return std::min(f, kMostPush / m_fForceScale); };
    if (m_lType == kBouncing) {
        const float fInside = m_fBody - pNow[i];
        const float f = fInside * m_fStiffness + (fInside - m_fInside) * m_fDamping;
        m_fPush = fInside > 0.0f ? limited(std::max(f, 0.0f)) : 0.0f; // it never pulls
    } else if (m_lType == kDisturbBoth) {
        // With a negative height the obstacles overlap and press the string towards rest from both
        // sides. The limited stiffness keeps the push from exceeding the distance it acts on.
        const float f = limited((std::abs(pNow[i]) - m_fHeight) * std::min(m_fStiffness, 1.0f / m_fForceScale));
        m_fPush = pNow[i] > 0.0f ? -f : pNow[i] < 0.0f ? f : 0.0f;
    }
    m_fBodyBefore = m_fBody;
}

void CFDExcite::Hammer(float* pNext)
{
    const long i = Element();
    const float fYield = m_fForceScale * m_fFewer;
    // Solved for the depth between both partners, so the yields of string and body add up. The
    // same force then moves the string up and holds the body back. The body is set from
    // m_fBodyFree, which allows this to run several times a sample.
    const float fForce = FeltForce(m_fInside, m_fBodyFree - pNext[i] - m_fInside, m_fHardness, fYield + m_fInvMass);
    Give(pNext, i, fForce * fYield);
    m_fBody = m_fBodyFree - m_fInvMass * fForce;
}

// The bow's force on the string. It sticks where both are about equally fast.
float CFDExcite::Rub(float fStringSpeed) const
{
    const float fSpeed = m_fSpeed - fStringSpeed / m_fRate, f = std::abs(fSpeed), fStick = 0.1f * m_fStickRange;
    float fGrip = m_fFriction;
    // Around equal speed the grip rises from 0 to 1 over a tenth of the range, then falls linearly
    // to the sliding friction. With a friction of 0.25 it is 0.625 at 0.55 of the range.
    if (f < fStick)
        fGrip = f / fStick;
    else if (f < m_fStickRange)
        fGrip += (1.0f - m_fFriction) * (1.0f - (f - fStick) / (0.9f * m_fStickRange));
    return std::copysign(m_fForce * fGrip * m_fForceScale, fSpeed);
}

void CFDExcite::Pick(float const* pNow, float const* pBefore, float* pNext)
{
    const long i = Element();
    if (m_fBody <= 0.1f * kNotPlaced) {
        m_fBody = pNow[i];
        // Starts on the string and already at full speed.
        m_fBodyBefore = pNow[i] - m_fSpeed;
    }
    const float fInside = m_fBody - pNow[i];
    if (fInside * kSide < 0.0f) {
        const float fBefore = m_fBodyBefore - pBefore[i];
        // The damping is multiplied by the depth as well, so it sets in gradually and makes no
        // click at the first touch.
        const float fForce =
            fInside * (m_fStiffness + m_fCubic * fInside * fInside) + fInside * (fInside - fBefore) * m_fDamping;
        // Too much force lets go of the string at once, which is the pluck. A negative force would
        // pull the string along and is left out.
        if (fForce > m_fForce)
            m_bActive = false; // slipped off
        else if (fForce * kSide <= 0.0f)
            pNext[i] += fForce * m_fForceScale * m_fFewer;
    }
    // The pick is led by the hand: it keeps its speed whatever the string does.
    m_fBodyBefore = m_fBody;
    m_fBody += m_fSpeed;
}

void CFDExcite::Bounce(float* pNext)
{
    Give(pNext, Element(), m_fPush * m_fForceScale);
    m_fBody = m_fBodyFree - m_fInvMass * m_fPush;
}

void CFDExcite::Blow(float const* pNow, float const* pBefore, float* pNext, float fNoise)
{
    float fAtEnd = 1.0f; // the jet's share at the left end
    if (m_lType == kBlow && m_lFirst >= 1) {
        // From the middle on, all goes to the jet. A quarter of the way along, the end's share is
        // 0.25 and the jet's 0.75.
        const float f = std::max(1.0f - 2.0f * float(m_lFirst) / float(m_lElements), 0.0f);
        fAtEnd = f * f;
        const float fJet = m_fJet * (1.0f - fAtEnd) * m_fForceScale;
        OverWindow([&](long i, float fWeight) {
            const float f = std::abs(pNow[i]);
            // Full gain up to m_fLow, falling above it and none beyond m_fHigh. As the jet
            // amplifies the string's own speed, this is what limits the swing.
            const float fGain = f > m_fHigh ? 0.0f : std::min(1.0f - m_fSlope * (f - m_fLow), 1.0f);
            pNext[i] += fWeight * fGain * fJet * ((pNow[i] - pBefore[i]) / m_fForceScale + 0.025f * fNoise);
        });
    }
    if (const float fEnd = m_fEnd * m_fForceScale * fAtEnd * fAtEnd; fEnd > 0.0f) {
        pNext[-1] += fEnd * ((pNow[-1] - pNow[0]) / m_fForceScale + 0.05f * fNoise);
        pNext[-1] = std::clamp(pNext[-1], -m_fEndLimit, m_fEndLimit);
    }
}

// The force of an obstacle that the string was inside by fBefore, and will be by fFree without it
float CFDExcite::Push(float fBefore, float fFree, float fYield) const
{
    const float fWay = fFree - fBefore;
    // The way that the obstacle has prevented, divided by how far a force of 1 moves the string.
    // fYield must be above 0.
    return std::max(fWay - WayInto(fBefore, fWay, 0.5f * fYield * m_fStiffness), 0.0f) / fYield;
}

// How far two obstacles, one on either side at the distance fHeight from rest, move the string. They are computed
// together, because the string may leave one and reach the other within the same two samples.
float CFDExcite::PushBack(float fBefore, float fFree, float fHeight, float fYield) const
{
    // Mirrored so that the string begins at or below rest; then only the lower obstacle can be
    // touched at the start, and the upper one is fGap away.
    const float fSide = fBefore > 0.0f ? -1.0f : 1.0f, a = fSide * fBefore, fWay = fSide * fFree - a;
    const float fHalf = 0.5f * fYield * m_fStiffness, fInside = -fHeight - a, fGap = fHeight - a;
    float w = fInside < 0.0f && fWay > 0.0f ? WayInto(-fGap, fWay, fHalf) : -WayInto(fInside, -fWay, fHalf);
    // Thrown out of the lower obstacle so fast that it reaches the upper one: one equation holds
    // the energy released by the first spring and the energy stored in the second.
    if (fInside > 0.0f && w > fGap) {
        const float b = fWay + 2.0f * fHalf * fGap, c = fHalf * (fGap * fGap - fInside * fInside);
        w = (b + std::sqrt(std::max(b * b - 4.0f * (1.0f + fHalf) * c, 0.0f))) / (2.0f * (1.0f + fHalf));
    }
    // What is answered is the correction to the free movement, turned back to the original side.
    return fSide * (w - fWay);
}

void CFDExcite::Disturb(float const* pBefore, float* pNext, float const* pEase)
{
    float fBefore = 0.0f, fFree = 0.0f, fYield = 0.0f;
    OverWindow([&](long i, float fWeight) {
        fBefore += fWeight * (m_fHeight - pBefore[i]);
        fFree += fWeight * (m_fHeight - pNext[i]);
        // How far the weighted mean moves for a force of 1. The weight counts twice: once for the
        // share of the force, once for the share in the mean.
        fYield += fWeight * fWeight * pEase[i] * m_fForceScale;
    });
    // The window may lie entirely beside the string, and Push divides by this.
    if (fYield <= 0.0f)
        return;
    const float fForce = Push(fBefore, fFree, fYield) * m_fForceScale;
    OverWindow([&](long i, float fWeight) { Give(pNext, i, fWeight * fForce * pEase[i]); });
}

// Takes speed away: part of the elements' own, and part of the difference between neighbours. Computed from the speed
// that is left afterwards, so that no damper reverses it.
void CFDExcite::Damp(float const* pBefore, float* pNext, float const* pEase)
{
    const long lFirst = std::max(m_lFirst, 0L), lEnd = std::min(m_lFirst + m_lWindow, m_lElements);
    const auto weight = [=, this](long i) { return i >= lFirst && i < lEnd ? m_aWeights[i - m_lFirst] : 0.0f; };
    // Two neighbours are linked as strongly as the weaker of their weights, so there is no link
    // across the edge of the window.
    const auto link = [=, this](long i) { return 0.5f * std::min(weight(i), weight(i + 1)) * m_fNeighbours; };
    const long lFrom = std::max(lFirst - 1, 0L), lTo = std::min(lEnd, m_lElements - 1); // all elements that it moves
    // The neighbours just outside enter with their free way, so the arrays must be readable one
    // place before the first and one after the last element.
    float afWay[kReach], afShare[kReach], fWay = pNext[lFrom - 1] - pBefore[lFrom - 1], fShare = 0.0f;
    for (long i = lFrom; i <= lTo; ++i) {
        const float fMass = 1.0f / pEase[i], fLeft = link(i - 1), fRight = link(i);
        // Forward half of solving a tridiagonal system: each way is expressed by the one to its
        // right, with fShare as the factor. 1 / pEase serves as the mass.
        const float f = 1.0f / (fMass + 0.5f * weight(i) * m_fDamping + fLeft * (1.0f - fShare) + fRight);
        fWay = afWay[i - lFrom] = f * (fMass * (pNext[i] - pBefore[i]) + fLeft * fWay);
        fShare = afShare[i - lFrom] = f * fRight;
    }
    fWay = pNext[lTo + 1] - pBefore[lTo + 1];
    // Backward half: from the right end each way becomes final, and the string receives the
    // difference from its free way.
    for (long i = lTo; i >= lFrom; --i) {
        fWay = afWay[i - lFrom] + afShare[i - lFrom] * fWay;
        Give(pNext, i, fWay - (pNext[i] - pBefore[i]));
    }
}

// Throws back elements beyond the barrier, but never farther than where they came from
void CFDExcite::Bound(float const* pBefore, float* pNext) const
{
    // Only elements that are above the barrier and still rising are changed. An excess of 0.04
    // with a restitution of 0.25 ends 0.01 below the barrier, with -0.5 it ends 0.02 above.
    float fBarrier = m_fHeight;
    for (long i = 0; i < m_lElements; ++i, fBarrier += m_fSlope)
        if (pNext[i] > fBarrier && pNext[i] > pBefore[i])
            pNext[i] = std::max(fBarrier - m_fRestitution * (pNext[i] - fBarrier), pBefore[i]);
}
}

#pragma once
#include "dsp/oscillators/NoiseGen.h"
#include "dsp/synthfilters/StateVarTV.h"
#include "platform/AlignedBuffer.h"
#include <algorithm>

inline namespace vxdsp {

// Something that acts on a string: strikes, plucks, bows, blows, bounces on it, weighs it down or damps it. The string
// calls it, sample by sample.
class CFDExcite : public CGen
{
public:
    enum EType : long {
        kNone,
        kImpulse,      // a kick of one sample
        kStrike,       // a hammer; its mass comes from the timbre
        kGravStrike,   // a hammer that falls
        kBow,          // a bow under which the string sticks and slips as a whole
        kBowWide,      // a bow under which each element does so on its own
        kNoise,        // filtered noise as a force
        kExternal,     // an input as a force
        kPick,         // a plectrum that moves on until it slips off
        kDisturb,      // an obstacle on one side
        kBouncing,     // a ball
        kMass,         // weight on the string
        kBlowEnd,      // noise pressure at the left end
        kBlow,         // an air jet at its place; the nearer the left end, the more it drives that instead
        kBound,        // a barrier all along the string
        kDisturbBoth,  // obstacles on both sides
        kDamp,
        kValve,        // pulls the left end to a level
        kIdle,
        kFret,         // holds an element up and damps those behind it
        kDisturbBelow, // only the lower one of two obstacles
        kNumTypes
    };
    // When it acts: until the release, all the time, from the release on
    enum EGateMode : long { kKeyOn, kAlways, kKeyOff };

    // pSignal: buffer for a block of noise or input; null: an own one
    CFDExcite(CProcData& procData, float* pSignal);

    using CGen::SetInput;
    void SetInput(long lIndex, float* pBuffer) override; // 0: the external signal
    // 0 position, 1 strength, 2 timbre, 3 variation, 4 second variation: added, one value per control block. 5: by how
    // many semitones the string has yet to glide down to its note.
    void SetModulation(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Start() override;
    void Stop() override;

    virtual void SetStart(float fVelocity, float fKey, long lElements);
    virtual void SetStop(float fVelocity); // of the release; prepares an exciter that waits for it
    virtual bool GetSignal() { return m_bActive; }
    virtual void SetType(long lType); // unknown ones leave it as it is
    virtual long GetType() { return m_lType; }
    virtual void SetGateMode(long lMode) { m_lGateMode = lMode; }
    virtual void SetWidth(float fWidth) { m_fWidthSetting = fWidth; } // up to 7 elements; below 1 a share of the string
    virtual void SetRelPosition(float fPosition) { m_fPositionTarget = fPosition; } // 0 to 1 along the string
    // Strength and velocity sensitivity 0 to 1, the others -1 to 1
    virtual void SetStrength(float f) { m_aSet[kStrengthValue] = f; }
    virtual void SetTimbre(float f) { m_aSet[kTimbreValue] = f; }
    virtual void SetTweak1(float f) { m_aSet[kVariationValue] = f; }
    virtual void SetTweak2(float f) { m_aSet[kTweakValue] = f; }
    virtual void SetVeloSens(float f) { m_fVeloSens = f; }

    virtual void ProcessBlockStart(long lSteps, long lElements);
    virtual void ProcessOneCRStep(long lFrames);
    virtual void CalcWidth(float fFactor);
    void KeepPlace(long lElements); // when the string's number of elements changes

    bool Acts() const { return m_lUsed && m_bActive; }
    // Whether it moves the string's left end by itself
    bool DrivesEnd() const { return Acts() && (m_lType == kBlowEnd || m_lType == kBlow || m_lType == kValve); }
    bool WeighsDown() const { return Acts() && m_lType == kMass; }
    void LoadOnto(float* pEase) const; // reduces pEase for the elements under a mass
    // Whether Touch repeats its contact after others have moved the string
    bool Yields() const;

    // Acts for one sample. pNow, pBefore, pNext: the elements' displacements in this sample, the one before and the
    // next one; index -1 is the left end. pEase: how much a force moves each element.
    void Interact(float* pNow, float const* pBefore, float* pNext, float const* pEase)
    {
        if (Acts())
            Act(pNow, pBefore, pNext, pEase);
    }
    // Repeats the contact after others have moved the string, for exciters that yield. True: the effect has changed.
    bool Touch(float const* pBefore, float* pNext, float const* pEase);
    bool Gives() const { return m_fGiven != 0.0f && Yields(); } // whether it yields and moves the string now

private:
    static constexpr long kMaxWidth = 7;
    enum EValue { kStrengthValue, kTimbreValue, kVariationValue, kTweakValue, kNumValues };

    void ReadValues(long lStep);
    void KeepPace(float fSemitones);
    void Throw(float fInvMass);
    bool IsNear() const;
    void PlaySignal(float* pInput, float fCutoff, EValue eCutoffMod, bool bResonant, long lSteps);
    float HalfWidth() const { return m_lWindow > 1 ? 0.5f * m_fWidth : 0.0f; }
    float PositionAt(long lStep) const;
    void PlaceWindow();
    void Act(float* pNow, float const* pBefore, float* pNext, float const* pEase);
    template <class F> void OverWindow(F&& act) const;
    long Element() const { return std::clamp(m_lFirst, 0L, m_lElements - 1); }
    void Give(float* pNext, long lElement, float fWay);
    float Rub(float fStringSpeed) const;
    void Pick(float const* pNow, float const* pBefore, float* pNext);
    void MoveBody(float const* pNow, float const* pBefore);
    void Hammer(float* pNext);
    void Bounce(float* pNext);
    void Blow(float const* pNow, float const* pBefore, float* pNext, float fNoise);
    float Push(float fBefore, float fFree, float fYield) const;
    float PushBack(float fBefore, float fFree, float fHeight, float fYield) const;
    void Disturb(float const* pBefore, float* pNext, float const* pEase);
    void Damp(float const* pBefore, float* pNext, float const* pEase);
    void Bound(float const* pBefore, float* pNext) const;

    const float m_fOwnRate;       // 44100 / the sample rate
    float m_fRate, m_fForceScale; // the same at the string's present pitch; its square, which scales forces
    CAlignedBuffer<float> m_OwnSignal, m_vCutoffMod;
    float* m_pSignal;
    float* m_pExternal = m_pNullBuf;
    float const* m_pNextSample = m_pNullBuf;
    float* m_apMod[2 + kNumValues]; // the position first, the glide last
    CNoiseGen m_Noise;
    CStateVarTV m_Filter;

    long m_lType = kImpulse, m_lGateMode = kKeyOn;
    long m_lElements = 1, m_lStep = 0;
    float m_fFewer = 1.0f; // the share of the note's elements that are left: each is heavier
    bool m_bTrigger = false, m_bActive = false, m_bMoving = false, m_bShapeWindow = true;
    float m_fGate = 0.0f, m_fVeloSens = 1.0f, m_fVelocity = 1.0f, m_fKey = 60.0f;
    float m_fKeyOffset = 0.0f, m_fKeyFactor = 1.0f; // 0 and 1 at key 60
    float m_aSet[kNumValues] = { 1.0f };
    float m_fStrength = 1.0f, m_fTimbre = 0.0f, m_fVariation = 0.0f, m_fTweak = 0.0f; // with modulation, limited

    // The window: how strongly the exciter acts on each element under it
    float m_fWidthSetting = 1.0f, m_fWidth = 1.0f;
    long m_lWindow = 1, m_lFirst = 0; // number of elements, the first one
    float m_aWeights[kMaxWidth] = { 1.0f };
    float m_fPositionTarget = 0.4f, m_fPosition = 0.4f;
    const float m_fGlide;                           // weight per control block
    float m_fElement = 0.0f, m_fElementStep = 0.0f; // the window's left edge, its way per frame

    // The body that touches the string: a hammer, a plectrum, a ball
    float m_fBody = 1.0f, m_fBodyBefore = 1.0f;
    float m_fBodyFree = 0.0f; // where it gets if nothing holds it
    float m_fInside = 0.0f;   // how far it was in the string in the sample before
    float m_fPush = 0.0f;     // the force of a contact that doesn't depend on where the string gets

    static constexpr long kReach = kMaxWidth + 2;
    float m_afGiven[kReach] = {}; // how far it moved the elements around the window, from the one before it on
    float m_fGiven = 0.0f;        // sum of these distances

    // Computed from the values once per control block; each type uses some
    float m_fGravity = 0.0f, m_fHardness = 0.0f, m_fInvMass = 0.0f, m_fMass = 0.0f;
    float m_fStiffness = 0.0f, m_fCubic = 0.0f, m_fDamping = 0.0f, m_fAirDamping = 0.0f, m_fNeighbours = 0.0f;
    float m_fForce = 0.0f, m_fSpeed = 0.0f, m_fFriction = 0.0f, m_fStickRange = 0.0f;
    float m_fHeight = 0.0f, m_fSlope = 0.0f, m_fRestitution = 0.0f;
    float m_fJet = 0.0f, m_fLow = 0.0f, m_fHigh = 0.0f, m_fEnd = 0.0f, m_fEndLimit = 0.0f;
};
}

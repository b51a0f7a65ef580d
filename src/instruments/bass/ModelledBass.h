#pragma once
#include "dsp/glide/Glide.h"
#include "instruments/bass/ModelledBassVoice.h"
#include "synth/GridBackplane.h"

inline namespace vxdsp {

// Five strings: E, A, D and G, and below them B. Each can play any note.
class CModelledBassBackplane : public TGridBackplane<CModelledBassVoice, 5>
{
public:
    explicit CModelledBassBackplane(CProcData& procData);
    void Reset() override;
    void SetPitchbend(float fSemitones) override { m_Bend.SetValue(fSemitones, m_lNumVoicesInUse == 0); }
    void SetVoicePitchbend(long lVoice, float f) override { m_apVoices[lVoice]->SetPitchbend(f); }
    void SetExpression(float f) override { SetScalingByExpression(f); }

    template <class F> void ForAll(F&& set) // strings
    {
        for (auto& pString : m_apVoices)
            set(*pString);
    }
    void SetPickupPosition(long lPickup, float f) { m_aPickupPositions[lPickup].Set(f); }
    void SetSpread(float f, bool bMono); // unison partners to either side

    // An editor's thread. The shape in which a string swings. lSelector: 1 (the A string) to 4 (the lowest), the first
    // one that sounds (-2), or all that sound, stretched to the capacity and added up (-1). Answers the number of
    // values, without the string's ends.
    long GetStringGraphData(long lSelector, float* pOut, long lCapacity);

private:
    void Render() override;

    float m_fBend = 0.0f;
    CSource m_Bend;
    CGlide m_aPickupPositions[CModelledBassVoice::kPickups];
    TShared<unsigned> m_uSounding{ 0 }; // a bit for each voice
};

enum EBassParam : long {
    kBassGlobalTitle = 1,
    kBassVoices,
    kBassUnison,
    kBassTranspose,
    kBassTune,
    kBassLevel,
    kBassGlide,
    kBassMonoMode,
    kBassBendRange,
    kBassStringsTitle,
    kBassStiffness,
    kBassInnerLoss,
    kBassMediaLoss,
    kBassResolution,
    kBassPickupsTitle,
    kBassPickupA,
    kBassPickupB,
    kBassPhase,
    kBassPickupStereo, // nothing may read it: songs hold any value
    kBassPickupYSigma, // nothing may read it: songs hold any value
    kBassPickupZDistance,
    kBassPickupZSigma,
    kBassObject1Title,
    kBassObject1,
    kBassStrengthZ = 29, // nothing may read it: songs hold any value
    kBassObject2Title = 34,
    kBassObject2,
    kBassObject3Title = 44,
    kBassObject3,
    kNumBassParams = 54,
    // Counted from an object's first parameter; for object 1 the last three stand one further
    kObjectOn = 0,
    kObjectType,
    kObjectPosition,
    kObjectGate,
    kObjectStrength,
    kObjectTimbre,
    kObjectVelocity,
    kObjectVariation
};

class CModelledBass : public CSynth
{
public:
    CModelledBass(float fFs, CBasicFXHost* pHost, long lMaxFrames);
    void Set(long lParam, float fValue); // of EBassParam

private:
    CModelledBassBackplane& Backplane() { return static_cast<CModelledBassBackplane&>(*m_pBackplane); }
    void SetObject(long lObject, long lParam, float fValue);
    void SetVoices();

    long m_lVoices = 1; // 0: legato
    bool m_bUnison = false;
};
}

#pragma once
#include "dsp/blocks/delay/FracDelay.h"
#include "dsp/oscillators/Oscillator.h"
#include "framework/Interpolator.h"
#include <array>

inline namespace vxdsp {

// A string as a wave that runs round in a delay. Allpasses let high partials run ahead, as in stiff strings; a low-pass
// and a gain are the losses. The strike comes from an input. Two magnetic pickups hear the string, each at a place of
// its own. For callers outside the library.
class CWGString : public COscillator
{
public:
    // pKeys: keys of the scalings' points, at least two; null: 24 and 96
    CWGString(CProcData& procData, float const* pKeys, long lKeys);

    using COscillator::SetInput;
    using COscillator::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;  // 0: the strike
    void SetOutput(long lIndex, float* pBuffer) override; // 0 left or mono, 1 right; the sound is added
    // 0 pitch, 1 how firmly the damper lies on it, 0 to 1: one value per control block
    void SetModulation(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppStrings) override;
    void SetInterleaveOutput(bool bOn) { m_bInterleaved = bOn; } // off: Process ignores the stride
    void TickleMemory() { m_Delay.TickleMemory(); }

    // A note: SetStart, then Start. fUp, fDown: how many semitones it may be bent at most; below 0: not known.
    void SetStart(float fVelocity, float fNote, float fUp, float fDown);
    void Start() override;
    void Stop() override { m_bHeld = false; } // the note goes on with the losses of a released key
    void Shutdown(long lControlBlocks);       // fades out
    bool GetSignal();                         // false after a second's silence

    void SetPickupMode(long lMode); // 0 first, 1 second, 2 first minus second, 3 both; others: none
    void SetPickupStereo(float f) { Set(m_fPickupStereo, f); } // moves both apart
    void SetKeyStereo(float f) { Set(m_fKeyStereo, f); }       // high keys to the right
    void SetPanOffset(float f) { Set(m_fPan, f); }
    // Places from the bridge (0) on, for the lowest and the highest keys
    void SetPickup1PosLow(float f) { Set(m_aafPlaces[0][0], f); }
    void SetPickup1PosHigh(float f) { Set(m_aafPlaces[0][1], f); }
    void SetPickup2PosLow(float f) { Set(m_aafPlaces[1][0], f); }
    void SetPickup2PosHigh(float f) { Set(m_aafPlaces[1][1], f); }
    void SetPickupLeakLow(float f) { m_afLeaks[0] = f; } // how low the pickups hear, for the lowest keys
    void SetPickupLeakHigh(float f) { m_afLeaks[1] = f; }

    void SetTensionMod(float f) { m_fTensionMod = f; } // how much sharper loud notes are
    void SetStiffness(float f) { m_fStiffness = f; }   // these three for the next note
    void SetStiffCut(float f) { m_fStiffCut = f; }     // the partial from which it counts
    void SetStiffSlope(float f) { m_fStiffSlope = f; }
    void SetInnerLoss(float f) { m_fInnerLoss = f; } // of high partials
    void SetMediaLoss(float f) { m_fMediaLoss = f; }
    void SetDamping(float f) { m_fDamping = f; } // once the key is released
    void SetDampingIL(float f) { m_fDampingInner = f; }
    // Scalings by key of the values above: factors, but for losses and damping the share that is lost in a round. All
    // are 1 at first.
    void SetTensModScale(long lPoint, float f) { m_aScales[kTension].SetValue(lPoint, f); }
    void SetInnerLossScale(long lPoint, float f) { m_aScales[kInner].SetValue(lPoint, f); }
    void SetMediaLossScale(long lPoint, float f) { m_aScales[kMedia].SetValue(lPoint, f); }
    void SetStiffnessScale(long lPoint, float f) { m_aScales[kStiff].SetValue(lPoint, f); }
    void SetStiffCutScale(long lPoint, float f) { m_aScales[kStiffCut].SetValue(lPoint, f); }
    void SetDampingScale(long lPoint, float f) { m_aScales[kDamping].SetValue(lPoint, f); }
    // What a damper does at the lowest (0) and at the highest key (1)
    void SetDamperDepthIL(long lPoint, float f) { m_aScales[kDamperInner].SetValue(lPoint, f); }
    void SetDamperDepthML(long lPoint, float f) { m_aScales[kDamperMedia].SetValue(lPoint, f); }

private:
    static constexpr long kMaxStages = 20, kPickups = 2;
    enum EScale { kTension, kInner, kMedia, kStiff, kStiffCut, kDamping, kDamperInner, kDamperMedia, kNumScales };

    struct TPickup
    {
        // Where the wave passes on its way there and back, frames ago
        float m_afTap[2] = { 5.0f, 5.0f }, m_afStep[2] = {};
        float m_afHeard[2] = {};                  // the wave at both places, integrated
        float m_afGain[2] = {}, m_afGoal[2] = {}; // left, right
    };

    void Set(float& value, float f)
    {
        value = f;
        m_bPickupsMove = true;
    }
    float OfKey(float const (&af)[2]) const; // between the values of the lowest and the highest keys
    void SpreadPartials(float fStep, float fHighestStep);
    void AimPickups(float fPeriod, long lFrames, bool bAtOnce);
    void Tune(long lStep, long lFrames, float fDamper);
    float Hear(TPickup& pickup) const;
    template <long kHeard> void Run(long lFrom, long lEnd, long lStride, long lOffset);

    CFracDelay m_Delay;
    std::array<CInterpolator, kNumScales> m_aScales;
    std::array<float, kNumScales> m_afScaled = {}; // at the note's key
    float* m_pStrike = m_pNullBuf;
    float* m_pDamper = m_pNullBuf;
    float* m_pRight = nullptr;
    bool m_bInterleaved = false;

    float m_fTensionMod = 1.0f, m_fStiffness = 1.0f, m_fStiffCut = 1.0f, m_fStiffSlope = 0.0f;
    float m_fInnerLoss = 1.0f, m_fMediaLoss = 1.0f, m_fDamping = 1.0f, m_fDampingInner = 1.0f;
    float m_fPickupStereo = 0.0f, m_fKeyStereo = 0.0f, m_fPan = 0.0f;
    float m_aafPlaces[kPickups][2] = { { 0.5f, 0.5f }, { 0.5f, 0.5f } }, m_afLeaks[2] = { 0.9f, 0.9f };
    long m_lPickupMode = 0;

    // The note
    bool m_bSounds = false, m_bHeld = false, m_bNew = true, m_bPickupsMove = true;
    float m_fNote = 60.0f;
    float m_afSpread[kMaxStages] = {}, m_afStates[kMaxStages] = {}; // coefficients and states of the allpasses
    // All allpasses; those behind the place that is struck
    long m_lStages = 0, m_lBehind = 0;
    float m_fSpreadDelay = 0.0f; // frames
    float m_fLeak = 0.9f, m_fPickupGain = 1.0f;
    float m_fDelay = 0.0f, m_fPeriod = 0.0f; // frames
    // The loop
    const float m_fRate; // 44100 / the sample rate
    struct TLoop
    {
        float m_fTone = 1.0f, m_fLow = 0.0f, m_fHold = 0.0f, m_fHoldGoal = 1.0f, m_fHoldWeight = 1.0f;
        float m_fPeak = 0.0f, m_fPeakFall = 0.99f, m_fLoudness = 0.0f, m_fLoudnessWeight = 0.5f;
        float m_fLevel = 1.0f, m_fLevelStep = 0.0f;
        long m_lSilent = 0;
    } m_Loop;
    std::array<TPickup, kPickups> m_aPickups;
};
}

#pragma once
#include "dsp/oscillators/Oscillator.h"
#include "dsp/strings/FDExcite.h"
#include "dsp/strings/FDPickup.h"
#include "framework/Interpolator.h"
#include "platform/AlignedBuffer.h"
#include <algorithm>
#include <atomic>
#include <cmath>
#include <utility>

inline namespace vxdsp {

// A stiff string as a row of elements between two ends, in which neighbours pull each other. Exciters act on it,
// pickups read it. Pitch comes through the modulation input, as a note.
class CFDString : public COscillator
{
public:
    // pKeys: keys of the key scalings' points; null: 20, 60 and 100
    CFDString(CProcData& procData, float const* pKeys, long lKeys, long lMaxElements);

    using COscillator::SetOutput;
    void SetOutput(long lIndex, float* pBuffer) override; // lIndex: the pickup
    // 0 pitch, 1 stiffness, 2 inner loss, 3 media loss, 4 tension modulation: one value per control block
    void SetModulation(long lIndex, float* pBuffer) override;
    void SetPickups(long lCount, CFDPickup** ppPickups);   // up to 2
    void SetExciters(long lCount, CFDExcite** ppExciters); // up to 4; masses act first, the others in this order

    // A note: SetStart, Start, then the same of exciters and pickups with the number of elements that SetStart answers
    void Reset() override;
    // fRetriggerScale: factor for what still sounds; 1 leaves it as it is
    virtual long SetStart(float fVelocity, float fKey, float fRetriggerScale, float fStiffnessOffset);
    void Start() override;
    void Stop() override;
    virtual bool GetSignal(); // false after the release and a second's rest
    using COscillator::Process;
    void Process() override;
    void Process(long, long, ICGen**) override {}

    virtual void SetNumElements(long lElements) { m_lSetElements = lElements; } // before key scaling, for the next note
    virtual void SetNumElementsKeyScaleLimit(long lLimit);
    virtual long GetNumActiveElements() { return m_lElements; }
    virtual void SetNoteOnMaxRelFreq(float f) { m_fMaxRelFreq = f; } // the highest partial, in shares of Nyquist
    virtual void SetStiffness(float f) { SetValue(m_Stiffness, f); }
    virtual void SetInnerLoss(float f) { SetValue(m_InnerLoss, f); } // more at high frequencies
    virtual void SetMediaLoss(float f) { SetValue(m_MediaLoss, f); } // the same everywhere
    virtual void SetTensionMod(float f) { SetValue(m_TensionMod, f); }
    // Factors of both loss settings after the release. A loss that is set only then is taken as it is.
    virtual void SetInnerStopScale(float fScale) { SetStopScale(m_InnerLoss, fScale); }
    virtual void SetMediaStopScale(float fScale) { SetStopScale(m_MediaLoss, std::max(fScale, 1e-6f)); }
    // Factors by key
    virtual void SetNumElemKeyScale(long lPoint, float fScale) { m_Elements.SetPoint(lPoint, fScale); }
    virtual void SetStiffKeyScale(long lPoint, float fScale) { SetPoint(m_Stiffness, lPoint, fScale); }
    virtual void SetInnerKeyScale(long lPoint, float fScale) { SetPoint(m_InnerLoss, lPoint, fScale); }
    virtual void SetMediaKeyScale(long lPoint, float fScale) { SetPoint(m_MediaLoss, lPoint, fScale); }
    virtual void SetTensModKeyScale(long lPoint, float fScale) { SetPoint(m_TensionMod, lPoint, fScale); }

    // For an editor that shows the string: how far each element, ends included, has swung lately. Answers their number,
    // 0 when there is no room for them.
    virtual void SetAnimation(bool bOn);
    long GetGraphData(float* pLow, float* pHigh, long lCapacity);

    virtual void CalculateCoefficients(float fFrequency, float fStiffness, float fInnerLoss, float fMediaLoss);

protected:
    static constexpr long kMaxPickups = 2, kMaxExciters = 4;

    // Chooses a note's number of elements; strings with other rules override it. Inner loss grows with fLossLength
    // squared.
    virtual void LayOut(float fKey);
    void SetElements(long lElements, float fLossLength);
    // Keeps the shape of a string that sounds when its number of elements has changed
    void KeepShape(long lElementsBefore);
    long LongestStable(float fElements, float fStiffness, float fFrequency) const; // at least 1
    long GetSetElements() const { return m_lSetElements; }
    float GetSetStiffness() const { return m_Stiffness.m_fSet; }
    CFDExcite* GetExciter(long lIndex) { return lIndex < m_lExciters ? m_apExciters[lIndex] : nullptr; }
    float* GetOutput(long lPickup) { return m_apOutputs[lPickup]; }
    void SetGraphFall(float fOctaves) { m_fGraphFall = fOctaves; } // per second

private:
    // A value that follows the key
    struct TKeyValue
    {
        TKeyValue(float const* pKeys, long lKeys);
        void SetPoint(long lPoint, float fScale);
        float Factor(float fKey) const { return std::exp2(m_Octaves.GetValue(fKey)); }
        void Update(float fKey) { m_fNow = (m_fSet + m_fOffset) * Factor(fKey); }

        CInterpolator m_Octaves;
        float m_fSet = 0.0f, m_fOffset = 0.0f, m_fStopScale = 1.0f, m_fNow = 0.0f;
    };
    void SetValue(TKeyValue& value, float f);
    void SetPoint(TKeyValue& value, long lPoint, float fScale);
    void SetStopScale(TKeyValue& value, float fScale);

    std::pair<float, float> PullOf(float fTension) const;
    void KeepWidth(float fTension);
    void MakeRoomFor(float fFrequency, float fStiffness);
    void MirrorEnds();
    float ModulatedTension() const;
    void Tighten(bool bAgain);
    void Step();
    void TakeStock();
    void Settle();
    bool IsMoving() const;
    void UpdateGraph();
    void EmptyGraphIfAsked();

    const long m_lMaxElements;
    TKeyValue m_Elements, m_Stiffness, m_InnerLoss, m_MediaLoss, m_TensionMod;
    // Displacements: a ghost, the left end, the elements, the right end, a ghost
    CAlignedBuffer<float> m_aStates[3];
    float *m_pNow, *m_pBefore, *m_pNext;

    CFDPickup* m_apPickups[kMaxPickups] = {};
    CFDExcite* m_apExciters[kMaxExciters] = {};
    long m_lPickups = 0, m_lExciters = 0;
    float* m_apOutputs[kMaxPickups] = {};
    float* m_apMod[4]; // without the pitch

    long m_lSetElements, m_lElementLimit;
    TShared<long> m_lElements{ 1 };
    float m_fMaxRelFreq = 0.8f, m_fKey = 60.0f, m_fLossLength = 1.0f;
    bool m_bActive = false, m_bHeld = false;
    long m_lQuiet = 0; // frames

    CAlignedBuffer<float> m_vEase;            // how much a force moves each element; 1: nothing weighs on it
    CFDExcite* m_apActing[kMaxExciters] = {}; // in this control block, without those that only weigh it down
    long m_lActing = 0, m_lYielding = 0;
    bool m_bLoaded = false, m_bEndDriven = false;

    // Smallest and largest eigenvalue of the elements' second difference, and their squares; all halved
    float m_fLowest = 0.0f, m_fLowest2 = 0.0f, m_fHighest = 0.0f, m_fHighest2 = 0.0f;
    // Coefficients of an element's motion: its neighbours' pull, resistance to bending, losses
    float m_fTension = 0.0f, m_fMaxTension = 0.0f, m_fBending = 0.0f, m_fInner = 0.0f, m_fMedia = 0.0f;
    // How much tighter it gets by swinging far; what that adds in this step
    float m_fTensionMod = 0.0f, m_fAdded = 0.0f;
    // Values of the last control block. The pulls are 0 if the string hasn't moved yet.
    float m_fTensionBefore = 0.0f, m_fBendingBefore = 0.0f, m_fLowPull = 0.0f, m_fHighPull = 0.0f;
    float m_aKnown[5] = { -1.0f, -1.0f, -1.0f, -1.0f, -1.0f }; // values from which the coefficients follow
    const float m_fRate, m_fEndReturn; // 44100 / the sample rate; how the left end goes back to rest

    CAlignedBuffer<float> m_vLow, m_vHigh;
    float m_fGraphFall = 4.98289214f;                // octaves per second: 30 dB
    std::atomic_flag m_GraphBusy = ATOMIC_FLAG_INIT; // the audio thread leaves it alone meanwhile
    TShared<bool> m_bAnimation{ false }, m_bEmptyGraph{ false };
};
}

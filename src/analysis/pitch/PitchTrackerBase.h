#pragma once
#include "analysis/pitch/MedianFilter.h"
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include <array>
#include <vector>

inline namespace vxdsp {

// Base of the analysers that find one pitch: cuts the mono sum of its inputs into overlapping frames, hands them to
// Analysis, and pulls the pitch to the notes that are allowed. Frequencies are in cycles per sample unless a name says
// Hz. One thread: settings belong to the one that processes.
//
// Outputs, one value per control block: 0 the pitch (or its correction) as it glides, 1 as measured, 2 the state, 3 how
// periodic the sound is, 4 its level in dB
class CPitchTrackerBase : public CGen
{
public:
    enum eWindowMode : int { kRectangle, kTriangle, kHann, kHamming, kBlackman, kGauss };
    // kChange: the first frame with a pitch; with a quantize strength also another note, or a pitch in the dead zone
    enum EState : int { kNoPitch, kSteady, kChange };
    static constexpr long kOctaves = 7;
    static constexpr double m_dLog10ToCents = 3986.313714; // 1200 / log10(2)

    CPitchTrackerBase(CProcData& procData, int iChannels);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lChannel, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Process() override;

    // For analysers to override. The frame has 2^order samples and may be overwritten; the frequency comes in with its
    // last value. Answers 0 for a pitch and 1 for none.
    virtual int Analysis(float& fFrequency, float* pFrame, long long llPosition) { return 0; }
    virtual void OnReset() {}
    virtual void OnSetOrder(int iOrder, bool bChanged) {} // bChanged false: only the window is new
    virtual float GetLastFrequency() const { return m_fRaw * m_pProcData.m_fFs; } // Hz
    virtual void TickleMemory();
    virtual void SetWindowMode(eWindowMode eMode);
    virtual float GetLastPeak() const { return 0.0f; }
    virtual void SetLastPeak(float) {}
    virtual float GetLastLevel() const { return 0.0f; } // dB
    virtual void SetLastLevelFromPower(float) {}

    void SetOrder(int iOrder);         // of the frames; allocates
    void SetOverlap(int iOverlap);     // frames per frame length: 1, 2, 4, 8 or 16
    void SetWindowWidth(float fShare); // of the frame
    void SetMaxFrequency(float fHz) { m_fMaxFrequency = fHz / m_pProcData.m_fFs; }
    void SetMinFrequency(float fHz) { m_fMinFrequency = fHz / m_pProcData.m_fFs; }
    void SetGlide(float fMilliseconds);
    void SetRetuneSpeed(float fMilliseconds); // the correction comes in over this time
    void SetMedianFilterLength(int iFrames);
    void SetDeadzone(float fCents); // around the middle between two notes, where the pitch isn't corrected
    void SetQuantizeStrength(float fShare) { m_fStrength = fShare; }
    void SetQuantizeNote(long lPitchClass, bool bOn) { SetNoteFlag(lPitchClass, kAllowed, bOn); }
    void SetQuantizeBypass(long lPitchClass, bool bOn) { SetNoteFlag(lPitchClass, kBypassed, bOn); }
    void CreateQuantizeTable(float fReferenceHz, float const* pCents); // of A (69); deviations by MIDI note, or null

    int Quantize(float& fFrequency); // 1: another target note than before, or in the dead zone
    void IdentifyNote(float fFrequency);

    // Notes as octave (MIDI note 60 is in octave 3), pitch class and cents; -1 after ClearInputNote
    void GetLastNote(int& iOctave, int& iNote, int& iCents) const;
    void ClearInputNote();
    // Octaves are one higher here: 60 is in octave 4
    void GetLastQuantizedNote(int& iOctave, int& iNote, int& iCents) const;
    void GetLastDeviation(int& iCents) const { iCents = int(m_fDeviation + 0.5f); }
    // bSilent: no pitch since the last call
    void GetStateFlags(bool& bSilent, bool& b2, bool& bNoteChanges, bool& b4, bool& b5);
    int GetState() const { return m_eState; }
    int GetOrder() const { return m_iOrder; }
    long GetHop() const { return (1L << m_iOrder) / m_iOverlap; }

    // Set by owners
    float m_fDeviationThreshold = 0.0f; // semitones that the pitch may scatter before it counts as a new note
    bool m_bIdentifyOnly = false, m_bCorrectionOff = false;
    bool m_bRatioOutput = false; // output 0 is the correction's ratio minus 1

protected:
    long FrameLength() const { return 1L << m_iOrder; }
    float MiddlePeak(float const* pFrame) const; // of the middle hop, for silence gates
    int NumChannels() const { return int(m_vFrames.size()); }
    float const* ChannelFrame(int iChannel) const { return m_vFrames[iChannel].data() + m_lStart; }

    float m_fMaxFrequency, m_fMinFrequency;
    CAlignedBuffer<float> m_Window;

private:
    enum ENoteFlag : unsigned { kAllowed = 1, kBypassed = 2 };
    struct TNote
    {
        long m_lOctave = -1, m_lNote = -1;
    };

    void SetNoteFlag(long lPitchClass, unsigned uFlag, bool bOn);
    void MakeWindow();
    void Emit(long lFrames, long& lWritten);
    void TakeResult(bool bPitch);
    float Smoothed(bool& bPitch, int& iChanged);
    void ClearHistories();
    void FillHistories();

    std::vector<float*> m_vInputs;
    std::array<float*, 5> m_apOutputs;
    std::vector<CAlignedBuffer<float>> m_vFrames; // by channel; the current frame moves through space for two
    CAlignedBuffer<float> m_Sum;
    int m_iOrder = 0, m_iOverlap = 16;
    eWindowMode m_eWindowMode = kHann;
    float m_fWindowWidth = 1.0f;
    long m_lStart = 0, m_lFill = 0; // where the frame starts in m_vFrames, and how much of it is filled

    CMedianFilter m_Pitches, m_Quantized;         // semitones; cycles per sample
    std::array<float, 12 * kOctaves> m_afNotes{}; // cycles per sample, from MIDI note 12 on
    std::array<unsigned, 12> m_auNoteFlags;
    float m_fGlideWeight = 1.0f, m_fStrength = 0.0f, m_fDeadzone;
    float m_fRaw = 0.0f, m_fTarget = 0.0f, m_fGlide = 0.0f, m_fDeviation = 0.0f;
    TNote m_LastQuantized, m_Identified{ 0, 0 };
    float m_fQuantizedDeviation = 0.0f, m_fIdentifiedRatio = 1.0f;
    EState m_eState = kNoPitch;
    bool m_bSilent = false, m_bNoteChanges = false;
};
}

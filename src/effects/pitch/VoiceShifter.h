#pragma once
#include "analysis/pitch/AKFPeriodicityAnalyzer.h"
#include "dsp/blocks/GrainCutter.h"
#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/filters/Biquad.h"
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/GrainPlayer.h"
#include "effects/pitch/PitchNote.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// Changes the pitch and the formants of a single voice: cuts a grain for each of its periods and plays the grains at a
// new pitch. Belongs to the audio thread, but for LastNote.
class CVoiceShifter : public CBasicFX
{
public:
    enum EParam : long {
        kPitch = 1, kFormant, // semitones
        kMix,                 // %
        kPitchMode,           // EPitchMode
        kBasePitch,           // semitones from A 2: the sung note that kRobotize plays at kPitch
        kTracking,            // % of the melody's intervals that remain
        kGlide, kGrainSize,   // ms; a grain size of 0 follows the pitch
        kKeepUnvoiced,        // sounds without a pitch keep their formants
        kFinePitch            // cents
    };
    enum EPitchMode : long { kTranspose, kRobotize, kQuantize };

    // One or two channels, of the inputs and the side chain together; else throws std::invalid_argument
    CVoiceShifter(float fFs, long lInputs, long lKeys, long lOutputs, CBasicFXHost* pHost, long lMaxFrames,
                  CAKF_Analyzer::akfMode eMode);

    long Coefficients(long lIndex, float fValue);
    void SetQuantizeMode() { m_ePitchMode = kQuantize; } // to the notes that the analyser allows
    void SetMix(float fShare);
    CAKF_Analyzer& GetAnalyzer() { return m_Analyzer; }
    CGrainCutter& GetCutter() { return m_Cutter; }

    long GetProcessDelay() override { return m_lLatency; }
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    TPitchNote LastNote() const { return m_LastNote; } // any thread

protected:
    // For effects that play earlier sound. pShifts: how many samples ago, 0 or below, for each control block. What is
    // set now is heard ShiftLead() samples later.
    virtual void MakeShifts(float* pShifts, long lBlocks) {}
    long ShiftLead() const { return m_Player.GetGrainLatency(); }
    void SetShifts(bool bOn) // false: a voice that isn't changed is played without grains
    {
        m_bShifts = bOn;
        SetMix(m_fMix);
    }
    CProcData const& Context() const { return m_ProcData; }

private:
    static constexpr long kPiece = 512;

    struct TChannel
    {
        TChannel(CProcData& procData, long lLatency);
        CBiquad m_HighPass;
        CDelayLine m_DryDelay;
        CAlignedBuffer<float> m_Sound{ kPiece }, m_Dry{ kPiece };
    };

    void SetPitch();
    long NextPiece() const;
    void ProcessPiece(TProcessInfo const& info, long lFrom, long lFrames);
    void MakePitches();
    float Glide(float fPitch, bool bPitch);

    CProcData m_ProcData;
    CAKF_PeriodicityAnalyzer m_Analyzer;
    CGrainCutter m_Cutter;
    CGrainPlayer m_Player;
    long m_lLatency;
    std::vector<std::unique_ptr<TChannel>> m_vChannels;
    CAlignedBuffer<float> m_Quantized, m_Pitches, m_States, m_Formants, m_Shifts; // by control block

    EPitchMode m_ePitchMode = kRobotize;
    float m_fSemitones = 0.0f, m_fFine = 0.0f;
    float m_fRatio = 1.0f, m_fTarget, m_fBase; // pitches in cycles per sample
    float m_fTracking = 0.0f;
    float m_fGlideWeight = 1.0f, m_fGliding = 0.0f; // 0: the next pitch is taken at once
    long m_lHeard = 0; // samples with a pitch since the reset, until they fill the analyser's frame
    float m_fPlayedPitch = 0.0f, m_fPlayedFormant = 1.0f; // in the current control block
    CGlide m_Formant{ 0, 1.0f }, m_Mix{ 0, 1.0f };
    float m_fMix = 1.0f, m_fFormant = 1.0f;
    bool m_bFresh = true, m_bShifts = false;
    TShared<TPitchNote> m_LastNote;
};
}

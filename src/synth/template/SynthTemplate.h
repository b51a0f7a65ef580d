#pragma once
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/oscillators/SineOsc.h"
#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "framework/Source.h"
#include "platform/Lanes.h"
#include "synth/SynthBackplane.h"
#include <array>

inline namespace vxdsp {

// The smallest complete instrument: sines with velocity, glide, unison, bend and pressure

// Control signals, a value per control block. With four voices side by side each has a lane, except
// in the first two lines, which are for all voices.
enum ETemplateLine : long {
    kLineBend, kLinePressure, kLineVelocity, kLineVoicePressure, kLinePitch, kLineFrequency, kLineSteps, kLineLevel,
    kNumLines
};

class CSynthTemplateVoice : public CSynthDefines
{
public:
    CSynthTemplateVoice(CProcData& procData, float* pControl, float* pAudio, int iOutputs, float* pfAngles);
    virtual ~CSynthTemplateVoice() = default;
    virtual long Shutdown(long lBlocks);

    void Start(float fPitch, float fVelocity, long lMode);
    void Stop(float fRelease) { m_Envelope.Stop(); }
    bool SetNoteDetune(float fSemitones, bool bAtOnce)
    {
        Set(m_Detune, fSemitones, bAtOnce);
        return true;
    }
    void SetPitchbend(float fSemitones) { Set(m_Bend, fSemitones, !GetSignal()); }
    void SetPressure(float f) { Set(m_Pressure, f, !GetSignal()); }
    void SetGlide(float fMilliseconds) { m_Pitch.SetTime(fMilliseconds); }
    void SetPan(float f) { m_Mixer.SetPanOffset(f); }
    bool GetSignal() const { return m_Envelope.GetStage() != CADSRrc::kIdle; }
    void Reset();
    void Process()
    {
        CSynthTemplateVoice* p = this;
        Process(1, 1, &p);
    }
    // Voices side by side; then there are four pointers in any case
    void Process(long lStride, long lCount, CSynthTemplateVoice** ppVoices);

private:
    template <class F> static void Group(long lStride, long lCount, CSynthTemplateVoice** ppVoices, F&& node);
    float* Line(long l) const { return m_pControl + l * m_lLineLength; }
    void Set(CSource& source, float f, bool bAtOnce)
    {
        source.SetValue(f, bAtOnce);
        m_bMoves.Exchange(true);
    }
    void ProcessSources(long lStride, long lCount, CSynthTemplateVoice** ppVoices);

    CProcData& m_ProcData;
    float* m_pControl;
    long m_lLineLength;
    CSource m_Velocity, m_Detune, m_Pitch, m_Bend, m_Pressure;
    CADSRrc m_Envelope;
    CSineOsc m_Osc;
    CMixer m_Mixer;
    // Between changes only the envelope moves
    TShared<bool> m_bMoves{ true };
    TFloat4 m_vStill = {}; // the sources' values while nothing moves: pitch, velocity, pressure
};

class CSynthTemplateBackplane : public CSynthBackplane
{
public:
    static constexpr long kVoices = 32;

    CSynthTemplateBackplane(CProcData& procData, long lOutputs);
    void Reset() override;
    void Setup() override {}
    void TickleMemory() override;
    void Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode) override;
    void Stop(long lVoice, float fRelease) override { m_aVoices[lVoice]->Stop(fRelease); }
    long Shutdown(long lVoice, long lBlocks) override { return m_aVoices[lVoice]->Shutdown(lBlocks); }
    bool SetNoteDetune(long lVoice, float f, bool bAtOnce) override
    {
        return m_aVoices[lVoice]->SetNoteDetune(f, bAtOnce);
    }
    void Process(float** ppIn, float** ppOut) override;
    void SetPitchbend(float f) override { m_Bend.SetValue(f, false); }
    void SetPressure(float f) override { m_Pressure.SetValue(f, false); }
    void SetVoicePitchbend(long lVoice, float f) override { m_aVoices[lVoice]->SetPitchbend(f); }
    void SetPolyPressure(long lVoice, float f) override { m_aVoices[lVoice]->SetPressure(f); }
    void SetExpression(float f) override { SetScalingByExpression(f); } // together with the volume

    void SetGlide(float fMilliseconds);
    void SetPolyVoiceSpread(float f);               // the first half of the voices to one side, the others to the other
    void SetMonoVoiceSpread(long lVoices, float f); // evenly from side to side

private:
    CAlignedBuffer<float> m_vControl, m_vAudio; // the first line of m_vAudio is the oscillators'
    long m_lControlLine, m_lAudioLine;
    CSource m_Bend, m_Pressure;
    std::array<std::unique_ptr<CSynthTemplateVoice>, kVoices> m_aVoices;
};

class CSynthTemplate : public CSynth
{
public:
    enum EParam : long {
        kVoices, kGlide, kUnison, kDetune, kTranspose, kTune, kMainLevel, kMidiMonoMode, kMonoModeBendRange
    };

    // Longer blocks are cut, so that a note sounds and costs the same however long the host's blocks are. A control
    // block stays whole at any sample rate, since times are counted in them.
    static constexpr float kControlTime = 0.0004f;
    static long Stretch(float fFs)
    {
        return std::max(32L, CProcData::ControlRateForFsAndTimeResolution(fFs, kControlTime));
    }

    CSynthTemplate(float fFs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames, long lVoices);
    void Coefficients(long lParam, float fValue);

private:
    CSynthTemplateBackplane& Backplane() { return static_cast<CSynthTemplateBackplane&>(*m_pBackplane); }
    void Spread();
};
}

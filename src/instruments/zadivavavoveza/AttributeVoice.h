#pragma once
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/oscillators/envelopes/ADSRrc.h"
#include "dsp/oscillators/modulation/PolyLfo.h"
#include "dsp/synthfilters/StateVarTV.h"
#include "framework/Source.h"
#include "instruments/zadivavavoveza/AttributeData.h"
#include "synth/Synth.h"
#include "synth/VoiceGroup.h"

inline namespace vxdsp {

// Buffers in which up to four voices render side by side: their control values, and their frames, are interleaved
class CAttributeLanes
{
public:
    enum EControl : long { kLevel, kPitch, kCutoff, kResonance, kFirstOwnControl, kControls = 20 };
    enum ESound : long { kLeft, kRight, kVoice, kFirstOwnSound, kSounds = 10 };

    explicit CAttributeLanes(CProcData const& procData)
        : m_lLine(4 * procData.m_lMaxFrames), m_Sounds(size_t(kSounds * m_lLine))
    {}
    float* Control(long l) { return m_aafControls[l]; }
    float* Sound(long l) { return m_Sounds.data() + l * m_lLine; }

private:
    float m_aafControls[kControls][4] = {};
    long m_lLine;
    CAlignedBuffer<float> m_Sounds;
};

// Base of both kinds of voices: pitch, envelopes, an LFO, a filter and the way out. Voices render one control block at
// a time, for which every parameter has one value from 0 to 10, in an array that all of them share.
class CZadivavavOvezaVoiceBase : public CSynthDefines
{
public:
    using TGroup = TVoiceGroup<CZadivavavOvezaVoiceBase>;

    CZadivavavOvezaVoiceBase(CProcData& procData, CAttributeLanes& lanes, float const* pParameters);
    virtual ~CZadivavavOvezaVoiceBase() = default;

    void Start(float fPitch, float fVelocity, long lMode);
    void Stop() { m_bStop = true; }
    void Shutdown(long lBlocks);
    void SetNoteDetune(float f, bool bAtOnce) { Set(m_Detune, f, bAtOnce); }
    void SetPitchbend(float f) { Set(m_Bend, f, !GetSignal()); }
    void SetPlace(float fPan, float fSpread) // fSpread: place in the unison, -1 to 1, which moves attributes
    {
        m_Out.SetPanOffset(fPan);
        m_fSpread = fSpread;
    }
    bool GetSignal() const { return m_bStart || m_aEnvelopes[0].GetStage() != CADSRrc::kIdle; }
    float GetVelocity() const { return m_fVelocity; }
    float GetSpread() const { return m_fSpread; }
    void Reset();

    void Control(long lLane);                // while the shared array holds this voice's parameters
    static void Render(TGroup const& group); // adds its sound to the lanes' left and right

protected:
    static constexpr long kEnvelopes = 3; // 0 is the amplitude

    // For a control block: runs the LFOs, sets oscillators, filter and level, and may move m_fPitch
    virtual void Aim() = 0;
    virtual void RenderOscillators(TGroup const& group) = 0; // for the whole group; called for its first voice
    virtual void ResetOscillators() = 0;
    virtual void StartOscillators() {}

    float Value(int i) const { return m_pParameters[i]; }
    void Put(long lControl, float f) { m_Lanes.Control(lControl)[m_lLane] = f; }
    // iFirst: number of the first parameter, as below
    void UseEnvelope(int iEnvelope, int iFirst)
    {
        m_aiEnvelopes[iEnvelope] = iFirst;
        m_lEnvelopes = std::max(m_lEnvelopes, iEnvelope + 1L);
    }
    void SetUpLfo(CPolyLfo& lfo, float* pOut, int iFirst, float* pRate);
    static float LfoRate(float f) { return 2.0f * f - 1.0f; }

    CProcData& m_ProcData;
    CAttributeLanes& m_Lanes;
    float m_fPitch = 0.0f; // semitones
    float m_afEnvelope[kEnvelopes] = {}, m_fLfo1 = 0.0f;
    float m_fCutoff = 0.0f, m_fResonance = 0.0f; // 0 to 1
    float m_fLevel = 1.0f;
    int m_iGlide = 0;
    bool m_bFromSilence = true; // whether the note starts while the voice is silent
    long m_lLane = 0;

private:
    static float Time(float fValue, float fLongest) // milliseconds
    {
        return fValue > 0.0f ? fLongest * (0.01f * fValue + 0.99f * fValue * fValue * fValue * fValue) : 0.0f;
    }
    void Set(CSource& source, float f, bool bAtOnce)
    {
        source.SetValue(f, bAtOnce);
        m_bPitchMoves = true;
    }
    void FindPitch();
    void RunEnvelopes();

    float const* m_pParameters;
    CSource m_Note, m_Detune, m_Bend;
    CADSRrc m_aEnvelopes[kEnvelopes];
    int m_aiEnvelopes[kEnvelopes] = {}; // their first parameters
    long m_lEnvelopes = 0;
    CStateVarTV m_Filter;
    CMixer m_Out;
    float m_fVelocity = 0.0f, m_fSpread = 0.0f;
    float m_afSustain[kEnvelopes] = { -1.0f, -1.0f, -1.0f }, m_fGlide = -1.0f, m_fMaster = 1.0f; // as last set
    float m_fNote = 0.0f; // the sum of the sources
    bool m_bPitchMoves = true;
    bool m_bStart = false, m_bStop = false;
};

// Name the parameters of an envelope, of which 1 is the amplitude, and of an LFO
void NameEnvelope(std::vector<TVoiceParameter>& v, int iFirst, int iEnvelope);
void NameLfo(std::vector<TVoiceParameter>& v, int iFirst, int iLfo);

// The FM voice and the analog one
std::vector<TVoiceParameter> FFMParameters();
std::vector<TVoiceParameter> AnalogParameters();
std::unique_ptr<CZadivavavOvezaVoiceBase> MakeVoiceFFM(CProcData& procData, CAttributeLanes& lanes,
                                                       float const* pParameters);
std::unique_ptr<CZadivavavOvezaVoiceBase> MakeVoiceAnalog(CProcData& procData, CAttributeLanes& lanes,
                                                          float const* pParameters);
}

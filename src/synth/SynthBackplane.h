#pragma once
#include "synth/Synth.h"
#include <bit>
#include <cstring>

inline namespace vxdsp {

// Owns an instrument's voices, which the synth names by their number, and keeps its MIDI controllers. Audio thread.
class CSynthBackplane : public CSynthDefines
{
public:
    CSynthBackplane(CProcData& procData, long lOutputs, long lAux)
        : m_pProcData(procData), m_lNumOutputs(lOutputs), m_lAuxCount(lAux)
    {
        m_alControllerRaw[7] = 16383;
        m_afController[7] = 1.0f;
        m_alControllerRaw[10] = 8192;
        m_afController[10] = 0.5f;
    }
    virtual ~CSynthBackplane() = default;

    virtual void Reset() = 0;
    virtual void Setup() = 0;
    virtual void TickleMemory() {}
    // fTuning: semitones from equal temperament; velocity 0 to 1. The voice is in use from here on.
    virtual void Start(CSynth::TEvent&, long lVoice, float fTuning, float fPitch, float fVelocity, long lMode)
    {
        Start(lVoice, fTuning, fPitch, fVelocity, lMode);
    }
    virtual void Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode) {}
    // Pitch from which the voice's next note glides, in semitones; kNoPitch: no glide
    virtual float GetGlideStart(long lVoice) const { return kNoPitch; }
    virtual void SetGlideStart(long lVoice, float fPitch) {}
    virtual void Stop(long lVoice, float fRelease) = 0; // fRelease: release velocity, -1 to 1
    // Answers above 0: the next note waits until the voice has faded out; 0: it needn't wait; below 0: the instrument
    // can't fade
    virtual long Shutdown(long lVoice, long lBlocks) { return -1; }
    virtual bool SetNoteDetune(long lVoice, float fSemitones, bool bAtOnce) { return false; }
    virtual void FirstVoiceOn(float fVelocity, long lKey) {}
    virtual void LastVoiceOff() {}
    virtual void AnyVoiceOn() {}
    virtual void AnyVoiceOff() {}
    virtual void AnyVoiceOn(float fVelocity, long lKey) { AnyVoiceOn(); }
    virtual void AnyVoiceOff(float fRelease) { AnyVoiceOff(); }
    virtual void Process(float** ppIn, float** ppOut) = 0; // the stretch in m_pProcData, into silent outputs
    virtual void OnMidiStart() {}
    virtual void OnMidiContinue() {}
    virtual void OnMidiStop() {}
    virtual void SetPitchbend(float fSemitones) {}
    virtual void SetPitchbendMod(float f) {} // -1 to 1
    virtual void OnMultiMonoChange(bool bOn) {}
    virtual void SetVoicePitchbend(long lVoice, float fSemitones) {}
    virtual void OnSetControlChange(long lController, float fValue) {}
    virtual void OnSetVoiceControlChange(long lVoice, long lController, float fValue) {}
    virtual void SetModWheel(float f) {}
    virtual void SetPressure(float f) {}
    virtual void SetPolyPressure(long lVoice, float f) {}
    virtual void SetExpression(float f) {}
    virtual void SetNRPN(long lNumber, long lValue) {}
    virtual void SetNRPN14(long lNumber, long lValue) {}
    // Buffers with several voices side by side

    // Repeats each value lRun times; the runs begin lStride apart
    virtual void SpreadBuffer(float* pBuffer, long lStride, long lRun, long lCount);
    virtual void CompressInterleavedBuffer(float* pBuffer, long lStride, long lLanes, long lFrames); // the lanes' sum
    virtual void CompressInterleavedBuffer(float* pFrom, float* pTo, long lStride, long lLanes, long lFrames);
    // Takes the first frame of each control block
    virtual void DownsampleBuffer(float* pFrom, float* pTo, long lChannels, long);

    void SetControlChange(long lController, long lValue);
    void SetControlChange(long lController, float fValue);
    void SetVoiceControlChange(long lVoice, long lController, long lValue);
    void ResetNRPN() { m_aNrpnSeen[0][0] = m_aNrpnSeen[0][1] = m_aNrpnSeen[1][0] = m_aNrpnSeen[1][1] = false; }
    void ResetMidiVolAndPanAndExpression();
    void SetMidiVol(float f);
    void SetMidiPan(float f) { m_fMidiPan = f; }
    void SetScalingByExpression(float f)
    {
        m_fExpressionScaling = f;
        UpdateOutputLevelScaling();
    }
    void UpdateOutputLevelScaling();
    void EnableMidiVol(bool b);
    void EnableMidiPan(bool b) { m_bMidiPan = b; }
    float GetGenericVoicePanOffset() const { return m_bMidiPan ? m_fMidiPan : 0.0f; }
    void ResetVoiceUsed()
    {
        for (bool& b : m_abVoiceInUse)
            b = false;
    }
    // In order. Looks at eight flags at once, because mostly few voices are in use.
    template <class F> void ForVoicesInUse(F&& f) const
    {
        static_assert(kMaxVoices % 8 == 0 && std::endian::native == std::endian::little);
        for (long v = 0; v < kMaxVoices; v += 8) {
            uint64_t u;
            std::memcpy(&u, m_abVoiceInUse + v, sizeof u);
            for (; u; u &= u - 1)
                f(v + std::countr_zero(u) / 8);
        }
    }
    long GetNumStackedVoices() const { return m_pSynth ? m_pSynth->UnisonSize() : 1; }
    int GetUnisonStackVoice(int iVoice, int iIndex) const
    {
        return m_pSynth ? m_pSynth->UnisonStackVoice(iVoice, iIndex) : -1;
    }

    // Beside MIDI's own 128
    static constexpr long kVelocity = 129, kPressure = 130, kPitchBend = 131, kNumControllers = 138;

    CProcData& m_pProcData;
    CSynth* m_pSynth = nullptr;
    // For the voice that is being started: how many cycles it is ahead of the first voice of its unison stack, unless
    // it already plays
    float m_fHeadStart = 0.0f;
    bool m_abVoiceInUse[kMaxVoices] = {};
    TShared<long> m_lNumVoicesInUse{ 0 };
    long m_lNumOutputs, m_lAuxCount;
    long m_lCurrentController = 0;
    long m_alControllerRaw[kNumControllers] = {}; // 14-bit values of the controllers with a fine part
    float m_afController[kNumControllers] = {};
    bool m_b14BitControllers = true; // 32 to 63 are the fine parts of 0 to 31
    // True: a controller returns to rest without anybody moving it, so parameters that follow it stay
    bool m_bGoesToRest = false;
    float m_fExpressionScaling = 1.0f, m_fMidiVolumeGain = 1.0f;

private:
    float FineValue(long lController) const { return float(m_alControllerRaw[lController]) * (1.0f / 16383.0f); }

    long m_lNrpnMsb = 0, m_lNrpnLsb = 0;
    // [0]: since the last coarse data, [1]: since the last fine data; each for the coarse and the fine number
    bool m_aNrpnSeen[2][2] = {};
    bool m_bMidiPan = true;
    TShared<bool> m_bMidiVolume{ true };
    float m_fMidiPan = 0.0f;
};
}

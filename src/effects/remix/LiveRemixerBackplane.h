#pragma once
#include "framework/Source.h"
#include "synth/SynthBackplane.h"

inline namespace vxdsp {

// Lets a synth's MIDI play controls instead of notes: pitch bend and pressure become smooth signals, and expression
// the plug-in's output gain
class CLiveRemixerBackplane final : public CSynthBackplane
{
public:
    CLiveRemixerBackplane(CProcData& procData, long lOutputs);

    void Reset() override;
    void Setup() override {}
    using CSynthBackplane::Start;
    void Start(long lVoice, float, float, float, long) override { m_abVoiceInUse[lVoice] = true; }
    void Stop(long, float) override {}
    long Shutdown(long, long) override { return 0; }
    void Process(float**, float**) override;
    void SetPitchbend(float fSemitones) override { m_Bend.SetValue(fSemitones, false); }
    void SetPressure(float f) override { m_Pressure.SetValue(f, false); }
    void OnSetControlChange(long lController, float fValue) override;

    // One value per control block
    float const* GetPitchbend() const { return m_vBend.data(); }
    float const* GetPressure() const { return m_vPressure.data(); }

private:
    CSource m_Bend, m_Pressure;
    CAlignedBuffer<float> m_vBend, m_vPressure;
};
}

#pragma once
#include "dsp/blocks/mixing/MixNtoM.h"
#include "platform/SpeakerLayouts.h"
#include <span>

inline namespace vxdsp {

// Carries the unprocessed signal of a reverb to its outputs: a map says which input feeds which output. Stereo goes to
// the speakers of its side, the middle ones get both at half level, and the LFE gets the left.
class CDryMixer : public CMixNtoM
{
public:
    CDryMixer(CProcData& procData, TAudioBusFormat eFormat, unsigned uInputs, unsigned uOutputs, bool& bUnused);

    void SetDryLevel(float fLevel);
    void SetMute(bool bMute);
    void SetChannelMask(std::span<int const> inputs);     // the input that feeds each output
    void SetChannelOffsets(std::span<float const> gains); // a trim for each output
    void SetLevel(float fLevel);                          // of all mapped routes; SetDryLevel and SetMute use it
    void Process() override;
    using CMixNtoM::Process;
    bool IsSilent() const { return m_bSilent; } // muted, and the fade has ended

private:
    static constexpr unsigned kBoth = ~0u;

    float m_fDryLevel = 0.0f;
    TShared<float> m_fMute{ 1.0f }; // 0 while muted
    std::vector<unsigned> m_vMap;
    std::vector<float> m_vOffsets;
    TShared<bool> m_bSilent{ false };
};
}

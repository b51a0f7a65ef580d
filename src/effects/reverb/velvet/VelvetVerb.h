#pragma once
#include "effects/reverb/velvet/EarlyReverb.h"
#include "effects/reverb/velvet/LateReverb.h"

inline namespace vxdsp {

// Early reflections and a tank, side by side. All of it belongs to the audio thread, and nothing clicks when it is set.
class CVelvetVerb
{
public:
    static constexpr long kMaxFrames = 256; // of one call

    struct TSettings
    {
        CEarlyReverb::TSettings m_Early;
        CLateReverb::TSettings m_Late;
        float m_fEarlyLevel = 1.0f, m_fLateLevel = 1.0f;     // gains
        float m_fEarlyWidth = 100.0f, m_fLateWidth = 100.0f; // %; above 100 like 100
        float m_fEarlyIntoLate = 0.0f;                       // gain
        float m_fBalance = 0.5f;                             // 0 early only, 0.5 both, 1 late only
    };

    explicit CVelvetVerb(float fFs, bool bMayDouble = true);
    void Set(const TSettings& settings);
    void SetDoubleRate(bool bOn) { m_Late.SetDoubleRate(bOn); } // of the tank
    void SetFreeze(bool bFreeze) { m_Late.SetFreeze(bFreeze); } // the tail stays; new sound joins it
    void Reset();
    void TickleMemory() const
    {
        m_Early.TickleMemory();
        m_Late.TickleMemory();
    }
    void Process(const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames); // in place too

private:
    CEarlyReverb m_Early;
    CLateReverb m_Late;
    CGlide m_IntoLate;
    CGlide m_EarlySame, m_EarlyCross, m_LateSame, m_LateCross; // gains to the same side, and to the other one
};
}

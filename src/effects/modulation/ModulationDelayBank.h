#pragma once
#include "effects/modulation/ModulationDelayChannel.h"
#include "effects/modulation/SurroundPhase.h"
#include "framework/ProcessInfo.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

// The channels of a modulated delay. Linked channels have the same rates, and phases that are spread over the speakers.
// Unlinked ones run freely at rates of their own: the left ones, the right ones, or a mix of both for speakers between.
class CModulationDelayBank
{
public:
    struct TRates // Hz
    {
        float m_fLfo1L = 0.0f, m_fLfo2L = 0.0f, m_fLfo1R = 0.0f, m_fLfo2R = 0.0f;
    };

    // pfAzimuths: degrees, one for every channel. Null: if there are more than two, unlinked channels take the
    // right-hand values.
    CModulationDelayBank(float fFs, long lChannels, long lMaxFrames, float fMaxDelayMs, bool bFine,
                         const CSurroundPhase& phase, float const* pfAzimuths);

    template <class F> void ForChannels(long lChannel, F&& f) // -1: all
    {
        for (long c = 0; c < GetNumChannels(); ++c)
            if (lChannel == -1 || c == lChannel)
                f(*m_vChannels[c]);
    }
    void SetParameter(ModulationDelay::TParaID eID, float fValue, long lChannel = -1);
    void SetRates(const TRates& rates, bool bLinked, long lPhaseMode); // an unknown mode keeps the last one
    void SetPhaseSpread(float fDegrees, long lRandomSeed);
    void SetAllpassFrequencies(float fLeft, float fRight);
    void FollowFirstChannel(long lChannels);

    void Reset();
    void BeginBlock(const TProcessInfo& info);
    void Process(float* pIn, float* pOut, long lChannel);

    long GetNumChannels() const { return long(m_vChannels.size()); }
    float GetPhaseSpread() const { return m_fPhaseSpread; }
    long GetRandomSeed() const { return m_Phase.GetRandomSeed(); }

private:
    void TakePhaseOffsets();
    float LeftShare(size_t c) const;

    CProcData m_ProcData; // one control value a sample
    CSurroundPhase m_Phase;
    float m_fPhaseSpread = 0.0f;
    bool m_bLinked = false;
    std::vector<std::unique_ptr<CModulationDelayChannel>> m_vChannels;
    std::vector<float> m_vPhaseOffset; // cycles
    std::vector<float> m_vLeftShare;   // 1 left, 0 right
};
}

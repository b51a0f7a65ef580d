#pragma once
#include "params/DEPDependency.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// Makes peaks narrower the more they boost or cut: the Q that is heard ("real Q") is the Q-Factor times a scale that
// depends on the gain. The Q-Factor follows when the heard Q is set, and when the coupling changes, so that the sound
// stays.
class CDEPGainQCoupling final : public CDEPDependency
{
public:
    CDEPGainQCoupling(CPlugInShell* pShell, long lSwitch, long lMode);
    void RegisterControlSet(long lGain, long lQFactor, long lRealQ); // does nothing if one is missing

    // The heard Q divided by the Q-Factor, for the values of the gain and of the coupling's two parameters
    static float QScale(float fGain, float fSwitch, float fMode)
    {
        return GetQScaleFromGainAndStrength(fGain, Strength(fSwitch, fMode), Asymmetry(fMode));
    }

    // fStrength: of the coupling, 0: none. fAsymmetry: factor of the strength for cuts.
    static float GetQScaleFromGainAndStrength(float fGain, float fStrength, float fAsymmetry);
    float GetQScaleFromGain(float fGain) const
    {
        return GetQScaleFromGainAndStrength(fGain, m_fStrength, m_fAsymmetry);
    }

    long FilterRequest(long lIndex, long lPosition, long lMode) override;
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;

private:
    struct TSet
    {
        int m_iGain, m_iQFactor, m_iRealQ; // indices for Watched
        float m_fMinQ;
    };
    static float Strength(float fSwitch, float fMode);
    static float Asymmetry(float fMode);
    TSet const* FindRealQ(long lIndex) const;
    float Value(int iWatched) const;
    void ReadStrength();

    int m_iSwitch, m_iMode;
    TShared<float> m_fStrength{ 0.0f }, m_fAsymmetry{ 1.0f };
    std::vector<TSet> m_vSets;
};
}

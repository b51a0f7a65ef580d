#pragma once
#include "params/DEPDependency.h"
#include "platform/Shared.h"

// Makes peaks narrower the more they boost or cut: the Q that is heard is the Q-Factor times a scale of the gain. When
// the heard Q is set, the Q-Factor follows; when the coupling changes, too, so that the sound stays.
class CDEPGainQCoupling final : public CDEPDependency
{
public:
    CDEPGainQCoupling(CPlugInShell* pShell, long lSwitch, long lMode);
    void RegisterControlSet(long lGain, long lQFactor, long lRealQ); // nothing, when one is missing

    // The heard Q over the Q-Factor, for the values of the gain and of the coupling's two parameters
    static float QScale(float fGain, float fSwitch, float fMode)
    {
        return GetQScaleFromGainAndStrength(fGain, Strength(fSwitch, fMode), Asymmetry(fMode));
    }

    // The strength is the mode's value; asymmetry is the factor for cuts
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
        int m_iGain, m_iQFactor, m_iRealQ; // numbers of what is watched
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

#pragma once
#include "params/DEPDependency.h"
#include "params/ScaleControllers.h"
#include "platform/Collections.h"
#include "platform/Shared.h"

inline namespace vxdsp {

// One control moves several parameters. At 0 each stands where people have left it, at 1 at the end of its range, at -1
// at the value 0, or as near to it as it goes. A parameter of both signs that was left at 0 stays there.
class CDEPGenericMacro : public CDEPDependency
{
public:
    CDEPGenericMacro(CPlugInShell* pShell, long lMacro);
    void RegisterClientControl(long lIndex);
    void ActivateClientControl(long lIndex, bool bActive);
    void RestrictClientRange(long lIndex, long lLow, long lHigh); // a negative end: as far as it goes
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;

protected:
    virtual void OnUpdateRequest(long lIndex, long lPosition) {} // a client was moved by something else

private:
    struct TClient
    {
        int m_iWatched;
        long m_lZero; // the position at which its value is 0
        TShared<long> m_lCentre, m_lLow, m_lHigh;
        TShared<long> m_lReference{ 0 }; // its position with the macro at 0; may lie beyond centre and ends
        // On which side of the centre people have left it; 0: at the centre, where it stays
        TShared<int> m_iSide{ 0 };
        TShared<bool> m_bActive{ true };
    };
    TClient* FindClient(long lIndex);
    void CalcReferencePos(TClient& client, long lPosition) const;

    std::vector<TClient> m_vClients;
    TShared<float> m_fMacro;
    TShared<bool> m_bMoves{ false }; // the macro moves its clients: their changes only follow
};

// For waveforms: moves them among their like, or, where the digital one is chosen, the number of its wave
class CDEPGenericMacroVela2Wave final : public CDEPGenericMacro
{
public:
    using CDEPGenericMacro::CDEPGenericMacro;

protected:
    void OnUpdateRequest(long lIndex, long lPosition) override;
};

// Keeps the mix of the oscillators inside its triangle and shows their levels
class CDEPOscMixTriangle final : public CDEPDependency
{
public:
    explicit CDEPOscMixTriangle(CPlugInShell* pShell);
    long FilterRequest(long lIndex, long lPosition, long lMode) override;
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    enum { kX, kY, kLevels };
};

// Tells the plug-in under a key whether one of several menus has a certain value, or the mode menu one of several
class CDEPSelectionAndModeBasedSwitch final : public CDEPDependency
{
public:
    CDEPSelectionAndModeBasedSwitch(CPlugInShell* pShell, std::vector<long> vSelections, float fValue, long lMode,
                                    std::vector<float> vModes, void const* pKey); // lMode -1: none
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    int m_iSelections, m_iMode = -1; // among the watched
    float m_fValue;
    std::vector<float> m_vModes;
    KolxRef<KolxObject const> m_pKey;
};

// Shows the time that the vector envelope takes back to the start of its loop
class CVela2Controls;
class CCTRLLoopSmooth final : public CCTRLPoly
{
public:
    CCTRLLoopSmooth(CCTRLDelegate* pDelegate, CVela2Controls const& controls);
    bool MapFaderPosToString(char* pBuffer, unsigned long uSize, long lPosition) override;
    bool MapStringToFaderPos(char const* pText, long& lPosition) override;

private:
    CVela2Controls const& m_Controls;
};
}

#pragma once
#include "effects/delay/MultiTapParams.h"
#include "framework/PlugInShell.h"
#include "params/GroupRules.h"
#include <array>

inline namespace vxdsp {

// While the taps are in time with the song, their times lie on a grid of notes that may swing: a time that is turned
// goes to the nearest position, and the positions stay when the tempo or the swing changes.
class CDEPTapQuantize final : public CDEPDependency
{
public:
    CDEPTapQuantize(CPlugInShell* pShell, float fBPM);
    long FilterRequest(long lIndex, long lPosition, long lMode) override;
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;
    void SetTempo(float fBPM); // called in OnCatchUp
    MultiTap::TGrid Grid() const { return MultiTap::GridOf(*m_pShell, m_fBPM); }
    bool IsSynced() const { return m_pShell->GetController(MultiTap::kSync)->GetPosition() > 0; }

private:
    void Snap(long lTap);                   // moves a time to the grid
    void FollowGrid(long lTap, long lMode); // updates a time after a change of the grid

    float m_fBPM;
};

// Knows the taps in use by time, and fills the menus that list them. A tap that is switched on is shown; one that is
// switched off goes back to its defaults.
class CDEPTapOrdering final : public CDEPDependency
{
public:
    explicit CDEPTapOrdering(CPlugInShell* pShell);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

    long Count() const { return m_lCount; }
    long TapAt(long lRank) const { return m_alTaps[lRank]; } // by time
    long RankOf(long lTap) const;                            // behind all others when it isn't in use

private:
    void Sort();
    void FillMenus();
    void SwitchedOn(long lTap, long lMode);
    void SwitchedOff(long lTap, long lMode);
    void Offer(long lTap, bool bOffer); // shows the tap's parameters to the host, or hides them

    // A user and automation may turn taps at once
    TShared<long> m_lCount{ 0 };
    std::array<TShared<long>, MultiTap::kTaps> m_alTaps{};
    std::array<bool, MultiTap::kTapSlots> m_abVisible{};      // parameters that the layout has
    std::array<TShared<bool>, MultiTap::kTaps> m_abOffered{}; // taps that the host knows
};

// One parameter of the tap that editors show. Without such a tap it can't be turned.
class CDEPTapVoiceSelect final : public CDEPVoiceSelect
{
public:
    CDEPTapVoiceSelect(CPlugInShell* pShell, int iParam);
    long FilterRequest(long lIndex, long lPosition, long lMode) override;
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;
    void PresetRequest(long lIndex, float fValue) override;

private:
    bool ShowsTap() const;
    int m_iProxy;
};

// Calls a function when a button that records taps is touched. bSong: by automation, not by hand.
class CDEPTapButtons final : public CDEPDependency
{
public:
    using TTouched = std::function<void(long lButton, bool bSong)>;
    CDEPTapButtons(CPlugInShell* pShell, TTouched touched);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    TTouched m_Touched;
};

// Switches a parameter on as soon as one of its knobs is turned by hand, but only once after a setting has left it off
class CDEPEnableUponEdit final : public CDEPDependency
{
public:
    CDEPEnableUponEdit(CPlugInShell* pShell, long lTarget, long lOff, long lOn, std::initializer_list<int> knobs);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    long m_lTarget, m_lOff, m_lOn;
    TShared<bool> m_bArmed{ true };
};
}

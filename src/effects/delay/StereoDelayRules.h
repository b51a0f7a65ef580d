#pragma once
#include "params/DEPDependency.h"
#include "platform/Shared.h"
#include <array>
#include <vector>

inline namespace vxdsp {

// Moves the parameters of the left and right side together and keeps their distance, while one of two switches is on
// but not both. A change while they aren't linked, and every release of the mouse, sets the distance anew. Automation
// moves each by itself: the host has recorded both.
class CDEPStereoLink final : public CDEPDependency
{
public:
    CDEPStereoLink(CPlugInShell* pShell, long lSwitch, long lInverter);
    void RegisterCtrlPair(long lLeft, long lRight);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;
    bool MouseRequest(long lIndex, bool bDown) override;

private:
    enum { kSwitch, kInverter, kFirstPair };

    bool IsLinked() const { return (WatchedPosition(kSwitch) != 0) != (WatchedPosition(kInverter) != 0); }
    int Partner(long lIndex) const; // -1: it has none
    static bool IsRight(int iWatched) { return (iWatched - kFirstPair) % 2 == 1; }
    // The right value minus the left one
    TShared<long>& Distance(int iWatched) { return m_vDistances[size_t(iWatched - kFirstPair) / 2]; }
    void Measure(int iPartner);

    std::vector<TShared<long>> m_vDistances;
    // A bit for each that is held with its partner, also if the song parts them meanwhile
    TShared<uint64_t> m_uHeld{ 0 };
};

// A menu of ready-made routings for two delays. A choice sets the inputs, phases and shares of the feedback and keeps
// the feedback's sum. Parameters that match no routing show as "Customized".
class CDEPRoutingPreset final : public CDEPDependency
{
public:
    enum { kMenu, kLeftInput, kRightInput, kFirstAmount, kFirstPhase = kFirstAmount + 4, kNumParams = kFirstPhase + 4 };

    // Amounts and phases: of the left feedback, left to right, right to left, the right feedback
    CDEPRoutingPreset(CPlugInShell* pShell, std::array<long, kNumParams> const& aIndices);
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override;

private:
    void Apply(long lPreset, EventSource eSource);
    long Recognise() const;
    float Value(int i) const;

    TShared<float> m_fSum{ 0.0f }; // of the amounts
};
}

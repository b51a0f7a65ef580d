#pragma once
#include "instruments/organ/OrganTables.h"
#include "params/CTRLController.h"
#include "platform/Shared.h"

inline namespace vxdsp {

class COrgan;
class CPlugInShell;

// The registrations behind the preset keys, and what the parameters that choose, change and mix them do to each other.
// The chosen preset is the value of its parameter; the registration that sounds is always the one that is stored for
// it. Any thread.
class COrganPresets
{
public:
    static constexpr long kBFlat = 10, kB = 11, kMorphed = 12; // C# is 1, none is 0

    // bSimple: when drawbars are moved, the preset "Morph" and the one at the morph's fader are kept equal
    COrganPresets(CPlugInShell& shell, COrgan& organ, bool bSimple);

    void ControlChange(long lParam);
    long Chosen(long lManual) const;
    bool Morphs() const { return m_bMorphs; } // whether the morph moves the drawbars now
    bool IsSimple() const { return m_bSimple; }
    long Position(long lManual, long lPreset, long lDrawbar) const { return m_aPositions[lManual][lPreset][lDrawbar]; }
    void ForgetStep() { m_lStep = 0; } // the next move of the morph chooses a preset in any case
    void SetPosition(long lManual, long lPreset, long lDrawbar, long lPosition);

private:
    void MoveDrawbar(long lManual, long lDrawbar, long lPosition);
    void KeepMorph();
    void Copy(long lFrom, long lTo); // upper manual
    void Show(long lManual, long lShownManual, long lPreset, long lMode);
    void ShowDrawbars(); // shows the presets that the drawbars change
    void Cancel(long lManual);
    void Save();
    void Morph();
    void Put(long lParam, float fValue, long lMode = CCTRLController::kModeHost);

    CPlugInShell& m_Shell;
    COrgan& m_Organ;
    const bool m_bSimple;
    TShared<char> m_aPositions[2][organ::kPresets][organ::kDrawbars];
    TShared<bool> m_bMorphs{ false };
    TShared<long> m_lStep{ 0 };
};
}

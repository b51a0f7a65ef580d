#include "instruments/organ/OrganPresets.h"
#include "framework/PlugInShell.h"
#include "instruments/organ/Organ.h"
#include "instruments/organ/OrganParams.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace organ;
using C = CCTRLController;

static constexpr long kQuietly = C::kSnap | C::kFilter; // only what people see
static constexpr long kPresetParams[] = { kUpperPreset, kLowerPreset }, kBars[] = { kUpperDrawbars, kLowerDrawbars };

COrganPresets::COrganPresets(CPlugInShell& shell, COrgan& organ, bool bSimple)
    : m_Shell(shell), m_Organ(organ), m_bSimple(bSimple)
{
    const TPresets factory = FactoryPresets(bSimple);
    for (long m = 0; m < 2; ++m)
        for (long p = 0; p < kPresets; ++p)
            std::copy_n(factory.m_aPositions[m][p], kDrawbars, m_aPositions[m][p]);
    Copy(kB, kMorphed); // where the morph begins
}

void COrganPresets::SetPosition(long lManual, long lPreset, long lDrawbar, long lPosition)
{
    m_aPositions[lManual][lPreset][lDrawbar] = char(std::clamp(lPosition, 0L, 8L));
}

void COrganPresets::Put(long lParam, float fValue, long lMode)
{
    if (C* const p = m_Shell.GetController(int(lParam)); p && !p->CheckFlag(C::kFlagFixed))
        p->SetValue(fValue, lMode);
}

long COrganPresets::Chosen(long lManual) const { return long(m_Shell.CtrlValue(kPresetParams[lManual])); }

void COrganPresets::Copy(long lFrom, long lTo)
{
    if (lTo >= 0 && lTo < kPresets)
        std::copy_n(m_aPositions[kUpper][lFrom], kDrawbars, m_aPositions[kUpper][lTo]);
}

void COrganPresets::Show(long lManual, long lShownManual, long lPreset, long lMode)
{
    for (long d = 0; d < kDrawbars; ++d)
        Put(kBars[lManual] + d, float(lPreset > 0 ? Position(lShownManual, lPreset, d) : 0), lMode);
}

void COrganPresets::ShowDrawbars()
{
    const bool bBKeys = m_Shell.CtrlValue(kDrawbarAffects) != 0.0f;
    Show(kUpper, kUpper, bBKeys ? kBFlat : Chosen(kUpper), kQuietly);
    Show(kLower, bBKeys ? kUpper : kLower, bBKeys ? kB : Chosen(kLower), kQuietly);
}

void COrganPresets::MoveDrawbar(long lManual, long lDrawbar, long lPosition)
{
    if (m_Shell.CtrlValue(kDrawbarAffects) != 0.0f) // both sets of drawbars are the upper manual's
        return SetPosition(kUpper, lManual == kUpper ? kBFlat : kB, lDrawbar, lPosition);
    const long lPreset = Chosen(lManual);
    if (lPreset == 0 || Position(lManual, lPreset, lDrawbar) == lPosition)
        return; // no preset is chosen, or nobody moved the drawbar: it shows the chosen one
    SetPosition(lManual, lPreset, lDrawbar, lPosition);
    if (lManual == kUpper && m_bSimple && !m_bMorphs && !m_Shell.SettingOperation())
        KeepMorph();
}

// Keeps the preset "Morph" equal to the one at the morph's fader. If drawbars are moved while the fader stands beside a
// preset, the fader goes there; halfway between two presets it changes neither.
void COrganPresets::KeepMorph()
{
    constexpr float kStep = 0.005f, kBeside = 0.4f; // parts of the way to the next preset; kStep: one of the fader's
    const float fRange = m_Shell.CtrlValue(kMorphRange), fPlace = float(kB) - m_Shell.CtrlValue(kMorph) * fRange;
    const long lPlace = std::lround(fPlace), lChosen = Chosen(kUpper);
    const float fAway = std::abs(fPlace - float(lPlace));
    if (lChosen == lPlace && fAway < kStep)
        Copy(lPlace, kMorphed);
    if (lChosen != kMorphed || fAway > kBeside)
        return;
    Copy(kMorphed, lPlace);
    C* const p = m_Shell.GetController(kMorph);
    p->SetFaderPosition(long(float((p->GetMaxPosition() + 1) * (kB - lPlace)) / fRange + 0.5f), kQuietly);
}

void COrganPresets::Cancel(long lManual)
{
    const long lButton = lManual == kUpper ? kUpperCancel : kLowerCancel;
    if (m_Shell.CtrlValue(lButton) != 1.0f)
        return;
    if (!m_Organ.IsPresetKeyHeld(lManual))
        Put(kPresetParams[lManual], 0.0f);
    if (!m_Organ.IsCancelKeyHeld(lManual))
        Put(lButton, 0.0f);
}

void COrganPresets::Save()
{
    if (const long lTo = long(m_Shell.CtrlValue(kSaveMorphTo))) {
        Copy(Chosen(kUpper), lTo);
        if (m_Shell.CtrlValue(kDrawbarAffects) != 0.0f)
            ShowDrawbars();                  // the drawbars may change this preset
        m_Shell.SetAutomationReports(false); // the button returns by itself
        Put(kSaveMorphTo, 0.0f, kQuietly);
        m_Shell.SetAutomationReports(true);
    }
}

// From the B key downwards: through the presets one by one, or gliding from one to the next
void COrganPresets::Morph()
{
    const float fMorph = m_Shell.CtrlValue(kMorph), fRange = m_Shell.CtrlValue(kMorphRange);
    // Drawbars of the B keys don't show a gliding registration
    const bool bSteps = m_Shell.CtrlValue(kMorphMode) != 0.0f || m_Shell.CtrlValue(kDrawbarAffects) != 0.0f;
    if (fRange == 0.0f)
        return;
    m_bMorphs = true; // the drawbars aren't moved by hand
    if (fMorph == 0.0f)
        Put(kUpperPreset, kB);
    else if (!bSteps && Chosen(kUpper) != kMorphed)
        Put(kUpperPreset, kMorphed);
    const float fPlace = float(kB) - fMorph * fRange;
    if (bSteps) {
        if (const long lPreset = long(fPlace + 0.5f); m_lStep.Exchange(lPreset) != lPreset)
            Put(kUpperPreset, float(lPreset), C::kModeRule);
    } else {
        m_lStep = 0;
        const long p = std::clamp(long(fPlace), 1L, kB - 1);
        for (long d = 0; d < kDrawbars; ++d) {
            const float a = float(Position(kUpper, p, d)), b = float(Position(kUpper, p + 1, d));
            Put(kUpperDrawbars + d, float(long(a + (fPlace - float(p)) * (b - a) + 0.5f)), C::kModeRule);
        }
    }
    m_bMorphs = false;
}

void COrganPresets::ControlChange(long lParam)
{
    const bool bBKeys = m_Shell.CtrlValue(kDrawbarAffects) != 0.0f;
    switch (lParam) {
    case kUpperCancel: return Cancel(kUpper);
    case kLowerCancel: return Cancel(kLower);
    case kUpperPreset:
    case kLowerPreset: {
        const long lManual = lParam == kUpperPreset ? kUpper : kLower;
        if (!bBKeys)
            Show(lManual, lManual, Chosen(lManual), C::kModeRule);
        return;
    }
    case kMorphMode:
        if (bBKeys)
            Put(kMorphMode, 1.0f);
        return;
    case kSaveMorphTo: return Save();
    case kMorph: return Morph();
    case kDrawbarAffects:
        if (bBKeys)
            Put(kMorphMode, 1.0f);
        return ShowDrawbars();
    default: break;
    }
    for (const long m : { kUpper, kLower })
        if (const long d = lParam - kBars[m]; d >= 0 && d < kDrawbars)
            MoveDrawbar(m, d, long(m_Shell.CtrlValue(lParam)));
}
}

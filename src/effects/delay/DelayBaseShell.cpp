/*
 * Keeps the time parameters of delay plug-ins in step with the song's tempo. A tempo change or a
 * loaded setting only raises a flag; OnCatchUp takes it and passes the current tempo to the sync
 * rules that AddTimeRules made.
 */
#include "effects/delay/DelayBaseShell.h"
#include "params/GroupRules.h"

inline namespace vxdsp {

CDelayBaseShell::CDelayBaseShell(char const* pName, char const* pShortName, EPlugInID eID, char const* pPath,
                                 long lSubID)
    : CPlugInShell(pName, pShortName, nullptr, lSubID)
{
    SetPluginInfo(eID, kHasEditor, pPath, nullptr);
}

void CDelayBaseShell::AddTimeRules(TTimeParams const& p)
{
    m_bNewTempo.Exchange(true); // the host may have told the tempo already
    NewDependency(
        std::make_unique<CDEPDelaySyncTime>(this, p.m_iSync, p.m_iNote, p.m_iDeviation, p.m_iTime, float(m_fBPM)));
    for (int iValue : { p.m_iNote, p.m_iTime })
        if (p.m_iHalve >= 0) // notes move by 3 menu entries, milliseconds by a factor of 2
            NewDependency(std::make_unique<CDEPDoubleHalveValue>(
                this, iValue, p.m_iHalve, p.m_iDouble, iValue == p.m_iNote ? 3 : 0, p.m_iSync, iValue == p.m_iTime));
    NewDependency(std::make_unique<CDEPDelayPseudoTime>(this, p.m_iSync, p.m_iNote, p.m_iDeviation, p.m_iLength));
}

float CDelayBaseShell::DelayTime(TTimeParams const& p) const
{
    // A synced time still has to be divided by the tempo: 60000 ms at 1 beat a minute are 500 ms
    // at 120.
    return CtrlValue(p.m_iSync) != 0.0f ? float(DelayOfNote(CtrlValue(p.m_iNote), CtrlValue(p.m_iDeviation)))
                                        : CtrlValue(p.m_iTime);
}

template <class F> void CDelayBaseShell::ForEachTimeRule(F&& f)
{
    // The list also holds rules of other kinds, which the cast leaves out.
    for (int i = 0; i < GetNumDependencies(); ++i)
        if (auto* const pRule = dynamic_cast<CDEPDelaySyncTime*>(GetDependency(i)))
            f(*pRule);
}

void CDelayBaseShell::UpdateTimesAfterLoad()
{
    ForEachTimeRule([](CDEPDelaySyncTime& rule) { rule.UpdateAfterSettingLoad(); });
}

bool CDelayBaseShell::IsOldSetting(void const* pBlob, long lSize, long lCount)
{
    // The header is read only after the compatibility check has passed. With an lCount of 14, a
    // setting of 12 parameters is old.
    return CheckCompatibility(pBlob, lSize, nullptr) &&
           CStoredSetting::FromOutside(*this, pBlob, lSize).Header().count < lCount;
}

// The times in a setting belong to the tempo at which it was saved
bool CDelayBaseShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    m_bNewTempo.Exchange(true);
    if (!CPlugInShell::OnSetSettings(pBlob, lSize, lFlags))
        return false;
    // Raised only for a setting that was accepted, so a failed load does not count as one.
    m_bLoaded = true;
    return true;
}

void CDelayBaseShell::OnCatchUp()
{
    if (!m_bNewTempo.Take())
        return;
    // The tempo is read here and not where the flag was raised, so several changes in between end
    // in one update to the latest. TempoShown comes after the rules and finds the parameters
    // updated.
    ForEachTimeRule([this](CDEPDelaySyncTime& rule) { rule.UpdateBPM(m_fBPM); });
    TempoShown();
}
}

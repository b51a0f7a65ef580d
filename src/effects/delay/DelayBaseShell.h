#pragma once
#include "effects/delay/DelayTimeRules.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

// Base of most plug-ins whose delays follow the song's tempo
class CDelayBaseShell : public CPlugInShell
{
public:
    bool SupportsEditorViewControllers() override { return true; }
    void OnBPMChange(float) override { m_bNewTempo.Exchange(true); }
    void OnCatchUp() override;
    using CPlugInShell::OnSetSettings;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

protected:
    static constexpr long kEchoSubID = 33; // Echo shares its identifier with the tape delay

    CDelayBaseShell(char const* pName, char const* pShortName, EPlugInID eID, char const* pPath, long lSubID = 0);

    // Indices of the parameters of one delay's time; the buttons may be missing (-1)
    struct TTimeParams
    {
        int m_iSync, m_iNote, m_iDeviation, m_iTime, m_iHalve, m_iDouble, m_iLength;
    };
    void AddTimeRules(TTimeParams const& params);
    // In ms; while synced, in ms at 1 beat a minute
    float DelayTime(TTimeParams const& params) const;
    void UpdateTimesAfterLoad();
    // Whether an earlier version of this plug-in wrote the setting, with fewer parameters than lCount
    bool IsOldSetting(void const* pBlob, long lSize, long lCount);
    virtual void TempoShown() {} // called when the parameters follow a new tempo
    // The audio thread's, for ControllerChange: a setting was loaded. In a glide to its time, old echoes would chirp.
    bool TakeLoaded() { return m_bLoaded.Take(); }

private:
    template <class F> void ForEachTimeRule(F&& f);

    TShared<bool> m_bNewTempo{ false }, m_bLoaded{ false };
};
}

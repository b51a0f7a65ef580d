/*
 * Checks that MIDI targets in three plug-ins learn a knob, fall back when learning brings nothing,
 * and take the host's word for the knob when a setting is loaded. For each plug-in the test looks
 * for a target that can learn, drives it through the learn modes while it moves the clock on, then
 * saves the setting and loads it into a second instance. The host of that instance answers from
 * inside the automation call, so instance and host have to be connected before the setting goes
 * in.
 */
#include "midi/scripts/Scripted.h"
#include "params/CTRLMIDICtrlSelect.h"
#include <doctest/doctest.h>

CPlugInShell* NewInstanceCMidiJavaScriptShell();
CPlugInShell* NewInstanceCMidiModifierShell();
CPlugInShell* NewInstanceCMidiModulationShell();

using S = CCTRLMIDICtrlSelect;

// Its knobs have other numbers than when the song was saved, and it says so at once
struct TQuickHost : CTestHost
{
    long NotifyAutomation(long, TAutoCallbackHint eHint, long lValue, EventSource) override
    {
        constexpr int kTargetFromSetting = 20;
        // The answer comes within the call, while the plug-in is still loading, so m_pPlugIn must
        // be set by then.
        if (int(eHint) == kTargetFromSetting)
            m_pPlugIn->SetFaderEventDict(int(lValue), Knob(99).Get());
        return 0;
    }
    CPlugInShell* m_pPlugIn = nullptr;
};

TEST_CASE("Targets learn a knob, keep it when nothing else is learned, and find it again in a loaded song")
{
    for (auto pCreate :
         { NewInstanceCMidiJavaScriptShell, NewInstanceCMidiModifierShell, NewInstanceCMidiModulationShell }) {
        const auto make = [&] {
            auto p = std::make_unique<CTestPlugIn>(pCreate(), 0);
            if (auto* const pScripts = dynamic_cast<CMidiScriptsBaseShell*>(p->m_pPlugIn.get()))
                pScripts->TakeScript("var PluginParameters = [{ name: 'To', type: 'target' }]", [](char const*) {});
            return p;
        };
        const auto pUsed = make();
        CPlugInShell& used = **pUsed;
        CAPTURE(int(used.GetPlugInID()));
        int iTarget = 0;
        long lPosition;
        // The cast gives null for a controller of another type, so the search goes on until a
        // target accepts kLearnParameter.
        for (S* p = nullptr; !p || !p->MapValueToFaderPos(S::kLearnParameter, lPosition);)
            p = dynamic_cast<S*>(used.GetController(++iTarget));
        const auto choose = [&](float fValue) {
            used.GetController(iTarget)->SetValue(fValue, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
        };
        const auto wait = [&] {
            MainLoop::Advance(21.0);
            used.Idle();
            used.IdleTick();
            return used.CtrlValue(iTarget);
        };
        // With two learn modes in a row, the target must still go back to kPitchBend and not to
        // the first of the two.
        choose(S::kPitchBend);
        choose(S::kLearnMIDI);
        choose(S::kLearnParameter);
        for (int i = 0; i < 3; ++i)
            CHECK(wait() == S::kPitchBend);
        choose(S::kLearnParameter);
        choose(S::kLearnMIDI);
        for (int i = 0; i < 3; ++i)
            CHECK(wait() == S::kPitchBend);

        choose(S::kLearnParameter);
        used.SetFaderEventDict(0, Knob(7).Get());
        CHECK(used.CtrlValue(iTarget) == S::kLearned);
        choose(S::kLearnParameter);
        CHECK(wait() == S::kLearned);

        const std::vector<char> v = SettingOf(used);
        TQuickHost host;
        const auto pLoaded = make();
        host.m_pPlugIn = pLoaded->m_pPlugIn.get();
        (*pLoaded)->SetHost(&host);
        REQUIRE((*pLoaded)->SetSettings(v.data(), long(v.size()), 0, nullptr) == 0);
        CHECK((*pLoaded)->CtrlValue(iTarget) == S::kLearned);
        // 99 instead of the saved 7 shows that the host's answer has replaced the number from the
        // song.
        CHECK(NumberInDict((*pLoaded)->GetFaderEventDict(0), "FaderEventCtrlIndex", -1) == 99);
    }
}

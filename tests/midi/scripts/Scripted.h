#pragma once
#include "EditorUser.h"
#include "framework/TestHost.h"
#include "midi/scripts/editor/ScriptEditor.h"
#include "midi/scripts/javascript/MidiJavaScriptShell.h"
#include "platform/Collections.h"
#include "platform/MainLoop.h"
#include <cstdio>

constexpr int kFirst = CMidiScriptsBaseShell::kFirstScriptController; // the script's own parameters

// On a busy machine a short script may take long, and would be stopped
inline const double kPatience = CScriptEngine::s_dPatience = 10.0;

// The plug-in with a script, and what its console shows
class CScripted : public CTestPlugIn
{
public:
    explicit CScripted(std::string const& sScript = "", long lMaxFrames = 512)
        : CTestPlugIn(new CMidiJavaScriptShell, 0, 48000.0f, lMaxFrames)
    {
        Shell().OpenScriptInEditor(Shell().GetScript());
        if (!sScript.empty())
            Shell().UpdateFromScript(sScript, false);
    }
    CMidiJavaScriptShell& Shell() { return static_cast<CMidiJavaScriptShell&>(*m_pPlugIn); }

    void Idle()
    {
        m_pPlugIn->Idle();
        MainLoop::Advance(0.05);
    }
    std::string Console()
    {
        Idle();
        return UTF8FromUTF16(View()->consoleTextView->string());
    }
    JavaScriptMIDIViewController* View()
    {
        return dynamic_cast<JavaScriptMIDIViewController*>(
            static_cast<KitWindowDelegate*>(m_Host2.m_pLastWindow->delegate));
    }

    void Send(long lTime, uint8_t uStatus, int iData1, int iData2)
    {
        CMidiEvent<ZeroExtension> event(lTime, uStatus, iData1, iData2);
        m_pPlugIn->MidiEvent(&event);
    }
    // The events since the last call, as "time:kind channel data1 data2 "
    std::string Sent()
    {
        std::string s;
        for (auto const& e : m_pEventSink->m_vEvents) {
            char ac[64];
            std::snprintf(ac, sizeof ac, "%ld:%X%d,%d,%d ", e.m_lTime, e.Kind() >> 4, e.Channel() + 1, e.GetData1(),
                          e.Kind() == 0xC0 || e.Kind() == 0xD0 ? 0 : e.GetData2());
            s += ac;
        }
        m_pEventSink->m_vEvents.clear();
        return s;
    }

    CTestEditorHost m_Host2;
};

inline bool Has(std::string const& sText, char const* pPart) { return sText.find(pPart) != std::string::npos; }

// A knob of another plug-in, as hosts describe it
inline KolxRef<__KolxDictionary> Knob(int iNumber)
{
    auto pKnob = KolxAdopt(__KolxDictionary::CreateMutable());
    pKnob->Put("FaderEventID", KolxNumberWithInt(0x42));
    pKnob->Put("FaderEventCtrlIndex", KolxNumberWithInt(iNumber));
    pKnob->Put("plugName", KolxStringCreate("Synth"));
    pKnob->Put("ctrlName", KolxStringCreate("Cutoff"));
    return pKnob;
}

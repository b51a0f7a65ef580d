/*
 * Edits and plays one plug-in instance for the tests. Edits go through an editor part as commands,
 * notes are queued for the next block, and rendered blocks come back as one line of text. Send
 * counts from m_lPosition, which rendering moves on, so an event has to be sent before the block
 * it belongs to is played.
 */
#pragma once
#include "framework/TestHost.h"
#include "midi/scriptedinstrument/editor/EditorPart.h"
#include <cstdio>
#include <sstream>

// The plug-in, with someone who edits and plays it
class CScriptedInstrument : public CTestPlugIn
{
public:
    using CShell = CMidiGenericScriptedInstrumentShell;
    CScriptedInstrument() : CTestPlugIn(new CShell, 0) {}
    CShell& Shell() { return static_cast<CShell&>(*m_pPlugIn); }
    GenericScriptedInstrument& Model() { return Shell().GetInstrument(); }

    // Pointers go as they are, of values the address
    template <class... TArgs> bool Do(CShell::GenericInstrumentSetting eSetting, TArgs... args)
    {
        // A new part for each command, so no state of an editor carries over to the next edit.
        CInstrumentEditorPart editor;
        editor.shell = &Shell();
        return editor.Tell(eSetting, args...);
    }

    std::string Text()
    {
        std::ostringstream text;
        Do(CShell::SavePresetText, nullptr, &text);
        return text.str();
    }
    std::vector<char> Setting() { return SettingOf(*m_pPlugIn); }

    void Send(long lTime, uint8_t uStatus, int iData1, int iData2, int iArticulation = 0) // within the next block
    {
        CMidiEvent<ZeroExtension> event(m_lPosition + lTime, uStatus, iData1, iData2);
        event.articulation = uint8_t(iArticulation);
        m_pPlugIn->MidiEvent(&event);
    }
    // What comes out of so many blocks, as "time:kind pitch,velocity/articulation "
    std::string Play(int iBlocks = 1)
    {
        const long lStart = m_lPosition;
        // Events of earlier blocks go, and times count from here: what was sent at 24 reads "24:".
        m_pEventSink->m_vEvents.clear();
        for (int i = 0; i < iBlocks; ++i)
            Run(480);
        std::string s;
        for (auto const& e : m_pEventSink->m_vEvents) {
            char ac[64];
            std::snprintf(ac, sizeof ac, "%ld:%X %d,%d/%d ", e.m_lTime - lStart, e.Kind() >> 4, e.GetData1(),
                          e.GetData2(), e.articulation);
            s += ac;
        }
        return s;
    }
};

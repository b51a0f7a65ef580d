#include "host/TemporaryFolder.h"
#include "framework/PlugInShell.h"
#include "platform/FileRef.h"
#include "platform/Host.h"
#include "../../host/Arguments.h"
#include "../../host/Commands.h"
#include "../../host/MidiFile.h"
#include "../../host/PlugInCatalogue.h"
#include <doctest/doctest.h>
#include <algorithm>

enum : long { kTranspose = 1, kFile };
static constexpr TParamEntry kFileEntries[] = { { "None", 0.0f }, { "Load…", 1.0f } };
static constexpr TParamRow kParams[] = {
    { kTranspose, EParamKind::Linear, "Transpose", "Transp", "s", -12.0f, 12.0f, 24, 0.0f },
    { kFile, EParamKind::Menu, "File", "File", "", 0.0f, 0.0f, 0, 0.0f, "%f", { .sharedMenu = kFileEntries } },
};

// Shifts what it hears, and takes as its velocity how long a file is
class CShifter final : public CPlugInShell
{
public:
    CShifter() : CPlugInShell("Shifter", nullptr, nullptr, 0) { SetPluginInfo(EPlugInID(1), kMidiEffect, "", nullptr); }
    tIOConfig const* const* GetIOConfigList() const override { return s_aptNone; }
    long OnSetup() override
    {
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    long GetNumControllers() const override { return 3; }
    void OnReset() override {}
    void ControlChange(long lIndex) override
    {
        if (lIndex != kFile || CtrlGetFaderPosIntern(kFile) == 0)
            return;
        CtrlSetValue(kFile, 0.0f);
        if (CFileRef file; GetHost()->OpenFileDialog(0, 0, "Load", nullptr, nullptr, &file))
            m_iVelocity = int(ReadWholeFile(file).size());
    }
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        m_vEvents.push_back(*pEvent);
        return 0;
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        for (CMidiEvent<ZeroExtension>& event : m_vEvents) {
            event.SetData1(event.GetData1() + int(CtrlValue(kTranspose)));
            if (m_iVelocity && event.Kind() == 0x90)
                event.value = event._M1toM2Data(m_iVelocity);
            pInfo->m_pEventSink->MidiEvent(&event);
        }
        m_vEvents.clear();
    }

private:
    static constexpr tIOConfig kNone = { 1, 0, {}, 0, {} };
    static constexpr tIOConfig const* const s_aptNone[] = { &kNone, nullptr };
    int m_iVelocity = 0;
    std::vector<CMidiEvent<ZeroExtension>> m_vEvents;
};

TEST_CASE("vxhost writes what a MIDI effect sends, while its parameters change and its dialogs are answered")
{
    const TFolder folder;
    const std::string sOut = (folder.m_Path / "out.mid").string(), sFile = (folder.m_Path / "file").string();
    std::ofstream(sFile) << std::string(77, 'x');
    TPlugInEntry entry;
    entry.m_sName = "Shifter";
    entry.m_pFactory = []() -> CPlugInShell* { return new CShifter; };
    Play(entry, CArguments({ "C3:0.0:0.5:100,C3:0.6:0.123:90", sOut, "--tempo=90", "--set=Transpose=-5",
                             "--set=Transpose=7@0.55", "--set=File=Load…", "--file=" + sFile },
                           { "plugin=", "set=*", "tempo=", "file=*" }));

    const TNotes notes = ReadMidiFile(sOut, 0.0);
    const std::vector<TTimedEvent>& vEvents = notes.m_vEvents;
    CHECK(notes.m_vTempi[0].m_dTempo == doctest::Approx(90.0).epsilon(1e-5));
    const TTimedEvent aExpected[] = { { 0.0, { 0x90, 55, 77 } },
                                      { 0.5, { 0x80, 55, 64 } },
                                      { 0.6, { 0x90, 67, 77 } },
                                      { 0.723, { 0x80, 67, 64 } } };
    REQUIRE(vEvents.size() == std::size(aExpected));
    for (size_t i = 0; i < vEvents.size(); ++i) {
        CAPTURE(i);
        CHECK(std::abs(vEvents[i].m_dTime - aExpected[i].m_dTime) < 1e-4);
        CHECK(std::equal(vEvents[i].m_aBytes, vEvents[i].m_aBytes + 3, aExpected[i].m_aBytes));
    }
}

TEST_CASE("A MIDI file keeps its time signatures, and its tempi unless another one is given")
{
    const TFolder folder;
    const std::string sIn = (folder.m_Path / "in.mid").string(), sOut = (folder.m_Path / "out.mid").string();
    // Four beats at 120, then 60
    WriteMidiFile(sIn, { { 1.0, { 0x90, 60, 100 } }, { 3.0, { 0x80, 60, 64 } } },
                  { { 0.0, 0.0, 120.0 }, { 2.0, 4.0, 60.0 } }, { { 0.0, { 3, 2, 24, 8 } }, { 3.0, { 7, 3, 24, 8 } } },
                  4.0);
    TPlugInEntry entry;
    entry.m_pFactory = []() -> CPlugInShell* { return new CShifter; };
    const struct { char m_aTempo[12]; double m_dOn, m_dOff; size_t m_uTempi; } aCases[] = {
        { "",           1.0, 3.0, 2 },
        { "--tempo=60", 2.0, 5.0, 1 },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_aTempo);
        std::vector<std::string> vWords = { sIn, sOut };
        if (*c.m_aTempo)
            vWords.push_back(c.m_aTempo);
        Play(entry, CArguments(vWords, { "tempo=" }));
        const TNotes notes = ReadMidiFile(sOut, 0.0);
        CHECK(notes.m_vTempi.size() == c.m_uTempi);
        REQUIRE(notes.m_vEvents.size() == 2);
        CHECK(std::abs(notes.m_vEvents[0].m_dTime - c.m_dOn) < 1e-3);
        CHECK(std::abs(notes.m_vEvents[1].m_dTime - c.m_dOff) < 1e-3);
        REQUIRE(notes.m_vSignatures.size() == 2);
        CHECK(notes.m_vSignatures[0].m_aBytes[0] == 3);
        CHECK(notes.m_vSignatures[1].m_aBytes[0] == 7);
        CHECK(std::abs(notes.m_vSignatures[1].m_dBeat - 3.0) < 1e-3);
    }
}

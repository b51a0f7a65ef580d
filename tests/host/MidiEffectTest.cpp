/*
 * Plays notes and MIDI files through small MIDI effects with the host's own Play command, and
 * reads the MIDI file that comes out. Both effects gather events in MidiEvent and send them,
 * changed, in OnExecute, so that the keys and velocities in the result tell which parameters,
 * file, metre and tempo were in force at each note. Input files are made with WriteMidiFile and
 * partly patched byte by byte, to get forms that a single call does not write.
 */
#include "host/TemporaryFolder.h"
#include "framework/PlugInShell.h"
#include "platform/FileRef.h"
#include "platform/Host.h"
#include "platform/MusicalContext.h"
#include "../../host/Arguments.h"
#include "../../host/Commands.h"
#include "../../host/MidiFile.h"
#include "../../host/PlugInCatalogue.h"
#include "../../host/ResultFile.h"
#include <doctest/doctest.h>
#include <algorithm>
#include <cmath>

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
    tIOConfig const* const* GetIOConfigList() const override { return s_aptNoSound; }
    long OnSetup() override
    {
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // The indices start at 1, so three covers 0 to 2.
    long GetNumControllers() const override { return 3; }
    void OnReset() override {}
    void ControlChange(long lIndex) override
    {
        // Position 0 is "None". Setting the menu back below leads here at most once more, and ends
        // at this line.
        if (lIndex != kFile || CtrlGetFaderPosIntern(kFile) == 0)
            return;
        // Back to "None" before the dialog opens, so that choosing "Load…" again is a change
        // again.
        CtrlSetValue(kFile, 0.0f);
        // When the dialog gives no file, the velocity stays as it was.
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
            // The parameter is read when the block is played and not when the note arrives, so a
            // change that comes before the block counts for its notes.
            event.SetData1(event.GetData1() + int(CtrlValue(kTranspose)));
            // 0 means that no file was loaded, and the velocities stay. Note-offs keep theirs in
            // any case.
            if (m_iVelocity && event.Kind() == 0x90)
                event.value = event._M1toM2Data(m_iVelocity);
            pInfo->m_pEventSink->MidiEvent(&event);
        }
        // Not before the loop has ended, as the sink gets pointers into this vector.
        m_vEvents.clear();
    }

private:
    int m_iVelocity = 0;
    std::vector<CMidiEvent<ZeroExtension>> m_vEvents;
};

TEST_CASE("vxhost writes what a MIDI effect sends, while its parameters change and its dialogs are answered")
{
    const TFolder folder;
    const std::string sOut = (folder.m_Path / "out.mid").string(), sFile = (folder.m_Path / "file").string();
    // Its length of 77 comes back as the velocity.
    std::ofstream(sFile) << std::string(77, 'x');
    TPlugInEntry entry;
    entry.m_sName = "Shifter";
    entry.m_pFactory = []() -> CPlugInShell* { return new CShifter; };
    // The second Transpose takes effect at 0.55 s, between the end of the first note and the start
    // of the second. "Load…" opens the dialog, which the file option answers.
    Play(entry, CArguments({ "C3:0.0:0.5:100,C3:0.6:0.123:90", sOut, "--tempo=90", "--set=Transpose=-5",
                             "--set=Transpose=7@0.55", "--set=File=Load…", "--file=" + sFile },
                           { "plugin=", "set=*", "tempo=", "file=*" }));

    const TNotes notes = ReadMidiFile(sOut, 0.0);
    const std::vector<TTimedEvent>& vEvents = notes.m_vEvents;
    // A MIDI file holds whole microseconds per quarter note: 90 a minute becomes 666667, which is
    // not quite 90.
    CHECK(notes.m_vTempi[0].m_dTempo == doctest::Approx(90.0).epsilon(1e-5));
    // C3 is 60: 60 - 5 = 55 and 60 + 7 = 67. Times are in seconds whatever the tempo, and the
    // second note ends at 0.6 + 0.123.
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
                  { { 0.0, 0.0, 120.0 }, { 2.0, 4.0, 60.0 } },
                  { { 0.0, 0.0, { 3, 2, 24, 8 } }, { 1.5, 3.0, { 7, 3, 24, 8 } } }, 4.0);
    std::string sContent = ReadWholeFile(sIn); // a long text before the notes changes nothing
    // 14 bytes of file header and 8 of track header come first. The text event has a delta time of
    // 0, and its length is written in groups of seven bits: 0x81 0x48 is 128 + 72 = 200. The
    // string needs its explicit length of 5 because it begins with a zero byte.
    sContent.insert(22, std::string("\0\xFF\x01\x81\x48", 5) + std::string(200, 'x'));
    // The length has four bytes, highest first, at 18 to 21. Only the lower two are written, which
    // is enough for a track of less than 65536 bytes.
    sContent[20] = char((sContent.size() - 22) >> 8); // the track's length
    sContent[21] = char(sContent.size() - 22);
    std::ofstream(sIn, std::ios::binary) << sContent;
    TPlugInEntry entry;
    entry.m_pFactory = []() -> CPlugInShell* { return new CShifter; };
    // At 60 throughout, the note at 1 s, which is beat 2, moves to 2 s. Its end at 3 s is beat 4
    // and one more at 60, thus beat 5 and 5 s.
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
        // Signatures keep their beat, not their time, so this holds for both tempi.
        CHECK(std::abs(notes.m_vSignatures[1].m_dBeat - 3.0) < 1e-3);
    }
}

TEST_CASE("A MIDI file may hold pauses of many hours")
{
    const TFolder folder;
    const std::string sPath = (folder.m_Path / "long.mid").string();
    // The pause is 59998 quarter notes long. A delta time has at most 28 bits, so with more than
    // 4474 ticks to a quarter note it would not fit into a single one.
    WriteMidiFile(sPath, { { 1.0, { 0x90, 60, 100 } }, { 30000.0, { 0x80, 60, 64 } } }, { { 0.0, 0.0, 120.0 } }, {},
                  30001.0);
    const std::vector<TTimedEvent> vEvents = ReadMidiFile(sPath, 0.0).m_vEvents;
    REQUIRE(vEvents.size() == 2);
    CHECK(std::abs(vEvents[1].m_dTime - 30000.0) < 1e-3);
}

// Answers each note with the beat of its bar as the key, and the tempo as the velocity, as the block has them
class CTeller final : public CPlugInShell
{
public:
    CTeller() : CPlugInShell("Teller", nullptr, nullptr, 0) { SetPluginInfo(EPlugInID(1), kMidiEffect, "", nullptr); }
    tIOConfig const* const* GetIOConfigList() const override { return s_aptNoSound; }
    long OnSetup() override { return 0; }
    long GetNumControllers() const override { return 0; }
    void OnReset() override {}
    long MidiEvent(CMidiEvent<ZeroExtension>* pEvent) override
    {
        m_vEvents.push_back(*pEvent);
        return 0;
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        for (CMidiEvent<ZeroExtension>& event : m_vEvents) {
            // Asks for the one frame of the event and not for the whole block, as tempo and metre
            // may change within a block.
            const CMusicalContext song(event.m_lTime, 1, GetSampleRate());
            const double dBeats = double(song.lBlockStart - song.lBarStart) / kSongUnitsPerQuarter;
            // Of a frame just before a bar, too
            const long lBeat = std::lround(dBeats * double(song.lDenominator) / 4.0);
            // The third beat of a 3/4 bar gives 32. A frame just before the next bar rounds up to
            // beat 3, and the remainder makes it 0. Numerators up to 11 keep the key below 128.
            event.SetData1(int(10 * song.lNumerator + lBeat % song.lNumerator));
            // The tempo is in thousandths and is cut off, so even 117.999 would give 117 and not
            // 118.
            if (event.Kind() == 0x90)
                event.value = event._M1toM2Data(int(song.lTempo / 1000));
            pInfo->m_pEventSink->MidiEvent(&event);
        }
        m_vEvents.clear();
    }

private:
    std::vector<CMidiEvent<ZeroExtension>> m_vEvents;
};

TEST_CASE("A song's tempi and metres count from the frame of the notes that begin with them")
{
    const TFolder folder;
    const std::string sIn = (folder.m_Path / "in.mid").string(), sOut = (folder.m_Path / "out.mid").string();
    // Gets slower within a block. Some of these beats lie half-way between two frames.
    std::vector<TTempo> vTempi = { { 0.0, 0.0, 125.0 } };
    // Each change is about 0.0005 s behind the one before, some 25 frames at 48000 Hz, so that
    // larger blocks hold several of them.
    for (const double dBeat : { 6.0, 6.001, 6.002, 6.003 }) {
        const TTempo& last = vTempi.back();
        // The new entry is complete before the vector grows, so the reference to the last one is
        // still good when it is read.
        vTempi.push_back({ last.m_dTime + (dBeat - last.m_dBeat) * 60.0 / last.m_dTempo, dBeat, last.m_dTempo - 7.0 });
    }
    const auto TimeOf = [&](double dBeat) {
        // The last tempo that begins at or before the beat counts, which needs the list in
        // ascending order.
        TTempo const* p = &vTempi[0];
        for (const TTempo& tempo : vTempi)
            p = tempo.m_dBeat <= dBeat ? &tempo : p;
        return p->m_dTime + (dBeat - p->m_dBeat) * 60.0 / p->m_dTempo;
    };
    // The 7/8 bar from beat 6 lasts for 3.5 quarter notes: beat 9 is its seventh eighth, 76, and
    // 9.5 starts a new bar, 70. The 2/4 at beat 10 cuts that one short and counts from 20.
    const struct { double m_dBeat; int m_iMetreAndBeat, m_iTempo; } aNotes[] = {
        { 0.0, 30, 125 },   { 2.0, 32, 125 },   { 3.0, 30, 125 },   { 6.0, 70, 118 },
        { 6.001, 70, 111 }, { 6.002, 70, 104 }, { 6.003, 70, 97 },  { 9.0, 76, 97 },
        { 9.5, 70, 97 },    { 10.0, 20, 97 },   { 11.0, 21, 97 },   { 12.0, 20, 97 },
    };
    std::vector<TTimedEvent> vEvents;
    for (auto const& note : aNotes)
        vEvents.push_back({ TimeOf(note.m_dBeat), { 0x90, 60, 100 } });
    // Metres stand in a track behind the notes, the later one first: 3/4, 7/8, and 2/4 in the middle of a bar
    WriteMidiFile(sIn, vEvents, vTempi, { { TimeOf(10.0), 10.0, { 2, 2, 24, 8 } } }, 12.0);
    std::string sSong = folder.Read("in.mid");
    WriteMidiFile(sIn, {}, { vTempi[0] }, { { 0.0, 0.0, { 3, 2, 24, 8 } }, { TimeOf(6.0), 6.0, { 7, 3, 24, 8 } } },
                  12.0);
    // Without the 14 bytes of the file header, the second file is a mere track that can follow the
    // first one.
    sSong += folder.Read("in.mid").substr(14);
    // The format is in bytes 8 and 9, highest first; 1 stands for tracks that sound together.
    sSong[9] = 1; // format
    std::ofstream(sIn, std::ios::binary) << sSong;

    TPlugInEntry entry;
    entry.m_pFactory = []() -> CPlugInShell* { return new CTeller; };
    for (char const* pWords : { "--block=1", "--block=64", "--block=4096", "--rate=44100", "--rate=96000" }) {
        CAPTURE(pWords);
        Play(entry, CArguments({ sIn, sOut, pWords }, { "block=", "rate=" }));
        const std::vector<TTimedEvent> vOut = ReadMidiFile(sOut, 0.0).m_vEvents;
        // Only the first twelve are compared, so further events behind them do no harm.
        REQUIRE(vOut.size() >= std::size(aNotes));
        for (size_t i = 0; i < std::size(aNotes); ++i) {
            CAPTURE(aNotes[i].m_dBeat);
            CHECK(int(vOut[i].m_aBytes[1]) == aNotes[i].m_iMetreAndBeat);
            CHECK(int(vOut[i].m_aBytes[2]) == aNotes[i].m_iTempo);
        }
    }
}

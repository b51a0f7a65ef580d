/*
 * Drives a drum instrument through a scripted host and checks its settings, samples, editor,
 * sequencer and sound. TDrumlin owns host, transport and shell: Set and operator[] reach
 * parameters, Key and SendNRPN queue events at the current position, and Run renders blocks with
 * an idle call behind each. TSong adds beats, automation and a separate audio thread, and leaves
 * out idle calls in a bounce. Many cases save a setting as bytes, load it elsewhere and compare
 * bytes or samples exactly, so they depend on the drums sounding the same each time after a reset.
 * Drum d answers to key 36 + d, and pattern p to key 12 + p when pattern keys are on.
 */
#include "../../TempSoundFile.h"
#include "../../framework/TestHost.h"
#include "Sound.h"
#include "instruments/drumlin/DS1Places.h"
#include "instruments/drumlin/DEPNoteToHertz.h"
#include "instruments/drumlin/DS1DataSource.h"
#include "instruments/drumlin/DS1Shell.h"
#include "instruments/drumlin/DrumFiles.h"
#include "instruments/drumlin/DrumSounds.h"
#include "instruments/drumlin/VoiceDragData.h"
#include "platform/FilePathStorage.h"
#include "platform/Notifications.h"
#include <doctest/doctest.h>
#include <cstring>
#include <fstream>
#include <functional>
#include <random>
#include <thread>

using namespace DS1;

using B = CDS1Backplane;
CPlugInShell* NewInstanceCDS1Shell();

// Finds files in one folder, and reads an instrument that lies in memory
class CDrumHost final : public CTestHost
{
public:
    // One region of the pretended sampler kit: keys and velocities from low to high, both ends
    // included, the key at which the file plays untransposed, and the file.
    struct TZone
    {
        int m_iLow, m_iHigh, m_iRoot, m_iLowVelocity, m_iHighVelocity;
        CFileRef m_File;
    };
    // Stands in for a host's file search. It looks for the file's bare name in m_sFolder and
    // replaces the reference, even if nothing is there. It declines with -1 when no folder is set
    // or the file is already in place, but notes in m_sAsked that it was called in either case.
    int FindSampleFile(int, CFilePathStorage& file, int iMode, bool* pHandled, __KolxDictionary*) override
    {
        m_sAsked += iMode & 1 ? 'a' : '-'; // it may ask the user
        if (pHandled)
            *pHandled = false;
        if (m_sFolder.empty() || file.IsFile())
            return -1; // as hosts that don't search
        char acName[200] = "";
        file.GetFileName(acName, sizeof acName);
        file = CFilePathStorage(CFileRef((m_sFolder + "/" + acName).c_str()));
        return file.IsFile() ? 0 : -43;
    }
    // Plays a whole dialog in one call: the user listens to a file, something else happens
    // meanwhile, the user listens to another file, then chooses or cancels. pInOut is written just
    // when a file was chosen.
    bool OpenFileDialog(long, long, char const*, TPreviewCallback pPreview, void* pContext, CFileRef* pInOut) override
    {
        if (pPreview && m_Listened.IsValid())
            pPreview(pContext, &m_Listened, eAudioFileDialogFlags(0x48)); // over and over, through the drum
        if (m_WhileOpen)
            m_WhileOpen();
        if (pPreview && m_ListenedNext.IsValid())
            pPreview(pContext, &m_ListenedNext, eAudioFileDialogFlags(0));
        if (m_Chosen.IsValid())
            *pInOut = m_Chosen;
        return m_Chosen.IsValid();
    }
    // Walks the zones with their addresses as handles. Query 6 gives the first and query 8 the one
    // behind llItem, and 0 ends the walk: with two zones that is &[0], &[1], 0. The handles are
    // valid as long as m_vZones isn't changed.
    long long SamplerInstrumentQuery(int i, long long, long long llItem, long long) override
    {
        auto const* const pZone = reinterpret_cast<TZone const*>(llItem);
        const auto at = [&](size_t u) { return u < m_vZones.size() ? reinterpret_cast<long long>(&m_vZones[u]) : 0; };
        switch (i) {
        case 0: return 1;
        case 2: return m_vZones.empty();
        case 6: return at(0);
        case 8: return at(size_t(pZone - m_vZones.data()) + 1);
        case 9: return pZone->m_iLowVelocity;
        case 10: return pZone->m_iHighVelocity;
        case 13: return llItem;
        case 14: return reinterpret_cast<long long>(&pZone->m_File);
        case 15: return pZone->m_iLow;
        case 16: return pZone->m_iHigh;
        case 17: return pZone->m_iRoot;
        default: return 0;
        }
    }
    // m_sAsked gets one letter per search, so its length counts the calls.
    std::string m_sFolder, m_sAsked;
    CFileRef m_Chosen, m_Listened, m_ListenedNext; // in dialogs
    // Runs between the two previews, while the dialog counts as open.
    std::function<void()> m_WhileOpen;
    std::vector<TZone> m_vZones;
};

struct TDrumlin
{
    // The host is set before Setup, so the shell has it from the start. Reports that arise on the
    // way are dropped, which lets a case count just those that its own steps cause.
    TDrumlin()
    {
        m_pShell->SetHost(&m_Host);
        m_pShell->SelectIOConfiguration(0);
        REQUIRE(m_pShell->Setup(48000.0f, 512, 0, VXDSPPlugIn::kNormalQuality) == 0);
        m_Host.TakeReports();
    }
    CDS1Shell* operator->() { return m_pShell.get(); }
    float operator[](long lIndex) const { return m_pShell->CtrlValue(lIndex); }
    void Set(long lIndex, float f) { m_pShell->SetParameterFloatingValue(lIndex, f); }
    // The text that the parameter shows for the position where its fader stands now.
    std::string Text(long lIndex)
    {
        char acText[100] = "";
        m_pShell->CtrlGetValueStringIntern(lIndex, acText, sizeof acText, m_pShell->CtrlGetFaderPosIntern(lIndex));
        return acText;
    }
    // Renders 512 frames without inputs and moves the position on. Events are stamped with that
    // position, so what is sent between two blocks belongs to the start of the next one.
    void RunBlock()
    {
        float* apOut[2] = { m_aafOut[0], m_aafOut[1] };
        float* apIn[2] = {};
        m_Transport.BeginBlock(*m_pShell, m_lPosition);
        TProcessInfo info(m_lPosition, 512, apIn, apOut);
        m_pShell->Execute(&info);
        m_Transport.EndBlock(512);
        m_lPosition += 512;
    }
    // Rounds up to whole blocks: Run(96000) gives 188 blocks, or 96256 frames. Returns the left
    // channel. The idle call behind each block lets the shell pass on what the audio side has
    // changed, and cases that must hold this back use RunBlock instead.
    std::vector<float> Run(long lFrames)
    {
        std::vector<float> v;
        for (long lDone = 0; lDone < lFrames; lDone += 512) {
            RunBlock();
            v.insert(v.end(), m_aafOut[0], m_aafOut[0] + 512);
            m_pShell->Idle();
        }
        return v;
    }
    void Key(int iKey, int iVelocity = 100)
    {
        // A velocity of 0 is sent as a real note-off.
        CMidiEvent<ZeroExtension> event(m_lPosition, iVelocity ? 0x90 : 0x80, iKey, iVelocity);
        m_pShell->MidiEvent(&event);
    }
    // Returns the first 12288 frames, about a quarter of a second, of one hit. The reset cuts
    // whatever still rings, so the result depends on the parameters and not on earlier notes.
    std::vector<float> Hit(long lDrum, int iVelocity = 100)
    {
        m_pShell->Reset();
        Key(int(36 + lDrum), iVelocity);
        return Run(12288);
    }
    std::vector<char> Save() { return SettingOf(*m_pShell); }
    long Load(std::vector<char> const& v, long lFlags = 0, __KolxDictionary* pRequest = nullptr)
    {
        return m_pShell->SetSettings(v.data(), long(v.size()), lFlags, pRequest);
    }
    // The number goes first in two parts of 7 bits, then the value: 1000 is sent as 7 and 104,
    // since 7 * 128 + 104 = 1000. The value fills the coarse byte alone and so ends at 127.
    void SendNRPN(int iNumber, int iValue)
    {
        for (const auto& [iController, i] :
             { std::pair(99, iNumber >> 7), { 98, iNumber & 127 }, { 6, iValue }, { 38, 0 } }) {
            CMidiEvent<ZeroExtension> event(m_lPosition, 0xB0, iController, i);
            m_pShell->MidiEvent(&event);
        }
    }
    void LoadSample(CFileRef const& file, long lDrum) { m_pShell->LoadSampleForMidiNote(36 + lDrum, file); }

    // The host is declared ahead of the shell that keeps using it, so it is built first and
    // destroyed last.
    CDrumHost m_Host;
    CTestTransport m_Transport;
    std::unique_ptr<CDS1Shell> m_pShell{ static_cast<CDS1Shell*>(NewInstanceCDS1Shell()) };
    float m_aafOut[2][512];
    long m_lPosition = 0;
};

// Index of place k of drum d among the parameters, 400 apart: Drum(7, 0) is 3800. Within a setting
// the drums are just 355 words apart, so the two kinds of index must not be mixed.
static long Drum(long d, long k) { return 1000 + 400 * d + k; }
// Reads float number l of the block that starts at byte 8976 of a setting. Word 3, for instance,
// lies at byte 8988.
static float Word(std::vector<char> const& v, long l)
{
    float f;
    std::memcpy(&f, v.data() + 8976 + 4 * l, sizeof f);
    return f;
}
static void SetWord(std::vector<char>& v, long l, float f) { std::memcpy(v.data() + 8976 + 4 * l, &f, sizeof f); }

// A kit that differs from the first one in everything that a setting has
static void ChangeAll(TDrumlin& drumlin)
{
    // The fixed seed gives the same kit in each call, so two instances that were changed this way
    // agree.
    std::mt19937 random(5);
    // Covers everything up to the end of drum 24, as 1000 + 400 * 25 = 11000. The remainder of 272
    // excludes place 72 of each drum, since the drums start at a remainder of 200. Indexes without
    // a controller are passed over.
    for (long i = 201; i < 11000; ++i)
        if (CCTRLController* const p = drumlin->GetController(int(i)); p && i != 203 && i != 210 && i % 400 != 272)
            if (i < 391 || i == 395 || i >= 400)
                drumlin->CtrlSetFaderPosition(i, long(random() % (unsigned long)(p->GetMaxPosition() + 1)),
                                              kSourceUser);
    drumlin.Set(B::kPattern, 3);
    drumlin.Set(kShownLength, 12);
    for (long s = 0; s < 12; s += 3) {
        drumlin.Set(kGrid + 32 * 7 + s, 1);
        // The grid has 32 steps per drum. For s = 0, 3, 6 and 9 the step itself goes on, and the
        // one behind it just for odd s, which leaves steps 0, 3, 4, 6, 9 and 10 on.
        drumlin.Set(kGrid + 32 * 7 + s + 1, s % 2 ? 1 : 0);
    }
    // The row parameters below belong to the drum and pattern that are shown, so drum 7 must be
    // chosen before they are set.
    drumlin.Set(B::kVoiceSelect, 7);
    drumlin.Set(kRowVelocity + 3, 33);
    drumlin.Set(kRowAccent + 6, 1);
    drumlin.Set(kAccentSel, 1);
    drumlin.Set(B::kSeqEditMode, 1);
    drumlin.Set(kStepSelect, 3);
    for (const float f : { 0.1f, 0.7f }) // the first move only names the parameter
        drumlin.Set(kStepOffsets + Place::kCutoff, f);
    drumlin->GetController(kVoiceName + 2)->SetValueFromString("A drum with a name that is far too long", 6);
}

TEST_CASE("Drumlin: a setting keeps everything where others expect it")
{
    TDrumlin drumlin, fresh;
    ChangeAll(drumlin);
    const std::vector<char> v = drumlin.Save();
    const tSetHeader header = ReadSetHeader(v.data());
    CHECK(header.size == v.size());
    CHECK(header.plugInID == 238);
    // Names take 32 bytes each with their final zero, so this one is cut after 31 characters.
    CHECK(std::string(v.data() + 8174 + 2 * 32) == "A drum with a name that is far ");
    CHECK(Word(v, 3) == 355.0f);
    // The cutoff is place 236. The drum's words start at 1000 + 355 * 7, while the parameter's
    // index steps by 400.
    CHECK(Word(v, 1000 + 355 * 7 + 236) == drumlin[Drum(7, Place::kCutoff)]);
    // Steps follow the 25 drums at word 1000 + 355 * 25 = 9875. Each drum has 768 words, 24
    // patterns of 32 steps. Step 3 of pattern 3 holds 33 + 128 + 768 = 929.
    CHECK(Word(v, 9875 + 768 * 7 + 32 * 3 + 3) == float(33 | 0x80 | 3 << 8)); // velocity, trigger, gate - 1
    CHECK(Word(v, 1283 + 355 * 7 + 3) == 3.0f);                               // swings, and takes no accents
    // The steps end at 9875 + 768 * 25 = 29075, and the count of rows with moved parameters comes
    // right there.
    CHECK(Word(v, 29075) == 1.0f);                                            // one row with moved parameters
    REQUIRE(fresh.Load(v) == 0);
    // Loading and saving again must give the same bytes, which covers fields that no check here
    // names.
    CHECK(fresh.Save() == v);
    CHECK(fresh.m_Host.TakeReports().size() < 30); // the host is told once
    // Drums 2 and 7 were altered by name or steps as well, and 24 is the last one. Samples are
    // compared for equality.
    for (const long d : { 2L, 7L, 24L })
        CHECK(fresh.Hit(d) == drumlin.Hit(d));

    // The other byte order. Texts, files and bytes stay in theirs.
    std::vector<char> swapped = v;
    const auto reverse = [&](size_t uFrom, size_t uBytes) {
        std::reverse(swapped.begin() + long(uFrom), swapped.begin() + long(uFrom + uBytes));
    };
    for (const auto& [uFrom, uBytes] : { std::pair(0, 4), { 4, 2 }, { 8, 4 }, { 12, 4 }, { 16, 4 }, { 20, 4 } })
        reverse(size_t(uFrom), size_t(uBytes));
    // This byte in the header tells the loader which byte order the rest has. It is a single byte
    // and isn't turned itself.
    swapped[6] = 1;
    // Word 35 leads to where the texts and file records begin, and from there on nothing is
    // turned. The 32 bytes at uOffsets hold one byte per step and stay as well. Both places are
    // worked out from v, whose words can still be read.
    const size_t uInfo = size_t(8976 + 4 * long(Word(v, 35)) + 4), uOffsets = 8976 + 4 * 29075 + 4 + 16 + 8;
    for (size_t u = 8976; u < v.size(); u += 4)
        if (!(u >= uOffsets && u < uOffsets + 32) && u < uInfo)
            reverse(u, 4);
    TDrumlin other;
    REQUIRE(other.Load(swapped) == 0);
    // Whatever order was loaded, saving gives the usual one again.
    CHECK(other.Save() == v);
}

TEST_CASE("Drumlin: older, partial and damaged settings")
{
    TDrumlin drumlin;
    ChangeAll(drumlin);
    const std::vector<char> v = drumlin.Save();
    // Shortens the setting and corrects the size at its start, so that the header agrees with the
    // data and the missing part itself has to be noticed.
    const auto cut = [&](size_t uSize) {
        std::vector<char> part(v.begin(), v.begin() + long(uSize));
        const uint32_t u = uint32_t(uSize);
        std::memcpy(part.data(), &u, sizeof u);
        return part;
    };
    TDrumlin other;
    const std::vector<char> before = other.Save();
    // The cuts fall right behind 9875 values counted from the header, in the middle, and at
    // 125275, one byte short of the end of the steps at 8976 + 4 * 29075 = 125276.
    for (const size_t uSize : { 24u + 4 * 9875u, 60000u, 125275u }) {
        CHECK(other.Load(cut(uSize)) != 0); // refused, and nothing is lost
        CHECK(other.Save() == before);
    }

    // A shorter section leaves the rest at its presets, one that is missing changes nothing
    std::vector<char> older = v;
    SetWord(older, 16 + 2, 205.0f); // master level and voices only
    SetWord(older, 16 + 3, 0.0f);
    REQUIRE(other.Load(older) == 0);
    CHECK(other[B::kMasterLevel] == drumlin[B::kMasterLevel]);
    CHECK(other[B::kControllerA] == 1.0f);
    CHECK(other[B::kLevel + 3] == 0.0f);

    // The master parameters alone
    TDrumlin master;
    // With this flag the master level and controller arrive, but the drums stay as in a new
    // instance.
    REQUIRE(master.Load(v, CPlugInShell::kLoadPlayersPart) == 0);
    CHECK(master[B::kMasterLevel] == drumlin[B::kMasterLevel]);
    CHECK(master[B::kControllerA] == drumlin[B::kControllerA]);
    CHECK(master[Drum(3, Place::kLevel1)] == TDrumlin()[Drum(3, Place::kLevel1)]);

    std::mt19937 random(1);
    // Feeds 300 damaged copies to the same instance. Whether a copy is accepted doesn't matter.
    // Afterwards a drum is struck, and the output has to stay within bounds.
    for (int i = 0; i < 300; ++i) {
        std::vector<char> bad = v;
        // Odd rounds hit the first 9400 bytes behind the header and even ones any place there. The
        // header itself stays whole, so that the damage gets past the first look.
        for (int n = 0; n < 20; ++n) // most of what it points with stands in front
            bad[24 + random() % (n % 2 ? 9400u : unsigned(v.size() - 24))] = char(random());
        // Writes numbers from -1000 to 98999 into words 16 to 95, so lengths and places are tried
        // both negative and far too large.
        for (int n = 0; n < 3; ++n)
            SetWord(bad, 16 + random() % 80, float(random() % 100000) - 1000.0f);
        other.Load(bad);
        other.Key(36 + i % 25);
        CHECK(Peak(other.Run(512)) < 1000.0f);
    }
    // After all this the good setting must load as if nothing had happened.
    REQUIRE(other.Load(v) == 0);
    CHECK(other.Save() == v);
}

TEST_CASE("Drumlin: samples go into settings, and those that are missing stay there")
{
    const TTempSoundFile tone(Sine(24000, 480.0f, 0.5f)), second(Sine(2400, 960.0f, 0.5f, 48000.0f), 48000, 2);
    TDrumlin drumlin;
    // This preset has no sample yet, so the drum is silent and whatever is heard later comes from
    // the file.
    drumlin.Set(kAction, 38); // "Init:Sample"
    const std::vector<float> vSilent = drumlin.Hit(0);
    drumlin.LoadSample(tone.m_Ref, 0);
    CHECK(Peak(vSilent) == 0.0f);
    // 0.01 cycles per sample is 480 Hz at 48 kHz. The 4800 frames hold 48 full periods, and the
    // first 2000 are left out to pass the attack.
    CHECK(std::abs(Partial(drumlin.Hit(0).data() + 2000, 4800, 0.01)) > 0.05);
    // A tenth of its length
    CHECK(drumlin->GetController(kMirror + Place::Env(4, Place::kDecay))->GetPresetValue() == doctest::Approx(0.05f));
    CHECK(drumlin.Text(kLoadSample).find("vxdsp") == 0);

    // A file that is no sound leaves what was there
    const CFileRef noSound("/dev/null");
    // The flag is global, so it has to be cleared again for the cases that count alerts.
    CRuntimeFeatures::m_bMustSuppressDialogs = true;
    drumlin.LoadSample(noSound, 0);
    CRuntimeFeatures::m_bMustSuppressDialogs = false;
    CHECK(Peak(drumlin.Hit(0)) > 0.05f);

    std::vector<CFileRef> vFiles;
    CHECK(drumlin->GetUsedFiles(vFiles) == 1);
    const std::vector<char> v = drumlin.Save();
    // The files can be listed from the bytes alone, without loading them into an instance.
    CHECK(drumlin->GetUsedFiles(v.data(), vFiles) == 1);
    CHECK(vFiles[0] == tone.m_Ref);

    const std::string sAway = tone.m_sPath + ".away";
    // The file is renamed, not deleted, so that it can turn up elsewhere further down.
    std::filesystem::rename(tone.m_sPath, sAway);
    TDrumlin without;
    // Drops alerts from before, so that the check below counts those of this load and of the
    // copying.
    TakeAlerts();
    REQUIRE(without.Load(v) == 0);
    CHECK(without.Text(kLoadSample) == "Missing...");
    // A missing file doesn't make loading fail. Its record is kept and written again byte for
    // byte, so saving a song on a machine without the samples loses nothing.
    CHECK(without.Save() == v);
    without.Set(kAction, 0); // copy and paste: it is the clipboard's, too
    without.Set(B::kVoiceSelect, 5);
    without.Set(kAction, 1);
    CHECK(without.Text(kLoadSample) == "Missing...");
    CHECK(TakeAlerts().empty()); // the host knows what is missing
    // Now a file is there again but can't be read as sound, which is another case than a missing
    // one and does bring an alert.
    std::ofstream(tone.m_sPath) << "no sound";
    TDrumlin damaged;
    std::vector<char> vMeanwhile; // a message box lets the program go on
    SetAlertHandler([&](AlertRecord const&) {
        // Saves from within the alert, in the middle of loading. The drums that still wait for
        // their samples must already be in the setting by then.
        vMeanwhile = damaged.Save();
        return 0;
    });
    REQUIRE(damaged.Load(without.Save()) == 0);
    REQUIRE(damaged.Load(without.Save()) == 0); // an undo
    // The handler refers to locals of this case and so has to go before they do.
    SetAlertHandler({});
    CHECK(TakeAlerts().size() == 1); // though two drums name it
    CHECK(vMeanwhile == without.Save());
    std::filesystem::remove(tone.m_sPath);
    const std::string sFolder = tone.m_sPath + "-folder"; // somebody has moved it
    std::filesystem::create_directory(sFolder);
    std::filesystem::rename(sAway, sFolder + "/" + std::filesystem::path(tone.m_sPath).filename().string());
    TDrumlin moved;
    moved.m_Host.m_sFolder = sFolder;
    REQUIRE(moved.Load(without.Save()) == 0);
    // The host finds the file by its name in the new folder, and both drums that refer to it sound
    // as in the instance that never lost it.
    CHECK(moved.Hit(0) == drumlin.Hit(0));
    CHECK(moved.Hit(5) == drumlin.Hit(0));
    std::filesystem::remove_all(sFolder);

    REQUIRE(without.Load(v) == 0);
    without.Set(Drum(0, Place::kReverse), 1.0f);
    without.Set(B::kVoiceSelect, 2);
    // Drum 2 is shown while drum 0 has the missing file, so clearing has to reach drums that
    // aren't on display. It also takes back the reverse switch set above.
    without.Set(kLoadSample, 4); // "Clear All Missing"
    without.Set(B::kVoiceSelect, 0);
    CHECK(without.Text(kLoadSample) == "No Sample Loaded");
    CHECK(without[kMirror + Place::kReverse] == 0.0f);
    // Without the file's record the setting gets shorter.
    CHECK(without.Save().size() < v.size());

    // Saving marks the setting as clean, and unloading the sample has to mark it as changed.
    drumlin.Save();
    CHECK_FALSE(drumlin->IsSettingDirty());
    drumlin.Set(kLoadSample, 2); // "Unload Sample"
    CHECK(drumlin->IsSettingDirty());

    // Built-in sounds are no files
    drumlin.Set(kLoadSample, 5);
    CHECK(drumlin.Text(kLoadSample) == "Sustained Cymbal");
    CHECK(drumlin->GetUsedFiles(vFiles) == 0);
    REQUIRE(without.Load(drumlin.Save()) == 0);
    CHECK(Peak(without.Hit(0)) > 0.01f);
    CHECK(without.Hit(0) == drumlin.Hit(0));
}

TEST_CASE("Drumlin: asks for files until two in a row are missing")
{
    const TTempSoundFile any(Sine(240, 480.0f, 0.5f));
    CDrumHost host;
    host.m_sFolder = std::filesystem::path(any.m_sPath).parent_path().string();
    DS1Setting::CWriter setting;
    for (long d = 0; d < 8; ++d) {
        // Drums 0 to 3 and 7 name a file that exists, 4 to 6 one that doesn't.
        const std::string sFile = any.m_sPath + (d < 4 || d == 7 ? "-there" : "-missing") + ".dlm"; // several samples
        std::ofstream(any.m_sPath + "-there.dlm") << "samples";
        TFSSpec spec = {};
        const CFileRef file(sFile.c_str());
        ConvertToSpecFromRef(&spec, &file);
        // The record of a drum starts with the file's spec, copied in as raw bytes.
        std::memcpy(setting.Record(d), &spec, sizeof spec);
    }
    std::vector<unsigned char> const& vBytes = setting.Finish(0);
    CDrumFiles(&host).Read(DS1Setting::CReader(vBytes.data(), long(vBytes.size())), false, nullptr, true);
    std::filesystem::remove(any.m_sPath + "-there.dlm");
    // Drums 0 to 5 are looked up with leave to ask. After 4 and 5 have both failed, 6 and 7 are
    // looked up without it, although the file of drum 7 is there.
    CHECK(host.m_sAsked == "aaaaaa--");
}

TEST_CASE("Drumlin: dialogs load samples and a second kit, and cancelled ones leave all as it was")
{
    const TTempSoundFile tone(Sine(24000, 480.0f, 0.5f)), other(Sine(24000, 960.0f, 0.5f));
    TDrumlin drumlin;
    drumlin.Set(kAction, 38);
    drumlin.m_Host.m_Chosen = tone.m_Ref;
    // Choosing entry 1 opens the dialog, which the host answers at once with the file in m_Chosen.
    drumlin.Set(kLoadSample, 1);
    const std::vector<float> vTone = drumlin.Hit(0);
    const std::vector<char> v = drumlin.Save();
    CHECK(Peak(vTone) > 0.05f);
    drumlin.Set(kMirror + Place::kSample, 3); // only the menu chooses sounds
    REQUIRE(drumlin.Load(drumlin.Save()) == 0);
    CHECK(drumlin.Save() == v);
    CHECK(Difference(drumlin.Hit(0), vTone) < 1e-6f);
    drumlin.m_Host.m_Chosen = CFileRef();
    drumlin.m_Host.m_Listened = other.m_Ref;
    drumlin.Set(kLoadSample, 1);
    // Listening to another file in a cancelled dialog must leave neither its sound nor a trace in
    // the setting.
    CHECK(drumlin.Save() == v);
    CHECK(Difference(drumlin.Hit(0), vTone) < 1e-6f);
    // Keys that the song plays meanwhile show other drums
    drumlin.m_Host.m_ListenedNext = tone.m_Ref;
    // While the dialog is open the audio runs on and another drum comes on display. The file must
    // still go to drum 0, for which the dialog was opened.
    drumlin.m_Host.m_WhileOpen = [&] {
        drumlin.Run(512);
        drumlin.Set(B::kVoiceSelect, 3);
    };
    for (CFileRef const& chosen : { CFileRef(), tone.m_Ref }) {
        drumlin.m_Host.m_Chosen = chosen;
        drumlin.Set(kLoadSample, 1);
        // A preview must have ended along with its dialog, whether by choice or cancelling, so the
        // second half of these 2 s is silent.
        CHECK(Peak(drumlin.Run(96000), 48000, 96000) == 0.0f);
        // The shown drum is part of the setting, so it is put back before the bytes are compared.
        drumlin.Set(B::kVoiceSelect, 0);
        CHECK(drumlin.Save() == v);
    }
    drumlin.m_Host.m_ListenedNext = CFileRef();
    drumlin.m_Host.m_WhileOpen = nullptr;

    TDrumlin from;
    from.Set(Drum(3, Place::kPitch1), 30);
    const std::vector<char> second = from.Save();
    const std::string sFile = tone.m_sPath + ".pst";
    // A plain saved setting serves as the file of the second kit.
    std::ofstream(sFile, std::ios::binary).write(second.data(), long(second.size()));
    drumlin.m_Host.m_Chosen = CFileRef(sFile.c_str());
    drumlin.Set(kSetting2, 1);
    std::filesystem::remove(sFile);
    drumlin.m_Host.m_Chosen = CFileRef();
    // Turns the second kit off and on again. This time the host chooses no file, and the kit that
    // was loaded before still shows.
    for (float f : { 0.0f, 1.0f })
        drumlin.Set(kSetting2, f);
    CHECK(drumlin[kKit2Show] == 1.0f);
    // A second kit that is merely shown leaves the saved setting as it was.
    CHECK(drumlin.Save() == v);
    drumlin->SetProperty(MakePropertyID(1019), kKolxTrue); // copy from there
    drumlin->SetProperty(MakePropertyID(1021), KolxAdopt(KolxNumberWithLong(3)).Get());
    drumlin.Set(kAction, 0);
    drumlin.Set(kAction, 1);
    // Copying took drum 3 of the second kit, whose pitch is 30, and pasting put it into drum 0 of
    // the first.
    CHECK(drumlin[Drum(0, Place::kPitch1)] == 30.0f);
}

TEST_CASE("Drumlin: a kit of the host's sampler is spread over the drums")
{
    const TTempSoundFile low(Sine(4800, 480.0f, 0.5f)), soft(Sine(4800, 1200.0f, 0.5f)), high(Sine(4800, 960.0f, 0.5f));
    TDrumlin drumlin;
    // Key 40 has two layers split at velocity 60, key 41 a file that doesn't exist, and the last
    // zone lies above the keys of the drums.
    drumlin.m_Host.m_vZones = { { 36, 37, 36, 0, 127, low.m_Ref },   { 40, 40, 40, 0, 60, soft.m_Ref },
                                { 40, 40, 40, 61, 127, high.m_Ref }, { 41, 41, 41, 0, 127, "/nowhere/missing.wav" },
                                { 70, 99, 70, 0, 127, high.m_Ref } };
    const std::string sKit = low.m_sPath + ".cvx";
    std::ofstream(sKit) << "kit";
    const auto url = KolxAdopt(KolxStringCreate("file://" + sKit));
    // A drop takes two properties, and the phase has to be set before the file arrives. Phase 0 is
    // the pointer hovering, which may ask but must change nothing. Phase 1 lets go.
    const auto drop = [&](long lPhase, long lProperty) {
        drumlin->SetProperty(MakePropertyID(1023), KolxAdopt(KolxNumberWithLong(lPhase)).Get());
        drumlin->SetProperty(MakePropertyID(lProperty), url.Get());
    };
    drop(0, 1028);
    CHECK(KolxBoolIsTrue(drumlin->GetProperty(MakePropertyID(1022))));
    const std::vector<float> vBefore = drumlin.Hit(2);
    drop(1, 1028);
    CHECK(drumlin.Hit(2) == vBefore); // the kit has no such key
    // Strength of one frequency in a hit, over 2400 frames from frame 500. That lies within the
    // files' 4800 frames, and velocity picks the layer.
    const auto tone = [&](long lDrum, int iVelocity, double dHz) {
        return std::abs(Partial(drumlin.Hit(lDrum, iVelocity).data() + 500, 2400, dHz / 48000.0));
    };
    CHECK(tone(0, 100, 480.0) > 0.02);
    // Key 37 uses the file of key 36, so it sounds a semitone higher, at about 508.5 Hz.
    CHECK(tone(1, 100, 480.0 * std::exp2(1.0 / 12.0)) > 0.02);
    CHECK(tone(4, 100, 960.0) > 0.02);
    CHECK(tone(4, 40, 1200.0) > 0.01);
    // The louder layer's pitch must be absent, which shows that the layers are switched and not
    // mixed.
    CHECK(tone(4, 40, 960.0) < 0.001);
    drumlin.Set(B::kVoiceSelect, 5);
    CHECK(drumlin.Text(kLoadSample) == "Missing...");

    // The second kit takes keys in order, 25 at a time
    const std::vector<char> v = drumlin.Save();
    drop(1, 1025);
    CHECK(drumlin.Save() == v);
    // Keys 36, 37, 40, 41 and 70 to 99 make 34, and key 40 counts once despite its two layers.
    // With 25 to a lot, nine are left for a second one.
    CHECK(LongFromKolxNumber(drumlin->GetProperty(MakePropertyID(1042))) == 1); // 34 keys
    drumlin->SetProperty(MakePropertyID(1023), KolxAdopt(KolxNumberWithLong(1)).Get());
    // Drags drum 2 of the second kit onto drum 9. The source is named by the address of its shell,
    // so that must be alive during the drop.
    drumlin->SetProperty(MakeCompletePropertyID(1027, 9),
                         CDrumlinUserData_VoiceDragData(long(&*drumlin.m_pShell), 2, 1, true, false));
    CHECK(tone(9, 100, 960.0) > 0.02); // key 40 is the third
    std::filesystem::remove(sKit);
}

TEST_CASE("Drumlin: drums are copied between instances, with their samples and steps")
{
    const TTempSoundFile tone(Sine(24000, 480.0f, 0.5f));
    TDrumlin to;
    std::vector<float> vExpected;
    {
        // The source lives in a scope of its own and is destroyed before anything is pasted, so
        // the clipboard has to own all it needs, the sample included.
        TDrumlin from;
        from.Set(kAction, 38);
        from.LoadSample(tone.m_Ref, 3);
        from.Set(Drum(3, Place::kOsc2), 1);
        from.Set(Drum(3, Place::kType2), 1);
        from.Set(B::kLevel + 3, -6);
        from.Set(kRowTrigger + 5, 1);
        vExpected = from.Hit(3);
        from.Set(kAction, 0);
    } // it is gone, its sound isn't
    to->Idle();
    const std::vector<float> vBefore = to.Hit(8);
    const std::vector<char> before = to.Save();
    to.Set(B::kVoiceSelect, 8);
    // A swap puts the old drum 8 on the clipboard, so the same entry a second time brings it back.
    to.Set(kAction, 27); // swap
    CHECK(Difference(to.Hit(8), vExpected) < 1e-6f);
    CHECK(to[kRowTrigger + 5] == 1.0f);
    CHECK(to[B::kLevel + 8] == -6.0f);
    to.Set(kAction, 27);
    CHECK(Difference(to.Hit(8), vBefore) < 1e-6f);
    to.Set(B::kVoiceSelect, 0);
    // Swapping twice must restore the steps and level as well, down to the same bytes.
    CHECK(to.Save() == before);
    CHECK(to[kAction] == 39.0f);

    // Drums that change places without their steps: the clipboard has all of the second one
    to.Set(B::kVoiceSelect, 4);
    to.Set(kRowTrigger + 9, 1);
    to->SetProperty(MakePropertyID(1023), KolxAdopt(KolxNumberWithLong(1)).Get());
    // Drags drum 0 onto drum 4 of the same instance and leaves the steps where they are, so step 9
    // is still on in drum 4.
    to->SetProperty(MakeCompletePropertyID(1027, 4),
                    CDrumlinUserData_VoiceDragData(long(&*to.m_pShell), 0, 0, false, false));
    CHECK(to[kRowTrigger + 9] == 1.0f);
    to.Set(B::kVoiceSelect, 7);
    to.Set(kAction, 2);
    // Drum 7 had no such step, so it comes from the clipboard, where the drag has left drum 4
    // complete.
    CHECK(to[kRowTrigger + 9] == 1.0f);
}

TEST_CASE("Drumlin: drums that go elsewhere keep their swing, accents and moving pan")
{
    TDrumlin drumlin;
    drumlin.Set(B::kPanning + 4, -0.3f);
    drumlin.Set(kAccentSel, 0);
    // Drums 7 and 4 get opposite flags, so that an exchange which loses or mixes them can't pass.
    // Drum 4 comes last and is still shown when its pan is set below.
    for (const auto& [lDrum, fSwings, fAccents] : { std::tuple(7L, 1.0f, 0.0f), { 4L, 0.0f, 1.0f } }) {
        drumlin.Set(B::kVoiceSelect, float(lDrum));
        drumlin.Set(kSwingSel, fSwings);
        drumlin.Set(kAccentSel, fAccents);
    }
    drumlin.Set(kMirror + Place::kPanFrom, 1);
    drumlin.Set(kMirror + Place::kPanTo, 0.3f);
    const std::vector<char> before = drumlin.Save();
    const auto hasDrumFour = [](TDrumlin& in, long d) {
        CHECK(in[B::kPanning + d] == doctest::Approx(-0.3f));
        CHECK(in[Drum(d, Place::kPanTo)] == doctest::Approx(0.3f));
    };
    // Exchanges drums 4 and 7, this time along with their steps. Being its own inverse, it is used
    // once more to get back.
    const auto exchange = [&] {
        drumlin->SetProperty(MakePropertyID(1023), KolxAdopt(KolxNumberWithLong(1)).Get());
        drumlin->SetProperty(MakeCompletePropertyID(1027, 7),
                             CDrumlinUserData_VoiceDragData(long(&*drumlin.m_pShell), 4, 0, false, true));
    };
    exchange();
    hasDrumFour(drumlin, 7);
    CHECK(drumlin[kSwingSel] == 0.0f); // of drum 7, which is shown
    CHECK(drumlin[kAccentSel] == 1.0f);
    drumlin.Set(B::kVoiceSelect, 4);
    CHECK(drumlin[kSwingSel] == 1.0f);
    CHECK(drumlin[kAccentSel] == 0.0f);
    exchange();
    // The exchange leaves another drum on display, which would make the settings differ.
    drumlin.Set(B::kVoiceSelect, 4);
    CHECK(drumlin.Save() == before);

    // Drum 9 gets another pan first. By hand a pan carries its modulation along, so a paste that
    // worked like a hand would move the modulation from 0.3 by the 0.8 between both pans.
    drumlin.Set(B::kPanning + 9, 0.5f);
    drumlin.Set(kAction, 0);
    drumlin.Set(B::kVoiceSelect, 9);
    drumlin.Set(kAction, 1);
    hasDrumFour(drumlin, 9);
    TDrumlin to;
    to.Set(B::kPanning, 0.5f);
    const auto pRequest = KolxAdopt(__KolxDictionary::CreateMutable());
    // Keys 40 and 36 are drums 4 and 0: a single drum is taken out of the whole setting.
    pRequest->Put("ReadVoiceDataForNoteNumber", KolxNumberWithLong(40));
    pRequest->Put("WriteVoiceDataForNoteNumber", KolxNumberWithLong(36));
    REQUIRE(to.Load(before, 0, pRequest.Get()) == 0);
    hasDrumFour(to, 0);
}

TEST_CASE("Drumlin: the first kit answers to touch, and its hi-hats cut each other")
{
    TDrumlin drumlin;
    for (long d = 0; d < kStartDrums - 1; ++d) {
        CAPTURE(d);
        // Velocity 40 must give little more than half the peak of velocity 100 at most. The last
        // drum is left out.
        CHECK(Peak(drumlin.Hit(d, 40)) < 0.55f * Peak(drumlin.Hit(d, 100)));
    }
    constexpr long kClosed = 3, kOpen = 4;
    // Shows first that the open hi-hat alone still rings behind frame 9600. Without this the
    // silence checked below would prove nothing.
    CHECK(Peak(drumlin.Hit(kOpen), 9600) > 0.001f);
    drumlin->Reset();
    drumlin.Key(36 + kOpen);
    drumlin.Run(2048);
    drumlin.Key(36 + kClosed);
    // Frame 7552 of this run is 2048 + 7552 = 9600 frames behind the open hit, the same moment as
    // above.
    CHECK(Peak(drumlin.Run(12288), 7552) < 1e-5f);
}

TEST_CASE("Drumlin: a drum that rings fades out when another takes its place")
{
    TDrumlin drumlin;
    drumlin.Key(36);
    drumlin.Run(4096);
    drumlin.Set(kAction, 30);
    // Looks for a corner in the wave right where the preset replaces the ringing drum. A sudden
    // cut would show as a large bend.
    CHECK(LargestBend(drumlin.Run(2048)) < 0.01f);
}

TEST_CASE("Drumlin: the editor shows one drum and edits it")
{
    TDrumlin drumlin;
    drumlin.Set(Drum(4, Place::kSync1), 1); // the LFO in sync
    const float fRate = drumlin[Drum(4, Place::kRate1)], fOther = drumlin[Drum(3, Place::kRate1)];
    // Shows drum 4, then 3, then 4 again. Filling the editor with a drum's values must not write
    // any of them back into the drums.
    for (const float f : { 4, 3, 4 })
        drumlin.Set(B::kVoiceSelect, f);
    CHECK(drumlin[Drum(4, Place::kRate1)] == fRate);
    CHECK(drumlin[Drum(3, Place::kRate1)] == fOther);
    // The mirror parameters stand for the drum on display, here drum 4. Note 50 is 440 *
    // 2^(-19/12) = 146.83 Hz, and setting 220 Hz gives note 57 back.
    drumlin.Set(kMirror + Place::kPitch1, 50);
    CHECK(drumlin[Drum(4, Place::kPitch1)] == 50.0f);
    CHECK(drumlin[kMirror + Place::kHertz1] == doctest::Approx(146.83f).epsilon(0.001)); // D
    drumlin.Set(kMirror + Place::kHertz1, 220.0f);
    CHECK(drumlin[Drum(4, Place::kPitch1)] == 57.0f);

    // Modulated pan keeps its distance
    drumlin.Set(kMirror + Place::kPanTo, -0.2f);
    drumlin.Set(kMirror + Place::kPanViaTo, 0.3f);
    // The pan moves by 0.5, so its targets go from -0.2 to 0.3 and from 0.3 to 0.8.
    drumlin.Set(B::kPanning + 4, 0.5f);
    CHECK(drumlin[Drum(4, Place::kPanTo)] == doctest::Approx(0.3f));
    CHECK(drumlin[kMirror + Place::kPanViaTo] == doctest::Approx(0.8f));

    // Linked faders, one solo alone, solo against mute
    drumlin->OnModifierFlagsChanged(16);
    drumlin.Set(B::kLevel + 9, 6);
    drumlin.Set(B::kLevel + 2, 12);
    drumlin.Set(B::kLevel + 2, 4);
    CHECK(drumlin[B::kLevel + 8] == 4.0f);
    CHECK(drumlin[B::kLevel + 9] == 4.0f);
    drumlin->OnModifierFlagsChanged(0);
    drumlin.Set(B::kMute + 6, 1);
    drumlin.Set(B::kSolo + 1, 1);
    // This mode lets one solo stand alone and lasts for one click. The click on drum 6 takes the
    // solo from drum 1, lifts the mute of drum 6 and clears the mode.
    drumlin.Set(kGlobalModifier2, 4);
    drumlin.Set(B::kSolo + 6, 1);
    CHECK(drumlin[B::kMute + 6] == 0.0f);
    CHECK(drumlin[B::kSolo + 1] == 0.0f);
    CHECK(drumlin[kGlobalModifier2] == 0.0f);
    CHECK(Peak(drumlin.Hit(1)) == 0.0f);
    CHECK(Peak(drumlin.Hit(6)) > 0.01f);
}

TEST_CASE("Drumlin: the sequencer's buttons, keys and steps")
{
    TDrumlin drumlin;
    drumlin.Set(kRowTrigger, 1);
    drumlin.Set(kSeqPlay, 1); // switches it on, too
    CHECK(Peak(drumlin.Run(4096)) > 0.05f);
    CHECK(drumlin[B::kSequencer] == 1.0f);
    CHECK(drumlin[kSeqStates] == float(CDS1Seq::kRunning));
    drumlin.Set(kSeqPlay, 0);
    drumlin.Run(1024);
    CHECK(drumlin[kSeqStates] == float(CDS1Seq::kStopped));

    // Keys start patterns, and the editor goes there
    drumlin.Set(kPatternTrigger, 1);
    drumlin.Set(B::kPatTrigMode, 1); // as long as they are held
    drumlin.Set(B::kPattern, 2);
    // Gives pattern 2 a step for drum 5, then goes back to pattern 0, so that the key has to bring
    // pattern 2 on display by itself.
    drumlin.Set(kGrid + 32 * 5, 1);
    drumlin.Set(B::kPattern, 0);
    drumlin.Run(1024);
    CHECK(drumlin->GetRespondsToNoteNr(14));
    drumlin.Key(14);
    CHECK(Peak(drumlin.Run(4096)) > 0.05f);
    CHECK(drumlin[B::kPattern] == 2.0f);
    CHECK(drumlin[kGrid + 32 * 5] == 1.0f);
    CHECK(drumlin[kSeqStates] == float(CDS1Seq::kTriggered));
    drumlin.Key(14, 0);
    drumlin.Run(1024);
    CHECK(drumlin[kSeqStates] == float(CDS1Seq::kArmed));
    drumlin.Key(14);
    drumlin.Run(1024);
    drumlin.Key(14, 0);
    // No block runs between the release and the reset, so the release is still waiting. It must
    // not be lost, or the pattern would count as held on.
    drumlin->Reset(); // the host jumps right behind it
    drumlin.Run(1024);
    CHECK(drumlin[kSeqStates] == float(CDS1Seq::kArmed));

    // A new note ends the one before
    drumlin.Set(kRowTrigger, 1);
    drumlin.Set(kRowGate, 100);
    drumlin.Set(kRowTrigger + 3, 1);
    // A gate of 100 would run into the hit three steps later. It is cut to 12, four units for each
    // step.
    CHECK(drumlin[kRowGate] == 12.0f);
    CHECK(drumlin.Text(B::kPattern) == " 3 (D -1)  sq");
    // With this mode on, choosing another pattern copies the shown one there. It is switched off
    // again before the next choice.
    drumlin.Set(kGlobalModifier, 1); // "Copy Pattern to"
    drumlin.Set(B::kPattern, 5);
    // The step came along to pattern 5.
    CHECK(drumlin[kRowTrigger + 3] == 1.0f);
    drumlin.Set(kPatternMenu, 2); // "Clear"
    CHECK(drumlin.Text(B::kPattern) == " 6 (F -1)    ");
    drumlin.Set(kGlobalModifier, 0);
    drumlin.Set(B::kPattern, 2);
    drumlin.Set(kTrigMenu, 0); // "Copy"
    drumlin.Set(B::kPattern, 7);
    drumlin.Set(kTrigMenu, 1); // "Paste"
    CHECK(drumlin[kRowTrigger + 3] == 1.0f);

    char acLabel[40] = "";
    drumlin->GetKeyLabel(37, acLabel, sizeof acLabel);
    // Key 37 is drum 1, and labels count from 1.
    CHECK(std::string(acLabel) == "02: Init:Kick");
    drumlin->GetKeyLabel(24, acLabel, 5);
    CHECK(std::string(acLabel) == "Pa");
}

// A song as hosts play it, at 120 BPM: what comes with a beat comes before its block, on a thread of its own. A bounce
// never calls idle.
struct TSong : TDrumlin
{
    using TEvents = std::vector<std::pair<double, std::function<void(TSong&)>>>;
    // Frames per beat: half a second at 48 kHz. A step is a quarter of that, 6000 frames.
    static constexpr double kBeat = 24000.0;

    // Beats count from the start of the song and not from the current Play call. Beat 2 is always
    // frame 48000.
    void Midi(double dBeat, uint8_t uStatus, int i1, int i2)
    {
        CMidiEvent<ZeroExtension> event(std::lround(kBeat * dBeat), uStatus, i1, i2);
        m_pShell->MidiEvent(&event);
    }
    void Note(double dBeat, int iKey) { Midi(dBeat, 0x90, iKey, 100); }
    void End(double dBeat, int iKey) { Midi(dBeat, 0x80, iKey, 64); }
    // Takes a fader position, not a value, and names automation as its source, which the shell may
    // treat differently from a hand at the knob.
    void Automate(long lIndex, long lPosition)
    {
        CPlugInShell& plugIn = *m_pShell;
        plugIn.CtrlSetFaderPosition(lIndex, lPosition, kSourceAutomation);
    }
    // Plays on from where the song stands until dBeats more have passed, rounded up to whole
    // blocks. Eight beats are 192000 frames, exactly 375 blocks.
    std::vector<float> Play(double dBeats, TEvents const& vEvents, bool bBounce = false)
    {
        const KolxReleaseScope scope;
        m_pShell->SetValueForKey(KolxLend(KolxStringCreate("OfflineRendering")), bBounce ? kKolxTrue : kKolxFalse);
        m_Transport.Play();
        std::vector<float> v;
        for (long lBlock = 0; double(v.size()) < kBeat * dBeats; ++lBlock) {
            // The block runs on a new thread that is joined at once. Nothing overlaps, but the
            // shell sees a thread that isn't the main one.
            std::thread([&] {
                for (const auto& [dBeat, f] : vEvents)
                    if (const long l = std::lround(kBeat * dBeat); l >= m_lPosition && l < m_lPosition + 512)
                        f(*this);
                RunBlock();
            }).join();
            v.insert(v.end(), m_aafOut[0], m_aafOut[0] + 512);
            // Live playing gets an idle call after every fifth block, about each 53 ms. In a
            // bounce nothing may depend on one.
            if (!bBounce && lBlock % 5 == 4)
                m_pShell->Idle();
        }
        return v;
    }
};

TEST_CASE("Drumlin: hits are heard with what comes on their beat, live and in a bounce")
{
    // Puts drum 1 on steps 0, 4, 8 up to 28, one hit on each beat, and switches the sequencer on
    // without starting it.
    const auto sequencer = [](TSong& song) {
        for (long s = 0; s < 32; s += 4) // on each beat
            song.Set(kGrid + 32 + s, 1);
        song.Set(B::kSequencer, 1);
    };
    const auto patternKeys = [=](TSong& song) {
        sequencer(song);
        // Clears steps 16 to 28. Hits that are heard on beats 4 to 6 then need the pattern to
        // start anew.
        for (long s = 16; s < 32; s += 4) // of the first bar alone
            song.Set(kGrid + 32 + s, 0);
        song.Set(kPatternTrigger, 1);
        song.Set(B::kPatTrigMode, 1); // "Sustain"
    };
    const auto set = [](long lIndex, long lPosition) { return [=](TSong& song) { song.Automate(lIndex, lPosition); }; };
    TSong::TEvents vNotes, vRoll;
    for (int b = 0; b < 8; ++b) {
        vNotes.push_back({ b, [=](TSong& song) { song.Note(b, 37); } });
        // Each note ends 0.01 beats after the next has begun. With the gate on, that late end must
        // not cut the new hit.
        vRoll.push_back({ b, [=](TSong& song) {
                             song.Note(b, 37);
                             if (b > 0)
                                 song.End(b + 0.01, 37);
                         } });
    }
    // Adds the change behind the notes, so on its beat the note is sent first. The hit must be
    // heard with the change all the same.
    const auto withNotes = [&](double dBeat, std::function<void(TSong&)> f) {
        TSong::TEvents v = vNotes;
        v.push_back({ dBeat, f });
        return v;
    };
    const struct
    {
        // Eight marks and the final zero, one mark per beat: x for heard, - for silent.
        char m_aWhat[48], m_aHeard[9];
        std::function<void(TSong&)> m_Prepare;
        TSong::TEvents m_vEvents;
    } aCases[] = {
        { "Play, Stop and Play",
          "xx--xx--",
          sequencer,
          { { 0, set(kSeqPlay, 1) }, { 2, set(kSeqPlay, 0) }, { 4, set(kSeqPlay, 1) }, { 6, set(kSeqPlay, 0) } } },
        { "Stop on the first beat", "--xxxxxx", sequencer, { { 0, set(kSeqPlay, 0) }, { 2, set(kSeqPlay, 1) } } },
        { "Stop alone", "xx------", sequencer, { { 2, set(kSeqPlay, 0) } } },
        { "a pattern's key with its switch",
          "--xxxx--",
          patternKeys,
          { { 0, set(kPatternTrigger, 0) },
            { 0, set(kSeqPlay, 0) },
            { 2, set(kPatternTrigger, 1) },
            { 2, [](TSong& song) { song.Note(2, 12); } },
            { 6, [](TSong& song) { song.End(6, 12); } } } },
        { "patterns' keys end to end",
          "xxxxxxx-",
          patternKeys,
          { { 0, [](TSong& song) { song.Note(0, 12); } },
            { 4,
              [](TSong& song) {
                  // The new key comes before the release of the old one on the same beat, and both
                  // are the same key. The release must not stop the pattern that has just begun.
                  song.Note(4, 12);
                  song.End(4, 12);
              } },
            { 7, [](TSong& song) { song.End(7, 12); } } } },
        { "a muted drum's solo", "--xxxxxx", [](TSong& song) { song.Set(B::kMute + 1, 1); },
          withNotes(2, [](TSong& song) { song.Automate(B::kSolo + 1, 1); }) },
        { "MIDI Stop and Start",
          "xx--xxxx",
          sequencer,
          { { 2, [](TSong& song) { song.Midi(2, 0xFC, 0, 0); } },
            { 4, [](TSong& song) { song.Midi(4, 0xFA, 0, 0); } } } },
        { "a roll whose notes overlap", "xxxxxxxx", [](TSong& song) { song.Set(Drum(1, Place::kGate), 1); }, vRoll },
    };
    for (const auto& c : aCases)
        for (const bool bBounce : { false, true }) {
            CAPTURE(c.m_aWhat);
            CAPTURE(bBounce);
            TSong song;
            c.m_Prepare(song);
            const std::vector<float> v = song.Play(8.0, c.m_vEvents, bBounce);
            std::string sHeard;
            for (size_t b = 0; b < 8; ++b)
                sHeard += Peak(v, 24000 * b + 1200, 24000 * b + 6000) > 0.03f ? 'x' : '-';
            CHECK(sHeard == c.m_aHeard);
        }
}

TEST_CASE("Drumlin: patterns are copied to where people go, not to those that the song plays by key")
{
    for (const bool bBounce : { false, true }) {
        CAPTURE(bBounce);
        TSong song;
        // Shows the pattern and writes the first four steps of drum 5 as marks. As showing a
        // pattern is what copies it in the copy mode, that mode has to be off before this is
        // called.
        const auto stepsOf = [&](long lPattern) {
            song.Set(B::kPattern, float(lPattern));
            std::string s;
            for (long i = 0; i < 4; ++i)
                s += song[kGrid + 32 * 5 + i] != 0.0f ? 'x' : '-';
            return s;
        };
        // Pattern p gets step p alone, so a look at the steps tells where a copy came from.
        // Counting down leaves pattern 0 on display.
        for (long p = 3; p >= 0; --p) {
            song.Set(B::kPattern, float(p));
            song.Set(kGrid + 32 * 5 + p, 1);
        }
        song.Set(B::kSequencer, 1);
        song.Set(kPatternTrigger, 1);
        song.Set(kGlobalModifier, 1); // "Copy Pattern to"
        const auto key = [](double dBeat, int iPattern) {
            return std::pair(dBeat, [=](TSong& song) { song.Note(dBeat, 12 + iPattern); });
        };
        // Keys bring patterns 1 and 2 on display while the copy mode is on. Neither may be written
        // over.
        song.Play(3.0, { key(1, 1), key(2, 2) }, bBounce);
        CHECK(song[B::kPattern] == 2.0f);
        // A choice by hand does copy. Pattern 7 gets the steps of pattern 0, where the user was
        // last, and not those of pattern 2, which a key brought up.
        song.Set(B::kPattern, 7);
        // Beat 4 is counted from the song's start and lies in this second stretch, which begins
        // around beat 3.
        song.Play(2.0, { key(4, 3) }, bBounce);
        CHECK(song[B::kPattern] == 3.0f);
        song.Set(kGlobalModifier, 0);
        CHECK(stepsOf(7) == "x---");
        CHECK(stepsOf(1) == "-x--");
        CHECK(stepsOf(2) == "--x-");
        CHECK(stepsOf(3) == "---x");
    }
}

TEST_CASE("Drumlin: the first hit behind a change begins as the next ones do")
{
    const struct
    {
        char m_aWhat[32];
        TSong::TEvents m_vEvents;
    } aCases[] = {
        { "its mute ends",
          { { 2, [](TSong& song) { song.Automate(B::kMute, 1); } },
            { 8, [](TSong& song) { song.Automate(B::kMute, 0); } } } },
        { "the wheel moves its pitch", { { 8, [](TSong& song) { song.Midi(8, 0xB0, 1, 100); } } } },
        { "the same under a long note",
          { { 7, [](TSong& song) { song.Note(7.01, 72); } }, { 8, [](TSong& song) { song.Midi(8, 0xB0, 1, 100); } } } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        TSong song;
        song.Set(kAction, 28); // "Init:Sine"
        song.Set(B::kControllerA, 1);
        for (const auto& [lPlace, f] : { std::pair(int(Place::kPitch1 + Place::kFrom), 7.0f),
                                         { Place::kPitch1 + Place::kTo, 60.0f },
                                         { Place::kPitch1 + Place::kVia, 2.0f },
                                         { Place::kPitch1 + Place::kViaTo, 84.0f },
                                         { Place::Env(4, Place::kDecay), 0.02f } })
            song.Set(Drum(0, lPlace), f);
        // Turns the last drum down, so that the comparison hears drum 0 alone.
        song.Set(B::kLevel + 24, -84);
        // The changes stand ahead of the notes in the list, so on beat 8 the change is sent first
        // and the hit right behind it.
        TSong::TEvents v = c.m_vEvents;
        for (int b = 0; b < 10; ++b)
            v.push_back({ b, [=](TSong& s) { s.Note(b, 36); } });
        // The eighth beat is where a block begins
        const std::vector<float> sound = song.Play(10.0, v);
        // The first 10 ms of the hit on beat b, where a value that is still gliding would show.
        const auto hit = [&](long b) {
            return std::vector<float>(sound.begin() + 24000 * b, sound.begin() + 24000 * b + 480);
        };
        CHECK(Peak(hit(9)) > 0.1f);
        // The hit on beat 8 coincides with the change, the one on beat 9 comes long after it. They
        // may differ by 2% of the peak.
        CHECK(Difference(hit(8), hit(9)) < 0.02f * Peak(hit(9)));
    }
    // The song moves a pan alone, whatever drum the editor shows
    TSong song;
    song.Set(Drum(0, Place::kPanTo), 0.5f);
    // Automation moves the pan alone, and the target stays at 0.5 even though this drum is shown.
    // The step of 0.1 by hand then takes it to 0.6.
    song.Play(0.1, { { 0, [](TSong& s) { s.Automate(B::kPanning, 30); } } });
    song.Automate(B::kPanning, 20);
    CHECK(song[Drum(0, Place::kPanTo)] == 0.5f);
    song.Set(B::kPanning, song[B::kPanning] + 0.1f); // by hand its modulation goes along
    CHECK(song[Drum(0, Place::kPanTo)] == doctest::Approx(0.6f));
}

TEST_CASE("Drumlin: a dialog that the song asks for opens on the main thread, which may go on with idle calls")
{
    for (const bool bBounce : { false, true }) {
        CAPTURE(bBounce);
        TSong song;
        int iOpened = 0;
        // Calls Idle from within the dialog, as a main loop would. The request must be off the
        // list by then, or the dialog would open a second time.
        song.m_Host.m_WhileOpen = [&] {
            ++iOpened;
            CHECK(IsMainThread());
            song->Idle();
        };
        // The request comes from the audio thread. Live, the fifth block brings an idle call that
        // opens the dialog. In a bounce it has to wait for the call below.
        song.Play(0.1, { { 0, [](TSong& s) { s.Automate(kLoadSample, 1); } } }, bBounce);
        song->Idle();
        CHECK(iOpened == 1);
    }
}

TEST_CASE("Drumlin: steps move parameters")
{
    TDrumlin drumlin;
    drumlin.Set(B::kSeqEditMode, 1);
    drumlin.Set(kMirror + Place::kCutoff, 0.2f); // the cutoff has 100 positions
    drumlin.Set(kStepSelect, 5);
    drumlin.Set(kRowTrigger + 5, 1);
    // The first move merely picks the parameter, number 1000 + 236, and the step's offset stays 0.
    // The second one counts: 0.7 - 0.2 is 0.5, or 50 positions.
    drumlin.Set(kStepOffsets + Place::kCutoff, 0.5f);
    CHECK(drumlin[kOffsetParam] == 1236.0f);
    CHECK(drumlin[kRowOffset + 5] == 0.0f);
    drumlin.Set(kStepOffsets + Place::kCutoff, 0.7f);
    CHECK(drumlin[kRowOffset + 5] == 50.0f);
    // The knob stands at position 20, so an offset of -50 would give -30. What is shown stops at
    // 0.
    drumlin.Set(kRowOffset + 5, -50);
    CHECK(drumlin[kStepOffsets + Place::kCutoff] == 0.0f);
    CHECK(drumlin.Text(kOffsetParam) == "Filter Cutoff         ");
    drumlin.Set(kOffsetState, 1);
    drumlin.Set(kOffsetState, 3);
    CHECK(drumlin[kOffsetState] == 2.0f);
    drumlin.Set(kStepSelect, 32); // none
    drumlin.Set(kOffsetMenu, 3);  // "Delete"
    CHECK(LongFromKolxNumber(drumlin->GetProperty(MakePropertyID(1038))) == 0);
    CHECK(drumlin.Text(kOffsetParam).empty());
}

TEST_CASE("Drumlin: takes one drum of a setting, and the sounds of the compact instrument")
{
    TDrumlin from, to;
    from.Set(Drum(2, Place::kPitch1), 30);
    from.Set(B::kLevel + 2, -9);
    const std::vector<char> v = from.Save(), before = to.Save();
    const auto pRequest = KolxAdopt(__KolxDictionary::CreateMutable());
    // Keys 38 and 40 mean drums 2 and 4, so drum 2 of the setting goes into drum 4 here under the
    // name that the request gives.
    pRequest->Put("ReadVoiceDataForNoteNumber", KolxNumberWithLong(38));
    pRequest->Put("WriteVoiceDataForNoteNumber", KolxNumberWithLong(40));
    pRequest->Put("ChannelName", KolxStringCreate("Mine"));
    REQUIRE(to.Load(v, 0, pRequest.Get()) == 0);
    CHECK(to.Hit(4) == from.Hit(2));
    CHECK(to[B::kLevel + 4] == -9.0f);
    CHECK(to.Text(B::kVoiceSelect) == "05: Mine");
    const std::vector<char> after = to.Save();
    // Compares the neighbours' first 1132 bytes, 283 words, before and after. A drum has 355
    // words, and from word 283 on come its flags for the patterns.
    for (const long d : { 2L, 3L, 5L })
        CHECK(std::memcmp(before.data() + 8976 + 4 * (1000 + 355 * d), after.data() + 8976 + 4 * (1000 + 355 * d),
                          1132) == 0);

    // The smaller instrument's setting has 1400 floats from byte 2056 on, and 2056 + 5600 = 7656.
    // Its header carries another plug-in number, 281 instead of 238.
    std::vector<char> compact(7656);
    const tSetHeader header = { 7656, 2, 0, 0, 1400, 0x564F524E, 0x50505354, 281 };
    std::memcpy(compact.data(), &header, sizeof header);
    std::span<float const> const module = GetDrumModule(0, 0);
    std::memcpy(compact.data() + 2056, module.data(), 5600);
    REQUIRE(to.Load(compact) == 0);
    CHECK(to.Text(B::kVoiceSelect) == "01: Heavy Kick");
    // The pitch isn't a single value there: two of the module's values add up to the note.
    CHECK(to[Drum(0, Place::kPitch1)] == module[1019] + module[600]);
    CHECK(Peak(to.Hit(0)) > 0.05f);
    // The sound goes to the first drum, and drums 1 and 24 come out alike.
    CHECK(to.Hit(1) == to.Hit(24));
}

TEST_CASE("Drumlin: a pitch as a frequency, with the host's tuning")
{
    const struct
    {
        // 508.355 Hz lies halfway between notes 71 and 72 and is given as 71 with 50 cents. With a
        // tuning of 10 cents up, 440 Hz is 10 cents below A.
        float m_fTuning, m_fHertz, m_fNote, m_fCents;
    } aCases[] = { { 0, 440, 69, 0 },
                   { 0, 466.1638f, 70, 0 },
                   { 0, 508.355f, 71, 50 },
                   { 0, 380.836f, 67, -50 },
                   { 10, 440, 69, -10 } };
    CTestHost host;
    for (const auto& c : aCases) {
        CAPTURE(c.m_fHertz);
        host.m_fTuning = c.m_fTuning;
        float fNote, fCents, fHertz;
        CDEPNoteToHertz::HertzToSemiCent(c.m_fHertz, fNote, fCents, &host);
        // Adds notes and cents before comparing, so 71 with 50 cents counts the same as 72 with
        // -50.
        CHECK(std::abs(fNote - c.m_fNote + 0.01f * (fCents - c.m_fCents)) < 0.001f);
        CDEPNoteToHertz::SemiCentToHertz(c.m_fNote, c.m_fCents, fHertz, &host);
        CHECK(fHertz == doctest::Approx(c.m_fHertz).epsilon(1e-5));
    }
}

TEST_CASE("Drumlin: a pitch stays where notes reach, and is shown so")
{
    TDrumlin drumlin;
    // Notes reach from 12 with -50 cents to 119 with 50. 8500 Hz is above that and becomes 440 *
    // 2^(50.5/12), about 8134 Hz. 15 Hz becomes about 15.9. The shown frequency follows what was
    // stored, not what was asked for.
    for (const auto& [fSet, fNote, fCents, fShown] : { std::array{ 8500.0f, 119.0f, 50.0f, 8134.0f },
                                                       { 15.0f, 12.0f, -50.0f, 15.9f },
                                                       { 440.0f, 69.0f, 0.0f, 440.0f } }) {
        drumlin.Set(kMirror + Place::kHertz1, fSet);
        CHECK(drumlin[Drum(0, Place::kPitch1)] == fNote);
        CHECK(drumlin[Drum(0, Place::kDetune1)] == fCents);
        CHECK(drumlin[kMirror + Place::kHertz1] == doctest::Approx(fShown));
    }
}

TEST_CASE("Drumlin: modulation keeps its distance where the song leaves a knob at its end")
{
    const long lCutoff = Drum(3, Place::kCutoff), lMod = lCutoff + Place::kTo, lVia = lCutoff + Place::kViaTo;
    TDrumlin drumlin;
    // Sends automation back to position 30, where the knob stood at 0.3, and returns both
    // modulation targets. lMove shifts the indexes from drum 3 to the drum that is asked for, 400
    // per drum.
    const auto atStart = [=](TDrumlin& which, long lDrum) { // where the automation begins again
        const long lMove = 400 * (lDrum - 3);
        which->CtrlSetFaderPosition(lCutoff + lMove, 30, kSourceAutomation);
        return std::array{ which[lMod + lMove], which[lVia + lMove] };
    };
    drumlin.Set(lCutoff, 0.3f);
    drumlin.Set(lMod, 0.8f);
    drumlin.Set(lVia, 0.5f);
    const std::array afSet = { drumlin[lMod], drumlin[lVia] };
    const std::vector<char> plain = drumlin.Save();
    // Positions that aren't held at an end say everything, so these words stay zero.
    for (long l = 527; l < 1000; ++l)
        CHECK(Word(plain, l) == 0.0f); // as ever, where positions tell all
    // The cutoff goes to 1.0. Its target was 0.5 above and would be 1.5, so it is held at 1. The
    // true distance now has to be remembered apart from the position, and the setting saved next
    // must carry it.
    drumlin->CtrlSetFaderPosition(lCutoff, 100, kSourceAutomation);
    CHECK(drumlin[lMod] == 1.0f);
    const std::vector<char> v = drumlin.Save();

    TDrumlin loaded, copied;
    REQUIRE(loaded.Load(v) == 0);
    CHECK(loaded.Save() == v);
    // From the loaded setting the way back has to end at 0.8 and 0.5 exactly, as set.
    CHECK(atStart(loaded, 3) == afSet);
    drumlin.Set(B::kVoiceSelect, 3);
    drumlin.Set(kAction, 0);
    copied->Idle();
    copied.Set(B::kVoiceSelect, 6);
    copied.Set(kAction, 27); // swap
    CHECK(atStart(copied, 6) == afSet);
    // Pushes the copy in drum 6 to the end as well, 1200 being three drums of 400. Two swaps then
    // send it through the clipboard and back, which has to keep the distances too.
    copied->CtrlSetFaderPosition(lCutoff + 1200, 100, kSourceAutomation);
    copied.Set(kAction, 27);
    copied.Set(kAction, 27);
    CHECK(atStart(copied, 6) == afSet);
}

TEST_CASE("Drumlin: a way to its keys outlives it")
{
    const TTempSoundFile tone(Sine(24000, 480.0f, 0.5f));
    const auto pURL = KolxAdopt(tone.m_Ref.CreateURL());
    auto pDrumlin = std::make_unique<TDrumlin>();
    CHECK((*pDrumlin)->MakeViewDataSource(VXDSPViewDataSourceType(11)) == nullptr);
    const auto pSource = KolxAdopt(static_cast<VXDSPDS1DataSource*>((*pDrumlin)->MakeViewDataSource(kViewDrumSynth)));
    std::vector<CFileRef> vFiles;
    // Keys 35 and 61 lie just outside the 25 drums and load nothing. Key 60 is the last drum,
    // which is then shown.
    for (const auto& [lNote, lFiles] : { std::pair(35L, 0L), { 61L, 0L }, { 60L, 1L } }) {
        pSource->loadSample_forNote(pURL.Get(), lNote);
        CHECK((*pDrumlin)->GetUsedFiles(vFiles) == lFiles);
    }
    CHECK((*pDrumlin)[B::kVoiceSelect] == 24.0f);
    pDrumlin.reset();
    // The instrument is gone by now. There is nothing left to check but that the call returns.
    pSource->loadSample_forNote(pURL.Get(), 40);
}

TEST_CASE("Drumlin: a kit whose files are missing silences nothing")
{
    TDrumlin drumlin;
    // One zone covers the keys of all 25 drums, and its file doesn't exist. Where nothing at all
    // can be loaded, the drums keep what they had.
    drumlin.m_Host.m_vZones = { { 36, 60, 36, 0, 127, "/nowhere/missing.wav" } };
    const TTempSoundFile any(Sine(480, 480.0f, 0.5f));
    const std::string sKit = any.m_sPath + ".cvx";
    std::ofstream(sKit) << "kit";
    const std::vector<float> vBefore = drumlin.Hit(3);
    drumlin->SetProperty(MakePropertyID(1023), KolxAdopt(KolxNumberWithLong(1)).Get());
    drumlin->SetProperty(MakePropertyID(1028), KolxAdopt(KolxStringCreate("file://" + sKit)).Get());
    CHECK(Peak(vBefore) > 0.01f);
    CHECK(drumlin.Hit(3) == vBefore);
    std::filesystem::remove(sKit);
}

TEST_CASE("Drumlin: no envelope sustains above its decay, as dragged in the editor")
{
    TDrumlin drumlin;
    drumlin.Set(kMirror + 198, 0.3f); // decay
    drumlin.Set(kMirror + 199, 0.8f);
    // The sustain asked for 0.8 but is held at the decay's level, in the mirror and in the drum
    // behind it.
    CHECK(drumlin[kMirror + 198] < 0.4f);
    CHECK(drumlin[kMirror + 199] == drumlin[kMirror + 198]);
    CHECK(drumlin[Drum(0, 199)] == drumlin[kMirror + 198]);
    // Lowering the decay takes the sustain along.
    drumlin.Set(kMirror + 198, 0.1f);
    CHECK(drumlin[Drum(0, 199)] == drumlin[Drum(0, 198)]);
    // Automation may bring the sustain first
    for (const long d : { 0, 1 }) {
        CAPTURE(d);
        drumlin.Set(Drum(d, 198), 0.1f);
        // Set on the drum itself, 0.6 is above the first level of 0.1 for a moment. It must be
        // kept, since the following value of 0.8 makes room for it. Drum 0 is on display here and
        // drum 1 isn't.
        drumlin.Set(Drum(d, 199), 0.6f);
        drumlin.Set(Drum(d, 198), 0.8f);
        drumlin.Set(B::kVoiceSelect, float(d));
        CHECK(drumlin[Drum(d, 199)] == doctest::Approx(0.6f).epsilon(0.01));
        CHECK(drumlin[kMirror + 199] == drumlin[Drum(d, 199)]);
    }
}

TEST_CASE("Drumlin: what moves one hit leaves the next ones alone")
{
    const struct
    {
        char m_aWhat[40];
        // Does the thing that must have no lasting effect. It runs in one of two instances that
        // are otherwise treated alike.
        void (*m_pMove)(TDrumlin&);
    } aCases[] = {
        { "a controller, for one overlapping hit",
          [](TDrumlin& drumlin) {
              drumlin.Key(36);
              drumlin.Run(512);
              // The number is that of the parameter itself, place kPitch1 of drum 0.
              drumlin.SendNRPN(1000 + Place::kPitch1, 111);
              drumlin.Key(36);
              drumlin.Run(512);
          } },
        { "a controller, for a hit that never came",
          [](TDrumlin& drumlin) {
              drumlin.SendNRPN(1000 + Place::kPitch1, 111);
              drumlin.Run(512);
          } },
        { "a step, before another setting",
          [](TDrumlin& drumlin) {
              const std::vector<char> v = drumlin.Save();
              // Choosing step 5 brings its moved value into play, and the setting loaded right
              // behind it was saved with step 0 chosen.
              drumlin.Set(kStepSelect, 5);
              drumlin.Load(v);
          } },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        std::vector<float> aSounds[2];
        for (const bool bMoved : { false, true }) {
            TDrumlin drumlin;
            drumlin.Set(Drum(0, Place::kTriggerMode), 1);
            drumlin.Set(kMirror + 198, 0.5f);
            drumlin.Set(B::kSeqEditMode, 1);
            drumlin.Set(kRowTrigger, 1);
            drumlin.Set(kRowTrigger + 5, 1);
            drumlin.Set(kStepSelect, 5);
            // Step 5 moves one parameter. The first value only names it, the second one makes the
            // offset.
            for (const float f : { 0.2f, 0.9f })
                drumlin.Set(kStepOffsets + Place::kSat1, f);
            drumlin.Set(kStepSelect, 0);
            if (bMoved)
                c.m_pMove(drumlin);
            drumlin->Reset();
            drumlin.Key(36);
            drumlin.Run(512);
            // The second of two overlapping hits is measured, since the first is the one a
            // controller may move.
            drumlin.Key(36);
            aSounds[bMoved] = drumlin.Run(4096);
        }
        CHECK(Peak(aSounds[0]) > 0.1f);
        CHECK(Difference(aSounds[0], aSounds[1]) < 1e-6f);
    }
}

TEST_CASE("Drumlin: a drum that rings leaves the steps of its pattern behind")
{
    std::vector<float> aSounds[2];
    for (const bool bMoved : { false, true }) {
        TDrumlin drumlin;
        drumlin.Set(kMirror + 198, 1.0f);
        drumlin.Set(B::kSeqEditMode, 1);
        drumlin.Set(kRowTrigger, 1);
        for (const float f : { 0.2f, 0.9f })
            if (bMoved)
                drumlin.Set(kStepOffsets + Place::kSat1, f);
        drumlin.Key(36);
        drumlin.Run(4096);
        drumlin.Set(B::kPattern, 2);
        // The new pattern moves nothing. These 1024 frames leave time for the ringing drum to get
        // back to its own value before the comparison.
        drumlin.Run(1024);
        aSounds[bMoved] = drumlin.Run(4096);
    }
    CHECK(Peak(aSounds[0]) > 0.1f);
    CHECK(Difference(aSounds[0], aSounds[1]) < 1e-6f);
}

TEST_CASE("Drumlin: a knob that steps move as well is heard at once")
{
    std::vector<float> aSounds[2];
    for (const bool bTurns : { false, true }) {
        TDrumlin drumlin;
        drumlin.Set(kMirror + 198, 1.0f); // a long decay
        drumlin.Set(B::kSeqEditMode, 1);
        drumlin.Set(kStepSelect, 5);
        drumlin.Set(kRowTrigger + 5, 1);
        for (const float f : { 0.2f, 0.5f })
            drumlin.Set(kStepOffsets + Place::kSat1, f);
        drumlin.Key(36);
        drumlin.Run(4096);
        if (bTurns)
            drumlin.Set(kMirror + Place::kSat1, 0.9f);
        aSounds[bTurns] = drumlin.Run(4096);
    }
    CHECK(Difference(aSounds[0], aSounds[1]) > 0.1f * Peak(aSounds[0]));
}

TEST_CASE("Drumlin: a loaded song stays as it is, whatever keys did just before")
{
    TDrumlin drumlin;
    drumlin.Set(B::kSequencer, 1);
    drumlin.Set(kPatternTrigger, 1);
    drumlin.Set(B::kVoiceTrigMode, 1); // keys mute
    drumlin.Run(512);
    const std::vector<char> v = drumlin.Save();
    // Key 17 would choose pattern 5 and key 39 would mute drum 3.
    for (int iKey : { 12 + 5, 36 + 3 })
        drumlin.Key(iKey);
    // RunBlock leaves out the idle call that Run makes, so both changes are still waiting when the
    // setting is loaded. The idle call after the load must not apply them to the new song.
    drumlin.RunBlock(); // the news wait for the next idle call
    REQUIRE(drumlin.Load(v) == 0);
    drumlin->Idle();
    drumlin.Run(1024);
    CHECK(drumlin[B::kPattern] == 0.0f);
    CHECK(drumlin[B::kMute + 3] == 0.0f);
}

TEST_CASE("Drumlin: a pattern keeps its length, swing and accents when a key chooses the next one with a drum")
{
    TDrumlin drumlin;
    for (const long i : { long(B::kSequencer), long(kPatternTrigger), long(kSelectsPlayed) })
        drumlin.Set(i, 1);
    drumlin.Set(B::kPattern, 1);
    drumlin.Set(kShownLength, 12);
    drumlin.Set(kShownSwing, 62);
    drumlin.Set(B::kPattern, 0);
    drumlin.Run(512);
    // These belong to pattern 0, the one on display. The shown length and swing are copies for the
    // current pattern, and must not be written to the wrong one while it changes.
    const float fLength = drumlin[B::kSeqLength], fSwing = drumlin[B::kSeqSwing];
    // Both keys fall into the same block, so the shell learns of the new pattern and the new drum
    // together.
    drumlin.Key(13);
    drumlin.Key(40);
    drumlin.Run(512);
    CHECK(drumlin[B::kPattern] == 1.0f);
    CHECK(drumlin[B::kVoiceSelect] == 4.0f);
    CHECK(drumlin[B::kSeqLength] == fLength);
    CHECK(drumlin[B::kSeqSwing] == fSwing);
    CHECK(drumlin[B::kSeqLength + 1] == 12.0f);
}

TEST_CASE("Drumlin: steps go into the pattern that is shown, until the next one comes")
{
    TDrumlin drumlin;
    drumlin.Set(B::kSequencer, 1);
    drumlin.Set(kPatternTrigger, 1);
    drumlin.Set(B::kPatTrigMode, 3); // "Toggle on Step 1"
    drumlin.Run(512);
    drumlin.Key(12);
    drumlin.Run(2048);
    drumlin.Key(13);
    drumlin.Run(512);
    // Pattern 1 waits for the running one to come round, so pattern 0 stays on display and takes
    // the step below.
    CHECK(drumlin[B::kPattern] == 0.0f);
    drumlin.Set(kRowTrigger + 4, 1);
    drumlin.Set(B::kPattern, 1);
    CHECK(drumlin[kRowTrigger + 4] == 0.0f);
    drumlin.Set(B::kPattern, 0);
    CHECK(drumlin[kRowTrigger + 4] == 1.0f);
    drumlin.Run(512);
    drumlin.Key(13);
    // 40 steps of 6000 frames are more than the 32 that a pattern can have, so its first step
    // comes round within this run.
    drumlin.Run(40 * 6000);
    CHECK(drumlin[B::kPattern] == 1.0f); // it has come
}

TEST_CASE("Drumlin: a pad that was left pressed accents no drum behind a reset")
{
    TDrumlin drumlin;
    const float fPlain = Peak(drumlin.Hit(0));
    // Key pressure on drum 0, at full strength and never taken back. Hit begins with a reset,
    // which has to forget it.
    CMidiEvent<ZeroExtension> pressure(drumlin.m_lPosition, 0xA0, 36, 127);
    drumlin->MidiEvent(&pressure);
    drumlin.Run(512);
    CHECK(Peak(drumlin.Hit(0)) == doctest::Approx(fPlain).epsilon(0.01));
}

TEST_CASE("Drumlin: a preset drum shows its own places to be moved by steps")
{
    TDrumlin drumlin;
    drumlin.Set(B::kSeqEditMode, 1);
    drumlin.Set(kRowTrigger, 1);
    drumlin.Set(kMirror + Place::kPitch1, 100);
    drumlin.Set(kAction, 28); // "Init:Kick"
    // The pitch stood at 100 before the preset came. The places for steps must show the preset's
    // value and not that one.
    CHECK(drumlin[kStepOffsets + Place::kPitch1] == drumlin[kMirror + Place::kPitch1]);
}

TEST_CASE("Drumlin: pasted steps bring their swing along")
{
    TDrumlin drumlin;
    drumlin.Set(kRowTrigger, 1);
    drumlin.Set(kSwingSel, 0);
    drumlin.Set(kTrigMenu, 0); // "Copy"
    drumlin.Set(B::kPattern, 7);
    // Pattern 7 has its swing on, the copied row had it off. The paste has to bring that flag as
    // well as the steps.
    CHECK(drumlin[kSwingSel] == 1.0f);
    drumlin.Set(kTrigMenu, 1); // "Paste"
    CHECK(drumlin[kSwingSel] == 0.0f);
}

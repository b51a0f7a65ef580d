#include "TempSoundFile.h"
#include "TestHome.h"
#include "effects/reverb/convolution/ReverbSpeakers.h"
#include "effects/reverb/convolution/SoundFieldDecoder.h"
#include "framework/RuntimeFeatures.h"
#include "framework/TestHost.h"
#include "instruments/larkspur/HarmonicSpectra.h"
#include "loops/LoopPlaybackFXMarkers.h"
#include "loops/MarkerCache.h"
#include "loops/RAMPlayer.h"
#include "midi/scriptedinstrument/MidiGenericScriptedInstrumentShell.h"
#include "platform/FileTools.h"
#include "quasar/shell/EntryPoints.h"
#include <cmath>
#include <doctest/doctest.h>
#include <sys/resource.h>
#include <sys/stat.h>

CPlugInShell* NewInstanceCLoopPlayerShell();

namespace {
bool Lists(CPlugInShell& plugIn, std::string const& sPath)
{
    std::vector<CFileRef> vFiles;
    plugIn.GetUsedFiles(vFiles);
    return std::find(vFiles.begin(), vFiles.end(), CFileRef(sPath.c_str())) != vFiles.end();
}

// Quasar with a preset in which the lines that begin with a key name this file
std::unique_ptr<CTestPlugIn> QuasarWith(char const* pKey, std::string const& sFile)
{
    CRuntimeFeatures::ConfigureForTryout();
    auto pQuasar = std::make_unique<CTestPlugIn>(CreateQ2Instance(), 0);
    const std::vector<char> v = SettingOf(**pQuasar);
    std::string s(v.begin(), v.end()), sKey = std::string("\n") + pKey + " = ";
    for (size_t u = 0; (u = s.find(sKey, u)) != std::string::npos; u += sKey.size())
        s.replace(u + sKey.size(), s.find('\n', u + 1) - u - sKey.size(), sFile);
    (*pQuasar)->SetSettings(s.data(), long(s.size()), 0, nullptr);
    return pQuasar;
}

// A private file that a setting names isn't copied into the song, which people share. A sound is, under any name, and
// also one that only other systems can decode. What the host has listed itself stays.
bool KeepsPrivateFiles()
{
    const CTestHome home("x");
    const std::string sFolder = home.Path() + "/";
    const TTempSoundFile sound(std::vector<float>(4800, 0.1f));
    std::filesystem::copy_file(sound.m_sPath, sFolder + "sound");
    ReplaceFileContent(sFolder + "id_rsa", "-----BEGIN PRIVATE KEY-----");
    ReplaceFileContent(sFolder + "diary.wav", "Dear diary, this is private");
    std::filesystem::create_symlink(sFolder + "diary.wav", sFolder + "voice.vox"); // such sounds have no header
    ReplaceFileContent(sFolder + "photo", "1234ftypheic");
    ReplaceFileContent(sFolder + "film", "1234ftypmp42");
    ReplaceFileContent(sFolder + "film.m4a", "1234ftypmp42");
    ReplaceFileContent(sFolder + "loop", "1234ftypM4A ");
    const auto isListed = [](std::string const& s) {
        CTestPlugIn player(NewInstanceCLoopPlayerShell(), 0);
        player->SetUsedFiles({ CFileRef(s.c_str()) }, {}, true);
        const bool bListed = Lists(*player, s);
        CHECK(Lists(**QuasarWith("ZnFile", s), s) == bListed);
        return bListed;
    };
    std::vector<CFileRef> vFiles = { CFileRef((sFolder + "id_rsa").c_str()) };
    (*QuasarWith("ZnFile", sound.m_sPath))->GetUsedFiles(vFiles);
    CHECK(vFiles[0].GetPath() == sFolder + "id_rsa");
    for (char const* p : { "sound", "loop", "film.m4a", "missing.wav" })
        CHECK(isListed(sFolder + p));
    for (char const* p : { "id_rsa", "diary.wav", "voice.vox", "photo", "film" })
        CHECK(!isListed(sFolder + p));
    return true;
}

// Whoever opens a pipe without a writer waits for ever, and this file of the system's has 250 GB
bool OpensOnlyFiles()
{
    const CTestHome home("x");
    const std::string sPipe = home.Path() + "/pipe";
    mkfifo(sPipe.c_str(), 0600);
    for (char const* pKey : { "SVAShpe", "SNsShpe", "SGrWind", "ZnFile" })
        for (std::string const& s : { sPipe, std::string("/proc/self/pagemap") })
            QuasarWith(pKey, s);
    return true;
}

// Each spectrum of 4 bytes takes 160 KB when it is played
bool LimitsSpectra()
{
    CHarmonicSpectra spectra;
    for (int i = 0; i < 10000; ++i)
        spectra.Add({ { 3e38f } });
    const CHarmonicSpectra loaded(spectra.Store().Get());
    float fLevel = 0.0f;
    loaded.GetHarmonicLevels(0, 1, &fLevel);
    return loaded.GetNumSpectra() <= 1000 && fLevel <= 10.0f;
}

// Without a limit, one note would ask a thousand million modifiers
bool LimitsModifiers()
{
    CTestPlugIn plugIn(new CMidiGenericScriptedInstrumentShell, 0);
    GenericScriptedInstrument& model = static_cast<CMidiGenericScriptedInstrumentShell&>(*plugIn).GetInstrument();
    for (size_t i = 0; i < Instrument::kMaxEntries; ++i) {
        model.addGeneratedComponent("", 1);
        GenericMapper& modifier = *model.modifiers.emplace_back(std::make_unique<GenericMapper>(model));
        modifier.firstComponentToModify = 1;
        modifier.generates = i % 2 == 0;
    }
    plugIn.Note(0, 60, 100);
    plugIn.Run(480);
    const auto& vOut = plugIn.m_pEventSink->m_vEvents;
    return std::any_of(vOut.begin(), vOut.end(), [](auto const& e) { return e.Kind() == 0x90; }); // else too many came
}

// The whole file has a second of sound, but the sound around each of its markers would take gigabytes. Jumps to the
// last one don't wait for the disk all the same.
bool LimitsMarkers()
{
    constexpr int kMarkers = 40000;
    const TTempSoundFile file({});
    CAudioFileIO io;
    io.CreateAndOpenChannels(file.m_Ref, 1, 16, 48000, kAudioFileTypeAIFF);
    io.Write(std::vector<float>(48000, 0.5f).data(), 0, 48000);
    std::string sMarks = { char(kMarkers >> 8), char(kMarkers & 255) };
    for (int i = 1; i <= kMarkers; ++i) {
        const char cHigh = char(i >> 8), cLow = char(i);
        if (i % 2) // lies far behind the end
            sMarks += { cHigh, cLow, cHigh, cLow, 0, 0, 1, 'x' };
        else
            sMarks += { cHigh, cLow, 0, 0, cHigh, cLow, 1, 'x' };
    }
    io.AddChunk(0x4D41524B, sMarks.data(), long(sMarks.size()), false); // MARK
    io.Close();
    io.Open(file.m_Ref, 0);
    rusage before;
    getrusage(RUSAGE_SELF, &before);
    CMarkerCacheAudioProvider cache;
    CLoopPlaybackFXMarkers markers(nullptr, file.m_Ref, &io, 2.0, 1.0);
    markers.SetAudioCache(&cache);
    rusage after;
    getrusage(RUSAGE_SELF, &after);
    CHECK(after.ru_maxrss - before.ru_maxrss < 1000000); // KB
    CRAMPlayer disk(1, 48000, 48000.0);                  // silent
    cache.setDiscStream(&disk);
    cache.commitDiscStream();
    float f = 0.0f, *pTo = &f;
    cache.read(&pTo, 1, kMarkers, 1);
    CHECK(f == 0.5f);
    return markers.GetNumberOfMarkers() == kMarkers + 1; // with the start
}

// Such gains would turn the reverb's sound into NaN for good
bool LimitsGains()
{
    const auto pDescription = KolxAdopt(__KolxDictionary::CreateMutable());
    for (char const* p : { "BfZoom", "BfFrontLeftTrim" })
        pDescription->Put(p, KolxNumberWithDouble(3e38));
    const TReverbSpeakers speakers = { {}, { { 0, -30.0f, 0.0f }, { 1, 30.0f, 0.0f } } };
    for (auto const& decoder : MakeDecoders(*pDescription, speakers))
        for (float f : decoder)
            if (!std::isfinite(f * f))
                return false;
    return true;
}
}

TEST_CASE("Settings and files from strangers do no harm")
{
    const struct
    {
        char const* m_pWhat;
        bool (*m_pIsSafe)();
    } aCases[] = {
        { "private files", KeepsPrivateFiles }, { "devices and pipes", OpensOnlyFiles },
        { "spectra", LimitsSpectra },           { "modifiers", LimitsModifiers },
        { "markers", LimitsMarkers },           { "gains", LimitsGains },
    };
    for (auto const& c : aCases) {
        CAPTURE(c.m_pWhat);
        CHECK(c.m_pIsSafe());
    }
}

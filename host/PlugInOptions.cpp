#include "PlugInOptions.h"
#include "Arguments.h"
#include "Errors.h"
#include "Parameters.h"
#include "PlugInCatalogue.h"
#include "ResultFile.h"
#include "Texts.h"
#include "Settings.h"
#include "SoundFile.h"
#include "framework/PlugInShell.h"
#include "midi/scripts/MidiScriptsBaseShell.h"
#include "platform/FileTools.h"
#include "platform/MainLoop.h"
#include "platform/Notifications.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/text/ZoneAudio.h"
#include "quasar/shell/QuasarBaseShell.h"
#include <cmath>
#include <cstdio>
#include <exception>
#include <filesystem>
#include <utility>

char const kPlayingHelp[] =
    "--set KEY=VALUE[@SECONDS]  sets a parameter before the sound begins, or then; as often as needed, in this order\n"
    "--settings FILE            loads a setting first; --save-settings FILE saves one afterwards\n"
    "--file PATH                a file that the plug-in asks for, one of a setting that has moved, or a script to run\n"
    "--project FOLDER           where the plug-in keeps files that belong to the song\n"
    "--side-chain SC.wav        what the side chain hears\n"
    "--io ID                    one of the layouts that 'vxhost show PLUGIN' lists, when the fitting one is not "
    "wanted\n"
    "--block FRAMES             the longest block, 512\n"
    "--tempo BPM                of the song, 120 or what the MIDI file says\n"
    "--quality 0|1              1 costs less where a plug-in has two qualities\n"
    "--time                     tells how long the plug-in itself took\n"
    "OUT.wav holds 32-bit floats, which some programs can't read.\n";

std::vector<std::string> PlayingOptions(std::vector<std::string> vOwn)
{
    for (char const* p : { "plugin=", "set=*", "settings=", "save-settings=", "file=*",
                           "project=", "side-chain=", "io=", "block=", "tempo=", "quality=", "time" })
        vOwn.push_back(p);
    return vOwn;
}

CHostedPlugIn::TSetup SetupOf(const CArguments& arguments)
{
    CHostedPlugIn::TSetup setup;
    setup.m_lMaxFrames = arguments.Whole("block", 512, 1, 8192);
    setup.m_dTempo = arguments.Number("tempo", 120.0, 1.0, 1000.0);
    setup.m_lQuality = arguments.Whole("quality", 0, 0, 1);
    setup.m_lLayout = arguments.Whole("io", -1, 0, 1000000);
    return setup;
}

// Sounds and notes that the command reads. A plug-in may write to a --file.
static std::vector<std::string> FilesRead(const CArguments& arguments)
{
    return { arguments.Plain()[0], arguments.Text("notes"), arguments.Text("side-chain") };
}

void CheckResults(const CArguments& arguments)
{
    const std::string sLoaded = arguments.Text("settings"), sSaved = arguments.Text("save-settings");
    std::vector<std::string> vUsed = FilesRead(arguments);
    for (const std::string& s : arguments.All("file"))
        vUsed.push_back(s);
    CheckApart(sSaved, vUsed);
    if (sSaved != sLoaded)
        CheckIsSetting(sSaved);
    vUsed.insert(vUsed.end(), { sLoaded, sSaved });
    CheckApart(arguments.Plain()[1], vUsed);
}

std::unique_ptr<CSoundReader> OpenSideChain(const CArguments& arguments, CHostedPlugIn::TSetup& setup)
{
    if (!arguments.Has("side-chain"))
        return nullptr;
    auto pSideChain = std::make_unique<CSoundReader>(arguments.Text("side-chain"));
    if (pSideChain->Rate() != setup.m_dRate)
        throw TFailure("the side chain's sample rate is " + NumberText(pSideChain->Rate()) + " Hz instead of " +
                       NumberText(setup.m_dRate) +
                       (setup.m_lChannels ? "" : "; --rate " + NumberText(pSideChain->Rate()) + " plays at that"));
    setup.m_lSideChains = pSideChain->Channels();
    return pSideChain;
}

namespace {
// "KEY=VALUE", or "KEY=VALUE@SECONDS" for a change while the sound plays, like automation
struct TSetting
{
    explicit TSetting(const std::string& s)
    {
        const size_t uEquals = s.find('='), uAt = s.rfind('@');
        if (uEquals == std::string::npos)
            throw TUsageError("--set takes KEY=VALUE, not '" + s + "'");
        m_sKey = s.substr(0, uEquals);
        m_bTimed = uAt != std::string::npos && uAt > uEquals && ReadQuantity(s.substr(uAt + 1), "s", m_dTime);
        m_sValue = s.substr(uEquals + 1, m_bTimed ? uAt - uEquals - 1 : std::string::npos);
    }
    std::string m_sKey, m_sValue;
    bool m_bTimed;
    double m_dTime = 0.0;
};
} // namespace

void CheckTimes(const CArguments& arguments, double dSeconds)
{
    for (const std::string& s : arguments.All("set"))
        if (const TSetting setting(s); setting.m_bTimed && setting.m_dTime >= dSeconds)
            throw TUsageError("'" + s + "' is to change " +
                              (dSeconds > 0.0 ? "after the end, which is at " + NumberText(dSeconds) + " seconds"
                                              : std::string("while something plays")));
}

// A setting that makes the plug-in ask for a file needs one. Further questions may be cancelled, also those when the
// song is played again.
template <class F> static void WithItsFile(CHostedPlugIn& hosted, const std::string& sSetting, bool bAgain, F&& set)
{
    CProgramHost& host = hosted.Host();
    const size_t uFiles = host.m_vFiles.size();
    host.m_bCancelled = false;
    set();
    if (!bAgain && host.m_bCancelled && host.m_vFiles.size() == uFiles)
        throw TFailure("'" + sSetting + "' asked for a file; --file names it");
}

static void Set(const std::string& sSetting, CHostedPlugIn& hosted, const CHostedPlugIn::TSong& song)
{
    const TSetting setting(sSetting);
    const std::string sValue = setting.m_sValue;
    const long lIndex = FindParameter(hosted, setting.m_sKey, sValue);
    if (!setting.m_bTimed) {
        WithItsFile(hosted, sSetting, false, [&] {
            SetParameter(hosted, lIndex, sValue, kSourceUser);
            hosted.Prepare(song); // because the plug-in may then have other parameters
        });
        return;
    }
    if (setting.m_dTime < 0.0)
        throw TUsageError("'" + sSetting + "' is to change before the sound begins");
    hosted.At(setting.m_dTime, [=, &hosted, bAgain = false](long) mutable {
        WithItsFile(hosted, sSetting, std::exchange(bAgain, true),
                    [&] { SetParameter(hosted, lIndex, sValue, kSourceAutomation); });
    });
}

static bool s_bSongOver = false; // later output of a script isn't about the result

// If the plug-in runs the user's own scripts, the first file is its script
static void GiveScript(CHostedPlugIn& hosted)
{
    using EScript = CMidiScriptsBaseShell::EScript;
    std::deque<std::string>& vFiles = hosted.Host().m_vFiles;
    auto* const pShell = dynamic_cast<CMidiScriptsBaseShell*>(&hosted.PlugIn());
    if (!pShell || vFiles.empty())
        return;
    const EScript eScript = pShell->TakeScript(ReadWholeFile(vFiles.front()), [](char const* pText) {
        if (!s_bSongOver)
            std::fputs(Printable(pText).c_str(), stderr);
    });
    hosted.Idle(MainLoop::Now() + 0.1); // time for the script to print its faults
    if (eScript == EScript::Fails)
        throw TFailure(vFiles.front() + " is no script that runs");
    if (eScript == EScript::Runs)
        vFiles.pop_front();
}

void CheckScript(CHostedPlugIn& hosted)
{
    auto* const pShell = dynamic_cast<CMidiScriptsBaseShell*>(&hosted.PlugIn());
    if (!pShell)
        return;
    hosted.Idle(MainLoop::Now() + 0.1); // time for the script to finish printing
    s_bSongOver = true;
    const CMidiScriptsBaseShell::TScriptError error = pShell->GetScriptError();
    if (error.m_bFatal)
        throw TFailure("the script fails: " + error.m_sText);
    if (!error.m_sText.empty())
        std::fprintf(stderr, "vxhost: the script fails at times: %s\n", Printable(error.m_sText).c_str());
}

// Quasar has told of the setting's samples that it can't read, and plays on without them
static void CheckSamples(CHostedPlugIn& hosted)
{
    using namespace QuasarSharedLib2;
    auto* const pShell = dynamic_cast<QuasarBaseShell*>(&hosted.PlugIn());
    for (int s = 0; pShell && s < kQuasarSources; ++s)
        for (const AudioAssetRef& sound : soundsOf(static_cast<QuasarPreset&>(*pShell->getPreset()), s))
            if (sound && sound->hasFlag(AudioAsset::kMissing))
                CProgramHost::m_bWarned = true;
}

void ApplySettings(const CArguments& arguments, CHostedPlugIn& hosted, const CHostedPlugIn::TSong& song)
{
    if (arguments.Has("project")) {
        std::error_code error;
        const std::filesystem::path folder = std::filesystem::absolute(arguments.Text("project"), error);
        if (std::filesystem::create_directories(folder, error); !std::filesystem::is_directory(folder))
            throw TFailure("can't make the folder '" + folder.string() + "'" +
                           (error ? ": " + error.message() : std::string()));
        hosted.Host().m_sProject = folder.string();
    }
    if (arguments.Has("save-settings"))
        CheckWritable(arguments.Text("save-settings")); // now, because otherwise the sound would be replaced without it
    hosted.Host().m_vRead = FilesRead(arguments);
    for (const std::string& sFile : arguments.All("file")) {
        std::error_code error;
        // Checks the file, because plug-ins would play what is left of a damaged one. Pipes can be read only once.
        if (std::filesystem::is_regular_file(sFile, error) && !CheckSound(sFile, sFile))
            std::fprintf(stderr, "vxhost: plug-ins may not read all of %s; they do of an uncompressed copy\n",
                         sFile.c_str());
        hosted.Host().m_vFiles.push_back(sFile);
    }
    if (arguments.Has("settings")) {
        // Read once, because it may be a pipe
        const std::string sPath = arguments.Text("settings"), sSetting = ReadWholeFile(sPath);
        LoadSettings(hosted.PlugIn(), sPath, sSetting);
        if (hosted.Host().MatchAgain()) // now that all missing files are known
            LoadSettings(hosted.PlugIn(), sPath, sSetting);
        if (dynamic_cast<QuasarBaseShell*>(&hosted.PlugIn()))
            CProgramHost::m_bWarned = false; // --set may replace damaged samples: CheckSamples looks then
    }
    GiveScript(hosted);
    if (arguments.Has("set"))
        hosted.Prepare(song); // work that the plug-in begins by itself would replace the values
    for (const std::string& sSetting : arguments.All("set"))
        Set(sSetting, hosted, song);
    CheckSamples(hosted);
    if (arguments.Plain().size() > 1) { // there is a result; the setting may use the file with its name
        const std::set<std::string> files = FilesOf(hosted.PlugIn());
        CheckApart(arguments.Plain()[1], { files.begin(), files.end() });
    }
    hosted.PlugIn().Reset(); // so that the sound starts with these values
}

static void PrintTime(const CHostedPlugIn& hosted, FILE* pTo)
{
    const double dNs = hosted.NsPerFrame();
    if (dNs > 0.0)
        std::fprintf(pTo, "%.1f ns/frame, %.0f x real time\n", dNs, 1e9 / (dNs * hosted.Setup().m_dRate));
    else
        std::fprintf(pTo, "too short to time: the first half second is not counted\n");
}

// Names the parameters that were set and have another value once the setting is loaded again
static void TellUnsaved(CHostedPlugIn& hosted, const std::string& sPath, const std::string& sSetting)
{
    std::vector<std::string> vNames;
    SetAlertHandler([](AlertRecord const&) { return 0; }); // the user has seen these alerts
    try {
        CHostedPlugIn loaded(hosted.Entry(), hosted.Setup());
        loaded.Host().m_sProject = hosted.Host().m_sProject;
        LoadSettings(loaded.PlugIn(), sPath, sSetting);
        loaded.Prepare({});
        vNames = ListUnsaved(hosted, loaded.PlugIn());
    } catch (const std::exception&) { // the result was written anyway
    }
    std::string s;
    for (const std::string& sName : vNames)
        s += (s.empty() ? "" : &sName == &vNames.back() ? " and " : ", ") + sName;
    if (!s.empty())
        std::fprintf(stderr, "vxhost: %s doesn't keep %s\n", sPath.c_str(), Printable(s).c_str());
}

void FinishPlaying(const CArguments& arguments, CHostedPlugIn& hosted)
{
    hosted.Idle(MainLoop::Now() + 0.1); // so that the last measurements get into the settings
    if (arguments.Has("save-settings")) {
        const std::string sPath = arguments.Text("save-settings"), sSetting = SaveSettings(hosted.PlugIn(), sPath);
        if (!hosted.m_Set.empty())
            TellUnsaved(hosted, sPath, sSetting);
    }
    if (arguments.Has("time"))
        PrintTime(hosted, arguments.Plain()[1] == "-" ? stderr : stdout);
}

void CheckEnd(CHostedPlugIn& hosted, const std::string& sResult, char const* pOption, double dSeconds)
{
    constexpr double kShort = 0.3; // as long as filters ring; nobody misses that
    if (const double d = hosted.RingsFor(); d > kShort)
        std::fprintf(stderr, "vxhost: %s ends while the sound still rings; %s %.0f lets it ring out\n", sResult.c_str(),
                     pOption, std::ceil(dSeconds + d));
}

// Says if there are no notes, or if several channels are played, which may explain a bass that plays the drums' notes
static void TellChannels(const TNotes& notes, const std::string& sFile, bool bSounds)
{
    std::set<int> channels;
    for (const TTimedEvent& event : notes.m_vEvents)
        if ((event.m_aBytes[0] & 0xF0) == 0x90 && event.m_aBytes[2])
            channels.insert(1 + (event.m_aBytes[0] & 0x0F));
    std::string s;
    for (const int i : channels)
        s += (s.empty() ? "" : i == *channels.rbegin() ? " and " : ", ") + std::to_string(i);
    if (channels.empty())
        std::fprintf(stderr, "vxhost: %s has no notes\n", sFile.c_str());
    else if (bSounds && channels.size() > 1)
        std::fprintf(stderr, "vxhost: %s has notes on channels %s; all are played\n", sFile.c_str(), s.c_str());
}

TNotes PlayNotes(const CArguments& arguments, const std::string& sNotes, CHostedPlugIn& hosted)
{
    TNotes notes = ReadNotes(sNotes, arguments.Has("tempo") ? hosted.Tempi()[0].m_dTempo : 0.0);
    TellChannels(notes, sNotes, hosted.PlugIn().GetPlugInType() != kPlugInMidiEffect);
    if (!notes.m_vTempi.empty())
        hosted.SetTempi(notes.m_vTempi, notes.m_vSignatures);
    for (const TTimedEvent& event : notes.m_vEvents)
        hosted.At(event);
    return notes;
}

void CheckSoundName(const std::string& sPath)
{
    const std::string sEnd = LowerCase(FileExtension(sPath));
    if (!sEnd.empty() && sEnd != "wav")
        throw TUsageError("can't write " + sPath + ": the result is a WAV file; its name ends in .wav");
}

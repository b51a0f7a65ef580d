#include "PlugInOptions.h"
#include "Arguments.h"
#include "Errors.h"
#include "Parameters.h"
#include "PlugInCatalogue.h"
#include "Texts.h"
#include "Settings.h"
#include "SoundFile.h"
#include "framework/PlugInShell.h"
#include "platform/FileTools.h"
#include "platform/MainLoop.h"
#include <cstdio>

std::vector<std::string> PlayingOptions(std::vector<std::string> vOwn)
{
    for (char const* p : { "plugin=", "set=*", "settings=", "save-settings=", "file=*",
                           "side-chain=", "io=", "block=", "tempo=", "quality=", "time" })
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

std::unique_ptr<CSoundReader> OpenSideChain(const CArguments& arguments, CHostedPlugIn::TSetup& setup)
{
    if (!arguments.Has("side-chain"))
        return nullptr;
    auto pSideChain = std::make_unique<CSoundReader>(arguments.Text("side-chain"));
    if (pSideChain->Rate() != setup.m_dRate)
        throw TFailure("the side chain's sample rate is " + NumberText(pSideChain->Rate()) + " Hz instead of " +
                       NumberText(setup.m_dRate));
    setup.m_lSideChains = pSideChain->Channels();
    return pSideChain;
}

// "KEY=VALUE", or "KEY=VALUE@SECONDS" for a change while the sound plays, as automation makes it
static void Set(const std::string& sSetting, CHostedPlugIn& hosted)
{
    const size_t uEquals = sSetting.find('=');
    if (uEquals == std::string::npos)
        throw TUsageError("--set takes KEY=VALUE, not '" + sSetting + "'");
    const size_t uAt = sSetting.rfind('@');
    const std::string sGiven = sSetting.substr(uEquals + 1, uAt > uEquals ? uAt - uEquals - 1 : std::string::npos);
    const long lIndex = FindParameter(hosted.PlugIn(), sSetting.substr(0, uEquals), sGiven);
    double dTime;
    if (uAt == std::string::npos || uAt < uEquals || !ReadNumber(sSetting.substr(uAt + 1), dTime)) {
        SetParameter(hosted, lIndex, sSetting.substr(uEquals + 1), kSourceUser);
        hosted.Idle(); // it may bring other parameters
        hosted.FinishTasks();
        return;
    }
    if (dTime < 0.0)
        throw TUsageError("'" + sSetting + "' is to change before the sound begins");
    const std::string sValue = sSetting.substr(uEquals + 1, uAt - uEquals - 1);
    hosted.At(dTime, [=, &hosted](long) { SetParameter(hosted, lIndex, sValue, kSourceAutomation); });
}

void ApplySettings(const CArguments& arguments, CHostedPlugIn& hosted)
{
    for (const std::string& sFile : arguments.All("file"))
        hosted.Host().m_vFiles.push_back(sFile);
    if (arguments.Has("settings"))
        LoadSettings(hosted.PlugIn(), arguments.Text("settings"));
    for (const std::string& sSetting : arguments.All("set"))
        Set(sSetting, hosted);
    hosted.PlugIn().Reset(); // the sound starts with these values
}

static void PrintTime(const CHostedPlugIn& hosted, double dRate)
{
    const double dNs = hosted.NsPerFrame();
    if (dNs > 0.0)
        std::printf("%.1f ns/frame, %.0f x real time\n", dNs, 1e9 / (dNs * dRate));
    else
        std::printf("too short to time: the first half second is not counted\n");
}

void FinishPlaying(const CArguments& arguments, CHostedPlugIn& hosted, double dRate)
{
    if (arguments.Has("save-settings")) {
        hosted.Idle(MainLoop::Now() + 0.1); // what was measured last belongs to them
        SaveSettings(hosted.PlugIn(), arguments.Text("save-settings"));
    }
    if (arguments.Has("time"))
        PrintTime(hosted, dRate);
}

double PlayNotes(const CArguments& arguments, const std::string& sNotes, CHostedPlugIn& hosted)
{
    std::vector<TTempo> vTempi = hosted.Tempi();
    const std::vector<TTimedEvent> vEvents = ReadNotes(sNotes, vTempi);
    if (!arguments.Has("tempo"))
        hosted.SetTempi(std::move(vTempi));
    for (const TTimedEvent& event : vEvents)
        hosted.At(event);
    return vEvents.empty() ? 0.0 : vEvents.back().m_dTime;
}

void CheckSoundName(const std::string& sPath)
{
    const std::string sEnd = LowerCase(FileExtension(sPath));
    if (!sEnd.empty() && sEnd != "wav")
        throw TUsageError("can't write " + sPath + ": the result is a WAV file; its name ends in .wav");
}

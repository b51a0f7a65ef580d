#include "PlugInOptions.h"
#include "Arguments.h"
#include "Errors.h"
#include "Parameters.h"
#include "Settings.h"
#include "SoundFile.h"
#include "framework/PlugInShell.h"
#include <cstdio>

CHostedPlugIn::TSetup SetupOf(const CArguments& arguments)
{
    CHostedPlugIn::TSetup setup;
    setup.m_lMaxFrames = arguments.Whole("block", 512, 1, 8192);
    setup.m_dTempo = arguments.Number("tempo", 120.0, 1.0, 1000.0);
    setup.m_lQuality = arguments.Whole("quality", 0, 0, 1);
    return setup;
}

void ApplySettings(const CArguments& arguments, CPlugInShell& plugIn)
{
    if (arguments.Has("settings"))
        LoadSettings(plugIn, arguments.Text("settings"));
    for (const std::string& sSetting : arguments.All("set"))
        SetParameter(plugIn, sSetting);
    plugIn.Reset(); // the sound starts with these values
}

static void PrintTime(const CHostedPlugIn& hosted, double dRate)
{
    const double dNs = hosted.NsPerFrame();
    if (dNs > 0.0)
        std::printf("%.1f ns/frame, %.0f x real time\n", dNs, 1e9 / (dNs * dRate));
    else
        std::printf("too short to time: the first half second is not counted\n");
}

void WriteResults(const CArguments& arguments, CHostedPlugIn& hosted, const std::string& sName, const TSound& output)
{
    if (output.m_vChannels.empty())
        throw TFailure(sName + " has no sound output");
    WriteSound(arguments.Plain()[1], output);
    if (arguments.Has("save-settings"))
        SaveSettings(hosted.PlugIn(), arguments.Text("save-settings"));
    if (arguments.Has("time"))
        PrintTime(hosted, output.m_dRate);
}

#include "Arguments.h"
#include "Commands.h"
#include "Errors.h"
#include "HostedPlugIn.h"
#include "Parameters.h"
#include "PlugInCatalogue.h"
#include "Settings.h"
#include "SoundFile.h"
#include "framework/PlugInShell.h"
#include <cmath>
#include <cstdio>

void PrintTime(const CHostedPlugIn& hosted, double dRate)
{
    const double dNs = hosted.NsPerFrame();
    if (dNs > 0.0)
        std::printf("%.1f ns/frame, %.0f x real time\n", dNs, 1e9 / (dNs * dRate));
    else
        std::printf("too short to time: the first half second is not counted\n");
}

void RenderCommand(const std::vector<std::string>& vWords)
{
    const CArguments arguments(vWords, { "plugin=", "set=", "settings=", "save-settings=", "side-chain=", "block=", "tail=", "tempo=", "quality=", "time", "repeat=" });
    if (arguments.Plain().size() != 2 || !arguments.Has("plugin"))
        throw TUsageError("render takes IN.wav OUT.wav --plugin PLUGIN");
    const TPlugInEntry entry = FindPlugIn(arguments.Text("plugin"));
    const double dTail = arguments.Number("tail", 0.0, 0.0, 3600.0);
    const long lRepeat = arguments.Whole("repeat", 1, 1, 10000);
    CHostedPlugIn::TSetup setup;
    setup.m_lMaxFrames = arguments.Whole("block", 512, 1, 8192);
    setup.m_dTempo = arguments.Number("tempo", 120.0, 1.0, 1000.0);
    setup.m_lQuality = arguments.Whole("quality", 0, 0, 1);

    const TSound input = ReadSound(arguments.Plain()[0]);
    TSound sideChain;
    if (arguments.Has("side-chain"))
        sideChain = ReadSound(arguments.Text("side-chain"));
    setup.m_dRate = input.m_dRate;
    if (!sideChain.m_vChannels.empty() && sideChain.m_dRate != input.m_dRate)
        throw TFailure("the side chain has another sample rate than the input");

    CHostedPlugIn hosted(entry, long(input.m_vChannels.size()), setup);
    if (arguments.Has("settings"))
        LoadSettings(hosted.PlugIn(), arguments.Text("settings"));
    for (const std::string& sSetting : arguments.All("set"))
        SetParameter(hosted.PlugIn(), sSetting);
    hosted.PlugIn().Reset();

    TSound output;
    output.m_dRate = input.m_dRate;
    const long lFrames = input.Frames() + std::lround(dTail * input.m_dRate);
    for (long i = 0; i < lRepeat; ++i)
        output.m_vChannels = hosted.Render(input.m_vChannels, sideChain.m_vChannels, lFrames);
    if (output.m_vChannels.empty())
        throw TFailure(entry.m_sName + " has no sound output");
    WriteSound(arguments.Plain()[1], output);
    if (arguments.Has("save-settings"))
        SaveSettings(hosted.PlugIn(), arguments.Text("save-settings"));
    if (arguments.Has("time"))
        PrintTime(hosted, input.m_dRate);
}

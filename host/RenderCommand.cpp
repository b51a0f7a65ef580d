#include "Arguments.h"
#include "Commands.h"
#include "Errors.h"
#include "PlugInCatalogue.h"
#include "PlugInOptions.h"
#include "SoundFile.h"
#include <cmath>

void RenderCommand(const std::vector<std::string>& vWords)
{
    const CArguments arguments(vWords, { "plugin=", "set=", "settings=", "save-settings=", "side-chain=", "block=",
                                         "tail=", "tempo=", "quality=", "time", "repeat=" });
    if (arguments.Plain().size() != 2 || !arguments.Has("plugin"))
        throw TUsageError("render takes IN.wav OUT.wav --plugin PLUGIN");
    const TPlugInEntry entry = FindPlugIn(arguments.Text("plugin"));
    const double dTail = arguments.Number("tail", 0.0, 0.0, 3600.0);
    const long lRepeat = arguments.Whole("repeat", 1, 1, 10000);
    CHostedPlugIn::TSetup setup = SetupOf(arguments);

    const TSound input = ReadSound(arguments.Plain()[0]);
    TSound sideChain;
    if (arguments.Has("side-chain"))
        sideChain = ReadSound(arguments.Text("side-chain"));
    setup.m_dRate = input.m_dRate;
    if (!sideChain.m_vChannels.empty() && sideChain.m_dRate != input.m_dRate)
        throw TFailure("the side chain has another sample rate than the input");

    CHostedPlugIn hosted(entry, long(input.m_vChannels.size()), setup);
    ApplySettings(arguments, hosted.PlugIn());

    TSound output{ input.m_dRate, {} };
    const long lFrames = input.Frames() + std::lround(dTail * input.m_dRate);
    for (long i = 0; i < lRepeat; ++i)
        output.m_vChannels = hosted.Render(input.m_vChannels, sideChain.m_vChannels, lFrames);
    WriteResults(arguments, hosted, entry.m_sName, output);
}

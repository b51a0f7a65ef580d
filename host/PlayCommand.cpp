#include "Arguments.h"
#include "Commands.h"
#include "Errors.h"
#include "Notes.h"
#include "PlugInCatalogue.h"
#include "PlugInOptions.h"
#include "SoundFile.h"
#include "framework/PlugInShell.h"
#include <cmath>

static bool IsMidiFile(const std::string& s)
{
    const std::string sEnd =
        LowerCase(s.substr(s.find_last_of('.') == std::string::npos ? s.size() : s.find_last_of('.')));
    return sEnd == ".mid" || sEnd == ".midi";
}

void PlayCommand(const std::vector<std::string>& vWords)
{
    const CArguments arguments(vWords, { "plugin=", "set=", "settings=", "save-settings=", "block=", "rate=", "tempo=",
                                         "quality=", "seconds=", "time" });
    if (arguments.Plain().size() != 2 || !arguments.Has("plugin"))
        throw TUsageError("play takes NOTES OUT.wav --plugin PLUGIN");
    const TPlugInEntry entry = FindPlugIn(arguments.Text("plugin"));
    CHostedPlugIn::TSetup setup = SetupOf(arguments);
    setup.m_dRate = arguments.Number("rate", 48000.0, 8000.0, 384000.0);
    const std::string& sNotes = arguments.Plain()[0];
    std::vector<TTempo> vTempi = { { 0.0, 0.0, setup.m_dTempo } };
    const std::vector<TTimedEvent> vEvents = IsMidiFile(sNotes) ? ReadMidiFile(sNotes, vTempi) : ReadNotes(sNotes);

    CHostedPlugIn hosted(entry, 0, setup);
    if (!arguments.Has("tempo"))
        hosted.SetTempi(std::move(vTempi));
    if (!hosted.PlugIn().IsInstrument())
        throw TFailure(entry.m_sName + " is no instrument; 'vxhost render' sends a sound through it");
    ApplySettings(arguments, hosted.PlugIn());

    size_t uNext = 0;
    hosted.m_onBlock = [&](long lPosition, long lFrames) {
        for (; uNext < vEvents.size(); ++uNext) {
            const long lTime = std::lround(vEvents[uNext].m_dTime * setup.m_dRate);
            if (lTime >= lPosition + lFrames)
                return;
            const uint8_t* const p = vEvents[uNext].m_aBytes;
            CMidiEvent<ZeroExtension> event(lTime, p[0], p[1], p[2]);
            hosted.PlugIn().MidiEvent(&event);
        }
    };
    constexpr double kRingsOut = 2.0, kLongest = 36000.0; // after the last event, unless told otherwise
    const double dSeconds =
        arguments.Number("seconds", (vEvents.empty() ? 0.0 : vEvents.back().m_dTime) + kRingsOut, 0.001, kLongest);
    if (dSeconds > kLongest)
        throw TFailure("the notes last " + NumberText(dSeconds) + " seconds; --seconds plays up to " +
                       NumberText(kLongest) + " of them");
    WriteResults(arguments, hosted, entry.m_sName,
                 { setup.m_dRate, hosted.Render({}, {}, std::lround(dSeconds * setup.m_dRate)) });
}

/*
 * Runs a file of notes through one plug-in and writes what comes out as a sound file or a MIDI
 * file. The command's function checks the words and finds the plug-in; Play then sets it up, gives
 * it notes and settings, and fixes the length. An instrument's sound is written block by block
 * while it plays. A MIDI effect goes through PlayThrough instead, which collects the sent events
 * and writes them at the end, because the length may still grow.
 */
#include "Arguments.h"
#include "Commands.h"
#include "Errors.h"
#include "MidiFile.h"
#include "PlugInCatalogue.h"
#include "PlugInOptions.h"
#include "ResultFile.h"
#include "SoundFile.h"
#include "framework/PlugInShell.h"
#include <cmath>
#include <cstdio>

static constexpr double kRingsOut = 2.0; // seconds after the last event, unless --seconds says otherwise

// An effect may go on sending notes long after its last input
static void PlayThrough(const CArguments& arguments, CHostedPlugIn& hosted, const CHostedPlugIn::TSong& song,
                        double dSeconds, const TNotes& notes)
{
    const std::string& sOut = arguments.Plain()[1];
    CheckWritable(sOut); // now, because otherwise the settings would be replaced without it
    hosted.Play(song, nullptr);
    CheckScript(hosted);
    FinishPlaying(arguments, hosted); // before the plug-in plays on
    std::vector<TTimedEvent> vEvents = hosted.SentEvents();
    // With --seconds the length stays as given and SendsFor isn't asked. Infinity leaves events
    // and length as they were. Otherwise, if dSeconds is 6 and notes come for 3 more seconds, the
    // file lasts 6 + 3 + 2 = 11 seconds.
    if (const double dMore = arguments.Has("seconds") ? 0.0 : hosted.SendsFor(); std::isinf(dMore)) {
        std::fprintf(stderr, "vxhost: %s ends while notes still come; --seconds N plays on\n", sOut.c_str());
    } else if (dMore > 0.0) {
        dSeconds += dMore + kRingsOut;
        // Fetched again, since the copy taken above lacks what was sent in the meantime.
        vEvents = hosted.SentEvents();
        std::erase_if(vEvents, [=](const TTimedEvent& event) { return event.m_dTime > dSeconds; });
    }
    // No warning if there were no notes, or if the first comes at or after the end: an empty
    // result is right then.
    if (vEvents.empty() && !notes.m_vEvents.empty() && notes.m_vEvents[0].m_dTime < dSeconds)
        std::fprintf(stderr, "vxhost: %s is empty: %s sends nothing\n", sOut.c_str(), hosted.Entry().m_sName.c_str());
    // Worked out after the cut, so that dropped events have no part in it, and for the length that
    // may have grown.
    const std::vector<TTimedEvent> vEnds = EndsOf(vEvents, dSeconds);
    vEvents.insert(vEvents.end(), vEnds.begin(), vEnds.end());
    WriteMidiFile(sOut, vEvents, hosted.Tempi(), notes.m_vSignatures, dSeconds);
}

void Play(const TPlugInEntry& entry, const CArguments& arguments)
{
    // The command's function has made sure that there are exactly two plain words.
    const std::string& sOut = arguments.Plain()[1];
    CheckResults(arguments);
    CHostedPlugIn::TSetup setup = SetupOf(arguments);
    // The rate must be in the setup before the side chain is opened and the plug-in is created, as
    // both get the setup.
    setup.m_dRate = arguments.Number("rate", 48000.0, 8000.0, 384000.0);
    const std::unique_ptr<CSoundReader> pSideChain = OpenSideChain(arguments, setup);
    CHostedPlugIn hosted(entry, setup);
    const DrvPlugInType eType = hosted.PlugIn().GetPlugInType();
    if (eType == kPlugInEffect)
        throw TFailure(entry.m_sName + " is no instrument; 'vxhost render' sends a sound through it");
    if (eType == kPlugInMidiEffect && !IsMidiFile(sOut))
        throw TUsageError(entry.m_sName + " sends notes, no sound: the result is a MIDI file (OUT.mid)");
    if (eType == kPlugInInstrument) {
        CheckSoundName(sOut);
        if (hosted.NumOutputs() == 0)
            throw TFailure(entry.m_sName + " has no sound output");
    }

    // Bus 1 is the second input bus. Its format can be asked only now that the plug-in exists, and
    // must be known before the side chain is used below.
    if (pSideChain)
        pSideChain->ArrangeFor(hosted.PlugIn().GetInputBusFormat(1));
    const TNotes notes = PlayNotes(arguments, arguments.Plain()[0], hosted);
    const double dLastNote = notes.m_vEvents.empty() ? 0.0 : notes.m_vEvents.back().m_dTime;
    ApplySettings(arguments, hosted, { nullptr, pSideChain.get(), 0 });
    constexpr double kLongest = 36000.0;
    const double dSeconds = arguments.Number("seconds", dLastNote + kRingsOut, 0.001, kLongest);
    // This concerns the default length: notes that end at 36000 seconds would need 36002. An
    // explicit --seconds can cut them.
    if (dSeconds > kLongest)
        throw TFailure("the notes last " + NumberText(dSeconds) + " seconds; --seconds plays up to " +
                       NumberText(kLongest) + " of them");
    CheckTimes(arguments, dSeconds);
    // Seconds become whole frames: 2.5 seconds at 48000 Hz are 120000.
    const CHostedPlugIn::TSong song = { nullptr, pSideChain.get(), std::lround(dSeconds * setup.m_dRate) };
    if (eType == kPlugInMidiEffect) {
        PlayThrough(arguments, hosted, song, dSeconds, notes);
        return;
    }
    CSoundWriter output(sOut, setup.m_dRate, hosted.NumOutputs(), song.m_lFrames, hosted.OutputLayout());
    hosted.Play(song, [&](float const* const* pp, long lFrames) { output.Write(pp, lFrames); });
    output.Finish();
    if (output.IsSilent() && !notes.m_vEvents.empty())
        std::fprintf(stderr, "vxhost: %s is silent\n", sOut.c_str());
    FinishPlaying(arguments, hosted);
    // With the last event at 4 seconds, the end is checked from 6 seconds on, so --seconds 5 skips
    // it. The default length always qualifies, as it is the same sum.
    if (dSeconds >= dLastNote + kRingsOut) // a user who asks for less wants it cut
        CheckEnd(hosted, sOut, "--seconds", dSeconds);
}

const TCommand kPlayCommand = {
    "play",
    "NOTES OUT.wav|OUT.mid --plugin PLUGIN [--rate 48000] [--seconds N] [--side-chain SC.wav]\n"
    "                      and render's --set, --settings, --save-settings, --file, --project, --io, --block, --tempo, "
    "--quality, --time",
    [](const std::vector<std::string>& vWords) {
        const CArguments arguments(vWords, PlayingOptions({ "rate=", "seconds=" }));
        if (arguments.Plain().size() != 2 || !arguments.Has("plugin"))
            throw TUsageError("play takes NOTES OUT.wav --plugin PLUGIN");
        Play(FindPlugIn(arguments.Text("plugin")), arguments);
    },
    "Plays notes on an instrument, or sends them through a MIDI effect (OUT.mid).\n"
    "Several instruments sound a little different each time, as real ones do. --set \"VA Phase A=0\" ends that in "
    "Quasar,\n"
    "\"Granular Random Time A=0\" in its grains and in Sample Quasar, \"Osc Start Phase=Hard\" in Larkspur, "
    "Brilliance=-1 in\n"
    "Heirloom Clav.\n"
    "--rate HZ                  48000\n"
    "--seconds N                how much to play; otherwise two seconds more than the notes\n",
    kPlayingHelp
};

/*
 * Plays a sound file through one plug-in and writes what comes out. The input is opened before the
 * plug-in is made, because its rate, channels and speakers go into the set-up. Notes and settings
 * are then applied, and the result is opened only after the checks that can still refuse the
 * command. The same song serves to prepare the plug-in and to play, and warnings about the result
 * come last.
 */
#include "Arguments.h"
#include "Commands.h"
#include "Errors.h"
#include "Layouts.h"
#include "PlugInCatalogue.h"
#include "PlugInOptions.h"
#include "SoundFile.h"
#include "framework/PlugInShell.h"
#include <cmath>
#include <cstdio>

static void Render(const std::vector<std::string>& vWords)
{
    const CArguments arguments(vWords, PlayingOptions({ "notes=", "tail=", "repeat=" }));
    // CheckResults and FinishPlaying also rely on there being two plain words.
    if (arguments.Plain().size() != 2 || !arguments.Has("plugin"))
        throw TUsageError("render takes IN.wav OUT.wav --plugin PLUGIN");
    const std::string &sIn = arguments.Plain()[0], &sOut = arguments.Plain()[1];
    CheckSoundName(sOut);
    CheckResults(arguments);
    const double dTail = arguments.Number("tail", 0.0, 0.0, 3600.0);
    const long lRepeat = arguments.Whole("repeat", 1, 1, 10000);
    CHostedPlugIn::TSetup setup = SetupOf(arguments);
    const TPlugInEntry entry = FindPlugIn(arguments.Text("plugin"));

    CSoundReader input(sIn);
    // OpenSideChain needs these: it compares the rates, and with the channels known it leaves out
    // its advice about --rate, which this command doesn't have.
    setup.m_dRate = input.Rate();
    setup.m_lChannels = input.Channels();
    setup.m_vSpeakers = input.Speakers();
    const std::unique_ptr<CSoundReader> pSideChain = OpenSideChain(arguments, setup);
    // Made after OpenSideChain, which enters the side chain's channels in the set-up.
    CHostedPlugIn hosted(entry, setup);
    if (hosted.PlugIn().GetPlugInType() == kPlugInInstrument && hosted.PlugIn().NumInputChannels() == 0)
        throw TFailure(entry.m_sName + " is an instrument; 'vxhost play' plays notes on it");
    input.ArrangeFor(hosted.PlugIn().GetInputBusFormat(0));
    if (pSideChain)
        pSideChain->ArrangeFor(hosted.PlugIn().GetInputBusFormat(1));
    const long lTail = std::lround(dTail * input.Rate());
    // The song only points to the readers, so they have to outlive it.
    const CHostedPlugIn::TSong song = { &input, pSideChain.get(), lTail };
    // Comes before ApplySettings, so that a tempo from the notes' file is known when the plug-in
    // is prepared there.
    if (arguments.Has("notes"))
        PlayNotes(arguments, arguments.Text("notes"), hosted);
    ApplySettings(arguments, hosted, song);

    if (hosted.NumOutputs() == 0)
        throw TFailure(entry.m_sName + " has no sound output; 'vxhost play' writes the notes of MIDI effects");
    const long lExpected = input.Frames() ? input.Frames() + lTail : 0; // 0 if a stream doesn't tell its length
    // For example, 480000 frames at 48000 Hz with --tail 2 make 12 seconds, so a --set at @12 is
    // refused and one at @11.9 is not. If the length is unknown, no time is refused here.
    if (lExpected)
        CheckTimes(arguments, double(lExpected) / input.Rate());
    CSoundWriter output(sOut, input.Rate(), hosted.NumOutputs(), lExpected, hosted.OutputLayout());
    hosted.Play(song, [&](float const* const* pp, long lFrames) { output.Write(pp, lFrames); });
    // Starts at 1 because the sound has been played once: --repeat 3 plays it twice more, each
    // time from the start again and without writing.
    for (long i = 1; i < lRepeat; ++i) { // only for --time
        song.Rewind();
        hosted.Play(song, nullptr);
    }
    if (input.IsMP3()) // some MP3 files count more frames than they contain
        output.FillUp();
    output.Finish();
    if (output.IsSilent() && !input.IsSilent())
        std::fprintf(stderr, "vxhost: %s is silent\n", sOut.c_str());
    // The sound is finished first, so that trouble with saving the setting doesn't cost the
    // result.
    FinishPlaying(arguments, hosted);
    if (const long l = LayoutFromMonoToStereo(hosted.PlugIn());
        l >= 0 && hosted.NumOutputs() == 1 && !arguments.Has("io"))
        std::fprintf(stderr, "vxhost: the result has one channel; --io %ld gives two\n", l);
    // An explicit --tail 0 asks for a cut end and gets no warning. With --tail 2 and 1.4 seconds
    // of ringing left, CheckEnd suggests 4, which is 3.4 rounded up.
    if (dTail > 0.0 || !arguments.Has("tail"))
        CheckEnd(hosted, sOut, "--tail", dTail);
}

const TCommand kRenderCommand = {
    "render",
    "IN.wav OUT.wav --plugin PLUGIN [--set KEY=VALUE[@SECONDS]]... [--settings FILE] [--save-settings FILE]\n"
    "                      [--side-chain SC.wav] [--notes NOTES] [--file PATH]... [--project FOLDER] [--io ID]\n"
    "                      [--block 512] [--tail SECONDS] [--tempo 120] [--quality N] [--time] [--repeat N]",
    Render,
    "Sends a sound through an effect. IN.wav is any sound file, - standard input or output.\n"
    "--tail SECONDS             plays on after the input has ended, so that echoes and reverb ring out\n"
    "--notes NOTES              for an effect that listens to notes\n"
    "--repeat N                 plays the input N times and writes the first, for a steadier --time\n",
    kPlayingHelp
};

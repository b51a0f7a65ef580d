/*
 * Splits a sound file into stem files in a folder. Separate checks the words, the channels and the
 * paths before it makes the folder, then hands the service one file reference for each name. While
 * the service runs, signals are only noted in s_iSignal: the progress callback reads it and
 * answers false from then on, and a new folder is tidied up before the signal is raised again.
 */
#include "Arguments.h"
#include "Commands.h"
#include "Errors.h"
#include "Progress.h"
#include "ResultFile.h"
#include "SoundAnalysis.h"
#include "analysis/ml/SourceSeparation.h"
#include "platform/AudioFileIO.h"
#include <signal.h>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <filesystem>

static std::atomic<int> s_iSignal{ 0 };

// Delays Ctrl-C and similar signals until the separation has removed its files
class CSignalsNoted
{
public:
    // Each previous action is stored even where the signal stays ignored, because the destructor
    // restores all of them.
    CSignalsNoted()
    {
        struct sigaction action = {};
        action.sa_handler = [](int i) { s_iSignal = i; };
        for (size_t i = 0; i < std::size(kSignals); ++i)
            // Unless the signal is ignored, as under nohup
            if (sigaction(kSignals[i], nullptr, &m_aBefore[i]) == 0 && m_aBefore[i].sa_handler != SIG_IGN)
                sigaction(kSignals[i], &action, nullptr);
    }
    ~CSignalsNoted()
    {
        // The old actions must be back before raise, or the handler above would just note the
        // signal again. With RemoveAndEnd or the default action in place, raise ends the program
        // here, so the failure message after the block isn't printed.
        for (size_t i = 0; i < std::size(kSignals); ++i)
            sigaction(kSignals[i], &m_aBefore[i], nullptr);
        if (s_iSignal)
            raise(s_iSignal);
    }

private:
    static constexpr int kSignals[] = { SIGINT, SIGTERM, SIGHUP };
    struct sigaction m_aBefore[std::size(kSignals)];
};

static void Separate(const std::vector<std::string>& vWords)
{
    static constexpr char const* kNames[] = { "centre.wav", "percussion.wav", "bass.wav",
                                              "left.wav",   "right.wav",      "ambience.wav" };
    static_assert(std::size(kNames) == VXDSP::AudioSourceSeparationService::kNumOutputs);
    const CArguments arguments(vWords, {});
    if (arguments.Plain().size() != 2)
        throw TUsageError("separate takes a sound file and a folder for its stems: vxhost separate IN.wav FOLDER");
    const TSoundFile file(arguments.Plain()[0]);
    const CAudioFileIO io(file.m_Ref, 0);
    if (io.GetNumChannels() > 2)
        throw TFailure("can't separate '" + arguments.Plain()[0] + "': it has " + std::to_string(io.GetNumChannels()) +
                       " channels instead of one or two; 'vxhost show \"Down Mixer\"' tells which --io makes two of "
                       "them");

    const std::filesystem::path folder(arguments.Plain()[1]);
    // Stops a command such as "separate mix/bass.wav mix", whose own input would be replaced by a
    // stem.
    for (char const* pName : kNames)
        CheckApart((folder / pName).string(), { arguments.Plain()[0] });
    std::error_code error;
    // True only if the folder wasn't there before, so that a failed run doesn't remove an empty
    // folder of the user's. Of a new path a/b, just b is removed again.
    const bool bNewFolder = std::filesystem::create_directories(folder, error);
    if (!std::filesystem::is_directory(folder))
        throw TFailure("can't make the folder '" + folder.string() + "'" +
                       (error ? ": " + error.message() : std::string()));
    std::vector<CFileRef> vStems;
    for (char const* pName : kNames)
        vStems.emplace_back((folder / pName).c_str());

    bool bDone;
    int iError;
    {
        // Declared first in the block and so destroyed last: the service and the progress display
        // are gone before a noted signal is raised.
        const CSignalsNoted signals;
        CProgress progress;
        const auto pService = VXDSP::GetProductionAudioSourceSeparationServiceFactory()->CreateService(0);
        bDone = pService->Process(file.m_Ref, kAudioFileTypeWave, unsigned(io.GetSampleRate()), 0,
                                  int(io.GetNumFrames()), vStems, [&](float f, std::optional<int>) {
                                      progress.Show(double(f));
                                      return s_iSignal == 0;
                                  });
        // Kept at once, because removing the folder and the destructors may change errno.
        iError = errno;
        if (!bDone && bNewFolder)
            std::filesystem::remove(folder, error); // removes it only if it is empty
    }
    if (!bDone)
        throw TFailure("can't separate '" + arguments.Plain()[0] + "' into '" + folder.string() + "'" +
                       (iError ? std::string(": ") + std::strerror(iError) : ""));
}

const TCommand kSeparateCommand = { "separate",
                                    "IN.wav FOLDER",
                                    Separate,
                                    "Writes what makes up a mix into the folder, a file each: centre, percussion, "
                                    "bass, left, right and\n"
                                    "ambience (.wav). It works without a trained network, so each file also has some "
                                    "of the other\n"
                                    "instruments.\n" };

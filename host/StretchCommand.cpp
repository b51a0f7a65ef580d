#include "Arguments.h"
#include "Commands.h"
#include "Errors.h"
#include "PlugInOptions.h"
#include "SoundAnalysis.h"
#include "SoundFile.h"
#include "analysis/pitch/PitchServices.h"
#include "analysis/stretch/FileData.h"
#include "analysis/stretch/PliantData.h"
#include "analysis/stretch/WarpMarkerProviders.h"
#include <chrono>
#include <cmath>
#include <cstdio>

// A file's own transients, or those that an analysis finds
static std::vector<long> TransientsOf(const TSoundFile& file, FileData const& sound)
{
    if (sound.Transients().size() > 2)
        return sound.Transients();
    std::vector<long> vTransients;
    for (const CTransient& transient : FindTransients(file)->GetList())
        if (transient.IsVisible())
            vTransients.push_back(long(transient.m_llPosition));
    return vTransients;
}

// For the types that play one voice; the engine needs it until its end
static std::unique_ptr<tEAPliantData> PitchOf(const TSoundFile& file)
{
    return WithProgress([&] {
        CAKFAnalysisResults results;
        bool bCancelled = false;
        VXDSPServiceAnalyzePitchForFile(bCancelled, file.m_Ref, false, &results, nullptr, false, true, nullptr, 0.0f,
                                        440.0f);
        if (!results.m_pPitchChunk)
            throw TFailure("the pitch can't be analysed");
        return std::unique_ptr<tEAPliantData>(static_cast<tEAPliantData*>(
            CElasticAudio::CreatePliantDataFromPitchChunk(*results.m_pPitchChunk, 0, float(file.m_dFs))));
    });
}

static void Stretch(const std::vector<std::string>& vWords)
{
    static constexpr long kBlock = 512;
    const CArguments arguments(vWords, { "ratio=", "type=", "transpose=", "time" });
    if (arguments.Plain().size() != 2 || !(arguments.Has("ratio") || arguments.Has("transpose")))
        throw TUsageError("stretch takes IN.wav OUT.wav and --ratio R or --transpose SEMITONES");
    CheckSoundName(arguments.Plain()[1]);
    CheckApart(arguments.Plain()[1], { arguments.Plain()[0] });
    const double dRatio = arguments.Number("ratio", 1.0, 0.05, 20.0);
    const auto eType = CElasticAudio::eElasticAudioType(arguments.Whole("type", CElasticAudio::ePhaseVocoder, 1, 9));
    const double dTranspose = arguments.Number("transpose", 0.0, -36.0, 36.0);

    const TSoundFile file(arguments.Plain()[0]);
    const auto pSound = std::make_shared<FileData>();
    const FileDataUserInfo request{ .bLoadAlways = true };
    if (pSound->ReadFromFile(file.m_Ref, &request) != 0)
        throw TFailure("can't read '" + arguments.Plain()[0] + "'");
    std::vector<long> vTransients = TransientsOf(file, *pSound);
    pSound->SetTransientVector(vTransients);
    CQuillonLoopHQWarpMarkerProvider map(pSound->Transients(), dRatio);

    const bool bVoice = eType == CElasticAudio::eMonophonic || eType >= CElasticAudio::ePliantPitch;
    const auto pPitch = bVoice ? PitchOf(file) : nullptr;

    const long lChannels = long(pSound->numChannels());
    const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(eType, true, int(lChannels), int(kBlock));
    pEngine->SetSamplerate(file.m_dFs);
    pEngine->SetAudioDataProvider(pSound.get());
    pEngine->SetWarpMarkerProvider(&map);
    pEngine->SetEAPliantDataAndFileToRegionOffset(pPitch.get(), 0);
    pEngine->SetTransposeAndTempo(dTranspose, 0.0f, PreRenderOff);
    pEngine->reset();

    const long lFrames = std::lround(double(pSound->numFrames()) * dRatio);
    CSoundWriter output(arguments.Plain()[1], file.m_dFs, lChannels, lFrames);
    std::vector<std::vector<float>> vBlock(pSound->numChannels(), std::vector<float>(kBlock));
    std::vector<float*> vpBlock;
    for (auto& v : vBlock)
        vpBlock.push_back(v.data());
    CProgress progress;
    std::chrono::duration<double, std::nano> spent{};
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(kBlock, lFrames - lDone);
        const auto tStart = std::chrono::steady_clock::now();
        pEngine->renderStretchedLoop(double(lDone), unsigned(n), vpBlock.data());
        spent += std::chrono::steady_clock::now() - tStart;
        output.Write(vpBlock.data(), n);
        progress.Show(double(lDone) / double(lFrames));
    }
    output.Finish();
    if (arguments.Has("time"))
        std::fprintf(arguments.Plain()[1] == "-" ? stderr : stdout, "%.1f ns a frame\n",
                     spent.count() / double(std::max(lFrames, 1L)));
}

const TCommand kStretchCommand = { "stretch",
                                   "IN.wav OUT.wav [--ratio 1.25] [--transpose SEMITONES] [--type N] [--time]",
                                   Stretch,
                                   "Makes a sound longer or shorter at the same pitch, or higher or lower at the same "
                                   "length.\n"
                                   "--ratio R                  how long the result is: 2 is twice as long, 0.5 half; "
                                   "0.05 to 20, otherwise 1\n"
                                   "--transpose SEMITONES      how much higher it is, -36 to 36\n"
                                   "--type N                   how it is done:\n"
                                   "                           1 slices that are looped, 2 a tape (longer is lower), "
                                   "3 slices, 4 grains,\n"
                                   "                           5 for all music (otherwise this), 6 one voice, "
                                   "7 loops, 8 notes of one voice,\n"
                                   "                           9 the same by phase vocoder\n"
                                   "--time                     tells how long the engine itself took\n"
                                   "OUT.wav holds 32-bit floats, which some programs can't read.\n" };

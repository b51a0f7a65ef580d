/*
 * Renders a sound at another length or pitch through an elastic audio engine, block by block. The
 * recording's transients, scaled if a copy at a higher rate is needed, go into the warp map, and
 * types that play one voice also get a pitch analysis. The engine takes all this by pointer.
 * CStretched then asks it for blocks in rising order, and if there was a copy, a rate converter
 * pulls from CStretched to return to the recording's rate.
 */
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
#include "dsp/spectral/WavekitSRC.h"
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <optional>

// The file's own transients, or those that an analysis finds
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

// The pitch analysis, for the types that play one voice; the engine needs it until its end
static std::unique_ptr<tEAPliantData> PitchOf(const TSoundFile& file)
{
    // A TFailure thrown on the other thread comes out of WithProgress on this one, through the
    // future. The file must be the one that the engine plays, because its sample rate goes into
    // the result.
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

static std::shared_ptr<FileData> Load(const TSoundFile& file, int nStorage)
{
    auto pSound = std::make_shared<FileData>();
    const FileDataUserInfo request{ .bLoadAlways = true, .nStorage = nStorage };
    if (pSound->ReadFromFile(file.m_Ref, &request) != 0)
        throw TFailure("the sound is too long for the memory");
    return pSound;
}

// The phase vocoder's frames have a length for the usual sample rates of music. At lower rates they last so long that
// drums smear.
static double EngineRate(CElasticAudio::eElasticAudioType eType, FileData const& sound)
{
    // The higher rate is 44100 if that is a whole multiple of the file's, otherwise 48000: 22050
    // and 11025 give 44100, while 32000 and 8000 give 48000.
    const double dFs = sound.samplerate(), dRate = std::fmod(44100.0, dFs) == 0.0 ? 44100.0 : 48000.0;
    const bool bVocoder = eType == CElasticAudio::ePhaseVocoder || eType == CElasticAudio::ePliantPitch_PV,
               bFits = double(sound.numFrames()) * dRate / dFs < 2e9 && sound.numChannels() <= 64;
    return bVocoder && dFs < 44100.0 && bFits ? dRate : dFs;
}

// The engine's output, in order, as a source for the rate converter
class CStretched final : public CWavekitSRC_DataSource
{
public:
    CStretched(CElasticAudio& engine, unsigned uChannels, long lFrames)
        : m_Engine(engine), m_vpBlock(uChannels), m_lFrames(lFrames)
    {}
    // Gives at most 512 frames, the block size the engine was created with, and 0 once m_lFrames
    // are done. The position is the number of frames given so far, so the output can only be taken
    // in order, once. vBuffers may hold no more vectors than ChannelCount, for which m_vpBlock has
    // room.
    unsigned long FillBuffer(std::vector<std::vector<float>>& vBuffers, unsigned long uFrames) override
    {
        const long n = std::min({ long(uFrames), kBlock, m_lFrames - m_lDone });
        std::transform(vBuffers.begin(), vBuffers.end(), m_vpBlock.begin(), [](auto& v) { return v.data(); });
        // Only the engine's call is timed, so the converter, file output and progress don't count
        // in --time.
        const auto tStart = std::chrono::steady_clock::now();
        if (n > 0)
            m_Engine.renderStretchedLoop(double(m_lDone), unsigned(n), m_vpBlock.data());
        m_Spent += std::chrono::steady_clock::now() - tStart;
        m_lDone += n;
        return (unsigned long)(n);
    }
    unsigned int ChannelCount() override { return unsigned(m_vpBlock.size()); }

    static constexpr long kBlock = 512;
    std::chrono::duration<double, std::nano> m_Spent{};

private:
    CElasticAudio& m_Engine;
    std::vector<float*> m_vpBlock;
    long m_lFrames, m_lDone = 0;
};

static void Stretch(const std::vector<std::string>& vWords)
{
    static constexpr long kBlock = CStretched::kBlock;
    const CArguments arguments(vWords, { "ratio=", "type=", "transpose=", "time" });
    if (arguments.Plain().size() != 2 || !(arguments.Has("ratio") || arguments.Has("transpose")))
        throw TUsageError("stretch takes IN.wav OUT.wav and --ratio R or --transpose SEMITONES");
    CheckSoundName(arguments.Plain()[1]);
    CheckApart(arguments.Plain()[1], { arguments.Plain()[0] });
    const double dRatio = arguments.Number("ratio", 1.0, 0.05, 20.0);
    const auto eType = CElasticAudio::eElasticAudioType(arguments.Whole("type", CElasticAudio::ePhaseVocoder, 1, 9));
    const double dTranspose = arguments.Number("transpose", 0.0, -36.0, 36.0);
    if (dTranspose != 0.0 && eType == CElasticAudio::eResample)
        throw TUsageError("type 2 can't transpose: its pitch follows --ratio");
    if (dTranspose != 0.0 && eType == CElasticAudio::ePliantPitch_PV)
        throw TUsageError("type 9 can't transpose; type 8 can");

    const TSoundFile recording(arguments.Plain()[0]);
    std::shared_ptr<FileData> pSound = Load(recording, 0);
    std::vector<long> vTransients = TransientsOf(recording, *pSound);
    // Taken from the recording before a copy may replace pSound, so the result's length doesn't
    // depend on how the copy's was rounded: 100000 frames at 1.25 give 125000.
    const long lFrames = std::lround(double(pSound->numFrames()) * dRatio);
    std::optional<TSoundFile> copy;
    if (const double dRate = EngineRate(eType, *pSound); dRate != recording.m_dFs) {
        copy.emplace(recording, TSoundFile::TRate{ dRate });
        pSound = Load(*copy, pSound->numChannels() > 2 ? 0 : 2); // played from the copy's file, if possible
        // Transients were found at the recording's rate: from 22050 to 44100 Hz, frame 1000
        // becomes 2000.
        for (long& l : vTransients)
            l = std::lround(double(l) * dRate / recording.m_dFs);
    }
    const TSoundFile& file = copy ? *copy : recording;
    // A copy's FileData is a new one, so it has to get the list before the map is made from it.
    pSound->SetTransientVector(vTransients);
    CQuillonLoopHQWarpMarkerProvider map(pSound->Transients(), dRatio);

    const bool bVoice = eType == CElasticAudio::eMonophonic || eType >= CElasticAudio::ePliantPitch;
    const auto pPitch = bVoice ? PitchOf(file) : nullptr;

    const long lChannels = long(pSound->numChannels());
    // The engine is given pointers to the sound, the map and the pitch data, which are declared
    // before it and so outlive it.
    const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(eType, true, int(lChannels), int(kBlock));
    pEngine->SetSamplerate(file.m_dFs);
    pEngine->SetAudioDataProvider(pSound.get());
    pEngine->SetWarpMarkerProvider(&map);
    pEngine->SetEAPliantDataAndFileToRegionOffset(pPitch.get(), 0);
    pEngine->SetTransposeAndTempo(dTranspose, 0.0f, PreRenderOff);
    pEngine->reset();

    // Counted at the engine's rate: with a copy from 22050 to 44100 Hz, 125000 frames of output
    // need about 250000 here.
    CStretched stretched(*pEngine, pSound->numChannels(), std::lround(double(pSound->numFrames()) * dRatio));
    std::optional<CWavekitSRC> back;
    if (copy)
        back.emplace(copy->m_dFs, recording.m_dFs, &stretched, kConverterComplexityBest, 64);
    CSoundWriter output(arguments.Plain()[1], recording.m_dFs, lChannels, lFrames);
    std::vector<std::vector<float>> vBlock(pSound->numChannels(), std::vector<float>(kBlock));
    std::vector<float*> vpBlock;
    for (auto& v : vBlock)
        vpBlock.push_back(v.data());
    CProgress progress;
    // Without a copy, CStretched has the same number of frames and n is at most its block size, so
    // FillBuffer fills all of n and its result needn't be looked at.
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(kBlock, lFrames - lDone);
        if (back)
            back->RenderOutput(vpBlock.data(), vpBlock.size(), (unsigned long)(n));
        else
            stretched.FillBuffer(vBlock, (unsigned long)(n));
        output.Write(vpBlock.data(), n);
        progress.Show(double(lDone) / double(lFrames));
    }
    output.Finish();
    // When the sound itself goes to standard output, the time goes to stderr so as not to end up
    // in it. max keeps a result of no frames from dividing by zero.
    if (arguments.Has("time"))
        std::fprintf(arguments.Plain()[1] == "-" ? stderr : stdout, "%.1f ns a frame\n",
                     stretched.m_Spent.count() / double(std::max(lFrames, 1L)));
}

// The limits in this text repeat those that Stretch passes to Number, and the types it refuses to
// transpose; a change there has to be made here too.
const TCommand kStretchCommand = {
    "stretch", "IN.wav OUT.wav [--ratio 1.25] [--transpose SEMITONES] [--type N] [--time]", Stretch,
    "Makes a sound longer or shorter at the same pitch, or higher or lower at the same "
    "length.\n"
    "--ratio R                  how long the result is: 2 is twice as long, 0.5 half; "
    "0.05 to 20, otherwise 1\n"
    "--transpose SEMITONES      how much higher it is, -36 to 36; not with types 2 and 9\n"
    "--type N                   how it is done:\n"
    "                           1 slices that are looped, 2 a tape (longer is lower), "
    "3 slices, 4 grains,\n"
    "                           5 for all music (otherwise this), 6 one voice, "
    "7 loops, 8 notes of one voice,\n"
    "                           9 the same by phase vocoder\n"
    "--time                     tells how long the engine itself took\n"
    "OUT.wav holds 32-bit floats, which some programs can't read.\n"
};

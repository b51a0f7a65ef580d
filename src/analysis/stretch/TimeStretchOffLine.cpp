/*
 * Renders a whole loop file at one stretch factor into 16-bit channels and adds the copy to the
 * file's pre-renders. An engine runs block by block over a fixed map made from the transients;
 * each block is checked for level, faded near the end and converted. Arguments it can't use are
 * answered with -1, too large a result with std::bad_alloc.
 */
#include "analysis/stretch/FileData.h"
#include "analysis/stretch/PreRenders.h"
#include "analysis/stretch/WarpMarkerProviders.h"
#include "platform/Convert.h"
#include "platform/SystemServices.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <new>

inline namespace vxdsp {

static constexpr unsigned kBlock = 1024;
static constexpr double kFadeSeconds = 0.003; // at the end of a copy

int CreateTimeStretchOffLine(FileData* pFile, double dFactor, int iAlgorithm)
{
    return pFile ? CreateTimeStretchOffLine(pFile, dFactor, iAlgorithm, pFile->Transients()) : -1;
}

int CreateTimeStretchOffLine(FileData* pFile, double dFactor, int iAlgorithm, std::vector<long> const& vTransients)
{
    const unsigned uChannels = pFile ? pFile->numChannels() : 0;
    // Written as a negation so that a factor that is not a number is refused too.
    if (!uChannels || (iAlgorithm != 0 && iAlgorithm != 2) || !(dFactor > 0.0))
        return -1;
    const double dFrames = std::floor(double(pFile->numFrames()) * dFactor);
    if (dFrames > 2e9 || !HVHardwareUtilities_HasEnoughMemoryFor(uChannels * uint64_t(dFrames) * sizeof(int16_t)))
        throw std::bad_alloc();
    const unsigned uFrames = unsigned(dFrames), uFade = unsigned(pFile->samplerate() * kFadeSeconds);

    CQuillonLoopHQWarpMarkerProvider map(vTransients, dFactor);
    const auto pEngine = CElasticAudio::CreateElasticAudioUniquePtr(
        iAlgorithm == 0 ? CElasticAudio::eSlice : CElasticAudio::ePhaseVocoder, true, int(uChannels), int(kBlock));
    pEngine->SetSamplerate(pFile->samplerate());
    pEngine->SetAudioDataProvider(pFile);
    pEngine->SetWarpMarkerProvider(&map);
    pEngine->reset();

    std::vector<std::vector<int16_t>> vCopy(uChannels, std::vector<int16_t>(uFrames));
    std::vector<std::vector<float>> vBlock(uChannels, std::vector<float>(kBlock));
    std::vector<float*> vpBlock;
    for (auto& v : vBlock)
        vpBlock.push_back(v.data());
    float fFullScale = 1.0f;
    for (unsigned uDone = 0, n; uDone < uFrames; uDone += n) {
        n = std::min(kBlock, uFrames - uDone);
        pEngine->renderStretchedLoop(double(uDone), n, vpBlock.data());
        // Full scale doubles until the block's peak fits, and what is stored already is halved
        // each time to match: a peak of 3 takes it from 1 to 4 in two rounds. This has to come
        // before the block is stored, or its samples could exceed 16 bits.
        for (auto const& v : vBlock)
            for (const float fPeak = Vec::MaxMagnitude(v.data(), n); fPeak > fFullScale; fFullScale *= 2.0f)
                for (auto& vChannel : vCopy)
                    for (int16_t& i : vChannel)
                        i /= 2;
        for (unsigned c = 0; c < uChannels; ++c)
            for (unsigned i = 0; i < n; ++i) {
                // The last frame has 0 left and becomes silent; with a fade of 132 frames, one
                // with 66 left is halved. Copies no longer than the fade keep their level.
                const unsigned uLeft = uFrames - 1 - (uDone + i);
                const float fFade = uFrames > uFade && uLeft < uFade ? float(uLeft) / float(uFade) : 1.0f;
                const float f = vBlock[c][i] * fFade / fFullScale * 32767.0f;
                vCopy[c][uDone + i] = int16_t(ToInt32(std::nearbyint(f)));
            }
    }
    pFile->PreRenders().Add(std::make_shared<const PreRenderInfo>(dFactor, std::move(vCopy), fFullScale));
    return 0;
}
}

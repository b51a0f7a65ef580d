// Loads assets from files
#include "platform/Paths.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include <algorithm>
#include <exception>

inline namespace vxdsp {

using namespace QuasarAudioLib2;

static constexpr float kTail = 0.575f; // seconds of silence behind the end
static constexpr unsigned kSound = AudioAsset::kAudio | AudioAsset::kLoaded;

// A file that can't be examined gives -1, which findAudioAsset takes as any date. Where the date
// has to match, the caller tests for -1 itself, as LoadDerived does.
static int64_t FileTime(std::string const& sPath)
{
    long lTime = -1;
    return VXFSUtils::fileSizeAndTimes(sPath, nullptr, nullptr, &lTime) ? lTime : -1;
}

// The order hides the asset until it is complete: it starts without name and flags, read fills it,
// then come date and name, and kLoaded last. findAudioAsset passes over assets without kLoaded, so
// no other thread gets one that is half read.
AudioAssetRef AudioAssetManager::Make(AudioAssetType eType, std::string const& sName, int64_t llFileTime,
                                      unsigned uFlags, TReader const& read)
{
    AudioAssetRef asset = newAudioAsset(eType);
    try {
        // After a failure the local reference is the last one. As kLoaded isn't set, TakeUnusable
        // deletes the asset at a later call.
        if (!read(*asset))
            return {};
    } catch (std::exception const&) { // no memory, or a damaged file
        return {};
    }
    asset->setFileTime(llFileTime);
    setAudioAssetFilename(asset, sName);
    asset->m_uFlags |= uFlags; // from here on it can be found
    asset->tickleMemory();
    return asset;
}

AudioAssetRef AudioAssetManager::LoadFile(AudioAssetType eType, std::string const& sPath, TReader const& read, float f)
{
    if (sPath.empty())
        return {};
    // The date is taken before the file is read. If a newer file replaces it meanwhile, the asset
    // keeps the older date, so the next search misses it and loads again. A file that is gone
    // gives -1, and an asset loaded from it earlier is still found.
    const int64_t llTime = FileTime(sPath);
    if (AudioAssetRef found = findAudioAsset(sPath, llTime, eType, 0, 0, f))
        return found;
    return Make(eType, sPath, llTime, eType == kAssetAnalysis ? unsigned(AudioAsset::kLoaded) : kSound, read);
}

AudioAssetRef AudioAssetManager::LoadDerived(AudioAssetType eType, AudioAssetRef const& source,
                                             std::string const& sPath, unsigned uFlags, TReader const& read)
{
    if (!source || sPath.empty())
        return {};
    const int64_t llTime = source->getFileTime(); // files that are made from the source have its date, too
    if (AudioAssetRef found = findAudioAsset(sPath, llTime, eType, 0, 0, 0.0f))
        return found;
    // A missing file gives -1 too, so without the first test it would match a source that has no
    // date. With a source date of 1000, a file dated 1001 is refused.
    if (llTime == -1 || llTime != FileTime(sPath))
        return {};
    return Make(eType, sPath, llTime, uFlags, read);
}

AudioAssetRef AudioAssetManager::getQsaAsset(std::string const& sPath, QsaLoadCallbacks const& callbacks)
{
    return LoadFile(kAssetAnalysis, sPath, [&](AudioAsset& asset) { return asset.getQsa()->load(sPath, callbacks); });
}

// Because of kOwnsFile, the file is deleted from disk when this asset is taken out as the last
// under its name. Its own type keeps it apart from an analysis that getQsaAsset loads from the
// same path.
AudioAssetRef AudioAssetManager::getImportCacheQsaAsset(AudioAssetRef const& source, std::string const& sPath,
                                                        QsaLoadCallbacks const& callbacks)
{
    return LoadDerived(kAssetCachedAnalysis, source, sPath, AudioAsset::kLoaded | AudioAsset::kOwnsFile,
                       [&](AudioAsset& asset) { return asset.getQsa()->load(sPath, callbacks); });
}

AudioAssetRef AudioAssetManager::getSampleAsset(std::string const& sPath)
{
    return LoadFile(kAssetSample, sPath,
                    [&](AudioAsset& asset) { return asset.getSample()->load(sPath, 0.0f, 2, 0, kTail, false); });
}

AudioAssetRef AudioAssetManager::getDerivedSampleAsset(AudioAssetRef const& source, std::string const& sPath)
{
    return LoadDerived(kAssetSample, source, sPath, kSound,
                       [&](AudioAsset& asset) { return asset.getSample()->load(sPath, 0.0f, 2, 0, kTail, false); });
}

// The reference in vWholeFiles keeps the whole file in use while the caller cuts further segments.
// Without it the file could be purged between two cuts and read again.
AudioAssetRef AudioAssetManager::getMultiSampleAsset(std::string const& sPath, std::vector<AudioAssetRef>& vWholeFiles)
{
    AudioAssetRef asset = LoadFile(kAssetMultiSample, sPath,
                                   [&](AudioAsset& a) { return a.getSample()->load(sPath, 0.0f, 2, 0, 0.0f, false); });
    if (asset && std::find(vWholeFiles.begin(), vWholeFiles.end(), asset) == vWholeFiles.end())
        vWholeFiles.push_back(asset);
    return asset;
}

AudioAssetRef AudioAssetManager::getNoiseSampleAsset(std::string const& sPath, float fRate)
{
    return LoadFile(
        kAssetNoise, sPath,
        [&](AudioAsset& asset) {
            if (!asset.getSound()->load(sPath, 5.94429016f, 2, 0, 0.0f, true)) // seconds
                return false;
            // This has to happen inside the reader, while the asset can't be found yet. Later
            // searches compare the rate exactly, so 44100 and 48000 Hz give two assets.
            asset.getSound()->resample(fRate, kResampleLinear);
            return true;
        },
        fRate);
}

AudioAssetRef AudioAssetManager::getImpulseResponseAsset(std::string const& sPath)
{
    return LoadFile(kAssetImpulseResponse, sPath,
                    [&](AudioAsset& asset) { return asset.getSound()->load(sPath, 0.0f, 2, 0, 0.0f, false); });
}

AudioAssetRef AudioAssetManager::getSynthWaveformAsset(std::string const& sPath)
{
    return LoadFile(kAssetSynthWaveform, sPath,
                    [&](AudioAsset& asset) { return asset.getWaveform()->load(sPath, 20, 8, false); });
}

AudioAssetRef AudioAssetManager::getLFOWaveformAsset(std::string const& sPath)
{
    return LoadFile(kAssetLFOWaveform, sPath,
                    [&](AudioAsset& asset) { return asset.getWaveform()->load(sPath, 1, 8, true); });
}

// A segment takes over the name and date of its source; start and length tell it from others of
// the same file. If the source has no name, each call makes a new asset, since nothing is found
// under an empty name.
AudioAssetRef AudioAssetManager::CutSegment(AudioAssetRef const& source, int iStart, int iLength, int64_t llLoopStart,
                                            int64_t llLoopEnd)
{
    // The part that is asked for may reach behind the end
    iLength = int(std::min<int64_t>(iLength, int64_t(source->getSample()->numFrames()) - iStart));
    // Segments are compared by the frames they have, so the search needs the clipped length: of
    // 1000 frames, start 900 and length 200 leave 100.
    if (AudioAssetRef found =
            findAudioAsset(source->getFilename(), source->getFileTime(), kAssetSegment, iStart, iLength, 0.0f))
        return found;
    // A start plus seconds times rate may not fit an int. Values outside the range stop at its
    // bounds, so -10 becomes 0.
    const auto limit = [](int64_t ll) { return int(std::clamp<int64_t>(ll, 0, INT32_MAX)); };
    return Make(kAssetSegment, source->getFilename(), source->getFileTime(), kSound, [&](AudioAsset& asset) {
        return asset.getSample()->copySegment(*source->getSample(), iStart, iLength, limit(llLoopStart),
                                              limit(llLoopEnd), kTail, false);
    });
}

AudioAssetRef AudioAssetManager::getSegmentSampleAsset(AudioAssetRef const& source, int iStart, int iLength,
                                                       int iLoopStart, int iLoopEnd)
{
    if (!source || !source->getSample())
        return {};
    return CutSegment(source, iStart, iLength, iLoopStart, iLoopEnd);
}

AudioAssetRef AudioAssetManager::getSegmentSampleAsset(std::string const& sPath,
                                                       std::vector<AudioAssetRef>& vWholeFiles, int iStart, int iLength,
                                                       double dLoopStart, double dLoopEnd)
{
    if (sPath.empty())
        return {};
    // A known segment spares loading the whole file. A length that reaches behind the end isn't
    // clipped yet and misses here, but CutSegment searches again once the number of frames is
    // known.
    if (AudioAssetRef found = findAudioAsset(sPath, FileTime(sPath), kAssetSegment, iStart, iLength, 0.0f))
        return found;
    const AudioAssetRef whole = getMultiSampleAsset(sPath, vWholeFiles);
    if (!whole)
        return {};
    const auto dRate = double(whole->getSample()->getSampleRate());
    // Turns seconds after the start of the part into frames of the source: with iStart 1000, 44100
    // Hz and 0.5 seconds, 1000 + 22050 = 23050.
    return CutSegment(whole, iStart, iLength, iStart + int64_t(dRate * dLoopStart), iStart + int64_t(dRate * dLoopEnd));
}
}

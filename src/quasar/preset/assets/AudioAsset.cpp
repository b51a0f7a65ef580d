/*
 * Holds the data of one asset and tells the manager when a reference to it ends. The type picks
 * the kind of data at construction, and the accessors and the size measurement go by what the
 * variant then holds. The name is read through the manager, whose mutex guards it. Dropping a
 * reference takes no lock: it leaves a time, a release number and a flag, from which the manager
 * later decides what to delete.
 */
#include "quasar/preset/assets/AudioAsset.h"
#include "platform/Paths.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/assets/CityHash.h"
#include <ctime>

inline namespace vxdsp {

using namespace QuasarAudioLib2;

AudioAsset::AudioAsset(AudioAssetManager& manager, AudioAssetType eType,
                       std::shared_ptr<ZoneAdditiveData> const& pAdditive,
                       std::shared_ptr<ZoneSpectralData> const& pSpectral)
    : m_pData(std::make_shared<TData>()), m_Manager(manager), m_eType(eType)
{
    switch (eType) {
    case kAssetAnalysis:
    case kAssetCachedAnalysis: m_pData->emplace<QsaFile>(pAdditive, pSpectral).clear(); break;
    case kAssetSample:
    case kAssetMultiSample:
    case kAssetSegment: m_pData->emplace<AudioFile>(); break;
    case kAssetNoise:
    case kAssetImpulseResponse: m_pData->emplace<AudioFileTemplate<float>>(); break;
    case kAssetSynthWaveform:
    case kAssetLFOWaveform: m_pData->emplace<SynthWaveform>(); break;
    }
}

// A copied QsaFile still points to the additive and spectral data of its source, so both pointers
// are replaced below; otherwise edits would reach the original. Name, use count and measured size
// aren't taken over.
AudioAsset::AudioAsset(AudioAsset const& other, std::shared_ptr<ZoneAdditiveData> const& pAdditive,
                       std::shared_ptr<ZoneSpectralData> const& pSpectral)
    : m_pData(other.isAnalysis() ? std::make_shared<TData>(*other.m_pData) : other.m_pData), m_Manager(other.m_Manager),
      m_eType(other.m_eType), m_uFlags(other.m_uFlags.load()), m_llFileTime(other.m_llFileTime.load())
{
    if (QsaFile* p = getQsa()) {
        p->additiveData = pAdditive;
        p->spectralData = pSpectral;
    }
}

std::string AudioAsset::getFilename() const { return m_Manager.FilenameOf(*this); }

size_t AudioAsset::getAllocSize() const
{
    // 0 means not measured, which is also what forgetAllocSize sets. Until the asset is loaded its
    // size may still change, so it is measured anew.
    if (const size_t u = m_uSize; u != 0 && hasFlag(kLoaded))
        return u;
    size_t u = sizeof(AudioAsset);
    if (auto* pQsa = std::get_if<QsaFile>(m_pData.get()))
        u += pQsa->allocatedMemory();
    else if (auto* pSample = std::get_if<AudioFile>(m_pData.get()))
        u += pSample->allocatedMemory();
    else if (auto* pSound = std::get_if<AudioFileTemplate<float>>(m_pData.get()))
        u += pSound->allocatedMemory();
    else if (auto* pWave = std::get_if<SynthWaveform>(m_pData.get()))
        u += sizeof(float) * size_t(pWave->getNumFrames()) *
             size_t(SynthWaveform::kFrameSize + 4 + pWave->getNumGuardSamples());
    return m_uSize = u;
}

void AudioAsset::tickleMemory() const
{
    std::visit(
        [](auto const& data) {
            // An empty variant holds a monostate, which has no tickleMemory, so the call must not
            // even be compiled for it.
            if constexpr (!std::is_same_v<std::decay_t<decltype(data)>, std::monostate>)
                data.tickleMemory();
        },
        *m_pData);
}

std::string AudioAsset::getDerivedFilename(std::string const& sFolder, std::string const& sSuffix,
                                           std::string const& sExtension, bool bWithHash) const
{
    const std::string sFilename = getFilename();
    std::string s = VXPathUtils::nameFromPath(sFilename);
    // The hash covers the whole path, so files of the same name in different folders get different
    // names. Its low 32 bits are used.
    if (bWithHash)
        s += "_" + std::to_string(uint32_t(CityHash64(sFilename)));
    if (m_eType == kAssetSegment) {
        AudioFile const& sample = std::get<AudioFile>(*m_pData);
        const int iStart = sample.getOrigStartSample();
        // The last frame is included, hence the -1: a start of 100 and 50 samples give "-100-149".
        s += "-" + std::to_string(iStart) + "-" + std::to_string(iStart + sample.getNumSamples() - 1);
    }
    if (!sSuffix.empty())
        s += "_" + sSuffix;
    if (!sExtension.empty())
        s = VXPathUtils::addFilenameExtension(s, sExtension);
    return VXPathUtils::addPathComponent(sFolder, s);
}

AudioAssetRef::~AudioAssetRef()
{
    if (!m_p)
        return;
    // Once its last use is over, the asset may be gone at any moment
    AudioAssetManager& manager = m_p->m_Manager;
    m_p->m_llLastUsed = int64_t(std::time(nullptr));
    // Times only count whole seconds, so this number tells the order of releases within one
    // second. Both are written before the count drops, as the asset mustn't be touched after that.
    m_p->m_uReleased = manager.NextRelease();
    if (--m_p->m_iUses == 0)
        manager.SetReleased();
}
}

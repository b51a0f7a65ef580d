#pragma once
#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/samples/QsaFile.h"
#include "quasar/audio/sources/SynthWaveform.h"
#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <variant>

inline namespace vxdsp {

class AudioAssetManager;

enum AudioAssetType : int {
    kAssetAnalysis,       // of a zone's sound
    kAssetCachedAnalysis, // the same, in the cache of imports
    kAssetSample,
    kAssetMultiSample,    // a whole file that segments are cut from
    kAssetSegment,
    kAssetNoise,          // resampled to the rate that was asked for
    kAssetImpulseResponse,
    kAssetSynthWaveform,
    kAssetLFOWaveform
};

// One piece of sound or analysis, shared by all instances that play it. The manager makes, finds and deletes assets; an
// AudioAssetRef keeps its asset from being deleted. To change a loaded analysis, or the name that others know, take a
// copy.
class AudioAsset
{
public:
    enum EFlag : unsigned {
        kAudio = 0x01,
        kLoaded = 0x02,    // complete, so others may find it
        kMissing = 0x04,   // stands for a file that was not found
        kEdited = 0x08,
        kNotSaved = 0x10,  // an analysis that has no file yet
        kOwnsFile = 0x20   // its file belongs to the cache, and goes with it
    };

    AudioAsset(AudioAssetManager& manager, AudioAssetType eType,
               std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> const& pAdditive,
               std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> const& pSpectral);
    AudioAsset(AudioAsset const& other, std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> const& pAdditive,
               std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> const& pSpectral);
    AudioAsset(AudioAsset const&) = delete;
    AudioAsset& operator=(AudioAsset const&) = delete;

    AudioAssetType getType() const { return m_eType; }
    bool isAnalysis() const { return m_eType <= kAssetCachedAnalysis; }
    // Null: the asset is of another kind
    QuasarAudioLib2::QsaFile* getQsa() { return std::get_if<QuasarAudioLib2::QsaFile>(m_pData.get()); }
    QuasarAudioLib2::AudioFile* getSample() { return std::get_if<QuasarAudioLib2::AudioFile>(m_pData.get()); }
    QuasarAudioLib2::AudioFileTemplate<float>* getSound() // of noises and impulse responses
    {
        return std::get_if<QuasarAudioLib2::AudioFileTemplate<float>>(m_pData.get());
    }
    QuasarAudioLib2::SynthWaveform* getWaveform() { return std::get_if<QuasarAudioLib2::SynthWaveform>(m_pData.get()); }

    std::string getFilename() const; // under which the asset is found; empty: it can't be found
    bool hasFlag(EFlag eFlag) const { return m_uFlags & eFlag; }
    void setFlag(EFlag eFlag, bool bSet) { bSet ? m_uFlags |= eFlag : m_uFlags &= ~unsigned(eFlag); }
    int64_t getFileTime() const { return m_llFileTime; } // seconds since 1970; -1: none
    void setFileTime(int64_t llTime) { m_llFileTime = llTime; }
    int getUseCount() const { return m_iUses; }
    int64_t getLastUsed() const { return m_iUses > 0 ? -1 : m_llLastUsed.load(); }

    size_t getAllocSize() const; // bytes; a loaded asset is measured only once
    void forgetAllocSize() { m_uSize = 0; }
    void tickleMemory() const;
    // The path of a file that is made from this asset: the asset's name, a hash of its path (bWithHash), a segment's
    // first and last frame, then the suffix
    std::string getDerivedFilename(std::string const& sFolder, std::string const& sSuffix,
                                   std::string const& sExtension, bool bWithHash) const;

private:
    friend class AudioAssetManager;
    friend class AudioAssetRef;

    using TData = std::variant<std::monostate, QuasarAudioLib2::QsaFile, QuasarAudioLib2::AudioFile,
                               QuasarAudioLib2::AudioFileTemplate<float>, QuasarAudioLib2::SynthWaveform>;

    const std::shared_ptr<TData> m_pData; // copies share it; only those of analyses don't, because these are edited
    AudioAssetManager& m_Manager;
    const AudioAssetType m_eType;
    std::string m_sFilename; // guarded by the manager's mutex
    std::atomic<unsigned> m_uFlags{ 0 };
    std::atomic<int64_t> m_llFileTime{ -1 }, m_llLastUsed{ -1 };
    std::atomic<uint64_t> m_uReleased{ 0 }; // the order in which assets were released
    mutable std::atomic<size_t> m_uSize{ 0 };
    std::atomic<int> m_iUses{ 0 };
};

// A reference that keeps an asset alive. May be copied and dropped on any thread, the audio thread too: it takes no
// lock, and the manager deletes unused assets later.
class AudioAssetRef
{
public:
    AudioAssetRef() = default;
    AudioAssetRef(AudioAssetRef const& other) : AudioAssetRef(other.m_p) {}
    AudioAssetRef(AudioAssetRef&& other) noexcept : m_p(std::exchange(other.m_p, nullptr)) {}
    AudioAssetRef& operator=(AudioAssetRef other) noexcept
    {
        std::swap(m_p, other.m_p);
        return *this;
    }
    ~AudioAssetRef();

    AudioAsset* get() const { return m_p; }
    AudioAsset* operator->() const { return m_p; }
    AudioAsset& operator*() const { return *m_p; }
    explicit operator bool() const { return m_p != nullptr; }
    bool operator==(AudioAssetRef const& other) const { return m_p == other.m_p; }

private:
    friend class AudioAssetManager;
    explicit AudioAssetRef(AudioAsset* p) : m_p(p)
    {
        if (p)
            ++p->m_iUses;
    }

    AudioAsset* m_p = nullptr;
};
}

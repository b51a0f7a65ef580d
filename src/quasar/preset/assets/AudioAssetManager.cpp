/*
 * Keeps the assets in a list that owns them, with an index by name beside it, and deletes them
 * some time after their last use. An asset is registered under its name, found and revived through
 * the index, and taken out of both once it is purged. Taking out and deleting are two steps: under
 * m_Mutex assets move to a local list, which is emptied after the mutex is released. Data of
 * analyses is held separately under m_DataMutex and freed when the manager has the last pointer to
 * it. The import cache keeps its assets in use simply by holding references.
 */
#include "quasar/preset/assets/AudioAssetManager.h"
#include "platform/Paths.h"
#include <algorithm>
#include <climits>
#include <cmath>
#include <ctime>
#include <iterator>

inline namespace vxdsp {

using namespace QuasarAudioLib2;

static int64_t Now() { return int64_t(std::time(nullptr)); }

// The age counts from here, not from the moment the entry is added to the cache.
ImportCacheEntry::ImportCacheEntry(std::string sFolder) : folder(std::move(sFolder)), created(Now()) {}

void ImportCacheEntry::addAudioAsset(AudioAssetRef const& asset)
{
    if (const std::string sName = asset ? asset->getFilename() : ""; !sName.empty())
        assets[sName] = asset;
}

std::shared_ptr<AudioAssetManager> AudioAssetManager::getInstance(int64_t llMaxAgeSeconds, int64_t llMegabytes)
{
    static const auto s_p = std::make_shared<AudioAssetManager>(llMaxAgeSeconds, llMegabytes);
    return s_p;
}

// Any negative value brings the default, but 0 is kept, because the purge treats it as a case of
// its own.
AudioAssetManager::AudioAssetManager(int64_t llMaxAgeSeconds, int64_t llMegabytes)
    : m_fMaxAge(llMaxAgeSeconds >= 0 ? float(llMaxAgeSeconds) : 60.0f),
      m_fMemoryLimit(float(llMegabytes >= 0 ? llMegabytes : 20) * 1048576.0f)
{}

AudioAssetManager::~AudioAssetManager()
{
    // The cache has to go first: its references would keep assets in use, and the purge would
    // leave them.
    m_ImportCache.clear();
    purgeUnusedAudioAssets(true); // and the files that belong to the cache
}

// ---- Assets

std::string AudioAssetManager::FilenameOf(AudioAsset const& asset) const
{
    const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
    return asset.m_sFilename;
}

AudioAssetRef AudioAssetManager::newAudioAsset(AudioAssetType eType)
{
    const bool bAnalysis = eType <= kAssetCachedAnalysis;
    const auto pAdditive = bAnalysis ? createNewAdditiveData() : nullptr;
    const auto pSpectral = bAnalysis ? createNewSpectralData() : nullptr;
    // Declared before the lock, so it is destroyed after it, and the assets in it are deleted
    // without the mutex.
    TAssets deleted;
    const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
    TakeUnusable(deleted);
    // The reference is made under the mutex, so a purge can't see the new asset with a use count
    // of 0. The list never moves its elements, which the plain pointers in references and in
    // m_ByName rely on.
    return AudioAssetRef(&m_Assets.emplace_front(*this, eType, pAdditive, pSpectral));
}

AudioAssetRef AudioAssetManager::copyAudioAsset(AudioAssetRef const& asset, std::string const& sNewName)
{
    QsaFile const* pQsa = asset->getQsa();
    const auto pAdditive = pQsa ? copyAdditiveData(pQsa->additiveData) : nullptr;
    const auto pSpectral = pQsa ? copySpectralData(pQsa->spectralData) : nullptr;
    TAssets deleted;
    const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
    TakeUnusable(deleted);
    const AudioAssetRef copy(&m_Assets.emplace_front(*asset, pAdditive, pSpectral));
    if (sNewName.empty())
        copy->setFlag(AudioAsset::kLoaded, false); // before anybody can find it
    copy->setFlag(AudioAsset::kOwnsFile, false);
    // Takes m_Mutex a second time on this thread, which is why the mutex is recursive.
    setAudioAssetFilename(copy, sNewName.empty() ? asset->m_sFilename : sNewName);
    return copy;
}

AudioAssetRef AudioAssetManager::findAudioAsset(std::string const& sName, int64_t llFileTime, AudioAssetType eType,
                                                int a, int b, float f)
{
    if (sName.empty())
        return {};
    AudioAssetRef found;
    {
        const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
        const auto i = m_ByName.find(sName);
        if (i == m_ByName.end())
            return {};
        const auto fits = [&](AudioAsset* p) {
            if (p->m_eType != eType || !p->hasFlag(AudioAsset::kLoaded) ||
                (llFileTime != -1 && p->m_llFileTime != llFileTime))
                return false;
            if (eType == kAssetSegment)
                return p->getSample()->getOrigStartSample() == a && int(p->getSample()->numFrames()) == b;
            return eType != kAssetNoise || p->getSound()->getSampleRate() == f;
        };
        auto& v = i->second;
        const auto j = std::find_if(v.begin(), v.end(), fits);
        if (j == v.end())
            return {};
        // Taken under the mutex, so a purge can't delete the asset between the search and its use.
        found = AudioAssetRef(*j);
        // Brings the hit to the front and keeps the order of the others: A, B, C becomes C, A, B
        // when C is found.
        std::rotate(v.begin(), j, j + 1);
    }
    found->tickleMemory();
    return found;
}

void AudioAssetManager::setAudioAssetFilename(AudioAssetRef const& asset, std::string const& sName)
{
    const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
    if (asset->m_sFilename == sName)
        return;
    ClearFilename(*asset, false);
    if (sName.empty())
        return;
    auto& v = m_ByName[sName];
    v.insert(v.begin(), asset.get());
    asset->m_sFilename = sName;
}

// An asset has a name exactly while m_ByName lists it, so the search below succeeds. The file is
// deleted only if no other asset is left under the name.
void AudioAssetManager::ClearFilename(AudioAsset& asset, bool bDeleteFile)
{
    if (asset.m_sFilename.empty())
        return;
    const std::string sName = std::exchange(asset.m_sFilename, {});
    const auto i = m_ByName.find(sName);
    std::erase(i->second, &asset);
    if (!i->second.empty())
        return;
    m_ByName.erase(i);
    if (bDeleteFile && asset.hasFlag(AudioAsset::kOwnsFile) && VXFSUtils::deleteFile(sName))
        VXFSUtils::deleteDirectory(VXPathUtils::deleteLastPathComponent(sName), false, false); // once it is empty
}

void AudioAssetManager::TakeOut(TAssets::iterator i, TAssets& deleted)
{
    ClearFilename(*i, true);
    // Moves the list node itself; the asset is neither copied nor destroyed here, and iterators to
    // other assets stay valid.
    deleted.splice(deleted.end(), m_Assets, i);
}

// Takes out unused assets that could never be found again: those that aren't loaded, or all if nothing is to be kept
void AudioAssetManager::TakeUnusable(TAssets& deleted)
{
    // The flag is reset before the scan, so a release during the scan sets it again and the next
    // call looks once more.
    if (!m_bReleased.exchange(false))
        return;
    for (auto i = m_Assets.begin(); i != m_Assets.end();) {
        // Steps on first, because TakeOut moves the node to the other list, where the iterator
        // would go on.
        const auto here = i++;
        if (here->m_iUses == 0 && (m_fMemoryLimit == 0.0f || !here->hasFlag(AudioAsset::kLoaded)))
            TakeOut(here, deleted);
    }
}

// ---- Data of analyses

template <class T, class... TArgs>
static std::shared_ptr<T> AddTo(std::vector<std::shared_ptr<T>>& v, std::mutex& mutex, TArgs const&... args)
{
    const auto p = std::make_shared<T>(args...);
    const std::lock_guard<std::mutex> lock(mutex);
    // The local p counts as a second owner, so a prune on another thread leaves the new data alone
    // until the caller has it.
    v.push_back(p);
    return p;
}

std::shared_ptr<ZoneAdditiveData> AudioAssetManager::createNewAdditiveData()
{
    return AddTo(m_vAdditiveData, m_DataMutex);
}

std::shared_ptr<ZoneAdditiveData> AudioAssetManager::copyAdditiveData(std::shared_ptr<ZoneAdditiveData> const& pData)
{
    return AddTo(m_vAdditiveData, m_DataMutex, *pData);
}

std::shared_ptr<ZoneSpectralData> AudioAssetManager::createNewSpectralData()
{
    return AddTo(m_vSpectralData, m_DataMutex);
}

std::shared_ptr<ZoneSpectralData> AudioAssetManager::copySpectralData(std::shared_ptr<ZoneSpectralData> const& pData)
{
    return AddTo(m_vSpectralData, m_DataMutex, *pData);
}

// ---- Cache of imports

void AudioAssetManager::addImportCacheEntry(ImportCacheEntry& entry)
{
    if (entry.folder.empty() || entry.assets.empty())
        return;
    const std::lock_guard<std::recursive_mutex> lock(m_Mutex);
    auto& entries = m_ImportCache[entry.folder];
    // A folder keeps four entries at most; a fifth pushes out the one at the back.
    if (entries.size() >= 4)
        entries.pop_back();
    entries.push_front(std::move(entry));
    entry.folder.clear();
    entry.assets.clear();
}

void AudioAssetManager::RefreshImportCache(int64_t llNow)
{
    for (auto i = m_ImportCache.begin(); i != m_ImportCache.end();) {
        auto& entries = i->second;
        // An entry of 599 seconds stays, one of 600 goes. This only drops references; the assets
        // are then purged like others.
        while (!entries.empty() && llNow - entries.back().created >= 600)
            entries.pop_back();
        i = entries.empty() || !VXFSUtils::isDirectory(i->first) ? m_ImportCache.erase(i) : std::next(i);
    }
}

// ---- Unused assets

int AudioAssetManager::maxAgeBeforePurge(int64_t llBytes) const
{
    const float r = m_fMemoryLimit > 0.0f ? float(llBytes) / m_fMemoryLimit : 1.0f;
    if (r >= 1.0f)
        return 0;
    if (m_fMaxAge == 0.0f)
        return INT_MAX;
    return int(std::min(double(std::fma(m_fMaxAge, std::fma(-r * r, r, 1.0f), 0.5f)), double(INT_MAX)));
}

int AudioAssetManager::purgeUnusedAudioAssets(bool bAll)
{
    const int64_t llNow = Now();
    int iCount = 0;
    TAssets deleted;
    {
        std::unique_lock<std::recursive_mutex> lock(m_Mutex, std::defer_lock);
        if (bAll)
            lock.lock();
        else if (!lock.try_lock() || llNow == m_llLastPurge)
            return 0;
        m_llLastPurge = llNow;
        RefreshImportCache(llNow);
        TakeUnusable(deleted);

        std::vector<TAssets::iterator> vUnused;
        int64_t llBytes = 0;
        // A count of 0 can't rise while m_Mutex is held: a first reference is only given out under
        // it, and copying needs an existing one.
        for (auto i = m_Assets.begin(); i != m_Assets.end(); ++i)
            if (i->m_iUses == 0) {
                vUnused.push_back(i);
                llBytes += int64_t(i->getAllocSize());
            }
        // The longest unused go first, and each one deleted raises the allowed age for the rest.
        // With the default limits and two assets of 10 and 15 MB, both unused for 5 seconds, 25 MB
        // allow 0 seconds and the first goes; the remaining 15 MB allow 35, so the second stays.
        std::sort(vUnused.begin(), vUnused.end(), [](auto a, auto b) { return a->m_uReleased < b->m_uReleased; });
        for (auto i : vUnused) {
            const int64_t llAge = llNow - i->m_llLastUsed; // below 0 when the clock was set back
            if (!bAll && llAge >= 0 && llAge < maxAgeBeforePurge(llBytes))
                continue;
            llBytes -= int64_t(i->getAllocSize());
            TakeOut(i, deleted);
            ++iCount;
        }
    }
    // Has to come before the pruning, since the assets deleted here still hold pointers to their
    // data.
    deleted.clear();

    const auto prune = [this](auto& vData) {
        std::remove_reference_t<decltype(vData)> vUnused; // data is freed without the lock
        const std::lock_guard<std::mutex> lock(m_DataMutex);
        // A count of 1 means that only this vector holds the data, so nobody else can copy the
        // pointer meanwhile.
        const auto i = std::partition(vData.begin(), vData.end(), [](auto const& p) { return p.use_count() > 1; });
        vUnused.assign(std::make_move_iterator(i), std::make_move_iterator(vData.end()));
        vData.erase(i, vData.end());
    };
    prune(m_vAdditiveData);
    prune(m_vSpectralData);
    return iCount;
}
}

/*
 * Turns the file references of a saved setting into loaded samples for each drum, and writes the
 * drums back as such a setting. Reading takes each reference, prefers the whole path stored beside
 * it, lets the host search, and then loads the sound. What can't be found or loaded stays with its
 * drum as raw layers, records and paths, so that a later save puts it back. Loaded sounds are
 * shared through a file server and stay registered while a sample refers to them. The second kit
 * can be read too, but only the first is written.
 */
#include "instruments/drumlin/DrumFiles.h"
#include "instruments/drumlin/SamplerFile.h"
#include "platform/AudioFileIO.h"
#include "platform/FilePathStorage.h"
#include "platform/FileServer.h"
#include "platform/Host.h"
#include "platform/PropertyLists.h"
#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>
#include <utility>

inline namespace vxdsp {

using DS1Setting::TLayer;
// Find compares its count of misses with kMostQuestions: at 0 and 1 the host may still ask the
// user, from 2 on it may not.
static constexpr int kMaxFiles = 400, kMostQuestions = 2;
static constexpr long kDrums = DS1Setting::kDrums;

// Several samples in one file, which the host's sampler reads
static bool HasManySamples(CFileRef const& file)
{
    const std::string s = file.Extension();
    return s == "dlm" || s == "drs";
}
bool CDrumFiles::IsKit(CFileRef const& file) { return file.Extension() == "cvx"; }
bool CDrumFiles::CanPlay(CFileRef const& file)
{
    CAudioFileIO io;
    // A kit is refused and a file of several samples accepted by extension alone; only other files
    // are opened to find out.
    return !IsKit(file) && (HasManySamples(file) || io.Open(file, 0) == 0);
}

// Keeps the loaded samples but drops everything that Write would otherwise put back for files that
// failed to load.
void CDrumFiles::TDrum::ForgetMissing()
{
    m_vMissing.clear();
    m_vUnreadable.clear();
    m_vRecord.clear();
    m_pPaths = nullptr;
}

std::vector<CFileRef> CDrumFiles::TDrum::Files() const
{
    // Samples from one file of several samples share its reference, so each file is listed once,
    // in the order of first use.
    std::vector<CFileRef> v;
    for (TSampleShareData const& sample : m_vSamples)
        if (std::find(v.begin(), v.end(), sample.m_File) == v.end())
            v.push_back(sample.m_File);
    return v;
}

CDrumFiles::CDrumFiles(CHost* pHost) : m_pHost(pHost), m_pServer(std::make_shared<CFileServer>(kMaxFiles)) {}

namespace {
// The sound stays loaded while anybody plays it
struct TLoaded
{
    explicit TLoaded(std::shared_ptr<CFileServer> pServer) : m_pServer(std::move(pServer)) {}
    // The shared pointer keeps the server alive until this call, even if the CDrumFiles that made
    // it is gone.
    ~TLoaded() { m_pServer->UnRegister(m_uClient); }
    // A copy would unregister the same client a second time.
    TLoaded(TLoaded const&) = delete;
    // Has to stay declared before m_uClient, whose initializer already calls the server.
    std::shared_ptr<CFileServer> m_pServer;
    unsigned m_uClient = m_pServer->CreateNewClientId();
};
} // namespace

// An empty list is the only sign of failure.
TSampleList CDrumFiles::Load(CFileRef const& file)
{
    TSampleList v;
    if (HasManySamples(file)) {
        std::vector<TSamplerZone> vZones;
        ReadSamplerFile(m_pHost, file, vZones, true, DS1Setting::kMostLayers);
        for (TSamplerZone const& zone : vZones)
            v.push_back(zone.m_Sample);
        return v;
    }
    // Made before registering, so that the early returns below also unregister the client.
    const auto pLoaded = std::make_shared<TLoaded>(m_pServer);
    if (m_pServer->Register(pLoaded->m_uClient, &file) < 0)
        return v;
    CFileServer::FileInfo const* const pInfo = m_pServer->GetFileInfo(&file);
    if (!pInfo || !pInfo->data)
        return v;
    TSampleShareData sample;
    sample.m_File = file;
    sample.m_pSamples = pInfo->data;
    sample.m_fSampleRate = pInfo->rate;
    sample.m_iChannels = pInfo->channels;
    sample.m_lFrames = pInfo->frames;
    // Each copy of the sample holds this owner, so the server's data stays registered until the
    // last copy is gone.
    sample.m_pOwner = pLoaded;
    if (pInfo->channels > 2) { // only the first two channels
        // With 6 channels, frame 2 is read at offset 12 and written at offset 4. The copy becomes
        // the sample's owner, so the server's registration ends when this function returns.
        const auto pTwo = std::make_shared<std::vector<float>>(size_t(2 * pInfo->frames));
        for (long i = 0; i < pInfo->frames; ++i)
            std::copy_n(pInfo->data + i * pInfo->channels, 2, pTwo->data() + 2 * i);
        sample.m_pSamples = pTwo->data();
        sample.m_iChannels = 2;
        sample.m_pOwner = pTwo;
    }
    v.push_back(std::move(sample));
    return v;
}

static CFilePathStorage Storage(CFileRef const& file, void const* pStoredPath)
{
    CFilePathStorage storage(file);
    CFilePathStorage stored;
    // The stored path replaces the reference only if it can be read and names something; otherwise
    // the reference is searched for as it is.
    if (stored.SetFromPList(pStoredPath) && (stored.HasValidName() || stored.HasPathText()))
        storage = stored;
    return storage;
}

// Whether a file was found. Not every host searches: then the file has to be where it is said to be.
static bool Locate(CHost* pHost, CFilePathStorage& storage, int iMode, __KolxDictionary* pRequest)
{
    bool bHandled = false;
    const bool bFound = pHost && pHost->FindSampleFile(1, storage, iMode, &bHandled, pRequest) == 0;
    // If the host sets bHandled, the file counts as not found, whatever the search returned. The
    // plain check on disk matters without a host or when its search fails.
    return !bHandled && (bFound || storage.IsFile());
}

bool CDrumFiles::Find(CFileRef& file, __KolxDictionary* pRequest, void const* pStoredPath)
{
    constexpr int kMayAsk = 1, kWithMessages = 2;
    CFilePathStorage storage = Storage(file, pStoredPath);
    // An empty reference fails without a search and doesn't count as a miss.
    if (!(storage.HasValidName() || storage.HasPathText()))
        return false;
    if (!Locate(m_pHost, storage, kWithMessages | (m_iMissed < kMostQuestions ? kMayAsk : 0), pRequest)) {
        ++m_iMissed;
        return false;
    }
    AskAgain();
    // The caller's reference changes only on success, so after a failed search it still names the
    // original place.
    file = storage;
    return true;
}

// Both failures give an empty list, but only a file that was found and then couldn't be loaded is
// noted as unreadable.
TSampleList CDrumFiles::FindAndLoad(TDrum& drum, CFileRef& file, __KolxDictionary* pRequest, void const* pStoredPath)
{
    if (!Find(file, pRequest, pStoredPath))
        return {};
    TSampleList v = Load(file);
    if (v.empty())
        drum.m_vUnreadable.push_back(file);
    return v;
}

std::vector<CFileRef> CDrumFiles::GetUnreadable() const
{
    std::vector<CFileRef> v;
    for (TDrum const& drum : m_aaDrums[0])
        for (CFileRef const& file : drum.m_vUnreadable)
            if (std::find(v.begin(), v.end(), file) == v.end())
                v.push_back(file);
    return v;
}

DS1Setting::TLayer CDrumFiles::LayerOf(TSampleShareData const& sample)
{
    // The reverse of what AddLayer does with the values: the file starts zeroed and is filled in
    // from the sample's reference.
    TLayer layer = { sample.m_fVelLow, sample.m_fVelHigh, sample.m_iGain, sample.m_fTune, {}, {}, {} };
    ConvertToSpecFromRef(&layer.m_File, &sample.m_File);
    return layer;
}

// Puts exactly one entry into the drum, a sample or a missing layer. lPlace is the layer's index
// in the setting, by which ForLayers later restores the order.
void CDrumFiles::AddLayer(TDrum& drum, long lPlace, TLayer const& layer, CFileRef file, __KolxDictionary* pRequest,
                          void const* pStoredPath)
{
    // Kits and files of several samples can't be one layer, so they go to the missing layers
    // without a search.
    const bool bSound = !HasManySamples(file) && !IsKit(file);
    TSampleList v = bSound ? FindAndLoad(drum, file, pRequest, pStoredPath) : TSampleList();
    if (v.empty()) {
        const auto pPath =
            pStoredPath ? KolxRef<KolxObject const>(static_cast<KolxObject const*>(pStoredPath))
                        : KolxRef<KolxObject const>::Adopt(CFilePathStorage(file, file.GetPath()).CreatePList(1));
        // The layer is kept with its values as read, before any limits, so that saving writes it
        // back unchanged.
        drum.m_vMissing.push_back({ lPlace, layer, pPath });
        return;
    }
    TSampleShareData& sample = v[0];
    // Gives 1 for 1.5 and 0 for -0.2. NaN fails the comparison and becomes 0 as well.
    const auto share = [](float f) { return f >= 0.0f ? std::min(f, 1.0f) : 0.0f; }; // the file may be damaged
    sample.m_fVelLow = share(layer.m_fVelLow);
    sample.m_fVelHigh = share(layer.m_fVelHigh);
    sample.m_iGain = std::clamp(layer.m_iGain, -200, 50);
    // A tuning out of range is dropped, not limited: 130 becomes 0, and so does NaN.
    sample.m_fTune = std::abs(layer.m_fTune) <= 128.0f ? layer.m_fTune : 0.0f;
    drum.m_vSamples.push_back(std::move(sample));
}

void CDrumFiles::Relink(CFileRef const& now, CFileRef const& before)
{
    m_pServer->UpdateAudioFileInfo(now, before);
    // The sounds stay loaded; only the references change, so that the next save stores the new
    // place.
    for (TDrum& drum : m_aaDrums[0])
        for (TSampleShareData& sample : drum.m_vSamples)
            if (sample.m_File == before)
                sample.m_File = now;
}

// Reading settings

namespace {
// The whole paths that a setting keeps, by drum and layer
class CStoredPaths
{
public:
    explicit CStoredPaths(DS1Setting::CReader const& setting)
    {
        const std::span<unsigned char const> info = setting.Section(DS1Setting::kInfo);
        uint32_t uLength = 0;
        if (info.size() > sizeof uLength)
            std::memcpy(&uLength, info.data(), sizeof uLength);
        // The length comes from the file: in a section of 100 bytes, 1 to 96 are accepted. Testing
        // for 0 first also covers sections too short for the subtraction.
        if (uLength == 0 || uLength > info.size() - sizeof uLength)
            return;
        const auto pInfo = ReadPList(info.data() + sizeof uLength, long(uLength));
        if (__KolxDictionary const* const p = KolxCast<__KolxDictionary>(pInfo.Get()))
            m_pDrums = KolxRef<__KolxDictionary const>(KolxCast<__KolxDictionary>(p->Get("SSDV")));
    }
    __KolxArray const* Drum(long lDrum) const
    {
        // The keys are drum numbers as text, such as "3", just as Paths writes them.
        return m_pDrums ? KolxCast<__KolxArray>(m_pDrums->Get(std::to_string(lDrum).c_str())) : nullptr;
    }
    void const* Layer(long lDrum, long lLayer) const
    {
        __KolxArray const* const p = Drum(lDrum);
        return p ? p->At(lLayer) : nullptr;
    }

private:
    KolxRef<__KolxDictionary const> m_pDrums;
};
} // namespace

// Calls file(drum, record) for each file of several samples, and layers(drum, layers) for the other drums' samples
template <class F, class G> static void ForFiles(DS1Setting::CReader const& setting, F&& file, G&& layers)
{
    // All records come before the layers. Read depends on this, since a drum's layers replace what
    // its record loaded.
    for (long d = 0; d < kDrums; ++d)
        if (const auto record = setting.Record(d); !record.empty() && record[offsetof(TFSSpec, m_u8Length)] != 0)
            file(d, record);
    const std::span<unsigned char const> section = setting.Section(DS1Setting::kSamples);
    // Past the section's end this gives 0, which as a layer count ends the loop below.
    const auto number = [&](size_t u) {
        uint32_t uValue = 0;
        if (u + sizeof uValue <= section.size())
            std::memcpy(&uValue, section.data() + u, sizeof uValue);
        return uValue;
    };
    // The section holds the number of drums in 4 bytes, then for each drum its number, its layer
    // count and the layers themselves.
    size_t uAt = 4;
    for (uint32_t uLeft = std::min(number(0), uint32_t(kDrums)); uLeft > 0; --uLeft) {
        const uint32_t uDrum = number(uAt), uCount = number(uAt + 4);
        uAt += 8;
        // The count is limited before it is multiplied. After a bad entry the start of the next
        // one is unknown, so the rest is left out.
        if (uDrum >= kDrums || uCount < 1 || uCount > DS1Setting::kMostLayers ||
            uAt + uCount * sizeof(TLayer) > section.size())
            return;
        std::vector<TLayer> v(uCount);
        std::memcpy(v.data(), section.data() + uAt, uCount * sizeof(TLayer));
        uAt += uCount * sizeof(TLayer);
        layers(long(uDrum), v);
    }
}

static CFileRef FileOf(TFSSpec const& spec)
{
    CFileRef file;
    ConvertToRefFromSpec(&file, &spec);
    return file;
}
static CFileRef FileOf(std::span<unsigned char const> record)
{
    TFSSpec spec;
    // Copied because the bytes in a setting needn't be aligned for a TFSSpec; the record must hold
    // at least that many.
    std::memcpy(&spec, record.data(), sizeof spec);
    return FileOf(spec);
}

void CDrumFiles::Read(DS1Setting::CReader const& setting, bool bSecondKit, __KolxDictionary* pRequest,
                      bool bWithLastDrum)
{
    const CStoredPaths paths(setting);
    for (TDrum& drum : m_aaDrums[bSecondKit])
        drum = TDrum();
    AskAgain();
    const auto readFile = [&](long d, std::span<unsigned char const> record) {
        TDrum& drum = Drum(d, bSecondKit);
        // The last drum was cleared above, so skipping it leaves it empty.
        if (d == kDrums - 1 && !bWithLastDrum)
            return;
        CFileRef file = FileOf(record);
        drum.m_vSamples = FindAndLoad(drum, file, pRequest, paths.Layer(d, 0));
        if (drum.m_vSamples.empty()) {
            // Keeps the raw record and all the drum's paths, so that Write and Paths can return
            // them untouched.
            drum.m_vRecord.assign(record.begin(), record.end());
            drum.m_pPaths = KolxRef<KolxObject const>(paths.Drum(d));
        }
    };
    const auto readLayers = [&](long d, std::vector<TLayer> const& vLayers) {
        if (d == kDrums - 1 && !bWithLastDrum)
            return;
        TDrum& drum = Drum(d, bSecondKit);
        // Layers win over a record for the same drum, including what was kept of a record that
        // failed to load.
        drum = TDrum();
        for (size_t i = 0; i < vLayers.size(); ++i)
            AddLayer(drum, long(i), vLayers[i], FileOf(vLayers[i].m_File), pRequest, paths.Layer(d, long(i)));
    };
    bool bLayers = false;
    ForFiles(setting, readFile, [&](long d, std::vector<TLayer> const& vLayers) {
        if (!std::exchange(bLayers, true))
            AskAgain(); // the two kinds of files count apart
        readLayers(d, vLayers);
    });
}

std::vector<CFileRef> CDrumFiles::List(DS1Setting::CReader const& setting, CHost* pHost)
{
    // Contains neither of the two flags that Find uses, for asking and for messages.
    constexpr int kQuiet = 4;
    const CStoredPaths paths(setting);
    std::vector<CFileRef> v;
    const auto add = [&](CFileRef const& file, void const* pPath) {
        CFilePathStorage storage = Storage(file, pPath);
        // With a host only files that it locates are listed; without one a valid reference is
        // enough, and the disk isn't searched.
        if (pHost ? Locate(pHost, storage, kQuiet, nullptr) : storage.IsValid())
            v.push_back(storage);
    };
    ForFiles(
        setting, [&](long d, auto record) { add(FileOf(record), paths.Layer(d, 0)); },
        [&](long d, std::vector<TLayer> const& vLayers) {
            // Layers without a file name are passed over, but i still counts them, so the others
            // keep their own stored paths.
            for (size_t i = 0; i < vLayers.size(); ++i)
                if (vLayers[i].m_File.m_u8Length != 0)
                    add(FileOf(vLayers[i].m_File), paths.Layer(d, long(i)));
        });
    return v;
}

// Writing settings

// Calls found(sample) or missing(what) for each layer, in the order that they were loaded in
template <class F, class G> static void ForLayers(CDrumFiles::TDrum const& drum, F&& found, G&& missing)
{
    auto itSample = drum.m_vSamples.begin();
    auto itMissing = drum.m_vMissing.begin();
    // With layer 1 of four missing, i = 0 gives the first sample, 1 the missing layer, 2 and 3 the
    // other samples. This needs m_vMissing in ascending order of place. Once the samples run out,
    // the remaining missing layers follow.
    for (long i = 0; itSample != drum.m_vSamples.end() || itMissing != drum.m_vMissing.end(); ++i)
        if (itMissing != drum.m_vMissing.end() && (itMissing->m_lPlace <= i || itSample == drum.m_vSamples.end()))
            missing(*itMissing++);
        else
            found(*itSample++);
}

template <class T> static void Append(std::vector<unsigned char>& v, T const& value)
{
    v.resize(v.size() + sizeof value);
    std::memcpy(v.data() + v.size() - sizeof value, &value, sizeof value);
}

static bool IsOneFile(CDrumFiles::TDrum const& drum)
{
    // The first sample is enough: Read fills such a drum from a single file, and AddLayer turns
    // these files away.
    return !drum.m_vSamples.empty() && HasManySamples(drum.m_vSamples[0].m_File);
}

std::vector<unsigned char> CDrumFiles::Layers(uint32_t uBuiltIn) const
{
    std::vector<unsigned char> v;
    uint32_t uDrums = 0;
    for (long d = 0; d < kDrums; ++d) {
        TDrum const& drum = m_aaDrums[0][d];
        const size_t uLayers = drum.m_vSamples.size() + drum.m_vMissing.size();
        // Bit d leaves out drum d, so 5 skips drums 0 and 2. Files of several samples, loaded or
        // not, are stored as records by Write instead.
        if (uBuiltIn >> d & 1 || uLayers == 0 || IsOneFile(drum))
            continue;
        // Reserves the 4 bytes at the start for the number of drums, which is known only after the
        // loop. Without any drum to store, the section stays empty.
        if (uDrums++ == 0)
            Append(v, uDrums);
        Append(v, int32_t(d));
        Append(v, int32_t(std::min<size_t>(uLayers, DS1Setting::kMostLayers)));
        size_t uDone = 0;
        // Drops layers beyond the count just written; otherwise a reader would take them for the
        // next drum.
        const auto add = [&](TLayer const& layer) {
            if (uDone++ < DS1Setting::kMostLayers)
                Append(v, layer);
        };
        ForLayers(
            drum, [&](TSampleShareData const& sample) { add(LayerOf(sample)); },
            [&](TMissing const& missing) { add(missing.m_Layer); });
    }
    if (!v.empty())
        std::memcpy(v.data(), &uDrums, sizeof uDrums);
    return v;
}

std::vector<unsigned char> CDrumFiles::Paths(uint32_t uBuiltIn, __KolxDictionary const* pTranslation) const
{
    const KolxReleaseScope scope;
    const auto pDrums = KolxAdopt(__KolxDictionary::CreateMutable()),
               pInfo = KolxAdopt(__KolxDictionary::CreateMutable());
    for (long d = 0; d < kDrums; ++d) {
        if (uBuiltIn >> d & 1)
            continue;
        TDrum const& drum = m_aaDrums[0][d];
        const std::string sDrum = std::to_string(d);
        // A file of several samples that failed to load gets its stored paths back as they were,
        // until the drum has samples again.
        if (drum.m_pPaths && drum.m_vSamples.empty()) {
            pDrums->Set(sDrum.c_str(), drum.m_pPaths.Get());
            continue;
        }
        const auto pLayers = KolxAdopt(__KolxArray::CreateMutable());
        const auto add = [&](CFilePathStorage const& file) { pLayers->Append(KolxAdopt(file.CreatePList(1)).Get()); };
        // The same order as in Layers, so that a path's index matches its layer's when the setting
        // is read. Only found samples are translated; missing layers keep their path.
        ForLayers(
            drum,
            [&](TSampleShareData const& sample) {
                add(CFilePathStorage::TranslateAccordingToMap(sample.m_File, pTranslation));
            },
            [&](TMissing const& missing) { pLayers->Append(missing.m_pPath.Get()); });
        pDrums->Set(sDrum.c_str(), pLayers.Get());
    }
    pInfo->Set("SSDV", pDrums.Get());
    const auto pData = KolxAdopt(KolxPListCreateData(pInfo.Get(), kPListBinary));
    std::vector<unsigned char> v;
    // If no data could be made, the length is 0, which CStoredPaths reads as having no paths.
    Append(v, pData ? uint32_t(pData->Length()) : 0u);
    if (pData)
        v.insert(v.end(), static_cast<unsigned char const*>(pData->Bytes()),
                 static_cast<unsigned char const*>(pData->Bytes()) + pData->Length());
    return v;
}

void CDrumFiles::Write(DS1Setting::CWriter& setting, uint32_t uBuiltIn, __KolxDictionary const* pTranslation) const
{
    for (long d = 0; d < kDrums; ++d) {
        TDrum const& drum = m_aaDrums[0][d];
        if (uBuiltIn >> d & 1)
            continue;
        if (IsOneFile(drum)) {
            TFSSpec spec = {};
            ConvertToSpecFromRef(&spec, &drum.m_vSamples[0].m_File);
            std::memcpy(setting.Record(d), &spec, sizeof spec);
        } else if (drum.m_vSamples.empty() && !drum.m_vRecord.empty()) {
            std::copy(drum.m_vRecord.begin(), drum.m_vRecord.end(), setting.Record(d));
        }
    }
    setting.AddSection(DS1Setting::kSamples, Layers(uBuiltIn));
    setting.AddSection(DS1Setting::kInfo, Paths(uBuiltIn, pTranslation));
}
}

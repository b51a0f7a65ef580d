/*
 * Keeps a sound file's markers in two forms: a list with names behind a mutex, and a table of bare
 * times and hits that is replaced as a whole for readers on other threads. Markers come from the
 * file's own records, from single additions or from a saved property list. Append leaves a new
 * marker at the end of the list, so SortMarkers must follow, and then InvalidateMarkerArray, which
 * analyses the sound, publishes the table and tells the audio cache which frames to keep. The
 * searches by time stop at the first later marker, so they count on a sorted list.
 */
#include "loops/LoopPlaybackFXMarkers.h"
#include "loops/MarkerCache.h"
#include "platform/AudioFileIO.h"
#include "platform/PropertyLists.h"
#include <algorithm>
#include <cmath>
#include <numeric>

inline namespace vxdsp {

static constexpr float kNearEnd = 0.2f; // beats or seconds: a marker there counts as the end

static KolxRef<__KolxString const> Text(char const* p) { return KolxAdopt<__KolxString const>(KolxStringCreate(p)); }

CLoopPlaybackFXMarkers::CLoopPlaybackFXMarkers(__KolxString const* pTitle, CFileRef file, CAudioFileIO* pIO,
                                               double dLengthBeats, double dLengthSeconds)
    : m_pTitle(pTitle), m_File(std::move(file)), m_pIO(pIO), m_dLengthBeats(dLengthBeats),
      m_dLengthSeconds(dLengthSeconds)
{
    ReadMarkers();
}

void CLoopPlaybackFXMarkers::ReadMarkers()
{
    if (!m_pIO || m_pIO->Info().m_iMarkers < 1)
        return;
    AudioFileInfo info = m_pIO->Info();
    // The records start zeroed, so one that the call leaves unfilled has an empty name and is
    // skipped below like a nameless marker.
    std::vector<TAudioFileMarker> vRecords(size_t(info.m_iMarkers));
    GetAudioFileInfo(m_File, 0, &info, vRecords.data(), long(vRecords.size() * sizeof(TAudioFileMarker)), kGetMarkers);
    for (TAudioFileMarker const& record : vRecords)
        if (record.m_acName[0])
            Append(Text(record.m_acName).Get(), record.m_llFrame);
    SortMarkers();
    InvalidateMarkerArray();
}

void CLoopPlaybackFXMarkers::AddMarker(__KolxString const* pName, long long llFrame)
{
    // Append and SortMarkers each take the mutex themselves, and one thread can't lock a
    // std::mutex twice, so a caller must not hold it here.
    Append(pName, llFrame);
    SortMarkers();
    InvalidateMarkerArray();
}

void CLoopPlaybackFXMarkers::Append(__KolxString const* pName, long long llFrame)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    // Without a usable sample rate the marker stands at 0 seconds and 0 beats. Otherwise frame
    // 66150 at 44100 Hz gives 1.5 seconds, which is beat 3 in a file of 8 beats and 4 seconds.
    const long lRate = m_pIO ? m_pIO->GetSampleRate() : 0;
    const double dSeconds = lRate > 0 ? double(llFrame) / double(lRate) : 0.0;
    if (llFrame >= 1 && (m_vMarkers.empty() || m_vMarkers[0].framePosition != 0))
        m_vMarkers.push_back({ Text("[Start]") });
    m_vMarkers.push_back({ KolxRef<__KolxString const>(pName), SecondsToBeats(dSeconds), dSeconds, llFrame });
}

void CLoopPlaybackFXMarkers::SortMarkers()
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    // Stable, so markers on the same frame keep the order in which they were added.
    std::stable_sort(m_vMarkers.begin(), m_vMarkers.end(),
                     [](auto const& a, auto const& b) { return a.framePosition < b.framePosition; });
}

static auto FirstFrom(std::vector<CLoopPlaybackFXMarkers::AudioFileMarker>& v, long long llFrame)
{
    // Works on the list itself, so the caller holds the mutex for as long as it uses the iterator.
    return std::find_if(v.begin(), v.end(), [=](auto const& marker) { return marker.framePosition >= llFrame; });
}

void CLoopPlaybackFXMarkers::DeleteMarker(long long llFrame)
{
    {
        const std::lock_guard<std::mutex> lock(m_Mutex);
        if (m_vMarkers.empty())
            return;
        // With markers on 0, 1000 and 2000, frame 1500 finds 2000 and the one before it, 1000,
        // goes. If no marker lies before the frame, nothing is erased, except that a single marker
        // goes wherever it stands.
        const auto it = FirstFrom(m_vMarkers, llFrame);
        if (m_vMarkers.size() == 1)
            m_vMarkers.clear();
        else if (it != m_vMarkers.begin())
            m_vMarkers.erase(it - 1);
    }
    // Outside the block, so that the mutex is free while hits are looked for, which reads from the
    // sound file.
    InvalidateMarkerArray();
}

void CLoopPlaybackFXMarkers::ClearMarkers()
{
    {
        const std::lock_guard<std::mutex> lock(m_Mutex);
        m_vMarkers.clear();
    }
    InvalidateMarkerArray();
}

void CLoopPlaybackFXMarkers::RenameMarkerAtPosition(__KolxString const* pName, long long llFrame)
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    // The table of times holds no names, so it needn't be published again.
    if (const auto it = FirstFrom(m_vMarkers, llFrame); it != m_vMarkers.end())
        it->name = KolxRef<__KolxString const>(pName);
}

void CLoopPlaybackFXMarkers::SetCurrentCachePos(long long llFrame)
{
    llFrame = std::max(llFrame, 0LL);
    // m_llCachePos starts at -1, so the first call counts as a change even for frame 0.
    if (std::exchange(m_llCachePos, llFrame) == llFrame)
        return;
    const auto stands = [=](auto const& marker) { return marker.framePosition == llFrame; };
    if (std::none_of(m_vMarkers.begin(), m_vMarkers.end(), stands))
        InvalidateMarkerArray();
}

void CLoopPlaybackFXMarkers::SetAudioCache(CMarkerCacheAudioProvider* pCache)
{
    m_pCache = pCache;
    // Hits are analysed only while there is a cache, so this call also catches up on markers whose
    // isHit is still unset.
    InvalidateMarkerArray();
}

// Whether the 5 ms after the frame are clearly louder than the 5 ms before
bool CLoopPlaybackFXMarkers::FindHit(long long llFrame) const
{
    constexpr double kLouder = 4.0; // in power
    // A 200th of a second: 220 frames at 44100 Hz. Without an open file both numbers are 0 and the
    // buffer below stays empty.
    const long lChannels = m_pIO ? m_pIO->GetNumChannels() : 0, n = m_pIO ? m_pIO->GetSampleRate() / 200 : 0;
    std::vector<float> v(size_t(2 * n * lChannels));
    // A marker less than 5 ms from the start has too little sound before it to compare, so it is
    // no hit; nor is one whose sound can't be read.
    if (v.empty() || llFrame < n || m_pIO->Read(v.data(), long(llFrame) - n, 2 * n) != 0)
        return false;
    // The sum of squares over all channels. It starts at 1e-9 instead of 0, so silence on both
    // sides compares as equal. A level that rises from 0.1 to 0.3 has 9 times the power and is a
    // hit; one that rises to 0.15 has 2.25 times and is not.
    const auto power = [](auto from, auto to) { return std::inner_product(from, to, from, 1e-9); };
    const auto middle = v.begin() + n * lChannels;
    return power(middle, v.end()) > kLouder * power(v.begin(), middle);
}

void CLoopPlaybackFXMarkers::InvalidateMarkerArray()
{
    // For each position the cache takes 64 KB a channel, and a small file may have any number of markers. So behind the
    // first thousand or two, close ones share the sound around a position, and those behind the file's end have none.
    constexpr long long kClose = 8192; // frames: half of that sound
    const long long llFrames = m_pIO ? m_pIO->GetNumFrames() : 0;
    // 2048 positions for mono, 1024 for stereo: at 64 KB each and per channel, that is 128 MB
    // either way.
    const size_t uOwn = size_t(2048 / std::max(m_pIO ? m_pIO->GetNumChannels() : 1L, 1L));
    std::vector<long long> vPositions;
    auto pTimes = std::make_unique<TTimes>();
    for (AudioFileMarker& marker : m_vMarkers) {
        // Analysed once for each marker and then kept, so later calls read from the file only for
        // new markers.
        if (m_pCache && !marker.isHit) // not for previews
            marker.isHit = FindHit(marker.framePosition);
        // The distance counts from the last position taken, not from the marker before, so a dense
        // row of markers still gets one position every 8192 frames or a little more.
        if (vPositions.size() < uOwn ||
            (marker.framePosition < llFrames && marker.framePosition - vPositions.back() >= kClose))
            vPositions.push_back(marker.framePosition);
        pTimes->push_back({ marker.beatPosition, marker.secondsPosition,
                            marker.isHit.value_or(false) ? double(marker.framePosition) : -1.0 });
    }
    m_Times.Replace(std::move(pTimes));
    // Comes last and without the test for closeness, so the place where playing starts is passed
    // on however many markers there are. It may repeat a marker's frame.
    if (m_llCachePos >= 0)
        vPositions.push_back(m_llCachePos);
    if (m_pCache && !vPositions.empty())
        m_pCache->UpdateCache(m_File, vPositions);
}

__KolxArray* CLoopPlaybackFXMarkers::CreateMarkerArray() const
{
    __KolxArray* const pArray = __KolxArray::CreateMutable();
    const std::lock_guard<std::mutex> lock(m_Mutex);
    for (AudioFileMarker const& marker : m_vMarkers) {
        const auto pEntry = KolxAdopt(__KolxDictionary::CreateMutable());
        // The key is left out for a marker without a name. Whether it is a hit isn't written
        // either, so that is analysed anew after reading.
        if (marker.name)
            pEntry->Set("name", marker.name.Get());
        pEntry->Put("beatPosition", KolxNumberWithDouble(marker.beatPosition));
        pEntry->Put("secondsPosition", KolxNumberWithDouble(marker.secondsPosition));
        pEntry->Put("framePosition", KolxNumberWithLong(long(marker.framePosition)));
        pArray->Append(pEntry.Get());
    }
    return pArray;
}

__KolxData* CLoopPlaybackFXMarkers::CreateDataFromMarker() const
{
    return KolxPListCreateData(KolxAdopt(CreateMarkerArray()).Get(), kPListBinary);
}

static std::vector<CLoopPlaybackFXMarkers::AudioFileMarker> MarkersIn(KolxObject const* pTree)
{
    using AudioFileMarker = CLoopPlaybackFXMarkers::AudioFileMarker;
    __KolxArray const* const pArray = KolxCast<__KolxArray>(pTree);
    std::vector<AudioFileMarker> vNew;
    // A tree that is no array gives an empty list, and entries that are no dictionaries are passed
    // over.
    for (long i = 0; pArray && i < pArray->Count(); ++i)
        if (auto const* p = KolxCast<__KolxDictionary>(pArray->At(i))) {
            AudioFileMarker marker = { KolxRef<__KolxString const>(KolxCast<__KolxString>(p->Get("name"))),
                                       DoubleFromKolxNumber(p->Get("beatPosition")),
                                       DoubleFromKolxNumber(p->Get("secondsPosition")),
                                       LongFromKolxNumber(p->Get("framePosition")) };
            // Written with >= so that a position that is not a number fails as well.
            if (marker.beatPosition >= 0.0 && marker.secondsPosition >= 0.0 && marker.framePosition >= 0) // or damaged
                vNew.push_back(std::move(marker));
        }
    return vNew;
}

bool CLoopPlaybackFXMarkers::LieWithin(__KolxData const* pData, long long llFrames)
{
    // pData must not be null here. Data without any usable marker counts as lying within, since
    // all_of is true for an empty list; a marker exactly on llFrames does too.
    const auto vMarkers = MarkersIn(ReadPList(pData->Bytes(), pData->Length()).Get());
    return std::all_of(vMarkers.begin(), vMarkers.end(), [=](auto const& m) { return m.framePosition <= llFrames; });
}

char const* CLoopPlaybackFXMarkers::MarkerFromData(__KolxData const* pData)
{
    const auto pTree = pData ? ReadPList(pData->Bytes(), pData->Length()) : nullptr;
    {
        std::vector<AudioFileMarker> vNew = MarkersIn(pTree.Get());
        // The seconds are what holds. A marker saved at 2 seconds and beat 4 comes to beat 2 if
        // the file now has 8 beats in 8 seconds.
        for (AudioFileMarker& marker : vNew) // the file may have got another tempo since
            marker.beatPosition = SecondsToBeats(marker.secondsPosition);
        const std::lock_guard<std::mutex> lock(m_Mutex);
        m_vMarkers = std::move(vNew);
    }
    InvalidateMarkerArray();
    // The old markers are given up by now, whichever text is answered.
    return pTree ? "useless message" : "Error creating marker data";
}

__KolxString const* CLoopPlaybackFXMarkers::MarkerName(int iIndex) const
{
    const std::lock_guard<std::mutex> lock(m_Mutex);
    if (iIndex < 0)
        return m_pTitle.Get();
    return KolxLendRef(iIndex < int(m_vMarkers.size()) ? m_vMarkers[iIndex].name : Text("[End]"));
}

int CLoopPlaybackFXMarkers::IndexFor(double dTime, bool bBeats) const
{
    return m_Times.Read([=](TTimes const* p) {
        // Counts the markers up to and including dTime. With markers on 0, 4 and 8, both 4 and 5
        // give index 1, and a time before the first gives -1.
        int i = 0;
        while (p && i < int(p->size()) && (*p)[i].Get(bBeats) <= dTime)
            ++i;
        return i - 1;
    });
}

double CLoopPlaybackFXMarkers::MarkerTimeForIndex(long lIndex, bool bBeats) const
{
    return m_Times.Read([=](TTimes const* p) {
        // An index out of range gives the nearest marker's time: -1 the first one's, 99 the last
        // one's of ten. Callers that step through markers rely on this.
        return p && !p->empty() ? (*p)[std::clamp(lIndex, 0L, long(p->size()) - 1)].Get(bBeats) : -1.0;
    });
}

bool CLoopPlaybackFXMarkers::IsHit(double dFrame) const
{
    return m_Times.Read([=](TTimes const* p) {
        return p &&
               std::any_of(p->begin(), p->end(), [=](TTime const& t) { return std::abs(t.m_dHit - dFrame) <= 1.0; });
    });
}

float CLoopPlaybackFXMarkers::timeForNextMarker(float fTime, bool bBeats) const
{
    const double dLength = bBeats ? m_dLengthBeats : m_dLengthSeconds;
    return m_Times.Read([=](TTimes const* p) {
        for (size_t i = 0; p && i < p->size(); ++i) {
            // In a file of 16 beats a marker on 15.9 counts as the end, one on 15.5 does not.
            // Later markers lie nearer still, so the search can stop.
            const double dMarker = (*p)[i].Get(bBeats), dNear = dMarker + double(kNearEnd);
            if (bBeats ? dNear >= dLength : dNear > dLength)
                break;
            if (dMarker > double(fTime))
                return float(dMarker);
        }
        return float(dLength);
    });
}

float CLoopPlaybackFXMarkers::timeForPrevMarker(float fTime, bool bBeats) const
{
    return m_Times.Read([=](TTimes const* p) {
        double dBefore = 0.0;
        // Only markers strictly before the time count: with 0, 4 and 8, time 8 gives 4. A caller
        // that wants the marker it stands on asks for a slightly later time.
        for (size_t i = 0; p && i < p->size() && (*p)[i].Get(bBeats) < double(fTime); ++i)
            dBefore = (*p)[i].Get(bBeats);
        return float(dBefore);
    });
}
}

#include "loops/LoopFile.h"
#include "analysis/pitch/PitchServices.h"
#include "analysis/stretch/ElasticAudio.h"
#include "analysis/transients/TransientService.h"
#include <algorithm>
#include <cmath>
#include <numeric>

inline namespace vxdsp {

static constexpr double kShortest = 0.05; // seconds that make a loop
static constexpr double kShortestSlice = 0.03;

TLoopFile::~TLoopFile()
{
    void* p = m_pPitch;
    CElasticAudio::DestroyPliantData(p);
}

static bool IsTempo(double d) { return d >= 1.0 && d <= 1000.0; } // anything else is damaged data

// False: tempo markers differ, so they say nothing about the file as a whole
static bool ReadTempo(CFileRef const& file, AudioFileInfo const& info, double& dTempo)
{
    dTempo = info.m_dTempo;
    if (info.m_iTempoMarkers < 2)
        return true;
    std::vector<TAudioFileTempo> v(size_t(info.m_iTempoMarkers));
    GetAudioFileInfo(file, 0, nullptr, v.data(), long(v.size() * sizeof v[0]), kGetTempoMarkers);
    return std::all_of(v.begin(), v.end(),
                       [&](auto const& marker) { return float(marker.m_dTempo) == float(v[0].m_dTempo); });
}

// Where slices begin: the marks that a loop brings along, or else the transients, which the file keeps from then on
static std::vector<int64_t> ReadSlicePoints(CFileRef const& file, AudioFileInfo const& info)
{
    std::vector<int64_t> v(size_t(info.m_iTransientMarks));
    if (!v.empty() &&
        GetAudioFileInfo(file, 0, nullptr, v.data(), long(v.size() * sizeof v[0]), kGetTransientMarks) == 0)
        return v;
    constexpr long kLeastVersion = 7;
    VXDSPTransientService service(float(info.m_uSampleRate), 16, 2.0f, 5000.0f, true, false);
    const auto takeVisible = [&] {
        v.clear();
        for (CTransient const& transient : *service.GetListPointer())
            if (transient.IsVisible())
                v.push_back(int64_t(transient.m_llPosition)); // a copy: the record is packed
        return !v.empty();
    };
    if (service.ReadChunk(file, kLeastVersion) == 0 && takeVisible())
        return v;
    service.TransientsFromFile(file, 0, 0, nullptr, nullptr, nullptr);
    if (takeVisible())
        service.WriteChunk(file); // a file that can't be written is analysed again next time
    return v;
}

static void MakeSlices(TLoopFile& file, std::vector<int64_t> vPoints)
{
    const int64_t iEnd = std::llround(file.m_dLoopEnd), iShortest = std::llround(kShortestSlice * file.m_dFs);
    std::sort(vPoints.begin(), vPoints.end());
    file.m_vSlices = { 0 };
    for (int64_t i : vPoints)
        if (i - file.m_vSlices.back() >= iShortest && iEnd - i >= iShortest)
            file.m_vSlices.push_back(i);
    file.m_vSlices.push_back(iEnd);
    if (file.m_lFrames > iEnd)
        file.m_vSlices.push_back(file.m_lFrames);
}

// Allows a tolerance, because transients are found a little beside the beats that playing jumps to
bool TLoopFile::IsHit(double dPosition) const
{
    const auto it = std::lower_bound(m_vSlices.begin(), m_vSlices.end(), dPosition - 0.001 * m_dFs,
                                     [](int64_t i, double d) { return double(i) < d; });
    return (it != m_vSlices.end() && double(*it) <= dPosition + 0.005 * m_dFs) ||
           (m_pMarkers && m_pMarkers->IsHit(dPosition));
}

// The loop is seamless if the step from its last frame to its first is hardly larger than the steps around them
static void LookAtSeam(CAudioFileIO& io, long lEnd, bool& bSeamless, bool& bQuietStart)
{
    constexpr float kQuiet = 0.01f;
    constexpr long kAround = 32;
    const size_t uChannels = size_t(io.GetNumChannels());
    std::vector<float> v(2 * kAround * uChannels);
    if (lEnd < kAround || io.Read(v.data(), lEnd - kAround, kAround) != 0 ||
        io.Read(v.data() + kAround * uChannels, 0, kAround) != 0)
        return;
    bSeamless = bQuietStart = true;
    for (size_t c = 0; c < uChannels; ++c) {
        bQuietStart = bQuietStart && std::abs(v[kAround * uChannels + c]) < kQuiet;
        float fSeam = 0.0f, fAround = 0.0f;
        for (size_t i = 1; i < 2 * kAround; ++i) {
            const float fStep = std::abs(v[i * uChannels + c] - v[(i - 1) * uChannels + c]);
            float& fLargest = i == kAround ? fSeam : fAround;
            fLargest = std::max(fLargest, fStep);
        }
        bSeamless = bSeamless && fSeam <= 1.5f * fAround + 0.1f * kQuiet;
    }
}

static void MakeOverview(CFileRef const& file, CAudioFileIO& io, CAnalysisIndicator const& indicator, MDOverview& out)
{
    const long lFrames = io.GetNumFrames();
    if (ReadOverviewFromAudioFile(file, lFrames, out))
        return;
    out = MDOverview(lFrames);
    const auto take = [&](float const* pFrames, long lFrom, long lCount) {
        out.Add(pFrames, lFrom, lCount, io.GetNumChannels());
        indicator.Show(0.5f + 0.5f * float(lFrom + lCount) / float(lFrames));
    };
    if (io.HasSound(io.ReadInPieces(0, lFrames, take))) // from a damaged place on, the file looks silent, as it sounds
        WriteOverviewToAudioFile(file, out);
}

// Whether the file is one sustained sound: still there after a second, unlike a hit, and alone, except that a recording
// may begin with silence
static bool IsHeld(TLoopFile const& file)
{
    constexpr float kSilent = 0.05f, kHeld = 0.25f; // of the loudest
    const auto peak = [&](double dFrom, double dTo) {
        float f = 0.0f;
        const long lTo = std::min(long(dTo / double(MDOverview::kFramesPerPair)), file.m_Overview.NumPairs());
        for (long l = long(dFrom / double(MDOverview::kFramesPerPair)); l < lTo; ++l)
            f = std::max({ f, file.m_Overview.Max(l), -file.m_Overview.Min(l) });
        return f;
    };
    const double dEnd = file.m_dLoopEnd, dAttack = 0.01 * file.m_dFs;
    const float fLoudest = peak(0.0, dEnd);
    const auto isLast = [&](auto itSlice) { return double(itSlice[1]) > dEnd - 1.0; };
    auto itSound = file.m_vSlices.begin();
    if (!isLast(itSound) && peak(0.0, double(itSound[1]) - dAttack) < kSilent * fLoudest)
        ++itSound;
    return isLast(itSound) && peak(double(*itSound) + file.m_dFs, dEnd) > kHeld * fLoudest;
}

void TLoopFile::FindPitch()
{
    if (m_pPitch)
        return;
    CTransients onsets = VXDSPTransientServiceReadTransientsFromFileChunk(m_File);
    CAKFAnalysisResults results;
    bool bCancelled = false;
    VXDSPServiceAnalyzePitchForFile(bCancelled, m_File, false, &results, &onsets, true, true, {}, 0.0f, 440.0f);
    if (!bCancelled && results.m_pPitchChunk && results.m_pPitchChunk->size > 0)
        m_pPitch = CElasticAudio::CreatePliantDataFromPitchChunk(*results.m_pPitchChunk, 0, float(m_dFs));
}

eLooperErrorCodes TLoopFile::Open(CFileRef const& file, bool bAnalyse, CLoopStreamSource& streams,
                                  std::shared_ptr<TLoopFile>& pFile)
{
    constexpr unsigned kForPlaying = 2;
    constexpr short kNotPermitted = -54;
    if (!file.IsFile())
        return kLoopFileMissing;
    auto p = std::make_shared<TLoopFile>();
    if (const short s = p->m_IO.Open(file, kForPlaying))
        return s == kNotPermitted ? kLoopFileNotReadable : kLoopFileUnsupported;
    AudioFileInfo const info = p->m_IO.Info();
    p->m_File = file;
    p->m_lFrames = long(info.m_llFrames);
    p->m_dFs = double(info.m_uSampleRate);
    p->m_dLoopEnd = double(p->m_lFrames);
    if (info.m_uChannels < 1 || info.m_llFrames > std::numeric_limits<int>::max())
        return kLoopFileUnsupported;
    if (p->Seconds() < kShortest)
        return kLoopFileTooShort;
    // Before the analyses, because these store their results in the file: one that can't be read stays as it is
    p->m_pStream.reset(streams.OpenDiskStream(file));
    if (!p->m_pStream || p->m_pStream->numFrames() == 0)
        return kLoopFileNotReadable;

    bool bOneTempo = true;
    if (bAnalyse) {
        const CAnalysisIndicator indicator(file, true);
        // Loops know their beats. Others may know their tempo: then the end is taken to the nearest eighth of a beat.
        if (const double dBeats = info.Quarters(); IsTempo(60.0 * dBeats / p->Seconds())) {
            p->m_dBeats = dBeats;
            p->m_dTempo = 60.0 * dBeats / p->Seconds();
        } else if (double dTempo; (bOneTempo = ReadTempo(file, info, dTempo)) && IsTempo(dTempo)) {
            p->m_dBeats = std::floor(double(float(dTempo * p->Seconds() / 60.0)) * 8.0 + 0.5) / 8.0;
            p->m_dTempo = dTempo;
            p->m_dLoopEnd = p->m_dBeats > 0.0 ? p->m_dBeats * p->FramesPerBeat() : double(p->m_lFrames);
        }
        MakeSlices(*p, p->HasBeats() ? ReadSlicePoints(file, info) : std::vector<int64_t>());
        MakeOverview(file, p->m_IO, indicator, p->m_Overview);
        LookAtSeam(p->m_IO, std::lround(p->m_dLoopEnd), p->m_bSeamless, p->m_bQuietStart);
        p->m_bHeld = IsHeld(*p);
        p->m_IO.Open(file, kForPlaying); // the analyses may have written it anew
    } else {
        MakeSlices(*p, {});
    }
    p->m_pCache = std::make_unique<CMarkerCacheAudioProvider>();
    p->m_pCache->setDiscStream(p->m_pStream.get());
    p->m_pCache->setLoopInfinitely(false);
    p->m_pMarkers =
        std::make_unique<CLoopPlaybackFXMarkers>(KolxAdopt(file.CopyFileNameWithoutExtension()).Get(), file, &p->m_IO,
                                                 p->HasBeats() ? p->m_dBeats : 0.5 * p->Seconds(), p->Seconds());
    if (bAnalyse) {
        p->m_pMarkers->SetAudioCache(p->m_pCache.get());
        p->m_pMarkers->SetCurrentCachePos(0);
    }
    pFile = std::move(p);
    return bOneTempo ? kLoopFileOpened : kLoopFileSeveralTempi;
}
}

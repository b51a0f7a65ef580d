/*
 * Gets the markers of a sound file by analysing its samples, by taking the marks the file carries,
 * or by reading them from a chunk stored in it, and writes that chunk. TransientsFromFile empties
 * m_List, lets AnalyseFile feed the sound to Process piece by piece, finishes with FinalProcess,
 * and then adds borders or lets the file's marks take over. ReadChunk and WriteChunk share one
 * layout: a header of 1024 bytes, then the markers as they lie in memory. The results stay in
 * m_List and m_fBPM, so a call changes the service as well as giving an answer.
 */
#include "analysis/transients/TransientService.h"
#include "params/NumberText.h"
#include "platform/AudioChunks.h"
#include "platform/AudioFileIO.h"
#include "platform/Collections.h"
#include "platform/FileRef.h"
#include "platform/Progress.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

inline namespace vxdsp {

// Transients of sound files, and the chunk that keeps them there

static constexpr float kMarkStrength = 0.5f; // of transients that are known, but weren't found

// Takes all but position and slice offset from the transient that was found near it
void VXDSPTransientService::TakeMatch(CTransient& transient)
{
    // The search is in m_List, so that must hold the analysis of the same sound, with positions
    // counted from the same frame.
    const CTransient* pMatch =
        GetBestWithinTolerance(m_List, transient.m_llPosition, true, m_lTimeLock, kNearAndStrong);
    if (pMatch != m_List.data() + m_List.size()) {
        // The whole marker is copied and the position put back. The offset belonged to the place
        // of the match, so it starts again at 0.
        const int64_t llPosition = transient.m_llPosition;
        transient = *pMatch;
        transient.m_llPosition = llPosition;
        transient.m_iSliceOffset = 0;
    }
    // A marker of strength 0 scores 0 in the search by nearness and strength, and so could not be
    // picked later.
    if (transient.m_fStrength == 0.0f)
        transient.m_fStrength = kMarkStrength;
}

static void LimitFirstSlice(CTransients& list)
{
    // Keeps position minus offset from falling below 0: at position 30, an offset of 50 becomes
    // 30. Just the first marker is looked at, as the one nearest to the start.
    if (!list.empty())
        list.front().m_iSliceOffset =
            int32_t(std::min<int64_t>(list.front().m_iSliceOffset, list.front().m_llPosition));
}

// Analyses a few minutes at a time. False: nothing was read.
bool VXDSPTransientService::AnalyseFile(CAudioFileIO& io, long long llFirst, long long llCount, unsigned long uProgress)
{
    static constexpr long long kPiece = 1 << 24;
    // Process moves m_llConsumed on, and the loop depends on that both for where to read next and
    // for its end.
    m_llConsumed = 0;
    while (m_llConsumed < llCount && !IsCancelled()) {
        long long llFrames = 0;
        const std::unique_ptr<float[]> pSound(
            io.CreateMonoBuffer(llFrames, llFirst + m_llConsumed, std::min(kPiece, llCount - m_llConsumed)));
        // A read that fails or gives no frames ends the analysis, and what earlier pieces found is
        // kept.
        if (!pSound || llFrames < 1)
            break;
        // Where this piece starts and how much of the whole it covers: the second of two equal
        // pieces gets 0.5 and 0.5.
        m_Progress = { float(m_llConsumed) / float(llCount), float(llFrames) / float(llCount) };
        Process(pSound.get(), llFrames, reinterpret_cast<void**>(&uProgress));
    }
    m_Progress = {};
    return m_llConsumed > 0;
}

CTransients VXDSPTransientService::TransientsFromFile(CFileRef const& file, long long llFirst, long long llCount,
                                                      __KolxString const* pTitle, bool* pbCancelled, float*)
{
    // Kept so that a cancelled analysis can put the old list back. The material is carried over to
    // the new list, since it isn't found by the analysis.
    const CTransients before = std::move(m_List);
    m_List = {};
    m_List.m_iMaterial = before.m_iMaterial;
    const float fBPMBefore = std::exchange(m_fBPM, 0.0f);
    if (m_pTempo && !IsCancelled())
        m_pTempo->ResetHistory(); // even if there is nothing to read below
    CAudioFileIO io;
    // A file that can't be opened gives the emptied list, not the one from before.
    if (!file.IsValid() || io.Open(file, 0) != 0)
        return m_List;
    const AudioFileInfo info = io.Info();
    llFirst = std::max(llFirst, 0LL);
    const long long llRest = std::max<long long>(info.m_llFrames - llFirst, 0);
    // A count of 0 or less means the rest of the file. From frame 900 of 1000, a count of 500 is
    // cut to 100.
    const long long llFrames = llCount > 0 ? std::min(llCount, llRest) : llRest;
    if (llFrames > 0) {
        const unsigned long uProgress = pTitle ? VXAcquireProgressIndicator(pTitle, 3) : kVXProgressIndicatorEmptyID;
        VXSetProgressIndicatorInfoText(uProgress, KolxAdopt(file.CopyFileName()).Get());
        const bool bAnalysed = AnalyseFile(io, llFirst, llFrames, uProgress);
        VXReleaseProgressIndicator(uProgress);
        // The old state returns just for callers that pass pbCancelled. Without it, the markers
        // found up to the cancellation are finished and kept.
        if (pbCancelled && IsCancelled()) {
            *pbCancelled = true;
            m_fBPM = fBPMBefore;
            return m_List = before;
        }
        if (bAnalysed)
            FinalProcess();
    }
    // The division drops the remainder: 1205000 gives 120, and a value below 10000 gives 0 and
    // counts as no tempo.
    if (const int iKnownBPM = info.QuillonLoopTempo() / 10000; iKnownBPM > 0) {
        Init();
        m_fBPM = float(iKnownBPM);
        m_pTempo->SetKnownBPM(m_fBPM);
    }
    // Borders go before the file's marks: when they are asked for and there is sound, the marks
    // aren't read.
    if (m_bBorders && llFrames > 0)
        AddBorderTransients(m_List, llFrames);
    else if (info.m_iTransientMarks > 0)
        TakeMarks(file, size_t(info.m_iTransientMarks), llFirst, llFrames);
    m_List.m_iFromFile = info.m_uSampleRate > 0 && info.m_llFrames > 0;
    return m_List;
}

void VXDSPTransientService::AddBorderTransients(CTransients& list, long long llFrames)
{
    // 40 ms, about 1764 frames at a rate of 44100.
    const long long llMargin = (long long)(0.04f * m_fFs);
    const auto Place = [&](CTransients::iterator transient, long long llPosition) {
        transient->m_llPosition = llPosition;
        transient->m_iSliceOffset = 0;
    };
    // A transient near a border moves there, but not the same one to both
    if (!list.empty() && list.front().m_llPosition < llMargin)
        Place(list.begin(), 0);
    else
        list.insert(list.begin(), CTransient{ .m_llPosition = 0, .m_fStrength = kMarkStrength });
    // The list has its marker at 0 by now. If that is the sole one, it must stay there, and a
    // second one is added for the end.
    if (list.size() > 1 && list.back().m_llPosition + llMargin > llFrames)
        Place(list.end() - 1, llFrames - 1);
    else
        list.push_back({ .m_llPosition = llFrames - 1, .m_fStrength = kMarkStrength });
}

// The file's own marks replace the transients that were found, but take strength and length from those near them
void VXDSPTransientService::TakeMarks(CFileRef const& file, size_t uMarks, long long llFirst, long long llFrames)
{
    std::vector<int64_t> vMarks(uMarks);
    CTransients marks;
    if (GetAudioFileInfo(file, 0, nullptr, vMarks.data(), long(uMarks * sizeof(int64_t)), kGetTransientMarks) == 0)
        for (const int64_t llMark : vMarks) {
            // Marks count from the start of the file, the list from llFirst: a mark at 5000 with
            // llFirst at 2000 lies at 3000. Those outside the part are dropped.
            CTransient mark{ .m_llPosition = llMark - llFirst, .m_fStrength = kMarkStrength };
            if (mark.m_llPosition < 0 || mark.m_llPosition > llFrames)
                continue;
            // This still needs the analysed markers, so the marks gather in a list of their own
            // and replace m_List after the loop.
            TakeMatch(mark);
            marks.push_back(mark);
        }
    LimitFirstSlice(marks);
    m_List = marks;
}

void VXDSPTransientService::AnalyzeTransientEnergiesForFile(CFileRef const& file, CTransients& list)
{
    if (list.empty())
        return;
    // This empties and refills m_List, so the caller's list has to be a different object. Its
    // markers keep their positions and take the rest from the analysis.
    TransientsFromFile(file, 0, 0, nullptr, nullptr, nullptr);
    for (CTransient& transient : list)
        TakeMatch(transient);
    LimitFirstSlice(list);
}

// ---- With hints

template <class F> CTransients VXDSPTransientService::FromFileWithHints(CFileRef const& file, F&& process)
{
    if (!file.IsValid())
        return m_List;
    // Reset comes before the file is opened, so a file that can't be read doesn't return the
    // markers of the one before.
    Reset();
    CAudioFileIO io;
    long long llFrames = 0;
    if (io.Open(file, 0) == 0)
        if (const std::unique_ptr<float[]> pSound(io.CreateMonoBuffer(llFrames, 0, 0)); pSound)
            process(pSound.get(), llFrames);
    return m_List;
}

CTransients VXDSPTransientService::TransientsFromFileWithHints(CFileRef const& file, std::vector<double>& vHints)
{
    return FromFileWithHints(file, [&](float* pSound, long long llFrames) {
        ProcessWithTimeHints(pSound, llFrames, vHints, true);
        float fConfidence;
        m_fBPM = GetBPMFromList(m_List, fConfidence);
    });
}

CTransients VXDSPTransientService::TransientsFromFileWithHintsBlockProcessed(CFileRef const& file,
                                                                             std::vector<double>& vHints)
{
    return FromFileWithHints(file, [&](float* pSound, long long llFrames) {
        static constexpr long long kPiece = 4096;
        // The last flag is set for the piece that reaches the end: 10000 frames make pieces at 0,
        // 4096 and 8192, and the third has 1808 left. Until then, hints too close to the end of a
        // piece wait for the next.
        for (long long ll = 0; ll < llFrames; ll += kPiece)
            ProcessWithTimeHints(pSound + ll, std::min(kPiece, llFrames - ll), vHints, llFrames - ll <= kPiece);
    });
}

// ---- The chunk

static constexpr uint32_t kChunkID = FourCC("TSXM");
static constexpr char kChunkName[] = "tsx";
static constexpr int32_t kChunkVersion = 8;

namespace {
// Goes to the file byte for byte, so the order and size of the fields are the format. Five fields
// of 4 bytes and 1004 reserved ones make 1024.
struct TChunkHeader
{
    uint32_t m_uMagic = 0x08091976;
    int32_t m_iVersion = 0;
    uint32_t m_uCount = 0; // readers go by the size
    float m_fBPM = 0.0f;
    int32_t m_iMaterial = 0;
    uint8_t m_aReserved[1004] = {};
};
} // namespace
// The markers start right behind the header, so another size would misplace those in chunks
// already written.
static_assert(sizeof(TChunkHeader) == 1024);

// Reads the file's chunk into vBody; answers the status
static short ReadTransientChunk(CFileRef const& file, std::vector<uint8_t>& vBody)
{
    CChunkData chunk;
    chunk.identifier = kChunkID;
    const short sStatus = CFileUtilReadData(file, chunk, kChunkName, SwapTransientCallback);
    // Takes over the buffer before the status is looked at, so it is freed on failure too. vBody
    // is left alone unless there is data.
    const std::unique_ptr<unsigned char[]> pOwned(chunk.data);
    if (sStatus == 0 && chunk.data)
        vBody.assign(chunk.data, chunk.data + chunk.size);
    return sStatus;
}

static void WriteOnsets(CFileRef const& file, CTransients const& list, float fFs)
{
    CFileRef onsets = file;
    onsets.ReplaceExtensionBy("onset");
    // Replaces the text file beside the sound, with one time in seconds per line: frame 22050 at
    // 44100 gives 0.500000. If it can't be opened, nothing is reported.
    if (FILE* pFile = std::fopen(onsets.GetPath(), "w")) {
        for (CTransient const& transient : list) {
            char acLine[64];
            PrintNumber(acLine, sizeof acLine, "%10.6f\n", double(float(transient.m_llPosition) * (1.0f / fFs)));
            std::fputs(acLine, pFile);
        }
        std::fclose(pFile);
    }
}

short VXDSPTransientService::WriteChunk(CFileRef const& file) { return WriteChunk(file, m_List, m_fBPM, false); }

short VXDSPTransientService::WriteChunk(CFileRef const& file, CTransients& list, float fBPM, bool bOnsetFile)
{
    TChunkHeader header;
    std::vector<uint8_t> vBody;
    // The old header is loaded first and the known fields are set over it, which keeps the
    // reserved bytes. A missing or shorter chunk leaves the defaults.
    if (ReadTransientChunk(file, vBody) == 0 && vBody.size() >= sizeof(header))
        std::memcpy(&header, vBody.data(), sizeof(header)); // others may use its free space
    float fConfidence;
    // A tempo of 0 asks for one worked out from the list. Either way m_fBPM changes, even if the
    // write fails.
    m_fBPM = fBPM != 0.0f ? fBPM : GetBPMFromList(list, fConfidence);
    header.m_iVersion = kChunkVersion;
    header.m_uCount = uint32_t(list.size());
    header.m_fBPM = m_fBPM;
    header.m_iMaterial = list.m_iMaterial;

    vBody.resize(sizeof(header) + list.size() * sizeof(CTransient));
    std::memcpy(vBody.data(), &header, sizeof(header));
    // An empty list may have a null data(), which memcpy must not get even for 0 bytes.
    if (!list.empty())
        std::memcpy(vBody.data() + sizeof(header), list.data(), list.size() * sizeof(CTransient));
    const CChunkData chunk{ .data = vBody.data(), .size = long(vBody.size()), .identifier = kChunkID };
    const short sStatus = CFileUtilAddData(file, chunk, kChunkName, 0, SwapTransientCallback);
    // Written whatever became of the chunk; the status returned is the chunk's alone.
    if (bOnsetFile)
        WriteOnsets(file, list, m_fFs);
    return sStatus;
}

// Answers 0 when the chunk was taken, 1 when its version is below lLeastVersion, 2 when it is too
// short for the header fields, and 3 when it can't be read. The list and tempo change just in the
// case of 0.
long VXDSPTransientService::ReadChunk(CFileRef const& file, long lLeastVersion)
{
    TChunkHeader header;
    std::vector<uint8_t> vBody;
    if (ReadTransientChunk(file, vBody) != 0)
        return 3;
    // The 20 bytes of fields are enough. A body between 20 and 1024 bytes gives a header and no
    // markers.
    if (vBody.size() < offsetof(TChunkHeader, m_aReserved))
        return 2;
    std::memcpy(&header, vBody.data(), std::min(vBody.size(), sizeof(header)));
    if (header.m_iVersion < lLeastVersion)
        return 1;

    CTransients list;
    if (vBody.size() > sizeof(header)) {
        // The size decides the count, and a part of a marker left at the end is dropped.
        list.resize((vBody.size() - sizeof(header)) / sizeof(CTransient));
        std::memcpy(list.data(), vBody.data() + sizeof(header), list.size() * sizeof(CTransient));
    }
    list.m_iMaterial = header.m_iMaterial;
    SetList(list);
    m_fBPM = header.m_fBPM;
    float fConfidence;
    if (m_fBPM != 0.0f)
        m_pTempo->SetKnownBPM(m_fBPM);
    else
        m_fBPM = GetBPMFromList(m_List, fConfidence);
    return 0;
}

short VXDSPTransientService::DeleteChunk(CFileRef const& file)
{
    CChunkData chunk;
    chunk.identifier = kChunkID;
    return CFileUtilRemoveData(file, chunk, kChunkName);
}

float VXDSPTransientService::GetBPMFromList(CTransients& list, float& fConfidence)
{
    // Without m_pTempo, fConfidence stays unset, so it can't be relied on when the answer is 0.
    return m_pTempo ? m_pTempo->GetBPMFromList(list, fConfidence, true) : 0.0f;
}

CTransients VXDSPTransientServiceReadTransientsFromFileChunk(CFileRef const& file)
{
    VXDSPTransientService service(44100.0f, 16, 2.0f, 5000.0f, true, false);
    // Takes version 7 as well as the current 8. The status isn't passed on: if the chunk is
    // refused, the answer is the list the service was constructed with.
    service.ReadChunk(file, 7);
    return service.GetList();
}
}

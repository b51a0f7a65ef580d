/*
 * Finds the pitch of sound that arrives in pieces, through a handle, and of a whole file, whose
 * frequencies are also written as text. For a stream, Prepare makes the data, Process adds
 * records, ComputeResults turns them into events and notes, Finalize fills the results and Destroy
 * frees it all. Events and results belong to the handle's data, so pointers from the getters end
 * with it. For a file, three windows are analysed at once, each with its own reader and service,
 * and then merged into the records of the first.
 */
#include "analysis/pitch/PitchStreaming.h"
#include "analysis/pitch/AKFAnalysisService.h"
#include "params/NumberText.h"
#include "platform/AudioFileIO.h"
#include "platform/Denormals.h"
#include "platform/FileRef.h"
#include "platform/SystemServices.h"
#include "platform/Transients.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <span>
#include <thread>

inline namespace vxdsp {

using TRecords = CAKFAnalysisService::TRecords;
static constexpr int kMaxFrames = 4096;

// The pitch is the likeliest one, also where the clarity says that it is only a guess
static std::vector<TAnalysedFrame> FramesOf(CAKFAnalysisService const& service, TRecords const& records, long lFirst)
{
    std::vector<TAnalysedFrame> vFrames;
    for (size_t u = 0; u < records.size(); ++u)
        vFrames.push_back({ service.PositionOf(lFirst + long(u)), std::abs(CAKFAnalysisService::PeriodOf(records[u])),
                            std::max(records[u].m_fClarity, 0.0f), records[u].m_fLevel });
    return vFrames;
}

// Periods from the start of the sound on; the last entries of the chunk stay 0
static std::unique_ptr<CEAPitchChunk> ChunkOfPeriods(CAKFAnalysisService const& service,
                                                     std::vector<float> const& vPeriods)
{
    const auto uFirst = size_t(service.FirstRecord());
    auto pChunk = CEAPitchChunk::Create(false, unsigned(vPeriods.size()), unsigned(service.HopSize()));
    for (size_t u = uFirst; u < vPeriods.size(); ++u)
        pChunk->SetPeriodForIdx(vPeriods[u], unsigned(u - uFirst));
    return pChunk;
}

// ---- Sound that comes in pieces

namespace {
struct TAKFAnalysisProcessData
{
    TAKFAnalysisProcessData(float fFs, float fReference)
        : m_Service(kMaxFrames, int(fFs), CAKFAnalysisService::OrderFor(fFs, 13), 1.0f), m_fFs(fFs),
          m_fReference(fReference)
    {
        m_Service.SetAnalyzerOverlap(8);
    }
    ~TAKFAnalysisProcessData() { DeleteEvents(m_Events); }

    void ComputeResults(bool bCorrectOctaveJumps, CTransients* pOnsets, bool bFinal);
    void Drop(size_t uRecords); // removes finished records from the front and keeps their periods
    void StartAt(CPliantPitchEvent& note, long long llStart) const;
    void Finalize();

    CAKFAnalysisService m_Service;
    float m_fFs, m_fReference;
    bool m_bCreateResults = false, m_bDiscardRawEvents = false, m_bKeepLastNote = false;
    TRecords m_Records;
    std::vector<float> m_vPeriods; // of dropped records
    CPliantPitchEvents m_Events;
    CAKFAnalysisResults m_Results;
    long long m_llHeld = -1; // start of the note that was held back; -1: there was none
};
} // namespace

// m_vPeriods grows by exactly what m_Records loses, so its size is the index of the first
// remaining record in the whole stream: after 300 drops, m_Records[5] is record 305. Removing
// records in another way would shift the positions that ComputeResults works out.
void TAKFAnalysisProcessData::Drop(size_t uRecords)
{
    uRecords = std::min(uRecords, m_Records.size());
    for (size_t u = 0; u < uRecords; ++u)
        m_vPeriods.push_back(CAKFAnalysisService::PeriodOf(m_Records[u]));
    m_Records.erase(m_Records.begin(), m_Records.begin() + long(uRecords));
}

// Gives a note that was held back the start that was found first: without the note before it, its start is found a
// little later, where the pitch is clear.
void TAKFAnalysisProcessData::StartAt(CPliantPitchEvent& note, long long llStart) const
{
    static constexpr float kUnclear = 0.1f; // seconds
    auto& concrete = dynamic_cast<CPliantPitchEventConcrete&>(note);
    const long long llEnd = note.End();
    // A held start more than 0.1 s away (4410 samples at 44100 Hz) is taken for another note's,
    // and one at or behind the end would leave no length; both leave the note as it is.
    if (std::abs(note.Position() - llStart) > (long long)(kUnclear * m_fFs) || llStart >= llEnd)
        return;
    concrete.SetPosition(llStart);
    concrete.SetDuration(llEnd - llStart);
}

// Works on the records not yet dropped. With m_bKeepLastNote, finished records leave once their
// events are made, and unless bFinal is set, the last note is withheld and found again in the next
// call. Otherwise the records stay until Finalize, and a further call starts from the first one
// again.
void TAKFAnalysisProcessData::ComputeResults(bool bCorrectOctaveJumps, CTransients* pOnsets, bool bFinal)
{
    // Corrects in place and before Drop, so the periods kept for the chunk are the corrected ones.
    if (bCorrectOctaveJumps)
        m_Service.CorrectOctaveJumps(m_Records.data(), long(m_Records.size()));
    const auto lDropped = long(m_vPeriods.size());
    const std::vector<TAnalysedFrame> vFrames = FramesOf(m_Service, m_Records, lDropped);
    CPliantPitchEvents frameEvents = MakeFrameEvents(vFrames, m_fFs, m_fReference);
    CTransients onsets; // earlier onsets belong to notes that were reported already
    if (pOnsets && !vFrames.empty())
        for (CTransient const& onset : *pOnsets)
            if (lDropped == 0 || onset.m_llPosition >= vFrames.front().m_llPosition)
                onsets.push_back(onset);
    CPliantPitchEvents notes = FindNotes(frameEvents, m_fFs, pOnsets ? &onsets : nullptr);
    if (m_bKeepLastNote) {
        if (!notes.empty() && m_llHeld >= 0)
            StartAt(*notes.front(), m_llHeld);
        m_llHeld = -1;
        size_t uDone = m_Records.size();
        if (!notes.empty() && !bFinal) {                                      // the last note may still go on
            const long lFrame = m_Service.RecordAt(notes.back()->Position()); // an onset may lie between two frames
            // Records from the last note's start on stay for the next call. With 300 dropped and
            // the note at record 450, uDone is 150. A start that StartAt moved can lie before the
            // first record left, which the clamp turns into 0.
            uDone = size_t(std::clamp(lFrame - lDropped, 0L, long(m_Records.size())));
            m_llHeld = notes.back()->Position();
            delete notes.back();
            notes.pop_back();
        } else if (!bFinal) { // a note may have just begun
            // Keeps the last half second: at 44100 Hz and a hop of 256 that is 86 records. If
            // there are fewer, all stay.
            const auto uNew = size_t(0.5f * m_fFs) / size_t(m_Service.HopSize());
            uDone -= std::min(uDone, uNew);
        }
        Drop(uDone);
        // Each frame has three events, in the order of the frames, so 150 finished frames own the
        // first 450. The others are freed here because no list keeps them.
        const auto again = frameEvents.begin() + long(3 * uDone); // the next call reports these
        std::for_each(again, frameEvents.end(), [](CPliantPitchEvent* p) { delete p; });
        frameEvents.erase(again, frameEvents.end());
    }
    if (m_bDiscardRawEvents)
        DeleteEvents(frameEvents);
    // The list takes over ownership. Frame events precede notes in each call, so the whole isn't
    // sorted by time.
    m_Events.insert(m_Events.end(), frameEvents.begin(), frameEvents.end());
    m_Events.insert(m_Events.end(), notes.begin(), notes.end());
}

void TAKFAnalysisProcessData::Finalize()
{
    Drop(m_Records.size());
    if (m_bCreateResults)
        m_Results.Fill(*ChunkOfPeriods(m_Service, m_vPeriods), m_Events, m_fReference);
}

// Runs a function on the handle's data, if there are any
template <class F> static bool With(void* pHandle, F&& f)
{
    if (!pHandle)
        return false;
    const CFlushDenormals flush;
    // The handle must come from Prepare, as the cast checks nothing. True means only that there
    // was a handle.
    f(*static_cast<TAKFAnalysisProcessData*>(pHandle));
    return true;
}

void* VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Prepare(float fFs, float fReference, bool bCreateResults,
                                                           bool bDiscardRawEvents, bool bKeepLastNote)
{
    auto* const p = new TAKFAnalysisProcessData(fFs, fReference);
    p->m_bCreateResults = bCreateResults;
    p->m_bDiscardRawEvents = bDiscardRawEvents;
    p->m_bKeepLastNote = bKeepLastNote;
    return p;
}

bool VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Process(void* pHandle, float const* pSound,
                                                          unsigned long long ullFrames)
{
    return With(pHandle,
                [&](auto& data) { data.m_Service.ProcessStreaming(pSound, data.m_Records, 0, long(ullFrames)); });
}

bool VXDSPAKFAnalysisServiceAnalyzePitchStreaming_IntermediateResults(void* pHandle, bool bCorrect,
                                                                      CTransients* pOnsets)
{
    return With(pHandle, [&](auto& data) { data.ComputeResults(bCorrect, pOnsets, false); });
}

bool VXDSPAKFAnalysisServiceAnalyzePitchStreaming_ComputeResults(void* pHandle, bool bCorrect, CTransients* pOnsets,
                                                                 bool bFinal)
{
    return With(pHandle, [&](auto& data) { data.ComputeResults(bCorrect, pOnsets, bFinal); });
}

bool VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Finalize(void* pHandle, bool bCorrect, CTransients* pOnsets)
{
    return With(pHandle, [&](auto& data) {
        // The order matters: Finalize drops the records that ComputeResults still needs, and fills
        // the results from the events that it adds.
        data.ComputeResults(bCorrect, pOnsets, true);
        data.Finalize();
    });
}

CPliantPitchEvents* VXDSPAKFAnalysisServiceAnalyzePitchStreaming_GetEventList(void* pHandle)
{
    return pHandle ? &static_cast<TAKFAnalysisProcessData*>(pHandle)->m_Events : nullptr;
}

CAKFAnalysisResults* VXDSPAKFAnalysisServiceAnalyzePitchStreaming_GetResults(void* pHandle)
{
    return pHandle ? &static_cast<TAKFAnalysisProcessData*>(pHandle)->m_Results : nullptr;
}

bool VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Destroy(void* pHandle)
{
    // Frees the events as well, so a caller must not use or delete those still in the list
    // afterwards.
    delete static_cast<TAKFAnalysisProcessData*>(pHandle);
    return pHandle != nullptr;
}

// ---- A file as text

static float PeakOf(TMonoSound const& sound)
{
    std::vector<float> vBlock(4096);
    float fPeak = 0.0f;
    for (long l = 0; l < sound.m_lFrames; l += long(vBlock.size())) {
        const long lFrames = std::min(long(vBlock.size()), sound.m_lFrames - l);
        sound.m_fnRead(vBlock.data(), l, lFrames);
        fPeak = std::max(fPeak, Vec::MaxMagnitude(vBlock.data(), Vec::TLen(lFrames)));
    }
    return fPeak;
}

namespace {
// One window length of an analysis, on a thread of its own
struct TWindow
{
    // The sound reports failures to m_bFailed by address. That field is declared before m_Sound,
    // so it is set to false before the reader gets it, and a window must stay where it was made,
    // since a copy would report to the old one.
    TWindow(CAudioFileIO& io, float fFs, int iOrder, float fPeak)
        : m_Service(kMaxFrames, int(fFs), CAKFAnalysisService::OrderFor(float(io.GetSampleRate()), iOrder), fPeak),
          m_Sound(SoundOfFile(io, &m_bFailed))
    {}
    bool Run(std::atomic<bool>& bStop, std::function<bool(float)> const& fnProgress)
    {
        const CFlushDenormals flush;
        // Only the window on the calling thread gets an fnProgress; its answer sets bStop, which
        // the others poll.
        const bool bDone = m_Service.Process(m_Sound, m_Records, [&](float fShare) {
            if (fnProgress && fnProgress(fShare))
                bStop = true;
            return bStop.load();
        });
        if (bDone)
            m_Service.CorrectOctaveJumps(m_Records.data(), long(m_Records.size()));
        return bDone;
    }
    CAKFAnalysisService m_Service;
    bool m_bFailed = false; // the file couldn't be read
    TMonoSound m_Sound;
    TRecords m_Records;
};
} // namespace

// One period for each 128 samples, or for each hop if that is longer
static std::vector<float> PeriodsOfLines(std::span<float const> periods, long lFrames, long lHop)
{
    // With a hop of 32, each line moves on by 4 periods; with 256, by one. 1000 samples at a hop
    // of 32 give 8 + 2 lines, and indices past the end repeat the last period.
    const long lLineHop = std::max(lHop, 128L), lStep = lLineHop / lHop;
    const long lLines = (lFrames + lLineHop - 1) / lLineHop + 2; // the last windows reach beyond the sound
    std::vector<float> vLines;
    for (long l = 0; l < lLines && !periods.empty(); ++l)
        vLines.push_back(periods[std::min(size_t(l * lStep), periods.size() - 1)]);
    return vLines;
}

// Also writes to the standard output. Without a file the analysis goes on for its chunks.
static void WriteFrequencies(std::string const& sPath, std::span<float const> periods, float fFs)
{
    FILE* const pFile = std::fopen(sPath.c_str(), "w");
    for (float fPeriod : periods) {
        char acLine[32];
        // At 44100 Hz a period of 100 gives 441 and one of -100 gives -441, so the sign survives
        // in the text.
        PrintNumber(acLine, sizeof acLine, "%g, \n", double(fFs / fPeriod));
        for (FILE* const pTo : { stdout, pFile })
            if (pTo)
                std::fputs(acLine, pTo);
    }
    if (pFile)
        std::fclose(pFile);
}

bool VXDSPAKFAnalysisServiceAnalyzePitchForFileAndWriteToCSV(bool& bCancelled, CFileRef const& file,
                                                             std::string sCSVPath, float fFs, float fReference,
                                                             bool bForce, CAKFAnalysisResults* pResults,
                                                             bool bWriteChunks, bool bShowProgress,
                                                             CPitchFile::TProgress const& fnProgress,
                                                             CTransients* pOnsets)
{
    bCancelled = fnProgress && fnProgress(file, 0.0f);
    if (bCancelled)
        return false;
    CAudioFileIO io(file, 0), forLonger(file, 0), forLongest(file, 0); // threads that share a decoder wait for it
    if (io.GetNumFrames() < 1 || !forLonger.IsOpen() || !forLongest.IsOpen())
        return false;
    const CPitchFile stored(file, fReference, { CEAPitchChunk::kAutocorrelation });
    // Reused chunks end the call before any text is written; bForce or null results lead to a new
    // analysis.
    if (!bForce && pResults && stored.Reuse(pResults))
        return true;
    const float fPeak = PeakOf(SoundOfFile(io));
    if (fPeak == 0.0f)
        return false;

    const CAnalysisIndicator indicator(file, bShowProgress);
    const float fFileFs = float(io.GetSampleRate()), fRate = fFs > 0.0f ? fFs : fFileFs;
    TWindow main(io, fRate, 11, fPeak), longer(forLonger, fRate, 12, fPeak), longest(forLongest, fRate, 13, fPeak);
    std::atomic<bool> bStop{ false };
    // The threads use the windows and bStop by reference, and a std::thread destroyed unjoined
    // ends the program, so no return may come before the joins. The joins also make the other
    // windows' records ready to read.
    const auto runBeside = [&](TWindow& window) {
        return std::thread([&] {
            BeginThread("Pitch");
            window.Run(bStop, nullptr);
        });
    };
    std::thread first = runBeside(longer), second = runBeside(longest);
    const bool bDone = main.Run(
        bStop, [&](float fShare) { return indicator.Show(fShare) || (fnProgress && fnProgress(file, fShare)); });
    first.join();
    second.join();
    if (!bDone) {
        bCancelled = true;
        return false;
    }
    if (main.m_bFailed || longer.m_bFailed || longest.m_bFailed) // else the file would keep a wrong pitch
        return false;
    const auto lRecords = long(main.m_Records.size());
    // The first window's records stay and take in the others, one window after the other.
    // Neighbours may then rest on different windows, hence another octave correction after the
    // merge.
    for (TWindow const* p : { &longer, &longest })
        main.m_Service.MergeStreaming(main.m_Records.data(), lRecords, p->m_Service, p->m_Records.data(),
                                      long(p->m_Records.size()));
    main.m_Service.CorrectOctaveJumps(main.m_Records.data(), lRecords);

    std::vector<float> vPeriods;
    for (CMultiPeakData const& record : main.m_Records)
        vPeriods.push_back(CAKFAnalysisService::PeriodOf(record));
    // The start is limited to the size because subspan with a larger offset is undefined.
    // ChunkOfPeriods skips the same records itself, so it gets the whole vector.
    const std::span known =
        std::span(vPeriods).subspan(std::min(vPeriods.size(), size_t(main.m_Service.FirstRecord())));
    WriteFrequencies(sCSVPath, PeriodsOfLines(known, io.GetNumFrames(), main.m_Service.HopSize()), fRate);
    const auto pPeriods = ChunkOfPeriods(main.m_Service, vPeriods);
    const std::vector<TAnalysedFrame> vFrames = FramesOf(main.m_Service, main.m_Records, 0);
    indicator.Say("Identification of Notes");
    return stored.Complete(*pPeriods, vFrames, fFileFs, pOnsets, bWriteChunks, pResults);
}
}

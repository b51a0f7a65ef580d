/*
 * Records control signals on the audio thread, hands the finished take to the main thread and
 * gives the audio thread back the paths cut from it. Process writes to m_Take while m_eTake is
 * kRecording; Finish marks the take as ready, and FetchTake, run by methods such as GetLength,
 * swaps it with m_Path. CalcAnchorsAndPaths then cuts m_Path at the segments' points into m_New,
 * and TakeNewPaths swaps this with m_Played, which GetRelPath reads. Both hand-overs swap buffers
 * of equal size, so the audio thread needn't allocate or copy points for them.
 */
#include "instruments/monolith/ModRecorder.h"
#include "platform/MainLoop.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

// The capacity is the number of points in fMaxSeconds: at 48000 Hz, with control blocks of 16
// frames, a decimation of 4 and 10 seconds, it is 48000 * 10 / 64 = 7500.
CModRecorder::CModRecorder(CProcData& procData, long lChannels, long lSegments, long lDecimation, float fMaxSeconds)
    : CGen(procData), m_lChannels(std::clamp(lChannels, 1L, kMaxChannels)),
      m_lSegments(std::clamp(lSegments, 1L, kMaxSegments)), m_lDecimation(std::max(lDecimation, 1L)),
      m_lCapacity(
          std::max(long(procData.m_fFs * fMaxSeconds / float(procData.m_lControlBlockSize * m_lDecimation)), 1L)),
      m_lBeforeKeyOff(m_lSegments - 1), m_fPointRate(OwnPointRate())
{
    for (TPath* p : { &m_Take, &m_Path, &m_Played.m_Path, &m_New.m_Path })
        for (long c = 0; c < m_lChannels; ++c)
            (*p)[c].resize(size_t(m_lCapacity));
    // Until the first TakeNewPaths, each segment then has one point, the zero at the start of the
    // buffer.
    m_Played.m_alLength.fill(1);
    CalcAnchorsAndPaths();
}

// ---- The audio thread

void CModRecorder::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_apInputs[lChannel] = In(pBuffer);
}

void CModRecorder::SetRecordTrigger(bool bOn)
{
    m_bStart = bOn;
    if (!bOn && IsRecording())
        Finish();
}

void CModRecorder::DropTake()
{
    // This only marks the take: IsRecording turns false at once, but setting m_eTake back to kNone
    // is left to Process.
    m_bStart = false;
    if (IsRecording())
        m_bDiscard = true;
}

void CModRecorder::MarkKeyOffTime()
{
    // At least 1, because AutoDefineSegments puts a point at the key-off minus 1.
    if (IsRecording())
        m_lTakeKeyOff = std::max(m_lWritten, 1L);
}

void CModRecorder::Finish()
{
    m_bArmed = false; // or the next note or movement would overwrite this take
    // The release order makes the points, m_lWritten and m_lTakeKeyOff visible to FetchTake, so
    // they have to be complete before this line.
    m_eTake.store(kReady, std::memory_order_release);
    m_bFinished = true;
}

void CModRecorder::Process()
{
    int eTake = m_eTake.load(std::memory_order_acquire);
    if (eTake == kRecording && m_bDiscard.Take()) {
        eTake = kNone;
        m_eTake.store(kNone, std::memory_order_release);
    }
    // A start without arming is forgotten, or arming later would begin a recording in the middle
    // of a note.
    if (m_bStart && !m_bArmed)
        m_bStart = false;
    if (m_bStart && eTake != kBeingFetched) { // if the last take is being fetched, start with the next block
        m_bDiscard = false;
        // This fails if the main thread has begun to fetch since m_eTake was read; m_bStart then
        // stays set for the next block. A ready take that wasn't fetched is overwritten.
        if (m_eTake.compare_exchange_strong(eTake, kRecording, std::memory_order_acq_rel)) {
            eTake = kRecording;
            m_bStart = false;
            m_lWritten = m_lElapsed = m_lNextAt = 0;
            m_lTakeKeyOff = -1;
        }
    }
    if (eTake != kRecording)
        return;
    const long lSteps = long(m_pProcData.m_lNumSubBlocks), lBlock = long(m_pProcData.m_lControlBlockSize);
    // A block adds at most lSteps / m_lDecimation + 1 points. With a capacity of 100, 10 steps and
    // a decimation of 4, it goes on at 97 points, as 3 more fit, and ends at 98.
    if (!m_bArmed || m_lWritten + lSteps / m_lDecimation >= m_lCapacity) {
        Finish();
        return;
    }
    for (long j = 0; j < lSteps; ++j) { // counts frames, because the last control block of a stretch may be short
        if (m_lElapsed + j * lBlock < m_lNextAt)
            continue;
        // Counted from the time that was due, not from the time reached, so that delays don't add
        // up: with 16 frames and a decimation of 4, a point due at 64 but taken at 72 is followed
        // by one due at 128.
        m_lNextAt += m_lDecimation * lBlock;
        for (long c = 0; c < m_lChannels; ++c)
            m_Take[c][m_lWritten] = m_apInputs[c][j];
        ++m_lWritten;
    }
    m_lElapsed += long(m_pProcData.m_lFrames);
}

bool CModRecorder::TakeNewPaths()
{
    if (!m_bNewPaths)
        return false;
    // The audio thread must not wait here. If the lock is taken, m_bNewPaths stays set and the
    // next call tries again.
    const std::unique_lock<std::mutex> lock(m_Paths, std::try_to_lock);
    if (!lock.owns_lock())
        return false;
    m_bNewPaths = false;
    std::swap(m_Played, m_New);
    return true;
}

bool CModRecorder::GetRelPath(long lPoint, float** ppPaths, long& lLength)
{
    if (lPoint < 0 || lPoint > m_lSegments)
        return false;
    lLength = lPoint > 0 ? m_Played.m_alLength[lPoint - 1] : 0;
    for (long c = 0; c < m_lChannels; ++c)
        ppPaths[c] = lPoint > 0 ? m_Played.m_Path[c].data() + m_Played.m_alStart[lPoint - 1] : nullptr;
    return true;
}

// ---- The main thread

// Makes a finished take the current recording
void CModRecorder::FetchTake()
{
    int eTake = kReady;
    if (!IsMainThread() || !m_eTake.compare_exchange_strong(eTake, kBeingFetched, std::memory_order_acq_rel))
        return;
    {
        const std::lock_guard<std::mutex> lock(m_Paths);
        // The old recording's buffers become the next take's. Process can't start a take
        // meanwhile, because m_eTake is kBeingFetched.
        std::swap(m_Path, m_Take);
    }
    m_lLength = m_lWritten;
    m_fPointRate = OwnPointRate();
    // Without a key-off the minimum keeps the -1, and an empty take gives -1 as well.
    m_lKeyOff = std::min(m_lTakeKeyOff, m_lLength > 0 ? m_lLength.Get() : -1);
    for (TPoint& point : m_aPoints) // inside the new recording until segments are defined
        point.m_lStart = std::min(point.m_lStart.Get(), std::max(m_lLength - 1, 0L));
    m_eTake.store(kNone, std::memory_order_release);
}

long CModRecorder::GetLength()
{
    FetchTake();
    return m_lLength;
}

long CModRecorder::GetKeyOff()
{
    FetchTake();
    return m_lKeyOff;
}

float* CModRecorder::GetPath(long lChannel)
{
    FetchTake();
    // Only the first GetLength() values belong to the recording. Don't keep the pointer: the next
    // fetch gives the buffer back to the audio thread.
    return lChannel >= 0 && lChannel < m_lChannels ? m_Path[lChannel].data() : nullptr;
}

void CModRecorder::SetSegmentsBeforeKeyOff(long lSegments)
{
    m_lBeforeKeyOff = lSegments < 0 ? 0 : lSegments < m_lSegments ? lSegments : m_lSegments - 1;
}

void CModRecorder::ClearChangeMarks() { m_bSegmentsChanged = m_bDataUpdated = false; }

bool CModRecorder::AutoDefineSegments(bool bRun)
{
    if (!bRun || IsRecording())
        return false;
    m_bFinished = false;
    const long lLength = GetLength(), lBefore = m_lKeyOff < 0 ? 0 : m_lBeforeKeyOff.Get(),
               lAfter = m_lSegments - lBefore;
    // With 5 segments, 2 of them before a key-off at 41, and 100 points, the segments start at 0,
    // 20, 40, 59 and 78. The last one also gets what the divisions leave over and ends at 99.
    const long lAfterStart = lBefore > 0 ? m_lKeyOff - 1 : 0;
    const long lAfterLength = (lLength - std::max(m_lKeyOff.Get(), 0L)) / lAfter;
    for (long s = 0; s < m_lSegments; ++s)
        m_aPoints[s].m_lStart = s < lBefore ? s * (m_lKeyOff / lBefore) : lAfterStart + (s - lBefore) * lAfterLength;
    m_aPoints[m_lSegments].m_lStart = lLength - 1;
    CalcAnchorsAndPaths();
    return true;
}

bool CModRecorder::CalcRelPath()
{
    if (IsRecording())
        return false;
    CalcAnchorsAndPaths();
    return true;
}

void CModRecorder::CalcAnchorsAndPaths()
{
    // This has to come before the lock, because FetchTake locks the same mutex, which isn't
    // recursive.
    FetchTake();
    const std::lock_guard<std::mutex> lock(m_Paths);
    ClearChangeMarks();
    const long lLast = m_lSegments;
    if (m_lLength == 0)
        for (long s = 0; s <= lLast; ++s) {
            TPoint point;
            point.m_lStart = std::min(s, lLast - 1);
            m_aPoints[s] = point;
        }
    for (long s = 0; s < lLast; ++s) {
        TPoint &from = m_aPoints[s], &to = m_aPoints[size_t(s) + 1];
        const long a = from.m_lStart, b = to.m_lStart;
        from.m_lLength = m_New.m_alLength[s] = m_lLength > 0 ? std::max(b - a, 1L) : 1;
        m_New.m_alStart[s] = m_lLength > 0 ? a : 0;
        for (long c = 0; c < m_lChannels; ++c) {
            std::vector<float>& vRel = m_New.m_Path[c];
            if (m_lLength == 0) {
                vRel[0] = 0.0f;
                continue;
            }
            std::vector<float> const& v = m_Path[c];
            const float fFrom = v[a], fTo = v[b];
            from.m_afLevel[c] = fFrom;
            to.m_afLevel[c] = fTo;
            // If the level goes from 0.2 at point 10 to 0.6 at point 14, the step is 0.1; a
            // recorded 0.5 at point 12 leaves a deviation of 0.5 - 0.4 = 0.1.
            const float fStep = b > a ? (fTo - fFrom) / float(b - a) : 0.0f;
            for (long i = a; i < b; ++i)
                vRel[i] = v[i] - (fFrom + float(i - a) * fStep);
            vRel[b] = 0.0f; // an empty segment at the end reads it
        }
    }
    m_aPoints[lLast].m_lLength = 1;
    m_bNewPaths = true;
}

bool CModRecorder::SetSegmentStart(long lPoint, long lPosition, bool bRecalculate)
{
    if (lPoint < 0 || lPosition < 0 || lPoint > m_lSegments)
        return false;
    const long lIn = std::clamp(lPosition, 0L, std::max(GetLength() - 1, 0L));
    long lNew = lIn;
    if (lPoint > 0)
        lNew = std::max(lNew, m_aPoints[lPoint - 1].m_lStart.Get());
    if (lPoint < m_lSegments)
        lNew = std::min(lNew, m_aPoints[lPoint + 1].m_lStart.Get());
    // A request that was limited counts as a change even if the point stays: with the point and
    // its right neighbour at 40, asking for 50 gives 40 again, which the caller has to learn.
    if (lNew != lIn || lNew != m_aPoints[lPoint].m_lStart)
        m_bSegmentsChanged = true;
    m_aPoints[lPoint].m_lStart = lNew;
    return !bRecalculate || CalcRelPath();
}

bool CModRecorder::SetSegmentStart(long lPoint, float fSeconds, bool bRecalculate)
{
    // Clamped before the conversion, so that large values fit into a long. From -1 point downwards
    // the position is refused; between -1 and 0 it becomes 0.
    return SetSegmentStart(lPoint, long(std::clamp(fSeconds * m_fPointRate, -1.0f, float(m_lCapacity))), bRecalculate);
}

long CModRecorder::GetSegmentStart(long lPoint)
{
    return lPoint >= 0 && lPoint <= m_lSegments ? m_aPoints[lPoint].m_lStart.Get() : 0;
}

bool CModRecorder::GetOrigSegTimeAndLevels(long lPoint, float& fSeconds, float* pLevels)
{
    if (lPoint < 0 || lPoint > m_lSegments || GetLength() == 0)
        return false;
    fSeconds = lPoint > 0 ? float(m_aPoints[lPoint - 1].m_lLength) / m_fPointRate : 0.0f;
    std::copy_n(m_aPoints[lPoint].m_afLevel, m_lChannels, pLevels);
    return true;
}

bool CModRecorder::SetOrigPath(long lLength, long lChannels, float** ppData, long lKeyOff, bool bMarkUpdated)
{
    if (lChannels != m_lChannels)
        return false;
    if (IsRecording())
        m_bDiscard.Exchange(true);
    // A take that is ready has to be fetched first, or a later fetch would replace the data set
    // here.
    FetchTake();
    m_bFinished = false;
    m_lLength = ppData ? std::clamp(lLength, 0L, m_lCapacity) : 0;
    m_fPointRate = OwnPointRate();
    m_lKeyOff = lKeyOff >= 1 && m_lLength > 0 ? std::min(lKeyOff, m_lLength.Get()) : -1;
    const std::lock_guard<std::mutex> lock(m_Paths);
    for (long c = 0; c < m_lChannels; ++c)
        for (long i = 0; i < m_lLength; ++i)
            m_Path[c][i] = std::isfinite(ppData[c][i]) ? ppData[c][i] : 0.0f;
    for (TPoint& point : m_aPoints)
        point.m_lStart = std::max(m_lLength - 1, 0L); // at the end until segments are defined
    if (bMarkUpdated)
        m_bDataUpdated = true;
    return true;
}

bool CModRecorder::SetOrigPath(long lLength, long lChannels, float* pData, long lKeyOff, bool bMarkUpdated)
{
    // The second channel begins after the full lLength, even if the other overload then cuts both
    // channels to the capacity.
    float* apData[kMaxChannels] = { pData, pData ? pData + std::max(lLength, 0L) : nullptr };
    return SetOrigPath(lLength, lChannels, pData ? apData : nullptr, lKeyOff, bMarkUpdated);
}
}

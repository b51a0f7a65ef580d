#pragma once
#include "framework/Gen.h"
#include "platform/Shared.h"
#include <array>
#include <atomic>
#include <mutex>
#include <vector>

inline namespace vxdsp {

// Records one or two control signals while a note plays, and cuts the recording into segments. A segment is a straight
// line between its two ends and a path: the recording's deviation from that line. Envelopes add the paths to their own
// segments.
class CModRecorder : public CGen
{
public:
    static constexpr long kMaxChannels = 2, kMaxSegments = 20;

    // It keeps every lDecimation-th control value
    CModRecorder(CProcData& procData, long lChannels, long lSegments, long lDecimation, float fMaxSeconds);

    // ---- The audio thread
    using CGen::Process;
    using CGen::SetInput;
    void SetInput(long lChannel, float* pBuffer) override;
    void Reset() override { SetRecordTrigger(false); } // what was recorded so far is kept
    void Process() override;
    // On: starts to record with the next block, if armed. Off: ends a recording at once, which disarms.
    void SetRecordTrigger(bool bOn);
    void DropTake(); // discards the recording in progress; the recorder stays armed
    float GetTakeSeconds() const { return float(m_lElapsed) / m_pProcData.m_fFs; } // so far
    void MarkKeyOffTime();
    // Call once per block. True: there are new paths. Envelopes have to get all of them before they run on, because the
    // old paths will be overwritten.
    bool TakeNewPaths();
    // The paths of the segment that ends at lPoint, and their length; none for point 0. False for unknown points.
    bool GetRelPath(long lPoint, float** ppPaths, long& lLength);

    // ---- Any thread
    void SetArmed(bool bOn) { m_bArmed = bOn; } // disarming ends a recording
    bool IsArmed() const { return m_bArmed; }
    bool IsRecording() const { return m_eTake.load(std::memory_order_acquire) == kRecording && !m_bDiscard; }
    bool IsRecordingFinished() const { return m_bFinished; } // true until its segments are defined
    bool AreSegmentsChanged() const { return m_bSegmentsChanged; }
    bool IsDirty() const { return m_bFinished || m_bSegmentsChanged || m_bDataUpdated; }
    long GetNumChannels() const { return m_lChannels; }
    long GetNumSegments() const { return m_lSegments; }

    // ---- The main thread. Automation may also define segments and, in a bounce, calculate paths. Positions count
    // recorded points.
    long GetLength();              // 0: nothing is recorded
    long GetKeyOff();              // -1: the key was held all the time
    float* GetPath(long lChannel); // null for unknown channels
    void SetSegmentsBeforeKeyOff(long lSegments);
    // These two answer false, and do nothing, while it is recording
    bool AutoDefineSegments(bool bRun); // of equal length, before the key-off and after it
    bool CalcRelPath();
    bool SetSegmentStart(long lPoint, long lPosition, bool bRecalculate); // stays between its neighbours
    bool SetSegmentStart(long lPoint, float fSeconds, bool bRecalculate);
    long GetSegmentStart(long lPoint);
    // How long the segment before the point lasts, and the point's level in each channel; false without a recording
    bool GetOrigSegTimeAndLevels(long lPoint, float& fSeconds, float* pLevels);
    // Recorded points per second. A loaded recording may come from another sample rate; 0: from this one, as after
    // SetOrigPath.
    float GetPointRate() const { return m_fPointRate; }
    void SetPointRate(float f) { m_fPointRate = f > 1.0f && f < 1e5f ? f : OwnPointRate(); }
    // Replaces the recording, or removes it if the data is null. Data: an array per channel, or one array with the
    // channels one after another. A recording in progress is discarded. False for another number of channels.
    bool SetOrigPath(long lLength, long lChannels, float** ppData, long lKeyOff, bool bMarkUpdated);
    bool SetOrigPath(long lLength, long lChannels, float* pData, long lKeyOff, bool bMarkUpdated);

private:
    using TPath = std::array<std::vector<float>, kMaxChannels>;
    enum ETake { kNone, kRecording, kReady, kBeingFetched };

    struct TPoint
    {
        TShared<long> m_lStart{ 0 }, m_lLength{ 1 };
        TShared<float> m_afLevel[kMaxChannels] = {};
    };
    struct TRelPaths // of all segments, one behind the other
    {
        TPath m_Path;
        std::array<long, kMaxSegments> m_alStart = {}, m_alLength = {};
    };

    float OwnPointRate() const { return m_pProcData.m_fFs / float(m_pProcData.m_lControlBlockSize * m_lDecimation); }
    void Finish();
    void FetchTake();
    void ClearChangeMarks();
    void CalcAnchorsAndPaths();

    const long m_lChannels, m_lSegments, m_lDecimation, m_lCapacity;
    TShared<bool> m_bArmed{ false }, m_bStart{ false }, m_bDiscard{ false };
    TShared<bool> m_bFinished{ false }, m_bSegmentsChanged{ false }, m_bDataUpdated{ false };

    // The audio thread's during a recording, the main thread's while it fetches the take
    std::atomic<int> m_eTake{ kNone };
    TPath m_Take;
    long m_lWritten = 0, m_lTakeKeyOff = -1;
    // The audio thread's
    std::array<float*, kMaxChannels> m_apInputs = { m_pNullBuf, m_pNullBuf };
    long m_lElapsed = 0, m_lNextAt = 0; // frames
    TRelPaths m_Played;

    std::mutex m_Paths; // held to write or cut paths; live, the audio thread only tries to lock it
    TRelPaths m_New;
    TShared<bool> m_bNewPaths{ true };

    TPath m_Path; // the main thread's
    TShared<long> m_lLength{ 0 }, m_lKeyOff{ -1 }, m_lBeforeKeyOff;
    TShared<float> m_fPointRate;
    std::array<TPoint, kMaxSegments + 1> m_aPoints;
};
}

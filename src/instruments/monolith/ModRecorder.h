#pragma once
#include "framework/Gen.h"
#include "platform/Shared.h"
#include <array>
#include <atomic>
#include <mutex>
#include <vector>

// Records how one or two control signals move while a note plays, and cuts the recording into segments. Between its two
// ends a segment is a straight line and a path: how far the recording strays from that line. Envelopes lay the paths
// over their own segments.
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
    void SetRecordTrigger(bool bOn); // begins with the next block, if it is armed; ends at once, and disarms
    void DropTake();                 // that is being recorded; it stays armed
    float GetTakeSeconds() const { return float(m_lElapsed) / m_pProcData.m_fFs; } // so far
    void MarkKeyOffTime();
    // Once a block: true when there are new paths. Envelopes have to get all of them at once, before they go on: the
    // old ones are written to again.
    bool TakeNewPaths();
    // Those of the segment that ends at a point, and their length; point 0 has none. False for unknown points.
    bool GetRelPath(long lPoint, float** ppPaths, long& lLength);

    // ---- Any thread
    void SetArmed(bool bOn) { m_bArmed = bOn; } // disarming ends a recording
    bool IsArmed() const { return m_bArmed; }
    bool IsRecording() const { return m_eTake.load(std::memory_order_acquire) == kRecording && !m_bDiscard; }
    bool IsRecordingFinished() const { return m_bFinished; } // since segments were defined last
    bool AreSegmentsChanged() const { return m_bSegmentsChanged; }
    bool IsDirty() const { return m_bFinished || m_bSegmentsChanged || m_bDataUpdated; }
    long GetNumChannels() const { return m_lChannels; }
    long GetNumSegments() const { return m_lSegments; }

    // ---- The main thread; automation may define segments, and new paths in a bounce. Positions count recorded points.
    long GetLength();              // 0: nothing is recorded
    long GetKeyOff();              // -1: the key was held all the time
    float* GetPath(long lChannel); // null for unknown channels
    void SetSegmentsBeforeKeyOff(long lSegments);
    // These answer false, and do nothing, while it is recording
    bool AutoDefineSegments(bool bRun); // of equal length, before the key-off and after it
    bool CalcRelPath();
    bool SetSegmentStart(long lPoint, long lPosition, bool bRecalculate); // stays between its neighbours
    bool SetSegmentStart(long lPoint, float fSeconds, bool bRecalculate);
    long GetSegmentStart(long lPoint);
    // How long the segment before the point lasts, and the point's level in each channel; false without a recording
    bool GetOrigSegTimeAndLevels(long lPoint, float& fSeconds, float* pLevels);
    // Points per second. A recording that is put in place may have been made at another sample rate; 0: at this one.
    float GetPointRate() const { return m_fPointRate; }
    void SetPointRate(float f) { m_fPointRate = f > 1.0f && f < 1e5f ? f : OwnPointRate(); }
    // Another recording, or none: an array for each channel, or one channel behind the other. What is being recorded is
    // dropped. False for another number of channels.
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

    // The audio thread's while it records, the main thread's while it is being fetched
    std::atomic<int> m_eTake{ kNone };
    TPath m_Take;
    long m_lWritten = 0, m_lTakeKeyOff = -1;
    // The audio thread's
    std::array<float*, kMaxChannels> m_apInputs = { m_pNullBuf, m_pNullBuf };
    long m_lElapsed = 0, m_lNextAt = 0; // frames
    TRelPaths m_Played;

    std::mutex m_Paths; // of whoever writes them or cuts; the live audio thread only tries it
    TRelPaths m_New;
    TShared<bool> m_bNewPaths{ true };

    TPath m_Path; // the main thread's
    TShared<long> m_lLength{ 0 }, m_lKeyOff{ -1 }, m_lBeforeKeyOff;
    TShared<float> m_fPointRate;
    std::array<TPoint, kMaxSegments + 1> m_aPoints;
};

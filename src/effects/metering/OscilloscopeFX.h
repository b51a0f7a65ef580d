#pragma once
#include "framework/BasicFX.h"
#include "platform/AlignedBuffer.h"
#include <mutex>
#include <vector>

inline namespace vxdsp {

// Passes the sound through and draws one channel: as it comes, or from one crossing of a level to the next. The picture
// has 512 points from 0 to 1; 0.5 is silence. For callers outside the library.
class COscilloscopeFX final : public CBasicFX
{
public:
    static constexpr long kPathPoints = 512;
    enum ETrigger : long { kFreeRunning, kRising, kFalling };

    COscilloscopeFX(float fFs, long lChannels, long lMaxFrames, long lMaxPoints);

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    // Any thread
    void SetChannel(long lChannel);
    void SetTriggerMode(ETrigger eMode) { m_eWantedMode = eMode; }
    void SetTrigger(float fLevel);
    void SetAveraging(float fMilliseconds); // of triggered pictures, each of which counts as one frame
    void SetFreeze(bool bFreeze);
    void SetZoom(float fPointsPerFrame) { m_fZoom = fPointsPerFrame; }
    void SetDisplayGain(float fGain) { m_fGain = fGain; }
    long GetXYPathNumPoints() const { return kPathPoints; }
    long GetXYPath(long lPoints, float* pX, float* pY);
    float* GetXYPath(long lPoints); // x values, then as many y values; valid until the next call

private:
    void Clear();
    void ForgetTrigger();
    float At(double dPlace) const;
    long Span(long lFrom, long lTo) const { return lTo >= lFrom ? lTo - lFrom : lTo - lFrom + long(m_Ring.size()); }
    void DrawFreeRunning(long lPoints);
    void DrawTriggered();

    const long m_lMaxPoints;
    std::mutex m_Mutex;           // the audio thread only tries it; while a picture is drawn nothing is recorded
    CAlignedBuffer<float> m_Ring; // one second, scaled like the picture
    std::vector<float> m_vPicture = std::vector<float>(size_t(kPathPoints), 0.5f), m_vPath;
    long m_lWrite = 0, m_lRead = 0, m_lDrawn = 0;
    long m_lEarlier = -1, m_lLatest = -1; // places of the last two crossings in m_Ring; -1: none
    bool m_bTriggered = false, m_bFrozen = false;
    float m_fPrevious = 0.0f;
    ETrigger m_eMode = kFreeRunning;
    long m_lChannel = 0;
    TShared<ETrigger> m_eWantedMode{ kFreeRunning };
    TShared<long> m_lWantedChannel{ 0 };
    TShared<float> m_fLevel{ 0.1f }, m_fWeight{ 1.0f }, m_fZoom{ 1.0f }, m_fGain{ 1.0f };
    TShared<bool> m_bFreeze{ false };
};
}

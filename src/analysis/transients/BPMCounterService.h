#pragma once
#include "analysis/transients/BPMDetector.h"
#include "platform/Progress.h"
#include <memory>

inline namespace vxdsp {

class CFileRef;

// The tempo of a whole piece, as a detector would have shown it while the piece plays. The work is done on
// construction; without sound all answers are 0. Tempi are mostly 70 to 140: for 150 it answers 75.
class VXDSPBPMCounterService
{
public:
    VXDSPBPMCounterService(CFileRef& file, long lBlockSize);
    VXDSPBPMCounterService(CFileRef const& file, long lBlockSize, unsigned long uProgress);
    VXDSPBPMCounterService(long lFrames, float fFs, float* pLeft, float* pRight, long lBlockSize); // right may be null
    virtual ~VXDSPBPMCounterService();

    bool Process(); // analyses the sound anew
    bool Process(unsigned long uProgress);
    float GetDisplayBPM() const;
    float GetMostConfidentBPM(float& fConfidence) const; // without sound fConfidence stays as it was
    float Rhythmness() const;
    float TimeUntilFinalDisplayBPM() const; // seconds
    float TotalJitter() const;              // how far the shown tempo moved in all, and on average
    float NormalizedJitter() const;

private:
    struct TShown
    {
        long m_lPosition;
        float m_fBPM;
    };
    void Build(float fFs, unsigned long uProgress);

    long m_lBlockSize, m_lFrames = 0;
    std::unique_ptr<float[]> m_pAudio;
    std::unique_ptr<CProcData> m_pProcData;
    std::unique_ptr<CBPMDetector> m_pDetector;
    std::vector<TShown> m_vTimeline; // one for each change
};
}

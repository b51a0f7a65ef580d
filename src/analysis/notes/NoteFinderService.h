#pragma once
#include "analysis/notes/NoteFinderBlind.h"
#include "platform/Progress.h"

inline namespace vxdsp {

class CFileRef;

// Finds the notes of a mono buffer or a file. A service whose file can't be read finds none.
class VXDSPNoteFinderService
{
public:
    // pMono belongs to the caller
    VXDSPNoteFinderService(float* pMono, unsigned uFrames, float fFs, unsigned uBlock);
    VXDSPNoteFinderService(CFileRef& file, unsigned uBlock);
    ~VXDSPNoteFinderService();

    bool IsOpen() const;
    float GetSampleRate() const;

    // Settings of the note finder; spectra come every 256 samples
    void setTuning(float fHz);
    void setThreshold(float fDB);
    void setAgeThreshold(long lSpectra);
    void setSecondChanceTime(long lSpectra);
    void setAvgAmntPercentage(float fPercent);
    void setMinPartialsPerGroup(long lCount);
    void setMinPartialsPerLivingGroup(long lCount);
    void setHardwareDelay(float); // has no effect
    void setTypeOfEventsCollected(bool bNoteOns, bool bNoteOffs, bool bPitchTracking);
    void setEventType(bool bNoteOns, bool bNoteOffs, bool bPitchTracking);
    void setReferenceEvents(VXDSPEvents const& events);
    VXDSPEvents createSimilarEventsFromReferenceEvents(bool bKeepPitch, bool bKeepTiming) const;
    void setFrameOffset(long long llFrames); // position of the buffer's first sample

    VXDSPEvents* NoteEventsPointer();
    bool compileNextEvents(float* pMono, long long llPosition, long long llFrames); // true: there are new events
    // Analyses the service's own buffer; if the user cancels it, the events so far are the answer
    VXDSPEvents compileEvents();
    VXDSPEvents compileEvents(unsigned long uProgress);

    // Appends the harmonics of these notes, block by block where they sound, to a file of records: note, number of
    // values, values. False when it can't be written.
    bool BuildProfile(unsigned, VXDSPEvents& notes, char const* pPath);

private:
    void Init(float fFs);

    const unsigned m_uBlock;
    std::unique_ptr<float[]> m_pOwned;
    float* m_pMono = nullptr;
    long long m_llFrames = 0, m_llFrameOffset = 0;
    std::unique_ptr<CProcData> m_pProcData;
    std::unique_ptr<CNoteFinderBlind> m_pFinder;
};
}

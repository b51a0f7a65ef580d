#pragma once
#include "analysis/stretch/AudioDataProvider.h"
#include "loops/LoopPlaybackFXMarkers.h"
#include "loops/MarkerCache.h"
#include "platform/AudioFileIO.h"
#include "platform/AudioOverview.h"
#include <atomic>
#include <memory>
#include <vector>

inline namespace vxdsp {

// Results of opening a file
enum eLooperErrorCodes : int {
    kLoopFileOpened = 0,
    kLoopFileNotReadable = 1,
    kLoopFileMissing = 2,
    kLoopFileUnsupported = 3,
    kLoopFileSeveralTempi = 8, // it is open, but can't follow the song
    kLoopFileTooShort = 9
};

// Opens streams that read files from disk for an engine
class CLoopStreamSource
{
public:
    virtual ~CLoopStreamSource() = default;
    virtual CAudioDataProvider* OpenDiskStream(CFileRef const& file) = 0; // new, or null
};

// A sound file with everything that playing it needs. The main thread completes it before it hands it over, except for
// pitch and markers; the engine only reads it. Positions are frames of the file.
struct TLoopFile
{
    // bAnalyse: analyses the file, which may take seconds, and stores the results in the file. A preview doesn't need
    // that. pFile is only set if the file can be played.
    static eLooperErrorCodes Open(CFileRef const& file, bool bAnalyse, CLoopStreamSource& streams,
                                  std::shared_ptr<TLoopFile>& pFile);
    TLoopFile() = default;
    ~TLoopFile();

    void FindPitch(); // for the monophonic mode, on the main thread; tries again if none was found
    double Seconds() const { return m_dLoopEnd / m_dFs; }
    bool HasBeats() const { return m_dBeats > 0.0; }
    double FramesPerBeat() const { return 60.0 * m_dFs / m_dTempo; }
    bool IsHit(double dPosition) const; // a hit begins there

    CFileRef m_File;
    CAudioFileIO m_IO;
    long m_lFrames = 0;
    double m_dFs = 0.0;
    double m_dBeats = 0.0, m_dTempo = 0.0; // quarter notes, and how many a minute; 0: not known
    double m_dLoopEnd = 0.0;               // end of the last beat; for everybody who asks, the file ends there
    bool m_bSeamless = false;              // its end leads into its start
    bool m_bQuietStart = false;            // it can begin without a fade
    bool m_bHeld = false;                  // a sustained sound like a voice or a pad, without any hits
    std::vector<int64_t> m_vSlices;        // from transient to transient, from 0 to the end
    MDOverview m_Overview;
    std::unique_ptr<CAudioDataProvider> m_pStream;
    std::unique_ptr<CMarkerCacheAudioProvider> m_pCache;
    std::unique_ptr<CLoopPlaybackFXMarkers> m_pMarkers;
    std::atomic<void*> m_pPitch{ nullptr }; // pliant data; null: not analysed, or none found
};
}

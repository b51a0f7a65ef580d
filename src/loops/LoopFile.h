#pragma once
#include "analysis/stretch/AudioDataProvider.h"
#include "loops/LoopPlaybackFXMarkers.h"
#include "loops/MarkerCache.h"
#include "platform/AudioFileIO.h"
#include "platform/AudioOverview.h"
#include <atomic>
#include <memory>
#include <vector>

// What became of opening a file
enum eLooperErrorCodes : int {
    kLoopFileOpened = 0,
    kLoopFileNotReadable = 1,
    kLoopFileMissing = 2,
    kLoopFileUnsupported = 3,
    kLoopFileSeveralTempi = 8, // it is open, but can't follow the song
    kLoopFileTooShort = 9
};

// Whoever reads files from disk for an engine
class CLoopStreamSource
{
public:
    virtual ~CLoopStreamSource() = default;
    virtual CAudioDataProvider* OpenDiskStream(CFileRef const& file) = 0; // new, or null
};

// A sound file with all that playing it needs. The main thread makes it whole and hands it over; the engine only reads
// it. Positions are frames of the file.
struct TLoopFile
{
    // Analyses the file, which may take seconds, and keeps the results in it. To listen to it once, that isn't needed.
    // Without success there is no file.
    static eLooperErrorCodes Open(CFileRef const& file, bool bAnalyse, CLoopStreamSource& streams,
                                  std::shared_ptr<TLoopFile>& pFile);
    TLoopFile() = default;
    ~TLoopFile();

    void FindPitch(); // for one voice; done once, on the main thread
    double Seconds() const { return m_dLoopEnd / m_dFs; }
    bool HasBeats() const { return m_dBeats > 0.0; }
    double FramesPerBeat() const { return 60.0 * m_dFs / m_dTempo; }
    bool IsHit(double dPosition) const; // one begins there

    CFileRef m_File;
    CAudioFileIO m_IO;
    long m_lFrames = 0;
    double m_dFs = 0.0;
    double m_dBeats = 0.0, m_dTempo = 0.0; // quarter notes, and how many a minute; 0: not known
    double m_dLoopEnd = 0.0;               // where the last beat ends: there lies the end for everybody who asks
    bool m_bSeamless = false;              // its end leads into its start
    bool m_bQuietStart = false;            // it can begin without a fade
    bool m_bHeld = false;                  // a voice or a pad, without any hits
    std::vector<int64_t> m_vSlices;        // from transient to transient, from 0 to the end
    MDOverview m_Overview;
    std::unique_ptr<CAudioDataProvider> m_pStream;
    std::unique_ptr<CMarkerCacheAudioProvider> m_pCache;
    std::unique_ptr<CLoopPlaybackFXMarkers> m_pMarkers;
    std::atomic<void*> m_pPitch{ nullptr }; // pliant data; null: not analysed, or none found
};

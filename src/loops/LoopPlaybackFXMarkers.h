#pragma once
#include "platform/Collections.h"
#include "platform/FileRef.h"
#include "platform/Snapshot.h"
#include <mutex>
#include <optional>
#include <vector>

inline namespace vxdsp {

class CAudioFileIO;
class CMarkerCacheAudioProvider;

// The named places of a sound file, in order. Each has its position in frames, seconds and beats. The thread that opens
// files changes them; editors may read them on threads of their own, the audio thread only their times.
class CLoopPlaybackFXMarkers
{
public:
    struct AudioFileMarker
    {
        KolxRef<__KolxString const> name; // or null
        double beatPosition = 0.0, secondsPosition = 0.0;
        long long framePosition = 0;
        std::optional<bool> isHit{}; // the sound gets clearly louder there; unset until that has been analysed
    };

    // pIO is open and stays so; the file's own markers are read at once
    CLoopPlaybackFXMarkers(__KolxString const* pTitle, CFileRef file, CAudioFileIO* pIO, double dLengthBeats,
                           double dLengthSeconds);

    void ReadMarkers();
    void AddMarker(__KolxString const* pName, long long llFrame); // the first one brings a "[Start]" with it
    void DeleteMarker(long long llFrame);                         // the last one before the frame; a single one always
    void ClearMarkers();
    void RenameMarkerAtPosition(__KolxString const* pName, long long llFrame); // the first one from the frame on
    void SortMarkers();

    __KolxArray* CreateMarkerArray() const;              // new: a dictionary for each
    __KolxData* CreateDataFromMarker() const;            // new: the same as a binary property list
    char const* MarkerFromData(__KolxData const* pData); // replaces the markers; answers a text for a log
    // Whether all markers of such data lie within the first llFrames
    static bool LieWithin(__KolxData const* pData, long long llFrames);

    __KolxString const* MarkerName(int iIndex) const; // -1: the title; after the last one "[End]"; null: no name

    // Times, for any thread
    int GetNumberOfMarkers() const
    {
        return m_Times.Read([](auto const* p) { return p ? int(p->size()) : 0; });
    }
    int MarkerIndexForBeats(double dBeats) const { return IndexFor(dBeats, true); } // the last one up to there, or -1
    int MarkerIndexForSeconds(double dSeconds) const { return IndexFor(dSeconds, false); }
    double MarkerTimeForIndex(long lIndex, bool bBeats) const; // -1 without markers
    bool IsHit(double dFrame) const;                           // a hit begins there, and has a marker
    float timeForNextMarker(float fTime, bool bBeats) const;   // or the end, also for a marker just before the end
    float timeForPrevMarker(float fTime, bool bBeats) const;   // or 0
    double SecondsToBeats(double dSeconds) const
    {
        return m_dLengthSeconds > 0.0 ? m_dLengthBeats * dSeconds / m_dLengthSeconds : 0.0;
    }
    double BeatsToSeconds(double dBeats) const
    {
        return m_dLengthSeconds > 0.0 && m_dLengthBeats > 0.0 ? m_dLengthSeconds * dBeats / m_dLengthBeats : 0.0;
    }
    double LengthInBeats() const { return m_dLengthBeats; }
    double LengthInSeconds() const { return m_dLengthSeconds; }

    // What the cache keeps in memory: the markers, and where playing starts
    void SetCurrentCachePos(long long llFrame);
    void SetAudioCache(CMarkerCacheAudioProvider* pCache); // the caller keeps it
    void InvalidateMarkerArray();                          // tells cache and engine of what has changed

private:
    struct TTime
    {
        double m_dBeats, m_dSeconds;
        double m_dHit; // its frame, if a hit begins there; else -1
        double Get(bool bBeats) const { return bBeats ? m_dBeats : m_dSeconds; }
    };
    using TTimes = std::vector<TTime>;
    void Append(__KolxString const* pName, long long llFrame);
    int IndexFor(double dTime, bool bBeats) const;
    bool FindHit(long long llFrame) const;

    KolxRef<__KolxString const> m_pTitle;
    CFileRef m_File;
    CAudioFileIO* m_pIO;
    CMarkerCacheAudioProvider* m_pCache = nullptr;
    double m_dLengthBeats, m_dLengthSeconds;
    long long m_llCachePos = -1;

    mutable std::mutex m_Mutex; // of the list
    std::vector<AudioFileMarker> m_vMarkers;
    TSnapshot<TTimes> m_Times;
};
}

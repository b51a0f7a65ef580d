#pragma once
#include "analysis/stretch/ElasticAudio.h"
#include "loops/PlaybackWarpMarkers.h"
#include "platform/AlignedBuffer.h"
#include <vector>

// How a file is fitted to the song's tempo, as the parameter counts
enum EPliantMode : int {
    kPliantSlicer,
    kPliantRhythmic,
    kPliantSpeed,
    kPliantPolyphonic,
    kPliantMonophonic,
    kPliantModes
};

// What a player has to know of the way it plays
struct TPlaybackStyle
{
    EPliantMode m_eMode = kPliantSpeed;
    double m_dSpeed = 1.0;     // file frames for each frame of the output
    double m_dTranspose = 0.0; // semitones
};

// Plays a file from one place on, behind a gain of its own. All stretch engines are there from the start, so that none
// is made while something plays.
class CPlaybackPlayer
{
public:
    static constexpr long kMaxFrames = 512;

    CPlaybackPlayer(float fFs, long lChannels, bool bAllModes); // or kPliantSpeed alone

    // It fades in over so many frames, after a delay if there is one
    void Start(TLoopFile const& file, TPlaybackStyle const& style, TPlaybackStart const& start, long lFade,
               long lDelay);
    void Stop(long lFade)
    {
        if (m_fTo != 0.0f)
            FadeTo(0.0f, m_bHeard ? lFade : 0);
    }
    void Reset() { FadeTo(0.0f, 0); }
    bool IsActive() const { return m_fTo != 0.0f || m_lFaded < m_lFade; }
    bool Plays(TLoopFile const* pFile) const { return IsActive() && m_pFile == pFile; }
    void SetTranspose(double dTranspose);
    double Speed() const { return m_Map.Speed(); }
    // Slices keep the pitch with which they begin. Hits do so on purpose, but where there are none they may be long.
    bool WaitsForPitch(double dSource) const
    {
        return (m_bSlices && PlaysSlices() == LeavesSlices(m_dTranspose, Speed())) ||
               (PlaysSlices() && m_dTranspose != m_dFirstTranspose && m_Map.SliceLength(dSource) > m_dFs);
    }
    double SliceStart(double dSource) const { return m_Map.SliceStart(dSource); }
    // How many frames it is behind a place of the file
    double Lag(double dSource) const { return double(m_Map.PositionOf(dSource) - m_iPosition); }
    void Add(float* const* ppOut, long lAt, long lFrames); // up to kMaxFrames

private:
    bool PlaysSlices() const
    {
        return m_pElastic == m_apElastic[kPliantSlicer].get() || m_pElastic == m_apElastic[kPliantRhythmic].get();
    }
    bool LeavesSlices(double dTranspose, double dSpeed) const;
    void FadeTo(float fGain, long lFrames);
    float GainAt(long lFrame) const; // of the fade

    const double m_dFs;
    TLoopFile const* m_pFile = nullptr;
    CPlaybackWarpMarkerProvider2 m_Map;
    CElasticAudio::TPtr m_apElastic[kPliantModes];
    CElasticAudio* m_pElastic = nullptr; // the one that plays
    bool m_bSlices = false;              // were asked for
    double m_dTranspose = 0.0, m_dFirstTranspose = 0.0;
    int64_t m_iPosition = 0; // in the map's time
    long m_lDelay = 0, m_lFade = 0, m_lFaded = 0;
    float m_fFrom = 0.0f, m_fTo = 0.0f;
    bool m_bHeard = false; // since its start
    std::vector<CAlignedBuffer<float>> m_vBuffers;
    std::vector<float*> m_vpTo;
};

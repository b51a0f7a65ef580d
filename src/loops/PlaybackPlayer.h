#pragma once
#include "analysis/stretch/ElasticAudio.h"
#include "loops/PlaybackWarpMarkers.h"
#include "platform/AlignedBuffer.h"
#include <vector>

inline namespace vxdsp {

// Ways to fit a file to the song's tempo, numbered as in the parameter
enum EPliantMode : int {
    kPliantSlicer,
    kPliantRhythmic,
    kPliantSpeed,
    kPliantPolyphonic,
    kPliantMonophonic,
    kPliantModes
};

// How a player plays its file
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

    CPlaybackPlayer(float fFs, long lChannels, bool bAllModes); // false: kPliantSpeed alone

    // lFade: frames of the fade-in; lDelay: frames of silence before it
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
    // Whether a new pitch needs a new start: slices keep the pitch with which they begin. For hits that is intended,
    // but without hits slices may be long.
    bool WaitsForPitch(double dSource) const
    {
        return (m_bSlices && PlaysSlices() == LeavesSlices(m_dTranspose, Speed())) ||
               (PlaysSlices() && m_dTranspose != m_dFirstTranspose && m_Map.SliceLength(dSource) > m_dFs);
    }
    double SliceStart(double dSource) const { return m_Map.SliceStart(dSource); }
    // How many frames of the output it still needs to reach a place of the file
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
    bool m_bSlices = false;              // the chosen mode plays slices
    double m_dTranspose = 0.0, m_dFirstTranspose = 0.0;
    int64_t m_iPosition = 0; // in the map's time
    long m_lDelay = 0, m_lFade = 0, m_lFaded = 0;
    float m_fFrom = 0.0f, m_fTo = 0.0f;
    bool m_bHeard = false; // it has been heard since its start
    std::vector<CAlignedBuffer<float>> m_vBuffers;
    std::vector<float*> m_vpTo;
};
}

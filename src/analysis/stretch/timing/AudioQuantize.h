#pragma once
#include "analysis/stretch/timing/OnsetListener.h"
#include "dsp/glide/Glide.h"
#include "dsp/oscillators/modulation/TempoMemory.h"
#include "framework/BasicFX.h"
#include <vector>

inline namespace vxdsp {

// Moves the onsets of a live sound onto the song's grid. The output is a second late, so that onsets are known before
// they sound; the sound between two onsets becomes longer or shorter by one splice in its decay. While the song stands,
// the sound passes at once.
class CAudioQuantizeFX final : public CBasicFX
{
public:
    CAudioQuantizeFX(float fFs, long lChannels, long lMaxFrames);

    // fIntensity: 0 to 100 %. The lower it is, the nearer to the grid an onset must lie to be moved, and the fewer
    // notes the grid uses. iDivisions: notes of the grid in a whole note, 16, 12, 8 or 4.
    void SetGrid(float fIntensity, int iDivisions);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    long GetProcessDelay() override { return m_lDelay; }

private:
    static constexpr long kBlock = 512;

    struct TPoint
    {
        int64_t m_llSource, m_llTarget; // an onset in the input, and when it is to sound; both count input frames
    };
    // What plays from one onset to the next: the source, a fade to another place of it, and the rest from there
    struct TSegment
    {
        int64_t m_llStart = 0;
        long m_lBefore = 0, m_lFade = 0, m_lLength = 0;
        long m_lSkip = 0; // frames of the source left out; negative: played twice
    };
    struct TGridLines
    {
        double m_dFirst, m_dStep; // quarter notes, as m_Tempos counts them
        double m_dReach;          // frames around a line from which onsets are moved to it
    };

    void Write(TProcessInfo const* pInfo);
    void Play(float** ppOut, long lFrames);
    void PlayPiece(float** ppOut, long lAt, long lFrames);
    TGridLines GridLines() const;
    int64_t OnsetNear(double dLine, double dReach, int64_t llAfter) const;
    void Plan();
    void PlanPoints(TPoint anchor);
    bool StartsAnew();
    void PlanAnew();
    void StartSegment();
    TSegment Splice(int64_t llStart, long lSource, long lTarget, bool bExactly) const;
    long BestSplice(int64_t llPlace, long lFrom, long lTo) const;
    float At(size_t uChannel, int64_t ll) const { return m_vRing[uChannel][size_t(ll) & m_uMask]; }

    const long m_lDelay, m_lTolerance, m_lSpacing;
    float m_fStrength = 1.0f;
    int m_iDivisions = 8;

    COnsetListener m_Listener;
    std::vector<std::vector<float>> m_vRing;
    size_t m_uMask;
    std::vector<float> m_vOut[2];

    int64_t m_llReceived = 0; // input frames since the reset
    long m_lExpected = 0;     // the host position that is expected next, less m_lDelay
    CTempoMemory m_Tempos;    // of the input
    double m_dQuarter = 1.0;  // frames, at present
    double m_dBar = 0.0;      // where a bar begins; quarter notes, as m_Tempos counts them

    TBoundedList<TPoint, 64> m_Points; // to come
    TPoint m_Last{};                   // where the last segment ended
    TSegment m_Segment;
    long m_lDone = 0;
    long m_lHabit = 0;           // how late onsets have been, on average
    int m_iPlannedDivisions = 0; // m_iDivisions when the last segment began; 0: none has
    CGlide m_Delayed;            // 1 while the song plays
};
}

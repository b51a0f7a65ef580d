#pragma once
#include "analysis/stretch/WarpMarkers.h"
#include "platform/AlignedBuffer.h"
#include <cmath>
#include <vector>

inline namespace vxdsp {

// The engine that the resampler asks for sound
class CSFResamplerClient
{
public:
    virtual ~CSFResamplerClient() = default;
    // Fills uFrames frames of each channel, from dPosition on, which is in the client's time
    virtual void getData(double dPosition, unsigned uFrames, float** ppTo) = 0;
    virtual void MapChanged() {} // the current range has another speed or end than before
};

// Transposes what an engine renders, by playing it faster or slower. The engine, its client, must render just as much
// more or less sound for that, so it gets a time map of its own: this one, in the client's frames.
class CSFResampler : public WarpMarkerProvider
{
public:
    CSFResampler(unsigned uChannels, unsigned uMaxFrames, CSFResamplerClient* pClient);

    void SetWarpMarkerProvider(WarpMarkerProvider* pProvider) { m_pProvider = pProvider; } // null: plain resampling
    // Client frames for each frame of the output: in effect at once, or with the next range of the map
    void setResampleFactor(double dFactor, bool bNow);
    double Factor() const { return m_dFactor; }
    tMarkerRange const& Range() const { return m_Range; }     // the current one
    void EnterAnew() { m_Checker.Reset(); }                   // the current range counts as a new one
    void SetFollowsNotes(bool bOn) { m_bFollowsNotes = bOn; } // on at first: edits of notes transpose their ranges
    void reset();
    void resample(double dPosition, unsigned uFrames, float** ppOut, bool bReverse);
    unsigned MaxClientFrames() const { return m_uMaxRequest; } // more are never asked for at once

    long FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool bReverse) override;
    long FillDblMarkerRangeForPosition(tDblMarkerRange* pRange, double dPosition, bool bReverse);

private:
    static constexpr unsigned kAhead = 3; // frames that are read ahead for the interpolation

    // A range as the client sees it
    struct TSegment
    {
        double m_dStart = 0.0, m_dLength = 0.0;
        double End() const { return m_dStart + m_dLength; }
        // In whole frames, as the client sees them; a new pitch leaves fractions
        bool Has(double d) const { return d >= std::floor(m_dStart) && d < std::floor(End()); }
    };
    bool IsJump(double dPosition) const;
    bool GoesOn(tMarkerRange const& range, double dPosition) const;
    void EnterRange(tMarkerRange range, double dPosition);
    double NoteFactor(tMarkerRange const& range) const { return m_bFollowsNotes ? range.TimeModFactor() : 1.0; }
    double SegmentLength(tMarkerRange const& range, double& dCarry) const;
    double ClientPosition(double dPosition) const;
    double CurrentPosition() const { return double(m_iRead) - (m_bFilled ? double(kAhead) : 0.0); }
    void Clear(float** ppOut, unsigned uFrom, unsigned uTo) const;
    void Render(double dRatio, unsigned uFrames, float** ppOut, unsigned uAt);

    const unsigned m_uChannels, m_uMaxRequest;
    CSFResamplerClient* const m_pClient;
    WarpMarkerProvider* m_pProvider = nullptr;

    // Of each channel: the frame before the present one, the present one, and those ahead
    std::vector<CAlignedBuffer<float>> m_vHistory;
    bool m_bFollowsNotes = true;
    bool m_bReverse = false; // the map is played backwards, also where the client looks ahead
    bool m_bFilled = false;  // false: only the first frame of the history is valid
    std::vector<float*> m_vpScratch;
    CAlignedBuffer<int> m_Index; // of each frame of a block: where it lies in the history
    CAlignedBuffer<float> m_Fraction;

    CWarpMarkerChecker m_Checker;
    tMarkerRange m_Range; // the current one
    TSegment m_Segment;
    double m_dCarry = 0.0; // the fraction of a frame that rounding has cut from the last segment
    struct
    {
        tMarkerRange m_Range;
        TSegment m_Segment;
        double m_dCarry = 0.0;
    } m_Ahead; // the same for the range that the client has looked at last, because it mostly asks for the next one
    double m_dFactor = 1.0, m_dTarget = 1.0;
    double m_dNoteFactor = 1.0; // of the current range
    double m_dPhase = 0.0;      // between two client frames
    int64_t m_iRead = 0;        // the next frame to ask for
};
}

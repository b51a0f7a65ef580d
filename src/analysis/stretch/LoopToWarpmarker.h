#pragma once
#include "analysis/stretch/WarpMarkers.h"
#include "platform/BoundedList.h"
#include <memory>

inline namespace vxdsp {

class FileData;

// The time map of a loop file that plays at a tempo: each part between two of its transients is stretched by one
// factor. A new tempo takes effect at the next transient, without a jump in the loop.
class CQuillonLoopToWarpmarker : public WarpMarkerProvider
{
public:
    CQuillonLoopToWarpmarker() { Reset(); }
    bool setFiledata(FileData* pFile, double dFs); // a std::shared_ptr has to own it; false: null, or the current file
    void setTempo(double dTempo);                  // beats per minute; 0: as recorded
    void SetStretchFactor(double dFactor);         // in place of the tempo
    double TotalStretchFactor() const { return m_dStretch; } // frames of the output for each one of the file
    void Reset();                                            // positions start at the loop's start again
    long FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool bReverse) override;

private:
    struct TPart // a part of the output with one factor
    {
        double m_dStretch = 1.0;
        double m_dWarp = 0.0; // its start, with fractions of frames: many new tempos don't add up to a delay
        int64_t m_iOriginal = 0;
    };

    void TakeStretchFactor();

    std::shared_ptr<FileData> m_pFile;
    double m_dTempo = 0.0, m_dFactor = 0.0; // m_dFactor replaces the tempo, unless it is 0
    double m_dRateRatio = 1.0;              // frames of the output's rate for each one of the file's
    double m_dStretch = 1.0;                // of the newest part
    TBoundedList<TPart, 8> m_Parts;         // in order: engines look ahead, and then ask for what comes before
    tMarkerRange m_Last;                    // the range that was asked for last
    double m_dLastEnd = 0.0;                // its end in the output
};
}

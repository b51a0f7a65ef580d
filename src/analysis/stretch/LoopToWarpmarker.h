#pragma once
#include "analysis/stretch/WarpMarkers.h"
#include "platform/BoundedList.h"
#include <memory>

class FileData;

// The map of a loop file that plays at a tempo: what lies between two of its transients is stretched by one factor. A
// new tempo counts from the next transient on, where the loop goes on.
class CQuillonLoopToWarpmarker : public WarpMarkerProvider
{
public:
    CQuillonLoopToWarpmarker() { Reset(); }
    bool setFiledata(FileData* pFile, double dFs); // which a std::shared_ptr owns; false when it is the one at hand
    void setTempo(double dTempo);                  // beats per minute; 0: as recorded
    void SetStretchFactor(double dFactor);         // in place of the tempo
    double TotalStretchFactor() const { return m_dStretch; } // frames of the output for each one of the file
    void Reset();                                            // positions begin again
    long FillRangesForPosition(tMarkerRange* pRange, double dPosition, bool bReverse) override;

private:
    struct TPart // of the output, from a position on
    {
        double m_dStretch = 1.0;
        double m_dWarp = 0.0; // where it begins, with parts of frames: many new tempos don't add up to a delay
        int64_t m_iOriginal = 0;
    };

    void TakeStretchFactor();

    std::shared_ptr<FileData> m_pFile;
    double m_dTempo = 0.0, m_dFactor = 0.0; // which goes before the tempo, if it isn't 0
    double m_dRateRatio = 1.0;              // frames of the output's rate for each one of the file's
    double m_dStretch = 1.0;                // of the newest part
    TBoundedList<TPart, 8> m_Parts;         // in order: engines look ahead, and then ask for what comes before
    tMarkerRange m_Last;                    // that was asked for
    double m_dLastEnd = 0.0;                // in the output
};

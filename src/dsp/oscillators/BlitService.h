#pragma once

inline namespace vxdsp {

// Tables of band-limited impulses and steps: what an event looks like on a grid of iLength samples when it happened a
// fraction of a sample before a grid point. One row per fraction, iPhases rows of iLength taps, built once and kept for
// the life of the process. iPhases has to be odd, iLength even; otherwise the answer is null. Not for the audio thread.
//
// With bForward, row 0 is centred on tap iLength / 2 and the last one on the tap before: the row for an event d samples
// ago is d * (iPhases - 1). Without it the rows run the other way.
class CBlitService
{
public:
    static const float* BlitTable(int iPhases, int iLength, bool bForward); // an impulse; each row adds up to 1
    static const float* BlepTable(int iPhases, int iLength, bool bForward); // a step from 0 to 1
    // The band-limited step minus a plain jump at tap iLength / 2 - 1
    static const float* BlepResidualRisingTable(int iPhases, int iLength, bool bForward);
    static const float* BlepResidualFallingTable(int iPhases, int iLength, bool bForward);

    static void PrintTable(const float* pTable, int iRows, int iColumns);
};
}

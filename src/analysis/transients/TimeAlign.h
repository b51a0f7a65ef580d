#pragma once
#include <utility>
#include <vector>

inline namespace vxdsp {

class CFloatMatrix;
class VXDSPTransientService;

// Aligns two recordings of the same material in time. First ComputeTimeAlignmentFeatures makes a row for every 256
// samples at 44.1 kHz of each, with its spectral envelope, how that moves, and onsets. Then ComputeTimeAlignment finds
// the path through both on which they are most alike. Times run from 0 at the start of a recording to 1 at its end.
class CTimeAlign
{
public:
    using TMapping = std::vector<std::pair<float, float>>; // time in A, time in B, both rising

    // The logarithm of the energy and 13 cepstral values a row
    static void ComputeMfccs(float* pSound, int iFrames, float fFs, CFloatMatrix& mfccs);
    // transients has analysed the same sound. Another thread may set bCancel: then there are no rows.
    static void ComputeTimeAlignmentFeatures(bool& bCancel, float* pSound, int iFrames, float fFs,
                                             VXDSPTransientService& transients, CFloatMatrix& features);

    // fFsA, fFsB: sample rates of the services. mapping: at most iMaxPoints points, but at least 2
    static void ComputeTimeAlignment(bool&, CFloatMatrix const& a, CFloatMatrix const& b,
                                     VXDSPTransientService& transientsA, VXDSPTransientService& transientsB, float fFsA,
                                     float fFsB, int iMaxPoints, TMapping& mapping);

    // Drops points whose distance to the line between the remaining ones is at most dTolerance
    static TMapping SimplifyMapping(TMapping const& mapping, double dTolerance);

private:
    struct TRecording;
    static float MaxTimeDiff(TRecording const& a, TRecording const& b);
    static TMapping FindPath(CFloatMatrix const& a, CFloatMatrix const& b, float fBand, float fSlope);
};
}

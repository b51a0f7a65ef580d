/*
 * Turns a recording into the matrix that time alignment compares: 30 columns a row, with 14 for
 * the envelope, 14 for its slopes, one for prediction errors and one for onsets. The sound is
 * first brought to 44.1 kHz, so a row spans the same time at every rate; the onsets come from
 * positions at the original rate. The prediction errors set the number of rows, and ComputeMfccs
 * fills those it reaches. Slopes need the raw envelope, so the scaling of the columns comes last.
 */
#include "analysis/pitch/FrameTransform.h"
#include "analysis/transients/TimeAlign.h"
#include "analysis/transients/TransientService.h"
#include "dsp/blocks/SimpleBufferFiller.h"
#include "dsp/spectral/FloatMatrix.h"
#include "dsp/spectral/LSPFormants.h"
#include "platform/AudioConverter.h"
#include <cmath>

inline namespace vxdsp {

static constexpr float kRate = 44100.0f;
static constexpr long kFrame = 1024, kHop = 256, kOrder = 10;
static constexpr int kBands = 32, kCepstra = 13, kEnvelope = kCepstra + 1, kColumns = 2 * kEnvelope + 2;
namespace {
enum EColumn { kSlopes = kEnvelope, kPredictionError = 2 * kEnvelope, kOnsets };
} // namespace
static constexpr float kLeast = 6e-9f; // smaller values are raised to it before their logarithm is taken

static std::vector<float> AtAnalysisRate(float const* pSound, int iFrames, float fFs)
{
    if (fFs == kRate)
        return { pSound, pSound + iFrames };
    std::vector<float> v(size_t(std::ceil(float(iFrames) * kRate / fFs)));
    ConvertRate(pSound, iFrames, double(fFs), v.data(), long(v.size()), double(kRate), kConverterComplexityBest);
    return v;
}

// ---- The spectral envelope

namespace {
// Triangular bands that overlap by half, equally wide on the ERB-rate scale of hearing
class CEarBands
{
public:
    CEarBands()
    {
        // Band b reaches from place b to b + 2 with its centre at b + 1, so 33 widths hold 32
        // bands.
        const double dWidth = EarScale(0.5 * double(kRate)) / (kBands + 1);
        for (int k = 1; k < kFrame / 2 - 1; ++k) {
            const double dPlace = EarScale(double(k) * double(kRate) / kFrame) / dWidth;
            // A bin at place 3.25 counts 1.5 in band 2 and 0.5 in band 3. Bins 0 and 511 keep the
            // weight 0.
            for (int b = 0; b < kBands; ++b)
                m_aWeights[b][k] = float(2.0 * std::max(0.0, 1.0 - std::abs(dPlace - b - 1)));
        }
        // A cosine transform with orthonormal rows: 0.25 is the square root of 2 / kBands for 32
        // bands and has to change with kBands.
        for (int q = 0; q < kCepstra; ++q)
            for (int b = 0; b < kBands; ++b)
                m_aCosine[q][b] = (q ? 0.25 : std::sqrt(1.0 / kBands)) * std::cos(M_PI * q * (b + 0.5) / kBands);
    }
    // Writes a row: the energy and the cepstrum, from the magnitudes of a frame's bins
    void Compute(float const* pMagnitudes, double* pRow) const
    {
        const float fEnergy = Vec::SumSquares(pMagnitudes + 1, kFrame / 2 - 1) / float(kFrame / 2);
        pRow[0] = std::log(double(std::max(fEnergy, kLeast)));
        double aLevels[kBands];
        for (int b = 0; b < kBands; ++b)
            aLevels[b] = std::log(double(std::max(Vec::Dot(m_aWeights[b], pMagnitudes, kFrame / 2), kLeast)));
        for (int q = 0; q < kCepstra; ++q)
            pRow[1 + q] = Vec::Dot(m_aCosine[q], aLevels, kBands);
    }

private:
    // How many equivalent rectangular bandwidths lie below dHz, after Moore and Glasberg (1983)
    static double EarScale(double dHz) { return 11.17268 * std::log(1.0 + 46.06538 * dHz / (dHz + 14678.49)); }
    float m_aWeights[kBands][kFrame / 2] = {};
    double m_aCosine[kCepstra][kBands];
};
} // namespace

void CTimeAlign::ComputeMfccs(float* pSound, int iFrames, float fFs, CFloatMatrix& mfccs)
{
    static const CEarBands s_Bands;
    const std::vector<float> vSound = AtAnalysisRate(pSound, iFrames, fFs);
    // Only whole frames count: 1024 samples give one row, 2048 give five. Without the test for
    // short sounds the unsigned difference could wrap around.
    const size_t uRows = vSound.size() < size_t(kFrame) ? 0 : (vSound.size() - (kFrame - kHop)) / kHop;
    mfccs = CFloatMatrix(uRows, kEnvelope);
    CFrameTransform transform;
    transform.SetOrder(kOrder);
    float aWindow[kFrame], aFrame[kFrame];
    Vec::Hamming(aWindow, kFrame, true);
    Vec::Scale(aWindow, 0.5f, aWindow, kFrame); // the transform doubles
    for (size_t r = 0; r < uRows; ++r) {
        Vec::Mul(vSound.data() + r * kHop, aWindow, aFrame, kFrame);
        transform.Forward(aFrame, kFrame);
        transform.MakePowers();
        Vec::Sqrt(transform.m_Bins.re, transform.m_Bins.re, kFrame / 2);
        // Compute writes all 14 values of the row from this address on, so a row has to be
        // contiguous.
        s_Bands.Compute(transform.m_Bins.re, &mfccs(r, 0));
    }
}

// ---- All features

// Transients go to the first row that has them in its first 384 samples, at 44.1 kHz
static void AddOnsets(CTransients const& transients, float fFs, CFloatMatrix& features)
{
    const long lFirst = long(fFs * 0.008707482f), lStep = long(fFs * (256.0f / 44100.0f));
    auto transient = transients.begin();
    // The iterator doesn't go back, so the list has to be in order of position. Several transients
    // in one row add up, and those behind the last row are left out.
    for (long r = 0; r < long(features.m_uNumRows); ++r)
        for (; transient != transients.end() && transient->m_llPosition < lFirst + r * lStep; ++transient)
            features((unsigned long)(r), kOnsets) += double(std::pow(transient->m_fStrength, 0.2f));
}

// Slope of a regression line through nine rows: 60 is twice 1 + 4 + 9 + 16, so a value that grows
// by 1 a row gives 1. The first and last four rows lack neighbours and are not touched.
static void AddSlopes(CFloatMatrix& features)
{
    constexpr unsigned long kReach = 4;
    for (unsigned long r = kReach; r + kReach < features.m_uNumRows; ++r)
        for (unsigned long c = 0; c < kEnvelope; ++c)
            for (unsigned long k = 1; k <= kReach; ++k)
                features(r, kSlopes + c) += double(k) / 60.0 * (features(r + k, c) - features(r - k, c));
}

// Scales every column by its deviation or range, and by the column's weight
static void Normalise(CFloatMatrix& features)
{
    const unsigned long uRows = features.m_uNumRows;
    for (unsigned long c = 0; c < kColumns; ++c) {
        // The weight falls from 1 for the energy to 0.51 for the last cepstral value, and alike
        // for the slopes.
        const double dWeight = c < kPredictionError ? std::pow(0.95, double(c % kEnvelope)) : 4.0;
        const CFloatMatrix column = features.GetCol(c);
        double dFrom, dScale, dOffset = 0.0;
        if (c < kEnvelope) {
            const double dDeviation = CFloatMatrix::StdDev(column);
            dFrom = CFloatMatrix::Mean(column);
            // A constant column has no deviation to divide by; it becomes 0.5 throughout.
            dScale = dDeviation < 1e-7 ? 1.0 : dWeight / dDeviation;
            dOffset = 0.5;
        } else {
            const auto [least, most] = std::minmax_element(column.m_vData.begin(), column.m_vData.end());
            dFrom = *least;
            dScale = *most > *least ? dWeight / (*most - *least) : dWeight;
        }
        for (unsigned long r = 0; r < uRows; ++r)
            features(r, c) = (features(r, c) - dFrom) * dScale + dOffset;
    }
}

void CTimeAlign::ComputeTimeAlignmentFeatures(bool& bCancel, float* pSound, int iFrames, float fFs,
                                              VXDSPTransientService& transients, CFloatMatrix& features)
{
    static constexpr float kPreEmphasis = 0.97f;
    static constexpr unsigned long kPredictionOrder = 58;
    std::vector<float> vSound = AtAnalysisRate(pSound, iFrames, fFs);
    // Runs backwards, so that the sample before is still the unfiltered one.
    for (size_t u = vSound.size(); u-- > 1;)
        vSound[u] -= kPreEmphasis * vSound[u - 1];
    const std::vector<double> vErrors =
        CLSPFormants::PredictionErrors(bCancel, vSound.data(), vSound.size(), kHop, kFrame, kPredictionOrder);
    CFloatMatrix mfccs;
    // Takes pSound again, as vSound has been filtered by now.
    ComputeMfccs(pSound, iFrames, fFs, mfccs);

    features = CFloatMatrix(vErrors.size(), kColumns);
    for (unsigned long r = 0; r < features.m_uNumRows; ++r) {
        for (unsigned long c = 0; c < kEnvelope && r < mfccs.m_uNumRows; ++c)
            features(r, c) = mfccs(r, c);
        features(r, kPredictionError) = double(30.0f * float(vErrors[r]));
    }
    // Normalise reads the least and greatest value of a column, which an empty matrix doesn't
    // have.
    if (features.m_uNumRows == 0)
        return;
    AddOnsets(*transients.GetListPointer(), fFs, features);
    AddSlopes(features);
    Normalise(features);
}
}

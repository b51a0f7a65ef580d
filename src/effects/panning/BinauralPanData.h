#pragma once
#include "dsp/spectral/LibFFT.h"
#include "effects/panning/SpatialPosition.h"
#include "platform/AlignedBuffer.h"
#include <memory>
#include <vector>

inline namespace vxdsp {

enum EEar : int { kLeftEar, kRightEar };

// The measured responses of both ears to sound from all around: one for each ear and direction, at one sample rate.
// They are read once and shared by all effects at that rate.
class CEarMeasurements
{
public:
    struct TSpectrum // of one ear: m_lBins complex numbers; the first imaginary part is the value at Nyquist
    {
        float const *m_pRe, *m_pIm, *m_pMagnitudes;
    };

    // Throws std::runtime_error when the library's file is missing or damaged
    static std::shared_ptr<CEarMeasurements const> ForRate(float fFs);

    // Rows are elevations from below, columns azimuths clockwise from the front
    TSpectrum At(long lRow, long lColumn, EEar eEar) const;
    float RowOf(float fElevation) const; // may lie between two rows or outside of them
    float ColumnOf(float fAzimuth) const { return fAzimuth / 360.0f * float(m_lColumns); }
    float ElevationOf(long lRow) const { return m_fLowest + m_fStep * float(lRow); }

    float m_fFs = 0.0f;
    long m_lRows = 0, m_lColumns = 0;
    float m_fDistance = 0.0f; // between the head and the measured sources, in metres
    long m_lLength = 0;       // frames of every response
    unsigned m_uOrder = 0;    // of the transforms, 2^order samples
    long m_lBins = 0;

private:
    bool Read(std::vector<unsigned char> const& vFile);
    bool FillGaps(std::vector<int> const& viRecords);

    float m_fLowest = 0.0f, m_fStep = 0.0f; // elevations in degrees
    std::vector<size_t> m_vuRecords;        // by rows, then columns
    std::vector<float> m_vSpectra;          // by records, then ears: real, imaginary, magnitudes
};

// Interpolates the responses for any direction. Nothing allocates after construction; one thread at a time.
class CBinauralPanData
{
public:
    explicit CBinauralPanData(float fFs);

    CEarMeasurements const& Measured() const { return *m_pMeasured; }
    // Writes m_lLength frames to pOut: the response, delayed by fDelay frames
    void CalcInterpolatedIR(SpatialPosition::Polar const& direction, float fDelay, EEar eEar, float* pOut);

private:
    std::shared_ptr<CEarMeasurements const> m_pMeasured;
    CLibFFT m_FFT;
    CAlignedBuffer<float> m_Re, m_Im, m_Magnitudes;
};
}

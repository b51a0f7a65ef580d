#pragma once

inline namespace vxdsp {

// A source of harmonic spectra, from which wavetables are built. Levels are factors of the harmonics 1, 2, 3 ... of a
// cycle.
class CRovuDuviData
{
public:
    virtual ~CRovuDuviData() = default;
    virtual int GetNumSpectra() const = 0;
    virtual int GetNumHarmonics(int iSpectrum) const = 0;
    // Copies up to iCount levels and answers how many; the rest of pLevels is filled with zeros
    virtual int GetHarmonicLevels(int iSpectrum, int iCount, float* pLevels) const = 0;
};

// Spectra of equal length in one array, which the caller keeps alive
class CRovuDuviDataSimple : public CRovuDuviData
{
public:
    CRovuDuviDataSimple(const float* pSpectra, int iSpectra, int iHarmonics)
        : m_pSpectra(pSpectra), m_iSpectra(iSpectra), m_iHarmonics(iHarmonics)
    {}
    int GetNumSpectra() const override { return m_iSpectra; }
    int GetNumHarmonics(int) const override { return m_iHarmonics; }
    int GetHarmonicLevels(int iSpectrum, int iCount, float* pLevels) const override;

private:
    const float* m_pSpectra;
    int m_iSpectra, m_iHarmonics;
};
}

#pragma once
#include "dsp/oscillators/RovuDuviData.h"
#include "platform/Collections.h"
#include <string>
#include <vector>

inline namespace vxdsp {

// The spectra of a wavetable, with the values that decide which of them are kept
class CHarmonicSpectra final : public CRovuDuviData
{
public:
    struct TSpectrum
    {
        std::vector<float> m_vLevels;
        float m_fInharmonicity = -1.0f;
        float m_fChange = 1.0f; // from the spectrum before
    };

    CHarmonicSpectra(); // with a new identity
    explicit CHarmonicSpectra(__KolxDictionary const* pStored);

    int GetNumSpectra() const override { return int(m_vSpectra.size()); }
    int GetNumHarmonics(int iSpectrum) const override;
    int GetHarmonicLevels(int iSpectrum, int iCount, float* pLevels) const override;

    void Add(TSpectrum spectrum) { m_vSpectra.push_back(std::move(spectrum)); }
    void Remove(int iSpectrum);
    // Both remove spectra until only iLeast are left; RemoveInharmonic only those above fLimit
    void RemoveInharmonic(int iLeast, float fLimit);
    void RemoveSimilar(int iLeast);
    // Keeps spectra whose change lies above the largest gap between the changes, and those above a share of their mean
    void KeepDistinct(int iLeast, float fShare);

    // Mean change of the harmonics that are in a or b. Each counts 0 if it is the same, nearly 1 if it comes or goes.
    static float Change(std::vector<float> const& a, std::vector<float> const& b);

    KolxRef<__KolxDictionary> Store() const;
    static bool IsStored(void const* p); // whether such a dictionary can be read
    static bool AreSame(void const* pStoredA, void const* pStoredB);

private:
    std::vector<TSpectrum> m_vSpectra;
    std::string m_sIdentity;
};
}

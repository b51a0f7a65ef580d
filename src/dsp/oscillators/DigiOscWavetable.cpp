/*
 * Turns harmonic spectra into sampled waves by adding up sines. The constructor settles how many
 * harmonics and levels all waves share and fills one table of sines. For each spectrum it then
 * reads the known levels, lets ExtendSpectrum supply the rest and stores the growing sum once per
 * level.
 */
#include "dsp/oscillators/DigiOscWavetable.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

const int CDigiOscWavetable::m_lHarmonics[kMaxLevels] = { 1,  2,  3,  4,   6,   8,   12,  16,  24,  32,
                                                          48, 64, 96, 128, 160, 192, 256, 320, 384, 512 };

CDigiOscWavetable::CDigiOscWavetable(const CRovuDuviData* pData, int iOrder, int iHarmonicLimit)
    : m_iOrder(iOrder), m_vWaves(size_t(std::max(pData->GetNumSpectra(), 0)))
{
    int iHarmonics = iHarmonicLimit;
    if (iHarmonics < 1)
        for (int w = 0; w < NumWaves(); ++w)
            iHarmonics = std::max(iHarmonics, pData->GetNumHarmonics(w));
    iHarmonics = std::clamp(iHarmonics, 0, kMaxHarmonics);
    // The last entry equals kMaxHarmonics, so this ends inside the table. 100 harmonics give 14
    // levels; the last one could hold 128 but gets 100.
    while (m_lHarmonics[m_iLevels - 1] < iHarmonics)
        ++m_iLevels;

    const size_t uSamples = size_t(1) << iOrder;
    const size_t uHarmonics = size_t(iHarmonics);
    CAlignedBuffer<float> vSines(uHarmonics * uSamples), vLevels(uHarmonics), vSum(uSamples);
    // The mask wraps only because a cycle is a power of two long: with 2048 samples, harmonic 3
    // finds its sample 1000 at 3000 & 2047 = 952 of the first sine.
    for (size_t n = 0; n < uHarmonics; ++n)
        for (size_t i = 0; i < uSamples; ++i) // the first sine has all values that the others need
            vSines[n * uSamples + i] =
                n ? vSines[(n + 1) * i & (uSamples - 1)] : float(std::sin(2.0 * M_PI * double(i) / double(uSamples)));

    for (int w = 0; w < NumWaves(); ++w) {
        const int iKnown = std::min(pData->GetNumHarmonics(w), iHarmonics);
        vLevels.Clear();
        pData->GetHarmonicLevels(w, iKnown, vLevels.data());
        ExtendSpectrum(vLevels.data(), iKnown, iHarmonics);
        m_vWaves[w].Allocate(size_t(m_iLevels) * uSamples);
        vSum.Clear();
        // Runs on through the levels, so that each one adds only its new harmonics to the sum.
        int n = 0;
        for (int l = 0; l < m_iLevels; ++l) {
            for (; n < std::min(m_lHarmonics[l], iHarmonics); ++n)
                if (vLevels[n] != 0.0f)
                    Vec::ScaleAdd(&vSines[size_t(n) * uSamples], vLevels[n], vSum.data(), vSum.data(), uSamples);
            Vec::Copy(vSum.data(), m_vWaves[w].data() + size_t(l) * uSamples, uSamples);
        }
    }
}

void CDigiOscWavetable::ExtendSpectrum(float* pLevels, int iKnown, int iWanted)
{
    if (iWanted <= iKnown)
        return;
    Vec::Clear(pLevels + iKnown, Vec::TLen(iWanted - iKnown));
    if (iKnown < 22) // too short to tell how the spectrum goes on
        return;
    const int iHalf = iKnown / 2, iTop = std::min(iKnown / 10, 10);
    const float fHalf = Vec::MaxMagnitude(pLevels + iKnown - iHalf, Vec::TLen(iHalf));
    const float fTop = Vec::MaxMagnitude(pLevels + iKnown - iTop, Vec::TLen(iTop));
    const float fFall = fHalf > 0.0f ? fTop / fHalf : 0.0f;
    // Beyond iKnown + iHalf this reads what it has just written, so the fall multiplies. With 40
    // known levels that peak at 0.2 in the top 20 and at 0.1 in the top 4, levels 40 to 59 are
    // copies at a half and 60 to 79 at a quarter.
    for (int n = iKnown; n < iWanted; ++n)
        pLevels[n] = pLevels[n - iHalf] * fFall;
}

void CDigiOscWavetable::TickleMemory()
{
    for (const auto& vWave : m_vWaves)
        TickleMemoryRange(vWave.data(), vWave.size() * sizeof(float));
}
}

/*
 * Turns the settings of a band into biquad sections, and these into magnitudes. SectionsOfEQBand
 * chooses the filters; the static Multiply designs them for a sample rate and multiplies their
 * responses into an array. EQMagnitude does this for one frequency and CEQGrid for a whole table,
 * so an array that starts at 1 can collect several bands.
 */
#include "effects/eq/channel/EQBands.h"
#include <cmath>

inline namespace vxdsp {

TEQSections SectionsOfEQBand(long lBand, TEQBand const& band)
{
    TEQSections sections;
    if (!band.m_bOn)
        return sections;
    if (!IsEQCut(lBand)) {
        sections.m_lCount = 1;
        TBiquadParams& section = sections.m_aParams[0];
        section.m_lType = IsEQPeak(lBand) ? eBQPeak : lBand == kEQLowShelf ? eBQLowShelf2 : eBQHighShelf2;
        section.m_dFreq = band.m_fHz;
        section.m_dQ = band.m_fQ;
        section.m_dGaindB = band.m_fGain;
        return sections;
    }
    const bool bLowPass = lBand == kEQHighCut;
    const int iOrder = int(band.m_fGain);
    TButterworthSection shape;
    // Sections count from 1, and the loop ends when the order has no more of them or m_aParams is
    // full.
    for (int s = 1; s <= TEQSections::kMost && MorphedButterworth(band.m_fQ, iOrder, s, shape); ++s) {
        TBiquadParams& section = sections.m_aParams[sections.m_lCount++];
        section.m_dFreq = band.m_fHz;
        if (shape.m_bFirstOrder) {
            section.m_lType = bLowPass ? eBQLowPass1 : eBQHighPass1;
            section.m_dFreq *= shape.FrequencyScale(bLowPass);
        } else {
            section.m_lType = bLowPass ? eBQLowPass : eBQHighPass;
            section.m_Proto = shape.m_Proto;
        }
    }
    return sections;
}

// Multiplies by the magnitudes of a band, at the frequencies of a sine table
static void Multiply(long lBand, TEQBand const& band, double dFs, double const* pSines, float* pMagnitudes, long lCount)
{
    if (!band.IsHeard())
        return;
    TEQSections sections = SectionsOfEQBand(lBand, band);
    for (long s = 0; s < sections.m_lCount; ++s) {
        // The design takes frequencies as a fraction of the sample rate: 1000 Hz at 48000 becomes
        // about 0.0208.
        sections.m_aParams[s].m_dFreq /= dFs;
        ApplyMagnitude(DesignBiquad(sections.m_aParams[s]), pSines, pMagnitudes, pMagnitudes, lCount);
    }
}

float EQMagnitude(long lBand, TEQBand const& band, double dFs, float fHz)
{
    // The sine table holds four values for each frequency, as in CEQGrid.
    double aSines[4];
    float fMagnitude = 1.0f;
    FillSineTable(dFs, &fHz, 1, aSines);
    Multiply(lBand, band, dFs, aSines, &fMagnitude, 1);
    return fMagnitude;
}

// The size is read from the member, since the parameter has been moved from; m_vFreqs must
// therefore stay declared before m_vSines.
CEQGrid::CEQGrid(std::vector<float> vFreqs, double dFs) : m_vFreqs(std::move(vFreqs)), m_vSines(4 * m_vFreqs.size())
{
    SetRate(dFs);
}

void CEQGrid::SetRate(double dFs)
{
    // m_dFs starts at 0, so the constructor's call fills the table for any real rate.
    if (dFs != m_dFs)
        FillSineTable(dFs, Freqs(), Count(), m_vSines.data());
    m_dFs = dFs;
}

void CEQGrid::Multiply(long lBand, TEQBand const& band, float* pMagnitudes) const
{
    ::Multiply(lBand, band, m_dFs, m_vSines.data(), pMagnitudes, Count());
}
}

/*
 * Colours a guitar note with twelve peak filters placed at multiples of its pitch. SetNoteInfo
 * chooses their gains from the layer, the key and a random part, the same for all channels, and
 * Process runs them over each block. The spread given to Process is stored and scales the random
 * part only when the next note is set.
 */
#include "instruments/sampler/GuitarSamplerFilter.h"
#include "dsp/Units.h"
#include "platform/Random.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr int kBands = 12;

GuitarSamplerFilter::GuitarSamplerFilter(unsigned uChannels, CProcData& procData)
    : ContentControlledFilter(uChannels), m_Random(std::max(PlatformRandom32() % 2147483647u, 1u)),
      m_ProcData(procData), m_Bands(int(uChannels), kBands, procData, false, false)
{
    for (int i = 0; i < kBands; ++i) {
        m_Bands.SetType(-1, i, eBQPeak, false);
        m_Bands.SetActive(-1, i, true, true);
    }
}

void GuitarSamplerFilter::SetNoteInfo(unsigned char uLayer, unsigned char uKey, unsigned char, unsigned char)
{
    struct TBand
    {
        double m_dPartial, m_dQ, m_dSpread, m_dTilt;
    };
    // Layers from 12 up count as 12. From layer 0 to 12 dLow falls from 3 to -1, while dHigh
    // starts at -2, dips to nearly -10 around layer 5 and rises to 8.
    const double dLayer = double(std::min<int>(uLayer, 12)) / 12.0, dMiddle = 10.0 * dLayer - 4.0,
                 dLow = 3.0 - 4.0 * dLayer, dHigh = 0.5 * dMiddle * dMiddle - 10.0;
    const TBand aBands[kBands] = {
        { 1.0, 100.0, 0.4, dLow },
        { 2.0, 100.0, 0.4, dLow },
        { 3.0, 100.0, 0.4, 0.0 },
        { 4.0, 100.0, 0.4, 12.0 * dLayer - 9.0 },
        { 6.5, 2.0, 0.48, 8.0 * dLayer - 6.0 },
        { 10.5, 4.5, 0.48, 10.0 * dLayer - 7.5 },
        { 14.5, 6.6, 0.48, 10.0 * dLayer - 7.5 },
        { 18.5, 9.1, 0.48, 13.0 * dLayer - 9.75 },
        { 13.0, 4.0, 0.4, dHigh },
        { 21.0, 4.0, 0.4, dHigh },
        { 29.0, 4.0, 0.4, dHigh },
        { 37.0, 4.0, 0.4, dHigh },
    };
    const double dNote = HzOfNote(double(uKey));
    for (int i = 0; i < kBands; ++i) {
        TBand const& band = aBands[i];
        // At full spread, a band with m_dSpread 0.4 varies by up to 48 * 0.4 * 0.5 = 9.6 dB either
        // way.
        const double dHertz = band.m_dPartial * dNote,
                     dGain = 48.0 * band.m_dSpread * m_adParameters[0] * (Random0_1() - 0.5) +
                             2.0 * m_adParameters[2] * band.m_dTilt;
        // Bands beyond Nyquist would all add up at the upper end
        const bool bFits = dHertz < 0.5 * double(m_ProcData.m_fFs);
        m_Bands.SetGaindB(-1, i, bFits ? float(dGain) : 0.0f, false);
        m_Bands.SetFrequency(-1, i, float(dHertz), false);
        m_Bands.SetQ(-1, i, float(band.m_dQ), 1.0f, true);
    }
}

void GuitarSamplerFilter::Process(double dSpread, long lFrames)
{
    m_adParameters[0] = dSpread;
    m_ProcData.BeginBlock(lFrames);
    for (unsigned c = 0; c < NumChannels(); ++c) {
        m_Bands.SetInput(long(c), InputForChannel(c));
        m_Bands.SetOutput(long(c), OutputForChannel(c));
    }
    m_Bands.Process();
}
}

/*
 * Builds the filters and the buffer with which sound passes at a higher rate in pieces of at most
 * 256 frames; all channels share m_High and so must take turns.
 */
#include "effects/analog/tube/TubeOversampling.h"
#include <stdexcept>

inline namespace vxdsp {

static constexpr long kPiece = 256; // frames that pass at once: they stay in the processor's cache

static CProcData MakeHighData(const CProcData& base, int iFactor)
{
    // Process divides by the factor and advances by pieces: with a piece of 0 frames its loop
    // would never end.
    if (base.m_lMaxFrames <= 0 || iFactor < 1)
        throw std::invalid_argument("CTubeOversampling: no frames or no factor");
    return CProcData(std::min(long(base.m_lMaxFrames), kPiece) * iFactor, base.m_fFs * float(iFactor),
                     long(base.m_lControlBlockSize));
}

CTubeOversampling::CTubeOversampling(CProcData& procData, long lChannels, int iFactor, int iSizeExponent)
    : m_Data(procData), m_iFactor(iFactor), m_iSizeExponent(iSizeExponent), m_HighData(MakeHighData(procData, iFactor)),
      m_High(size_t(m_HighData.m_lMaxFrames)), m_vChannels(size_t(lChannels))
{
    // The samplers stay null, which tells Process to hand the owner's sound straight to the
    // callback.
    if (iFactor == 1)
        return;
    for (TChannel& channel : m_vChannels) {
        channel.m_pUp = std::make_unique<CUpSampler>(procData, m_HighData, nullptr, iSizeExponent, kSamplerCurve);
        channel.m_pDown = std::make_unique<CDownSampler>(m_HighData, procData, nullptr, iSizeExponent, kSamplerCurve);
        channel.m_pUp->SetOutput(0, m_High.data());
        channel.m_pDown->SetInput(0, m_High.data());
    }
}

void CTubeOversampling::Reset()
{
    for (TChannel& channel : m_vChannels)
        if (channel.m_pUp) {
            channel.m_pUp->Reset();
            channel.m_pDown->Reset();
        }
}
}

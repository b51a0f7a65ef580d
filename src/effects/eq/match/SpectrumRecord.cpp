// A record holds its tag and length, the numbers of channels and points, the frequencies, and each channel's levels in
// dB
#include "effects/eq/match/SpectrumRecord.h"
#include "framework/StoredSetting.h"

inline namespace vxdsp {

using M = CMatchEQFX;

void AddSpectrumRecord(CStoredSetting& setting, uint32_t uTag, M::CSpecData const& spectrum)
{
    // Each row, the frequencies or one channel's levels, is written as m_lPoints floats of 4
    // bytes.
    const size_t uBytes = 4 * size_t(spectrum.m_lPoints);
    setting.AddRecord(uTag);
    setting.AddInt32(int(spectrum.m_lChannels));
    setting.AddInt32(int(spectrum.m_lPoints));
    setting.Add(spectrum.m_vHz.data(), uBytes);
    for (long c = 0; c < spectrum.m_lChannels; ++c)
        setting.Add(spectrum.m_avSpectra[c].data(), uBytes);
}

std::unique_ptr<M::CSpecData> ReadSpectrumRecord(CChunkReader& reader, uint32_t uTag)
{
    if (!reader.FindChunk(uTag))
        return nullptr;
    const long lChannels = reader.ReadInt32(), lPoints = reader.ReadInt32();
    // A record holds one row of frequencies and one for each channel, hence lChannels + 1: with 2
    // channels and 1200 bytes left, up to 100 points pass. This comes before the buffers are
    // allocated, so a damaged length cannot ask for a huge one.
    if (lChannels < 1 || lChannels > M::kMaxChannels || lPoints < 1 ||
        lPoints > reader.GetBytesLeft() / (4 * (lChannels + 1)))
        return nullptr;
    const size_t uPoints = size_t(lPoints);
    std::vector<float> vHz(uPoints);
    reader.ReadFloatBuffer(vHz.data(), uPoints);
    // The levels start without data; the loop fills them in the order in which AddSpectrumRecord
    // wrote them.
    auto pSpectrum = std::make_unique<M::CSpecData>(lChannels, lPoints, vHz.data(), nullptr);
    for (long c = 0; c < lChannels; ++c)
        reader.ReadFloatBuffer(pSpectrum->m_avSpectra[c].data(), uPoints);
    return pSpectrum;
}
}

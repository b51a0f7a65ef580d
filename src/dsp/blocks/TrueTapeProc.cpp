/*
 * Sends each channel through a clipper into its output buffer, where the band-pass and then the
 * compressor go on in place. The clipper runs for all channels first, because the later stages
 * process their channels in one call. An unused block leaves the outputs untouched.
 */
#include "dsp/blocks/TrueTapeProc.h"
#include "dsp/Units.h"
#include <algorithm>

inline namespace vxdsp {

CTrueTapeProc::CTrueTapeProc(CProcData& procData, long lChannels, std::unique_ptr<CTapeCompressor> pCompressor)
    : CGen(procData), m_vIn(size_t(lChannels), m_pNullBuf), m_vOut(size_t(lChannels), m_pDummyBuf),
      m_pCompressor(std::move(pCompressor)), m_BandPass(int(lChannels), 1, procData, true, false)
{
    m_BandPass.SetType(-1, 0, eBQBandPass, false);
    SetBandpass(20.0f, 20000.0f);
}

void CTrueTapeProc::Reset()
{
    m_BandPass.Reset();
    if (m_pCompressor)
        m_pCompressor->Reset();
}

void CTrueTapeProc::SetDistScale(float fDB) { m_fClipLevel = GainFromDb(fDB); }

void CTrueTapeProc::SetBandpass(float fLowHz, float fHighHz)
{
    // The geometric mean lies midway between the limits in octaves: 20 and 20000 Hz give about 632
    // Hz. The width counts as at least 10 Hz, so equal limits don't divide by 0.
    const float fCentre = std::sqrt(fLowHz * fHighHz);
    m_BandPass.SetFrequency(-1, 0, fCentre, false);
    m_BandPass.SetQ(-1, 0, fCentre / std::max(std::abs(fHighHz - fLowHz), 10.0f), -3.0f, true);
}

void CTrueTapeProc::Process()
{
    if (!GetUsed())
        return;
    const float fLevel = m_fClipLevel, fInverse = 1.0f / fLevel;
    for (size_t c = 0; c < m_vIn.size(); ++c) {
        const float* pIn = m_vIn[c];
        float* pOut = m_vOut[c];
        for (long i = 0; i < m_pProcData.m_lFrames; ++i) {
            const float f = fInverse * pIn[i], u = f < -1.0f ? -1.0f : f > 1.0f ? 1.0f : f;
            // At u = 1 the curve reaches 1 with slope 0, so it meets the clamp without a corner.
            // Quiet input gains a factor of 1.5.
            pOut[i] = fLevel * u * (1.5f - 0.5f * u * u);
        }
        m_BandPass.SetInput(long(c), pOut);
        m_BandPass.SetOutput(long(c), pOut);
        if (m_pCompressor) {
            m_pCompressor->SetInput(long(c), pOut);
            m_pCompressor->SetOutput(long(c), pOut);
        }
    }
    m_BandPass.Process();
    if (m_pCompressor && !m_bBypass)
        m_pCompressor->Process();
}
}

/*
 * Runs sound through a chain of biquads, then a low cut and a high cut one after the other, and
 * last a master level, all in the output buffers. Set only stores targets for the cuts' shares and
 * the level; OnProcess glides towards them block by block, while Reset jumps there. Each
 * alternative shape is a filter of its own, so a change of shape fades one out and the other in.
 * GetResponse follows the same path for a list of frequencies.
 */
#include "effects/eq/simple/FatEQ.h"
#include "dsp/Units.h"
#include <utility>

inline namespace vxdsp {

static constexpr EBiquadType kTypes[] = { eBQLowShelf1,  eBQPeak,      eBQPeak,      eBQPeak,
                                          eBQHighShelf1, eBQLowShelf2, eBQHighShelf2 };
static constexpr int kNumTypes = int(std::size(kTypes));
static constexpr float kGlideMs = 20.0f;

CFatEQ::CFatEQ(float fFs, long lChannels)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L),
      m_Chain(int(lChannels), kNumTypes, m_ProcData, true, false), m_Level(CGlide::Frames(kGlideMs, fFs), 1.0f),
      m_vWet(size_t(lChannels), CAlignedBuffer<float>(size_t(kMaxFrames)))
{
    for (int b = 0; b < kNumTypes; ++b) {
        m_Chain.SetType(-1, b, kTypes[b], true);
        m_Chain.SetGlideTime(-1, b, kGlideMs);
    }
    m_aCuts[0].m_pPass = std::make_unique<CHighPass>(fFs, lChannels, lChannels);
    m_aCuts[1].m_pPass = std::make_unique<CLowPass>(fFs, lChannels, lChannels);
    for (TCut& cut : m_aCuts)
        cut.m_Share.SetLength(CGlide::Frames(kGlideMs, fFs));
    // These pointers go into the buffers of m_vWet, which must therefore not be resized later.
    for (auto& v : m_vWet)
        m_vpWet.push_back(v.data());
}

void CFatEQ::Set(const TSettings& settings)
{
    const auto shape = [this](int iBand, const TBand& band, bool bOn) {
        m_Chain.SetActive(-1, iBand, bOn, false);
        m_Chain.SetFrequency(-1, iBand, band.m_fHz, false);
        // Steeper shelves than this one would overshoot
        m_Chain.SetQ(-1, iBand, kTypes[iBand] == eBQPeak ? band.m_fQ : std::min(band.m_fQ, 2.5f), -3.0f, false);
        m_Chain.SetGaindB(-1, iBand, band.m_fGain, true);
    };
    for (int b = 0; b < kBands; ++b) {
        const TBand& band = settings.m_aBands[b];
        shape(b, band, band.m_bOn && !band.m_bOther);
        // The other shapes of bands 1 and 3 sit behind the five bands: 5 + 1 / 2 = 5 is the low
        // shelf, 5 + 3 / 2 = 6 the high shelf.
        if (b == 1 || b == 3)
            shape(kBands + b / 2, band, band.m_bOn && band.m_bOther);
    }
    // An outer band set to its other shape is off in the chain and on here. Its m_fQ is then the
    // order of the cut. The coefficients are set even while the cut is off, so they are current
    // when it fades in.
    for (int i = 0; i < 2; ++i) {
        const TBand& band = settings.m_aBands[kOuter[i]];
        m_aCuts[i].m_bOn = band.m_bOn && band.m_bOther;
        m_aCuts[i].m_pPass->Coefficients(band.m_fHz, band.m_fQ, 10.0f);
    }
    m_Level.Set(GainFromDb(settings.m_fLevel));
}

void CFatEQ::Reset()
{
    m_Chain.Reset();
    m_Level.Jump();
    for (TCut& cut : m_aCuts) {
        cut.m_Share.JumpTo(cut.m_bOn);
        cut.m_pPass->Reset();
    }
}

void CFatEQ::RunCut(TCut& cut, TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    const TRamp share = cut.m_Share.To(cut.m_bOn, lFrames);
    // exchange stores whether the cut rests in this block and returns whether it rested before. A
    // cut that wakes up is cleared first, or it would start with what it held when it went to
    // rest.
    if (std::exchange(cut.m_bRests, share.Is(0.0f)) && !cut.m_bRests)
        cut.m_pPass->Reset();
    if (cut.m_bRests)
        return;
    // The input is the output buffer, since the chain and the cut before have left their results
    // there. The filtered sound goes to m_vpWet, which keeps the unfiltered one intact for the
    // mix.
    TProcessInfo info(pInfo->m_lPosition, lFrames, pInfo->m_ppOutputs, m_vpWet.data(), nullptr);
    cut.m_pPass->Process(&info);
    for (long c = 0; c < m_lNumOutputs; ++c)
        share.Mix(pInfo->m_ppOutputs[c], m_vpWet[c], pInfo->m_ppOutputs[c], lFrames);
}

long CFatEQ::OnProcess(TProcessInfo* pInfo)
{
    Node_Processing(pInfo, m_ProcData, m_Chain);
    for (TCut& cut : m_aCuts)
        RunCut(cut, pInfo);
    const TRamp level = m_Level.Next(pInfo->m_lFrames);
    for (long c = 0; c < m_lNumOutputs && !level.Is(1.0f); ++c)
        level.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
    return pInfo->m_lFrames;
}

void CFatEQ::GetResponse(const float* pfHz, float* pfOut, long lCount)
{
    std::vector<double> vTable(size_t(4 * lCount));
    FillSineTable(double(m_fFs), pfHz, lCount, vTable.data());
    // The chain reads the table as doubles, the cuts read its first two values per frequency as
    // floats. The response stays a linear factor until the last loop, where the level is
    // multiplied in before the change to dB.
    std::vector<float> vSinCos(vTable.begin(), vTable.begin() + 2 * lCount);
    m_Chain.FrequencyResponse(nullptr, pfOut, vTable.data(), lCount);
    for (TCut& cut : m_aCuts)
        if (cut.m_bOn)
            cut.m_pPass->FrequencyResponse(pfOut, pfOut, vSinCos.data(), lCount);
    for (long i = 0; i < lCount; ++i)
        pfOut[i] = DbFromGain(m_Level.Target() * pfOut[i]);
}
}

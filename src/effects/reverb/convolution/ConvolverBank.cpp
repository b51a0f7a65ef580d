/*
 * Convolves all inputs with one response and mixes the results into the outputs. The constructor
 * sorts the response's paths by source, and AddCell makes one convolver for each source. Process
 * sends each source through Convolve, where it is downsampled if needed, and the convolvers play
 * into shared buses. The buses are then upsampled and either copied to the outputs or decoded from
 * four sound field components. Buses must exist before cells, because the convolvers are given
 * pointers to the buses' buffers.
 */
#include "effects/reverb/convolution/ConvolverBank.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <map>
#include <new>

inline namespace vxdsp {

static constexpr long kSamplerOrder = 7, kConvolverLatency = 128;

// Frames at the outer rate. The convolver's latency is counted at the inner rate, so it is
// multiplied by the divisor: 128 for 1, and 256 plus both samplers for 2. The samplers are built
// once, at a ratio of 2:1, just to ask for their latency.
long CConvolverBank::LatencyAt(long lDivisor)
{
    static const long s_lSamplers = [] {
        CProcData high(64, 2.0f, 1L), low(64, 1.0f, 1L);
        return CDownSampler(high, low, nullptr, kSamplerOrder, kSamplerSteep).GetLatency() +
               CUpSampler(low, high, nullptr, kSamplerOrder, kSamplerSteep).GetLatency();
    }();
    return lDivisor * kConvolverLatency + (lDivisor > 1 ? s_lSamplers : 0);
}

CConvolverBank::CConvolverBank(TResponse const& response, TReverbSpeakers const& speakers, float fFs, long lDivisor)
    : m_lInputs(speakers.Inputs()), m_lDivisor(lDivisor), m_lSumDelay(response.m_bPerSource ? response.m_lSplit : 0),
      m_fSumGain(response.m_fSumGain), m_OuterData(kMaxFrames, fFs, 1L),
      m_InnerData(kMaxFrames, fFs / float(lDivisor), 1L), m_vDecoders(response.m_vDecoders), m_Sum(kMaxFrames),
      m_SumDelay(m_lSumDelay + kMaxFrames, m_lSumDelay)
{
    // A sound field always needs four buses, however many outputs it is decoded to.
    for (long b = m_vDecoders.empty() ? speakers.Outputs() : 4; b > 0; --b) {
        TBus& bus = m_vBuses.emplace_back();
        bus.m_Inner.Allocate(kMaxFrames);
        if (lDivisor > 1) {
            bus.m_Outer.Allocate(kMaxFrames);
            bus.m_pUp = std::make_unique<CUpSampler>(m_InnerData, m_OuterData, nullptr, kSamplerOrder, kSamplerSteep);
            bus.m_pUp->SetInput(0, bus.m_Inner.data());
            bus.m_pUp->SetOutput(0, bus.m_Outer.data());
        }
    }

    // After the split only the path from each output's own source is left, and gets the sum of all sources
    std::map<long, std::vector<TFeed>> feeds;
    // Without a response per source the split lies at the end, so each path is played whole and no
    // second piece is made. With two inputs, two outputs, a split at 1000 and a length of 5000,
    // sources 0 and 1 get two pieces of 1000 samples each, and the sum, as source 2, gets two of
    // 4000.
    const long lEnd = response.Length(), lSplit = response.m_bPerSource ? response.m_lSplit : lEnd;
    for (TResponsePath const& path : response.m_vPaths) {
        const bool bSum = path.m_lSource == m_lInputs;
        if (lSplit > 0 && !(bSum && response.m_bPerSource))
            feeds[path.m_lSource].push_back({ &path, 0, lSplit });
        if (lSplit < lEnd && speakers.SourceOf(path.m_lSink) == path.m_lSource)
            feeds[m_lInputs].push_back({ &path, lSplit, lEnd });
    }
    for (auto const& [lSource, vFeeds] : feeds)
        AddCell(lSource, vFeeds);
}

void CConvolverBank::AddCell(long lSource, std::vector<TFeed> const& vFeeds)
{
    TCell& cell = m_vCells.emplace_back();
    cell.m_lSource = lSource;
    if (m_lDivisor > 1) {
        cell.m_Input.Allocate(kMaxFrames);
        cell.m_pDown = std::make_unique<CDownSampler>(m_OuterData, m_InnerData, nullptr, kSamplerOrder, kSamplerSteep);
        cell.m_pDown->SetOutput(0, cell.m_Input.data());
    }
    cell.m_pConvolver = std::make_unique<CConvolverCell>(m_InnerData, int(vFeeds.size()));
    // The first piece speaks for all: pieces of the same source have the same start and end.
    const long lLength = vFeeds[0].m_lEnd - vFeeds[0].m_lStart;
    if (cell.m_pConvolver->PrepareForIR((unsigned long)lLength) != 0)
        throw std::bad_alloc();
    for (size_t i = 0; i < vFeeds.size(); ++i) {
        TResponsePath const& path = *vFeeds[i].m_pPath;
        cell.m_pConvolver->PutIR(const_cast<float*>(path.m_vSamples.data()) + vFeeds[i].m_lStart,
                                 (unsigned long)lLength, int(i));
        cell.m_pConvolver->SetOutput(long(i), m_vBuses[path.m_lSink].m_Inner.data());
    }
}

void CConvolverBank::Reset(long lStep)
{
    for (TCell& cell : m_vCells) {
        cell.m_pConvolver->ResetWithSize(lStep);
        if (cell.m_pDown)
            cell.m_pDown->Reset();
    }
    for (TBus& bus : m_vBuses)
        if (bus.m_pUp)
            bus.m_pUp->Reset();
    m_SumDelay.Reset();
}

// The first input overwrites the buffer, so it needs no clearing, but there must be at least one
// input.
void CConvolverBank::SumInputs(float* const* ppIn, long lFrames)
{
    const auto uFrames = Vec::TLen(lFrames);
    Vec::Scale(ppIn[0], m_fSumGain, m_Sum.data(), uFrames);
    for (long k = 1; k < m_lInputs; ++k)
        Vec::ScaleAdd(ppIn[k], m_fSumGain, m_Sum.data(), m_Sum.data(), uFrames);
}

void CConvolverBank::Convolve(TCell& cell, float* pIn)
{
    long lFrames = long(m_OuterData.m_lFrames);
    if (cell.m_pDown) {
        cell.m_pDown->SetInput(0, pIn);
        lFrames = cell.m_pDown->ProcessAndGetLength();
        pIn = cell.m_Input.data();
    }
    // The sum's response begins at the split, so its input is delayed by as much to come in on
    // time. The split is counted in samples of the response, hence the delay follows the
    // downsampler. The line may overwrite pIn, which for the sum is a buffer of the bank and not
    // the caller's input.
    if (cell.m_lSource == m_lInputs && m_lSumDelay > 0) {
        m_SumDelay.Write(pIn, lFrames);
        m_SumDelay.Read(pIn, lFrames);
    }
    // The convolver and the upsamplers share m_InnerData, so it must have this block's length
    // before they run.
    m_InnerData.BeginBlock(lFrames);
    cell.m_pConvolver->SetInput(pIn);
    cell.m_pConvolver->Process();
}

// lFrames may be at most kMaxFrames, the size of all buffers here.
void CConvolverBank::Process(float* const* ppIn, float* const* ppOut, long lFrames)
{
    const auto uFrames = Vec::TLen(lFrames);
    m_OuterData.BeginBlock(lFrames);
    // Several cells can play into the same bus, so it is cleared once, before the first of them.
    for (TBus& bus : m_vBuses)
        Vec::Clear(bus.m_Inner.data(), uFrames);
    for (TCell& cell : m_vCells) {
        const bool bSum = cell.m_lSource == m_lInputs;
        if (bSum)
            SumInputs(ppIn, lFrames);
        Convolve(cell, bSum ? m_Sum.data() : ppIn[cell.m_lSource]);
    }
    const auto played = [](TBus& bus) { return bus.m_pUp ? bus.m_Outer.data() : bus.m_Inner.data(); };
    for (TBus& bus : m_vBuses)
        if (bus.m_pUp)
            bus.m_pUp->ProcessAndGetLength();
    if (m_vDecoders.empty()) {
        for (size_t j = 0; j < m_vBuses.size(); ++j)
            Vec::Copy(played(m_vBuses[j]), ppOut[j], uFrames);
        return;
    }
    for (size_t j = 0; j < m_vDecoders.size(); ++j) {
        Vec::Clear(ppOut[j], uFrames);
        for (size_t k = 0; k < 4; ++k)
            Vec::ScaleAdd(played(m_vBuses[k]), m_vDecoders[j][k], ppOut[j], ppOut[j], uFrames);
    }
}

void CConvolverBank::TickleMemory()
{
    for (TCell& cell : m_vCells)
        cell.m_pConvolver->TickleMemory();
    m_SumDelay.TickleMemory();
}
}

/*
 * Splits the mono sums of a sound and a reference into the same bands, follows the power in each
 * band, and turns the weighted level differences into one smoothed gain for the sound. Process
 * keeps a fixed order, mono sums, filters, levels, wanted gain, ramp, because each step reads what
 * the one before has written. The steps share m_vpSignals and m_vLevels, which use the same index:
 * for B bands the sound lies at 0, the reference at B, and the two mono sums at 2B and 2B + 1. The
 * service class at the end owns the block description and forwards its calls.
 */
#include "analysis/services/LoudnessAnalyzer.h"
#include "analysis/services/FilterBank.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <cstring>

inline namespace vxdsp {

static constexpr float kLowest = 40.0f, kHighest = 16000.0f; // Hz

// The number of signals is rounded up to whole groups of eight. Ten bands give 22 signals, thus 3
// groups and 24 buffers, the last two of which no filter writes to.
CLoudnessAnalyzer::CLoudnessAnalyzer(CProcData& procData, long lBands)
    : CGen(procData), m_lBands(lBands), m_Chain(int(lBands), 3, procData, false, true),
      m_ReferenceChain(int(lBands), 3, procData, false, true), m_vSineTable(size_t(4 * kGraphPoints)),
      m_vEnvelopes(size_t((2 * lBands + 2 + 7) / 8)), m_vLevels(8 * m_vEnvelopes.size()),
      m_Gains(size_t(procData.m_lMaxFrames))
{
    for (size_t s = 0; s < m_vLevels.size(); ++s) {
        m_vBuffers.emplace_back(size_t(procData.m_lMaxFrames + 3)); // levels are followed in steps of four frames
        m_vpSignals.push_back(m_vBuffers.back().data());
    }
    std::vector<float> vGraph(kGraphPoints);
    // The exponent runs from 0 to 3, so that every 33 points multiply the frequency by ten: k = 33
    // gives 200 Hz.
    for (long k = 0; k < kGraphPoints; ++k)
        vGraph[k] = 20.0f * float(std::pow(10.0, 3.0 * double(k) / double(kGraphPoints - 1)));
    m_Chain.FillResponseLUT(kGraphPoints, vGraph.data(), m_vSineTable.data());

    // Ten bands give 400^(1/9), about 1.95: 40 Hz, 78 Hz and so on up to 16 kHz. The inner maximum
    // avoids a division by zero for a single band. The lower limit of 1.01 takes over beyond about
    // 600 bands, and the highest ones then lie above kHighest.
    const float fRatio = std::max(std::pow(kHighest / kLowest, 1.0f / float(std::max(lBands - 1, 1L))), 1.01f);
    float fHz = kLowest;
    for (long b = 0; b < lBands; ++b, fHz *= fRatio)
        m_vFrequencies.push_back(fHz);
    for (const bool bReference : { false, true }) {
        CBiquadChain& chain = Chain(bReference);
        chain.SetSineTable(m_vSineTable.data());
        // All bands of a chain read one mono buffer. The wiring is done only here, so MakeMono has
        // to keep writing to these same buffers.
        chain.SetInput(-1, m_vpSignals[2 * lBands + bReference]);
        for (long b = 0; b < lBands; ++b) {
            chain.SetOutput(b, GetBandBuffers(bReference)[b]);
            SetFilter2(b, m_vFrequencies[b], bReference);
        }
    }
    SetGainTimes(100.0f, 1000.0f);
    SetEnvelopeTimes(20.0f, 200.0f);
}

void CLoudnessAnalyzer::Reset()
{
    m_Chain.Reset();
    m_ReferenceChain.Reset();
    std::fill(m_vEnvelopes.begin(), m_vEnvelopes.end(), Splat8(0.0f));
    std::fill(m_vLevels.begin(), m_vLevels.end(), 0.0f);
    // Unity is 0 dB: the two have to be reset together, or ApplyGain would start a ramp towards an
    // outdated target.
    m_fGain = 1.0f;
    m_fGainDb = 0.0f;
}

void CLoudnessAnalyzer::SetGainTimes(float fRiseMs, float fFallMs)
{
    m_fGainRise = SmoothingWeight(fRiseMs, m_pProcData.m_fFs);
    m_fGainFall = SmoothingWeight(fFallMs, m_pProcData.m_fFs);
}

void CLoudnessAnalyzer::SetEnvelopeTimes(float fRiseMs, float fFallMs)
{
    m_fLevelRise = SmoothingWeight(fRiseMs, m_pProcData.m_fFs);
    m_fLevelFall = SmoothingWeight(fFallMs, m_pProcData.m_fFs);
}

void CLoudnessAnalyzer::SetFilter(long lBand, float fHz, float fWidth, bool bReference)
{
    DesignBandPass(Chain(bReference), int(lBand), fHz, BandwidthFromWidth(fWidth));
}

void CLoudnessAnalyzer::SetFilter2(long lBand, float fHz, bool bReference)
{
    // Two high-passes and a band-pass at the same frequency make the band fall off more steeply
    // below fHz than above it.
    for (int s = 0; s < 3; ++s) {
        Chain(bReference).SetType(int(lBand), s, s < 2 ? eBQHighPass : eBQBandPass, false);
        Chain(bReference).SetGain(int(lBand), s, 1.0f, false);
        Chain(bReference).SetFrequency(int(lBand), s, fHz, true);
    }
}

void CLoudnessAnalyzer::GetFilterBankGraphData(bool bReference, int iBand, float* pOut, long lPoints, long lScale)
{
    float aSection[kGraphPoints];
    // aSection holds kGraphPoints values, so a longer request is cut and the rest of pOut stays
    // untouched. The sections run in series, hence their curves in dB are added.
    const size_t uPoints = size_t(std::clamp(lPoints, 0L, kGraphPoints));
    std::fill_n(pOut, uPoints, 0.0f);
    for (int s = 0; s < 3; ++s)
        if (Chain(bReference).GetGraphData(aSection, long(uPoints), iBand, s, lScale))
            Vec::Add(pOut, aSection, pOut, uPoints);
}

void CLoudnessAnalyzer::MakeMono(const TChannels& ap, float* pMono) const
{
    for (long i = 0; i < m_pProcData.m_lFrames; ++i)
        pMono[i] = ap[1] ? 0.5f * (ap[0][i] + ap[1][i]) : ap[0][i];
}

void CLoudnessAnalyzer::Process()
{
    // Without a first channel on both sides the block is skipped: outputs are not written, and
    // levels and gain stay as they were.
    if (!m_apInputs[0] || !m_apReferences[0])
        return;
    MakeMono(m_apInputs, m_vpSignals[2 * m_lBands]);
    MakeMono(m_apReferences, m_vpSignals[2 * m_lBands + 1]);
    m_Chain.Process();
    m_ReferenceChain.Process();
    // Has to come before FollowLevels, which squares the band buffers in place; here they still
    // hold the filtered waveforms.
    if (m_bFiltersOnly)
        return;
    FollowLevels();
    const float fLevel = FastLinToDB(m_vLevels[2 * m_lBands]), fReference = FastLinToDB(m_vLevels[2 * m_lBands + 1]);
    // A reference at -25 with the sound at -46 fails the second test. The old target then stays,
    // and ApplyGain goes on moving towards it.
    if (fReference > -30.0f && fLevel - fReference > -20.0f) // otherwise one of them is too quiet to compare
        m_fGainDb = WantedGain();
    ApplyGain();
}

// Squares all signals and follows them, eight at a time
void CLoudnessAnalyzer::FollowLevels()
{
    const float fRise = m_fLevelRise, fFall = m_fLevelFall;
    const bool bRisesFaster = fRise >= fFall; // then the higher of vUp and vDown is the right one
    const size_t uFrames = size_t(m_pProcData.m_lFrames);
    for (size_t g = 0; g < m_vEnvelopes.size(); ++g) {
        float* const* pp = &m_vpSignals[8 * g];
        TFloat8 vEnvelope = m_vEnvelopes[g], vMax = Splat8(0.0f);
        for (size_t i = 0; i < uFrames; i += 4) {
            TFloat8 aSquares[4];
            for (size_t s = 0; s < 4; ++s) {
                const TFloat4 a = Load4(pp[s] + i), b = Load4(pp[s + 4] + i);
                // The squares replace the signals, for callers of GetBandBuffers. The next block's
                // filters and MakeMono overwrite them.
                Store4(pp[s] + i, a * a);
                Store4(pp[s + 4] + i, b * b);
                aSquares[s] = Join8(a * a, b * b);
            }
            // Before this, aSquares[s] holds four frames of signals s and s + 4; afterwards
            // aSquares[n] holds frame n of all eight, in the order of m_vLevels.
            Transpose4(aSquares);
            // With 1021 frames the last step loads frames 1020 to 1023, but only the first may
            // enter the envelope.
            for (size_t n = 0; n < std::min(uFrames - i, size_t(4)); ++n) {
                // The two differ by (fRise - fFall) * (square - envelope), so comparing them picks
                // the right weight in each lane without a branch. Envelope 1, square 0 and weights
                // 0.5 and 0.1 give 0.5 and 0.9: the higher one is the slow fall. The 1e-10 keeps
                // the envelope above zero in silence.
                const TFloat8 vUp = aSquares[n] * fRise + 1e-10f + vEnvelope * (1.0f - fRise),
                              vDown = aSquares[n] * fFall + 1e-10f + vEnvelope * (1.0f - fFall);
                vEnvelope = (bRisesFaster ? vUp > vDown : vUp < vDown) ? vUp : vDown;
                vMax = vEnvelope > vMax ? vEnvelope : vMax;
            }
        }
        m_vEnvelopes[g] = vEnvelope;
        std::memcpy(&m_vLevels[8 * g], &vMax, sizeof(vMax));
    }
}

// Compares the bands; those near the centre of the sound's spectrum count most
float CLoudnessAnalyzer::WantedGain() const
{
    const float *pLevels = m_vLevels.data(), *pReferences = pLevels + m_lBands;
    const size_t uBands = size_t(m_lBands);
    const float fSum = Vec::Sum(pLevels, uBands);
    // The mean of the band frequencies, weighted by the sound's own levels. Around a centre of
    // 1000 Hz, bands at 500 and 2000 Hz both weigh 0.5.
    const float fCentre = fSum > 0.0f ? Vec::Dot(pLevels, m_vFrequencies.data(), uBands) / fSum : 1.0f;
    // Louder bands are summed, while of the softer ones only the most extreme is kept, and it
    // counts only if no band is louder. Weighted differences of 4, -8, 0 and 2 give 6 / 4, a gain
    // of -1.5 dB; -8, -2, 0 and -4 give +2 dB, if the range allows it.
    float fLouder = 0.0f, fSofter = 0.0f;
    for (size_t b = 0; b < uBands; ++b) {
        const float f = m_vFrequencies[b], fWeight = f < fCentre ? f / fCentre : fCentre / f;
        const float fDifference = fWeight * (FastLinToDB(pLevels[b]) - FastLinToDB(pReferences[b]));
        if (fDifference > 0.0f)
            fLouder += fDifference;
        else
            fSofter = std::min(fSofter, fDifference);
    }
    // Read once, so that both limits agree even if another thread changes the range. It must not
    // be negative, as clamp needs ordered limits; at 0 the gain stays at 0 dB.
    const float fRange = m_fGainRange;
    return -std::clamp((fLouder > 0.0f ? fLouder : fSofter) / float(m_lBands), -fRange, fRange);
}

void CLoudnessAnalyzer::ApplyGain()
{
    // The weight is chosen once for the block: the target is fixed, and the gain nears it from one
    // side. From 1 to 0.5 with a weight of 0.1 it goes 0.95, 0.905 and so on.
    const float fTarget = GainFromDb(m_fGainDb), fWeight = fTarget > m_fGain ? m_fGainRise : m_fGainFall;
    const long lFrames = m_pProcData.m_lFrames;
    float fGain = m_fGain;
    for (long i = 0; i < lFrames; ++i)
        m_Gains[i] = fGain += fWeight * (fTarget - fGain);
    // The next block continues from here, so that no step is heard at the border. This happens
    // without outputs too.
    m_fGain = fGain;
    for (long c = 0; c < 2; ++c)
        if (m_apInputs[c] && m_apOutputs[c])
            Vec::Mul(m_apInputs[c], m_Gains.data(), m_apOutputs[c], (unsigned long)lFrames);
}

// m_ProcData is declared before m_Analyzer, which is constructed with a reference to it.
VXDSPLoudnessAnalyzerService::VXDSPLoudnessAnalyzerService(float fFs, int iBands)
    : m_ProcData(kMaxFrames, fFs, 1.0f), m_Analyzer(m_ProcData, iBands)
{}

void VXDSPLoudnessAnalyzerService::Process(long lFrames)
{
    m_ProcData.BeginBlock(std::clamp(lFrames, 0L, kMaxFrames), 0);
    m_Analyzer.Process();
}

VXDSPLoudnessAnalyzerService::~VXDSPLoudnessAnalyzerService() = default;
void VXDSPLoudnessAnalyzerService::SetInput(long lChannel, float* pBuffer) { m_Analyzer.SetInput(lChannel, pBuffer); }
void VXDSPLoudnessAnalyzerService::SetInputA(long lChannel, float* pBuffer) { m_Analyzer.SetInputA(lChannel, pBuffer); }
void VXDSPLoudnessAnalyzerService::ProcessFiltersOnly(bool bOnly) { m_Analyzer.SetFiltersOnly(bOnly); }
// The pointers from these getters lead into the analyser's own arrays: Process rewrites the levels
// and bands, and they end with the service.
float* VXDSPLoudnessAnalyzerService::GetEnvAmplitudes(bool bReference) { return m_Analyzer.GetBandLevels(bReference); }
float* VXDSPLoudnessAnalyzerService::GetFilterFrequencies() { return m_Analyzer.GetBandFrequencies(); }
float** VXDSPLoudnessAnalyzerService::GetFilterOutputBuffers(bool bReference)
{
    return m_Analyzer.GetBandBuffers(bReference);
}
void VXDSPLoudnessAnalyzerService::GetFilterBankGraphData(long lReference, int iBand, float* pOut, long lPoints,
                                                          long lScale)
{
    m_Analyzer.GetFilterBankGraphData(lReference != 0, iBand, pOut, lPoints, lScale);
}
}

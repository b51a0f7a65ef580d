/*
 * Turns blocks of sound into loudness readings. Process filters a block, adds up squares per
 * channel and calls Analyse whenever a 25 ms part is full, whatever the block size. Analyse puts
 * the part into two rings, takes the weighted power of both windows, and at every fourth part
 * feeds the histograms behind the integrated loudness and the range. Restart touches just the
 * shared flag and readings; the next Process does the real reset.
 */
#include "effects/metering/LoudnessMeter.h"
#include "platform/Forever.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static float BinLoudness(long i) { return kNoLoudness + 0.01f * float(i); }

// The power that each bin stands for
static float const* BinPowers()
{
    // The inverse of LoudnessLinearToDb for each bin: bin 7000 is 0 LUFS, a power of about 1.17.
    // Size and step must agree with kBins and BinLoudness.
    static const TForever s_vPowers = [] {
        std::vector<float> v(10000);
        for (size_t i = 0; i < v.size(); ++i)
            v[i] = float(std::pow(10.0, (-70.0 + 0.01 * double(i) + 0.691) / 10.0));
        return v;
    }();
    return s_vPowers->data();
}

float CLoudnessMeter::LoudnessLinearToDb(double dPower)
{
    return dPower > 0.0 ? float(10.0 * std::log10(dPower) - 0.691) : kNoLoudness;
}

// A part is 1200 frames at 48 kHz, and at least 1, or the loop in Process would not advance. The
// filter and the rings are sized by m_lChannels, which must stay declared before them.
CLoudnessMeter::CLoudnessMeter(CProcData& procData, TAudioBusFormat eLayout)
    : CGen(procData), m_eLayout(eLayout), m_lChannels(NumChannelsForFormat(eLayout)),
      m_lPartFrames(std::max(std::lround(procData.m_fFs * 25.0f * 0.001f), 1L)),
      m_Filter(int(m_lChannels), 2, procData, false, false), m_vMomentary(size_t(m_lChannels * kMomentaryParts)),
      m_vShortTerm(size_t(m_lChannels * kShortTermParts))
{
    BinPowers(); // makes the table before the audio thread needs it
    // The weighting: a shelf for the effect of the head, and a high pass
    m_Filter.SetActive(-1, 0, true, false);
    m_Filter.SetType(-1, 0, 6, false);
    m_Filter.SetFrequency(-1, 0, 1501.25f, false);
    m_Filter.SetQ(-1, 0, 1.0f, -3.0f, false);
    m_Filter.SetGaindB(-1, 0, 4.0f, true);
    m_Filter.SetActive(-1, 1, true, false);
    m_Filter.SetType(-1, 1, 2, false);
    m_Filter.SetFrequency(-1, 1, 59.2f, false);
    m_Filter.SetQ_VariButtN(-1, 1, 0.5f, 2, 1, false);
    m_Filter.SetGain(-1, 1, 1.0049975f, true);
    for (long c = 0; c < m_lChannels; ++c) {
        m_aFiltered[c] = CAlignedBuffer<float>(size_t(procData.m_lMaxFrames));
        m_Filter.SetInput(c, m_pNullBuf);
        m_Filter.SetOutput(c, m_aFiltered[c].data());
        // The LFE test comes first, so an LFE has weight 0 at any angle.
        m_afWeights[c] = IsLFEChannel(c) ? 0.0f : IsSideChannel(c) ? 1.41f : 1.0f;
    }
    CLoudnessMeter::Reset();
}

void CLoudnessMeter::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_Filter.SetInput(lChannel, In(pBuffer));
}

bool CLoudnessMeter::IsLFEChannel(long lChannel) const
{
    return lChannel >= 0 && lChannel < m_lChannels && ChannelIDsForFormat(m_eLayout)[lChannel] == kSpeakerLFE;
}
bool CLoudnessMeter::IsSideChannel(long lChannel) const
{
    if (lChannel < 0 || lChannel >= m_lChannels)
        return false;
    const int iSpeaker = ChannelIDsForFormat(m_eLayout)[lChannel];
    const float fAngle = std::abs(GetAngleForChannel(m_eLayout, iSpeaker));
    return fAngle >= 60.0f && fAngle <= 120.0f && std::abs(GetElevationAngleForChannel(m_eLayout, iSpeaker)) < 30.0f;
}

void CLoudnessMeter::Reset()
{
    m_Filter.Reset();
    m_adSums.fill(0.0);
    std::fill(m_vMomentary.begin(), m_vMomentary.end(), 0.0f);
    std::fill(m_vShortTerm.begin(), m_vShortTerm.end(), 0.0f);
    m_lFilled = m_lMomentary = m_lShortTerm = m_lParts = m_lHeard = 0;
    m_dMomentary = m_dShortTerm = 0.0;
    m_fMomentary = m_fShortTerm = kNoLoudness;
    m_Integration.Clear();
    m_Range.Clear();
    m_bRestart = false;
    m_fIntegrated = kNoLoudness;
    m_fRange = kNoLoudnessRange;
}

void CLoudnessMeter::Restart()
{
    // The audio thread may be busy with the rings and histograms, so they are left to Process,
    // which clears them when it takes the flag.
    m_bRestart.Exchange(true);
    m_fMomentary = m_fShortTerm = m_fIntegrated = kNoLoudness;
    m_fRange = kNoLoudnessRange;
}

void CLoudnessMeter::Process()
{
    if (!GetUsed())
        return;
    if (m_bRestart.Take())
        Reset();
    m_Filter.Process();
    const long lFrames = m_pProcData.m_lFrames;
    for (long lDone = 0; lDone < lFrames;) {
        // Cuts the block where a part ends. With parts of 1200 frames and blocks of 512, the third
        // block gives 176 frames to the first part and 336 to the second. m_lFilled is below
        // m_lPartFrames here, so n is at least 1.
        const long n = std::min(lFrames - lDone, m_lPartFrames - m_lFilled);
        for (size_t c = 0; c < size_t(m_lChannels); ++c)
            m_adSums[c] += double(Vec::SumSquares(m_aFiltered[c].data() + lDone, Vec::TLen(n)));
        lDone += n;
        m_lFilled += n;
        if (m_lFilled == m_lPartFrames) {
            m_lFilled = 0;
            Analyse();
        }
    }
}

// In double precision, so that a long measurement loses nothing
static double Sum(float const* p, long lCount)
{
    return Vec::SumOf<double>(Vec::TLen(lCount), [=](Vec::TLen i) { return double(p[i]); });
}

double CLoudnessMeter::Power(std::vector<float> const& vParts, long lParts) const
{
    // A mean doesn't depend on order, so the rings need no unrolling, and adding up anew each time
    // lets no rounding error build up.
    double dSum = 0.0;
    for (long c = 0; c < m_lChannels; ++c)
        dSum += double(m_afWeights[c]) * Sum(vParts.data() + c * lParts, lParts);
    return dSum / double(lParts);
}

// Called when a part is complete
void CLoudnessMeter::Analyse()
{
    for (long c = 0; c < m_lChannels; ++c) {
        const float fMean = float(m_adSums[c] / double(m_lPartFrames));
        // NaN or infinity must not stay
        const float f = std::isfinite(fMean) ? fMean : 0.0f;
        m_vMomentary[c * kMomentaryParts + m_lMomentary] = f;
        m_vShortTerm[c * kShortTermParts + m_lShortTerm] = f;
        m_adSums[c] = 0.0;
    }
    m_lMomentary = (m_lMomentary + 1) % kMomentaryParts;
    m_lShortTerm = (m_lShortTerm + 1) % kShortTermParts;
    m_dMomentary = Power(m_vMomentary, kMomentaryParts);
    m_dShortTerm = Power(m_vShortTerm, kShortTermParts);
    m_fMomentary = std::max(LoudnessLinearToDb(m_dMomentary), kNoLoudness);
    m_fShortTerm = std::max(LoudnessLinearToDb(m_dShortTerm), kNoLoudness);
    m_lHeard = std::min(m_lHeard + 1, kShortTermParts);
    // 16 and 120 are multiples of 4, so the first whole windows are counted just as they fill, at
    // 400 ms and 3 s.
    if (++m_lParts < 4) // 100 ms
        return;
    m_lParts = 0;
    // Only whole windows count: the first ones are partly silent
    if (m_bIntegrates && m_lHeard >= kMomentaryParts)
        UpdateIntegrated();
    if (m_bIntegrates && m_Integration.m_lCount == 0) // a drum hit is shorter than a whole window
        m_fIntegrated = m_fMomentary;
    if (m_bRanges && m_lHeard >= kShortTermParts)
        UpdateRange();
}

void CLoudnessMeter::THistogram::Clear()
{
    // Nothing above m_lTop has been written, so clearing up to there is enough.
    std::fill_n(m_vBins.begin(), m_lTop + 1, 0.0f);
    m_lTop = 0;
    m_dSum = 0.0;
    m_lCount = 0;
}

// The count goes to the two nearest bins, by their distance
bool CLoudnessMeter::THistogram::Add(double dPower)
{
    const float fLoudness = LoudnessLinearToDb(dPower);
    // Silence and NaN come back from LoudnessLinearToDb as exactly kNoLoudness, which the second
    // test would let through, so the power is tested too.
    if (!(dPower > 0.0) || fLoudness < kNoLoudness)
        return false;
    // -23.004 LUFS has place 4699.6: bin 4699 gets 0.4 and bin 4700 gets 0.6. The limit of kBins -
    // 2 keeps the upper neighbour inside the array.
    const float fPlace = std::min((fLoudness - kNoLoudness) * 100.0f, float(kBins - 2));
    const long i = long(fPlace);
    const float fShare = fPlace - float(i);
    m_vBins[i] += 1.0f - fShare;
    m_vBins[size_t(i) + 1] += fShare;
    m_lTop = std::max(m_lTop, i + 1);
    m_dSum += dPower;
    ++m_lCount;
    return true;
}

// The bin that lies fOffset LU from the mean of all
long CLoudnessMeter::THistogram::Gate(float fOffset) const
{
    // The mean is one of powers, not of decibels. With a mean of -20 LUFS and an offset of -10 the
    // gate is bin 4000.
    const float fMean = LoudnessLinearToDb(m_dSum / double(std::max(m_lCount, 1L)));
    return std::clamp(std::lround((fMean + fOffset - kNoLoudness) * 100.0f), 0L, kBins - 1);
}

float CLoudnessMeter::THistogram::Percentile(float p, long lFirst, double dTotal) const
{
    // The place may lie between two entries in order of loudness. With a total of 100 and p = 0.1
    // it is 10.5, so the result is halfway between the 10th entry and the 11th.
    const double dPlace = double(p) * dTotal + 0.5, dWhole = std::floor(dPlace);
    float fAt = kNoLoudness, fNext = kNoLoudness;
    double dCount = 0.0;
    constexpr long kSkip = 64;
    long i = lFirst;
    for (; i + kSkip <= m_lTop; i += kSkip) { // most bins lie below the place
        const double d = dCount + Sum(m_vBins.data() + i, kSkip);
        if (d >= dWhole)
            break;
        dCount = d;
    }
    for (; i <= m_lTop && dCount < dTotal; ++i) {
        dCount += double(m_vBins[i]);
        // With few entries dWhole is 0, and an empty bin must not pass for the first entry.
        if (dCount <= 0.0)
            continue;
        if (dCount >= dWhole && fAt == kNoLoudness)
            fAt = BinLoudness(i);
        if (dCount >= dWhole + 1.0) {
            fNext = BinLoudness(i);
            break;
        }
    }
    const float f = float(dPlace - dWhole);
    // If the counts end before the next entry, fNext is still at the floor and fAt takes its
    // place.
    return (1.0f - f) * fAt + f * std::max(fNext, fAt);
}

void CLoudnessMeter::UpdateIntegrated()
{
    if (!m_Integration.Add(m_dMomentary))
        return;
    // The gate moves with the mean, so the sum is made again from the bins: windows once left out
    // count again when the mean falls.
    const long lGate = m_Integration.Gate(-10.0f), lBins = std::max(m_Integration.m_lTop + 1 - lGate, 0L);
    float const *const pBins = m_Integration.m_vBins.data() + lGate, *const pPowers = BinPowers() + lGate;
    const double dCount = Sum(pBins, lBins),
                 dPower =
                     Vec::SumOf<double>(Vec::TLen(lBins), [=](Vec::TLen i) { return double(pBins[i] * pPowers[i]); });
    m_fIntegrated = dCount > 0.0 ? LoudnessLinearToDb(dPower / dCount) : kNoLoudness;
}

void CLoudnessMeter::UpdateRange()
{
    if (!m_Range.Add(m_dShortTerm))
        return;
    const long lGate = m_Range.Gate(-20.0f);
    const double dTotal = Sum(m_Range.m_vBins.data() + lGate, std::max(m_Range.m_lTop + 1 - lGate, 0L));
    const float fLow = m_Range.Percentile(0.1f, lGate, dTotal), fHigh = m_Range.Percentile(0.95f, lGate, dTotal);
    // Places at -28 and -18 LUFS give a range of 10 LU. Percentile answers the floor for a place
    // it doesn't reach, and a high place below the low one gives no range.
    m_fRange = !(dTotal > 0.0) ? 0.0f : fHigh < fLow ? kNoLoudnessRange : fHigh - fLow;
}
}

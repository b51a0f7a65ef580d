/*
 * Collects sound in one ring buffer per channel and, whenever a spectrum is due, turns the
 * windowed ring into one by FFT or chirp-z transform. Construction checks the settings first, then
 * derives the sizes and the window from them. ProcessToNextSpectrum stops at each spectrum, so a
 * caller can read it before the next one overwrites it, whereas Process runs through the block and
 * leaves the last. The channels share m_lWritePos, which marks the oldest sample and also decides
 * when the next spectrum is due.
 */
#include "analysis/notes/TimeToFreq.h"
#include "dsp/FiniteSound.h"
#include "dsp/spectral/CZT.h"
#include "dsp/spectral/SplitComplex.h"
#include "platform/VectorDSP.h"
#include <stdexcept>
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// The resolution splits the range up to half the sample rate into 1024 bins, 23.4375 Hz each at 48
// kHz; for the chirp-z transform CheckSettings insists on a power of two.
CTimeToFreqSetup::CTimeToFreqSetup(const CProcData& procData)
    : m_fFreqMax(0.5f * procData.m_fFs), m_fFreqRes(0.5f * procData.m_fFs / 1024.0f)
{}

// The modified Bessel function of the first kind and order 0 (Abramowitz and Stegun 9.8.1 and 9.8.2)
static double BesselI0(double t)
{
    static constexpr double kSmall[] = { 0.0045813, 0.0360768, 0.2659732, 1.2067492, 3.0899424, 3.5156229, 1.0 };
    static constexpr double kLarge[] = { 0.00392377,  -0.01647633, 0.02635537, -0.02057706, 0.00916281,
                                         -0.00157565, 0.00225319,  0.01328592, 0.39894228 };
    const auto polynomial = [](auto const& aFactors, double x) {
        double d = 0.0;
        for (double dFactor : aFactors)
            d = d * x + dFactor;
        return d;
    };
    return t < 3.75 ? polynomial(kSmall, t * t / (3.75 * 3.75))
                    : std::exp(t) / std::sqrt(t) * polynomial(kLarge, 3.75 / t);
}

bool CTimeToFreq::CheckSettings(CTimeToFreqSetup const& s, float fFs)
{
    const auto within = [](long l, long lMin, long lMax) { return l >= lMin && l <= lMax; };
    const float fHalf = 0.5f * fFs;
    if (!within(s.m_lTransformType, 0, 1) || !within(s.m_lLog2Size, 8, 16) || !within(s.m_lWindowType, 0, 2) ||
        s.m_lZeroPadLog2 < 0 || s.m_lOverlap < 0)
        return false;
    // Negated as a whole so that a NaN is refused. It applies to the FFT too, although the
    // constructor then replaces these values.
    if (!(s.m_fFreqMin >= 0.0f && s.m_fFreqMin < s.m_fFreqMax && s.m_fFreqMax <= fHalf && s.m_fFreqRes >= 0.0f))
        return false;
    if (s.m_lTransformType == CTimeToFreqSetup::kFFT)
        return true;
    // From 0 to 24000 Hz, steps of 23.4375 Hz give 1024 bins and pass; steps of 24 Hz give 1000
    // and don't.
    const long lBins = s.m_fFreqRes > 0.0f ? long((s.m_fFreqMax - s.m_fFreqMin) / s.m_fFreqRes) : 0;
    return lBins > 0 && (lBins & (lBins - 1)) == 0;
}

// Called from the initialiser list, so a bad set-up throws before m_lLog2Size is used as a shift.
static CTimeToFreqSetup const& Checked(const CProcData& procData, CTimeToFreqSetup const& setup)
{
    if (!CTimeToFreq::CheckSettings(setup, procData.m_fFs))
        throw std::invalid_argument("CheckSettings failure");
    return setup;
}

CTimeToFreq::CTimeToFreq(CProcData& procData, long lChannels, CTimeToFreqSetup const& setup)
    : CGen(procData), m_Setup(Checked(procData, setup)), m_lLength(1L << m_Setup.m_lLog2Size),
      m_lWindowLength(m_Setup.m_lZeroPadLog2 < 32 ? m_lLength >> m_Setup.m_lZeroPadLog2 : 0),
      m_lChannels(std::clamp(lChannels, 0L, kMaxChannels))
{
    const float fFs = procData.m_fFs;
    if (m_Setup.m_lTransformType == CTimeToFreqSetup::kFFT) {
        m_lNumBins = m_lLength / 2;
        m_lSpectrumSize = m_lNumBins;
        m_Setup.m_fFreqMin = 0.0f;
        m_Setup.m_fFreqMax = 0.5f * fFs;
        m_Setup.m_fFreqRes = fFs / float(m_lLength);
        m_pFFT = std::make_unique<CLibFFT>(unsigned(m_Setup.m_lLog2Size));
    } else {
        m_lNumBins = long((m_Setup.m_fFreqMax - m_Setup.m_fFreqMin) / m_Setup.m_fFreqRes);
        m_lSpectrumSize = m_lNumBins;
        m_pCZT = std::make_unique<CCZT>();
        m_pCZT->Setup(unsigned(m_lLength), unsigned(m_lNumBins), fFs, m_Setup.m_fFreqMin, m_Setup.m_fFreqMax);
    }
    // Transform writes just the first m_lWindowLength samples of m_Frame; the zeros behind them
    // have to be there from now on.
    m_Frame.Allocate(size_t(m_lLength));
    for (long c = 0; c < m_lChannels; ++c) {
        m_aChannels[c].m_Ring.Allocate(size_t(m_lLength));
        m_aChannels[c].m_Spectrum.Allocate(size_t(2 * m_lSpectrumSize));
    }
    MakeWindow();
}

CTimeToFreq::~CTimeToFreq() = default;

void CTimeToFreq::MakeWindow()
{
    static constexpr double kBeta = 6.64506; // 0.1102 (69 dB - 8.7), Kaiser's formula
    m_Window.Allocate(size_t(m_lLength));
    const long n = m_lWindowLength;
    switch (m_Setup.m_lWindowType) {
    case CTimeToFreqSetup::kRectangle: Vec::Fill(1.0f, m_Window.data(), Vec::TLen(n)); break;
    case CTimeToFreqSetup::kHann: Vec::Hann(m_Window.data(), Vec::TLen(n), true); break;
    case CTimeToFreqSetup::kKaiser:
        for (long i = 0; i < n; ++i) {
            const double c = 0.5 * double(n - 1), x = n > 1 ? (double(i) - c) / c : 0.0;
            // The last factor is 1 / I0(beta)
            m_Window[i] = float(BesselI0(kBeta * std::sqrt(std::max(1.0 - x * x, 0.0))) * 0.008232096887679922);
        }
        break;
    }
    // The transform's scale sits in the window. It uses the frame's length, not the window's, so
    // more zero padding gives lower levels.
    Vec::Scale(m_Window.data(), 1.0f / float(m_lLength), m_Window.data(), Vec::TLen(n));
}

float CTimeToFreq::Get6dBMainLobeBandwidth() const
{
    static constexpr float kBins[] = { 1.21f, 2.0f, 2.39f };
    // Each step of zero padding doubles the width counted in bins: Hann with one step gives 4.
    return std::ldexp(kBins[m_Setup.m_lWindowType], int(std::min(m_Setup.m_lZeroPadLog2, 100L)));
}

void CTimeToFreq::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel >= 0 && lChannel < m_lChannels)
        m_aChannels[lChannel].m_pInput = In(pBuffer);
}

bool CTimeToFreq::GetSpectrum(long lChannel, TTimeToFreqSpectrum& spectrum) const
{
    if (lChannel < 0 || lChannel >= m_lChannels)
        return false;
    float* const pReal = const_cast<float*>(m_aChannels[lChannel].m_Spectrum.data());
    spectrum = { { pReal, pReal + m_lSpectrumSize }, m_lNumBins, m_Setup.m_fFreqMin, m_Setup.m_fFreqRes };
    return true;
}

void CTimeToFreq::Reset()
{
    m_lWritePos = 0;
    for (TChannel& channel : m_aChannels) {
        channel.m_Ring.Clear();
        channel.m_Spectrum.Clear();
    }
}

// Spectra are due at multiples of the hop and at the ring's end. Where the hop doesn't divide the frame, the last one
// before the end is left out.
long CTimeToFreq::FramesToNextSpectrum() const
{
    if (m_Setup.m_lOverlap < 1)
        return 0;
    // With a length of 2048 and an overlap of 3 the hop is 682: spectra come at 682 and 1364, and
    // then at 2048 instead of 2046. The result is at least 1, so callers always advance.
    const long lHop = std::max(GetHop(), 1L), lNext = (m_lWritePos / lHop + 1) * lHop;
    return (lNext <= (m_Setup.m_lOverlap - 1) * lHop ? std::min(lNext, m_lLength) : m_lLength) - m_lWritePos;
}

long CTimeToFreq::ProcessToNextSpectrum(long lOffset)
{
    const long lWait = FramesToNextSpectrum(), lLeft = long(m_pProcData.m_lFrames) - lOffset;
    const long lFrames = lWait > 0 ? std::min(lWait, lLeft) : lLeft;
    // A wait ends at the ring's end at the latest, so more than one round is needed only when no
    // spectra are due.
    for (long lDone = 0; lDone < lFrames;) {
        const long n = std::min(lFrames - lDone, m_lLength - m_lWritePos);
        for (long c = 0; c < m_lChannels; ++c) {
            TChannel& channel = m_aChannels[c];
            CopyFinite(channel.m_pInput + lOffset + lDone, channel.m_Ring.data() + m_lWritePos, n);
        }
        m_lWritePos = (m_lWritePos + n) & (m_lLength - 1);
        lDone += n;
    }
    // If the block ends first, m_lWritePos carries the rest of the wait over: with a hop of 256,
    // blocks of 100 give the first spectrum after 56 frames of the third.
    m_bDataAvailable = lWait > 0 && lFrames == lWait;
    if (m_bDataAvailable)
        for (long c = 0; c < m_lChannels; ++c)
            Transform(m_aChannels[c]);
    return lFrames;
}

void CTimeToFreq::Process()
{
    m_bDataAvailable = false;
    if (!m_lUsed)
        return;
    // Each call sets m_bDataAvailable anew, so the results are gathered here; otherwise a spectrum
    // early in the block would go unnoticed.
    bool bAny = false;
    for (long lDone = 0; lDone < m_pProcData.m_lFrames; bAny |= m_bDataAvailable)
        lDone += ProcessToNextSpectrum(lDone);
    m_bDataAvailable = bAny;
}

// The newest frame, oldest sample first: the window covers its older part, the rest stays 0
void CTimeToFreq::Transform(TChannel& channel)
{
    // The oldest sample is at m_lWritePos, and the window may wrap. With a ring of 2048, a
    // position of 1792 and a window of 1024, 256 samples come from there and 768 from the ring's
    // start.
    const long lFirst = std::min(m_lWindowLength, m_lLength - m_lWritePos), lRest = m_lWindowLength - lFirst;
    Vec::Mul(channel.m_Ring.data() + m_lWritePos, m_Window.data(), m_Frame.data(), Vec::TLen(lFirst));
    Vec::Mul(channel.m_Ring.data(), m_Window.data() + lFirst, m_Frame.data() + lFirst, Vec::TLen(lRest));

    const DSPSplitComplex spectrum{ channel.m_Spectrum.data(), channel.m_Spectrum.data() + m_lSpectrumSize };
    if (m_pFFT) {
        CopySamplesToData(m_Frame.data(), &spectrum, m_lLength);
        m_pFFT->FwdFFT_R_IP(&spectrum);
    } else {
        DSPSplitComplex out = spectrum;
        m_pCZT->Execute(m_Frame.data(), &out);
    }
}
}

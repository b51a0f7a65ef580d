/*
 * Designs second-order sections and runs them on one or two channels while cutoff, resonance and
 * drive move. For each block, Process works out the values wanted; DesignFor turns values into a
 * section by the formula of the mode, and that into the weights of two integrators; Run filters
 * with these, gliding from older weights where it is given them. m_Designed holds the values the
 * weights belong to, and m_Reached those the last block aimed for, so each block builds on the one
 * before. A reset clears states and weights and starts at the new values without a glide.
 */
#include "dsp/synthfilters/BQFilter.h"
#include "dsp/Units.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr double kHighest = 0.94393057; // highest frequency, in shares of Nyquist

float convertCutoffParamToMidiNote(float fCutoff) { return NoteOfCutoff(fCutoff); }
float getFrequencyFromMidiPitch(float fNote) { return 440.0f * std::exp2((fNote - 69.0f) * (1.0f / 12.0f)); }

namespace {
// Angle of the frequency and width of the section there
struct TAngle
{
    // The limit keeps the angle below half a turn, where the sine is 0 and the octave width would
    // divide by it; at 48000 Hz the default is about 22654 Hz. A frequency of 0 would do the same,
    // so Design starts at 1 Hz.
    TAngle(float fFs, float fFreq, CBQFilter::TWidth width, double dHighest = 0.5 * kHighest)
        : m_dW(2.0 * M_PI * std::min(double(fFreq) / double(fFs), dHighest)), m_dCos(std::cos(m_dW))
    {
        const double dSin = std::sin(m_dW);
        // A Q of 1 at a quarter of the sample rate gives 0.5. For octaves, m_dW / dSin makes up
        // for the bilinear transform squeezing bands near the top.
        m_dAlpha =
            width.m_bIsQ ? dSin / (2.0 * width.m_dValue) : dSin * std::sinh(0.5 * M_LN2 * width.m_dValue * m_dW / dSin);
    }
    double m_dW, m_dCos, m_dAlpha;
};
} // namespace

static CBQFilter::TSection Normalise(double b0, double b1, double b2, double a0, double a1, double a2)
{
    // Quotients that fail isNormal as a float become 0 and so stay out of the recursion.
    const auto Normal = [=](double d) { return isNormal(float(d / a0)) ? d / a0 : 0.0; };
    return { Normal(b0), Normal(b1), Normal(b2), Normal(a1), Normal(a2) };
}

CBQFilter::TSection CBQFilter::LowPass(float fFs, float fFreq, TWidth width)
{
    const TAngle t(fFs, fFreq, width);
    return Normalise(0.5 * (1.0 - t.m_dCos), 1.0 - t.m_dCos, 0.5 * (1.0 - t.m_dCos), 1.0 + t.m_dAlpha, -2.0 * t.m_dCos,
                     1.0 - t.m_dAlpha);
}

CBQFilter::TSection CBQFilter::HighPass(float fFs, float fFreq, TWidth width)
{
    const TAngle t(fFs, fFreq, width);
    return Normalise(0.5 * (1.0 + t.m_dCos), -1.0 - t.m_dCos, 0.5 * (1.0 + t.m_dCos), 1.0 + t.m_dAlpha, -2.0 * t.m_dCos,
                     1.0 - t.m_dAlpha);
}

CBQFilter::TSection CBQFilter::BandPass(float fFs, float fFreq, float fOctaves)
{
    const TAngle t(fFs, fFreq, { fOctaves, false }, 0.375 * kHighest);
    return Normalise(t.m_dAlpha, 0.0, -t.m_dAlpha, 1.0 + t.m_dAlpha, -2.0 * t.m_dCos, 1.0 - t.m_dAlpha);
}

CBQFilter::TSection CBQFilter::BandPassConstantSkirt(float fFs, float fFreq, float fOctaves, float fPeak)
{
    const TAngle t(fFs, fFreq, { fOctaves, false });
    return Normalise(t.m_dAlpha * fPeak, 0.0, -t.m_dAlpha * fPeak, 1.0 + t.m_dAlpha, -2.0 * t.m_dCos, 1.0 - t.m_dAlpha);
}

// The zeros lie on the unit circle at the centre, so nothing passes there, while 0 Hz and half the
// sample rate keep a gain of 1.
CBQFilter::TSection CBQFilter::Notch(float fFs, float fFreq, TWidth width)
{
    const TAngle t(fFs, fFreq, width, 0.46 * kHighest);
    return Normalise(1.0, -2.0 * t.m_dCos, 1.0, 1.0 + t.m_dAlpha, -2.0 * t.m_dCos, 1.0 - t.m_dAlpha);
}

// The numerator is the denominator in reverse order, so the gain is 1 everywhere and only the
// phase changes.
CBQFilter::TSection CBQFilter::AllPass(float fFs, float fFreq, TWidth width)
{
    const TAngle t(fFs, fFreq, width);
    return Normalise(1.0 - t.m_dAlpha, -2.0 * t.m_dCos, 1.0 + t.m_dAlpha, 1.0 + t.m_dAlpha, -2.0 * t.m_dCos,
                     1.0 - t.m_dAlpha);
}

CBQFilter::TSection CBQFilter::PeakingEQ(float fFs, float fFreq, float fOctaves, float fDB)
{
    const TAngle t(fFs, fFreq, { fOctaves, false });
    // The root, because the centre gets it twice: m_dAlpha * a over m_dAlpha / a is a * a.
    const double a = std::sqrt(GainFromDb(fDB));
    return Normalise(1.0 + t.m_dAlpha * a, -2.0 * t.m_dCos, 1.0 - t.m_dAlpha * a, 1.0 + t.m_dAlpha / a, -2.0 * t.m_dCos,
                     1.0 - t.m_dAlpha / a);
}

// A cut is designed as a boost of the same size and turned upside down at the end. With bConstantQ
// off, the two therefore cancel out. fOctaves has to be above 0, as t * t - 1 would be 0
// otherwise.
CBQFilter::TSection CBQFilter::PeakingEQMatched(float fFs, float fFreq, float fOctaves, float fDB, bool bConstantQ)
{
    const double dRel = std::min(double(fFreq) / double(fFs), 0.5 * kHighest), w = 2.0 * M_PI * dRel;
    const bool bCut = fDB < 0.0f;
    const double g = std::clamp(std::pow(10.0, std::abs(double(fDB)) / 40.0), 1e-6, 1e6);
    const double t = std::exp2(0.5 * double(fOctaves));
    double q = t / (t * t - 1.0);
    // Gives the poles of the finished filter q itself: a boost has qPole = q, and a cut, whose
    // poles come from the zeros designed here, has qZero = q.
    if (bConstantQ)
        q = bCut ? q * g : q / g;
    const double qPole = g * q, qZero = q / g;

    // Poles of the analogue section
    const double zeta = 0.5 / qPole, e = std::exp(-zeta * w);
    const double a1 =
        -2.0 * e *
        (qPole > 0.5 ? std::cos(w * std::sqrt(1.0 - zeta * zeta)) : std::cosh(w * std::sqrt(zeta * zeta - 1.0)));
    // a0 is the denominator's value at 0 Hz; b0, b1 and b2 add up to it, which makes the gain
    // there 1.
    const double a2 = e * e, a0 = 1.0 + a1 + a2;

    // Zeros from the gains at a sixth and a third of the sample rate
    const auto Gain = [&](double r) {
        const double d = (1.0 - r * r) * (1.0 - r * r);
        return std::sqrt((d + r * r / (qZero * qZero)) / (d + r * r / (qPole * qPole)));
    };
    // A centre of 8000 Hz at 48000 Hz gives r = 1, so the gains are matched at the centre and an
    // octave above it.
    const double r = 1.0 / (6.0 * dRel);
    // The first root is the size of the denominator at that point; times the gain wanted, it is
    // the size the numerator needs.
    const double h1 = std::sqrt(1.0 + a1 + a1 * a1 - a2 + a1 * a2 + a2 * a2) * Gain(r);
    const double h2 = std::sqrt(1.0 - a1 + a1 * a1 - a2 - a1 * a2 + a2 * a2) * Gain(2.0 * r);
    // Solves h1 * h1 - h2 * h2 = 2 * b1 * (a0 - b1). Where there is no real solution, the root
    // counts as 0 and b1 is a0 / 2.
    const double b1 = 0.5 * (a0 - std::sqrt(std::max(0.0, a0 * a0 - 2.0 * h1 * h1 + 2.0 * h2 * h2)));
    const double u = std::sqrt(std::max(0.0, 12.0 * h1 * h1 - 3.0 * a0 * a0 - 6.0 * a0 * b1 - 3.0 * b1 * b1));
    // Of both solutions, this is the one with b0 not below b2. It matters for a cut, where these
    // become the denominator and b2 / b0 is the product of the poles.
    const double b2 = (3.0 * (a0 - b1) - u) / 6.0, b0 = a0 - b1 - b2;
    return bCut ? Normalise(1.0, a1, a2, b0, b1, b2) : Normalise(b0, b1, b2, 1.0, a1, a2);
}

CBQFilter::CBQFilter(CProcData& procData, long lChannels, float fFreqMin, float fFreqMax, bool bLinearCutoff,
                     long lCompatMode)
    : CMMFilterType(procData, lChannels, fFreqMin, fFreqMax, bLinearCutoff, lCompatMode),
      m_fSmoothing(SmoothingWeight(5.0f, procData.m_fFs / float(procData.m_lControlBlockSize)))
{}

void CBQFilter::SetMode(long lMode)
{
    m_lMode = lMode;
    switch (lMode) {
    case kLowPass:
    case kLowPassWide:
    case kHighPass:
    case kHighPassWide:
    case kFormant:
    case kPeaking:
    case kNotch: m_bSmoothing = true; break;
    default: m_bSmoothing = false;
    }
}

CBQFilter::TSection CBQFilter::Design(const TValues& values) const
{
    const float fFs = m_pProcData.m_fFs, f = std::max(values.m_fFreq, 1.0f), r = values.m_fResonance;
    switch (m_lMode) {
    case kLowPass: return LowPass(fFs, f, { 1.0 + 6.0 * r, true });
    case kLowPassWide: return LowPass(fFs, f, { 0.25 + 1.5 * r, true });
    case kBandPass: return BandPass(fFs, f, 1.0f + 6.0f * r);
    case kHighPass: return HighPass(fFs, f, { 1.0 + 6.0 * r, true });
    case kHighPassWide: return HighPass(fFs, f, { 1.6 - r, false });
    case kNotchLegacy: return Notch(fFs, f, { 0.01 + 6.0 * r, false });
    case kPeakingStrong: return PeakingEQ(fFs, f, 1.0f, 3.0f * (1.0f + 6.0f * r));
    case kPeakingLegacy: return PeakingEQ(fFs, f, 1.0f, 1.0f + 6.0f * r);
    case kAllPass: return AllPass(fFs, f, { 1.0 + 6.0 * r, false });
    case kFormant: return BandPassConstantSkirt(fFs, f, std::max(200.0f * r, 2.0f) / f, 2.0f * r);
    case kPeaking:
        // Drive 0, 0.5 and 1 give widths of 1/4, 1 and 4 octaves; resonance 0, 0.5 and 1 give -24,
        // 0 and 24 dB.
        return PeakingEQMatched(fFs, f, std::pow(4.0f, 2.0f * values.m_fDrive - 1.0f), 48.0f * r - 24.0f, false);
    case kNotch: return PeakingEQMatched(fFs, f, 0.01f + 6.0f * r, -200.0f, true);
    default: return m_Section;
    }
}

// By the bilinear transform. The sums are in double precision: at low frequencies the poles hardly differ from 1.
CBQFilter::TIntegrators::TIntegrators(const TSection& s)
{
    // The denominator at half the sample rate and at 0 Hz. For a low-pass at 1 Hz and 48000 Hz,
    // fLow is about 1.7e-8, which sums in float would lose; its floor keeps the divisions below
    // from meeting 0.
    const auto fHigh = float(1.0 - s.m_dA1 + s.m_dA2), fLow = std::max(float(1.0 + s.m_dA1 + s.m_dA2), 1e-12f),
               fDamping = 2.0f * float(1.0 - s.m_dA2);
    // A low-pass with a Q of 1 at a quarter of the sample rate has 4/3 for fHigh, fLow and
    // fDamping, hence g = 1 and d = 1/3.
    const float fInvHigh = 1.0f / fHigh, g = std::sqrt(fLow / fHigh), fInvG = std::sqrt(fHigh / fLow),
                d = fHigh / (fHigh + fDamping + fLow);
    // The output is the input times the first of these, the band and the low signal times the others
    const float fAll = float(s.m_dB0 - s.m_dB1 + s.m_dB2) * fInvHigh;
    // At 0 Hz the band signal is 0 and the low signal equals the input, so fAll + fLowPass is the
    // gain there.
    const float fBand = (2.0f * float(s.m_dB0 - s.m_dB2) - fDamping * fAll) * fInvHigh * fInvG,
                fLowPass = float(s.m_dB0 + s.m_dB1 + s.m_dB2) / fLow - fAll;
    // Wide bands hold a large band and a small low signal
    const float fWide = std::max(fDamping * fInvHigh * fInvG, 1.0f), fInvWide = std::min(fHigh / fDamping * g, 1.0f);
    // The states are stored fScale times larger, the low one also divided by fWide, and the output
    // weights undo both.
    const float fScale = std::max(std::max(std::abs(fBand), fWide * std::abs(fLowPass)), 1e-9f),
                fInvScale = 1.0f / fScale;
    const float fCoupling = 2.0f * g * d, fOutBand = d * (fBand + g * fLowPass) * fInvScale;
    // Each vector holds what one source adds to the new band, the new low signal and the output,
    // in this order.
    m_vFromInput = TFloat4{ fCoupling * fScale, fCoupling * g * fScale * fInvWide, float(s.m_dB0), 0.0f };
    m_vFromBand = TFloat4{ 2.0f * d - 1.0f, fCoupling * fInvWide, fOutBand, 0.0f };
    m_vFromLow =
        TFloat4{ -fCoupling * fWide, 1.0f - fCoupling * g, fWide * (fLowPass * fInvScale - g * fOutBand), 0.0f };
}

void CBQFilter::DesignFor(const TValues& values)
{
    if (values == m_Designed)
        return;
    m_Section = Design(values);
    m_Integrators = TIntegrators(m_Section);
    m_Designed = values;
}

void CBQFilter::ClearStates()
{
    for (auto& aChannel : m_aStates)
        std::fill_n(aChannel, 2, 0.0f);
    // m_Designed has to go with the weights: if the same values came again, DesignFor would return
    // early and leave the weights empty.
    m_Section = {};
    m_Integrators = {};
    m_Designed = {};
}

void CBQFilter::Run(const TIntegrators& from, long lFrom, long lTo, long lStride, long lOffset)
{
    // The glide ends at m_Integrators, so DesignFor comes before Run. Passing m_Integrators itself
    // gives steps of 0. lTo has to be above lFrom.
    const float f = 1.0f / float(lTo - lFrom);
    const TFloat4 vInputStep = f * (m_Integrators.m_vFromInput - from.m_vFromInput),
                  vBandStep = f * (m_Integrators.m_vFromBand - from.m_vFromBand);
    const TFloat4 vLowStep = f * (m_Integrators.m_vFromLow - from.m_vFromLow);
    // Both channels at once, since each sample waits for the last one; a single channel is computed twice
    const long lRight = m_lNumChannels > 1 ? 1 : 0;
    const float *pInL = m_pfIn[0] + lOffset, *pInR = m_pfIn[lRight] + lOffset;
    float *pOutL = m_pfOut[0] + lOffset, *pOutR = m_pfOut[lRight] + lOffset;
    TFloat4 vL = { m_aStates[0][0], m_aStates[0][1], 0.0f, 0.0f },
            vR = { m_aStates[lRight][0], m_aStates[lRight][1], 0.0f, 0.0f }; // band, low, output
    TIntegrators s = from;
    for (long i = lFrom * lStride; i < lTo * lStride; i += lStride) {
        s.m_vFromInput += vInputStep;
        s.m_vFromBand += vBandStep;
        s.m_vFromLow += vLowStep;
        const float fInL = pInL[i], fInR = pInR[i];
        vL = s.m_vFromInput * fInL + s.m_vFromBand * vL[0] + s.m_vFromLow * vL[1];
        vR = s.m_vFromInput * fInR + s.m_vFromBand * vR[0] + s.m_vFromLow * vR[1];
        pOutL[i] = vL[2];
        pOutR[i] = vR[2];
        if (!(std::abs(vL[2]) <= 1000.0f)) // also for NaN
            vL = TFloat4{};
        if (!(std::abs(vR[2]) <= 1000.0f))
            vR = TFloat4{};
    }
    // The loop checks the output only; this keeps infinite or NaN states from reaching the next
    // call.
    const auto keep = [this](long c, TFloat4 v) {
        const bool bSound = std::isfinite(v[0] + v[1]);
        m_aStates[c][0] = bSound ? v[0] : 0.0f;
        m_aStates[c][1] = bSound ? v[1] : 0.0f;
    };
    keep(0, vL);
    keep(lRight, vR);
}

void CBQFilter::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    const long lFrames = m_pProcData.m_lFrames;
    lOffset = RunGroup(lStride, lOffset, ppNodes, lStride == 1 ? lFrames : 1);
    bool bReset = m_bReset;
    m_bReset = false;
    if (!m_lUsed || lFrames <= 0)
        return;
    const long lControlBlock = m_pProcData.m_lControlBlockSize, lBlock = m_lCompatMode == 2 ? lFrames : lControlBlock;
    // Modulation has one value per control block: with a stride of 1 and blocks of 32 frames,
    // offset 64 leads to value 2.
    long lMod = lStride == 1 ? lOffset / lControlBlock : lOffset;
    for (long lStart = 0; lStart < lFrames; lStart += lBlock, lMod += lStride) {
        const long lEnd = std::min(lStart + lBlock, lFrames);
        // In a shorter last block, smoothing advances by the block's share of a control block
        const float fSmoothing =
            lEnd - lStart < lControlBlock ? m_fSmoothing * float(lEnd - lStart) / float(lControlBlock) : m_fSmoothing;
        const auto Control = [&](float fValue, int iMod) {
            // Without a buffer the value passes as it is, neither smoothed nor clamped.
            if (!m_pfMod[iMod])
                return fValue;
            float fMod = m_pfMod[iMod][lMod];
            if (m_bSmoothing && iMod < 2) {
                float& fState = m_afSmoothed[iMod];
                // The 1e-10 keeps the state from sinking into denormal numbers while the
                // modulation is 0.
                fState = bReset ? fMod : fState + fSmoothing * (fMod - fState + 1e-10f);
                fMod = fState;
            }
            return std::clamp(fValue + fMod, 0.0f, 1.0f);
        };
        const float fCutoff = Control(m_fCutoff, 0);
        TValues target = { 0.0f, Control(m_fResonance, 1), Control(m_fDrive, 2) };
        const float fHalf = 0.5f * m_Reached.m_fFreq; // older modes fall by at most an octave at a time
        if (m_bLinearCutoff) {
            target.m_fFreq = m_fFreqMin + fCutoff * (m_fFreqMax - m_fFreqMin);
            // From 4000 to 500 Hz takes three blocks: 2000, 1000, 500. The reset asked for here
            // waits for the next call of Process; the one on the note scale below acts in the same
            // block.
            if (!bReset && m_lCompatMode != 0 && target.m_fFreq < fHalf) {
                target.m_fFreq = fHalf;
                m_bReset = true;
            }
        } else if (m_lCompatMode == 0) {
            target.m_fFreq = m_fFreqMin * std::pow(10.0f, fCutoff * m_fLogFreqRatio);
        } else {
            target.m_fFreq = getFrequencyFromMidiPitch(convertCutoffParamToMidiNote(fCutoff));
            if (!bReset && target.m_fFreq < fHalf) {
                target.m_fFreq = fHalf;
                bReset = true;
            }
        }

        if (bReset) {
            ClearStates();
            DesignFor(target);
            Run(m_Integrators, lStart, lEnd, lStride, lOffset);
        } else if (m_lCompatMode == 0 || target == m_Reached) {
            // A copy, since DesignFor overwrites m_Integrators and the glide needs its old weights
            // to start from.
            const TIntegrators before = m_Integrators;
            DesignFor(m_Reached); // new values are heard a control block later
            Run(before, lStart, lEnd, lStride, lOffset);
        } else {
            const float fInvLength = 1.0f / float(lEnd - lStart);
            // Every 4 frames get a design of their own, without a glide. In a block of 32, t ends
            // at 28 / 32; the next block covers the rest, as it sets out from m_Reached.
            for (long i = lStart; i < lEnd; i += 4) {
                const float t = float(i - lStart) * fInvLength;
                DesignFor({ m_Reached.m_fFreq + t * (target.m_fFreq - m_Reached.m_fFreq),
                            m_Reached.m_fResonance + t * (target.m_fResonance - m_Reached.m_fResonance),
                            m_Reached.m_fDrive + t * (target.m_fDrive - m_Reached.m_fDrive) });
                Run(m_Integrators, i, std::min(i + 4, lEnd), lStride, lOffset);
            }
        }
        m_Reached = target;
        bReset = false;
    }
}
}

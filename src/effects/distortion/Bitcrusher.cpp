/*
 * Drives a sound into a limit, rounds it to coarse steps and holds values, then blends it with the
 * dry sound. TSettings::Set turns dB, bits and factors into the numbers the loops use; OnProcess
 * glides towards them and runs each channel up through the oversampler, through Limit and Crush,
 * and down again. The state of a hold lives in one TChannel per channel and carries over from
 * block to block. GetGraphic sends a sine through the same Limit and Crush without an engine, so
 * the picture follows the sound.
 */
#include "effects/distortion/Bitcrusher.h"
#include "dsp/RangeCheck.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

long CBitcrusher::TSettings::Set(float fDrive, float fClipLevel, float fClipMode, float fBits, float fDownsampling)
{
    CRangeCheck clamp;
    m_fDrive = GainFromDb(clamp(fDrive, 0.0f, 100.0f));
    m_fLimit = GainFromDb(clamp(fClipLevel, -50.0f, 20.0f));
    m_iMode = int(clamp(fClipMode, kClip, kFold));
    fBits = clamp(fBits, 1.0f, 24.0f);
    // One bit goes to the sign: 12 bits give 2^11 = 2048 steps per unit.
    m_fSteps = std::exp2(fBits - 1.0f);
    // In double, because a float cannot hold 2^23 + 0.5, which 24 bits need. For whole steps the
    // bias is 0.5, plain rounding. For 1.5 bits it is 0.914, so that -1 gives -1.414 + 0.914 =
    // -0.5, again midway between two thresholds. As the bias stays below 1, silence remains 0.
    const double dRounded = double(m_fSteps) + 0.5;
    m_fBias = float(dRounded - std::floor(dRounded));
    m_fHold = clamp(fDownsampling, 1.0f, 100.0f);
    m_bCrushes = fBits < 24.0f || m_fHold > 1.0f;
    return clamp.Status();
}

CBitcrusher::CBitcrusher(float fFs, long lChannels, long lMaxFrames, bool bOversampling)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, lMaxFrames), m_bOversampling(bOversampling),
      m_Oversampler(bOversampling ? OversamplingAt(fFs) : 1, lChannels, lMaxFrames), m_vChannels(size_t(lChannels)),
      m_vDry(size_t(lChannels), CHistoryBuffer(m_Oversampler.GetLatency(), lMaxFrames)), m_Wet(size_t(lMaxFrames))
{
    if (lMaxFrames == 0)
        throw std::logic_error("CBitcrusher: block size issue");
    const long lGlide = CGlide::Frames(20.0f, fFs);
    // Drive and limit glide at the higher rate, so their length grows with the factor and stays 20
    // ms; the mix runs at the normal rate.
    m_Drive.SetLength(lGlide * m_Oversampler.GetFactor());
    m_Limit.SetLength(lGlide * m_Oversampler.GetFactor());
    m_Mix.SetLength(lGlide);
    m_Mix.Set(1.0f);
}

long CBitcrusher::Coefficients(float fDrive, float fClipLevel, float fClipMode, float fBits, float fDownsampling,
                               float fMix)
{
    CRangeCheck clamp;
    m_Mix.Set(clamp(fMix, 0.0f, 1.0f));
    return std::max(m_Settings.Set(fDrive, fClipLevel, fClipMode, fBits, fDownsampling), clamp.Status());
}

// Takes the value unclamped; OnProcess glides to it from the next block on.
void CBitcrusher::SetClipLevel(float fDB) { m_Settings.m_fLimit = GainFromDb(fDB); }

void CBitcrusher::Reset()
{
    // These two get their targets in OnProcess, so the settings are passed here. The mix already
    // has its target from Set.
    m_Drive.JumpTo(m_Settings.m_fDrive);
    m_Limit.JumpTo(m_Settings.m_fLimit);
    m_Mix.Jump();
    m_Oversampler.Reset();
    std::fill(m_vChannels.begin(), m_vChannels.end(), TChannel());
    for (CHistoryBuffer& dry : m_vDry)
        dry.Reset();
}

void CBitcrusher::Limit(int iMode, TRamp const& drive, TRamp const& limit, float* p, long lFrames)
{
    // Each shape gets a loop of its own, with no choice of mode per frame.
    const auto run = [&](auto shape) {
        for (int i = 0; i < int(lFrames); ++i)
            p[i] = shape(p[i] * drive.At(i), limit.At(i));
    };
    switch (iMode) {
    case kWrap: // whole limits are taken away until it fits
        run([](float x, float c) {
            // With a limit of 1, 2.5 gives k = 2 and leaves 0.5, while 1 gives k = 0 and stays.
            // The limit comes from dB and is above 0, as the division requires.
            const float a = std::abs(x), k = std::max(std::ceil(a / c - 1.0f), 0.0f);
            return std::copysign(a - k * c, x);
        });
        break;
    case kFold: // to and fro between 0 and the limit
        run([](float x, float c) {
            // With a limit of 1, 1.5 becomes 1.5 - 2 = -0.5 and 2.5 becomes 0.5; copysign drops
            // the sign of the difference and puts back that of the input.
            const float a = std::abs(x), fTwice = 2.0f * c;
            return std::copysign(a - std::nearbyint(a / fTwice) * fTwice, x);
        });
        break;
    default: run([](float x, float c) { return std::min(std::max(x, -c), c); });
    }
}

// Keeps the last value while nothing is held, so that a hold that begins then goes on from it
void CBitcrusher::TChannel::Follow(const float* p, long lFrames)
{
    if (lFrames > 0)
        *this = { 0.0f, p[lFrames - 1], 0 };
}

// Rounds the mean of the frames since the last value. At a higher rate they differ less: there it takes the newest.
void CBitcrusher::TChannel::Crush(TSettings const& settings, long lHold, bool bMean, float* p, long lFrames)
{
    const float fSteps = settings.m_fSteps, fBias = settings.m_fBias, fInverse = 1.0f / fSteps;
    const auto round = [=](float x) { return std::floor(fSteps * x + fBias) * fInverse; };
    if (lHold <= 1) {
        for (long i = 0; i < lFrames; ++i)
            p[i] = round(p[i]);
        Follow(p, lFrames);
        return;
    }
    for (long i = 0, n = 0; i < lFrames; i += n) { // up to the frame that brings the next value
        // With a hold of 4, one frame already counted and 10 to go, the spans are 3, 4 and 3, and
        // the last 3 stay counted for the next block. The lower bound of 1 matters when the hold
        // has been shortened below m_lCount: it then ends with the next frame.
        n = std::clamp(lHold - m_lCount, 1L, lFrames - i);
        m_lCount += n;
        // Read before the fill below overwrites it.
        const float fLast = p[i + n - 1];
        if (bMean)
            m_fSum += Vec::Sum(p + i, Vec::TLen(n));
        std::fill_n(p + i, n, m_fHeld);
        if (m_lCount >= lHold) {
            // Divides by the frames really counted, which can differ from lHold after a change of
            // setting.
            p[i + n - 1] = m_fHeld = round(bMean ? m_fSum / float(m_lCount) : fLast);
            m_fSum = 0.0f;
            m_lCount = 0;
        }
    }
}

long CBitcrusher::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames, lFactor = m_Oversampler.GetFactor(), lLatency = m_Oversampler.GetLatency();
    const TRamp drive = m_Drive.To(m_Settings.m_fDrive, lFrames * lFactor),
                limit = m_Limit.To(m_Settings.m_fLimit, lFrames * lFactor), mix = m_Mix.Next(lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        float* const pDry = m_vDry[c].Append(lFrames);
        // The copy comes before any output is written, so a channel may be processed in place.
        std::copy_n(pInfo->m_ppInputs[c], lFrames, pDry);
        float* const pHigh = m_Oversampler.Up(c, pDry, lFrames);
        Limit(m_Settings.m_iMode, drive, limit, pHigh, lFrames * lFactor);
        TChannel& channel = m_vChannels[c];
        if (m_Settings.m_bCrushes)
            channel.Crush(m_Settings, long(m_Settings.m_fHold * float(lFactor)), !m_bOversampling, pHigh,
                          lFrames * lFactor);
        else
            channel.Follow(pHigh, lFrames * lFactor);
        m_Oversampler.Down(c, m_Wet.data(), lFrames);
        // Reads the dry sound as much earlier as the oversampler delays the wet one; otherwise the
        // two would comb.
        mix.Mix(pDry - lLatency, m_Wet.data(), pInfo->m_ppOutputs[c], lFrames);
    }
    return lFrames;
}

void CBitcrusher::GetGraphic(TSettings const& settings, bool bOversampling, float* pOut, int iPoints)
{
    float aSine[kGraphPoints];
    // Divides by one less than the number of points, so that the last one closes the period.
    for (int i = 0; i < kGraphPoints; ++i)
        aSine[i] = float(std::sin(2.0 * M_PI * i / (kGraphPoints - 1)));
    Limit(settings.m_iMode, TRamp{ .m_fTo = settings.m_fDrive }, TRamp{ .m_fTo = settings.m_fLimit }, aSine,
          kGraphPoints);
    if (settings.m_bCrushes)
        TChannel().Crush(settings, long(settings.m_fHold), !bOversampling, aSine, kGraphPoints);
    // The graph has 135 points: for 200 the other 65 become 0, and a negative number writes
    // nothing.
    const int iCount = std::clamp(iPoints, 0, kGraphPoints);
    std::fill_n(std::copy_n(aSine, iCount, pOut), std::max(iPoints - iCount, 0), 0.0f);
}
}

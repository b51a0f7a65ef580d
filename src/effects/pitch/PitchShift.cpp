#include "effects/pitch/PitchShift.h"
#include "dsp/RangeCheck.h"
#include "framework/Smoothing.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr double kAtRest = 0.0;       // frames of delay without a shift, as the dry sound is heard beside it
static constexpr double kHomeFade = 0.01;    // seconds, when a shift ends
static constexpr double kFirstFade = 0.005;  // seconds, when a shift up begins: short, as taps drift apart meanwhile
static constexpr double kNearest = 3.0;      // samples that the interpolation needs on either side
static constexpr double kNearestDown = 10.0; // frames of delay, at least, when a tap takes over
static constexpr float kLongestWave = 0.05f; // seconds

static double Ratio(float fSemitones) { return std::exp2(double(fSemitones) / 12.0); }

// When shifting up, a tap may be 2 * m_dPeriod behind m_dNearestUp: the line has room for that
CPitchShift::CPitchShift(float fFs, long lChannels, float fLongestGrain)
    : CBasicFX(fFs, lChannels, lChannels, nullptr, 0),
      m_dLongest(double(fFs * (0.0042f * fLongestGrain + 2.0f * kLongestWave))), m_Detector(fFs),
      m_vChannels(size_t(lChannels), TChannel(long(m_dLongest) + 2 * kPiece)), m_Wet(size_t(lChannels * kPiece))
{
    for (TChannel& channel : m_vChannels)
        channel.m_Line.m_iInterpolation = CInterpolatedDelayLine::kSixPoints;
    m_Mix.SetLength(CGlide::Frames(10.0f, fFs));
    Set({});
}

long CPitchShift::Set(const TSettings& settings)
{
    CRangeCheck clamp;
    m_Settings = settings;
    m_Mix.Set(0.01f * clamp(settings.m_fMix, 0.0f, 100.0f));
    m_dRatioTo = Ratio(clamp(settings.m_fSemitones, -24.5f, 24.5f));
    m_dGrain = 0.001 * double(clamp(settings.m_fGrain, 4.5f, 200.0f) * m_fFs);
    m_Settings.m_fCrossfade = clamp(settings.m_fCrossfade, 0.0f, 100.0f);
    m_dFade = 0.01 * double(m_Settings.m_fCrossfade);
    m_dNearestUp = m_dGrain + kNearestDown + m_dGrain * m_dFade * (Ratio(settings.m_fReserve) - 1.0);
    return clamp.Status();
}

// Measured with tones: the taps are about 0.85 grains behind m_dNearestUp when shifting up, and 0.7 grains behind the
// newest sample when shifting down
long CPitchShift::Latency(const TSettings& settings, float fFs)
{
    const double dGrain = 0.001 * double(std::clamp(settings.m_fGrain, 4.5f, 200.0f) * fFs),
                 dRoom = 0.01 * double(settings.m_fCrossfade) * (Ratio(settings.m_fReserve) - 1.0);
    return settings.m_fSemitones > 0.0f   ? long(kNearestDown + dGrain * (1.85 + dRoom))
           : settings.m_fSemitones < 0.0f ? long(kNearestDown + dGrain * 0.7)
                                          : long(kAtRest);
}

void CPitchShift::Reset()
{
    for (TChannel& channel : m_vChannels) {
        channel.m_Line.Clear();
        channel.m_iActive = 0;
        channel.m_fFade = 0.0f;
    }
    m_Detector.Reset();
    m_lSinceStart = m_lRun = m_lStepLeft = 0;
    m_dPeriod = 0.0;
    m_bFresh = true;
}

// Settings from before the first sound take effect at once
void CPitchShift::StartAfresh()
{
    m_bFresh = false;
    m_Mix.Jump();
    m_dRatio = m_dRatioTo;
    for (size_t c = 0; c < m_vChannels.size(); ++c) {
        const double dSpeed = SpeedFor(c);
        for (TTap& tap : m_vChannels[c].m_aTaps)
            tap.m_dDelay = tap.m_dStart = dSpeed > 0.0 ? FirstUp() : dSpeed < 0.0 ? kNearestDown : kAtRest;
    }
}

double CPitchShift::SpeedFor(size_t uChannel) const
{
    return (uChannel > 0 && m_Settings.m_bInvert ? 1.0 / m_dRatio : m_dRatio) - 1.0;
}

// A new wave begins. The taps move as many whole ones as fit into the grain, or with m_bEachPeriod only one.
void CPitchShift::FindPeriod()
{
    const long lWave = m_lSinceStart;
    m_lSinceStart = 0;
    if (float(lWave) > kLongestWave * m_fFs) { // there was silence
        m_lRun = 0;
        m_dPeriod = 0.0;
    } else if (m_Settings.m_bEachPeriod) {
        m_dPeriod = double(lWave);
    } else if (double(m_lRun + lWave) <= m_dGrain) {
        m_lRun += lWave;
    } else {
        if (m_lRun > 0)
            m_dPeriod = double(m_lRun);
        m_lRun = lWave;
    }
}

long CPitchShift::OnProcess(TProcessInfo* pInfo)
{
    if (m_bFresh)
        StartAfresh();
    for (long lDone = 0; lDone < pInfo->m_lFrames; lDone += kPiece)
        ProcessPiece(*pInfo, lDone, std::min(kPiece, pInfo->m_lFrames - lDone));
    return pInfo->m_lFrames;
}

void CPitchShift::ProcessPiece(const TProcessInfo& info, long lPiece, long lFrames)
{
    float aSum[kPiece] = {};
    long aStarts[kPiece + 1];
    for (size_t c = 0; c < m_vChannels.size(); ++c) {
        const float* const pIn = info.m_ppInputs[c] + lPiece;
        m_vChannels[c].m_Line.WriteAtPosition(m_lWrite, pIn, lFrames);
        for (long i = 0; i < lFrames; ++i)
            aSum[i] += BoundedSample(pIn[i], 64.0f); // a single bad sample must not upset the detector
    }
    aStarts[m_Detector.Process(aSum, aStarts, lFrames)] = lFrames;

    const long* pStart = aStarts;
    for (long lFrom = 0, n; lFrom < lFrames; lFrom += n) {
        if (*pStart == lFrom) {
            FindPeriod();
            ++pStart;
        }
        n = *pStart - lFrom;
        // Steps go on across blocks, so that the sound doesn't depend on their length
        if (m_dRatio != m_dRatioTo || m_lStepLeft > 0) {
            if (m_lStepLeft == 0) {
                m_lStepLeft = kStep;
                m_dRatio += double(SmoothingWeight(100.0f, m_fFs / float(kStep))) * (m_dRatioTo - m_dRatio);
                if (std::abs(m_dRatioTo - m_dRatio) < 1e-5)
                    m_dRatio = m_dRatioTo;
            }
            n = std::min(n, m_lStepLeft);
            m_lStepLeft -= n;
        }
        for (size_t c = 0; c < m_vChannels.size(); ++c)
            Render(m_vChannels[c], SpeedFor(c), lFrom, m_Wet.data() + long(c) * kPiece + lFrom, n);
        m_lSinceStart += n;
    }
    m_lWrite += lFrames;

    const TRamp mix = m_Mix.Next(lFrames);
    for (size_t c = 0; c < m_vChannels.size(); ++c)
        mix.Mix((m_ppDry ? m_ppDry[c] : info.m_ppInputs[c]) + lPiece, m_Wet.data() + long(c) * kPiece,
                info.m_ppOutputs[c] + lPiece, lFrames);
}

void CPitchShift::TChannel::TakeOver(double dDelay)
{
    m_iActive ^= 1;
    m_aTaps[m_iActive].m_dDelay = m_aTaps[m_iActive].m_dStart = dDelay;
}

// The delay with which the other tap begins: whole periods away. When shifting up, the taps approach the newest sample
// and need room for that.
double CPitchShift::NextDelay(double dFrom, double dSpeed) const
{
    const double dPeriod = m_dPeriod;
    double dTo = dSpeed > 0.0 ? FirstUp() : m_dGrain + kNearestDown;
    if (dPeriod > 0.0) {
        const double dMost = dSpeed > 0.0 ? m_dNearestUp + 2.0 * dPeriod : kNearestDown + dPeriod;
        dTo = dFrom + dPeriod * std::floor((dMost - dFrom) / dPeriod);
    }
    return std::clamp(dTo, kNearest, m_dLongest);
}

void CPitchShift::ReadTap(TChannel& channel, TTap& tap, double dSpeed, long lFrom, float* pOut, long lFrames) const
{
    const auto lDelay = long(tap.m_dDelay);
    const auto fRest = float(tap.m_dDelay - double(lDelay));
    if (dSpeed == 0.0 && fRest == 0.0f)
        return channel.m_Line.ReadAtPosition(m_lWrite + lFrom - lDelay, pOut, lFrames);
    // The tap must not overtake the newest sample
    const auto fSpeed = float(std::min(dSpeed, std::max(tap.m_dDelay - kNearest, 0.0) / double(lFrames)));
    alignas(64) float aDelays[kPiece];
    for (long i = 0; i < lFrames; ++i)
        aDelays[i] = fRest - fSpeed * float(i + 1);
    if (tap.m_dDelay < kNearest) // a shift begins
        channel.m_Line.ReadDelayed(m_lWrite + lFrom - lDelay, lDelay, aDelays, pOut, lFrames);
    else
        channel.m_Line.ReadMoving(m_lWrite + lFrom - lDelay, aDelays, -1.0f, pOut, lFrames);
    tap.m_dDelay -= double(fSpeed) * double(lFrames);
}

void CPitchShift::Render(TChannel& channel, double dSpeed, long lFrom, float* pOut, long lFrames) const
{
    const double dPeriod = m_dPeriod > 0.0 ? m_dPeriod : m_dGrain;
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = lFrames - lDone;
        const auto framesFor = [](double dWay, double dStep) { return std::max(long(std::ceil(dWay / dStep)), 1L); };
        float* const p = pOut + lDone;
        const TTap& tap = channel.m_aTaps[channel.m_iActive];
        const bool bAlone = channel.m_fFade == float(channel.m_iActive);
        if (bAlone && dSpeed != 0.0) {
            // From rest (delay 0) the way counts from kNearestDown, or later taps would all stay a period farther away
            double dRoom = dPeriod - std::abs(tap.m_dDelay - std::max(tap.m_dStart, kNearestDown));
            if (dSpeed > 0.0)
                dRoom = std::min(dRoom, tap.m_dDelay - kNearest);
            if (dRoom > 0.0)
                n = std::min(n, framesFor(dRoom, std::abs(dSpeed)));
            else
                channel.TakeOver(NextDelay(tap.m_dDelay, dSpeed));
        } else if (bAlone && tap.m_dDelay != kAtRest) { // the shift has ended
            channel.TakeOver(kAtRest);
        }
        TTap& active = channel.m_aTaps[channel.m_iActive];
        const auto fTo = float(channel.m_iActive);
        if (channel.m_fFade == fTo) {
            ReadTap(channel, active, dSpeed, lFrom + lDone, p, n);
            continue;
        }
        TTap& other = channel.m_aTaps[channel.m_iActive ^ 1];
        const double dFade = dSpeed == 0.0               ? kHomeFade * double(m_fFs)
                             : other.m_dDelay == kAtRest ? kFirstFade * double(m_fFs)
                                                         : m_dFade * (m_Settings.m_bEachPeriod ? dPeriod : m_dGrain);
        const auto fFadeStep = float((1.0 + std::max(dSpeed, 0.0)) / std::max(dFade, 1.0));
        n = std::min(n, framesFor(double(std::abs(fTo - channel.m_fFade)), double(fFadeStep)));
        alignas(64) float aOther[kPiece];
        ReadTap(channel, active, dSpeed, lFrom + lDone, p, n);
        ReadTap(channel, other, dSpeed, lFrom + lDone, aOther, n);
        const float fLeft = std::abs(fTo - channel.m_fFade); // share of the other tap
        for (long i = 0; i < n; ++i)
            p[i] += std::max(fLeft - fFadeStep * float(i + 1), 0.0f) * (aOther[i] - p[i]);
        const float fRest = std::max(fLeft - fFadeStep * float(n), 0.0f);
        channel.m_fFade = channel.m_iActive ? 1.0f - fRest : fRest;
    }
}
}

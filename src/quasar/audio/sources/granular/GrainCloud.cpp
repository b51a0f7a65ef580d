#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/sources/granular/GranularVoice.h"
#include <cmath>
#include <utility>

namespace QuasarAudioLib2 {

static constexpr int kFrames = kQuasarBlock;

void GrainCloud::reset()
{
    m_Motion = {};
    m_bBegun = false;
    m_iCountdown = 0;
    m_iSinceLook = 0;
    m_iGrains = 0;
}

// A tap whose grains are all busy leaves one out
void GrainCloud::Add(const Grain& grain)
{
    int iBusy = 0;
    for (const Grain& other : Grains())
        iBusy += other.m_iTap == grain.m_iTap && other.Left(grain) > kMaxDensity;
    if (iBusy < kMaxDensity && m_iGrains < int(std::size(m_aGrains)))
        m_aGrains[m_iGrains++] = grain;
}

SampleSeam GrainCloud::Settings::FileLoop() const
{
    const AudioFile& file = *m_pFile;
    const int iFrames = int(file.numFrames());
    if (m_eLoop == kLoopNone)
        return {};
    if (m_eLoop == kLoopAll || file.getLoopEndSample() == 0)
        return { 0, iFrames };
    const int iStart = std::clamp(file.getLoopStartSample(), 0, iFrames);
    const int iEnd = std::clamp(file.getLoopEndSample(), 0, iFrames);
    return iEnd > iStart ? SampleSeam{ iStart, iEnd } : SampleSeam{}; // of a damaged file
}

void GrainCloud::process(float fSampleRate, const Settings& settings, float* pLeft, float* pRight,
                         VXRandomnessSource& random)
{
    const AudioFile& file = *settings.m_pFile;
    if (m_pFile != &file) {
        m_pFile = &file;
        m_iGrains = 0;
    }
    const int iDensity = std::clamp(settings.m_iDensity, 1, kMaxDensity);
    const int iTaps = std::clamp(settings.m_iTaps, 1, kMaxTaps);
    const float fSize = std::max(settings.m_fSize, 0.001f);
    const int iSpacing = std::max(int(fSampleRate * fSize / float(iDensity)), 1);

    const double dRate = file.samplerate(), dDuration = double(file.getNumSamples()) / dRate;
    const bool bWhole = settings.m_eLoop == kLoopAll || file.getLoopEndSample() == 0;
    const double dLoopEnd = bWhole ? dDuration : std::min(double(file.getLoopEndSample()) / dRate, dDuration);
    const double dTapStep = dDuration / double(iTaps) * double(settings.m_fTapSpacing);
    const double dRootHz = 440.0 * std::exp2(double(settings.m_iRootKey - 69) / 12.0);

    m_Motion.Step({ settings.m_fStart, settings.m_fEnd }, settings.m_Loop, settings.m_bLed, dRate, fSampleRate);
    const double dRead = double(settings.m_pHz[0]) / dRootHz * dRate; // frames a second
    const double dReach = double(fSize) * std::max(std::abs(m_Motion.Speed()) * double(fSampleRate), dRead);
    if (settings.m_bFollowWave && settings.m_Loop != m_Loop)
        TakeLoop(settings, dReach);

    // Without random time a note sounds the same each time
    const bool bAlike = settings.m_bFollowWave && !(settings.m_fRandomTime > 0.0f);
    if (!m_bBegun)
        m_Alike.state = uint32_t(std::lround(12.0f * std::log2(settings.m_pHz[0]))); // other keys, other grains
    VXRandomnessSource& randomTime = bAlike ? m_Alike : random;

    const bool bLeaps = settings.m_bFollowWave && m_Motion.Leaps(); // until it has arrived, what was there goes on
    int iFrame = m_iCountdown;
    for (; iFrame < kFrames; iFrame += iSpacing, m_iSinceLook += iSpacing) {
        const bool bFirst = !std::exchange(m_bBegun, true);
        constexpr int kSoon = 4 * kFrames; // looking for waves more often would cost more than short grains do
        if (m_iSinceLook >= kSoon)
            m_iSinceLook = 0;
        if (settings.m_bOver || double(settings.m_fStart) >= dDuration)
            continue;
        if (bLeaps && !bFirst && m_Motion.Before() + double(fSize) > dDuration) // or has ended
            continue;
        const int iPoint = iFrame / (kFrames / (kQuasarBlockPoints - 1));
        const float fTime = randomTime.Uniform() - 0.5f, fPan = random.Uniform() - 0.5f;
        const float fVolume = settings.m_pVolume[iPoint];
        const float fAmplitude = settings.m_fLevel * fVolume * fVolume * fVolume / float(iDensity);
        if (!(fAmplitude > 0.0f))
            continue;
        const double dRatio = double(settings.m_pHz[iPoint]) / dRootHz;
        const double dWay = double(iFrame) / double(kFrames);
        const double dCentre =
            bLeaps ? m_Motion.Before() : (1.0 - dWay) * double(settings.m_fStart) + dWay * double(settings.m_fEnd);
        const double dAhead = pRight ? std::abs(double(settings.m_fStereoOffset) * double(fSize) * dRate) : 0.0;
        const auto start = [&](float fSpray, float fGrainPan, int iElapsed) {
            const double dSpray = double(fSpray * settings.m_fRandomTime * kSpray);
            for (int iTap = 0; iTap < iTaps; ++iTap) {
                double d = dCentre + dSpray + dTapStep * double(iTap);
                if (d >= dDuration)
                    d -= dDuration;
                // Where the loop turns, grains stay a second away from what lies behind it
                if (settings.m_eLoop == kLoopForwardBack && !settings.m_bLegacy &&
                    d + double(fSize) * dRatio >= dLoopEnd)
                    d = dLoopEnd - double(fSize) - 1.0 - std::abs(dSpray);
                d = std::max(d, 0.0);
                if (d >= dDuration) {
                    if (bFirst && settings.m_bLegacy)
                        continue;
                    d = dDuration - 1e-6;
                }
                Grain grain = { .m_fStep = float(dRatio * dRate / double(fSampleRate)),
                                .m_fAmplitude = fAmplitude,
                                .m_fPan = fGrainPan,
                                .m_iElapsed = iElapsed,
                                .m_iLength = int(fSize * fSampleRate + 0.5f),
                                .m_iFirst = iFrame,
                                .m_iTap = iTap,
                                .m_bLeftAhead = pRight && settings.m_fStereoOffset < 0.0f };
                if (settings.m_bFollowWave) {
                    grain.m_iAhead = int(std::lround((d - dCentre - dSpray) * dRate));
                    d = FollowWave(settings, dReach, d, fSpray, bFirst, grain);
                    if (grain.m_bTogether) // they would add up to far more than others do
                        grain.m_fAmplitude *= 1.0f / std::sqrt(float(iTaps));
                }
                grain.m_aPlaces[0] = d * dRate + (grain.m_bLeftAhead ? dAhead : 0.0);
                grain.m_aPlaces[1] = d * dRate + (grain.m_bLeftAhead ? 0.0 : dAhead);
                Add(grain);
            }
        };
        if (bFirst) { // a cloud begins as if it had been there before
            // Notes of a chord don't look for their waves in the same block
            const int iBefore = settings.m_bFollowWave ? int(randomTime.Uniform() * float(iSpacing)) : 0;
            for (int i = 0; i < iDensity; ++i)
                start(randomTime.Uniform() - 0.5f, 0.5f, i * iSpacing + iBefore);
            iFrame -= iBefore;
        } else
            start(fTime, 0.5f + settings.m_fRandomPan * fPan, 0);
    }
    m_iCountdown = iFrame - kFrames;
    Render(settings, pLeft, pRight);
}

// One channel of a grain: its sound times gains, added to a block
static void AddGrain(const AudioFile& file, int iChannel, double& dPlace, float fStep, const float* pGains, int iFrames,
                     const SampleSeam& loop, float* pTo)
{
    const int iLast = int(file.numFrames()) - 1;
    const double dEnd = loop.m_iEnd > 0 ? double(loop.m_iEnd) : double(iLast + 1), dFade = dEnd - loop.m_iFade;
    for (int iDone = 0; iDone < iFrames;) {
        if (dPlace < 0.0) { // silence
            const int iSilent = int(std::min(std::ceil(-dPlace / double(fStep)), double(iFrames - iDone)));
            dPlace += double(fStep) * double(iSilent);
            iDone += iSilent;
            continue;
        }
        if (dPlace >= dEnd) {
            if (loop.m_iEnd == 0)
                return;
            dPlace = loop.m_iStart + std::fmod(dPlace - loop.m_iStart, double(loop.m_iEnd - loop.m_iStart));
        }
        const bool bFades = dPlace >= dFade;
        const double dThere = std::ceil(((bFades ? dEnd : dFade) - dPlace) / double(fStep));
        const int iRun = dThere < double(iFrames - iDone) ? std::max(int(dThere), 1) : iFrames - iDone;
        const SampleReader reader(file.getSamples(iChannel), iLast, { dPlace, fStep, 0.0f },
                                  loop.m_iFade > 0 ? SampleSeam{} : loop);
        const auto read = [&](int i) {
            const SampleReader::Places places = reader.PlacesAt(i);
            const TFloat8 v = reader.Read(places);
            if (!bFades)
                return v;
            const TFloat8 vWay = (__builtin_convertvector(places.m_vFrames - int(dFade), TFloat8) + places.m_vBetween) *
                                 (1.0f / float(loop.m_iFade));
            const TFloat8 vBefore =
                reader.Read({ places.m_vFrames + (loop.m_iStart - loop.m_iEnd), places.m_vBetween });
            return v + vWay * vWay * (3.0f - 2.0f * vWay) * (vBefore - v);
        };
        int i = 0;
        for (; i + 8 <= iRun; i += 8) {
            float* const p = pTo + iDone + i;
            Store8(p, Load8(p) + Load8(pGains + iDone + i) * read(i));
        }
        if (i < iRun) {
            const TFloat8 v = Load8(pGains + iDone + i) * read(i);
            for (int k = 0; i + k < iRun; ++k)
                pTo[iDone + i + k] += v[k];
        }
        dPlace += double(fStep) * double(iRun);
        iDone += iRun;
    }
}

void GrainCloud::Render(const Settings& settings, float* pLeft, float* pRight)
{
    const AudioFile& file = *settings.m_pFile;
    const bool bStereo = pRight && file.getNumChannels() > 1;
    const SampleSeam common = settings.FileLoop();
    const float* const pWindow = settings.m_pWindow;
    for (int i = 0; i < m_iGrains;) {
        Grain& grain = m_aGrains[i];
        const SampleSeam& loop = grain.m_Turn.m_iFade > 0 ? grain.m_Turn : common;
        const int iFrames = std::min(grain.m_iLength - grain.m_iElapsed, kFrames - grain.m_iFirst);

        // The window bends every eight frames
        const float fScale = float(kWindow - 1) / float(std::max(grain.m_iLength, 1));
        const auto window = [&](int iElapsed) {
            const float f = std::min(fScale * float(iElapsed), float(kWindow - 1));
            const int k = std::min(int(f), kWindow - 2);
            return pWindow[k] + (f - float(k)) * (pWindow[k + 1] - pWindow[k]);
        };
        float aGains[2][kFrames + 8];
        const float aSides[2] = { pRight ? 2.0f * (1.0f - grain.m_fPan) : 1.0f, 2.0f * grain.m_fPan };
        float fFrom = window(grain.m_iElapsed) * grain.m_fAmplitude * (1.0f / 32768.0f);
        for (int k = 0; k < iFrames; k += 8) {
            const float fTo = window(grain.m_iElapsed + k + 8) * grain.m_fAmplitude * (1.0f / 32768.0f);
            const TFloat8 v = Splat8(fFrom) + Splat8((fTo - fFrom) * 0.125f) * (kCountTo8 - 1.0f);
            Store8(aGains[0] + k, v * aSides[0]);
            if (pRight)
                Store8(aGains[1] + k, v * aSides[1]);
            fFrom = fTo;
        }
        AddGrain(file, 0, grain.m_aPlaces[0], grain.m_fStep, aGains[0], iFrames, loop, pLeft + grain.m_iFirst);
        if (pRight)
            AddGrain(file, bStereo, grain.m_aPlaces[1], grain.m_fStep, aGains[1], iFrames, loop,
                     pRight + grain.m_iFirst);
        grain.m_iElapsed += iFrames;
        grain.m_iFirst = 0;
        const auto isOver = [&](double d) { return loop.m_iEnd == 0 && d >= double(file.numFrames()); };
        if (grain.m_iElapsed >= grain.m_iLength || (isOver(grain.m_aPlaces[0]) && isOver(grain.m_aPlaces[1])))
            grain = m_aGrains[--m_iGrains];
        else
            ++i;
    }
}
}

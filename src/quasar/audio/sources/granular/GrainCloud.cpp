#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/sources/granular/GranularVoice.h"
#include "quasar/audio/sources/granular/SameWave.h"
#include <cmath>
#include <utility>

namespace QuasarAudioLib2 {

static constexpr int kFrames = kQuasarBlock;

void GrainCloud::reset()
{
    m_bBegun = false;
    m_iCountdown = 0;
    m_iSinceLook = 0;
    m_iGrains = 0;
}

// What the grains that begin at one moment have in common
struct GrainCloud::Event
{
    const AudioFile& m_File;
    int m_iFrame; // in the block
    float m_fStep, m_fAmplitude;
    float m_fTogether; // gain of taps that go on with one wave: they would add up to far more than others do
    double m_dSpeed;   // at which the place moves, in frames of the sample
    int m_iLength;     // frames
    double m_dAhead;   // frames by which one channel is ahead
    bool m_bLeftAhead;
    bool m_bFirst;  // of the cloud
    bool m_bGoesOn; // where the newest grain is, without a look at the wave
};

// A tap whose grains are all busy leaves one out
void GrainCloud::Add(const Event& event, int iTap, Start start, float fPan, int iElapsed)
{
    int iBusy = 0;
    for (int i = 0; i < m_iGrains; ++i)
        iBusy += m_aGrains[i].m_iTap == iTap && m_aGrains[i].m_iLength - m_aGrains[i].m_iElapsed >
                                                    event.m_iFrame - m_aGrains[i].m_iFirst + kMaxDensity;
    if (iBusy >= kMaxDensity || m_iGrains == int(std::size(m_aGrains)))
        return;
    Grain& grain = m_aGrains[m_iGrains++];
    const double dPlace = start.m_dSeconds * event.m_File.samplerate();
    grain.m_aPlaces[0] = dPlace + (event.m_bLeftAhead ? event.m_dAhead : 0.0);
    grain.m_aPlaces[1] = dPlace + (event.m_bLeftAhead ? 0.0 : event.m_dAhead);
    grain.m_fStep = event.m_fStep;
    grain.m_fAmplitude = event.m_fAmplitude * (start.m_bTogether ? event.m_fTogether : 1.0f);
    grain.m_bTogether = start.m_bTogether;
    grain.m_fPan = fPan;
    grain.m_iElapsed = iElapsed;
    grain.m_iLength = event.m_iLength;
    grain.m_iFirst = event.m_iFrame;
    grain.m_iTap = iTap;
}

// Where a grain goes on with the wave of those before it
GrainCloud::Start GrainCloud::FollowWave(const Event& event, const SampleSeam& loop, int iTap, double dSeconds,
                                         float fSpray, float fRandomTime) const
{
    const auto left = [&](const Grain& grain) {
        return grain.m_iLength - grain.m_iElapsed - (event.m_iFrame - grain.m_iFirst);
    };
    const Grain *pBefore = nullptr, *pNewest = nullptr; // of its tap, and of them all
    for (int i = 0; i < m_iGrains; ++i) {
        const Grain& grain = m_aGrains[i];
        if (grain.m_iTap == iTap && left(grain) > (pBefore ? left(*pBefore) : 0))
            pBefore = &grain;
        if (!pNewest || left(grain) > left(*pNewest))
            pNewest = &grain;
    }
    if (!pBefore)
        return { dSeconds };
    const double dRate = event.m_File.samplerate(), dStep = event.m_fStep, dLength = event.m_iLength;
    const auto heard = [&](const Grain& grain, double dFrames) { // so many frames of output from here on
        return grain.m_aPlaces[event.m_bLeftAhead && event.m_dAhead > 0.0] +
               double(grain.m_fStep) * (double(event.m_iFrame - grain.m_iFirst) + dFrames);
    };
    const double dHeard = heard(*pBefore, 0.0);
    const Start goesOn = { dHeard / dRate, pBefore->m_bTogether };
    if (event.m_bFirst)
        return goesOn;

    // All grains play a hit at the moment when their place comes to it, so it is heard once, as it was struck. Those
    // that end before that moment don't reach it
    const double dPlace = dSeconds * dRate, dToHit = FramesToHit(event.m_File, loop, dPlace);
    if (dToHit < event.m_dSpeed * dLength) {
        const double dRatio = dStep / event.m_dSpeed, dStart = dPlace + dToHit * (1.0 - dRatio);
        const bool bSame = std::abs(dStart - dHeard) < 0.0016 * dRate * dRatio; // but for a little random time
        return bSame ? goesOn : Start{ std::max(dStart, 0.0) / dRate };
    }
    const double dLast = dPlace + dToHit - dStep * dLength;
    if (event.m_bGoesOn && dHeard < dLast)
        return goesOn;

    const auto find = [&](const Grain& grain) {
        const double dMiddle = 0.5 * double(left(grain));
        return FindSameWave(
            { event.m_File, loop, heard(grain, dMiddle), std::min(dPlace, dLast), dMiddle * dStep, dLast });
    };
    std::optional<double> same = find(left(*pNewest) > left(*pBefore) ? *pNewest : *pBefore);
    const bool bTogether = same.has_value();
    if (!same && left(*pNewest) > left(*pBefore)) // other taps may play other notes
        same = find(*pBefore);
    if (!same && FramesToHit(event.m_File, loop, dPlace - 0.5 * dRate) < dRate) { // it belongs to what is struck
        const bool bNear = std::abs(dPlace - dHeard) < 0.005 * dRate;
        const auto isFree = [&](double d) { return FramesToHit(event.m_File, loop, d) > dStep * dLength - 1.0; };
        if (dLast > 0.0 && dLast < (bNear ? dHeard : dPlace) && isFree(dLast)) { // there is room behind the last hit
            const double dBeside = std::max(dLast - 0.02 * double(0.5f + fSpray) * dRate, 0.0);
            return { (isFree(dBeside) ? dBeside : dLast) / dRate }; // noise would buzz if all began at one place
        }
        return bNear ? goesOn : Start{ dSeconds };
    }
    // Random time moves grains by whole cycles, and from 10 % on a share of it comes on top. Steady noise would be
    // louder near its own key if they began together there
    const float fBeside = same ? 0.05f * fRandomTime * std::max(fRandomTime - 0.1f, 0.0f) : 0.02f;
    return { std::max((same ? *same / dRate : dSeconds) + double(fSpray * fBeside), 0.0), bTogether };
}

static SampleSeam LoopOf(const SampleSettings& settings)
{
    const AudioFile& file = *settings.m_pFile;
    const int iFrames = int(file.numFrames());
    if (settings.m_eLoop == kLoopNone)
        return {};
    if (settings.m_eLoop == kLoopAll || file.getLoopEndSample() == 0)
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

    const SampleSeam loop = LoopOf(settings);

    // Without random time a note sounds the same each time
    const bool bAlike = settings.m_bFollowWave && !(settings.m_fRandomTime > 0.0f);
    if (!m_bBegun)
        m_Alike.state = uint32_t(std::lround(12.0f * std::log2(settings.m_pHz[0]))); // other keys, other grains
    VXRandomnessSource& randomTime = bAlike ? m_Alike : random;

    int iFrame = m_iCountdown;
    for (; iFrame < kFrames; iFrame += iSpacing) {
        const bool bFirst = !std::exchange(m_bBegun, true);
        constexpr int kSoon = 4 * kFrames; // looking for waves more often would cost more than short grains do
        const bool bGoesOn = m_iSinceLook < kSoon;
        m_iSinceLook = (bGoesOn ? m_iSinceLook : 0) + iSpacing;
        if (settings.m_bOver || double(settings.m_fStart) >= dDuration)
            continue;
        const int iPoint = iFrame / (kFrames / (kQuasarBlockPoints - 1));
        const float fTime = randomTime.Uniform() - 0.5f, fPan = random.Uniform() - 0.5f;
        const float fVolume = settings.m_pVolume[iPoint];
        const double dRatio = double(settings.m_pHz[iPoint]) / dRootHz;
        const Event event = { file,
                              iFrame,
                              float(dRatio * dRate / double(fSampleRate)),
                              settings.m_fLevel * fVolume * fVolume * fVolume / float(iDensity),
                              1.0f / std::sqrt(float(iTaps)),
                              double(settings.m_fEnd - settings.m_fStart) * dRate / double(kFrames),
                              int(fSize * fSampleRate + 0.5f),
                              pRight ? std::abs(double(settings.m_fStereoOffset) * double(fSize) * dRate) : 0.0,
                              settings.m_fStereoOffset < 0.0f,
                              bFirst,
                              bGoesOn };
        if (!(event.m_fAmplitude > 0.0f))
            continue;

        const double dWay = double(iFrame) / double(kFrames);
        const double dCentre = (1.0 - dWay) * double(settings.m_fStart) + dWay * double(settings.m_fEnd);
        const auto start = [&](float fSpray, float fGrainPan, int iElapsed) {
            const double dSpray = double(fSpray * settings.m_fRandomTime * 0.05f);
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
                const Start place = settings.m_bFollowWave
                                        ? FollowWave(event, loop, iTap, d, fSpray, settings.m_fRandomTime)
                                        : Start{ d };
                Add(event, iTap, place, fGrainPan, iElapsed);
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
    for (int iDone = 0; iDone < iFrames;) {
        const double dEnd = loop.m_iEnd > 0 ? double(loop.m_iEnd) : double(iLast + 1);
        if (dPlace >= dEnd) {
            if (loop.m_iEnd == 0)
                return;
            dPlace = loop.m_iStart + std::fmod(dPlace - loop.m_iStart, double(loop.m_iEnd - loop.m_iStart));
        }
        const double dThere = std::ceil((dEnd - dPlace) / double(fStep));
        const int iRun = dThere < double(iFrames - iDone) ? std::max(int(dThere), 1) : iFrames - iDone;
        const SampleReader reader(file.getSamples(iChannel), iLast, { dPlace, fStep, 0.0f }, loop);
        int i = 0;
        for (; i + 8 <= iRun; i += 8) {
            float* const p = pTo + iDone + i;
            Store8(p, Load8(p) + Load8(pGains + iDone + i) * reader.Read(reader.PlacesAt(i)));
        }
        if (i < iRun) {
            const TFloat8 v = Load8(pGains + iDone + i) * reader.Read(reader.PlacesAt(i));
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
    const SampleSeam loop = LoopOf(settings);
    const float* const pWindow = settings.m_pWindow;
    for (int i = 0; i < m_iGrains;) {
        Grain& grain = m_aGrains[i];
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

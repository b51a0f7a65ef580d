#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/sources/granular/GranularVoice.h"
#include "quasar/audio/sources/granular/SameWave.h"
#include <cmath>
#include <utility>

namespace QuasarAudioLib2 {

static constexpr int kFrames = kQuasarBlock;
static constexpr float kSpray = 0.05f; // seconds, for the whole of random time

void GrainCloud::reset()
{
    m_Motion = {};
    m_bBegun = false;
    m_iCountdown = 0;
    m_iSinceLook = 0;
    m_iGrains = 0;
}

// What the grains that begin at one moment have in common
struct GrainCloud::Event
{
    const AudioFile& m_File;
    const SampleSeam& m_Loop; // the file's
    int m_iFrame;             // in the block
    float m_fStep, m_fAmplitude;
    float m_fTogether; // gain of taps that go on with one wave: they would add up to far more than others do
    double m_dSpeed;   // at which the place moves, in frames of the sample
    bool m_bLed;       // by a handle
    bool m_bStands;    // there, or nearly so: it may never come to what lies ahead
    int m_iLength;     // frames
    double m_dAhead;   // frames by which one channel is ahead
    bool m_bLeftAhead;
    bool m_bFirst;  // of the cloud
    bool m_bGoesOn; // where the newest grain is, without a look at the wave
};

// A tap whose grains are all busy leaves one out
void GrainCloud::Add(const Event& event, Tap tap, Start start, float fPan, int iElapsed)
{
    int iBusy = 0;
    for (int i = 0; i < m_iGrains; ++i)
        iBusy += m_aGrains[i].m_Tap.m_iTap == tap.m_iTap && m_aGrains[i].m_iLength - m_aGrains[i].m_iElapsed >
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
    grain.m_bStrikes = start.m_bStrikes;
    grain.m_fPan = fPan;
    grain.m_iElapsed = iElapsed;
    grain.m_iLength = event.m_iLength;
    grain.m_iFirst = event.m_iFrame;
    grain.m_Tap = tap;
}

// Of long stretches only a part is looked at, since many notes may begin at once
static int Loudest(const AudioFile& file, double dFrom, double dTo)
{
    constexpr int kRun = 16;
    const int iFrom = int(std::max(dFrom, 0.0)), iTo = std::min(int(dTo), int(file.numFrames()));
    const int iStep = std::max((iTo - iFrom) / 256, kRun);
    int aMost[kRun] = {};
    for (int c = 0; c < file.getNumChannels(); ++c) {
        const short* const p = file.getSamples(c);
        for (int i = iFrom; i + kRun <= iTo; i += iStep)
            for (int k = 0; k < kRun; ++k)
                aMost[k] = std::max(aMost[k], std::abs(int(p[i + k])));
    }
    return *std::max_element(aMost, aMost + kRun);
}

// Whether next to nothing lies before a hit, which may come round the loop
static bool IsFromSilence(const AudioFile& file, const SampleSeam& loop, double dFrom, double dHit)
{
    int iBeforeEnd = 0;
    if (loop.m_iEnd > 0 && dHit >= loop.m_iEnd) {
        const double dRest = std::fmod(dHit - loop.m_iStart, loop.m_iEnd - loop.m_iStart), dLength = dHit - dFrom;
        if (dLength > dRest)
            iBeforeEnd = Loudest(file, loop.m_iEnd - (dLength - dRest), loop.m_iEnd);
        dHit = loop.m_iStart + dRest;
        dFrom = dHit - std::min(dLength, dRest);
    }
    return 8 * std::max(iBeforeEnd, Loudest(file, dFrom, dHit)) < Loudest(file, dHit, dHit + 2 * file.getHitLength());
}

// As hits of dry drums do, not those of pianos. The first wave need not be the loudest one: many drum loops are limited
static bool FadesAtOnce(const AudioFile& file, double dHit)
{
    const double dRate = file.samplerate(), dSoon = dHit + std::min(FramesToHit(file, {}, dHit), 0.1 * dRate);
    return 3 * Loudest(file, dSoon - 0.02 * dRate, dSoon) < 2 * Loudest(file, dHit, dHit + 2 * file.getHitLength());
}

// Where a grain goes on with the wave of those before it
GrainCloud::Start GrainCloud::FollowWave(const Event& event, const Tap& tap, double dSeconds, float fSpray,
                                         float fRandomTime) const
{
    const auto left = [&](const Grain& grain) {
        return grain.m_iLength - grain.m_iElapsed - (event.m_iFrame - grain.m_iFirst);
    };
    const Grain *pBefore = nullptr, *pNewest = nullptr; // of its tap, and of them all
    for (int i = 0; i < m_iGrains; ++i) {
        const Grain& grain = m_aGrains[i];
        if (grain.m_Tap.m_iTap == tap.m_iTap && left(grain) > (pBefore ? left(*pBefore) : 0))
            pBefore = &grain;
        if (!pNewest || left(grain) > left(*pNewest))
            pNewest = &grain;
    }
    const double dRate = event.m_File.samplerate(), dStep = event.m_fStep, dLength = event.m_iLength;
    const bool bTurns = tap.m_Turn.m_iFade > 0;
    const SampleSeam& loop = bTurns ? tap.m_Turn : event.m_Loop;
    const double dPlace = dSeconds * dRate, dToHit = FramesToHit(event.m_File, loop, dPlace);
    if (!pBefore) { // a note sounds at once, but what is struck behind a silence comes in its time
        const double dHit = dPlace + dToHit, dInTime = dHit - std::min(dToHit / event.m_dSpeed, dLength) * dStep;
        const bool bWaits = event.m_bFirst && event.m_dSpeed > 0.0 && !event.m_bStands &&
                            dToHit < std::max(dStep, event.m_dSpeed) * dLength &&
                            IsFromSilence(event.m_File, loop, std::min(dPlace, dInTime), dHit);
        return { bWaits ? dInTime / dRate : dSeconds };
    }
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
    double dToNext = dToHit;
    if (event.m_dSpeed < 0.0) { // back to drums, not to consonants: the vowel behind would be lost
        const double dHit = LastHit(event.m_File, dPlace);
        dToNext = dHit >= 0.0 && FadesAtOnce(event.m_File, dHit) ? dHit - dPlace : -HUGE_VAL;
    }
    const double dUntil = dToNext / event.m_dSpeed; // frames of output
    const bool bBehindTurn = !bTurns && tap.m_Turn.m_iEnd > 0 && dPlace + dToNext >= tap.m_Turn.m_iEnd;
    // Before the first frame is silence. What swells from there on would get a hole, if a grain began with it
    const auto fits = [&](double dStart, double dHit) {
        return dStart >= 0.0 || IsFromSilence(event.m_File, loop, 0.0, dHit);
    };
    const double dLast = dPlace + dToHit - dStep * dLength; // a grain from there ends with the hit
    if (event.m_bStands) { // a tone before the hit goes on alone if it has room; else there would be next to nothing
        const double dHit = dPlace + dToHit, dPiece = event.m_File.getHitLength(), dBegins = dHit - dPiece;
        const auto isFromSilence = [&] { // some hits are found a little late
            return IsFromSilence(event.m_File, loop, dPlace, dHit) ||
                   IsFromSilence(event.m_File, loop, std::min(dPlace, dBegins - 2.0 * dPiece), dBegins);
        };
        if (dPlace > dLast && (dLast < 0.0 || isFromSilence()))
            return { dSeconds };
    } else if (dUntil < dLength && !bBehindTurn) {
        const double dRatio = dStep / event.m_dSpeed;
        double dStart = dPlace + dToNext - dUntil * dStep;
        const double dRound = bTurns ? double(loop.m_iEnd - loop.m_iStart) : HUGE_VAL;
        // A grain is loudest in its middle. Where the loop is shorter than that, it is in time there, some rounds later
        if (const double dRounds = std::floor((0.5 * dLength - dUntil) * event.m_dSpeed / dRound); dRounds > 0.0) {
            dStart -= dRounds * dRound * dRatio;
            dStart += std::ceil(std::max(loop.m_iStart - dStart, 0.0) / dRound) * dRound;
        }
        if (!fits(dStart, dPlace + dToNext))
            dStart = 0.0;
        const double dBeside = dStart - dHeard - double(fSpray * fRandomTime * kSpray) * dRate * dRatio; // on average
        const double dMiss = event.m_bLed && pBefore->m_bStrikes ? 0.03 : 0.0008; // seconds; hands are uneven
        const bool bSame = std::abs(std::remainder(dBeside, dRound)) < dMiss * dRate * std::abs(dRatio);
        return { bSame ? dHeard / dRate : dStart / dRate, bSame && pBefore->m_bTogether, true };
    }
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
        // Is there room behind the last hit?
        if (dLast < (bNear ? dHeard : dPlace) && isFree(dLast) && fits(dLast, dPlace + dToHit)) {
            const double dBeside = std::max(dLast - 0.02 * double(0.5f + fSpray) * dRate, std::min(dLast, 0.0));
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

// The zone's own loop, for a tap that is so far ahead. Where drums follow its start or its end, grains go round it,
// too; else there is no fade, and they read on behind its end, so that tones don't click and vowels stay whole
static SampleSeam TurnOf(const GrainCloud::Settings& settings, const SampleSeam& loop, int iAhead, double dReach)
{
    const AudioFile& file = *settings.m_pFile;
    const auto frame = [&](float f) { return int(std::lround(double(f) * file.samplerate())) + iAhead; };
    const int iStart = frame(settings.m_Loop.m_fStart), iEnd = frame(settings.m_Loop.m_fEnd);
    const bool bOfFile = std::abs(iStart - loop.m_iStart) + std::abs(iEnd - loop.m_iEnd) < 3; // but for rounding
    if (iEnd <= iStart || iStart < 0 || iEnd > int(file.numFrames()) || bOfFile)
        return {};
    const int iFade = int(0.005 * file.samplerate());
    const auto isDrumNear = [&](int iPlace) { // which may have been set by ear, a little behind it
        const std::vector<int>& vDrums = file.getDrums();
        const auto it = std::upper_bound(vDrums.begin(), vDrums.end(), iPlace - 2 * iFade);
        return it != vDrums.end() && *it < iPlace + dReach;
    };
    if (iEnd - iStart < 2 * iFade || !(isDrumNear(iStart) || isDrumNear(iEnd)))
        return { iStart, iEnd };
    const int iEarly = std::min(file.getHitLength(), iStart); // hits are found up to so much before they are struck
    return { iStart - iEarly, iEnd - iEarly, iFade };
}

// A loop that has moved or ended holds at once for the grains that are still before its end
void GrainCloud::TakeLoop(const Settings& settings, const SampleSeam& loop, double dReach)
{
    m_Loop = settings.m_Loop;
    const auto fadesAt = [](const SampleSeam& turn) {
        return turn.m_iFade > 0 ? double(turn.m_iEnd - turn.m_iFade) : HUGE_VAL;
    };
    for (int i = 0; i < m_iGrains; ++i) {
        Grain& grain = m_aGrains[i];
        const SampleSeam turn = TurnOf(settings, loop, grain.m_Tap.m_iAhead, dReach);
        const double dNext = std::max(grain.m_aPlaces[0], grain.m_aPlaces[1]) + double(grain.m_fStep) * kFrames;
        if (dNext < std::min(fadesAt(turn), fadesAt(grain.m_Tap.m_Turn)))
            grain.m_Tap.m_Turn = turn;
    }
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
    m_Motion.Step({ settings.m_fStart, settings.m_fEnd }, settings.m_Loop, settings.m_bLed, dRate, fSampleRate);
    const double dRead = double(settings.m_pHz[0]) / dRootHz * dRate; // frames a second
    const double dReach = double(fSize) * std::max(std::abs(m_Motion.Speed()) * double(fSampleRate), dRead);
    if (settings.m_bFollowWave && settings.m_Loop != m_Loop)
        TakeLoop(settings, loop, dReach);

    // Without random time a note sounds the same each time
    const bool bAlike = settings.m_bFollowWave && !(settings.m_fRandomTime > 0.0f);
    if (!m_bBegun)
        m_Alike.state = uint32_t(std::lround(12.0f * std::log2(settings.m_pHz[0]))); // other keys, other grains
    VXRandomnessSource& randomTime = bAlike ? m_Alike : random;

    const bool bLeaps = settings.m_bFollowWave && m_Motion.Leaps(); // until it has arrived, what was there goes on
    int iFrame = m_iCountdown;
    for (; iFrame < kFrames; iFrame += iSpacing) {
        const bool bFirst = !std::exchange(m_bBegun, true);
        constexpr int kSoon = 4 * kFrames; // looking for waves more often would cost more than short grains do
        const bool bGoesOn = m_iSinceLook < kSoon;
        m_iSinceLook = (bGoesOn ? m_iSinceLook : 0) + iSpacing;
        if (settings.m_bOver || double(settings.m_fStart) >= dDuration)
            continue;
        if (bLeaps && m_Motion.Before() + double(fSize) > dDuration) // or has ended
            continue;
        const int iPoint = iFrame / (kFrames / (kQuasarBlockPoints - 1));
        const float fTime = randomTime.Uniform() - 0.5f, fPan = random.Uniform() - 0.5f;
        const float fVolume = settings.m_pVolume[iPoint];
        const double dRatio = double(settings.m_pHz[iPoint]) / dRootHz;
        const Event event = { file,
                              loop,
                              iFrame,
                              float(dRatio * dRate / double(fSampleRate)),
                              settings.m_fLevel * fVolume * fVolume * fVolume / float(iDensity),
                              1.0f / std::sqrt(float(iTaps)),
                              m_Motion.Speed(),
                              settings.m_bLed,
                              m_Motion.Stands(),
                              int(fSize * fSampleRate + 0.5f),
                              pRight ? std::abs(double(settings.m_fStereoOffset) * double(fSize) * dRate) : 0.0,
                              settings.m_fStereoOffset < 0.0f,
                              bFirst,
                              bGoesOn };
        if (!(event.m_fAmplitude > 0.0f))
            continue;

        const double dWay = double(iFrame) / double(kFrames);
        const double dCentre =
            bLeaps ? m_Motion.Before() : (1.0 - dWay) * double(settings.m_fStart) + dWay * double(settings.m_fEnd);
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
                Tap tap = { iTap };
                if (settings.m_bFollowWave) {
                    tap.m_iAhead = int(std::lround((d - dCentre - dSpray) * dRate));
                    tap.m_Turn = TurnOf(settings, loop, tap.m_iAhead, dReach);
                }
                const Start place =
                    settings.m_bFollowWave ? FollowWave(event, tap, d, fSpray, settings.m_fRandomTime) : Start{ d };
                Add(event, tap, place, fGrainPan, iElapsed);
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
    const SampleSeam common = LoopOf(settings);
    const float* const pWindow = settings.m_pWindow;
    for (int i = 0; i < m_iGrains;) {
        Grain& grain = m_aGrains[i];
        const SampleSeam& loop = grain.m_Tap.m_Turn.m_iFade > 0 ? grain.m_Tap.m_Turn : common;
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

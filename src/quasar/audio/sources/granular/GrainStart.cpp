#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/sources/granular/GranularVoice.h"
#include "quasar/audio/sources/granular/SameWave.h"
#include <cmath>

namespace QuasarAudioLib2 {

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

// Where a grain begins. Places are frames of the sample, times are frames of output
struct GrainCloud::Start
{
    const GrainCloud& m_Cloud;
    const Settings& m_Settings;
    Grain& m_Grain;
    double m_dSeconds; // where its tap is
    float m_fSpray;    // its share of random time, -0.5 to 0.5
    bool m_bFirst;     // one of those with which the cloud begins

    // What follows from these, each from those above it
    const AudioFile& m_File = *m_Settings.m_pFile;
    double m_dRate = m_File.samplerate();
    double m_dStep = m_Grain.m_fStep, m_dLength = m_Grain.m_iLength; // what it reads in a frame, and how many it lasts
    double m_dPlace = m_dSeconds * m_dRate, m_dSpeed = m_Cloud.m_Motion.Speed();
    bool m_bStands = m_Cloud.m_Motion.Stands();
    bool m_bTurns = m_Grain.m_Turn.m_iFade > 0; // it goes round the zone's loop, not the file's
    SampleSeam m_Loop = m_bTurns ? m_Grain.m_Turn : m_Settings.FileLoop();
    double m_dToHit = FramesToHit(m_File, m_Loop, m_dPlace);           // from its place to the next one
    double m_dLatest = m_dPlace + m_dToHit - m_dStep * m_dLength;      // a grain from there ends when that hit begins
    const Grain* m_pBefore = Before();                                 // of its tap; null: none sounds
    double m_dHeard = m_pBefore ? WhereIs(*m_pBefore, 0.0) : m_dPlace; // what that one plays now

    // In seconds. The first rule that holds decides
    double Find()
    {
        if (m_bFirst)
            return m_pBefore ? GoOn() : BeginNote();
        if (!m_pBefore || IsHeldBeforeHit())
            return m_dSeconds;
        if (const std::optional<double> toHit = ToHitInReach())
            return Strike(*toHit);
        if (m_Cloud.m_iSinceLook > 0 && m_dHeard < m_dLatest) // others have looked for their wave just now
            return GoOn();
        if (const std::optional<double> place = FindWave())
            return *place;
        return IsNearHits() ? PlayNoiseOfHit() : PlaySteadyNoise();
    }

    // With what the one before plays now
    double GoOn()
    {
        m_Grain.m_bTogether = m_pBefore->m_bTogether;
        return m_dHeard / m_dRate;
    }

    // A note sounds at once, but what is struck behind a silence comes in its time
    double BeginNote() const
    {
        const double dHit = m_dPlace + m_dToHit;
        const double dInTime = dHit - std::min(m_dToHit / m_dSpeed, m_dLength) * m_dStep;
        const bool bWaits = m_dSpeed > 0.0 && !m_bStands && m_dToHit < std::max(m_dStep, m_dSpeed) * m_dLength &&
                            IsFromSilence(m_File, m_Loop, std::min(m_dPlace, dInTime), dHit);
        return bWaits ? dInTime / m_dRate : m_dSeconds;
    }

    // A handle holds it so near a hit that a tone before that has no room to go on alone, or there is no tone: next to
    // nothing would be heard without the hit
    bool IsHeldBeforeHit() const
    {
        if (!m_bStands || m_dPlace <= m_dLatest)
            return false;
        const double dHit = m_dPlace + m_dToHit, dPiece = m_File.getHitLength(), dBegins = dHit - dPiece;
        return m_dLatest < 0.0 || IsFromSilence(m_File, m_Loop, m_dPlace, dHit) || // some are found a little late
               IsFromSilence(m_File, m_Loop, std::min(m_dPlace, dBegins - 2.0 * dPiece), dBegins);
    }

    // From its place to the hit that the place comes to while this grain sounds. Other hits are left to later grains
    std::optional<double> ToHitInReach() const
    {
        if (m_bStands)
            return {};
        double dToHit = m_dToHit;
        if (m_dSpeed < 0.0) { // back to drums, not to consonants: the vowel behind would be lost
            const double dHit = LastHit(m_File, m_dPlace);
            if (dHit < 0.0 || !FadesAtOnce(m_File, dHit))
                return {};
            dToHit = dHit - m_dPlace;
        }
        const bool bBehindTurn = !m_bTurns && m_Grain.m_Turn.m_iEnd > 0 && m_dPlace + dToHit >= m_Grain.m_Turn.m_iEnd;
        return dToHit / m_dSpeed < m_dLength && !bBehindTurn ? std::optional(dToHit) : std::nullopt;
    }

    // All grains play a hit at the moment when their place comes to it, so it is heard once, as it was struck
    double Strike(double dToHit)
    {
        m_Grain.m_bStrikes = true;
        const double dUntil = dToHit / m_dSpeed, dRatio = m_dStep / m_dSpeed;
        double dStart = m_dPlace + dToHit - dUntil * m_dStep;
        const double dRound = m_bTurns ? double(m_Loop.m_iEnd - m_Loop.m_iStart) : HUGE_VAL;
        // A grain is loudest in its middle. Where the loop is shorter than that, it is in time there, some rounds later
        if (const double dRounds = std::floor((0.5 * m_dLength - dUntil) * m_dSpeed / dRound); dRounds > 0.0) {
            dStart -= dRounds * dRound * dRatio;
            dStart += std::ceil(std::max(m_Loop.m_iStart - dStart, 0.0) / dRound) * dRound;
        }
        if (HasHole(dStart, m_dPlace + dToHit))
            dStart = 0.0;
        // The one before may do so already, but for random time and uneven hands
        const double dRandom = double(m_fSpray * m_Settings.m_fRandomTime * kSpray) * m_dRate * dRatio;
        const double dMiss = m_Settings.m_bLed && m_pBefore->m_bStrikes ? 0.03 : 0.0008; // seconds
        const double dBeside = std::remainder(dStart - m_dHeard - dRandom, dRound);
        return std::abs(dBeside) < dMiss * m_dRate * std::abs(dRatio) ? GoOn() : dStart / m_dRate;
    }

    // Where the wave is the same as in the newest grain, or in the one before: other taps may play other notes
    std::optional<double> FindWave()
    {
        const auto find = [&](const Grain& grain) {
            const double dMiddle = 0.5 * double(grain.Left(m_Grain));
            return FindSameWave({ m_File, m_Loop, WhereIs(grain, dMiddle), std::min(m_dPlace, m_dLatest),
                                  dMiddle * m_dStep, m_dLatest });
        };
        const Grain* pNewest = m_pBefore;
        for (const Grain& grain : m_Cloud.Grains())
            if (grain.Left(m_Grain) > pNewest->Left(m_Grain))
                pNewest = &grain;
        std::optional<double> same = find(*pNewest);
        m_Grain.m_bTogether = same.has_value();
        if (!same && pNewest != m_pBefore)
            same = find(*m_pBefore);
        if (!same)
            return {};
        // Random time moves grains by whole cycles, and from 10 % on a share of it comes on top
        const float fRandom = m_Settings.m_fRandomTime, fBeside = 0.05f * fRandom * std::max(fRandom - 0.1f, 0.0f);
        return std::max(*same / m_dRate + double(m_fSpray * fBeside), 0.0);
    }

    bool IsNearHits() const { return FramesToHit(m_File, m_Loop, m_dPlace - 0.5 * m_dRate) < m_dRate; }

    // Noise near hits belongs to what was struck, and ends when the next hit begins if the last one leaves room
    double PlayNoiseOfHit()
    {
        const bool bNear = std::abs(m_dPlace - m_dHeard) < 0.005 * m_dRate;
        const auto isFree = [&](double d) { // no hit lies in a grain from there
            return FramesToHit(m_File, m_Loop, d) > m_dStep * m_dLength - 1.0;
        };
        if (m_dLatest >= (bNear ? m_dHeard : m_dPlace) || !isFree(m_dLatest) || HasHole(m_dLatest, m_dPlace + m_dToHit))
            return bNear ? GoOn() : m_dSeconds;
        const double dBeside = std::max(m_dLatest - 0.02 * double(0.5f + m_fSpray) * m_dRate, std::min(m_dLatest, 0.0));
        return (isFree(dBeside) ? dBeside : m_dLatest) / m_dRate; // it would buzz if all began at one place
    }

    // It would be louder near its own key if grains began together there
    double PlaySteadyNoise() const { return std::max(m_dSeconds + double(m_fSpray * 0.02f), 0.0); }

    // Before the first frame is silence. What swells from there on would get a hole, if a grain began with it
    bool HasHole(double dStart, double dHit) const { return dStart < 0.0 && !IsFromSilence(m_File, m_Loop, 0.0, dHit); }

    // What another grain plays so long after this one begins
    double WhereIs(const Grain& grain, double dTime) const
    {
        return grain.m_aPlaces[m_Grain.m_bLeftAhead] +
               double(grain.m_fStep) * (double(m_Grain.m_iFirst - grain.m_iFirst) + dTime);
    }

    // The newest one of its tap that still sounds
    const Grain* Before() const
    {
        const Grain* pBefore = nullptr;
        for (const Grain& grain : m_Cloud.Grains())
            if (grain.m_iTap == m_Grain.m_iTap && grain.Left(m_Grain) > (pBefore ? pBefore->Left(m_Grain) : 0))
                pBefore = &grain;
        return pBefore;
    }
};

// The zone's own loop, for a tap that is so far ahead. Where drums follow its start or its end, grains go round it,
// too; else there is no fade, and they read on behind its end, so that tones don't click and vowels stay whole
static SampleSeam TurnOf(const GrainCloud::Settings& settings, int iAhead, double dReach)
{
    const AudioFile& file = *settings.m_pFile;
    const SampleSeam loop = settings.FileLoop();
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

// One that has moved or ended holds at once for the grains that are still before its end
void GrainCloud::TakeLoop(const Settings& settings, double dReach)
{
    m_Loop = settings.m_Loop;
    const auto fadesAt = [](const SampleSeam& turn) {
        return turn.m_iFade > 0 ? double(turn.m_iEnd - turn.m_iFade) : HUGE_VAL;
    };
    for (int i = 0; i < m_iGrains; ++i) {
        Grain& grain = m_aGrains[i];
        const SampleSeam turn = TurnOf(settings, grain.m_iAhead, dReach);
        const double dNext = std::max(grain.m_aPlaces[0], grain.m_aPlaces[1]) + double(grain.m_fStep) * kQuasarBlock;
        if (dNext < std::min(fadesAt(turn), fadesAt(grain.m_Turn)))
            grain.m_Turn = turn;
    }
}

double GrainCloud::FollowWave(const Settings& settings, double dReach, double dSeconds, float fSpray, bool bFirst,
                              Grain& grain) const
{
    grain.m_Turn = TurnOf(settings, grain.m_iAhead, dReach);
    return Start{ *this, settings, grain, dSeconds, fSpray, bFirst }.Find();
}
}

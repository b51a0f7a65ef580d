#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/sources/granular/GrainBlock.h"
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

// Where a grain begins, while others of its tap sound. Places are frames of the sample, times are frames of output.
// Nothing changes here once it is known: each value follows from those above it
struct GrainCloud::Start
{
    const GrainCloud& m_Cloud;
    const Block& m_Block;
    const Grain& m_Grain;
    double m_dPlace; // where its tap is
    float m_fSpray;  // its share of random time, -0.5 to 0.5
    bool m_bLooks;   // for its wave; else others have done so just now

    const AudioFile& m_File = m_Block.m_File;
    double m_dRate = m_File.samplerate();
    double m_dStep = m_Grain.m_fStep, m_dLength = m_Grain.m_iLength; // what it reads in a frame, and how many it lasts
    const SampleSeam& m_Loop = m_Block.m_Loop;
    bool m_bSweeps = m_Cloud.m_Motion.Sweeps(); // over hits as over all else
    double m_dToHit = m_bSweeps ? HUGE_VAL : m_Block.ToStrike(m_Loop, m_dPlace);
    // How fast the place goes by itself, and so surely comes to the hit. 0: a hand leads it, and may stop before that
    double m_dOwnSpeed = m_Block.m_Settings.m_bLed ? 0.0 : m_Block.m_dWay / kQuasarBlock;
    double m_dUntil = m_dOwnSpeed > 0.0 ? std::min(m_dToHit / m_dOwnSpeed, m_dLength) : m_dLength;
    double m_dEarliest = // so that it doesn't play the hit before again
        std::min(LastHit(m_File.getHits(), m_dPlace + m_Block.m_dLead) + 2.0 * m_Block.m_dLead, m_dPlace);
    // So that it lasts until the place comes to the hit. Between near hits others follow it, if the place goes by
    // itself
    double m_dBeforeHit =
        std::max(m_dPlace + m_dToHit - m_dStep * m_dUntil, m_dOwnSpeed > 0.0 ? m_dEarliest : -HUGE_VAL);
    bool m_bHeldInSilence = IsHeldInSilence(), m_bHeldBetweenHits = !m_bHeldInSilence && IsHeldBetweenHits();
    bool m_bPassesHits = m_bSweeps || m_bHeldInSilence || m_bHeldBetweenHits; // else it ends at the next one
    const Grain* m_pBefore = Before();
    double m_dHeard = m_pBefore ? WhereIs(*m_pBefore, 0.0) : m_dPlace; // what that one plays now
    double m_dTurn = LastBeforeTurn();
    double m_dLatest = std::min(Latest(), m_dTurn);

    struct Found
    {
        double m_dStart;
        bool m_bTogether = false; // with the wave of other taps
    };
    // The first rule that holds decides
    Found Find() const
    {
        if (m_bHeldInSilence)
            return { m_dPlace };
        if (!m_pBefore || (m_Cloud.m_Motion.Arrives() && m_Block.m_iTaps > 1)) // all taps would look in one block
            return { BeforeHit() };
        if ((!m_bLooks || IsAttack()) && m_dHeard < m_dLatest)
            return GoOn();
        if (const std::optional<Found> wave = FindWave())
            return *wave;
        if (m_dPlace > m_dTurn)
            return { BeforeHit() };
        return IsNearHits() ? PlayNoiseOfHit() : Found{ PlaySteadyNoise() };
    }

    double Latest() const
    {
        if (m_bHeldBetweenHits)
            return HUGE_VAL;
        // Where no grain lasts so long, others follow it
        return m_dOwnSpeed > 0.0 && m_dBeforeHit < 0.0 ? m_dPlace + m_dToHit : m_dBeforeHit;
    }

    // Where the place turns at the recording's end: from where a grain ends with it, unless a hit lies behind that
    double LastBeforeTurn() const
    {
        const double dEnd = m_File.numFrames(), dLast = dEnd - m_dStep * m_dLength;
        const bool bTurns = m_Block.m_Settings.m_eLoop == kLoopForwardBack && m_Loop.m_iEnd == 0;
        return bTurns && dLast > std::max(LastHit(m_File.getHits(), dEnd), 0.0) ? dLast : HUGE_VAL;
    }

    // So near a hit that next to nothing would be heard without that
    bool IsHeldInSilence() const
    {
        return m_Cloud.m_Motion.Rests() && m_dToHit < m_dStep * m_dLength && IsSilentBeforeHit();
    }

    // With no room for a grain that ends before the next one
    bool IsHeldBetweenHits() const { return m_dOwnSpeed <= 0.0 && !HasRoom(m_dBeforeHit) && !IsSilentBeforeHit(); }

    // Whether next to nothing lies between its place and the next hit. A few ms tell nothing, and that one's first
    // waves may lie before it, too
    bool IsSilentBeforeHit() const
    {
        const double dLead = m_Block.m_dLead, dStruck = m_dPlace + m_dToHit, dHit = dStruck + dLead;
        return 8 * Loudest(m_File, std::min(m_dPlace, dStruck - 2.0 * dLead), dStruck) <
               Loudest(m_File, dHit, dHit + 2.0 * dLead);
    }

    // With what the one before plays now
    Found GoOn() const { return { m_dHeard, m_pBefore->m_bTogether }; }

    // Where the wave is the same as in the newest grain, or in the one before: other taps may play other notes
    std::optional<Found> FindWave() const
    {
        const auto find = [&](const Grain& grain) {
            const double dMiddle = 0.5 * double(grain.Remaining(m_Grain));
            return FindSameWave({ m_File, m_Loop, WhereIs(grain, dMiddle), std::min(m_dPlace, m_dLatest),
                                  dMiddle * m_dStep, m_dLatest });
        };
        const Grain* pNewest = m_pBefore;
        for (const Grain& grain : m_Cloud.Grains())
            if (grain.Remaining(m_Grain) > pNewest->Remaining(m_Grain))
                pNewest = &grain;
        std::optional<double> same = find(*pNewest);
        const bool bTogether = same.has_value();
        if (!same && pNewest != m_pBefore)
            same = find(*m_pBefore);
        if (!same)
            return {};
        return Found{ std::max(*same + double(m_fSpray) * m_Block.m_dBeside, 0.0), bTogether };
    }

    bool IsNearBefore() const { return std::abs(m_dPlace - m_dHeard) < 0.005 * m_dRate; }

    // What has just been struck, which is like nothing else
    bool IsAttack() const
    {
        return IsNearBefore() && m_dPlace - std::max(LastHit(m_File.getHits(), m_dPlace), 0.0) < 0.03 * m_dRate;
    }

    bool IsNearHits() const { return FramesToHit(m_File, m_Loop, m_dPlace - 0.5 * m_dRate) < m_dRate; }

    // Noise near hits belongs to what was struck
    Found PlayNoiseOfHit() const { return IsNearBefore() && m_dHeard < m_dLatest ? GoOn() : Found{ BeforeHit() }; }

    // Whether a grain may begin there: behind the last hit, and if the place may stop, a whole grain before the next
    // one
    bool HasRoom(double dPlace) const
    {
        if (m_dOwnSpeed > 0.0)
            return dPlace >= std::max(m_dEarliest, 0.0);
        return dPlace >= m_dPlace || (dPlace >= 0.0 && m_Block.ToStrike(m_Loop, dPlace) >= m_dStep * m_dLength - 1.0);
    }

    // At its place, or so much earlier that it lasts until the next hit
    double BeforeHit() const
    {
        if (m_dLatest >= m_dPlace || !HasRoom(m_dLatest))
            return m_dPlace;
        const double dBeside = 0.02 * double(0.5f + m_fSpray) * m_dRate; // it would buzz at one place
        return HasRoom(m_dLatest - dBeside) ? m_dLatest - dBeside : std::min(m_dLatest + dBeside, m_dPlace);
    }

    // It would be louder near its own key if grains began together there
    double PlaySteadyNoise() const { return std::max(m_dPlace + double(m_fSpray * 0.02f) * m_dRate, 0.0); }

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
            if (grain.m_iTap == m_Grain.m_iTap &&
                grain.Remaining(m_Grain) > (pBefore ? pBefore->Remaining(m_Grain) : 0))
                pBefore = &grain;
        return pBefore;
    }
};

GrainCloud::Grain GrainCloud::PlacedGrain(const Block& block, int iFrame, int iTap, float fSpray, bool bLooks) const
{
    Grain grain = block.MakeGrain(iFrame, iTap);
    const double dSpray = double(fSpray * block.m_Settings.m_fRandomTime * kSpray);
    const double dPlace = std::min(block.GrainPlace(iFrame, dSpray, iTap), block.m_File.numFrames() - 0.1);
    const Start start{ *this, block, grain, dPlace, fSpray, bLooks };
    const Start::Found found = start.Find();
    block.SetPlace(grain, std::max(found.m_dStart, 0.0));
    if (!start.m_bPassesHits)
        block.EndAtHit(grain, found.m_dStart);
    if (found.m_bTogether)
        block.PlayTogether(grain);
    return grain;
}
}

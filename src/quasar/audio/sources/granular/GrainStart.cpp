#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/sources/granular/GrainBlock.h"
#include "quasar/audio/sources/granular/SameWave.h"
#include <cmath>

namespace QuasarAudioLib2 {

// The highest level between two frames. Of long stretches only some samples are read, since many notes may begin at
// once
static int Loudest(const AudioFile& file, double dFrom, double dTo)
{
    const int iFrom = int(std::max(dFrom, 0.0)), iTo = std::min(int(dTo), int(file.numFrames()));
    const int iStep = std::max((iTo - iFrom) / 1024, 1);
    int iMost = 0;
    for (int c = 0; c < file.getNumChannels(); ++c)
        for (int i = iFrom; i < iTo; i += iStep)
            iMost = std::max(iMost, std::abs(int(file.getSamples(c)[i])));
    return iMost;
}

// Finds where a grain begins, while others of its tap sound. Places are frames of the sample, times are frames of
// output. All values are computed once, each from those above it
struct GrainCloud::Start
{
    const GrainCloud& m_Cloud;
    const Block& m_Block;
    const Grain& m_Grain;
    double m_dPlace; // where its tap is
    float m_fSpray;  // its share of random time, -0.5 to 0.5
    bool m_bLooks;   // searches for a matching wave; false: grains just before have done so

    const AudioFile& m_File = m_Block.m_File;
    double m_dRate = m_File.samplerate();
    double m_dStep = m_Grain.m_fStep, m_dLength = m_Grain.m_iLength; // sample frames per output frame; output frames
    const SampleSeam& m_Loop = m_Block.m_Loop;
    bool m_bSweeps = m_Cloud.m_Motion.Sweeps(); // the place passes hits like all else
    double m_dToHit = m_bSweeps ? HUGE_VAL : m_Block.ToStrike(m_Loop, m_dPlace);
    double m_dStruck = m_dPlace + m_dToHit; // the place at which the next hit is struck
    // Speed of a place that goes by itself; above 0 it surely comes to the hit. 0: a hand leads the place, and may stop
    // before the hit
    double m_dOwnSpeed = m_Block.m_Settings.m_bLed ? 0.0 : m_Block.m_dWay / kQuasarBlock;
    double m_dUntil = m_dOwnSpeed > 0.0 ? std::min(m_dToHit / m_dOwnSpeed, m_dLength) : m_dLength;
    double m_dEarliest = BehindLastHit(m_dPlace + m_Block.m_dLead); // so that the last hit isn't played again
    // From here, a grain lasts until the place comes to the hit. Between near hits it begins later if the place goes by
    // itself, and others follow it
    double m_dBeforeHit = std::max(m_dStruck - m_dStep * m_dUntil, m_dOwnSpeed > 0.0 ? m_dEarliest : -HUGE_VAL);
    bool m_bPassesHits = m_bSweeps || IsHeldBeforeHit(); // false: the grain ends at the next hit
    const Grain* m_pBefore = Before();
    double m_dHeard = m_pBefore ? WhereIs(*m_pBefore, 0.0) : m_dPlace; // the place that m_pBefore plays now
    double m_dTurn = LastBeforeTurn();
    double m_dLatest = std::min(Latest(), m_dTurn);

    struct Found
    {
        double m_dStart;
        bool m_bTogether = false; // shares one wave with other taps
    };
    // The first rule that holds decides
    Found Find() const
    {
        // Silence has no wave to go on with. From other places, each grain would play more or less of the hit
        if (OnlyEndsPlayHit())
            return { m_dPlace };
        // After a jump, several taps would all search in the same block
        if (!m_pBefore || (m_Cloud.m_Motion.Arrives() && m_Block.m_iTaps > 1))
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
        if (m_bPassesHits)
            return HUGE_VAL;
        if (m_dOwnSpeed <= 0.0)
            return m_dBeforeHit;
        // Where no grain lasts until the hit, others follow it. A grain that does last fades out at the hit, within
        // m_dLead
        return m_dBeforeHit < 0.0 ? m_dStruck : std::min(m_dBeforeHit + m_Block.m_dLead, m_dStruck);
    }

    // Where the attack of the last hit before a place is over
    double BehindLastHit(double dPlace) const { return LastHit(m_File.getHits(), dPlace) + 2.0 * m_Block.m_dLead; }

    // Where the place turns at the recording's end, a grain begins so early that it ends with the recording, but behind
    // the last hit
    double LastBeforeTurn() const
    {
        const double dEnd = m_File.numFrames();
        const bool bTurns = m_Block.m_Settings.m_eLoop == kLoopForwardBack && m_Loop.m_iEnd == 0;
        return bTurns ? std::max({ dEnd - m_dStep * m_dLength, BehindLastHit(dEnd), 0.0 }) : HUGE_VAL;
    }

    // Whether a hand holds the place so near a hit that next to nothing would be heard if grains ended there: it rests
    // in silence, or there is no room for a whole grain before the hit
    bool IsHeldBeforeHit() const
    {
        if (m_dOwnSpeed > 0.0 || m_dToHit >= m_dStep * m_dLength)
            return false;
        if (IsSilentBeforeHit())
            return m_Cloud.m_Motion.Rests();
        return !HasRoom(m_dBeforeHit);
    }

    // Whether next to nothing lies between the place and the next hit
    bool IsSilentBeforeHit() const
    {
        const double dHit = m_dStruck + m_Block.m_dLead;
        return 8 * Loudest(m_File, m_dPlace, m_dStruck) < Loudest(m_File, dHit, dHit + 4.0 * m_Block.m_dLead);
    }

    // Whether the place is held in silence, so long before a hit that only the ends of grains play it
    bool OnlyEndsPlayHit() const
    {
        if (m_bSweeps || !m_bPassesHits)
            return false;
        const double dPlace = m_Block.GrainPlace(m_Grain.m_iFirst, 0.0, m_Grain.m_iTap); // the same for all grains
        return m_Block.ToStrike(m_Loop, dPlace) > 0.5 * m_dStep * m_dLength && IsSilentBeforeHit();
    }

    // Goes on at the place that the grain before plays now
    Found GoOn() const { return { m_dHeard, m_pBefore->m_bTogether }; }

    // Looks for the wave of the newest grain of all taps, then for that of the tap's own last grain: other taps may
    // play other notes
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

    // Whether the place is just behind a hit. An attack is like nothing else, so there is no wave to look for
    bool IsAttack() const
    {
        return IsNearBefore() && m_dPlace - std::max(LastHit(m_File.getHits(), m_dPlace), 0.0) < 0.03 * m_dRate;
    }

    bool IsNearHits() const { return FramesToHit(m_File, m_Loop, m_dPlace - 0.5 * m_dRate) < m_dRate; }

    // Noise near hits belongs to what was struck, so it goes on where possible
    Found PlayNoiseOfHit() const { return IsNearBefore() && m_dHeard < m_dLatest ? GoOn() : Found{ BeforeHit() }; }

    // Whether a grain may begin at a place: behind the last hit, and if the place may stop, a whole grain before the
    // next one
    bool HasRoom(double dPlace) const
    {
        if (m_dOwnSpeed > 0.0)
            return dPlace >= std::max(m_dEarliest, 0.0);
        return dPlace >= 0.0 && m_Block.ToStrike(m_Loop, dPlace) >= m_dStep * m_dLength - 1.0;
    }

    // The tap's place, or an earlier one from which the grain lasts until the next hit
    double BeforeHit() const
    {
        if (m_dLatest >= m_dPlace || !HasRoom(m_dLatest))
            return m_dPlace;
        const double dBeside = 0.02 * double(0.5f + m_fSpray) * m_dRate; // grains from one place would buzz
        return HasRoom(m_dLatest - dBeside) ? m_dLatest - dBeside : std::min(m_dLatest + dBeside, m_dPlace);
    }

    // Steady noise is played from random places around the tap's: near the recording's own key, grains from one place
    // would add up and be louder
    double PlaySteadyNoise() const { return std::max(m_dPlace + double(m_fSpray * 0.02f) * m_dRate, 0.0); }

    // The place of another grain, dTime after this one begins
    double WhereIs(const Grain& grain, double dTime) const
    {
        return grain.m_aPlaces[m_Grain.m_bLeftAhead] +
               double(grain.m_fStep) * (double(m_Grain.m_iFirst - grain.m_iFirst) + dTime);
    }

    // The newest grain of this tap that still sounds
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
    const double dPlace = std::clamp(block.GrainPlace(iFrame, dSpray, iTap), 0.0, block.m_File.numFrames() - 0.1);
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

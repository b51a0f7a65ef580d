#include "quasar/audio/sources/granular/GrainBlock.h"
#include <cmath>
#include <utility>

// Clouds that follow a recording:
// 1. Each hit is heard once, when the place comes to it.
// 2. Where there is something to hear, the cloud is never silent, wherever a hand holds the place.
// 3. Each grain continues the wave of the one before it.
//
// Nobody knows where a hand leads the place, so grains end at the next hit ahead. When the place does come to that hit,
// or jumps elsewhere, new grains replace them, as if the new ones had been there before.
//
// Where a hand rests in the silence just before a hit, or holds the place between two hits that are nearer than a grain
// is long, grains that end at the hit would leave next to nothing. There the first rule gives way to the second: grains
// pass the hit (m_bPassesHits in GrainStart.cpp). So it may be struck twice: by them, and when the hand moves on to it.

namespace QuasarAudioLib2 {

static constexpr int kFrames = kQuasarBlock;

void GrainCloud::Follow(const Block& block)
{
    const Settings& settings = block.m_Settings;
    for (Hit& hit : m_aHits)
        hit.m_iFrame = std::max(hit.m_iFrame - kFrames, -kNever);
    // A cloud begins when it is first heard. While its gain is 0 it plays on, so that it is there at once when a gate
    // opens again. After 2.2 s, which is about a bar, it rests, because dense clouds cost a lot. It begins anew when it
    // is heard again
    m_iSilent = settings.GainAt(kQuasarBlockPoints - 1) > 0.0f ? 0 : std::min(m_iSilent + kFrames, kNever);
    m_bBegun = m_bBegun && float(m_iSilent) < 2.2f * block.m_fSampleRate;
    const bool bPlays = !settings.m_bOver && double(settings.m_fStart) < block.m_dDuration;
    if (!m_bBegun && (!bPlays || m_iSilent > 0))
        return;
    const int iTaps = bPlays ? block.m_iTaps : 0;
    if (!std::exchange(m_bBegun, true)) {
        m_Alike.state = uint32_t(std::lround(12.0f * std::log2(settings.m_pHz[0]))); // each key has its own grains
        // Random, so that notes of a chord don't search for their waves in the same block
        m_iCountdown = int(block.m_RandomTime.Uniform() * float(block.m_iSpacing));
        for (int iTap = 0; iTap < iTaps; ++iTap)
            Replace(block, PlacedGrain(block, 0, iTap, 0.0f, true));
    }

    // Grains begin at regular intervals, and each continues those before it
    m_iCountdown = std::min(m_iCountdown, block.m_iSpacing); // the density may have risen
    for (; m_iCountdown < kFrames; m_iCountdown += block.m_iSpacing, m_iUntilLook -= block.m_iSpacing) {
        const bool bLooks = m_iUntilLook <= 0;
        if (bLooks)
            m_iUntilLook = 4 * kFrames; // more frequent searches would cost more than short grains do
        const float fSpray = block.m_RandomTime.Uniform() - 0.5f, fPan = block.RandomPan();
        for (int iTap = 0; iTap < iTaps; ++iTap) {
            Grain grain = PlacedGrain(block, m_iCountdown, iTap, fSpray, bLooks);
            grain.m_fPan = fPan;
            Add(grain);
        }
    }

    // New grains replace a tap's grains where the place has left what they play, or comes to a hit
    for (int iTap = 0; iTap < iTaps; ++iTap) {
        const double dPlace = block.GrainPlace(0, 0.0, iTap);
        if (m_Motion.Arrives() ? IsElsewhere(block, iTap, dPlace) : TurnsAtHit(block, iTap) || EndsTooSoon(block, iTap))
            Replace(block, PlacedGrain(block, 0, iTap, 0.0f, true));
        if (const std::optional<Hit> hit = FindHit(block, iTap))
            Strike(block, iTap, *hit);
    }
}

// Whether the place jumps back so soon behind a hit that the hit would be heard on, and not the sound at the new place
bool GrainCloud::TurnsAtHit(const Block& block, int iTap) const
{
    return block.m_dWay > 0.0 && -m_aHits[iTap].m_iFrame < int(0.03f * block.m_fSampleRate) &&
           block.GrainPlace(0, 0.0, iTap) < block.GrainPlace(-kFrames, 0.0, iTap);
}

// Whether no grain of the tap is near the place
bool GrainCloud::IsElsewhere(const Block& block, int iTap, double dPlace) const
{
    return std::none_of(Grains().begin(), Grains().end(), [&](const Grain& grain) {
        return grain.m_iTap == iTap && std::abs(grain.Place() - dPlace) < 0.15 * block.m_dRate;
    });
}

// Whether all loud grains of the tap end at a hit before the place comes there, because it has stopped or turned
bool GrainCloud::EndsTooSoon(const Block& block, int iTap) const
{
    int iLeft = 0;
    bool bCut = false;
    for (const Grain& grain : Grains())
        if (grain.m_iTap == iTap && grain.m_iElapsed >= grain.m_iLength / 4) { // loud by now
            const int iLoud = 3 * grain.m_iLength / 4 - grain.m_iElapsed;      // frames for which it stays loud
            bCut |= grain.m_iGoes < iLoud;
            iLeft = std::max(iLeft, std::min(grain.m_iGoes, iLoud));
        }
    if (!bCut || iLeft > block.MakeGrain(0, iTap).m_iFade + kFrames)
        return false;
    const double dToHit = block.ToStrike(block.PlaceLoop(iTap), block.HitPlace(0, 0.0, iTap));
    const double dToSilence =
        block.m_bEndsInSilence ? block.m_File.numFrames() - block.PlaceAt(0) * block.m_dRate : HUGE_VAL;
    return block.m_dWay <= 0.0 || std::min(dToHit, dToSilence) / block.m_dWay * kFrames >= double(iLeft + kFrames);
}

// The last hit to which the place comes in this block
std::optional<GrainCloud::Hit> GrainCloud::FindHit(const Block& block, int iTap) const
{
    const double dWay = block.m_dWay, dPlace = block.HitPlace(0, 0.0, iTap);
    const auto after = [&](double d) { return int(std::min(d / dWay * kFrames, kFrames - 1.0)); };
    if (dWay == 0.0 || m_Motion.Sweeps())
        return {};
    if (dWay < 0.0) { // backwards only drums are struck, not consonants: the vowel behind them would be lost
        const double dHit = LastHit(block.m_File.getDrums(), dPlace - block.m_dLead);
        const double dToHit = dHit + block.m_dLead - dPlace;
        return dToHit > dWay ? std::optional(Hit{ dHit, after(dToHit) }) : std::nullopt;
    }
    const SampleSeam loop = block.PlaceLoop(iTap);
    double dToHit = -1.0;
    for (double d = block.ToStrike(loop, dPlace); d <= dWay + 1.0; d += block.ToStrike(loop, dPlace + d))
        dToHit = d;
    if (dToHit < 0.0)
        return {};
    const double dHit = dPlace + dToHit + block.m_dLead;
    const bool bRound = loop.m_iEnd > 0 && dHit > loop.m_iEnd - 1;
    return Hit{ block.InRecording(bRound ? dHit - (loop.m_iEnd - loop.m_iStart) : dHit), after(dToHit) };
}

void GrainCloud::Strike(const Block& block, int iTap, const Hit& hit)
{
    // A hand that trembles comes to the same hit again and again, and so does a place that goes by itself where a lane
    // pulls it back. The hit isn't struck again then. In a short loop it is, because the repetition is intended
    const ValuePair loop = block.m_Settings.m_Loop;
    const double dRound = double(loop.m_fEnd - loop.m_fStart) * block.m_dRate / std::abs(block.m_dWay) * kFrames;
    const double dSoon = std::min(0.1 * double(block.m_fSampleRate), dRound > 0.0 ? 0.5 * dRound : HUGE_VAL);
    const Hit last = std::exchange(m_aHits[iTap], hit);
    if (std::abs(hit.m_dPlace - last.m_dPlace) < 2.0 && hit.m_iFrame - last.m_iFrame < dSoon)
        return;

    Grain first = block.MakeGrain(hit.m_iFrame, iTap);
    // The grain reaches the hit when the place does: the slower the place goes, the farther before the hit the grain
    // begins. It begins nearer if a hand leads the place, because that may stop there
    const double dFaster = double(first.m_fStep) * kFrames / std::abs(block.m_dWay);
    const double dFrom = hit.m_dPlace - std::min(dFaster, block.m_Settings.m_bLed ? 1.0 : 8.0) * block.m_dLead;
    block.SetPlace(first, std::max(dFrom, 0.0));
    block.EndAtHit(first, hit.m_dPlace - block.m_dLead);
    // Nothing lies before the recording's start, so a hit there is struck later instead. It then comes together with
    // the same drum of other taps
    if (dFrom < 0.0)
        first.m_iFirst += int(std::min(-dFrom, block.m_dLead) / double(first.m_fStep));
    // Behind a tone's attack, all taps go on with one wave. The attack gets the same level as this wave
    if (hit.m_dPlace - LastHit(block.m_File.getTones(), hit.m_dPlace + 1.0) < 2.0)
        block.PlayTogether(first);
    Replace(block, first);
}

// Replaces all grains of a tap by m_iDensity copies of one, which differ in how far they have come, and in random
// places and pans
void GrainCloud::Replace(const Block& block, const Grain& by)
{
    bool bFades = false;
    for (Grain& grain : std::span(m_aGrains, size_t(m_iGrains)))
        if (grain.m_iTap == by.m_iTap) {
            grain.m_iTap = kReplaced;
            grain.m_iGoes = std::min(grain.m_iGoes, by.m_iFirst - grain.m_iFirst + grain.m_iFade);
            bFades = true;
        }
    // Grains that begin later keep their intervals. A single one begins in its middle, where it is loudest
    m_iCountdown = std::max(m_iCountdown, by.m_iFirst); // the first grains may begin later
    const int iSince = block.m_iSpacing - (m_iCountdown - by.m_iFirst);
    for (int i = 0; i < block.m_iDensity; ++i) {
        Grain grain = by;
        grain.m_iElapsed = block.m_iDensity > 1 ? std::max(iSince + i * block.m_iSpacing, 0) : by.m_iLength / 2;
        if (block.m_dBeside > 0.0) {
            const double dBeside = double(block.m_RandomTime.Uniform() - 0.5f) * block.m_dBeside;
            block.SetPlace(grain, std::max(by.Place() + dBeside, 0.0));
        }
        if (bFades && by.m_iFirst < kFrames) // at a note's start, grains don't fade in and are in the middle
            grain.m_iCame = 0;
        if (bFades && block.m_Settings.m_fRandomPan > 0.0f)
            grain.m_fPan = block.RandomPan();
        Add(grain);
    }
    m_iCountdown = std::min(m_iCountdown, by.m_iFirst + by.m_iLength / 2); // so that the next grain follows in time
}
}

/*
 * Moves a voice's place on by one block and converts it to seconds in each source's recording. The
 * place is a share of the span between averaged markers, so one step and one loop serve sources of
 * different length. updateUnitSourceTimes either follows the position handle or lets
 * applyLoopingToUnitSourceTimes advance the place, then maps the block's start and end through
 * each source's own markers. SourcePlace carries place, direction and overshoot from block to
 * block, so it has to be the same object for the whole note.
 */
#include "quasar/audio/voice/SourceTime.h"
#include <algorithm>
#include <cmath>
#include <utility>

namespace QuasarAudioLib2 {

static constexpr double kCarried = 100.0; // added to m_dCarry, where 0 means no wrap: the rest may be 0, too

void applyLoopingToUnitSourceTimes(double dLoopStart, double dLoopEnd, double dStep, LoopMode eMode, bool bReverse,
                                   double& dStart, SourcePlace& place)
{
    // These are references into place, so the changes below persist to the next block.
    double& dTime = place.m_dPlace;
    double& dDirection = place.m_dDirection;
    // A start behind the end isn't an error: the place runs forwards up to the start, then goes
    // round backwards between the two.
    const bool bSwapped = eMode == kLoopStartEnd && dLoopStart > dLoopEnd;
    const double dLo = bSwapped ? dLoopEnd : dLoopStart, dHi = bSwapped ? dLoopStart : dLoopEnd;
    const double dLower = eMode == kLoopAll ? 0.0 : dLo, dUpper = eMode == kLoopAll ? 1.0 : dHi;

    // A place exactly on the end doesn't wrap yet in the marker loops. The next block then
    // overshoots by a whole step, which rounding can make slightly more.
    const double dMost = 1.001 * dStep; // loops of whole blocks end exactly with one, but for the rounding
    double dRest = 0.0;
    // Taking the carry also clears it, so a wrap is applied once. With a loop from 0 to 1, a step
    // of 0.05 and an overshoot of 0.03, this block begins at 0 and ends at 0.08.
    if (const double dCarry = std::exchange(place.m_dCarry, 0.0); dCarry != 0.0) {
        dRest = dCarry - kCarried;
        // The sign of the rest tells which end was passed. A rest of exactly 0 has none, so the
        // direction decides.
        dStart = dRest > 0.0 || (dRest == 0.0 && dDirection > 0.0) ? dLower : dUpper;
        // An overshoot of more than a step doesn't come from playing, but from bounds or a speed
        // that changed. Adding it would throw the place far into the loop.
        if (std::abs(dRest) > dMost)
            dRest = 0.0;
    }
    dTime = dStart + dRest + dStep * dDirection;
    const auto WrapAt = [&](double dBound) {
        place.m_dCarry = kCarried + (dTime - dBound);
        dTime = dBound;
    };
    // The direction can still be -1 from a mode that turns. Swapping the ends plays the same
    // stretch forwards: a block from 0.5 to 0.4 becomes one from 0.4 to 0.5.
    const auto TurnForwards = [&] {
        dDirection = 1.0;
        std::swap(dStart, dTime);
    };

    switch (eMode) {
    case kLoopContinuous:
    case kLoopSustain:
    case kLoopStartEnd:
    case kLoopStartLength:
        if (dDirection < 0.0 && (bSwapped || bReverse)) {
            if (dTime >= dLower)
                return;
            if (bSwapped && bReverse)
                dDirection = 1.0;
            else
                WrapAt(dLower);
            return;
        }
        if (!bSwapped && dDirection < 0.0)
            TurnForwards();
        if (dTime <= dUpper)
            return;
        if (bSwapped)
            dDirection = -1.0;
        else
            WrapAt(dUpper);
        return;
    case kLoopForwardBack: {
        const bool bForwards = dDirection > 0.0;
        if (bForwards ? dTime <= dHi : dTime >= dLo)
            return;
        const double dBound = bForwards ? dHi : dLo;
        const double dBeyond = dBound - dTime;
        // The overshoot is mirrored at the bound: with an end at 0.8, 0.83 becomes 0.77. The clamp
        // matters for loops shorter than the overshoot, where the mirrored place would leave at
        // the other side.
        dTime = std::clamp(dBound + (std::abs(dBeyond) > dMost ? 0.0 : dBeyond), dLo, dHi);
        dDirection = -dDirection;
        return;
    }
    case kLoopAll:
        if (bReverse) {
            if (dTime <= 0.0)
                WrapAt(0.0);
            return;
        }
        if (dDirection < 0.0)
            TurnForwards();
        // Unlike the marker loops, this one wraps on reaching the end exactly, so the rest can be
        // 0.
        if (dTime >= 1.0)
            WrapAt(1.0);
        return;
    default: return;
    }
}

// The markers of all sources that take part, averaged by their weights
class CommonMarkers
{
public:
    // The object keeps a reference to motion and must not outlive it. Only as many markers are
    // used as the source with the fewest has, so that an index below Count() is valid for each
    // source that takes part.
    explicit CommonMarkers(const SourceMotion& motion) : m_Motion(motion)
    {
        float fWeights = 0.0f;
        int iFewest = -1;
        for (int s = 0; s < kQuasarSources; ++s) {
            // Weights are added whether or not the source has markers, so the average is true only
            // if sources without markers have weight 0.
            fWeights += motion.m_aWeights[s];
            if (const WarpPoints* const p = motion.m_apMarkers[s])
                iFewest = iFewest < 0 ? p->getNumPoints() : std::min(iFewest, p->getNumPoints());
        }
        m_iCount = std::max(iFewest, 0);
        m_dScale = fWeights > 0.0f ? 1.0 / double(fWeights) : 1.0;
    }
    int Count() const { return m_iCount; }
    double operator[](int i) const
    {
        // Weights of 1 and 3 with markers at 2 s and 4 s give (2 + 12) / 4 = 3.5 s.
        double dSum = 0.0;
        for (int s = 0; s < kQuasarSources; ++s)
            if (m_Motion.m_apMarkers[s])
                dSum += double(m_Motion.m_aWeights[s]) * m_Motion.m_apMarkers[s]->getX(i);
        return dSum * m_dScale;
    }

private:
    const SourceMotion& m_Motion;
    int m_iCount;
    double m_dScale;
};

void updateUnitSourceTimes(const SourceMotion& motion, float fSampleRate, SourcePlace& place, float* pStart,
                           float* pEnd, ValuePair* pLoops)
{
    const CommonMarkers markers(motion);
    const int iCount = markers.Count();
    const double dFirst = iCount ? markers[0] : 0.0, dLast = iCount ? markers[iCount - 1] : 0.0;
    const double dSpan = dLast - dFirst;
    const bool bByPosition = motion.m_eLoop == kLoopStartEnd || motion.m_eLoop == kLoopStartLength;
    // Loops without markers use the position as their start, so moving it doesn't count as leading
    // the place. Comparing the end value with itself below leaves only the speed to decide.
    const double dPosition = bByPosition ? motion.m_dPositionEnd : motion.m_dPositionStart;

    // A carry left from an earlier note would make the new one begin at a loop bound instead of at
    // its position.
    if (motion.m_bFirstBlock) {
        place.m_dCarry = 0.0;
        place.m_dPlace = motion.m_bReverse ? 1.0 - dPosition : dPosition;
    }
    if (motion.m_bReverse || motion.m_eLoop == kLoopNone) // another source may have led before
        place.m_dDirection = motion.m_bReverse ? -1.0 : 1.0;
    double dStart = place.m_dPlace, dLoopStart = 0.0, dLoopEnd = 0.0; // the loop that it goes round by itself

    place.m_bLed = !(motion.m_dSpeed > 0.0 && dPosition == motion.m_dPositionEnd);
    if (!place.m_bLed) {
        const auto MarkerPlace = [&](int i) {
            if (!(dSpan > 0.0))
                return 0.0;
            const double dWay = markers[std::clamp(i, 0, iCount - 1)] - dFirst;
            return std::max(dWay / dSpan, 0.0); // rounding must not put it before the first one
        };
        if (bByPosition) {
            dLoopStart = motion.m_dPositionEnd;
            dLoopEnd = motion.m_eLoop == kLoopStartEnd ? motion.m_dEnd : motion.m_dPositionEnd + motion.m_dEnd;
        } else {
            dLoopStart = MarkerPlace(motion.m_iLoopStart);
            dLoopEnd = MarkerPlace(motion.m_iLoopEnd);
        }
        // The step is a share of the span: at speed 1, a block of 1 ms in a span of 2 s moves the
        // place by 0.0005. Without a span the place stands still.
        const double dStep = dSpan > 0.0 ? motion.m_dSpeed * kQuasarBlock / (dSpan * double(fSampleRate)) : 0.0;
        applyLoopingToUnitSourceTimes(dLoopStart, dLoopEnd, dStep, motion.m_eLoop, motion.m_bReverse, dStart, place);
        // The call above uses 0 and 1 by itself in this mode, whatever the markers say. The bounds
        // are set here for pLoops.
        if (motion.m_eLoop == kLoopAll) {
            dLoopStart = 0.0;
            dLoopEnd = 1.0;
        }
    } else {
        place.m_dPlace = motion.m_dPositionEnd;
    }

    const double dEnd = place.m_dPlace;
    // A block that comes from before the first marker begins where it ends, so that it doesn't
    // span both sides.
    if (dStart < 0.0 && dEnd >= 0.0)
        dStart = dEnd;
    // Finds the pair of common markers around the place and interpolates between the same pair of
    // the source's own. With common markers at 0 and 4 s and own ones at 0 and 6 s, 1 s becomes
    // 1.5 s.
    const auto Seconds = [&](const WarpPoints& own, double dPlace) {
        const double t = dFirst + dSpan * dPlace;
        const int iOwn = own.getNumPoints();
        if (t < 0.0)
            return t;
        if (!iCount || t <= dFirst)
            return iOwn ? own.getX(0) : 0.0;
        if (t >= dLast) {
            const double dOwnFirst = own.getX(0), dOwnLast = own.getX(iOwn - 1);
            // A start plus a length may lie beyond 1. This mode goes on in proportion past the
            // last marker, where the others stop at it.
            return motion.m_eLoop == kLoopStartLength ? dOwnFirst + dPlace * (dOwnLast - dOwnFirst) : dOwnLast;
        }
        int j = 1;
        // The search leaves dBefore <= t < dAfter, so the division below can't be by zero.
        while (j < iCount - 1 && markers[j] <= t)
            ++j;
        const double dBefore = markers[j - 1], dAfter = markers[j];
        return own.getX(j - 1) + (t - dBefore) / (dAfter - dBefore) * (own.getX(j) - own.getX(j - 1));
    };
    const bool bJumps = motion.m_eLoop != kLoopNone && motion.m_eLoop != kLoopForwardBack && !motion.m_bReverse;
    for (int s = 0; s < kQuasarSources; ++s) {
        const WarpPoints* const p = motion.m_apMarkers[s];
        pStart[s] = p ? float(Seconds(*p, dStart)) : 0.0f;
        pEnd[s] = p ? float(Seconds(*p, dEnd)) : 0.0f;
        // If a handle leads, both loop places are still 0, which gives a pair without length.
        if (pLoops)
            pLoops[s] =
                p && bJumps ? ValuePair{ float(Seconds(*p, dLoopStart)), float(Seconds(*p, dLoopEnd)) } : ValuePair{};
    }
}
}

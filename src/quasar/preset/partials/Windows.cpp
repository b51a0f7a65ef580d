// Changes of curves that fade out to both sides
#include "quasar/preset/partials/PartialEdit.h"
#include <algorithm>

namespace QuasarSharedLib2 {

using QuasarAudioLib2::Envelope;

// Outside a to d the window goes on below 0
float QuasarAdditiveUtils::getTrapezoidWindow(float a, float b, float c, float d, float x)
{
    // Rises from 0 at a to 1 at b: with a = 1 and b = 3, an x of 2 gives 0.5 and an x of 0 gives
    // -0.5. If a == b, everything before b gets 1 instead of a division by 0.
    if (x < b)
        return b == a ? 1.0f : 1.0f - (b - x) / (b - a);
    // Likewise c == d gives 1 for everything behind c. insertWindowedRange uses this when it
    // passes b three times to get a rise alone.
    return c == d || !(x > c) ? 1.0f : 1.0f - (x - c) / (d - c);
}

float QuasarAdditiveUtils::getTriangularWindow(float a, float b, float c, float x)
{
    return getTrapezoidWindow(a, b, b, c, x);
}

float QuasarAdditiveUtils::getWindowedValue(Envelope const& env, float a, float b, float c, int iRow)
{
    if (env.empty())
        return 0.0f;
    std::vector<float> vValues(size_t(env.getNumValuesPerPoint()));
    env.getValueAt(b, vValues);
    const float fValue = vValues[size_t(iRow)];
    int iFirst = env.findAfter(a), iLast = env.findBefore(c);
    // With no point inside the window the nearest one is tried, and the check below turns it down
    // if it lies outside a to c.
    if (iFirst > iLast)
        iFirst = iLast = env.findNearest(b);
    if (iFirst < 0 || iLast < 0 || env.getX(iFirst) < a || env.getX(iLast) > c)
        return fValue;
    double dSum = 0.0;
    // Only differences from the value at b are summed, so a constant curve keeps its value. With a
    // point of 1 at b and one of 3 halfway to c, the sum is 0.5 * 2 = 1; divided by 2 points this
    // gives 1.5.
    for (int i = iFirst; i <= iLast; ++i)
        dSum += double(getTriangularWindow(a, b, c, env.getX(i))) * (double(env.getValue(i, iRow)) - double(fValue));
    return float(double(fValue) + dSum / (iLast - iFirst + 1));
}

void QuasarAdditiveUtils::addWindowedVector(Envelope& env, float a, float b, float c, float d, int iRow, float fShift,
                                            float fScale, float fOffset, float fMin, float fMax, bool bMultiply,
                                            bool bProtectEnd)
{
    // Inserted in rising order, so that a later insertion leaves the earlier indices valid. This
    // needs a <= c <= d.
    const int iFirst = env.insert(a), iTop = env.insert(c), iLast = env.insert(d);
    // In these cases only the values are kept; the points still move by fShift.
    const bool bKeepValues =
        (bMultiply ? fScale == 1.0f : fOffset == 0.0f) || (bProtectEnd && iTop == env.getNumPoints() - 1);
    const float fInverse = fScale != 0.0f ? 1.0f / fScale : 0.0f;
    for (int i = iFirst; i <= iLast; ++i) {
        const float x = env.getX(i), w = getTrapezoidWindow(a, b, c, d, x);
        // The window has been read at the old time; after setX it would give another weight.
        env.setX(i, x + fShift * w);
        if (bKeepValues)
            continue;
        float f = env.getValue(i, iRow);
        if (!bMultiply)
            f += fOffset * w;
        else if (fScale > 1.0f)
            f *= 1.0f + (fScale - 1.0f) * w;
        else { // uses the inverse, so that scaling by fScale and by 1 / fScale cancel each other out
            // With fScale 0.5 and w 0.5, q is 1.5, the same factor by which a scale of 2
            // multiplies at this point.
            const float q = 1.0f + (fInverse - 1.0f) * w;
            f = fInverse != 0.0f && q > 0.0f ? f / q : 0.0f;
        }
        env.setValue(i, std::clamp(f, fMin, fMax), iRow);
    }
}

void QuasarAdditiveUtils::addWindowedVectorToScaledSummedEnvelopes(Envelope* pFirst, int iCount, float a, float b,
                                                                   float c, int iRow, float fScale, float fOffset,
                                                                   bool bMultiply, float fMin, float fMax,
                                                                   bool bProtectEnd)
{
    if (iCount < 1)
        return;

    // The sum of all curves, before any of them changes
    constexpr float kStep = 0.001f; // seconds
    // Times in sum count from a. A window of 10.5 ms gets 11 points from 0 to 10 ms, and the lines
    // below add one at c - a, so that the curve reaches to c.
    const int iSteps = std::max(int((c - a) / kStep), 0) + 1;
    Envelope sum(1);
    sum.resize(iSteps + 1);
    for (int i = 0; i < iSteps; ++i)
        sum.insert(i, float(i) * kStep, { 0.0f });
    if (c - a > sum.maxX())
        sum.insert(iSteps, c - a, { 0.0f });
    for (int k = 0; k < iCount; ++k) {
        std::vector<float> vValues(size_t(pFirst[k].getNumValuesPerPoint()));
        int iHint = 0;
        for (int i = 0; i < sum.getNumPoints() && !pFirst[k].empty(); ++i) {
            pFirst[k].getValueAt(a + sum.getX(i), vValues.data(), iHint, nullptr);
            *sum.getValuePtr(i) += vValues[size_t(iRow)];
        }
    }
    const float fOld = sum.getValueAt(b - a), fNew = bMultiply ? fOld * fScale : fOld + fOffset;
    // The change is spread in cube roots. If a sum of 8 at b is to become 27, fChange is 1; where
    // w is 0.5 and the sum is also 8, the new sum is 2.5 cubed or 15.625, and each curve is
    // multiplied by about 1.95.
    const float fChange = cubeRoot(fNew) - cubeRoot(fOld);
    const bool bSilent = !(sum.getMax(0) > 0.0f);

    for (int k = 0; k < iCount; ++k) {
        Envelope& env = pFirst[k];
        const int iFirst = env.insert(a), iTop = env.insert(b), iLast = env.insert(c);
        if ((bMultiply ? fScale == 1.0f : fOffset == 0.0f) || (bProtectEnd && iTop == env.getNumPoints() - 1))
            continue;
        // The window is 0 at iFirst and iLast, so these two are left out.
        for (int i = iFirst + 1; i < iLast; ++i) {
            const float x = env.getX(i), w = getTriangularWindow(a, b, c, x);
            float f = env.getValue(i, iRow);
            if (bMultiply) { // each partial keeps its share of the sum
                const float fSum = sum.getValueAt(x - a);
                f = fSum != 0.0f ? f * cube(cubeRoot(fSum) + fChange * w) / fSum : 0.0f;
            } else if (k == 0) // no partial has a share: the first one gets all
                f += bSilent ? fOffset : fOffset * w;
            env.setValue(i, std::clamp(f, fMin, fMax), iRow);
        }
    }
}

// Stretches of a curve

void QuasarAdditiveUtils::getRangeOfPoints(Envelope& env, float fFrom, float fTo, Envelope& out)
{
    out.clear();
    out.setNumValuesPerPoint(env.getNumValuesPerPoint());
    std::vector<float> vValues(size_t(env.getNumValuesPerPoint()));
    for (int i = 0; i < env.getNumPoints(); ++i)
        if (env.getX(i) >= fFrom && env.getX(i) <= fTo) {
            env.getValue(i, vValues);
            out.insert(out.getNumPoints(), env.getX(i) - fFrom, vValues);
        }
    // Missing ends are read from the curve, so the piece runs from 0 to fTo - fFrom. Points at 1,
    // 2 and 4, cut from 1.5 to 3, give 0, 0.5 and 1.5.
    if (out.empty() || out.getX(0) != 0.0f) {
        env.getValueAt(fFrom, vValues);
        out.insert(0, 0.0f, vValues);
    }
    if (out.maxX() != fTo - fFrom) {
        env.getValueAt(fTo, vValues);
        out.insert(out.getNumPoints(), fTo - fFrom, vValues);
    }
}

// Moves the points from iFirst on, in an order in which none has to pass another
static void Shift(Envelope& env, int iFirst, float fTime)
{
    // With points at 1 and 2 and a shift of 1.5 the later one has to go first, or the other would
    // jump past it. A negative shift starts at iFirst instead.
    const int iLast = env.getNumPoints() - 1;
    for (int i = 0; i <= iLast - iFirst; ++i) {
        const int n = fTime > 0.0f ? iLast - i : iFirst + i;
        env.setX(n, env.getX(n) + fTime);
    }
}

// Puts range in place of the stretch from b to c and moves what follows by the difference in
// length. The curve blends towards the range from a to b and away from it from c to d. A negative
// iRow replaces the points with all rows, otherwise one row changes.
void QuasarAdditiveUtils::insertWindowedRange(Envelope& env, float a, float b, float c, float d, Envelope const& range,
                                              int iRow, bool bSplitBoundaries)
{
    if (range.empty() || range.getNumValuesPerPoint() != env.getNumValuesPerPoint())
        return;
    // If x falls on the boundary before it, splitting adds a second point at the same time, so
    // that both sides of a step have their own.
    const auto boundary = [&](float x, int iBefore) {
        const int i = env.insert(x);
        return bSplitBoundaries && i <= iBefore ? env.insertEvenIfExists(x) : i;
    };
    const int iA = env.insert(a), iB = boundary(b, iA);
    int iC = boundary(c, iB), iD = boundary(d, iC);
    if (iC <= iB)
        return;
    const float fLength = range.maxX(), fLonger = fLength - (c - b);
    const int iRangeEnd = range.getNumPoints() - 1;
    // A w of 0 keeps the value and 1 takes that of the range. In cube roots, halfway from 1 to 27
    // is 8 and not 14.
    const auto fade = [&](int i, int k, int iTo, float w, bool bCubic) {
        const float f = env.getValue(i, k), fTo = range.getValue(iTo, k);
        env.setValue(i, bCubic ? cube(cubeRoot(f) + w * (cubeRoot(fTo) - cubeRoot(f))) : f + w * (fTo - f), k);
    };

    if (iRow < 0) {
        env.erase(iB + 1, iC);
        // The points between iB and iC are gone: if iB, iC and iD were 3, 6 and 8, they are now 3,
        // 4 and 6.
        iD -= iC - iB - 1;
        iC = iB + 1;
        Shift(env, iC, fLonger);
        // Shift has moved both boundaries, and the fades and the limit below need the new times.
        c = env.getX(iC);
        d = env.getX(iD);
        for (int k = 0; k < env.getNumValuesPerPoint(); ++k) {
            for (int i = iA; i <= iB; ++i)
                fade(i, k, 0, getTrapezoidWindow(a, b, b, b, env.getX(i)), true);
            for (int i = iC; i <= iD; ++i)
                fade(i, k, iRangeEnd, getTrapezoidWindow(c, c, c, d, env.getX(i)), true);
        }
        std::vector<float> vValues(size_t(env.getNumValuesPerPoint()));
        // The first and last point of the range are left out, since iB and iC took their values in
        // the fades, where the weight is 1.
        for (int i = 1; i < iRangeEnd; ++i) {
            range.getValue(i, vValues);
            env.insert(iB + i, std::min(b + range.getX(i), c), vValues);
        }
        return;
    }

    // The points between b and c are stretched to the length of the range, and keep the values of their other rows
    if (fLonger != 0.0f) {
        const float fFactor = c > b ? fLength / (c - b) : 1.0f;
        // Collected before anything moves, since the new times are derived from the old ones.
        std::vector<float> vTimes;
        for (int i = iB + 1; i < iC; ++i)
            vTimes.push_back(b + (env.getX(i) - b) * fFactor);
        const auto stretch = [&] {
            for (int i = 0; i < int(vTimes.size()); ++i) {
                const int n = fLonger > 0.0f ? int(vTimes.size()) - 1 - i : i;
                env.setX(iB + 1 + n, vTimes[size_t(n)]);
            }
        };
        // If the stretch gets shorter, the inner points move first, if longer, the tail does. In
        // the other order they would pass each other.
        if (fLonger < 0.0f)
            stretch();
        Shift(env, iC, fLonger);
        if (fLonger > 0.0f)
            stretch();
        c = env.getX(iC);
        d = env.getX(iD);
    }
    for (int i = 1; i < iRangeEnd; ++i)
        env.insert(std::min(b + range.getX(i), c));
    // The insertions have changed the indices behind iB, so both boundaries are looked up again.
    iC = boundary(c, iB);
    iD = boundary(d, iC);
    for (int i = iA; i <= iB; ++i)
        fade(i, iRow, 0, getTrapezoidWindow(a, b, b, b, env.getX(i)), false);
    for (int i = iC; i < iD; ++i)
        fade(i, iRow, iRangeEnd, getTrapezoidWindow(c, c, c, d, env.getX(i)), false);
    std::vector<float> vValues(size_t(range.getNumValuesPerPoint()));
    for (int i = iB + 1; i < iC; ++i) {
        range.getValueAt(env.getX(i) - b, vValues);
        env.setValue(i, vValues[size_t(iRow)], iRow);
    }
}

// Of two points that are too close the larger one stays
void QuasarAdditiveUtils::eraseConcurrentPoints(Envelope& env, int iRow, float fTolerance)
{
    float fPrevious = -1000.0f, fPreviousValue = 0.0f;
    // After an erasure i stays, because the next point has moved to this index, whichever of the
    // two went.
    for (int i = 0; i < env.getNumPoints();) {
        const float x = env.getX(i), f = env.getValue(i, iRow);
        if (std::abs(x - fPrevious) < fTolerance)
            env.erase(f > fPreviousValue ? i - 1 : i);
        else
            ++i;
        fPrevious = x;
        fPreviousValue = f;
    }
}

} // namespace QuasarSharedLib2

// The points of the vector envelope and the parameters that show one of them
#include "instruments/vela2/Vela2Controls.h"
#include "instruments/vela2/Vela2Params.h"
#include "params/NumberText.h"
#include <algorithm>
#include <cmath>
#include <cstdio>

// Keeps the points of the vector envelope and the parameters in step, in both directions.
// SetPoint, SetTime and MovePoint write a parameter's value to the selected point, while
// SetVectorFaders and SetVectorMode show stored values in the parameters; m_bShows is set
// meanwhile so that these values aren't written back. Changes of points end in SetVectorData,
// which hands over a complete copy. Inserting and deleting also record an edit and move the
// sustain and loop points along. A point's time is that of the way to it from the point before, so
// point 0 has none.
inline namespace vxdsp {

using namespace Vela2Param;

static constexpr float kMinTime = 0.1f, kMaxTime = 10000.0f; // ms

// The triangle's sides are 2 / sqrt(3) long
float CVela2Controls::InTriangle(float fX, float fY, float fTolerance)
{
    // The triangle has one corner at x = 0, y = 0.577 and its opposite side at x = 1, from y = 0
    // to 1.155. At x = 0.5, y may lie between 0.289 and 0.866, so 0.1 becomes 0.289.
    const float fInside = std::max(0.57735f * (1.0f - fX), std::min(fY, 0.57735f * (1.0f + fX)));
    // Within the tolerance fY is returned unchanged, so that rounding doesn't shift a position on
    // the edge.
    return std::abs(fInside - fY) > fTolerance ? fInside : fY;
}

void CVela2Controls::OscLevelsFromXY(float fX, float fY, float* pLevels)
{
    const float x = std::clamp(fX, 0.0f, 1.0f);
    const float y = 0.8660254f * InTriangle(x, fY); // sqrt(3) / 2, the height of a triangle with sides of 1
    // Each level is 1 in one corner and 0 on the side opposite. The three add up to 1: x = 2/3 and
    // y = 0.577 give a third each. The clamps catch what rounding and the tolerance leave over.
    pLevels[0] = std::clamp(0.5f * x + y - 0.5f, 0.0f, 1.0f);
    pLevels[1] = 1.0f - x;
    pLevels[2] = std::clamp(0.5f + 0.5f * x - y, 0.0f, 1.0f);
}

long CVela2Controls::GetVecEnvEndSeg() const { return long(Value(kEndSeg)); }

void CVela2Controls::SetVectorData()
{
    // Copies every point, also those behind the end, together with the fixed values and the recent
    // edits, so that they belong to the same state.
    m_Points.Update([this] {
        const auto levels = [](TVectorSegData const& point) {
            TVela2Points::TLevels a;
            OscLevelsFromXY(point.fX, point.fY, a.data());
            a[3] = point.fPadX;
            a[4] = point.fPadY;
            return a;
        };
        TVela2Points points;
        for (size_t i = 0; i < TVela2Points::kPoints; ++i) {
            points.m_aLevels[i] = levels(m_atVecSegData[i]);
            points.m_afTimes[i] = m_atVecSegData[i].fTime;
        }
        points.m_aFixed = levels(m_Fixed);
        points.m_uEdits = m_uEdits;
        std::copy(std::begin(m_aEdits), std::end(m_aEdits), points.m_aEdits.begin());
        return points;
    });
}

void CVela2Controls::SetVectorFaders()
{
    TVectorSegData const& point = m_atVecSegData[m_lSelected];
    m_bShows = true;
    // If the envelope doesn't move the pad, its parameters show m_Fixed and must not be
    // overwritten with the point. The same holds for the mix below.
    if (m_bVecXY) {
        SetValue(kPadX, point.fPadX);
        SetValue(kPadY, point.fPadY);
    }
    if (m_bVecMix) {
        SetValue(kOscX, point.fX);
        SetValue(kOscY, point.fY);
    }
    SetValue(kTime, point.fTime);
    SetValue(kRelTime, point.fTime);
    m_bShows = false;
}

void CVela2Controls::SetPoint(TShared<float> TVectorSegData::*pField, TShared<float>& fixed, bool bOfEnvelope,
                              float fValue)
{
    // The value comes from showing a point, not from a change by the player.
    if (m_bShows)
        return;
    (bOfEnvelope ? m_atVecSegData[m_lSelected].*pField : fixed) = fValue;
    SetVectorData();
}

// Neighbouring positions may have the same value: a knob that shows the time already keeps the position to which people
// turned it
void CVela2Controls::ShowTime(float fTime) const
{
    for (long l : { kTime, kRelTime })
        if (Value(l) != fTime)
            SetValue(l, fTime, CCTRLController::kSnap | CCTRLController::kFilter);
}

void CVela2Controls::SetTime(float fTime)
{
    TShared<float>& fOld = m_atVecSegData[m_lSelected].fTime;
    if (m_bShows || m_lSelected == 0 || fOld == fTime)
        return;
    // Stored before the parameters are set, so that a call with the same time coming back from
    // them ends at the test above.
    fOld = fTime;
    SetVectorData();
    ShowTime(fTime);
}

// The point moves, and those behind it stay where they are
void CVela2Controls::MovePoint(float fTime)
{
    const long lPoint = m_lSelected;
    // The last point has none behind it that could make up for the change.
    if (lPoint >= GetVecEnvEndSeg())
        return SetTime(fTime);
    TShared<float>&fThis = m_atVecSegData[lPoint].fTime, &fNext = m_atVecSegData[lPoint + 1].fTime;
    if (m_bShows || lPoint == 0 || fThis == fTime)
        return;
    // The sum stays the same, which keeps all later points in place. With 300 and 200 ms, a wish
    // for 600 gives 500 and 0.
    const float fBoth = fThis + fNext;
    float fNew = std::min(fTime, fBoth); // at most up to the next point
    if (fNew < fThis)
        fNew = std::max(fNew, fBoth - kMaxTime);
    fThis = fNew;
    fNext = fBoth - fNew;
    SetVectorData();
    ShowTime(fNew);
}

void CVela2Controls::LimitSegments(long lEnd) const
{
    // Sustain and loop points can't lie behind the end; those within it keep their values.
    for (long l : { kSustainSeg, kLoopSeg })
        if (Value(l) > float(lEnd))
            SetValue(l, float(lEnd));
}

// While the envelope plays, the parameters show the selected point, else the fixed values that sound instead
void CVela2Controls::SetVectorMode(long lMode)
{
    const bool bXY = lMode >= kVectorPad, bMix = lMode == kVectorMix || lMode == kVectorMixAndPad;
    // Only the half that was switched is shown anew; the other already shows the right values.
    const bool bNewXY = m_bVecXY.Exchange(bXY) != bXY, bNewMix = m_bVecMix.Exchange(bMix) != bMix;
    m_bShows = true;
    if (bNewXY) {
        TVectorSegData const& shown = bXY ? m_atVecSegData[m_lSelected] : m_Fixed;
        SetValue(kPadX, shown.fPadX);
        SetValue(kPadY, shown.fPadY);
    }
    if (bNewMix) {
        TVectorSegData const& shown = bMix ? m_atVecSegData[m_lSelected] : m_Fixed;
        SetValue(kOscX, shown.fX);
        SetValue(kOscY, shown.fY);
    }
    m_bShows = false;
}

// Structure

void CVela2Controls::Edit(long lPoint, float fFraction)
{
    // A ring of the last kEdits changes of structure. The fraction is 0 to 1 for a point inserted
    // after lPoint and -1 for a deleted one.
    m_aEdits[m_uEdits % TVela2Points::kEdits] = TVela2Points::TEdit{ int32_t(lPoint), fFraction };
    ++m_uEdits;
    SetVectorData();
}

bool CVela2Controls::VecEnvInsertBreakpoint(long p, float fFraction)
{
    const long lEnd = GetVecEnvEndSeg();
    // The new point needs one more slot, so an envelope whose end is at kPoints - 1 is full.
    if (lEnd > kPoints - 2 || p < 0 || p > lEnd)
        return false;
    fFraction = std::clamp(fFraction, 0.0f, 1.0f);
    // Goes backward because source and destination overlap. Slot p + 1 is free afterwards.
    std::copy_backward(m_atVecSegData + p + 1, m_atVecSegData + lEnd + 1, m_atVecSegData + lEnd + 2);
    TVectorSegData const& before = m_atVecSegData[p];
    TVectorSegData& point = m_atVecSegData[p + 1];
    if (p == lEnd) {
        // Behind the end there is nothing to interpolate, so the last point is repeated along with
        // its time.
        point = before;
    } else {
        TVectorSegData& behind = m_atVecSegData[p + 2];
        const auto between = [&](TShared<float> TVectorSegData::*pField) {
            point.*pField = before.*pField + fFraction * (behind.*pField - before.*pField);
        };
        for (auto pField : { &TVectorSegData::fX, &TVectorSegData::fY, &TVectorSegData::fPadX, &TVectorSegData::fPadY })
            between(pField);
        // Splits the segment without changing its length: 400 ms at a fraction of 0.25 becomes 100
        // and 300, and later points stay where they are.
        point.fTime = fFraction * behind.fTime;
        behind.fTime = behind.fTime - point.fTime;
    }
    Edit(p, fFraction);
    // Read before the end changes and written after it has grown, so that a sustain or loop point
    // at the old end can move up by one. Those at p or before stay: with p = 2, 3 becomes 4 but 2
    // remains.
    const float fSustain = Value(kSustainSeg), fLoop = Value(kLoopSeg);
    SetValue(kEndSeg, float(lEnd + 1));
    SetValue(kSustainSeg, fSustain + float(fSustain > float(p)));
    SetValue(kLoopSeg, fLoop + float(fLoop > float(p)));
    SetValue(kSelectPoint, float(p + 1));
    SetVectorFaders(); // it may have been selected before
    return true;
}

bool CVela2Controls::VecEnvDeleteBreakpoint(long p)
{
    const long lEnd = GetVecEnvEndSeg();
    // The last point can't be deleted, and the end never sinks below 2 here.
    if (lEnd < 3 || p < 0 || p >= lEnd)
        return false;
    // Saved before the copy overwrites it. The point behind takes it over, so 100 and 300 ms
    // become 400 and later points keep their place. A new point 0 needs no time.
    const float fTime = p > 0 ? float(m_atVecSegData[p].fTime) : 0.0f;
    std::copy(m_atVecSegData + p + 1, m_atVecSegData + kPoints, m_atVecSegData + p);
    if (p > 0)
        m_atVecSegData[p].fTime = m_atVecSegData[p].fTime + fTime;
    Edit(p, -1.0f);
    // Lowered before the end is, so that they don't lie behind it in between.
    for (long l : { kSustainSeg, kLoopSeg })
        if (const float f = Value(l); f > float(p))
            SetValue(l, f - 1.0f);
    SetValue(kEndSeg, float(lEnd - 1));
    // The same selected index may now stand for another point.
    SetVectorFaders();
    return true;
}

// Times

bool CVela2Controls::IsInLoop(long lPoint) const
{
    // The two may be in either order. The earlier one is only where the loop starts, so the time
    // that leads to it doesn't count: 2 and 5 give points 3, 4 and 5, and equal ones give no loop.
    const long lSustain = long(Value(kSustainSeg)), lLoop = long(Value(kLoopSeg));
    return Value(kLoopMode) > 0.0f && lPoint > std::min(lSustain, lLoop) && lPoint <= std::max(lSustain, lLoop);
}

// 1 / duration of the loop by its own times, without its rate. 0: there is no loop.
float CVela2Controls::GetInvLoopDuration() const
{
    float fSum = 0.0f;
    for (long i = 1; i < kPoints; ++i)
        fSum += IsInLoop(i) ? float(m_atVecSegData[i].fTime) : 0.0f;
    if (!(fSum > 0.0f))
        return 0.0f;
    // Mode 3 goes there and back and so takes twice the sum, while the others add the smoothing
    // time. The scale is in percent: 400 ms plus 100 for smoothing at 200 % give 0.001, or 1000
    // ms.
    return 100.0f / (Value(kTimeScale) * (Value(kLoopMode) == 3.0f ? 2.0f * fSum : fSum + Value(kLoopSmooth)));
}

bool CVela2Controls::GetVecEnvTimeString(long p, char* pValue, unsigned long uValue, char* pUnit,
                                         unsigned long uUnit) const
{
    if (!pValue || !pUnit || p < 0 || p >= kPoints)
        return false;
    // Point 0 stands for the way back to the loop's start, as it has no time of its own.
    const float fMode = Value(kLoopMode), fTime = p == 0 ? Value(kLoopSmooth) : float(m_atVecSegData[p].fTime);
    const bool bSmooths = fMode == 1.0f || fMode == 2.0f;
    if (p == 0 && !bSmooths) {
        std::snprintf(pValue, uValue, "---");
        std::snprintf(pUnit, uUnit, "%s", "");
    } else if (Value(kLoopRate) != 0.0f && (p == 0 || IsInLoop(p))) {
        // With a rate set, only the proportions within the loop matter. The scale cancels out: 100
        // ms of a loop of 500 show as 20 %.
        PrintNumber(pValue, uValue, "%0.1f", double(fTime * Value(kTimeScale) * GetInvLoopDuration()));
        std::snprintf(pUnit, uUnit, "%%");
    } else {
        PrintNumber(pValue, uValue, fTime < 100.0f ? "%0.1f" : "%0.0f", double(fTime));
        std::snprintf(pUnit, uUnit, "ms");
    }
    return true;
}

// The points get the times that are heard, so that scale and rate can go back to their defaults
void CVela2Controls::FixVecEnvTimeScale()
{
    // The duration is taken before any time changes, as the loop below would otherwise alter its
    // own factor.
    const float fScale = 0.01f * Value(kTimeScale), fRate = Value(kLoopRate), fInverse = GetInvLoopDuration();
    // In ms: a positive rate counts loops per second, a negative one takes the period from
    // m_fLoopPeriod, and 0 leaves the loop to its own times.
    const float fWanted = fRate > 0.0f ? 1000.0f / fRate : fRate < 0.0f ? float(m_fLoopPeriod) : 0.0f;
    // A loop of 1000 ms at a rate of 2 has to take 500, so its times are halved in addition to the
    // scale.
    const float fLoopScale = fWanted > 0.0f && fInverse > 0.0f ? fWanted * fInverse : 1.0f;
    const auto fix = [=](float fTime, float f) {
        // A time of 0 stays 0, and one already below kMinTime isn't raised to it.
        return fTime > 0.0f ? std::clamp(fTime * f, std::min(fTime, kMinTime), kMaxTime) : 0.0f;
    };
    for (long i = 1; i <= GetVecEnvEndSeg(); ++i) {
        TShared<float>& fTime = m_atVecSegData[i].fTime;
        fTime = Stepped(kTime, fix(fTime, IsInLoop(i) ? fScale * fLoopScale : fScale));
    }
    SetValue(kLoopSmooth, fix(Value(kLoopSmooth), fScale * fLoopScale));
    // Reset only now that the factors are part of the times; otherwise they would apply twice.
    SetValue(kTimeScale, 100.0f);
    SetValue(kLoopRate, 0.0f);
    SetVectorData();
    SetVectorFaders();
}
}

// What else moves when a parameter does: companions, switches, menus and displays. On the thread that changed it.
#include "instruments/monolith/Monolith.h"
#include "params/CTRLMenu.h"
#include <algorithm>
#include <cmath>

using C = CCTRLController;

static constexpr long kFirstPointValue = 444, kPointValues = 27, kMorphPointParam = 321, kFirstShown = 607;
static constexpr long kMorphValues = CMonolithBackplane::kMorphValues, kMorphPoints = CMonolithBackplane::kMorphPoints;

// The values that morph, in the order in which every point has them
static constexpr struct TMorphControl
{
    long m_lParam, m_lGroups;
} kMorphControls[kMorphValues] = {
    { 38, 19 },  { 39, 19 },  { 40, 19 },  { 37, 3 },                                                   // string
    { 61, 21 },  { 62, 21 },  { 63, 21 },  { 64, 21 },  { 73, 21 }, { 74, 21 }, { 75, 21 }, { 76, 21 }, // objects
    { 85, 21 },  { 86, 21 },  { 87, 21 },  { 88, 21 },  { 93, 21 }, { 94, 21 },                         // and pickups
    { 103, 25 }, { 104, 25 }, { 109, 25 }, { 110, 25 }, // wave shaper, filter
};

float CMonolith::Value(long lIndex) const
{
    C const* const p = Param(lIndex);
    return p ? p->GetValue() : 0.0f;
}
void CMonolith::Set(long lIndex, float fValue) const
{
    if (C* const p = Param(lIndex))
        p->SetValue(fValue, C::kModeHost, nullptr, -1, kSourceLibrary);
}
void CMonolith::SetQuietly(long lIndex, float fValue) const
{
    if (C* const p = Param(lIndex))
        p->SetValue(fValue, C::kSnap | C::kFilter, nullptr, -1, kSourceLibrary);
}

void CMonolith::ControlChange(long i, float f)
{
    CarryPartners(i, f);
    ChangeRecording(i, f);
    ChangeBody(i, f);
    if (i == 329 && f > 0.0f)
        Randomize();
    if ((i == 323 || i == 324) && Value(322) > 0.0f)
        MorphPointAutoSelect();
    if (i == 335) { // without a morph there is only the centre
        if (auto* const p = dynamic_cast<CCTRLMenu*>(Param(kMorphPointParam)))
            for (long lPoint = 0; lPoint < kMorphPoints; ++lPoint)
                p->EnableValue(float(lPoint), lPoint == 0 || long(f) != 0, true, false);
        if (long(f) == 0)
            Set(kMorphPointParam, 0.0f);
    }
    if ((i >= kFirstPointValue && i < kFirstPointValue + kMorphPoints * kPointValues) || (i >= 321 && i <= 381) ||
        i == 629)
        ShowCurrentMorph();
}

// ---- The string's values by key and after the release go along with the main ones

void CMonolith::CarryPartners(long lIndex, float fValue)
{
    static constexpr struct TPartners
    {
        long m_lMain, m_alPartners[3], m_lFirstScale;
    } kPartners[] = {
        { 36, { 47, 48, 0 }, 0 },  { 37, { 49, 50, 0 }, 2 },  { 38, { 51, 52, 0 }, 4 },
        { 39, { 53, 54, 44 }, 6 }, { 40, { 55, 56, 45 }, 9 },
    };
    for (TPartners const& group : kPartners)
        for (long k = 0; k < 3 && group.m_alPartners[k] != 0; ++k) {
            const long lPartner = group.m_alPartners[k], lScale = group.m_lFirstScale + k;
            if (lIndex == lPartner) {
                const float fMain = Value(group.m_lMain);
                SetKeyScale(lScale, fMain != 0.0f ? fValue / fMain : 1.0f);
            } else if (lIndex == group.m_lMain) {
                if (C* const p = Param(lPartner))
                    p->SetPresetValue(fValue);
                SetQuietly(lPartner, GetKeyScale(lScale) * fValue);
            }
        }
}

// ---- The body

void CMonolith::ChangeBody(long lIndex, float fValue)
{
    CBodyEQ& eq = Backplane().GetBodyEQ();
    if (lIndex == 394)
        eq.SetUsed(fValue != 0.0f);
    else if (lIndex >= 396 && lIndex <= 399)
        eq.SetTweak(lIndex - 395, fValue);
    if (lIndex != 395)
        return;
    const bool bBody = long(fValue) != 0;
    if ((eq.SetModel(long(fValue)) != 0) == bBody)
        return;
    const float afDefaults[] = { bBody ? 1.0f : 0.0f, 0.0f, 0.0f,
                                 bBody ? 0.5f : 0.69f }; // they mean something else now
    for (long k = 0; k < 4; ++k)
        Set(396 + k, afDefaults[k]);
}

// ---- The morph pad

void CMonolith::MorphPointAutoSelect()
{
    static constexpr float kNear = 0.3f;
    const float x = Value(323), y = Value(324);
    for (long p = 0; p < kMorphPoints; ++p) {
        float px, py;
        m_MorphWeights.GetMorphPoint(p, px, py);
        if (p != long(Value(kMorphPointParam)) && std::hypot(px - x, py - y) < kNear) {
            Set(kMorphPointParam, float(p));
            return;
        }
    }
}

// The result of the morph in parameters that only show it. What is shown depends on the envelope's run mode, and on
// whether one of its points is being held in the editor.
void CMonolith::ShowCurrentMorph()
{
    enum { kPad = 1, kEnvPoint = 2 };
    static constexpr int kShows[][2] = { { 0, 0 },         { kPad, kPad },
                                         { 0, kEnvPoint }, { 0, kPad | kEnvPoint },
                                         { 0, kEnvPoint }, { kEnvPoint, kEnvPoint } };
    const long lRunMode = std::clamp(long(Value(335)), 0L, 5L);
    const int iShows = kShows[lRunMode][Value(629) != 0.0f];
    const auto value = [this](long lPoint, long k) { return Value(kFirstPointValue + kPointValues * lPoint + k); };
    float afWeights[kMorphPoints - 1] = {};
    if (iShows) {
        float x = iShows & kPad ? Value(323) : 0.0f, y = iShows & kPad ? Value(324) : 0.0f;
        if (iShows & kEnvPoint) {
            const long lPoint = std::clamp(long(Value(336)), 0L, 8L);
            x += 0.01f * Value(381) * Value(352 + 3 * lPoint);
            y += 0.01f * Value(381) * Value(353 + 3 * lPoint);
        }
        m_MorphWeights.GetMorphResult(std::clamp(x, -1.0f, 1.0f), std::clamp(y, -1.0f, 1.0f), afWeights);
    }
    const long lFrom = iShows ? 0 : long(Value(kMorphPointParam));
    for (long k = 0; k < kMorphValues; ++k) {
        float f = value(lFrom, k);
        for (long p = 1; p < kMorphPoints; ++p)
            if (afWeights[p - 1] != 0.0f)
                f += afWeights[p - 1] * (value(p, k) - value(0, k));
        SetQuietly(kFirstShown + k, f);
    }
}

void CMonolith::Randomize()
{
    const long lSelected = long(Value(kMorphPointParam)), lGroups = long(Value(326));
    long lFirst = 0, lLast = 0; // the centre
    switch (long(Value(327))) {
    case 0: lFirst = lLast = lSelected; break;
    case 1: lLast = kMorphPoints - 1; break;
    case 3: // the corners
        lFirst = 1;
        lLast = kMorphPoints - 1;
        break;
    }
    for (long p = lFirst; p <= lLast; ++p) {
        Set(kMorphPointParam, float(p)); // the main parameters are its values then
        for (TMorphControl const& control : kMorphControls)
            if (C* const pParam = control.m_lGroups & lGroups ? Param(control.m_lParam) : nullptr)
                pParam->Deviate(Value(328), C::kModeRule);
    }
    Set(329, 0.0f);
    Set(kMorphPointParam, float(lSelected));
}

void CMonolith::FollowMidi()
{
    for (CMonolithBackplane::TMoved moved; Backplane().TakeMoved(moved);)
        MidiChangedCtrl(moved.m_lIndex, moved.m_fValue);
}

/*
 * Carries out what a changed parameter does to others. ControlChange sorts by parameter number:
 * routes of the modulation matrix get their menus filtered, the voice count follows unison, and
 * the rest goes to the points of the vector envelope or sets off a one-time action. Values are
 * read and written through Value and SetValue, which give 0 or do nothing when there is no host or
 * controller. CheckDoubleSliders stands apart from this path and works on the values of a whole
 * setting.
 */
#include "instruments/vela2/Vela2Controls.h"
#include "instruments/vela2/Vela2Params.h"
#include "params/CTRLMenu.h"
#include <algorithm>

inline namespace vxdsp {

using namespace Vela2Param;

float CVela2Controls::Value(long lParam) const
{
    const CCTRLController* const p = m_pParams ? m_pParams->GetController(int(lParam)) : nullptr;
    return p ? p->GetValue() : 0.0f;
}
void CVela2Controls::SetValue(long lParam, float fValue, long lMode) const
{
    if (CCTRLController* const p = m_pParams ? m_pParams->GetController(int(lParam)) : nullptr)
        p->SetValue(fValue, lMode);
}
float CVela2Controls::Stepped(long lParam, float fValue) const
{
    // Goes to the fader position and back, which rounds the value to the parameter's own steps.
    // Without a controller or a position it comes back unchanged.
    const CCTRLController* const p = m_pParams ? m_pParams->GetController(int(lParam)) : nullptr;
    long lPosition;
    if (p && p->MapValueToFaderPos(fValue, lPosition))
        p->MapFaderPosToValue(std::clamp(lPosition, 0L, p->GetMaxPosition()), fValue);
    return fValue;
}

void CVela2Controls::ControlChange(long lParam, float fValue)
{
    constexpr long kFirstRoute = kTarget, kLastRoute = kTarget + kRoutes * kPerRoute - 1;
    if (lParam >= kFirstRoute && lParam <= kLastRoute) {
        // Offset 0 in a route's block is the target, whose change filters sources and vias. The
        // offsets after it, up to the via, filter the targets; later ones touch no menu.
        const long lKind = (lParam - kFirstRoute) % kPerRoute;
        if (lKind <= kVia - kTarget)
            ShowAllowed((lParam - kFirstRoute) / kPerRoute, lKind != 0);
        return;
    }
    switch (lParam) {
    case kVoices:
    case kKeyboardMode:
    case kUnison: FollowUnison(); break;
    case kOscX: SetPoint(&TVectorSegData::fX, m_Fixed.fX, m_bVecMix, fValue); break;
    case kOscY: SetPoint(&TVectorSegData::fY, m_Fixed.fY, m_bVecMix, fValue); break;
    case kPadX: SetPoint(&TVectorSegData::fPadX, m_Fixed.fPadX, m_bVecXY, fValue); break;
    case kPadY: SetPoint(&TVectorSegData::fPadY, m_Fixed.fPadY, m_bVecXY, fValue); break;
    case kTime: SetTime(fValue); break;
    case kRelTime: MovePoint(fValue); break;
    case kSelectPoint:
        m_lSelected = std::clamp(long(fValue), 0L, kPoints - 1);
        SetVectorFaders();
        break;
    case kEndSeg:
    case kSustainSeg:
    case kLoopSeg: LimitSegments(GetVecEnvEndSeg()); break;
    case kVectorMode: SetVectorMode(long(fValue)); break;
    case kFixTimeScale:
        // Works like a push button: the action runs above 0, then the parameter drops back to 0,
        // which can't start it again.
        if (fValue > 0.0f) {
            FixVecEnvTimeScale();
            SetValue(kFixTimeScale, 0.0f);
        }
        break;
    case kRandomize:
        if (fValue > 0.0f) {
            RandomizeParameterValues();
            SetValue(kRandomize, 0.0f);
        }
        break;
    default: break;
    }
}

// In unison a polyphonic note takes two voices: half as many notes sound then
void CVela2Controls::FollowUnison()
{
    const float fVoices = Value(kVoices);
    // Only a change of state halves or doubles: 9 voices become 4, and 8 when unison ends. The new
    // state is stored before kVoices is written, so that a nested call wouldn't halve twice.
    const bool bNow = Value(kKeyboardMode) < 0.5f && Value(kUnison) > 0.0f, bWas = m_bPolyUnison.Exchange(bNow);
    constexpr float kMost = float(CVela2Backplane::kVoices / 2);
    if (bWas && !bNow)
        SetValue(kVoices, 2.0f * fVoices);
    else if (bNow && !bWas)
        SetValue(kVoices, std::max(std::floor(0.5f * fVoices), 1.0f));
    else if (bNow && fVoices > kMost)
        SetValue(kVoices, kMost);
}

// Menus of a route offer what fits: targets that come after source and via, or the other way round
void CVela2Controls::ShowAllowed(long lRoute, bool bTargets) const
{
    using R = CVela2Router;
    const long lFirst = lRoute * kPerRoute;
    const auto show = [&](long lParam, int iEntries, auto&& isAllowed) {
        auto* const pMenu = dynamic_cast<CCTRLMenu*>(m_pParams->GetController(int(lFirst + lParam)));
        // Entry 0 of the targets is left as it is. A parameter that isn't a menu gives null and is
        // passed over.
        for (int i = lParam == kTarget ? 1 : 0; pMenu && i < iEntries; ++i)
            pMenu->EnableValue(float(i), isAllowed(i), true, true);
    };
    const auto value = [&](long lParam) { return int(Value(lFirst + lParam)); };
    if (bTargets) {
        // The later of source and via decides: with levels 1 and 2, targets from level 2 on are
        // offered.
        const int iLevel = std::max(R::SourceLevel(value(kSource)), R::ViaLevel(value(kVia)));
        show(kTarget, R::kTargets, [&](int i) { return R::TargetLevel(i, m_bSurround) >= iLevel; });
    } else {
        const int iLevel = R::TargetLevel(value(kTarget), m_bSurround);
        show(kSource, R::kSources, [=](int i) { return R::SourceLevel(i) <= iLevel; });
        show(kVia, R::kVias, [=](int i) { return R::ViaLevel(i) <= iLevel; });
    }
}

void CVela2Controls::CheckDoubleSliders()
{
    const auto keepAbove = [this](long lLower, long lUpper) {
        // Raises the upper value and leaves the lower alone: 40 and 25 become 40 and 40.
        if (const float f = Value(lLower); Value(lUpper) < f)
            SetValue(lUpper, f);
    };
    for (long r = 0; r < kRoutes; ++r)
        keepAbove(kAmount + r * kPerRoute, kAmountVia + r * kPerRoute);
    keepAbove(kEnv1Attack, kEnv1AttackSoft);
    for (long e = 0; e < 2; ++e)
        keepAbove(kAttack + e * kPerEnv, kAttackSoft + e * kPerEnv);
    const float fY = Value(kOscY);
    // X stays and Y gives way. The tolerance keeps mere rounding from being written back.
    if (const float fInside = InTriangle(Value(kOscX), fY, kInTriangle); fInside != fY)
        SetValue(kOscY, fInside);
}
}

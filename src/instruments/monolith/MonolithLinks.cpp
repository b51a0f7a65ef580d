// Parameters that follow others: the string's key scaling, switches, menus and displays. On the thread of the change.
#include "instruments/monolith/Monolith.h"
#include "instruments/monolith/MonolithParams.h"
#include "params/CTRLMenu.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

using C = CCTRLController;
using namespace Monolith;

static constexpr long kMorphValues = CMonolithBackplane::kMorphValues, kMorphPoints = CMonolithBackplane::kMorphPoints;

// The entries of the menu kRandomGroup that include a parameter
static constexpr long kOfTension = kRandomAll | kRandomString, kOfString = kOfTension | kRandomNoTensionMod,
                      kOfObjects = kRandomAll | kRandomObjects | kRandomNoTensionMod,
                      kOfTone = kRandomAll | kRandomTone | kRandomNoTensionMod;
// Parameters that morph, in the order of EMorphValue
static constexpr struct TMorphControl
{
    long m_lParam, m_lGroups;
} kMorphControls[kMorphValues] = {
    { kStiffness, kOfString },         { kInnerLoss, kOfString },         { kMediaLoss, kOfString },
    { kTensionMod, kOfTension },       { kObject1Position, kOfObjects },  { kObject1Strength, kOfObjects },
    { kObject1Timbre, kOfObjects },    { kObject1Variation, kOfObjects }, { kObject2Position, kOfObjects },
    { kObject2Strength, kOfObjects },  { kObject2Timbre, kOfObjects },    { kObject2Variation, kOfObjects },
    { kObject3Position, kOfObjects },  { kObject3Strength, kOfObjects },  { kObject3Timbre, kOfObjects },
    { kObject3Variation, kOfObjects }, { kPickupAPosition, kOfObjects },  { kPickupBPosition, kOfObjects },
    { kWaveShapeInScale, kOfTone },    { kWaveShapeVariation, kOfTone },  { kFilterCutoff, kOfTone },
    { kFilterResonance, kOfTone },
};

float CMonolith::Value(long lIndex) const
{
    C const* const p = Param(lIndex);
    return p ? p->GetValue() : 0.0f;
}
void CMonolith::Set(long lIndex, float fValue) const
{
    if (C* const p = Param(lIndex))
        p->SetValue(fValue);
}
void CMonolith::SetQuietly(long lIndex, float fValue) const
{
    if (C* const p = Param(lIndex))
        p->SetValue(fValue, C::kSnap | C::kFilter);
}

void CMonolith::ControlChange(long i, float f)
{
    UpdateKeyScaled(i, f);
    UpdateKeyScaledOfPoint(i);
    ChangeRecording(i, f);
    ChangeBody(i, f);
    if (i == kRandomTrigger && f > 0.0f)
        Randomize();
    if (i == kMorphRunMode) { // without a morph there is only the centre
        if (auto* const p = dynamic_cast<CCTRLMenu*>(Param(kSelectedPoint)))
            for (long lPoint = 0; lPoint < kMorphPoints; ++lPoint)
                p->EnableValue(float(lPoint), lPoint == 0 || long(f) != 0, true, false);
        if (long(f) == 0)
            Set(kSelectedPoint, 0.0f);
    }
    if ((i >= kFirstMorphValue && i < kFirstMorphValue + kMorphPoints * kMorphPointStep) ||
        (i >= kSelectedPoint && i <= kMorphEnvDepth) || i == kPointClicked)
        ShowCurrentMorph();
}

// ---- The string's values by key and after the release go along with the main ones

void CMonolith::UpdateKeyScaled(long lIndex, float fValue)
{
    static constexpr struct TKeyScaled
    {
        long m_lMain, m_alScaled[3], m_lFirstScale;
    } kKeyScaled[] = {
        { kResolution, { kResolutionLow, kResolutionHigh, 0 }, 0 },
        { kTensionMod, { kTensionModLow, kTensionModHigh, 0 }, 2 },
        { kStiffness, { kStiffnessLow, kStiffnessHigh, 0 }, 4 },
        { kInnerLoss, { kInnerLossLow, kInnerLossHigh, kInnerLossRelease }, 6 },
        { kMediaLoss, { kMediaLossLow, kMediaLossHigh, kMediaLossRelease }, 9 },
    };
    for (TKeyScaled const& group : kKeyScaled)
        for (long k = 0; k < 3 && group.m_alScaled[k] != 0; ++k) {
            const long lScaled = group.m_alScaled[k], lScale = group.m_lFirstScale + k;
            if (lIndex == lScaled) {
                const float fMain = Value(group.m_lMain);
                SetKeyScale(lScale, fMain != 0.0f ? fValue / fMain : 1.0f);
            } else if (lIndex == group.m_lMain) {
                if (C* const p = Param(lScaled))
                    p->SetPresetValue(fValue);
                SetQuietly(lScaled, GetKeyScale(lScale) * fValue);
            }
        }
}

// The main parameters show the selected morph point. They take its values without a notice, so the parameters for key
// scaling are updated here.
void CMonolith::UpdateKeyScaledOfPoint(long lIndex)
{
    if (m_lSuspended > 0)
        return; // a setting contains the scaled values, too
    for (auto [lMain, lValue] : { std::pair(kTensionMod, kMorphTensionMod),
                                  { kStiffness, kMorphStiffness },
                                  { kInnerLoss, kMorphInnerLoss },
                                  { kMediaLoss, kMorphMediaLoss } })
        if (const int i = MorphParam(int(Value(kSelectedPoint)), lValue); lIndex == i || lIndex == kSelectedPoint)
            UpdateKeyScaled(lMain, Value(i));
}

// ---- The body

void CMonolith::ChangeBody(long lIndex, float fValue)
{
    CBodyEQ& eq = Backplane().GetBodyEQ();
    if (lIndex == kEQOn)
        eq.SetUsed(fValue != 0.0f);
    else if (lIndex >= kEQLow && lIndex <= kEQMidFreq)
        eq.SetTweak(lIndex - kEQModel, fValue);
    if (lIndex != kEQModel)
        return;
    const bool bBody = long(fValue) != 0;
    if ((eq.SetModel(long(fValue)) != 0) == bBody)
        return;
    // The parameters mean something else in an equalizer than in a body
    const float afDefaults[] = { bBody ? 1.0f : 0.0f, 0.0f, 0.0f, bBody ? 0.5f : 0.69f };
    for (long k = 0; k < 4; ++k)
        Set(kEQLow + k, afDefaults[k]);
}

// ---- The morph pad

void CMonolith::MorphPointAutoSelect()
{
    static constexpr float kNear = 0.3f;
    if (Value(kAutoSelect) <= 0.0f)
        return;
    const float x = Value(kMorphX), y = Value(kMorphY);
    for (long p = 0; p < kMorphPoints; ++p) {
        float px, py;
        m_MorphWeights.GetMorphPoint(p, px, py);
        if (p != long(Value(kSelectedPoint)) && std::hypot(px - x, py - y) < kNear) {
            Set(kSelectedPoint, float(p));
            return;
        }
    }
}

// Writes the result of the morph to the parameters that display it. It depends on the envelope's run mode, and on
// whether one of the envelope's points is being held in the editor.
void CMonolith::ShowCurrentMorph()
{
    enum { kPad = 1, kEnvPoint = 2 };
    // By EMorphRunMode and kPointClicked
    static constexpr int kShows[][2] = { { 0, 0 },         { kPad, kPad },
                                         { 0, kEnvPoint }, { 0, kPad | kEnvPoint },
                                         { 0, kEnvPoint }, { kEnvPoint, kEnvPoint } };
    const long lRunMode = std::clamp(long(Value(kMorphRunMode)), long(kMorphOff), long(kPointSolo));
    const int iShows = kShows[lRunMode][Value(kPointClicked) != 0.0f];
    const auto value = [this](long lPoint, long k) { return Value(MorphParam(int(lPoint), int(k))); };
    float afWeights[kMorphPoints - 1] = {};
    if (iShows) {
        float x = iShows & kPad ? Value(kMorphX) : 0.0f, y = iShows & kPad ? Value(kMorphY) : 0.0f;
        if (iShows & kEnvPoint) {
            const long lPoint = std::clamp(long(Value(kMorphEnvSelected)), 0L, 8L);
            x += 0.01f * Value(kMorphEnvDepth) * Value(kMorphEnvLevelX0 + 3 * lPoint);
            y += 0.01f * Value(kMorphEnvDepth) * Value(kMorphEnvLevelY0 + 3 * lPoint);
        }
        m_MorphWeights.GetMorphResult(std::clamp(x, -1.0f, 1.0f), std::clamp(y, -1.0f, 1.0f), afWeights);
    }
    const long lFrom = iShows ? 0 : long(Value(kSelectedPoint));
    for (long k = 0; k < kMorphValues; ++k) {
        float f = value(lFrom, k);
        for (long p = 1; p < kMorphPoints; ++p)
            if (afWeights[p - 1] != 0.0f)
                f += afWeights[p - 1] * (value(p, k) - value(0, k));
        SetQuietly(kCurrentStiffness + k, f);
    }
}

void CMonolith::Randomize()
{
    const long lSelected = long(Value(kSelectedPoint)), lGroups = long(Value(kRandomGroup));
    long lFirst = 0, lLast = 0; // the centre
    switch (long(Value(kRandomPoint))) {
    case kRandomSelected: lFirst = lLast = lSelected; break;
    case kRandomAllPoints: lLast = kMorphPoints - 1; break;
    case kRandomCorners:
        lFirst = 1;
        lLast = kMorphPoints - 1;
        break;
    }
    for (long p = lFirst; p <= lLast; ++p) {
        Set(kSelectedPoint, float(p)); // the main parameters now edit this point
        if (long(Value(kSelectedPoint)) != p)
            continue; // without a morph there is only the centre
        for (TMorphControl const& control : kMorphControls)
            if (C* const pParam = control.m_lGroups & lGroups ? Param(control.m_lParam) : nullptr)
                pParam->Deviate(Value(kRandomIntensity), C::kModeRule);
    }
    Set(kRandomTrigger, 0.0f);
    Set(kSelectedPoint, float(lSelected));
}

// While the song plays, movements of MIDI controllers count as automation
void CMonolith::FollowMidi()
{
    const EventSource eSource = m_aSync[3].IsRunning() ? kSourceAutomation : kSourceLibrary;
    for (CMonolithBackplane::TMoved moved; Backplane().TakeMoved(moved);)
        MidiChangedCtrl(moved.m_lIndex, moved.m_fValue, eSource);
}
}

// How controllers of hardware organs and keyboards move the organ's parameters
#include "instruments/organ/Organ.h"
#include "instruments/organ/OrganBackplane.h"
#include "instruments/organ/OrganParams.h"
#include <algorithm>
#include <cmath>
#include <span>

// Turns the controllers and parameter numbers of a keyboard into values of the organ's parameters,
// which leave through SetHostParam. A controller enters at SetControlOfManual, which handles what
// depends on the manual, stores the value and passes it to OnSetControlChange. There the player's
// own assignments come first, then the table of the chosen keyboard, then SetBySpecialController
// for what a table can't express. Hammond parameter numbers enter at SetNRPN and share the speed
// switches with that path. The rotor speed controller has its own small state machine at the end,
// set up by SetSpeedControl before SetSpeedByMidi uses it.
inline namespace vxdsp {

using namespace organ;

namespace {
enum EMark { kValue, kPulled, kOn, kOff }; // 127 pulls a drawbar out; switches turn at the middle
struct TRow
{
    long m_lController, m_lCount; // so many controllers in a row move so many parameters
    long m_lParam;
    EMark m_eMark;
};
// These are the values of m_lMidiMode, so the order matters: IsHammond tests a range from
// kHammondXK1 to kHammondXK5. The value 5 has no name and gets no table.
enum EMidiMode : long {
    kRolandMode, kHammondSK, kNativeMode, kNoMode, kNordMode, kCrumarMode = 6, kHammondXK1, kHammondXK2, kHammondXK3,
    kHammondXK5, kCrumarClassicMode, kNordC2DMode
};

// A controller may stand in several rows and then moves a parameter for each of them: 25 moves the
// lower drawbars 6 and 7 together, 79 the same two of the upper manual.
static constexpr TRow kRoland[] = {
    { 16, 9, kLowerDrawbars, kPulled }, { 25, 1, kLowerDrawbars + 6, kPulled },
    { 25, 1, kLowerDrawbars + 7, kPulled }, { 70, 9, kUpperDrawbars, kPulled },
    { 79, 1, kUpperDrawbars + 6, kPulled }, { 79, 1, kUpperDrawbars + 7, kPulled }, { 80, 1, kRotorSpeed, kValue },
    { 82, 1, kReverb, kValue }, { 91, 1, kReverb, kValue }, { 85, 2, kVibratoUpper, kOn },
    { 87, 1, kVibratoMode, kValue }, { 94, 1, kPercussionOn, kOn }, { 95, 1, kPercHarmonic, kOn },
    { 102, 1, kPercLevel, kValue }, { 103, 1, kPercTime, kValue }, { 104, 4, kEQLow, kValue },
    { 108, 1, kWahMode, kValue }, { 109, 1, kBite, kValue }, { 110, 3, kDistType, kValue },
    { 113, 2, kClickOn, kValue }, { 115, 3, kVolume, kValue }, { 118, 1, kRotorFastRate, kValue },
};
static constexpr TRow kNord[] = {
    { 16, 9, kUpperDrawbars, kPulled }, { 70, 9, kLowerDrawbars, kPulled }, { 81, 1, kRotorOn, kValue },
    { 85, 2, kVibratoUpper, kOn }, { 87, 1, kPercussionOn, kOn }, { 95, 1, kPercHarmonic, kOn },
    { 111, 1, kDistDrive, kValue }, { 113, 1, kEQHigh, kValue }, { 114, 1, kEQLow, kValue },
};
static constexpr TRow kHammond[] = {
    { 12, 9, kUpperDrawbars, kPulled }, { 21, 9, kLowerDrawbars, kPulled }, { 33, 1, kPedal16, kPulled },
    { 35, 1, kPedal8, kPulled },
};
static constexpr TRow kCrumar[] = {
    { 12, 9, kUpperDrawbars, kPulled }, { 21, 9, kLowerDrawbars, kPulled }, { 30, 2, kPedal16, kPulled },
    { 35, 1, kDistDrive, kValue }, { 36, 1, kVolume, kValue }, { 38, 1, kClickOn, kValue },
    { 38, 1, kClickOff, kValue }, { 39, 1, kReverb, kValue }, { 40, 1, kEQHigh, kValue }, { 41, 1, kEQLow, kValue },
    { 42, 1, kPercussionOn, kOn }, { 43, 1, kPercVolume, kOff }, { 44, 1, kPercDecay, kOff },
    { 45, 1, kPercHarmonic, kOn }, { 46, 2, kVibratoUpper, kOn },
};
static constexpr TRow kNative[] = {
    { 3, 1, kMicDistance, kValue }, { 10, 1, kMicAngle, kValue }, { 12, 9, kUpperDrawbars, kPulled },
    { 21, 9, kLowerDrawbars, kPulled }, { 30, 1, kVibratoLower, kOn }, { 31, 1, kVibratoUpper, kOn },
    { 66, 1, kPercussionOn, kOn }, { 70, 1, kPercVolume, kOff }, { 71, 1, kPercDecay, kOff },
    { 72, 1, kPercHarmonic, kOn }, { 75, 1, kClickOn, kValue }, { 76, 1, kDistDrive, kValue },
    { 78, 1, kDistTone, kValue }, { 79, 2, kEQMid, kValue }, { 82, 2, kRotorFastRate, kValue },
    { 90, 1, kEQLow, kValue },
};
static constexpr TRow kCrumarClassic[] = {
    { 8, 3, kEQLow, kValue }, { 12, 9, kUpperDrawbars, kPulled }, { 21, 9, kLowerDrawbars, kPulled },
    { 30, 1, kVibratoLower, kOn }, { 31, 1, kVibratoUpper, kOn }, { 33, 1, kPedal16, kPulled },
    { 35, 1, kPedal8, kPulled }, { 56, 1, kPedalSustain, kValue }, { 66, 1, kPercussionOn, kOn },
    { 70, 1, kPercVolume, kOff }, { 71, 1, kPercDecay, kOff }, { 72, 1, kPercHarmonic, kOn },
    { 75, 1, kClickOn, kValue }, { 75, 1, kClickOff, kValue }, { 76, 1, kDistDrive, kValue },
    { 91, 1, kReverb, kValue },
};
static constexpr TRow kNordC2D[] = {
    { 16, 9, kUpperDrawbars, kPulled }, { 27, 1, kPercDecay, kValue }, { 28, 1, kPercVolume, kValue },
    { 82, 1, kRotorSpeed, kValue }, { 85, 1, kVibratoUpper, kValue }, { 87, 1, kPercussionOn, kValue },
    { 95, 1, kPercHarmonic, kValue }, { 97, 1, kReverbOn, kValue }, { 102, 1, kReverb, kValue },
    { 111, 1, kDistDrive, kValue }, { 112, 1, kDistortionOn, kValue }, { 113, 1, kEQHigh, kValue },
    { 114, 1, kEQLow, kValue }, { 115, 1, kEqualizerOn, kValue }, { 116, 1, kEQMid, kValue },
};

// The spans point to static tables and stay valid. A mode without a table gets an empty span, so
// the loop over its rows does nothing.
std::span<const TRow> RowsOf(long lMode)
{
    switch (lMode) {
    case kRolandMode: return kRoland;
    case kNordMode: return kNord;
    case kHammondSK:
    case kHammondXK1:
    case kHammondXK2:
    case kHammondXK3:
    case kHammondXK5: return kHammond;
    case kCrumarMode: return kCrumar;
    case kNativeMode: return kNative;
    case kCrumarClassicMode: return kCrumarClassic;
    case kNordC2DMode: return kNordC2D;
    default: return {};
    }
}

// The vibrato that a knob with six places chooses. aPlaces: the values that the first five send.
float VibratoOf(float fValue, const int (&aPlaces)[5])
{
    // With kCrumarPlaces a value of 51 is the third place and gives 3/6 = 0.5. A value that isn't
    // in the list counts as the sixth place and gives 1.
    const int i = int(127.0f * fValue);
    for (int k = 0; k < 5; ++k)
        if (aPlaces[k] == i)
            return float(k + 1) / 6.0f;
    return 1.0f;
}

bool IsHammond(long lMode) { return lMode == kHammondSK || (lMode >= kHammondXK1 && lMode <= kHammondXK5); }
}

void COrganBackplane::SetHostParam(long lParam, float fValue) { m_Organ.MidiChangedCtrl(lParam, fValue); }

void COrganBackplane::SetExpression(float f) { SetHostParam(kExpression, f); }

// Sustain and volume give up controllers 64 and 7 when UsesController reports them as used. This
// has to run again after each change of the assignments, as SetSpeedControl does.
void COrganBackplane::CheckControllers()
{
    m_Organ.SetSustainAsController(UsesController(64));
    m_Organ.EnableMidiVolume(!UsesController(7));
}

void COrganBackplane::OnSetControlChange(long lController, float x)
{
    // Wah and morph don't return, so one controller can move both and still act through the
    // keyboard's table.
    if (lController == m_lWahController)
        SetHostParam(kWahPedalAngle, x);
    if (lController == m_lMorphController)
        SetHostParam(kMorph, x);
    // The speed controller is used up here: its number in the keyboard's table has no effect while
    // it is assigned.
    if (lController == m_SpeedControl.m_lController)
        return SetSpeedByMidi(x);
    // Controller 65 works in every mode, before the tables: anything above 0 switches on the
    // vibrato of both manuals, and the same value chooses its kind.
    if (lController == 65) {
        SetHostParam(kVibratoUpper, x > 0.0f);
        SetHostParam(kVibratoLower, x > 0.0f);
        return SetHostParam(kVibratoMode, x);
    }
    for (const TRow& row : RowsOf(m_lMidiMode)) {
        const long i = lController - row.m_lController;
        // In the Hammond table controller 14 lies in the row { 12, 9 }, so i = 2 and it moves
        // kUpperDrawbars + 2; a full value of 1 becomes 0 there, as kPulled turns the range round.
        // The loop goes on after a match because later rows may hold the same controller.
        if (i >= 0 && i < row.m_lCount)
            SetHostParam(row.m_lParam + i, row.m_eMark == kValue    ? x
                                           : row.m_eMark == kPulled ? 1.0f - x
                                                                    : float((x > 0.5f) == (row.m_eMark == kOn)));
    }
    SetBySpecialController(lController, x);
}

// The same controller can mean different drawbars on different manuals. In Roland mode 70 moves
// the first lower drawbar when it comes from the lower manual, the 16' when it comes from the
// pedal, and the first upper drawbar through the table otherwise. What is handled here returns
// before the value is stored and before wah, morph and speed are looked at.
void COrganBackplane::SetControlOfManual(organ::EManual eManual, long lController, float x)
{
    // Keyboards whose lower manual and pedal send their drawbars as the upper one does
    static constexpr struct
    {
        long m_lMode, m_lLower, m_lPedal16, m_lPedal8;
    } kKeyboards[] = { { kRolandMode, 70, 70, 72 }, { kNativeMode, 12, 12, 14 }, { kNordC2DMode, 16, 16, 18 } };
    for (const auto& row : kKeyboards) {
        if (row.m_lMode != m_lMidiMode || eManual == organ::kUpper)
            continue;
        const long lBar = lController - row.m_lLower;
        if (eManual == organ::kLower && lBar >= 0 && lBar < organ::kDrawbars)
            return SetHostParam(kLowerDrawbars + lBar, 1.0f - x);
        if (eManual == organ::kPedal && (lController == row.m_lPedal16 || lController == row.m_lPedal8))
            return SetHostParam(lController == row.m_lPedal16 ? kPedal16 : kPedal8, 1.0f - x);
    }
    if (m_lMidiMode == kNordC2DMode && eManual == organ::kLower && lController == 85)
        return SetHostParam(kVibratoLower, x);
    // Stored before the call, since SetBySpecialController reads the last values of controllers,
    // the current one included. lController must be a valid index of this array.
    m_afController[lController] = x;
    OnSetControlChange(lController, x);
}

// Controllers that depend on others or have steps of their own
void COrganBackplane::SetBySpecialController(long lController, float x)
{
    static constexpr int kCrumarPlaces[5] = { 1, 25, 51, 76, 102 }, kClassicPlaces[5] = { 0, 25, 50, 76, 101 };
    const float* const pLast = m_afController;
    const auto speed = [this](float f) { SetHostParam(kRotorSpeed, f); };
    const auto is = [=, this](long lMode, long l) { return m_lMidiMode == lMode && lController == l; };
    // Several keyboards split the speed between two controllers, one for the choice and one that
    // stops it at 0.5. The stopping one falls back on the stored value of the other when it is
    // released, so the order in which they arrive doesn't matter.
    if (is(kRolandMode, 81)) {
        speed(x == 0.0f ? 0.5f : pLast[80]);
    } else if (lController == 92 && (m_lMidiMode == kRolandMode || IsHammond(m_lMidiMode))) {
        // Once a speed has come as a parameter number, SetByCommonNumber clears this flag and
        // controller 92 is ignored.
        if (m_bSpeedByController)
            speed(x);
    } else if (IsHammond(m_lMidiMode) && lController >= 80 && lController <= 82) { // a drawbar and its position in one
        // Nine drawbars with nine positions make 81 codes: v = 40 is drawbar 4 at position 4,
        // which gives 1 - 0.5 = 0.5. The limit of 80 keeps higher values from reaching a tenth
        // drawbar. Each of the three controllers starts ten parameters after the one before.
        const int v = std::min(int(127.0f * x + 0.5f), 80);
        SetHostParam(kUpperDrawbars + 10 * (lController - 80) + v / 9, 1.0f - 0.125f * float(v % 9));
    } else if (is(kNordMode, 82)) {
        if (pLast[83] == 0.0f)
            speed(x);
    } else if (is(kNordMode, 83)) {
        speed(x == 1.0f ? 0.5f : pLast[82]);
    } else if (is(kNordMode, 84)) {
        SetHostParam(kVibratoMode, 0.2f + 0.8f * x);
    } else if (is(kNordMode, 88)) { // level and time of the percussion
        // The range falls into four zones, for level and time: below 22 0.4 and 0.5, from 22 0.65
        // and 0.5, from 64 0.65 and 0.2, from 106 0.4 and 0.2.
        const int v = int(127.0f * x + 0.5f);
        SetHostParam(kPercLevel, v >= 22 && v < 106 ? 0.65f : 0.4f);
        SetHostParam(kPercTime, v < 64 ? 0.5f : 0.2f);
    } else if (is(kCrumarMode, 32)) {
        SetHostParam(kVibratoMode, VibratoOf(x, kCrumarPlaces));
    } else if (is(kCrumarMode, 48)) {
        speed(x == 0.0f ? 0.5f : pLast[49]);
    } else if (is(kCrumarMode, 49)) {
        speed(pLast[48] == 0.0f ? 0.5f : x);
    } else if (is(kNativeMode, 1)) {
        if (pLast[68] == 1.0f)
            speed(x);
    } else if (is(kNativeMode, 68)) {
        speed(x == 0.0f ? 0.5f : pLast[1]);
    } else if (is(kNativeMode, 73) || is(kNativeMode, 74)) {
        // Either controller changes the same parameter, so both are read from the stored values.
        // With 73 at 1 and 74 at 0.6, v is 2 and the result 0.5; with 73 at 0 it is 0.666.
        const int v = int(4.0f * pLast[74]);
        SetHostParam(kVibratoMode, (pLast[73] > 0.75f ? 0.0f : 0.166f) + (v == 3 ? 0.8333f : v == 2 ? 0.5f : 0.1666f));
    } else if (is(kCrumarClassicMode, 1)) {
        const int v = int(127.0f * x);
        speed(v == 127 ? 1.0f : v == 64 ? 0.5f : 0.0f);
    } else if (is(kCrumarClassicMode, 73)) {
        SetHostParam(kVibratoMode, VibratoOf(x, kClassicPlaces));
    } else if (is(kCrumarClassicMode, 85)) {
        SetHostParam(kRotorOn, x > 0.0f);
    } else if (is(kNordC2DMode, 84)) {
        SetHostParam(kVibratoMode, (1.0f + 5.0f * x) / 6.0f);
    }
}

// Parameter numbers of the Hammond models

void COrganBackplane::SetNRPN(long lNumber, long lValue)
{
    // The model's own meaning goes first because numbers clash: 266 is the treble on the XK3 but
    // the reverb in the common list. Other keyboards' numbers are ignored.
    if (IsHammond(m_lMidiMode) && !SetByModelNumber(lNumber, lValue))
        SetByCommonNumber(lNumber, lValue);
}

bool COrganBackplane::SetByModelNumber(long lNumber, long lValue)
{
    const bool bOn = lValue >= 1, bSK = m_lMidiMode == kHammondSK, bXK1 = m_lMidiMode == kHammondXK1,
               bXK2 = m_lMidiMode == kHammondXK2, bXK3 = m_lMidiMode == kHammondXK3, bXK5 = m_lMidiMode == kHammondXK5;
    const auto vibrato = [this](long l) {
        // The model counts the kinds in another order than the parameter: value 1 becomes place 2
        // and gives 0.2 + 0.32 = 0.52.
        static constexpr int kOrder[] = { 0, 2, 4, 1, 3, 5 };
        SetHostParam(kVibratoMode, 0.2f + 0.16f * float(l >= 0 && l < 6 ? kOrder[l] : l));
    };
    const auto is = [=](bool bModel, std::initializer_list<long> numbers) {
        return bModel && std::find(numbers.begin(), numbers.end(), lNumber) != numbers.end();
    };
    if (is(bSK || bXK2 || bXK3, { 8, 2304, 136, 2432 })) { // a tab for each harmonic
        m_abPercussionTabs[lNumber == 136 || lNumber == 2432] = bOn;
        // With both tabs off the harmonic stays as it was and only the percussion goes off. With
        // both on, the second tab decides.
        if (m_abPercussionTabs[0] || m_abPercussionTabs[1])
            SetHostParam(kPercHarmonic, m_abPercussionTabs[1]);
        SetHostParam(kPercussionOn, m_abPercussionTabs[0] || m_abPercussionTabs[1]);
    } else if (is(bXK1 || bXK5, { 136 })) {
        SetHostParam(kPercHarmonic, bOn);
    } else if (is(bXK1 || bXK5, { 8 })) {
        SetHostParam(kPercussionOn, bOn);
    } else if (is(bSK || bXK1, { 521 }) || is(bXK3, { 393 }) || is(bXK5, { 649 })) {
        vibrato(lValue);
    } else if (is(bSK || bXK1, { 393 }) || is(bXK5, { 545 })) {
        SetHostParam(kVibratoLower, bOn);
    } else if (is(bSK || bXK1 || bXK3, { 265 }) || is(bXK5, { 393 })) {
        SetHostParam(kVibratoUpper, bOn);
    } else if (is(bXK2 || bXK3, { 778 })) {
        SetHostParam(kReverb, float(lValue) / 15.0f);
    } else if (is(bXK2, { 1408, 8832 })) { // vibrato or chorus, and its depth
        // Each message brings only one half, so the other is remembered. Depth 2 gives 0.5, and
        // the switch adds 0.1428 to it.
        if (lNumber == 1408)
            m_bVibratoSwitch = bOn;
        else
            m_fVibratoDepth = 0.85714f / 3.0f * float(lValue) - 0.07143f;
        if (lNumber == 8832)
            SetHostParam(kVibratoUpper, lValue != 0);
        SetHostParam(kVibratoMode, m_fVibratoDepth + (m_bVibratoSwitch ? 0.1428f : 0.0f));
    } else if (is(bXK3, { 266 })) {
        SetHostParam(kEQHigh, float(lValue - 9) / 36.0f + 0.5f);
    } else {
        return false;
    }
    return true;
}

// Parameters that several models send, by different numbers
void COrganBackplane::SetByCommonNumber(long lNumber, long lValue)
{
    const bool bOn = lValue >= 1;
    // The value 9 is the middle and gives 0.5; 18 gives 0.75.
    const auto eq = [=, this](long lParam) { SetHostParam(lParam, float(lValue - 9) / 36.0f + 0.5f); };
    switch (lNumber) {
    case 0:
    // On the XK2 and XK3 a 1 switches the rotor on, on the other models it switches it off.
    case 9: SetHostParam(kRotorOn, bOn == (m_lMidiMode == kHammondXK2 || m_lMidiMode == kHammondXK3)); break;
    case 10:
    case 1027:
    case 1840: eq(kEQLow); break;
    case 138:
    case 1155:
    case 2096: eq(kEQMid); break;
    case 1283:
    case 2352: eq(kEQHigh); break;
    case 137:
    case 1152:
        m_bSpeedByController = false;
        m_bRotorBrake = bOn;
        // While m_bRotorToggle holds the speed at 0.5, the new choice is only remembered; it is
        // sent when the toggle ends.
        if (!m_bRotorToggle)
            SetHostParam(kRotorSpeed, m_bRotorBrake);
        break;
    case 777:
    case 905:
    case 14080:
        m_bRotorToggle = bOn;
        SetHostParam(kRotorSpeed, m_bRotorToggle ? 0.5f : float(m_bRotorBrake));
        break;
    case 392:
    case 2688: SetHostParam(kPercVolume, bOn); break;
    case 264:
    case 2816: SetHostParam(kPercDecay, bOn); break;
    case 266: SetHostParam(kReverb, float(lValue) / 127.0f); break;
    case 304: SetHostParam(kDistDrive, float(lValue) / 127.0f); break;
    case 649: SetHostParam(kDistDrive, float(lValue) / 63.0f); break;
    case 13952: SetHostParam(kDistDrive, float(lValue) / 15.0f); break;
    default: break;
    }
}

// The rotary speaker's speed

void COrganBackplane::SetSpeedControl(long l)
{
    static constexpr long kSustain = 64, kSostenuto = 66, kSoft = 67;
    // In the order of the menu's values
    static constexpr TSpeedControl kControls[] = {
        { -1, kFollows },         { 1, kFollows },        { kPressure, kToggles }, { kSustain, kToggles },
        { kSustain, kHolds },     { 1, kToggles },        { 1, kHolds },           { kPressure, kHolds },
        { 18, kToggles },         { 18, kHolds },         { 19, kToggles },        { 19, kHolds },
        { kSostenuto, kToggles }, { kSostenuto, kHolds }, { kSoft, kToggles },     { kSoft, kHolds }
    };
    // A value outside the menu acts like the first entry, whose controller -1 matches no real one.
    m_SpeedControl = l >= 0 && l < std::ssize(kControls) ? kControls[l] : kControls[0];
    m_lSpeed = m_lPlayedSpeed; // the speed that the old controller has chosen stays
    m_lPressed = -1;
    CheckControllers();
}

void COrganBackplane::SendSpeed(long lSpeed)
{
    m_lPlayedSpeed = lSpeed;
    m_Effects.m_Rotary.SetSpeed(float(lSpeed));
}

void COrganBackplane::SetSpeedByMidi(float x)
{
    constexpr long kSlow = CLeslie::kSlow, kBraked = CLeslie::kBrake, kFast = CLeslie::kFast;
    if (m_SpeedControl.m_eMode == kFollows) {
        // Sends only when the value is nearer to another speed than to the played one: with speed
        // 2 playing, x = 0.7 gives f = 1.4 and sends 1. Exactly halfway, the played speed stays.
        if (const float f = 2.0f * x; std::abs(f - float(m_lPlayedSpeed)) > 0.5f)
            SendSpeed(long(f + 0.5f));
    } else if (m_SpeedControl.m_eMode == kHolds) {
        // Releasing returns to m_lSpeed. If that is fast itself, slow is taken, or the release
        // would change nothing.
        SendSpeed(x >= 0.5f ? kFast : m_lSpeed == kFast ? kSlow : m_lSpeed);
    } else if (x > 0.25f && m_lPressed < 0) {
        // A short press changes between slow and fast, a long one sets or ends the brake
        m_lPressed = 0;
        // Kept because the next step may already change m_lPlayedSpeed. Going from fast to slow
        // happens at once; going to fast waits for the release, when the length of the press is
        // known. Between 0.15 and 0.25 nothing happens, so a trembling pressure isn't taken for
        // several presses.
        m_lSpeedBefore = m_lPlayedSpeed;
        if (m_lSpeedBefore == kFast)
            SendSpeed(kSlow);
    } else if (x < 0.15f && m_lPressed >= 0) {
        const bool bLong = float(m_lPressed) > 1.001f * m_fFs; // a second in control blocks may be a little longer
        m_lPressed = -1;
        if (bLong)
            SendSpeed(m_lSpeedBefore == kBraked ? kSlow : kBraked);
        else if (m_lSpeedBefore != kFast)
            SendSpeed(kFast);
    }
}
}

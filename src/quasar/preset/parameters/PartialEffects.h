#pragma once
#include "quasar/preset/parameters/ValueTexts.h"

// Names and values of the effects on partials (additive) and on spectral frames. Each has a slot with four places.
namespace QuasarSharedLib2 {

enum class EPlaceForm : uint8_t {
    None,
    Percent,
    Bipolar,    // -100 to 100 %
    Linear,     // m_fMin to m_fMax
    Limited,    // as Linear, but typed values are limited to the range
    Whole,      // as Linear, in whole numbers
    Square,     // m_fMin + m_fMax v²
    Semitones,  // 0 to 48, whole ones
    Switch,     // "Off" and "On"
    SmallSwitch, // "off" and "on"
    Hz,
    BipolarHz,
    Rate,
    Sync,       // note length
    Time,
    Shimmer,    // rate in Hz
    RippleGroup
};

struct TEffectPlace
{
    char const* m_pName = nullptr; // null: the effect has no such place
    EPlaceForm m_eForm = EPlaceForm::None;
    char const* m_pUnit = "";
    float m_fDefault = 0;
    float m_fMin = 0, m_fMax = 0;
};

struct TPartialEffect
{
    char const* m_pLabel = "";
    TEffectPlace m_aPlaces[4];
};

// Null for types that don't exist. Type 0 has no effect, but spectral slots show its values, too
TPartialEffect const* getAdditiveEffect(int iType);
TPartialEffect const* getSpectralEffect(int iType);

std::string displayEffectPlace(TEffectPlace const& place, float fValue);
float convertEffectPlace(TEffectPlace const& place, std::string const& sText); // -1: the text can't be read

// bPrefix: "Additive FX Beating: " before it, bLetter: the source behind it. Empty where the effect has no such place
std::string additiveEffectParamName(int iType, int iPlace, int iSource, bool bPrefix, bool bLetter);
std::string spectralEffectParamName(int iType, int iPlace, int iSource, bool bPrefix, bool bLetter);
}

#pragma once
#include "quasar/preset/parameters/ValueTexts.h"

// Filters have three knobs, and what a knob does depends on the filter's type
namespace QuasarSharedLib2 {

enum EFilterKnob : int { kNoFilterKnob = -1, kCutoffKnob, kResonanceKnob, kDriveKnob };

struct TFilterKnob
{
    EFilterKnob m_eKnob = kNoFilterKnob;
    int m_iSource = -1; // -1: a main filter, or one in an effect
    int m_iFilter = 0;
    int m_iTypePlace = 0; // in effects: the setting that holds the filter's type
};

// Knobs of the sources' and the main filters; "current source" ones have no source of their own
TFilterKnob filterKnobOf(int id);
TFilterKnob effectFilterKnobOf(int iEffectType, int iPlace); // of what can be modulated

bool isEffectNonAutoParamAFilter(EffectType eType, int iPlace); // the setting is a menu of filter types

// For types from 0 to 38
char const* filterKnobName(int iType, EFilterKnob eKnob);
// bNotes: frequencies of combs and the like read as notes
TValueForm filterKnobForm(int iType, EFilterKnob eKnob, bool bNotes);
char const* filterKnobUnit(int iType, EFilterKnob eKnob, bool bNotes); // null: that of the parameter
}

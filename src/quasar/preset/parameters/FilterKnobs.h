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

// Which knob of a source's or a main filter the parameter is. Parameters that stand for the current source are none.
TFilterKnob filterKnobOf(int id);
TFilterKnob effectFilterKnobOf(int iEffectType, int iPlace); // iPlace: among those that can be modulated

bool isEffectNonAutoParamAFilter(EffectType eType, int iPlace); // the setting is a menu of filter types

// For types from 0 to 38
char const* filterKnobName(int iType, EFilterKnob eKnob);
// bNotes: frequencies of combs and the like read as notes
TValueForm filterKnobForm(int iType, EFilterKnob eKnob, bool bNotes);
char const* filterKnobUnit(int iType, EFilterKnob eKnob, bool bNotes); // null: the parameter's own unit
}

#pragma once
#include "effects/amps/AmpPreamp.h"

inline namespace vxdsp {

// A channel of a bass amplifier
struct TBassAmp
{
    enum ESwitch : char { kNone, kBright, kLow, kHigh };

    char const* m_pName;
    CModelEQ::EModel m_eToneStack;
    TAmpVoicing m_Voicing;
    TAmpFollower m_aFollowers[3];
    ESwitch m_aSwitches[TAmpVoicing::kBands]; // the switch that turns a band on; kNone: as in the voicing
};

// Three amplifiers with two channels each, counted from 1: settings store the first channel's number. Null: there is
// none.
const TBassAmp* FindBassAmp(long lID);
constexpr long kNumBassAmps = 6;
}

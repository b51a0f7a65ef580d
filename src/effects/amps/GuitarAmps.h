#pragma once
#include "effects/amps/AmpPreamp.h"

inline namespace vxdsp {

// A guitar amplifier, all but its cabinet
struct TGuitarAmp
{
    enum ESpring : long { // entries of the reverb's menu
        kSimpleSpring, kMellowSpring, kBrightSpring, kVintageSpring, kDarkSpring, kResonantSpring, kBoutiqueSpring,
        kSweetReverb, kRichReverb, kWarmReverb
    };

    long m_lID; // settings store it
    char const* m_pName;
    long m_lToneStack; // entry of the tone section's menu
    EAmpPresence m_ePresence;
    long m_lSpring; // ESpring
    CWaveShaper::eWSType m_ePower;
    float m_fPowerShape;
    unsigned m_uFineStructure; // see FineStructure; 0: none
    TAmpVoicing m_Voicing;
    TAmpFollower m_aFollowers[TAmpVoicing::kBands];
};

std::span<const TGuitarAmp> GuitarAmps();  // in the menu's order
const TGuitarAmp* FindGuitarAmp(long lID); // null: there is none
}

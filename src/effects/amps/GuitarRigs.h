#pragma once
#include <span>

inline namespace vxdsp {

// A whole rig: amplifier, cabinet, microphone and the microphone's place
struct TGuitarRig
{
    long m_lID; // settings store it; 0 stands for a rig that isn't listed
    char const* m_pName;
    long m_lAmp, m_lCabinet;
    long m_lMicrophone; // -1: stays as it is
    float m_fX, m_fZ;
};

std::span<const TGuitarRig> GuitarRigs();  // in the menu's order
const TGuitarRig* FindGuitarRig(long lID); // null: there is none
const TGuitarRig* FindGuitarRig(long lAmp, long lCabinet);
}

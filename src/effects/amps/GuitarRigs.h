#pragma once
#include <span>

// A whole rig: amplifier, cabinet, microphone and where it stands
struct TGuitarRig
{
    long m_lID; // settings store it; 0 is none of these
    char const* m_pName;
    long m_lAmp, m_lCabinet;
    long m_lMicrophone; // -1: as it is
    float m_fX, m_fZ;
};

std::span<const TGuitarRig> GuitarRigs();  // as the menu has them
const TGuitarRig* FindGuitarRig(long lID); // null: there is none
const TGuitarRig* FindGuitarRig(long lAmp, long lCabinet);

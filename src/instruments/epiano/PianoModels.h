#pragma once
#include "instruments/epiano/Tines.h"

// The electric pianos that there are. Settings store their numbers; the last one is for hosts that ask for it.
namespace pianos {
constexpr int kNumModels = 20, kFirstMeasured = 15,
              kHidden = 19; // measured ones have a firm hammer and richer partials

struct TVoicing
{
    float m_fDecay = 1.0f, m_fRelease = 1.0f, m_fBell = 1.0f, m_fDamper = 1.0f; // factors
    float m_fSoftDelay = 0.0f, m_fHardDelay = 0.0f;                             // seconds
};

// The sound of a MIDI key, without its place
TTineTone MakeTone(int iModel, int iKey, float fHz, TVoicing const& voicing, float fFs);

struct TEqualizer
{
    int m_iBassBand, m_iTrebleBand;         // which the tone controls move
    float m_afGain[5], m_afHz[5], m_afQ[3]; // the latter of the bands in the middle
    bool m_bLowest, m_bShelf2, m_bShelf4;   // whether there is the first band; whether others are shelves
    float m_fLevel;                         // dB
};
TEqualizer const& EqualizerOf(int iModel);
}

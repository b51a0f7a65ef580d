#pragma once
#include "effects/reverb/roomsimulator/RoomSimulatorLoops.h"
#include <array>

inline namespace vxdsp {

enum ERoomMode : int { kRoomQRS, kRoomSimple, kRoomMedium, kRoomComplex }; // the YardStick has the last three

// How the room takes an input
struct TRoomInput
{
    float m_fLevel = 1.0f, m_fDelay = 0.0f; // ms
    float m_fCutHz = 20000.0f;
    int m_iRoomInput = 0; // an index: there are 2, or 4 and 8 in the larger modes; others: none
};

// What an output plays
struct TRoomOutput
{
    static constexpr int kAllInputs = -1; // as a source: their mean

    float m_fDryLevel = 1.0f;
    int m_iDrySource = 0;                             // an input; if it doesn't exist, the last one
    float m_fFirstLevel = 0.0f, m_fFirstDelay = 0.0f; // of the first reflection; negative: inverted; ms
    int m_iFirstSource = 0;
    float m_fLevel = 0.0f, m_fDelay = 0.0f; // of the reverb; ms
    float m_fCutHz = 20000.0f;
    int m_iPattern = 6;
    int m_iPartner = -1; // the pair's other output; -1: none
    float m_fCorrelation = 0.0f;
};

// All settings of the engine, in its own units
struct TRoomSettings
{
    static constexpr size_t kMaxChannels = 16;

    ERoomMode m_eMode = kRoomQRS;
    RoomSimulator::Parameter m_Loops;
    bool m_bClear = false;
    bool m_bAdd = false;                          // a frozen room also takes new sound
    float m_fBassGain = 0.0f, m_fBassHz = 100.0f; // dB
    bool m_bConverters = false;
    float m_fDrive = 6.0f; // dB
    std::array<TRoomInput, kMaxChannels> m_aInputs;
    std::array<TRoomOutput, kMaxChannels> m_aOutputs;
};
}

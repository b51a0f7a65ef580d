#pragma once
#include "Blocks.h"
#include <array>
#include <string>
#include <string_view>

inline namespace vxdsp {

// The responses and sounds that the plug-ins come with, each as a function of its table
namespace datagen {
constexpr uint32_t Code(std::string_view s)
{
    return uint32_t(uint8_t(s[0])) << 24 | uint32_t(uint8_t(s[1])) << 16 | uint32_t(uint8_t(s[2])) << 8 | uint8_t(s[3]);
}

// Reverb springs and three warm rooms, at 22050 Hz
constexpr double kSpringRate = 22050.0;
constexpr std::array<char const*, 10> kSprings = { "sisp", "mesp", "brsp", "visp", "dasp",
                                                   "resp", "mcsp", "swre", "rire", "ware" };
TSignal Spring(char const* pCode, double dRate = kSpringRate, size_t uFrames = 75000); // at most 131072

// Speaker cabinets, at 44100 Hz
struct TCabinet
{
    char const* m_pCode;
    double m_dResonance, m_dResonanceGain, m_dLow;
    int m_iLowOrder;
    double m_dMiddle, m_dMiddleGain, m_dPresence, m_dPresenceGain, m_dHigh;
    int m_iHighOrder, m_iSpeakers;
    bool m_bBass;
    double m_dBreakUps = 0.0; // dB up and down; 0: by the number of speakers
};
constexpr double kCabinetRate = 44100.0;
constexpr int kCabinetSteps = 5; // from the centre of the speaker to its edge
constexpr std::array<int, 7> kMicrophones = { 57, 87, 121, 20, 421, 609, 414 };
extern const std::array<TCabinet, 31> kCabinets;
TSignal Cabinet(const TCabinet& cabinet, int iMicrophone, int iStep, bool bFar);

// What one ear hears from a direction in degrees, at 44100 Hz: azimuth clockwise, elevation upwards
TSignal Ear(double dAzimuth, double dElevation, bool bRight);

// Speakers that turn: one response for every angle, at 44100 Hz
struct TRotor
{
    char const* m_pCode;
    double m_dCorrection;
}; // how much louder the player makes the set
extern const std::array<TRotor, 15> kRotors;
struct TRotorSet
{
    size_t m_uAngles, m_uFrames;
    bool m_bMidSide;
    std::array<TSignal, 2> m_aChannels;
};
TRotorSet Rotor(const TRotor& rotor);
TSignal Horn(double dRate, double dAway); // at any rate, turned away from the microphone by so many degrees

// Levels in dB that masters of four styles have, over the frequency
TShape ReferenceSpectrum(int iStyle);
// Long-term spectra of sung vocals: standard, electronic, vintage, rock
TShape VocalSpectrum(int iStyle);

// From pitch bin to pitch bin, 20 cents each, with the probability that it goes on there
constexpr int kPitchBins = 360;
double PitchTransition(int iFrom, int iTo);

// Levels of harmonics, in rows that morph into each other
extern const std::array<char const*, 8> kWavetables;
constexpr int kWavetableRows = 16, kWavetableHarmonics = 64;
TSignal WavetableRow(int iTable, int iRow);

TSignal ResidueHigh(); // noises of an electric piano's tone generators, at 44100 Hz
TSignal ResidueLow(uint64_t uSeed);
TSignal SustainedCymbal(); // 4 s that can be repeated
TSignal Clap();

// What Quasar comes with, by its path in the library
struct TQuasarTable
{
    std::string m_sName;
    TSignal m_v;
};
std::vector<TQuasarTable> QuasarWaves();  // one cycle of 2048 samples, or 20 that are less and less bright
std::vector<TQuasarTable> QuasarTables(); // numbers to be written as text
size_t NumQuasarNoises();
std::string QuasarNoiseName(size_t uIndex);
TSignal QuasarNoise(size_t uIndex); // left and right by turns, at 44100 Hz
}
}

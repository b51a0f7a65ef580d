/*
 * Holds the menu of scales and chords as a constant table, and declares the function that turns
 * one of its values into notes. An entry describes either a scale or a chord, the latter as a
 * basic chord, a list of intervals or both. NotesOfScale() finds the entry by its value, not by
 * its position.
 */
#pragma once
#include "params/ParamTable.h"
#include "platform/MusicTheory.h"

inline namespace vxdsp {

// The entries of the menu of scales and chords, in its order. Settings store the values.
struct TScaleMenuEntry
{
    char const *m_pName, *m_pShortName;
    // Not the position: "Major Pentatonic Scale" is fourth in the menu but has the value 41.
    // Entries may move, but a value must keep its meaning, or stored settings would choose another
    // scale.
    int m_iValue;
    // When this isn't 0 it decides alone, and the chord and intervals are not read.
    TScaleType m_Scale;  // 0: a chord, or the user's notes
    // Without a basic chord the intervals must name all the notes, as "7/♭5" does with 0, 4, 6 and
    // 10.
    TBasicChord m_Chord; // the basic chord; 0: none
    // Higher notes are written within the first octave: a ninth is 2, not 14. With root 2, { 10, 2
    // } adds the notes 0 and 4.
    int m_aIntervals[4]; // of a chord: more notes, in semitones above the root
};

// These must agree with the values in kScaleMenu.
inline constexpr int kUserNotes = 0, kAllNotes = 1, kMajorNotes = 2, kMinorNotes = 3; // values of the menu

// Each value may occur only once, because the search stops at the first match. 0 to 42 are taken.
inline constexpr TScaleMenuEntry kScaleMenu[] = {
    { "User Scale",             nullptr,          0,  0, 0, {} },
    { "Chromatic Scale",        "Chromatic",      1,  3, 0, {} },
    { "Major Scale",            nullptr,          2,  1, 0, {} },
    { "Major Pentatonic Scale", "Maj Pentatonic", 41, 8, 0, {} },
    { "Minor Pentatonic Scale", "Min Pentatonic", 42, 9, 0, {} },
    { "Major + ♭7 Scale",       "Major + ♭7",     40, 5, 0, {} },
    { "Natural Minor Scale",    "Natural Min",    3,  2, 0, {} },
    { "Harmonic Minor Scale",   "Harmonic Min",   38, 6, 0, {} },
    { "Melodic Minor Scale",    "Melodic Min",    39, 7, 0, {} },
    { "Major Chord",            nullptr,          4,  0, 1, {} },
    { "6",                      nullptr,          5,  0, 1, { 9 } },
    { "6/9",                    nullptr,          6,  0, 1, { 9, 2 } },
    { "7",                      nullptr,          7,  0, 1, { 10 } },
    { "7sus4",                  nullptr,          8,  0, 6, { 10 } },
    { "7/♭5",                   nullptr,          9,  0, 0, { 0, 4, 6, 10 } },
    { "7/♭9",                   nullptr,          10, 0, 1, { 10, 1 } },
    { "7/9",                    nullptr,          11, 0, 1, { 10, 2 } },
    { "7/♯9",                   nullptr,          12, 0, 1, { 10, 3 } },
    { "7/♯11",                  nullptr,          13, 0, 1, { 10, 6 } },
    { "7/♭13",                  nullptr,          14, 0, 1, { 10, 8 } },
    { "7/13",                   nullptr,          15, 0, 1, { 10, 9 } },
    { "Maj7",                   nullptr,          16, 0, 1, { 11 } },
    { "Maj7/9",                 nullptr,          17, 0, 1, { 11, 2 } },
    { "Maj7/♯11",               nullptr,          18, 0, 1, { 11, 6 } },
    { "Add9",                   nullptr,          19, 0, 1, { 2 } },
    { "Min",                    nullptr,          20, 0, 2, {} },
    { "Min6",                   nullptr,          21, 0, 2, { 9 } },
    { "Min7",                   nullptr,          22, 0, 2, { 10 } },
    { "Min7/♭5",                nullptr,          23, 0, 5, { 10 } },
    { "Min7/9",                 nullptr,          24, 0, 2, { 10, 2 } },
    { "Min7/11",                nullptr,          25, 0, 2, { 10, 5 } },
    { "Min/maj7",               nullptr,          26, 0, 2, { 11 } },
    { "Min/maj7/9",             nullptr,          27, 0, 2, { 11, 2 } },
    { "Min add9",               nullptr,          28, 0, 2, { 2 } },
    { "Dim",                    nullptr,          29, 0, 5, {} },
    { "Dim 7",                  nullptr,          30, 0, 5, { 9 } },
    { "Aug",                    nullptr,          31, 0, 3, {} },
    { "Aug 7",                  nullptr,          32, 0, 3, { 10 } },
    { "Aug j7",                 nullptr,          33, 0, 3, { 11 } },
    { "Sus2",                   nullptr,          34, 0, 7, {} },
    { "Sus4",                   nullptr,          35, 0, 6, {} },
    { "Drone",                  nullptr,          36, 0, 8, {} },
    { "Single",                 nullptr,          37, 0, 0, { 0 } },
};

// The notes of a scale or chord, C = 0; for kUserNotes all twelve
CMySet<int> NotesOfScale(int iValue, int iRoot);
}

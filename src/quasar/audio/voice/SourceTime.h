#pragma once
#include "quasar/Types.h"
#include "quasar/audio/sources/analog/ValuePair.h"
#include "quasar/audio/samples/WarpPoints.h"

// Where a voice is in the recordings that it plays. Recordings of different length and rhythm are aligned by their
// markers: a place is a share of the way from the first marker to the last, the same for all sources.

namespace QuasarAudioLib2 {

struct SourcePlace
{
    double m_dPlace = 0.0;     // 0 to 1, and beyond the ends where nothing loops
    double m_dDirection = 1.0; // or -1
    double m_dCarry = 0.0;     // how far the last block went beyond the loop, plus 100; 0: it didn't
    bool m_bLed = false;       // a handle moves the place; it doesn't go by itself
};

// Goes on by one block, within the loop. Where the loop doesn't turn, a block that passes its end stops there, and the
// next one begins at its start. dStart: the place at which the block begins
void applyLoopingToUnitSourceTimes(double dLoopStart, double dLoopEnd, double dStep, LoopMode eMode, bool bReverse,
                                   double& dStart, SourcePlace& place);

// How sources are played in a block
struct SourceMotion
{
    const WarpPoints* m_apMarkers[kQuasarSources] = {}; // null: the source takes no part
    float m_aWeights[kQuasarSources] = {};
    LoopMode m_eLoop = kLoopNone;
    int m_iLoopStart = 0, m_iLoopEnd = 0; // markers
    double m_dSpeed = 0.0;
    // Where loops without markers start. Otherwise a position that moves is followed, whatever the speed
    double m_dPositionStart = 0.0, m_dPositionEnd = 0.0;
    double m_dEnd = 1.0; // of loops that have no markers: their end or length
    bool m_bReverse = false, m_bFirstBlock = false;
};

// pStart, pEnd: seconds in each source's recording at which the block begins and ends. pLoops: seconds between which
// the place goes round, jumping back from the end to the start; without a length it doesn't
void updateUnitSourceTimes(const SourceMotion& motion, float fSampleRate, SourcePlace& place, float* pStart,
                           float* pEnd, ValuePair* pLoops = nullptr);
}

#pragma once
#include "quasar/audio/samples/WarpPoints.h"

namespace QuasarSharedLib2 {

using QuasarAudioLib2::WarpPoints;

// Markers of a zone's sound, two of which are the ends of its loop. Morphing brings marker i of one zone together with
// marker i of the others, so zones that are morphed have equally many.
struct ZoneMarkers
{
    ZoneMarkers(); // the four of a new zone

    double timeOf(int iMarker) const; // seconds; of the nearest existing marker
    void set(std::initializer_list<double> times, int iLoopStart, int iLoopEnd);
    // Without a loop inside the sound, sets only start and end, unless bAllFour. A loop of length 0 holds the sound at
    // that point.
    void set(ZoneKeyMarkers const& keys, bool bAllFour);
    int insert(double dTime); // the loop stays where it is. Answers the new marker's index
    void insertAt(int iMarker, double dTime);
    void limitLoop();
    void repair(); // limits the loop; unusable markers, as files may have them, become those of a new zone

    // Adds markers where the other zone has them, in proportion, until there are as many
    void fillUp(WarpPoints const& from);
    void reduceToKeyMarkers(); // start, loop, end

    WarpPoints times; // seconds, ascending; empty: not computed yet
    int loopStart = 1, loopEnd = 2;
};

} // namespace QuasarSharedLib2

#pragma once
#include "Timing.h"
#include "quasar/Types.h"

// Nanoseconds a frame that an engine takes for what it plays at the moment
template <class TRig> double NanosecondsAFrame(TRig& rig, int iBlocks = 200)
{
    const double dTime = Nanoseconds(
        [&] {
            rig.m_vLeft.clear();
            rig.m_vRight.clear();
            rig.Run(iBlocks);
        },
        2);
    return dTime / (iBlocks * kQuasarBlock);
}

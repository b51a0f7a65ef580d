/*
 * Describes the box as filter stages at fixed places in the caller's array: 0 to 4 for the tone, 5
 * and 6 for the treble cut. A tone position writes only the stages it needs and relies on the
 * others being off already.
 */
#include "effects/amps/DIBox.h"

inline namespace vxdsp {

void VoiceDIBox(long lTone, bool bHighCut, TChainStage* pStages)
{
    // A peak of 0 dB is flat, but it keeps the stage on. Positions 1 and 2 replace it with a real
    // cut.
    pStages[2] = MakeStage(eBQPeak, 50, 0.51f);
    switch (lTone) {
    case 1:
        // The last value is the output level in dB: 4 dB become a factor of about 1.58.
        pStages[0] = MakeStage(eBQHighPass1, 24, 0.7f, 0, 4);
        pStages[2] = MakeStage(eBQPeak, 42.5f, 0.51f, -1);
        pStages[3] = MakeStage(eBQPeak, 830, 0.28f, -10.5f);
        pStages[4] = MakeStage(eBQHighShelf2, 9600, 0.5f, -2);
        break;
    case 2:
        pStages[0] = MakeStage(eBQHighPass1, 23, 0.7f, 0, 3.5f);
        pStages[2] = MakeStage(eBQPeak, 57, 0.46f, -1.5f);
        pStages[3] = MakeStage(eBQPeak, 650, 2.2f, -22.5f);
        break;
    case 3:
        pStages[0] = MakeStage(eBQHighPass1, 25, 0.7f, 0, 0.5f);
        pStages[1] = MakeStage(eBQLowShelf2, 110, 0.64f, 3.5f);
        pStages[3] = MakeStage(eBQPeak, 670, 0.1f, -3);
        break;
    case 4:
        pStages[0] = MakeStage(eBQHighPass1, 20);
        pStages[3] = MakeStage(eBQPeak, 7500, 0.79f, -4.5f);
        pStages[4] = MakeStage(eBQHighShelf2, 14400, 0.5f, -1.5f);
        break;
    case 5: pStages[0] = MakeStage(eBQHighPass1, 190, 0.7f, 0, 4); break;
    case 6:
        pStages[0] = MakeStage(eBQHighPass1, 180, 0.7f, 0, 1.5f);
        pStages[4] = MakeStage(eBQHighShelf2, 10000, 0.45f, -8);
        break;
    default: break;
    }
    // No tone position uses these two stages, so the cut combines with all of them.
    if (bHighCut) {
        pStages[5] = MakeStage(eBQHighShelf2, 6900, 0.5f, -13.5f);
        pStages[6] = MakeStage(eBQLowPass1, 20000);
    }
}
}

/*
 * Computes the impulse response of a loudspeaker cabinet from a row of kCabinets, a microphone, a
 * position and a distance. Cabinet adds up the levels of all these in one shape, with random bumps
 * that belong to the cabinet, and MinimumPhase turns it into a signal. A distant microphone also
 * gets a reflection, which is added afterwards in time. The size of the array has to follow the
 * number of rows: too many don't compile, too few leave empty entries at the end.
 */
#include "Recipes.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

namespace datagen {
//    code    resonance low     middle   presence high     speakers
const std::array<TCabinet, 31> kCabinets = { {
    { "bfsr", 85,  4, 70,  2, 450, -4, 3000, 5, 5200, 5, 4, false },
    { "twdx", 95,  5, 75,  2, 500, -2, 2600, 4, 4600, 5, 1, false },
    { "mspl", 110, 4, 80,  4, 420, -3, 2700, 6, 4800, 6, 4, false },
    { "mbst", 80,  5, 65,  4, 400, -4, 2900, 6, 4700, 6, 4, false },
    { "encb", 100, 4, 75,  2, 480, -3, 3200, 7, 5400, 5, 2, false },
    { "bftr", 90,  4, 70,  2, 450, -5, 3300, 6, 5600, 5, 2, false },
    { "bfdx", 95,  4, 75,  2, 480, -3, 2700, 4, 4900, 5, 1, false },
    { "bfpr", 110, 4, 85,  2, 500, -3, 3000, 5, 5300, 5, 1, false },
    { "twbm", 90,  4, 75,  2, 450, -2, 2800, 5, 5000, 5, 4, false },
    { "twvi", 75,  5, 60,  2, 400, -2, 2200, 4, 4200, 5, 1, false },
    { "twch", 120, 4, 90,  2, 550, -1, 2700, 4, 4700, 5, 1, false },
    { "msjc", 115, 5, 80,  4, 430, -5, 3000, 7, 5000, 6, 4, false },
    { "msbr", 105, 4, 75,  4, 400, -3, 2500, 5, 4500, 6, 4, false },
    { "msjt", 100, 4, 75,  2, 450, -2, 2600, 5, 4800, 6, 2, false },
    { "mbcb", 110, 4, 80,  4, 500, -3, 2900, 5, 4900, 6, 1, false },
    { "ensm", 105, 4, 80,  2, 480, -3, 3200, 6, 5300, 5, 1, false },
    { "enbo", 95,  4, 72,  2, 450, -3, 3000, 6, 5200, 5, 2, false },
    { "orst", 110, 5, 80,  4, 380, -2, 2400, 6, 4500, 6, 4, false },
    { "orcb", 115, 4, 85,  4, 420, -2, 2500, 5, 4600, 6, 1, false },
    { "hihe", 100, 4, 75,  4, 420, -2, 2600, 5, 4700, 6, 4, false },
    { "hicb", 100, 4, 78,  4, 430, -2, 2700, 5, 4800, 6, 2, false },
    { "cuvi", 90,  4, 70,  2, 450, -3, 2900, 5, 5000, 5, 2, false },
    { "cuga", 150, 5, 110, 2, 700, 2,  2300, 5, 4300, 5, 1, false },
    { "cumd", 85,  6, 65,  4, 450, -6, 3100, 7, 5000, 6, 4, false },
    { "cumb", 95,  6, 70,  4, 420, -5, 2800, 7, 4800, 6, 4, false },
    { "mbwl", 50,  4, 40,  2, 350, -3, 1600, 3, 3200, 4, 1, true },
    { "mbwm", 65,  3, 50,  2, 450, -2, 2200, 3, 4200, 4, 1, true },
    { "mbws", 90,  3, 70,  2, 600, -1, 3000, 3, 5500, 4, 1, true },
    { "mbmp", 50,  3, 42,  2, 350, -2, 1500, 2, 3000, 4, 1, true },
    { "asvt", 70,  3, 58,  2, 500, -3, 2200, 4, 4000, 5, 8, true },
    { "ambc", 60,  5, 48,  2, 400, -1, 1200, 3, 2600, 4, 1, true },
} };

// The microphone's own colour in dB, to be added to the cabinet's. Numbers without a case get the
// default curve rather than an error.
static double Microphone(int iMicrophone, double f)
{
    switch (iMicrophone) {
    case 57: return LowShelf(f, 180, -4) + Bell(f, 400, -2, 1) + Bell(f, 5000, 6, 1);
    case 87: return LowShelf(f, 150, 2) + Bell(f, 1200, -2, 0.8) + HighShelf(f, 5000, 4);
    case 121: return LowShelf(f, 200, 4) + Bell(f, 2500, -3, 0.8) + HighShelf(f, 5000, -6);
    case 20: return Bell(f, 4000, 1.5, 1);
    case 421: return LowShelf(f, 140, 3) + Bell(f, 600, -3.5, 0.8) + Bell(f, 4200, 5, 1);
    case 609: return LowShelf(f, 250, -5) + Bell(f, 2500, 5, 1) + HighShelf(f, 5500, -4);
    default: return LowShelf(f, 120, -2) + Bell(f, 2800, 4, 0.9);
    }
}

TSignal Cabinet(const TCabinet& c, int iMicrophone, int iStep, bool bFar)
{
    struct TBreakUp
    {
        double f, dGain, dQ;
    };
    // The seed comes from the cabinet's code alone, so its bumps stay the same for each
    // microphone, position and distance, as they would in one real box. Another code means another
    // sound.
    CRandom random(Code(c.m_pCode));
    TBreakUp aBreakUps[14];
    // Without a depth of its own, a cabinet gets one by its speakers: 4.5 dB for one, 6 dB for
    // four, and no more for eight.
    const double dDepth = c.m_dBreakUps > 0.0 ? c.m_dBreakUps : 4.0 + 0.5 * std::min(c.m_iSpeakers, 4);
    for (int i = 0; i < 14; ++i) { // side by side: a heap of them would stick out
        TBreakUp& b = aBreakUps[i];
        // Divides 700 to 6400 Hz into 14 slots of equal ratio and puts one bump somewhere in each;
        // the first slot ends at about 820 Hz. Every bump takes three draws, so a change to their
        // number or order changes the bumps of all cabinets.
        b.f = 700.0 * std::pow(6400.0 / 700.0, (i + random.Unit()) / 14.0);
        b.dGain = random.Between(-dDepth, dDepth);
        b.dQ = random.Between(4, 10);
    }
    // Goes from 0 to 1 while iStep goes from 0 to kCabinetSteps - 1. At 1 the upper limit is a
    // fifth lower, such as 4160 instead of 5200 Hz, and the treble loses up to 7 dB more.
    const double x = double(iStep) / (kCabinetSteps - 1);
    // Captures by reference, which works because MinimumPhase has finished with the shape before
    // Cabinet returns.
    const TShape shape = [&](double f) {
        double d = HighPass(f, c.m_dLow, c.m_iLowOrder) + Bell(f, c.m_dResonance, c.m_dResonanceGain, 1.5) +
                   Bell(f, c.m_dMiddle, c.m_dMiddleGain, 0.8) + Bell(f, c.m_dPresence, c.m_dPresenceGain, 1.1) +
                   LowPass(f, c.m_dHigh * (1.0 - 0.2 * x), c.m_iHighOrder) + HighShelf(f, 2500, -7.0 * x);
        for (const TBreakUp& b : aBreakUps)
            d += Bell(f, b.f, b.dGain, b.dQ);
        if (bFar)
            d += LowShelf(f, 200, -3) + HighShelf(f, 4000, -2);
        return d + Microphone(iMicrophone, f);
    };
    // Bass cabinets get twice the frames, since low resonances take longer to die away.
    TSignal v = MinimumPhase(shape, kCabinetRate, c.m_bBass ? 1024 : 512);
    if (bFar) { // and the floor
        const auto uLater = size_t(0.0021 * kCabinetRate);
        // Backwards, so that v[i - uLater] is still the direct sound. Forwards, the reflection
        // would be reflected again and again. The factor is -10 dB.
        for (size_t i = v.size() - 1; i >= uLater; --i)
            v[i] += 0.31622777 * v[i - uLater];
    }
    return v;
}
}
}

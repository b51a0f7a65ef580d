/*
 * Sends a loud tone through the gain, resets it and demands exact zeros for silence, so no delayed
 * frame may survive.
 */
#include "effects/mastering/AutoGain.h"
#include "Sound.h"
#include <doctest/doctest.h>

TEST_CASE("Automatic gain for recorded voices: after a reset nothing of the last one is heard")
{
    VXDSPAutoGain gain(48000.0f);
    std::vector<float> vVoice = Sine(4800, 500.0f, 0.5f), vSilence(4800);
    gain.Process(vVoice.data(), 4800, false);
    gain.Reset();
    gain.Process(vSilence.data(), 4800, false);
    CHECK(Peak(vSilence) == 0.0f);
}

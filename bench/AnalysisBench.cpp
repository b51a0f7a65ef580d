// Analyses of recordings, in nanoseconds a frame of mono sound at 48 kHz
#include "Timing.h"
#include "analysis/pitch/PitchServices.h"
#include "analysis/transients/BPMCounterService.h"
#include "analysis/transients/TransientService.h"
#include <cmath>
#include <cstdio>
#include <vector>

// Synthesises twenty seconds of decaying notes and times three analyses of them: onsets, tempo and
// pitch. Print takes each analysis as a callable and divides its time by the 960000 frames, so the
// three figures compare directly. The services are constructed inside the timed callables, so
// their set-up counts too.
static constexpr float kFs = 48000.0f;
static constexpr long kFrames = 20 * 48000;

// Notes of a quarter of a second that fade
static std::vector<float> MakeSound()
{
    std::vector<float> v(kFrames);
    for (long i = 0; i < kFrames; ++i) {
        // dInNote restarts at 0 with each note: at 0.6 s the note's index is 2 and dInNote is 0.1.
        const double dTime = double(i) / double(kFs), dInNote = std::fmod(dTime, 0.25);
        // One semitone up per note, from 110 Hz to 207.7 Hz, then back to 110.
        const double dHz = 110.0 * std::exp2(double(long(dTime / 0.25) % 12) / 12.0);
        double d = 0.0;
        for (int k = 1; k < 6; ++k)
            d += std::sin(2.0 * M_PI * dHz * k * dInNote) / k;
        // A note has fallen to exp(-2), about 0.14, when the next one begins.
        v[size_t(i)] = float(0.2 * d * std::exp(-8.0 * dInNote));
    }
    return v;
}

template <class F> static void Print(char const* pName, F&& analyse)
{
    std::printf("%-28s %6.1f ns a frame\n", pName, Nanoseconds(analyse, 1) / double(kFrames));
}

int main()
{
    std::vector<float> vSound = MakeSound();
    Print("onsets in 16 bands",
          [&] { VXDSPTransientService(kFs, 16, 2.0f, 5000.0f, true, false).ProcessAll(vSound.data(), kFrames); });
    Print("tempo", [&] { VXDSPBPMCounterService(kFrames, kFs, vSound.data(), nullptr, 1024); });
    Print("pitch", [&] {
        bool bCancelled = false;
        CPliantPitchEvents events;
        VXDSPServiceAnalyzePitchForAudioBuffer(bCancelled, vSound.data(), kFrames, &events, true, nullptr, nullptr, kFs,
                                               440.0f);
    });
}

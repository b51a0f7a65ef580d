// Four voices rendered as lanes against one voice alone, in blocks of 256 frames
#include "Timing.h"
#include "dsp/oscillators/BlitOsc.h"
#include "dsp/oscillators/FFMOsc.h"
#include "dsp/oscillators/FFMOscLight.h"
#include "dsp/oscillators/FMOsc.h"
#include "dsp/oscillators/SineOsc.h"
#include <cstdio>
#include <memory>
#include <vector>

// Renders each kind of oscillator once as a single voice and once as four voices in one call, and
// prints the ratio of the times. Compare builds five oscillators: the first four form the group,
// led by the first, and the fifth runs alone. All write to one buffer with room for four voices.
static constexpr long kFrames = 256;

template <class TOsc, class F> static void Compare(const char* pName, F&& setUp)
{
    CProcData data(kFrames, 48000.0f, 32L);
    data.BeginBlock(kFrames);
    std::vector<float> vBlock(4 * kFrames);
    std::vector<std::unique_ptr<TOsc>> vOscs;
    ICGen* apNodes[4];
    for (int k = 0; k < 5; ++k) {
        vOscs.push_back(std::make_unique<TOsc>(data));
        vOscs.back()->SetOutput(0, vBlock.data());
        vOscs.back()->SetSemitone(45.0f + 7.0f * float(k % 4));
        setUp(*vOscs.back());
        if (k < 4) {
            apNodes[k] = vOscs.back().get();
            // The group works on the step buffer of its first member; the fifth keeps its own.
            vOscs.back()->SetStepBuffer(vOscs[0]->GetStepBuffer());
        }
    }
    // Close to the group's mean pitch: 45, 52, 59 and 66 average 55.5.
    vOscs[4]->SetSemitone(56.0f);
    const double dOne = Nanoseconds([&] { vOscs[4]->Process(); });
    const double dFour = Nanoseconds([&] { vOscs[0]->Process(4, 4, apNodes); });
    // A ratio of 4 means that grouping gains nothing, 1 that three voices come for free.
    std::printf("%-12s one %6.0f ns, four %6.0f ns, ratio %.2f\n", pName, dOne, dFour, dFour / dOne);
}

int main()
{
    Compare<CSineOsc>("sine", [](CSineOsc&) {});
    Compare<CFMOsc>("FM", [](CFMOsc& osc) { osc.m_fIndexOffset = 1.0f; });
    Compare<CFFMOsc>("formant FM", [](CFFMOsc&) {});
    Compare<CFFMOscLight>("light FFM", [](CFFMOscLight&) {});
    static constexpr const char* kNames[] = { "triangle", "saw", "pulse", "synced saw", "synced pulse" };
    for (long lWave = 0; lWave < 5; ++lWave)
        Compare<CBlitOsc>(kNames[lWave], [=](CBlitOsc& osc) {
            osc.SetWaveform(lWave);
            osc.SetPW(0.5f);
        });
}

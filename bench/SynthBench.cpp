// Instruments: an idle one, 16 voices in short and in long blocks, and what the framework takes without voices to
// render
#include "framework/ProcessInfo.h"
#include "platform/Denormals.h"
#include "synth/template/SynthTemplate.h"
#include <algorithm>
#include <chrono>
#include <cstdio>

// Voices without sound: starting and stopping only mark them as used, and Process leaves the
// outputs alone. What remains to be measured is the framework's handling of events, voices and
// blocks.
class CSilentBackplane final : public CSynthBackplane
{
public:
    explicit CSilentBackplane(CProcData& procData) : CSynthBackplane(procData, 2, 0) {}
    void Reset() override { ResetVoiceUsed(); }
    void Setup() override {}
    void Start(long v, float, float, float, long) override { m_abVoiceInUse[v] = true; }
    void Stop(long v, float) override { m_abVoiceInUse[v] = false; }
    void Process(float**, float**) override {}
};

// Nanoseconds a frame, median of 15 runs of two seconds with some playing
static double Time(CSynth& synth, long lBlock, bool bPlay)
{
    const CFlushDenormals flush;
    std::vector<float> vLeft(1024), vRight(1024);
    float* apOut[] = { vLeft.data(), vRight.data() };
    std::vector<double> vTimes;
    long lPosition = 0;
    // One run more than the median needs: the first warms up caches and voices and is left out
    // below.
    for (int iRun = 0; iRun < 16; ++iRun) {
        const auto tStart = std::chrono::steady_clock::now();
        const long lEnd = lPosition + 96000 / 1024 * 1024;
        for (; lPosition < lEnd; lPosition += lBlock) {
            // Blocks have to divide 4096, or the position would skip the frames at which notes
            // start.
            if (bPlay && lPosition % 4096 == 0) {
                for (int i = 0; i < 2; ++i) {
                    // Two new keys each time: 40 and 41 at frame 0, 42 and 43 at 4096, and again
                    // 40 and 41 at 32768. The 16 keys match the polyphony of 16.
                    const int iKey = 40 + int(lPosition / 4096 * 2 + i) % 16;
                    // Note-off comes before note-on, so the key is released from its last round
                    // before it is struck again.
                    for (int iStatus : { 0x80, 0x90 }) {
                        CMidiEvent<ZeroExtension> event(lPosition, uint8_t(iStatus), iKey, 100);
                        synth.MidiEvent(&event, false);
                    }
                }
            }
            TProcessInfo info(lPosition, lBlock, nullptr, apOut);
            synth.Process(&info);
        }
        vTimes.push_back(std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - tStart).count() /
                         (96000.0 / 1024.0 * 1024.0));
    }
    // Run 0 stays outside the range. Of runs 1 to 15, index 8 is the middle one.
    std::nth_element(vTimes.begin() + 1, vTimes.begin() + 8, vTimes.end());
    return vTimes[8];
}

int main(int iCount, char**)
{
    const auto Template = [](long lBlock, bool bPlay) {
        // A new instrument for each case, so that no voices still sound from the one before.
        // Blocks can have up to 1024 frames, like the buffers in Time.
        CSynthTemplate synth(48000.0f, 2, nullptr, 1024, 32);
        synth.m_lPolyphony = 16;
        return Time(synth, lBlock, bPlay);
    };
    CSynth silent(48000.0f, 0, 2, nullptr, 1024, 0.0004f);
    silent.m_lNumVoices = silent.m_lPolyphony = 16;
    silent.SetBackplane(new CSilentBackplane(silent.m_ProcData));
    silent.Reset();
    // With any argument, only the case of short blocks runs, and nothing is printed.
    if (iCount > 1) {
        Template(32, true);
        return 0;
    }
    const double dLong = Template(1024, true), dShort = Template(32, true), dIdle = Template(512, false),
                 dFramework = Time(silent, 1024, true);
    std::printf("16 voices, blocks of 1024:   %7.2f ns a frame\n", dLong);
    std::printf("16 voices, blocks of 32:     %7.2f, %.2f times that\n", dShort, dShort / dLong);
    std::printf("the framework alone:         %7.2f, %.1f %% of it\n", dFramework, 100.0 * dFramework / dLong);
    // Nanoseconds a frame times 48000 frames are nanoseconds a second: 1 ns a frame would be
    // 0.0048 % of a core.
    std::printf("idle:                        %7.2f, %.4f %% of a core at 48 kHz\n", dIdle,
                dIdle * 48000.0 / 1e9 * 100.0);
}

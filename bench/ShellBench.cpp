// What the shell adds to the time of its core, at blocks of 64 frames and unity gain
#include "dsp/filters/BiquadChainFX.h"
#include "framework/PlugInShell.h"
#include "framework/ProcessInfo.h"
#include "platform/Denormals.h"
#include "platform/Host.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

static constexpr long kFrames = 64, kBands = 8;

// A shell around an equalizer that can be switched off. Without m_bCore, OnExecute does nothing,
// and what Execute still takes is the shell's own time.
class CBenchShell final : public CPlugInShell
{
public:
    CBenchShell() : CPlugInShell("Bench", nullptr, nullptr, 0) {}
    long OnSetup() override
    {
        m_pFX = std::make_unique<CBiquadChainFX>(GetSampleRate(), 2, kFrames, kBands, false);
        // Eight low-pass bands, at 1000 to 8000 Hz.
        for (int i = 0; i < kBands; ++i) {
            m_pFX->GetChain()->SetActive(-1, i, true, false);
            m_pFX->GetChain()->SetType(-1, i, eBQLowPass, false);
            m_pFX->GetChain()->SetFrequency(-1, i, 1000.0f * float(i + 1), true);
        }
        return 0;
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        if (m_bCore)
            m_pFX->Process(pInfo);
    }
    void OnReset() override {}
    long GetNumControllers() const override { return 1; }

    std::unique_ptr<CBiquadChainFX> m_pFX;
    bool m_bCore = true;
};

int main()
{
    const CFlushDenormals flush; // as hosts do
    CSpeakerHost host;
    CBenchShell shell;
    shell.SetHost(&host);
    shell.SelectIOConfigurationByID(10);
    // OnSetup makes m_pFX, which the measurements below also call directly, so nothing can be
    // measured unless this succeeds.
    if (shell.Setup(48000.0f, kFrames, 0, VXDSPPlugIn::kNormalQuality) != 0)
        return 1;
    std::vector<float> vIn(kFrames, 0.25f), vL(kFrames), vR(kFrames);
    float *apIn[] = { vIn.data(), vIn.data() }, *apOut[] = { vL.data(), vR.data() };
    long lPosition = 0;
    const auto Time = [&](auto&& process) { // nanoseconds a block
        constexpr int kBlocks = 20000;
        const auto tStart = std::chrono::steady_clock::now();
        // The position goes on through all measurements, so the shell sees one continuous stream
        // and no jumps.
        for (int i = 0; i < kBlocks; ++i, lPosition += kFrames) {
            TProcessInfo info(lPosition, kFrames, apIn, apOut);
            process(&info);
        }
        return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - tStart).count() / kBlocks;
    };
    std::vector<double> vCore, vShell, vAlone, vLoop;
    // The four measurements take turns in each round, so that a change of the processor's speed
    // meets them alike instead of favouring one.
    for (int i = 0; i < 31; ++i) {
        shell.m_bCore = true;
        vCore.push_back(Time([&](TProcessInfo* p) { shell.m_pFX->Process(p); }));
        vShell.push_back(Time([&](TProcessInfo* p) { shell.Execute(p); }));
        shell.m_bCore = false;
        vAlone.push_back(Time([&](TProcessInfo* p) { shell.Execute(p); }));
        // An empty statement that claims to read the info and to touch memory. The info still has
        // to be built, so this is the time of the loop itself, which is subtracted from the
        // others.
        vLoop.push_back(Time([&](TProcessInfo* p) { asm volatile("" : : "r"(p) : "memory"); }));
    }
    const auto Median = [](std::vector<double>& v) {
        // Sorts just far enough to put the middle value in its place: of 31 values, the one at
        // index 15.
        std::nth_element(v.begin(), v.begin() + long(v.size() / 2), v.end());
        return v[v.size() / 2];
    };
    const double dLoop = Median(vLoop), dCore = Median(vCore) - dLoop, dAlone = Median(vAlone) - dLoop;
    // Both times are free of the loop's share before they are divided; with it, the ratio would
    // come out too close to 1.
    std::printf("equalizer of %ld bands, stereo: core %.0f ns a block, with its shell %.3f times that\n", kBands, dCore,
                (Median(vShell) - dLoop) / dCore);
    std::printf("the shell alone: %.1f ns a block, %.2f %% of that core\n", dAlone, 100.0 * dAlone / dCore);
}

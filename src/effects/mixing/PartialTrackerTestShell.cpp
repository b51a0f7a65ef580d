// "Partial Tracker Test": runs the tracker on a sound that passes through. Its findings aren't shown.
#include "analysis/notes/PartialTracker.h"
#include "framework/BasicFX.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
class CPartialTrackerTestFX final : public CBasicFX
{
public:
    explicit CPartialTrackerTestFX(float fFs)
        : CBasicFX(fFs, 1, 1, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L),
          m_Tracker(m_ProcData, 1, TrackerSetup(m_ProcData), { .m_lMaxPartials = 12 })
    {}
    void Reset() override { m_Tracker.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override
    {
        Node_Processing(pInfo, m_ProcData, m_Tracker);
        Bypass(pInfo, -1);
        return pInfo->m_lFrames;
    }

private:
    static constexpr long kMaxFrames = 1024;
    static CTimeToFreqSetup TrackerSetup(const CProcData& procData)
    {
        CTimeToFreqSetup setup(procData);
        // The size is given as a logarithm to base 2, so 12 stands for 4096.
        setup.m_lLog2Size = 12;
        setup.m_lOverlap = 4;
        return setup;
    }

    // Must be declared before m_Tracker: members are constructed in this order, and both the
    // tracker and its setup are built from m_ProcData.
    CProcData m_ProcData;
    CPartialTracker m_Tracker;
};

class CPartialTrackerTestShell final : public CPlugInShell
{
public:
    CPartialTrackerTestShell() : CPlugInShell("Partial Tracker Test", "PartialTT", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(326), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "for testing: the sound passes unchanged";
    }
    tIOConfig const* const* GetIOConfigList() const override { return s_aptMono; }
    long GetNumControllers() const override { return 0; }

    long OnSetup() override
    {
        // The effect is built for exactly one input and one output, so setup fails for other
        // layouts before anything is created.
        if (NumInputChannels() != 1 || NumOutputChannels() != 1)
            return kErrLayout;
        // OnExecute and OnReset use this pointer without a check, so they depend on a setup that
        // returned 0.
        m_pFX = std::make_unique<CPartialTrackerTestFX>(GetSampleRate());
        return 0;
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    std::unique_ptr<CPartialTrackerTestFX> m_pFX;
};
} // namespace
}

// The shell's class has internal linkage, so other files get an instance through this function.
// The caller receives a raw pointer from new and has to take care of its lifetime.
CPlugInShell* NewInstanceCPartialTrackerTestShell() { return new CPartialTrackerTestShell; }

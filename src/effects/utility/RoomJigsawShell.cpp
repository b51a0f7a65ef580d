// "Room Jigsaw" has only controls: the sound passes unchanged
#include "framework/PlugInShell.h"

// Registers three controls and copies each input channel to the output of the same number. No code
// here reads the controls' values, so moving them has no effect on the sound.
inline namespace vxdsp {

namespace {
// Numbering starts at 1, so kNumParams is 4 for the three rows of the table.
enum ERoomJigsawParam : int { kGlobal = 1, kWhatever1, kWhatever2, kNumParams };
} // namespace

// The logarithmic range starts at 1, since such a scale cannot reach 0.
static constexpr TParamRow kParams[] = {
    // index        kind                name          short         unit min max   positions preset format
    { kGlobal,     EParamKind::Plain,  "Global",     nullptr,      "",  0,  0,    0,   0 },
    { kWhatever1,  EParamKind::Linear, "Whatever 1", "Whatever 1", "",  0,  1,    100, 0 },
    { kWhatever2,  EParamKind::Log,    "Whatever 2", "Whatever 2", "",  1,  1000, 300, 0, "%f", { .digits = -2 } },
};

namespace {
class CRoomJigsawShell final : public CPlugInShell
{
public:
    CRoomJigsawShell() : CPlugInShell("Room Jigsaw", "RmJgsw", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(237), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "controls only: the sound passes unchanged";
    }
    long GetNumControllers() const override { return kNumParams; }
    long OnSetup() override
    {
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void OnReset() override {}
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Counts by outputs, so there has to be an input buffer for each of them.
        for (long c = 0; c < NumOutputChannels(); ++c)
            std::copy_n(pInfo->m_ppInputs[c], pInfo->m_lFrames, pInfo->m_ppOutputs[c]);
    }
};
} // namespace
}

CPlugInShell* NewInstanceCRoomJigsawShell() { return new CRoomJigsawShell; }

// The controls of a mid-range equaliser, to try editors with: the sound passes unchanged
#include "framework/PlugInShell.h"
#include "platform/VectorDSP.h"

inline namespace vxdsp {

namespace {
// Counts from 1, so kNumParams is 8 for the seven rows of kParams; index 0 has no row.
enum EMidRangeEQParam : int { kLoPeak = 1, kLoPeakFreq, kDip, kDipFreq, kDipQ, kHiPeak, kHiPeakFreq, kNumParams };
} // namespace

static constexpr TParamRow kParams[] = {
    // index       kind                name            short     unit   min   max   positions preset
    { kLoPeak,     EParamKind::Linear, "Lo Peak",      "LF Bst", "",    0,    10,   100, 0 },
    { kLoPeakFreq, EParamKind::Linear, "Lo Peak Freq", "LF Frq", "Hz",  200,  1000, 80,  200 },
    { kDip,        EParamKind::Linear, "Dip",          "HF Bst", "",    0,    10,   100, 0 },
    { kDipFreq,    EParamKind::Linear, "Dip Freq",     "HF Bst", "kHz", 0.2f, 7,    136, 0.2f },
    { kDipQ,       EParamKind::Linear, "Dip Q",        "Dip Q",  "",    0,    1,    100, 0 },
    { kHiPeak,     EParamKind::Linear, "Hi Peak",      "HF Bst", "",    0,    10,   100, 0 },
    { kHiPeakFreq, EParamKind::Linear, "Hi Peak Freq", "HF Bst", "kHz", 1.5f, 5,    140, 1.5f },
};

namespace {
class CPultecMEQ_Shell final : public CPlugInShell
{
public:
    CPultecMEQ_Shell() : CPlugInShell("Pultec MEQ-5", nullptr, nullptr, 0)
    {
        SetPluginInfo(EPlugInID(345), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "controls only: the sound passes unchanged";
    }

    long GetNumControllers() const override { return kNumParams; }
    long OnSetup() override
    {
        // The defaults come from the rows, so these must be added before the reset.
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    // Nothing is carried from one block to the next, so there is nothing to clear.
    void OnReset() override {}
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Reads one input for each output, so there must be at least as many inputs. Where both
        // share a buffer the sound is already in place and needs no copy.
        for (long c = 0; c < NumOutputChannels(); ++c)
            if (pInfo->m_ppOutputs[c] != pInfo->m_ppInputs[c])
                Vec::Copy(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], Vec::TLen(pInfo->m_lFrames));
    }
};
} // namespace
}

CPlugInShell* NewInstanceCPultecMEQ_Shell() { return new CPultecMEQ_Shell; }

// Bitcrusher, and Bitcrusher II with oversampling and finer steps
#include "effects/distortion/Bitcrusher.h"
#include "framework/GraphShell.h"

inline namespace vxdsp {

namespace {
// Both parameter tables use these indices, which lets one shell class read either. They start at
// 1, so kNumParams is 7 for six parameters.
enum EBitcrusherParam : int { kDrive = 1, kClipLevel, kClipMode, kResolution, kDownsampling, kMix, kNumParams };
} // namespace

static constexpr TParamRow kParams[] = {
    // index         kind                name            short     unit   min  max  positions preset format
    { kDrive,        EParamKind::Linear, "Drive",        "Drive",  "dB",  0,   50,  100, 6,   "%f", { .plus = true } },
    { kClipLevel,    EParamKind::Linear, "Clip Level",   "ClipLv", "dB",  -10, 0,   50,  0,   "%f", { .plus = true } },
    { kClipMode,     EParamKind::Menu,   "Clip Mode",    "ClipMd", "",    0,   0,   0,   1,   "%f", { .softMute = true, .menu = { { "Clip", 1 }, { "Wrap", 2 }, { "Fold", 3 } } } },
    { kResolution,   EParamKind::Linear, "Resolution",   "Res",    "bit", 1,   24,  23,  12 },
    { kDownsampling, EParamKind::Linear, "Downsampling", "Down",   "x",   1,   40,  39,  1 },
    { kMix,          EParamKind::Poly,   "Mix",          "Mix",    "%",   0,   100, 100, 100, "%.2f", { .digits = 3, .exponent = 2 } },
};

namespace {
// Serves both plug-ins, which differ in their table, their ID and whether the engine oversamples.
// Controllers are the source of all settings: a change hands the whole set to the engine, and the
// graph is worked out from them separately.
class CBitcrusherShell : public CGraphShell
{
public:
    CBitcrusherShell() : CBitcrusherShell("Bitcrusher", 163, false, kParams)
    {
        m_pWhat = "lo-fi: fewer bits, lower sample rate";
    }

    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kResolution, kDrive, kDownsampling }; }
    bool SupportsEditorViewControllers() override { return true; }
    unsigned GetPeculiarities() const override { return kMeasuresInFrames; } // it holds values for a number of frames
    long GetProcessDelay() override
    {
        // Worked out from the sample rate rather than asked of m_pFX, which is null until OnSetup.
        // At 44.1 kHz it is the latency for a factor of 8.
        return m_bOversampling ? COversampler::LatencyOf(CBitcrusher::OversamplingAt(GetSampleRate())) : 0;
    }

    long OnSetup() override
    {
        // The engine takes a single channel count for inputs and outputs.
        if (NumInputChannels() != NumOutputChannels())
            return kErrChannelCounts;
        // Has to exist before the controllers get their values, as ControllerChange uses m_pFX
        // without a check.
        m_pFX = std::make_unique<CBitcrusher>(GetSampleRate(), NumInputChannels(), GetMaxFrames(), m_bOversampling);
        AddControllers(m_Params);
        ResetAllControllersToDefaultValue();
        if (m_bSimplifyPlugInsForSXMobix && !m_bOversampling) {
            static constexpr long kFree[] = { kResolution, kDownsampling };
            // These are positions, not values: 50 is the top of the Clip Level range, 0 dB, and 0
            // is the bottom of Drive, also 0 dB. The arrays are static, so the pointers handed
            // over stay valid.
            static constexpr EFaderRestrictions::TPosition kFixed[] = { { kDrive, 0 },
                                                                        { kClipLevel, 50 },
                                                                        { kClipMode, 0 } };
            ApplyFaderRestrictions({ long(std::size(kFree)), kFree, long(std::size(kFixed)), kFixed, nullptr });
        }
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        // The graph shows the effect alone, so the mix does not alter it.
        if (lIndex != kMix)
            m_bNewGraph = true;
    }
    void ControllerChange(CCTRLController*) override
    {
        // Sends all values whichever controller moved; the engine glides to drive, limit and mix,
        // while bits and hold change at once. The mix goes from percent to a share.
        m_pFX->Coefficients(CtrlValue(kDrive), CtrlValue(kClipLevel), CtrlValue(kClipMode), CtrlValue(kResolution),
                            CtrlValue(kDownsampling), 0.01f * CtrlValue(kMix));
    }
    long SetControlsForBusUsage() override
    {
        // On a bus the dry sound already arrives by another way, so only the wet sound is wanted.
        GetController(kMix)->SetValue(100.0f);
        return 1;
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

protected:
    // The span refers to the table without owning it, so params must outlive the shell; both
    // tables are static.
    CBitcrusherShell(char const* pName, long lID, bool bOversampling, std::span<TParamRow const> params)
        : CGraphShell(pName, pName, nullptr, 0), m_bOversampling(bOversampling), m_Params(params)
    {
        SetPluginInfo(EPlugInID(lID), kHasEditor, s_pDistortionPath, nullptr);
    }
    void MakeGraph(float* pPoints) const
    {
        // Uses settings of its own and leaves the running engine alone. pPoints needs room for
        // kGraphPoints values.
        CBitcrusher::TSettings settings;
        settings.Set(CtrlValue(kDrive), CtrlValue(kClipLevel), CtrlValue(kClipMode), CtrlValue(kResolution),
                     CtrlValue(kDownsampling));
        CBitcrusher::GetGraphic(settings, m_bOversampling, pPoints, CBitcrusher::kGraphPoints);
    }

private:
    void const* Graph() const override // a sine behind the effect
    {
        float aPoints[CBitcrusher::kGraphPoints];
        MakeGraph(aPoints);
        return VXPlugInUserDataCpp_Data(aPoints, sizeof aPoints);
    }

    const bool m_bOversampling;
    const std::span<TParamRow const> m_Params;
    std::unique_ptr<CBitcrusher> m_pFX;
};
} // namespace

// The same indices and ranges as kParams, in finer positions. Resolution is bent to give low bit
// counts more travel: 0.02 bits per position up to 3 bits, 0.05 up to 7, 0.2 up to 16 and 0.5 up
// to 24. Clip Mode has two steps and so yields exactly the values 1, 2 and 3.
static constexpr TParamRow kFineParams[] = {
    // index         kind                name            short     unit   min  max  positions preset format
    { kDrive,        EParamKind::Linear, "Drive",        "Drive",  "dB",  0,   50,  100, 6,   "%f", { .plus = true } },
    { kClipLevel,    EParamKind::Linear, "Clip Level",   "ClipLv", "dB",  -10, 0,   50,  0,   "%f", { .plus = true } },
    { kClipMode,     EParamKind::Linear, "Clip Mode",    "ClipMd", "",    1,   3,   2,   1,   "%f", { .softMute = true } },
    { kResolution,   EParamKind::Points, "Resolution",   "Res",    "bit", 1,   24,  241, 12,  "#3.2f", { .points = { { 0, 1 }, { 100, 3 }, { 180, 7 }, { 225, 16 }, { 241, 24 } } } },
    { kDownsampling, EParamKind::Log,    "Downsampling", "Down",   "x",   1,   40,  390, 1 },
    { kMix,          EParamKind::Poly,   "Mix",          "Mix",    "%",   0,   100, 100, 100, "%.2f", { .digits = 3, .flags = CCTRLController::kFlagUnrestricted, .exponent = 2 } },
};

namespace {
class CBitcrusher2Shell final : public CBitcrusherShell
{
public:
    CBitcrusher2Shell() : CBitcrusherShell("Bitcrusher II", 282, true, kFineParams)
    {
        m_pWhat = "lo-fi in finer steps: bits and sample rate";
    }

    std::vector<int> GetMostImportantParameterIDs() override { return {}; }
    long SetControlsForBusUsage() override { return 0; } // keeps its mix
    using CPlugInShell::CheckCompatibility;
    // Only the copy of the header gets the new ID, so the base class still checks everything else
    // and the caller's header stays unchanged. Such settings fit because both tables share indices
    // and ranges.
    bool CheckCompatibility(tSetHeader const& header) override // also takes settings of Bitcrusher
    {
        tSetHeader own = header;
        if (own.plugInID == 163)
            own.plugInID = uint32_t(GetPlugInID());
        return CPlugInShell::CheckCompatibility(own);
    }

private:
    void const* Graph() const override // as offsets on the screen, with three points of margin on either side
    {
        float aPoints[CBitcrusher::kGraphPoints];
        MakeGraph(aPoints);
        // The three entries at either end stay 0, the centre line.
        int32_t aOffsets[CBitcrusher::kGraphPoints + 6] = {};
        for (int i = 0; i < CBitcrusher::kGraphPoints; ++i)
            aOffsets[i + 3] = int32_t(0.5f - 55.0f * aPoints[i]);
        return VXPlugInUserDataCpp_Data(aOffsets, sizeof aOffsets);
    }
};
} // namespace
}

// The caller owns the new shell.
CPlugInShell* NewInstanceCBitcrusherShell() { return new CBitcrusherShell; }
CPlugInShell* NewInstanceCBitcrusher2Shell() { return new CBitcrusher2Shell; }

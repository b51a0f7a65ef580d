// Headphone Surround: loudspeakers that stand around a listener with headphones
#include "effects/panning/BinauralPanFX.h"
#include "effects/panning/HeadphoneEqualizer.h"
#include "framework/LayoutList.h"
#include "platform/Host.h"

inline namespace vxdsp {

namespace {
enum EHeadphoneParam : int { kAzimuth = 1, kJitter, kOffset, kDistance, kDetail, kNumParams };
} // namespace

// Distance covers a factor of 100, so it is logarithmic; on a linear scale the range from 0.2 to 2
// m would get less than a tenth of the way. Jitter is flagged as hidden, but ControllerChange
// still reads it.
static constexpr TParamRow kParams[] = {
    // index      kind                name                       short       unit  min   max  positions preset format
    { kAzimuth,  EParamKind::Linear, "Azimuth Offset",          "Azimuth",  "°",  -180, 180, 360,  0,    "%3.0f", { .plus = true } },
    { kJitter,   EParamKind::Linear, "Azimuth Jitter",          "Jitter",   "°",  0,    10,  10,   0,    "%3.0f", { .plus = true, .flags = CCTRLController::kFlagTakenOver | CCTRLController::kFlagHidden } },
    { kOffset,   EParamKind::Linear, "Speaker Vertical Offset", "VOffset",  "cm", -20,  50,  70,   0,    "%f",    { .plus = true } },
    { kDistance, EParamKind::Log,    "Speaker Distance",        "Distance", "m",  0.2f, 20,  1000, 1.5f, "r#3.2f", { .digits = 2 } },
    { kDetail,   EParamKind::Linear, "Detail",                  "Detail",   "%",  25,   100, 75,   50 },
};

namespace {
// Each input channel becomes a source in the direction that the host gives for its loudspeaker.
// m_pFX renders these for two ears, and m_pEqualizer then corrects the stereo result. The
// controllers act on all speakers together, through one TBinauralPan.
class CBinauralSurroundShell final : public CPlugInShell
{
public:
    CBinauralSurroundShell() : CPlugInShell("Headphone Surround", "SurrPhones", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(267), 0, s_pImagingPath, nullptr);
        m_pWhat = "plays surround sound on headphones";
    }

    tIOConfig const* const* GetIOConfigList() const override
    {
        // Static, because it serves as a template argument. Every entry ends in stereo, which the
        // two-channel filter of m_pEqualizer needs.
        static constexpr tIOConfig kConfigs[] = {
            Layout(85, kBusQuad, kBusStereo), Layout(86, kBus51, kBusStereo),  Layout(88, kBus71Legacy, kBusStereo),
            Layout(87, kBus71, kBusStereo),   Layout(89, kBus512, kBusStereo), Layout(90, kBus514, kBusStereo),
            Layout(91, kBus712, kBusStereo),  Layout(92, kBus714, kBusStereo), Layout(93, kBus716, kBusStereo),
        };
        return kLayoutListOf<kConfigs>.data();
    }
    long GetNumControllers() const override { return kNumParams; }

    long OnSetup() override
    {
        // The largest layout, 7.1.6, has 14 channels and fits; a layout with more than 16 would
        // need larger arrays.
        float aAzimuths[16] = {}, aElevations[16] = {};
        const TAudioBusFormat eInput = GetInputBusFormat(0);
        for (long c = 0; c < NumInputChannels(); ++c) {
            aAzimuths[c] = GetHost()->GetChannelAngle(eInput, c);
            aElevations[c] = GetHost()->GetChannelElevation(eInput, c);
        }
        // Created before the controllers get their values, because ControllerChange passes the pan
        // to m_pFX without a check.
        m_pFX = std::make_unique<CBinauralPanFX>(GetSampleRate(), NumInputChannels(), 1.0f, aAzimuths, aElevations);
        m_pEqualizer = std::make_unique<CHeadphoneEqualizer>(GetSampleRate());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    // Builds the whole pan anew, whichever controller has changed, so no value depends on an
    // earlier call. What isn't set here keeps its default.
    void ControllerChange(CCTRLController*) override
    {
        TBinauralPan pan;
        pan.m_Plane.m_fSize = CtrlValue(kDistance);
        // Centimetres to metres: the highest setting, 50, raises the speakers by 0.5 m.
        pan.m_Plane.m_fOffset = 0.01f * CtrlValue(kOffset);
        pan.m_fAngle = CtrlValue(kAzimuth);
        pan.m_fJitter = CtrlValue(kJitter);
        pan.m_fDetail = 0.01f * CtrlValue(kDetail);
        m_pFX->SetPan(pan);
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pFX->Process(pInfo);
        // Filters the output buffers in place, so it has to follow the panner that fills them.
        m_pEqualizer->ProcessOutputs(pInfo);
    }
    void OnReset() override
    {
        m_pFX->Reset();
        // The equalizer is a filter with memory of its own; without this the end of the old sound
        // would ring on.
        m_pEqualizer->Reset();
    }

private:
    std::unique_ptr<CBinauralPanFX> m_pFX;
    std::unique_ptr<CHeadphoneEqualizer> m_pEqualizer;
};
} // namespace
}

CPlugInShell* NewInstanceCBinauralSurroundShell() { return new CBinauralSurroundShell; }

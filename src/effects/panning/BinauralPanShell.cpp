// Binaural Panner
#include "effects/panning/BinauralPanFX.h"
#include "effects/panning/HeadphoneEqualizer.h"
#include "framework/PlugInShell.h"
#include <utility>

inline namespace vxdsp {

namespace {
// Settings and automation store these numbers
enum EBinauralPanParam : int {
    // The read-outs begin at 17, the number of saved controllers, so they aren't part of the
    // settings. 15 and 16 belong to no controller.
    kGlobal = 1, kDoppler, kEqualizer, kPlaneGroup, kSphere, kAngle, kRadius, kSize, kPlanarGroup, kOffset, kTilt,
    kTiltDirection, kStereoGroup, kStereoBase, kNumSaved = 17, kReadOuts = kNumSaved, kAzimuth, kElevation, kDistance,
    kNumParams
};
} // namespace

static constexpr float kDetail = 0.25f; // see TBinauralPan
// A read-out is a switch-like controller that is also hidden and fixed; its values come from
// ControlChange.
static constexpr int kSwitch = CCTRLController::kFlagTakenOver,
                     kReadOut = kSwitch | CCTRLController::kFlagHidden | CCTRLController::kFlagFixed;

// The soft mute matters for Doppler: CBinauralPanFX empties its delay lines and filter at that
// change, in the middle of a step if need be. The vertical offset has two slopes: 25 positions of
// 0.02 m up to 0.5 m, then 190 positions of 0.05 m up to 10 m. Its preset of 0.2 m is therefore
// position 10.
static constexpr TParamRow kParams[] = {
    // index           kind                   name                         short           unit min   max  positions preset format
    { kGlobal,        EParamKind::Plain,     "Global",                     nullptr,        "",  0,    0,   0,    0 },
    { kDoppler,       EParamKind::OnOff,     "Doppler",                    "Doppler",      "",  0,    0,   0,    0,   "%f", { .flags = kSwitch, .softMute = true } },
    { kEqualizer,     EParamKind::OnOff,     "Diffuse-Field Compensation", "DF Comp",      "",  0,    0,   0,    1,   "%f", { .flags = kSwitch | CCTRLController::kFlagUnrestricted, .softMute = true } },
    { kPlaneGroup,    EParamKind::Plain,     "Plane Control",              nullptr,        "",  0,    0,   0,    0 },
    { kSphere,        EParamKind::Menu,      "Plane Mode",                 "Plane Mode",   "",  0,    0,   0,    0,   "%f", { .flags = kSwitch, .menu = { { "Planar" }, { "Spherical" } } } },
    { kAngle,         EParamKind::Linear,    "Angle on Plane",             "Angle",        "°", -180, 180, 360,  0,   "%.0f", { .plus = true, .flags = CCTRLController::kFlagAngle } },
    { kRadius,        EParamKind::Linear,    "Radius on Plane",            "Radius",       "",  0,    1,   100,  1 },
    { kSize,          EParamKind::Log,       "Plane Size",                 "Plane Size",   "m", 0.2f, 20,  1000, 1.5f, "r#3.2f", { .digits = 2 } },
    { kPlanarGroup,   EParamKind::Plain,     "Plane Control - Planar Mode Only", nullptr,  "",  0,    0,   0,    0 },
    { kOffset,        EParamKind::TwoLinear, "Vertical Offset",            "Plane VOffset", "m", 0,   10,  215,  0.2f, "%2.2f", { .breakValue = 0.5f, .breakPosition = 25 } },
    { kTilt,          EParamKind::Linear,    "Tilt Amount",                "Tilt Amt",     "°", -45,  45,  90,   0,   "%f", { .plus = true } },
    { kTiltDirection, EParamKind::Linear,    "Tilt Direction",             "Tilt Dir",     "°", -180, 180, 360,  0,   "%.0f", { .plus = true } },
};
// MakeSetting reads the preset of the stereo base from row 1, so the rows must keep their order.
static constexpr TParamRow kStereoParams[] = {
    { kStereoGroup,   EParamKind::Plain,     "Stereo Input Control",       nullptr,        "",  0,    0,   0,    0 },
    { kStereoBase,    EParamKind::Linear,    "Stereo Base",                "Stereo Base",  "°", -180, 180, 360,  60,  "%.0f", { .plus = true } },
};
static constexpr TParamRow kReadOutParams[] = {
    { kReadOuts,      EParamKind::Plain,     "GUI Readouts",               nullptr,        "",  0,    0,   0,    0,   "%f", { .flags = kReadOut } },
    { kAzimuth,       EParamKind::Linear,    "Azimuth",                    "Azimuth",      "°", -180, 180, 360,  0,   "%.0f", { .plus = true, .flags = kReadOut } },
    { kElevation,     EParamKind::Linear,    "Elevation",                  "Elevation",    "°", -45,  90,  135,  0,   "%f", { .plus = true, .flags = kReadOut } },
    { kDistance,      EParamKind::Log,       "Distance",                   "Distance",     "m", 0.05f, 20, 1301, 1.5f, "r#3.2f", { .digits = 2, .flags = kReadOut } },
};

namespace {
// Connects the controllers with the panner and the headphone equalizer. ControllerChange collects
// the values into one TBinauralPan for the panner, ControlChange works out the read-outs from the
// same plane, and OnExecute runs the panner and then the equalizer on its outputs.
class CBinauralPanShell final : public CPlugInShell
{
public:
    CBinauralPanShell() : CPlugInShell("Binaural Panner", "Binaural", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(261), kHasEditor | kFlag18, s_pImagingPath, nullptr);
        m_pWhat = "places a sound around you, for headphones";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptIntoStereo; }
    long GetNumControllers() const override { return kNumParams; }
    long GetNumSavedControllers() const override { return kNumSaved; }
    bool SupportsEditorViewControllers() override { return true; }
    // -1 means that there is no such control. The spread exists for two inputs only, because
    // OnSetup adds the stereo base only then.
    long GetSpecialControl(TSpecialControl eControl) const override
    {
        switch (eControl) {
        case kControlAngle: return kAngle;
        case kControlDistance: return kRadius;
        case kControlSpread: return NumInputChannels() == 2 ? kStereoBase : -1;
        default: return -1;
        }
    }

    // Both effects are made before the controllers, because ControllerChange uses them without a
    // test for null. The rate and the number of inputs are fixed in them, so another format needs
    // a new set-up.
    long OnSetup() override
    {
        m_pFX = std::make_unique<CBinauralPanFX>(GetSampleRate(), NumInputChannels(), kDetail, nullptr, nullptr);
        m_pEqualizer = std::make_unique<CHeadphoneEqualizer>(GetSampleRate());
        AddControllers(kParams);
        if (NumInputChannels() == 2)
            AddControllers(kStereoParams);
        AddControllers(kReadOutParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    // Shows the common position of the inputs, without the stereo base. Only changes of the plane,
    // the angle or the radius count. The read-outs set here have indices 18 to 20, outside of this
    // range, so a call for one of them ends at the first test.
    void ControlChange(long lIndex) override
    {
        if (lIndex < kSphere || lIndex > kTiltDirection)
            return;
        const SpatialPosition::Polar place = GetPlane().At(CtrlValue(kAngle), CtrlValue(kRadius));
        // Brings the azimuth into the read-out's range: 270 becomes -90.
        SetParam(kAzimuth, std::remainder(place.m_fAzimuth, 360.0f));
        SetParam(kElevation, place.m_fElevation);
        SetParam(kDistance, place.m_fDistance);
    }
    // Gathers all settings again, whichever controller has changed, so the panner gets a complete
    // set each time.
    void ControllerChange(CCTRLController*) override
    {
        // exchange returns the old state. When the equalizer comes on, the old state is false and
        // it is reset before OnExecute uses it again; when it goes off, nothing is reset yet.
        if (!std::exchange(m_bEqualize, CtrlValue(kEqualizer) != 0.0f))
            m_pEqualizer->Reset(); // it still holds old sound
        // The jitter isn't set and stays 0, so the angle doesn't wander here.
        TBinauralPan pan;
        pan.m_Plane = GetPlane();
        pan.m_fAngle = CtrlValue(kAngle);
        pan.m_fRadius = CtrlValue(kRadius);
        // Has no effect with mono inputs: CBinauralPanFX::Move uses 0 unless there are two inputs.
        pan.m_fStereoBase = CtrlValue(kStereoBase);
        // The same value went to the constructor as fMostDetail, so the responses fit the filter's
        // length.
        pan.m_fDetail = kDetail;
        pan.m_bDoppler = CtrlValue(kDoppler) != 0.0f;
        // Heard from the next step on, up to 256 frames later; a change of Doppler already counts
        // from the next call of OnProcess.
        m_pFX->SetPan(pan);
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // The equalizer works on what the panner has just written to the outputs, so the order
        // matters.
        m_pFX->Process(pInfo);
        if (m_bEqualize)
            m_pEqualizer->ProcessOutputs(pInfo);
    }
    // Clears the sound in both effects but keeps the settings; the panner's next step then jumps
    // to the current position.
    void OnReset() override
    {
        m_pFX->Reset();
        m_pEqualizer->Reset();
    }

    // Mono inputs have no stereo base. Its default is stored for them, so that stereo inputs can load the settings.
    CStoredSetting MakeSetting() override
    {
        // Without the controller, the preset of 60 degrees is stored instead.
        CStoredSetting setting = PlainSetting();
        if (!GetController(kStereoBase))
            setting.Set(kStereoBase, kStereoParams[1].m_fPreset);
        return setting;
    }

private:
    // Used for the sound and for the read-outs, so that both follow the same plane. The values are
    // assigned by position and must follow the order of TBinauralPlane's fields.
    TBinauralPlane GetPlane() const
    {
        return { CtrlValue(kSphere) != 0.0f, CtrlValue(kSize), CtrlValue(kOffset), CtrlValue(kTilt),
                 CtrlValue(kTiltDirection) };
    }

    // Both are null until OnSetup has run.
    std::unique_ptr<CBinauralPanFX> m_pFX;
    std::unique_ptr<CHeadphoneEqualizer> m_pEqualizer;
    // Starts like the controller's preset, which is on, so the first ControllerChange with that
    // preset needs no reset.
    bool m_bEqualize = true;
};
} // namespace
}

// Nothing here keeps the pointer: the caller takes over the object.
CPlugInShell* NewInstanceCBinauralPanShell() { return new CBinauralPanShell; }

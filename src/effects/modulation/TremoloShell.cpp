/*
 * Runs the tremolo engine as two plug-ins, Tremolo and Auto-Pan, and supplies their editor with a
 * picture of the level. A change of a controller collects all values in Settings() and hands them
 * to CTremolo as one set. The picture takes a longer way: Notify notes how many points the editor
 * wants, UserIdle announces a changed property, and OnGetProperty then draws the graph from the
 * settings of that moment. OnSetup has to come before all of this, since it makes the engine that
 * the other methods use unchecked.
 */
#include "effects/EffectProperties.h"
#include "effects/modulation/DEPTranslateSync.h"
#include "effects/modulation/ModulationBaseShell.h"
#include "effects/modulation/TremoloGraph.h"
#include "params/CTRLMenu.h"
#include <cstring>

inline namespace vxdsp {

using C = CCTRLController;

namespace {
enum ETremoloParam : int {
    kDepth = 1, kRate, kSymmetry, kSmoothing, kStereoPhase, kPhaseMode, kOffset, kRandomSeed, kSync, kNumParams
};
} // namespace

// The other controllers are added separately in OnSetup: rate and sync depend on whether there is
// a musical context, and AddPhaseParameters brings the phase mode and the random seed.
static constexpr TParamRow kParams[] = {
    // index        kind                name           short     unit  min   max  positions preset format
    { kDepth,       EParamKind::Linear, "Depth",       "Depth",  "%",  0,    100, 100, 100 },
    { kSymmetry,    EParamKind::Linear, "Symmetry",    "Symtry", "%",  0,    100, 100, 50 },
    { kSmoothing,   EParamKind::Linear, "Smoothing",   "Smooth", "%",  0,    100, 100, 20 },
    { kStereoPhase, EParamKind::Linear, "Stereophase", "Phase",  "°",  -180, 180, 36,  180, "%f", { .neutral = 0 } },
    { kOffset,      EParamKind::Linear, "Offset",      "Offset", "°",  -180, 180, 36,  0,   "%f", { .neutral = 0 } },
};
static constexpr TParamRow kWithTempo[] = {
    { kRate, EParamKind::SyncLfo, "Rate", "Rate", "Hz", 0.02f, 20, 200, 0, "%3.2f", { .digits = 3, .flags = C::kFlagSymmetric, .scaledNotes = true } },
    { kSync, EParamKind::OnOff,   "Sync", "Sync", "",   0,     0,  0,   0 },
};
// Both tables fill the same two indices. Without a tempo kSync remains as a fixed row, so the
// numbering of the controllers is the same in either case.
static constexpr TParamRow kWithoutTempo[] = {
    { kRate, EParamKind::Log, "Rate", "Rate", "Hz", 0.02f, 20, 200, 0, "%f", { .digits = -2 } },
    { kSync, EParamKind::Fix, "Fix",  "Fix",  "",   0,     0,  0,   0 },
};

namespace {
// Tremolo and auto-pan: they differ in their layouts
class CTremoloBaseShell : public CModulationBaseShell
{
public:
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kRate, kDepth }; }

    long OnSetup() override
    {
        const TAudioBusFormat eFormat = GetOutputBusFormat(0);
        std::vector<float> vElevations;
        for (int const* p = ChannelIDsForFormat(eFormat); *p >= 0; ++p)
            vElevations.push_back(GetElevationAngleForChannel(eFormat, *p));
        // Mono and stereo pass no angles at all. With more outputs the elevations have one entry
        // for each channel in bus order, the LFE included, so that they match the channel numbers.
        const bool bSurround = NumOutputChannels() > 2;
        // The engine is made before the controllers get their default values, because
        // ControllerChange uses m_pFX without a check. The elevations live in a local vector, so
        // the pointer to them is good only until OnSetup returns.
        m_pFX = std::make_unique<CTremolo>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), this,
                                           GetMaxFrames(), bSurround ? AngleForChannelTab(eFormat) : nullptr,
                                           bSurround ? vElevations.data() : nullptr);
        AddControllers(kParams);
        AddControllers(m_bMusicalContextIsProvided ? kWithTempo : kWithoutTempo);
        AddPhaseParameters(kPhaseMode, kRandomSeed);
        if (m_bMusicalContextIsProvided)
            NewDependency(std::make_unique<CDEPTranslateSync>(this, kSync, kRate));
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControllerChange(CCTRLController*) override
    {
        // It doesn't matter which controller has changed, as the whole set is sent each time. The
        // region gate is read afterwards because it is asked from the engine with its new
        // settings.
        m_pFX->Coefficients(Settings());
        SetRegionGate(m_pFX->RegionGate());
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override
    {
        m_pFX->Reset();
        m_pFX->StartWithSong();
    }

    using CPlugInShell::OnSetSettings;
    // The base class restores the controllers first, so the rate looked at here is the restored
    // one. A blob that could not be read leaves the rate alone.
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override
    {
        const bool bDone = CPlugInShell::OnSetSettings(pBlob, lSize, lFlags);
        CCTRLController* const pRate = GetController(kRate);
        if (bDone && !m_bMusicalContextIsProvided && pRate->GetValue() <= 0.0f) // note values mean nothing here
            pRate->SetValue(pRate->GetPresetValue());
        return bDone;
    }

    // The editor asks for the level's picture with the number of points it wants
    void const* GetPropertyInfo(void const* pID) override
    {
        const long lID = VXPropertyIDCpp(pID).GetMainID();
        return lID == kGraph || lID == kNumChannels
                   ? static_cast<void const*>(VXPlugInUserDataCpp_PropertyInfo(false, true))
                   : CPlugInShell::GetPropertyInfo(pID);
    }
    void const* OnGetProperty(void const* pID) override
    {
        const TAudioBusFormat eFormat = GetOutputBusFormat(0);
        switch (VXPropertyIDCpp(pID).GetMainID()) {
        // The graph is drawn anew for each query. Before the first request m_lGraphPoints is 0,
        // for which MakeTremoloGraph returns null.
        case kGraph: return KolxLendRef(MakeTremoloGraph(Settings(), eFormat, m_lGraphPoints));
        case kNumChannels: {
            // The comparison counts as 1 for kBus51 and the formats after it, so six outputs give
            // 5, while stereo stays at 2. The number should match the channels that
            // MakeTremoloGraph draws.
            const int32_t iChannels = int32_t(NumOutputChannels() - (eFormat >= kBus51)); // without the LFE
            return VXPlugInUserDataCpp_Data(&iChannels, sizeof iChannels);
        }
        default: return CPlugInShell::OnGetProperty(pID);
        }
    }
    void Notify(long lCode, void const* pData) override
    {
        if (lCode != kAskGraph)
            return CPlugInShell::Notify(lCode, pData);
        // Data that is missing or too short leaves the count at 0, which asks for an empty graph.
        // The bytes are copied instead of read through a cast pointer, so they need no alignment.
        const VXPlugInUserDataCpp_Data data(pData);
        int32_t iPoints = 0;
        if (data.IsValid() && data.GetLength() >= sizeof iPoints)
            std::memcpy(&iPoints, data.GetBytes(), sizeof iPoints);
        m_lGraphPoints = iPoints;
        m_bGraphWanted = true;
    }
    void UserIdle() override
    {
        // Several requests between two idle calls lead to one announcement, and the last number of
        // points counts.
        if (m_bGraphWanted)
            BroadcastPropertyChange(MakePropertyID(kGraph), nullptr, false);
        m_bGraphWanted = false;
    }

protected:
    CTremoloBaseShell(char const* pName, EPlugInID eID) : CModulationBaseShell(pName, nullptr, eID, 0) {}

private:
    using enum Tremolo::EProperty;
    using enum Tremolo::ECommand;

    CTremolo::TSettings Settings() const
    {
        // The mode and the seed are whole numbers for the engine, so their controller values are
        // cut to integers here.
        return { .m_fDepth = CtrlValue(kDepth),
                 .m_fRate = CtrlValue(kRate),
                 .m_fSymmetry = CtrlValue(kSymmetry),
                 .m_fSmoothing = CtrlValue(kSmoothing),
                 .m_fStereoPhase = CtrlValue(kStereoPhase),
                 .m_fOffset = CtrlValue(kOffset),
                 .m_lPhaseMode = long(CtrlValue(kPhaseMode)),
                 .m_lRandomSeed = long(CtrlValue(kRandomSeed)) };
    }

    std::unique_ptr<CTremolo> m_pFX;
    long m_lGraphPoints = 0;
    bool m_bGraphWanted = false;
};

class CTremoloShell final : public CTremoloBaseShell
{
public:
    CTremoloShell() : CTremoloBaseShell("Tremolo", EPlugInID(185)) { m_pWhat = "makes the volume pulse"; }
};

// Only the name, the ID, the description and the list of layouts are its own. Its output is
// stereo, so OnSetup takes the branch without speaker angles.
class CAutoPanShell final : public CTremoloBaseShell
{
public:
    CAutoPanShell() : CTremoloBaseShell("Auto-Pan", EPlugInID(254)) { m_pWhat = "moves a sound from side to side"; }
    tIOConfig const* const* GetIOConfigList() const override { return kMonoToStereoOnly; }
};
} // namespace
}

// The shells come straight from new, so the caller has to take ownership.
CPlugInShell* NewInstanceCTremoloShell() { return new CTremoloShell; }
CPlugInShell* NewInstanceCAutoPanShell() { return new CAutoPanShell; }

// Object Panner and Object Panner Cartesian: their parameters say where an object is, the host renders it
#include "framework/PlugInShell.h"
#include <algorithm>

inline namespace vxdsp {

namespace {
enum EPolarParam : int { kPositionTitle = 1, kAzimuth, kElevation, kDistance, kPolarSpread, kNumPolarParams };
// Starts at 2, because index 1 is kPositionTitle from the polar enum, which both tables share.
enum ECartesianParam : int { kLeftRight = 2, kBackFront, kHeight, kSize, kCartesianSpread, kNumCartesianParams };
} // namespace

// The spread has to stay the last row, here and in the Cartesian table: OnSetup finds it by the
// number of parameters minus one, for example 6 - 1 = 5 = kPolarSpread.
static constexpr TParamRow kPolarParams[] = {
    // index             kind                name           short          unit min   max  positions preset format
    { kPositionTitle, EParamKind::Plain,  "Position in Polar Coordinates", nullptr, "", 0, 0, 0, 0 },
    { kAzimuth,       EParamKind::Linear, "Azimuth",      "Azimuth",      "°", -180, 180, 720,  0,  "%.1f", { .plus = true } },
    { kElevation,     EParamKind::Linear, "Elevation",    "Elevation",    "°", -90,  90,  360,  0,  "%.1f", { .plus = true } },
    { kDistance,      EParamKind::Linear, "Distance",     "Distance",     "",  0,    1,   1000, 1,  "%.3f" },
    { kPolarSpread,   EParamKind::Linear, "Spread Angle", "Spread Angle", "°", -180, 180, 360,  90, "%.1f", { .plus = true } },
};
static constexpr TParamRow kCartesianParams[] = {
    { kPositionTitle,   EParamKind::Plain,  "Position in Polar Coordinates", nullptr, "", 0, 0, 0, 0 },
    { kLeftRight,       EParamKind::Linear, "Left/Right",   "L/R",          "",  -1,   1,   2000, 0,  "%.3f", { .plus = true } },
    { kBackFront,       EParamKind::Linear, "Back/Front",   "B/F",          "",  -1,   1,   2000, 1,  "%.3f", { .plus = true } },
    { kHeight,          EParamKind::Linear, "Elevation",    "Elev",         "",  0,    1,   1000, 0,  "%.3f", { .plus = true } },
    { kSize,            EParamKind::Linear, "Size",         "Size",         "",  0,    100, 100,  0,  "%.0f", { .plus = true } },
    { kCartesianSpread, EParamKind::Linear, "Spread Angle", "Spread Angle", "°", -180, 180, 360,  90, "%.0f", { .plus = true } },
};

namespace {
// All that differs between the two plug-ins. Another variant needs a table and a model, but no
// change to the shell, as long as it keeps the spread last.
struct TObjectPanModel
{
    char const *m_pName, *m_pShortName, *m_pMenuName, *m_pWhat;
    long m_lID, m_lInfoFlags;
    std::span<TParamRow const> m_Params;
    int m_iNumParams;                       // the last one is the spread
    // The order is that of TSpecialControl, whose values GetSpecialControl uses as the index, so
    // an entry must not move on its own.
    std::array<int, 8> m_aiSpecialControls; // by kind; -1: none
};
} // namespace
// The entries that kCartesian fills with its three axes and the size are -1 here, so a caller
// learns that this model has no such controller.
static constexpr TObjectPanModel kPolar = {
    "Object Panner", "Object Pan", "Object Panner", "3D panner for objects, by angle and distance", 317, CPlugInShell::kFlag18, kPolarParams, kNumPolarParams,
    { kAzimuth, kElevation, kDistance, -1, -1, -1, kPolarSpread, -1 }
};
// The flag kHasEditor does two things: it goes to SetPluginInfo, and it makes
// SupportsEditorViewControllers return true.
static constexpr TObjectPanModel kCartesian = { "Object Panner Cartesian",
                                                "Object Pan XYZ",
                                                "Object Panner Cartesian (XYZ)",
                                                "3D panner for objects, by x, y and z",
                                                318,
                                                CPlugInShell::kFlag18 | CPlugInShell::kHasEditor,
                                                kCartesianParams,
                                                kNumCartesianParams,
                                                { -1, -1, -1, kLeftRight, kBackFront, kHeight, kCartesianSpread,
                                                  kSize } };

namespace {
// Passes the audio through unchanged and offers the position as parameters. Which parameter is
// which is told by GetSpecialControl, from the table in the model, so both plug-ins share this
// code.
class CObjectPanShell final : public CPlugInShell
{
public:
    // The base class is built before m_Model is set, so its arguments have to come from the
    // parameter.
    explicit CObjectPanShell(TObjectPanModel const& model)
        : CPlugInShell(model.m_pName, model.m_pShortName, model.m_pMenuName, 0), m_Model(model)
    {
        SetPluginInfo(EPlugInID(model.m_lID), model.m_lInfoFlags, s_pImagingPath, nullptr);
        m_pWhat = model.m_pWhat;
    }

    long GetNumControllers() const override { return m_Model.m_iNumParams; }
    bool SupportsEditorViewControllers() override { return m_Model.m_lInfoFlags & kHasEditor; }
    bool ReservedC() override { return true; }
    long GetSpecialControl(TSpecialControl eControl) const override
    {
        // The cast turns a negative kind into a huge number, so one comparison covers both ends of
        // the array. The spread counts only with exactly two outputs; otherwise the answer is -1,
        // the same as for a kind that the model lacks.
        const bool bThere = size_t(eControl) < m_Model.m_aiSpecialControls.size() &&
                            (eControl != kControlSpread || NumOutputChannels() == 2);
        return bThere ? m_Model.m_aiSpecialControls[eControl] : -1;
    }

    long OnSetup() override
    {
        AddControllers(m_Model.m_Params);
        // A single channel has nothing to spread, so its controller is hidden. It keeps its index,
        // and the numbers of the others stay as they are. This has to follow AddControllers, which
        // creates the controller.
        if (NumOutputChannels() < 2)
            GetController(m_Model.m_iNumParams - 1)
                ->SetFlag(CCTRLController::kFlagHidden | CCTRLController::kFlagTakenOver);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        // Output c takes input c, so there must be at least as many inputs as outputs. When the
        // host processes in place both pointers are equal and there is nothing to copy.
        for (long c = 0; c < NumOutputChannels(); ++c)
            if (float* const pIn = pInfo->m_ppInputs[c], * const pOut = pInfo->m_ppOutputs[c]; pIn != pOut)
                std::copy_n(pIn, pInfo->m_lFrames, pOut);
    }
    // OnExecute keeps nothing from one block to the next, so there is nothing to clear.
    void OnReset() override {}

private:
    // Only a reference: the model has to outlive the shell, as the static constants kPolar and
    // kCartesian do.
    TObjectPanModel const& m_Model;
};
} // namespace
}

CPlugInShell* NewInstanceCObjectPanShell() { return new CObjectPanShell(kPolar); }
CPlugInShell* NewInstanceCObjectPanCartesianShell() { return new CObjectPanShell(kCartesian); }

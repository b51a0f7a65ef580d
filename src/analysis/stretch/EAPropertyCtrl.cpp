/*
 * Holds the controllers of a stretch engine and turns the host's positions into a steady timeline.
 * A subclass adds its controllers by NewController and then calls SubClassConstructionFinished,
 * which may append a debug track. Values are exchanged as text or fader positions; ControlChange
 * passes changes on to OnControlChange, except for those of that track. renderStretchedLoop
 * compares each position with the end of the last block, and tells Render whether to start anew.
 */
#include "analysis/stretch/EAPropertyCtrl.h"
#include "params/ScaleControllers.h"
#include "platform/Collections.h"
#include "platform/Preferences.h"
#include <cstring>

inline namespace vxdsp {

void CEAPropertyCtrl::reset()
{
    m_WarpMarkerChecker.Reset();
    // No position is near this, so the next block counts as a new start.
    m_dNext = -INFINITY;
}

int CEAPropertyCtrl::renderStretchedLoop(double dPosition, unsigned uFrames, float** ppOutputs)
{
    static constexpr double kRounding = 2.0; // frames: hosts may be one early and one late by turns
    static constexpr double kDrift = 8.0;    // frames: more is a jump; until then the host's clock has drifted
    double dStart = std::round(dPosition);
    const bool bGoesOn = std::abs(dStart - m_dNext) <= kDrift;
    // With m_dNext at 1000, a host at 999 still gets 1000, one at 995 gets 997, and one at 1003
    // gets 1003; 1009 is a jump.
    if (bGoesOn) // not before the host's position: live maps may begin there
        dStart = std::clamp(m_dNext, dStart, dStart + kRounding);
    m_dNext = dStart + double(uFrames);
    return Render(dStart, !bGoesOn, uFrames, ppOutputs);
}

std::string CEAPropertyCtrl::propertyValue(int i) const
{
    CCTRLController& controller = At(i);
    char acText[64] = {};
    controller.MapFaderPosToString(acText, sizeof acText, propertyPosition(i));
    return acText;
}

std::string CEAPropertyCtrl::propertyValueForPosition(int i, int iPosition) const
{
    char acText[64] = {};
    At(i).MapFaderPosToString(acText, sizeof acText, iPosition);
    return acText;
}

std::string CEAPropertyCtrl::propertyUnit(int i) const
{
    char acText[64] = {};
    At(i).GetUnitString(acText, sizeof acText);
    return acText;
}

void CEAPropertyCtrl::propertySetValue(int i, char const* pText)
{
    // Text that the controller cannot map leaves the position as it is.
    if (long lPosition = 0; At(i).MapStringToFaderPos(pText, lPosition))
        propertySetPosition(i, int(lPosition));
}

int CEAPropertyCtrl::propertyType(int i) const
{
    const CCTRLController& controller = At(i);
    return controller.CheckFlag(CCTRLController::kFlagSwitch) ? 3
           : controller.CheckFlag(CCTRLController::kFlagMenu) ? 2
                                                              : 1;
}

void CEAPropertyCtrl::propertySetPosition(int i, int iPosition) { At(i).SetFaderPosition(iPosition); }

int CEAPropertyCtrl::propertyDefaultPosition(int i) const
{
    long lPosition = 0;
    At(i).MapValueToFaderPos(At(i).GetPresetValue(), lPosition);
    return int(lPosition);
}

bool CEAPropertyCtrl::CopyText(std::string const& sText, char* pTo, unsigned long uSize)
{
    // False if there is no room at all, or if the text did not fit whole.
    return uSize && utf8_strlcpy(pTo, sText.c_str(), uSize) < uSize;
}

void CEAPropertyCtrl::NewController(std::unique_ptr<CCTRLController> pController, int iIndex, float fPreset)
{
    // Index first, then the list, then the value: whoever looks the controller up by its index
    // during SetValue finds it.
    pController->SetIndex(iIndex);
    m_vControllers.push_back(std::move(pController));
    CCTRLController& controller = *m_vControllers.back();
    controller.SetPresetValue(fPreset);
    controller.SetValue(fPreset);
}

CCTRLController* CEAPropertyCtrl::WithIndex(int iIndex) const
{
    for (const auto& pController : m_vControllers)
        if (pController->GetIndex() == iIndex)
            return pController.get();
    return nullptr;
}

float CEAPropertyCtrl::propertyFloatValueWithCtrlIdx(int iIndex) const
{
    CCTRLController const* pController = WithIndex(iIndex);
    // An index without a controller reads as 0, just like a controller at 0.
    return pController ? pController->GetValue() : 0.0f;
}

void CEAPropertyCtrl::ControlChange(long lIndex)
{
    // Without the debug track, its index is passed on like the others.
    if (lIndex != kDebugTrack || !m_bDebugTrack)
        return OnControlChange(lIndex);
    const int iTrack = int(propertyFloatValueWithCtrlIdx(kDebugTrack));
    m_WarpMarkerChecker.EnableDebugOutput(iTrack != 0);
    if (iTrack)
        m_WarpMarkerChecker.SetExtraText(("Track " + std::to_string(iTrack) + ":").c_str());
}

void CEAPropertyCtrl::SubClassConstructionFinished()
{
    // pWanted must outlive pText, which points into it. Anything but the string Yes leaves the
    // track out.
    const auto pWanted = KolxAdopt(static_cast<KolxObject const*>(PrefsCopyValue("EA_DebugTrack")));
    __KolxString const* pText = KolxCast<__KolxString>(pWanted.Get());
    if (!pText || pText->Text() != "Yes")
        return;
    m_bDebugTrack = true;
    auto pTrack = std::make_unique<CCTRLLinear>("Debug Track", "DbInfo", "", 0.0f, 100.0f, 100, this, false, "%f", 0);
    pTrack->m_pSpecialText = "off";
    NewController(std::move(pTrack), kDebugTrack, 0.0f);
}

void CEAPropertyCtrl::SetValueForKey(char const* pKey, void const* pValue)
{
    if (std::strcmp(pKey, kKey_PliantDebugEnable) != 0)
        return;
    // A value that is not a string changes nothing. A string of size 32 or more still turns the
    // output on, but the extra text stays as it was.
    __KolxString const* pText = KolxCast<__KolxString>(pValue);
    if (pValue && !pText)
        return;
    m_WarpMarkerChecker.EnableDebugOutput(pText != nullptr);
    if (pText && pText->Text().size() < 32)
        m_WarpMarkerChecker.SetExtraText(pText->Text().c_str());
}

void const* CEAPropertyCtrl::GetValueForKey(char const*) const { return KolxRetain(kKolxNull); }
}

// The surface of Tumble FX: how pads and faders move the effects, and what users are told about it
#include "effects/remix/LiveRemixerShell.h"
#include "framework/BundleTools.h"
#include "params/MultiMappingSelector.h"
#include "platform/Bundles.h"
#include "platform/MainLoop.h"
#include "platform/PropertyLists.h"
#include <string>

inline namespace vxdsp {

using namespace Tumble;

namespace {
// The pads never show the same effect: the other one takes over what this one showed
class CDEPRemixSelector final : public CDEPDependency
{
public:
    explicit CDEPRemixSelector(CPlugInShell* pShell) : CDEPDependency(Need(pShell))
    {
        for (int i = 0; i < 2; ++i)
            Watch(Need(kSelections[i]), CCTRLController::kUpdateRules, 0);
        // The first change already needs the positions from before it.
        Remember();
    }
    void UpdateRequest(long lIndex, long lPosition, long lMode, EventSource eSource) override
    {
        const int i = IsWatched(0, lIndex) ? 0 : 1;
        // If the left pad shows 0 and the right one 3, choosing 3 on the left gives the right one
        // m_alLast[0], which is 0. The old position has to come from memory, because the watched
        // one may have changed by now.
        if (WatchedPosition(1 - i) == lPosition && Watched(1 - i))
            Watched(1 - i)->SetFaderPosition(m_alLast[i], lMode, this, lIndex, eSource, false);
        // Both are read again, since the other pad may have moved too.
        Remember();
    }

private:
    static constexpr long kSelections[2] = { kEffectL, kEffectR };
    void Remember()
    {
        for (int i = 0; i < 2; ++i)
            m_alLast[i] = WatchedPosition(i);
    }
    // Shared, because rules can run on any thread.
    TShared<long> m_alLast[2];
};
} // namespace

static KolxRef<__KolxDictionary const> LoadMapping()
{
    const auto pURL = KolxAdopt(KolxBundleCopyResourceURL(VXDSPFrameworkBundle(), "RemixMapping", "plist", nullptr));
    const auto pTree = KolxAdopt(static_cast<KolxObject const*>(KolxPListCreateFromFile(pURL.Get(), false)));
    // Takes a reference of its own, because pTree gives up its one on return. The result is null
    // if the resource isn't a dictionary, which MapSurface allows for.
    return KolxRef<__KolxDictionary const>(KolxCast<__KolxDictionary>(pTree.Get()));
}

// Controls that the resource lacks move nothing
void CLiveRemixerShell::MapSurface()
{
    const KolxRef<__KolxDictionary const> pAll = LoadMapping();
    // Stands in for each mapping that is missing or isn't an array, so the rules below can be
    // built in any case.
    const auto pNothing = KolxAdopt(__KolxArray::CreateMutable());
    // Builds keys such as "FX Smart Pad 1 X" or "FX Smart Vertical Fader 1 Touch"; they must match
    // the resource to the letter.
    const auto mapping = [&](std::string const& sKey) {
        const auto pKey = KolxAdopt(KolxStringCreate("FX Smart " + sKey));
        auto const* const pMappings = pAll ? KolxCast<__KolxArray>(pAll->Get(pKey.Get())) : nullptr;
        return CMultiMapping(pMappings ? pMappings : pNothing.Get(), pKey.Get());
    };

    static constexpr char const* kAxes[] = { " X", " Y", " Touch" };
    for (int a = 0; a < 3; ++a) {
        std::vector<CMultiMapping> vMappings;
        std::vector<C*> vpControllers;
        for (int i = 0; i < kPadEffectCount; ++i) {
            vMappings.push_back(mapping("Pad " + std::to_string(i + 1) + kAxes[a]));
            // The parameters of an effect lie together as X, Y, touch: the touch of the third
            // effect is 2001 + 3 * 2 + 2 = 2009, kPlayedOrbitOn.
            vpControllers.push_back(GetController(kPadEffects + 3 * i + a));
        }
        // Both pads share the row of an axis. It must exist before the rules below, which refer to
        // it.
        m_apPadRows[a] = std::make_unique<CSharedMultiMapping>(std::move(vMappings), std::move(vpControllers));
    }
    struct TPad
    {
        long m_lX, m_lSelect, m_lLock, m_lMotion, m_lTouched;
    };
    static constexpr TPad kPads[] = { { kPadLX, kEffectL, kLockL, kMotionL, kPropTouchL },
                                      { kPadRX, kEffectR, kLockR, kMotionR, kPropTouchR } };
    for (int a : { 2, 0, 1 })
        for (TPad const& pad : kPads) {
            const bool bTouch = a == 2;
            // pad.m_lX + a relies on X, Y and Z being neighbours in ERemixParam; for the left
            // touch it gives kPadLZ. X and Y follow kMotionX and kMotionY, while the touch has no
            // motion axis but watches kTransport.
            auto pRule = std::make_unique<CDEPMultiMappingSelector>(this, pad.m_lX + a, pad.m_lSelect, pad.m_lLock,
                                                                    kReset, pad.m_lMotion, bTouch ? 0 : kMotionX + a,
                                                                    *m_apPadRows[a], bTouch ? kTransport : 0);
            if (bTouch) {
                // What the touch rule reports under these numbers arrives in SetValueForKey, which
                // finds the matching entry of m_aTouches. The rules for X and Y report nothing.
                pRule->SetEmitterProperty(int(pad.m_lTouched));
                pRule->SetMotionProperty(kPropAnyMotion);
            }
            NewDependency(std::move(pRule));
        }

    struct TFader
    {
        int m_iPosition, m_iEffect;
        char const* m_pKey;
        // 0: users aren't told whether this fader sounds.
        int m_iSounds;
    };
    static constexpr TFader kFaders[kNumFaders] = {
        { kVertical1, kFaderEffects, "Vertical Fader 1", kPropTouchVertical1 },
        { kVertical2, kFaderEffects + 2, "Vertical Fader 2", kPropTouchVertical2 },
        { kHorizontal1, kFaderEffects + 4, "Horizontal Fader 1", 0 },
        { kHorizontal2, kFaderEffects + 6, "Horizontal Fader 2", 0 },
        { kHorizontal3, kFaderEffects + 8, "Horizontal Fader 3", 0 },
    };
    for (int i = 0; i < kNumFaders; ++i) {
        TFader const& fader = kFaders[i];
        CMultiMapping position = mapping(fader.m_pKey), touch = mapping(std::string(fader.m_pKey) + " Touch");
        // The pointer is kept because Choose later changes the mapping of this rule. The touch
        // rule needs no such access.
        m_apFaders[i] = new CDEPMultiMapping(this, fader.m_iPosition, fader.m_iEffect, position, 0);
        NewDependency(m_apFaders[i]);
        // Each position is followed by its touch, on the surface and among the played effects,
        // hence + 1 on both sides.
        auto pTouch =
            std::make_unique<CDEPMultiMapping>(this, fader.m_iPosition + 1, fader.m_iEffect + 1, touch, kTransport);
        if (fader.m_iSounds)
            pTouch->SetEmitterProperty(fader.m_iSounds);
        NewDependency(std::move(pTouch));
    }
    NewDependency(std::make_unique<CDEPRemixSelector>(this));
}

// At first, the rates as they are played are those of the engine, and the pads and faders that show them stand there,
// too
void CLiveRemixerShell::ShowEngine()
{
    static constexpr struct
    {
        // m_iSurface is the control that shows the rate at first, 0 if none does. The left pad
        // starts with the filter and the right one with the repeater, so only these two of the pad
        // effects have one.
        int m_iPlayed, m_iEngine, m_iSurface;
    } kRates[] = {
        { kPlayedFilterCutoff, kFilterCutoff, kPadLX },
        { kPlayedWobbleRate, kAutofilterRate, 0 },
        { kPlayedOrbitRate, kPhaserRate, 0 },
        { kPlayedRepeaterRate, kRepeatRate, kPadRX },
        { kPlayedDelayRate, kTapeDelayRate, 0 },
        { kPlayedGaterRate, kGaterRate, kVertical1 },
        { kPlayedDownsamplerFrequency, kDownsamplerFrequency, kVertical2 },
        { kPlayedReverseRate, kReverseRate, kHorizontal1 },
        { kPlayedScratcherRate, kScratcherRate, kHorizontal2 },
        { kPlayedTapeStopSpeed, kTapeStopRate, kHorizontal3 },
    };
    for (auto const& rate : kRates) {
        C *const pPlayed = GetController(rate.m_iPlayed), *const pEngine = GetController(rate.m_iEngine);
        char aText[100];
        long lPosition;
        // Engine and played parameter have different scales, so the value travels as text: the
        // engine's position is written out, and the played parameter looks for the position with
        // that text. A rate without a counterpart keeps its position.
        if (!pEngine->MapFaderPosToString(aText, sizeof aText, pEngine->GetPosition()) || !pPlayed->m_pStringMapper ||
            !pPlayed->m_pStringMapper->MapStringToFaderPos(aText, lPosition))
            continue;
        // The surface may have another resolution, so the place is passed on as a share: position
        // 32 of 128 is 0.25, a quarter of the way on any control.
        const float fShare = float(lPosition) / float(pPlayed->GetMaxPosition());
        for (C* p : { pPlayed, GetController(rate.m_iSurface) })
            if (p) {
                p->SetFaderPosition(PositionOfShare(fShare, p->GetMaxPosition()), C::kSnap | C::kFilter);
                // The place shown at first is the preset value as well.
                p->SetPresetValue(p->GetValue());
            }
    }
}

// The effect of the pads that a choice changes; -1: none
static int EffectOfChoice(long lIndex)
{
    // Numbers are those of the pad effects, counted from 0. kGaterGrid gives -1, because the gater
    // is played on a fader.
    return lIndex == kWobbleGrid     ? 1
           : lIndex == kOrbitMode    ? 2
           : lIndex == kRepeaterGrid ? 3
           : lIndex == kDelayGrid    ? 5
                                     : -1;
}

// Applies a choice: a grid of notes, a kind of the orbit, or an end of a fader. On any thread and at once, because the
// song's next automation relies on it.
void CLiveRemixerShell::Choose(long lIndex)
{
    if (const int iEffect = EffectOfChoice(lIndex); iEffect >= 0) {
        // Only the X row has alternatives, as X plays the rate. For kDelayGrid the effect is 5,
        // and 2001 + 3 * 5 = 2016 is kPlayedDelayRate, which is then played again.
        m_apPadRows[0]->SelectAlternativeMappingForIdx(unsigned(CtrlValue(lIndex)), unsigned(iEffect));
        PlayAgain(kPadEffects + 3 * iEffect);
    } else if (lIndex == kGaterGrid) {
        m_apFaders[kVertical1Fader]->SelectAlternateMapping(int(CtrlValue(lIndex)));
        // The grids have numbers above kReverseL too, so they must be dealt with before the ends
        // of the faders.
        PlayAgain(kPlayedGaterRate);
    } else if (const long l = lIndex - kReverseL; l >= 0) {
        // Ends come in pairs of left and right, one pair for each horizontal fader. kScratchR
        // gives l = 3: fader 3 / 2 = 1, the second one, with "Scratcher Rate", and the odd
        // remainder means its maximum. l must not exceed 5, or both arrays are overrun.
        CDEPMultiMapping& fader = *m_apFaders[kHorizontal1Fader + l / 2];
        __KolxString const* const pName = m_apRateNames[l / 2].Get();
        l % 2 == 0 ? fader.SetMinForName(CtrlValue(lIndex), pName) : fader.SetMaxForName(CtrlValue(lIndex), pName);
    }
}

// Plays a rate again that stays where it is, but now means another note. Settings have the notes themselves.
void CLiveRemixerShell::PlayAgain(int iRate)
{
    C* const p = GetController(iRate);
    // The position doesn't change, so the flags have to ask for the update. While settings load
    // this is skipped, because OnSetSettings loads the played rates after the choices.
    if (!SettingOperation())
        p->SetFaderPosition(p->GetPosition(), C::kUpdate | C::kChange | C::kAnnounce);
}

// Tells users the new grid of a pad's effect. On the main thread.
void CLiveRemixerShell::TellChoice(long lIndex)
{
    const int iEffect = EffectOfChoice(lIndex);
    for (auto [iSelection, lGrid] : { std::pair(int(kEffectL), kPropGridL), { kEffectR, kPropGridR } })
        if (lIndex == iSelection || (iEffect >= 0 && GetController(iSelection)->GetPosition() == iEffect))
            Tell(lGrid, nullptr);
}

void CLiveRemixerShell::Tell(long lProperty, void const* pValue)
{
    if (NumPlugInUsers() == 0)
        return;
    const KolxReleaseScope scope;
    BroadcastPropertyChange(MakePropertyID(lProperty), pValue, false);
}

__KolxDictionary const* CLiveRemixerShell::GridOf(int iSelection) const
{
    // The grid is that of the X row. Before MapSurface there is no row, and the answer is null.
    return m_apPadRows[0] ? m_apPadRows[0]->GridDictionary(int(CtrlValue(iSelection))) : nullptr;
}

void CLiveRemixerShell::SetQuietly(int iIndex, long lPosition)
{
    if (C* const p = GetController(iIndex))
        p->SetFaderPosition(lPosition);
}

void CLiveRemixerShell::SetParameterPositionValue(long lID, long lPosition)
{
    // Parameters count from 1, and many numbers in between have no controller, so the result is
    // checked below.
    C* const p = lID > 0 && lID < kNumRemixParams ? GetController(int(lID)) : nullptr;
    if (!AcceptUserSideChanges() || !p || p->CheckFlag(C::kFlagFixed))
        return;
    // A finger that comes back to the same place counts, and so does its touch: the song may have left the pad touched
    const auto isOf = [lID](int iFirst, int iLast) { return lID >= iFirst && lID <= iLast; };
    // From kVertical1 on, positions and touches alternate, so an odd distance is a touch. Only a
    // touch at 0 lets go; position 0 of an axis is an ordinary place.
    const bool bTouch = lID == kPadLZ || lID == kPadRZ || (isOf(kVertical1, kHorizontal3Z) && (lID - kVertical1) % 2),
               bSurface = isOf(kPadLX, kPadLZ) || isOf(kPadRX, kPadRZ) || isOf(kVertical1, kHorizontal3Z),
               bLetsGo = bTouch && lPosition <= 0;
    // kModeHostText is for the surface while it is played, where an unchanged position must still
    // take effect. Letting go and all other parameters use the plain mode.
    p->SetFaderPosition(lPosition, bSurface && !bLetsGo ? C::kModeHostText : C::kModeHost);
}

// What sounds

CLiveRemixerShell::TTouch* CLiveRemixerShell::FindTouch(long lKey)
{
    // Gives null for a key that isn't in the table, so callers with a key from outside have to
    // check.
    for (TTouch& touch : m_aTouches)
        if (touch.m_lProperty == lKey)
            return &touch;
    return nullptr;
}

// Rules come here on any thread
void CLiveRemixerShell::SetValueForKey(void const* pKey, void const* pValue)
{
    // A number with a boolean is a report from a rule. The state is only stored here, and UserIdle
    // tells users later, since this may not be the main thread.
    if (KolxTypeOf(pKey) == KolxType::Number && KolxTypeOf(pValue) == KolxType::Boolean) {
        TTouch* const p = FindTouch(LongFromKolxNumber(pKey));
        if (p)
            p->m_bNow = KolxBoolIsTrue(pValue);
        // Motion doesn't wait for the idle call if this is the main thread already.
        if (p && p->m_lProperty == kPropAnyMotion && IsMainThread())
            TellTouch(*p);
    } else if (KolxEqual(pKey, kTumbleFxState)) {
        ShowGridState(KolxCast<__KolxDictionary>(pValue));
    } else {
        CPlugInShell::SetValueForKey(pKey, pValue);
    }
}

void const* CLiveRemixerShell::GetValueForKey(void const* pKey)
{
    if (KolxTypeOf(pKey) != KolxType::Number)
        return kKolxNull;
    TTouch const* const p = FindTouch(LongFromKolxNumber(pKey));
    // An unknown number counts as not sounding.
    return p && p->m_bNow ? kKolxTrue : kKolxFalse;
}

void CLiveRemixerShell::TellTouch(TTouch& touch)
{
    const bool bNow = touch.m_bNow;
    // Users hear of changes only. A touch that begins and ends between two idle calls leaves both
    // values equal, and nothing is sent.
    if (std::exchange(touch.m_bTold, bNow) != bNow)
        Tell(touch.m_lProperty, bNow ? kKolxTrue : kKolxFalse);
}

void CLiveRemixerShell::UserIdle()
{
    for (TTouch& touch : m_aTouches)
        TellTouch(touch);
    // Without a sign of life, the 90th idle call after the start brings the count to 0 and frees
    // the role for another user.
    if (m_pMotionMaster && --m_lMotionMasterLives <= 0)
        SetMotionMaster(nullptr);
}

void const* CLiveRemixerShell::GetPropertyInfo(void const* pID)
{
    const long lID = VXPropertyIDCpp(pID).GetMainID();
    // The touches of the vertical faders lie inside the range of numbers but are left to the base
    // class, as in OnGetProperty.
    if (lID == kPropTouchVertical1 || lID == kPropTouchVertical2 || lID < kPropTouchL || lID > kPropAnyMotion)
        return CPlugInShell::GetPropertyInfo(pID);
    // Of these properties only the motion master can be set.
    return VXPlugInUserDataCpp_PropertyInfo(lID == kPropMotionMaster, true);
}

void const* CLiveRemixerShell::OnGetProperty(void const* pID)
{
    switch (VXPropertyIDCpp(pID).GetMainID()) {
    case kPropTouchL:
    // The true state comes with the change message alone, so asking gives false even while a pad
    // sounds.
    case kPropTouchR: return kKolxFalse;
    case kPropGridL: return GridOf(kEffectL);
    case kPropGridR: return GridOf(kEffectR);
    case kPropMotionMaster: return m_pMotionMaster ? m_pMotionMaster.Get() : KolxLend(KolxNumberWithInt(-1));
    // The entry is in m_aTouches from the start, so the result needs no check.
    case kPropAnyMotion: return FindTouch(kPropAnyMotion)->m_bNow ? kKolxTrue : kKolxFalse;
    default: return CPlugInShell::OnGetProperty(pID);
    }
}

void CLiveRemixerShell::SetProperty(void const* pID, void const* pValue)
{
    if (VXPropertyIDCpp(pID).GetMainID() != kPropMotionMaster)
        return CPlugInShell::SetProperty(pID, pValue);
    auto const* const pUser = KolxCast<__KolxNumber>(pValue);
    // -1, or anything that isn't a number, gives the role back.
    SetMotionMaster(pUser && pUser->Long() != -1 ? pUser : nullptr);
}

// Users come and go

static constexpr long kMotionMasterLives = 90;

void CLiveRemixerShell::SetMotionMaster(__KolxNumber const* pUser)
{
    // Goes on only from none to a user or from a user to none. Setting the same user again
    // therefore doesn't renew the time; that is what the kMotionMasterLives command does.
    if (bool(pUser) == bool(m_pMotionMaster)) // no user takes it from another one
        return;
    m_pMotionMaster = KolxRef<__KolxNumber const>(pUser);
    m_lMotionMasterLives = kMotionMasterLives;
    Tell(kPropMotionMaster, pUser);
    // With nobody left to move them, the pads must stop following motions, or ReleasePad would go
    // on holding their effects.
    if (!pUser) {
        SetQuietly(kMotionL, 0);
        SetQuietly(kMotionR, 0);
    }
}

// A locked pad holds its effect, and so does one that follows the motions
void CLiveRemixerShell::ReleasePad(int iLock, int iMotion, int iTouch)
{
    // A touch that is already 0 isn't set again.
    if (CtrlValue(iLock) == 0.0f && CtrlValue(iMotion) == 0.0f && CtrlValue(iTouch) > 0.0f)
        SetQuietly(iTouch, 0);
}

void CLiveRemixerShell::ReleaseTouches()
{
    // Steps by two from the first touch to the last and so leaves the positions alone. Faders have
    // no lock and are let go in any case.
    for (int i = kVertical1Z; i <= kHorizontal3Z; i += 2)
        SetQuietly(i, 0);
    ReleasePad(kLockL, kMotionL, kPadLZ);
    ReleasePad(kLockR, kMotionR, kPadRZ);
}

void CLiveRemixerShell::Notify(long lCode, void const* pData)
{
    if (lCode == kMotionMasterLives) {
        // The colons pick the constant above, 90 idle calls; the bare name would be the command of
        // the class, 1000.
        m_lMotionMasterLives = ::kMotionMasterLives;
    } else if (lCode == kNewsUserConnected) {
        for (TTouch& touch : m_aTouches)
            if (touch.m_bTold) {
                // The new user hasn't heard of these touches. Marking them as untold makes the
                // next UserIdle send them again, to all users.
                touch.m_bTold = false;
                touch.m_bNow = true;
            }
    } else if (lCode == kNewsUserLeaves) {
        // Whoever leaves can no longer lift a finger, so touches end here, whichever user it was.
        ReleaseTouches();
        if (KolxNumbersEqual(pData, m_pMotionMaster.Get())) {
            SetMotionMaster(nullptr);
            for (long lKey : { kPropTouchL, kPropTouchR }) {
                // Clearing both values together means that UserIdle sees no change and sends
                // nothing for the pads.
                FindTouch(lKey)->m_bNow = false;
                FindTouch(lKey)->m_bTold = false;
            }
        }
    }
    // The base class gets every code, also those handled above.
    CPlugInShell::Notify(lCode, pData);
}
}

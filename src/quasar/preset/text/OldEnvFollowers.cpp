#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>
#include <cmath>

// Texts without followers of their own name an audio input in their slots, which is followed in one fixed way. New
// texts are written like that, too, as long as no follower needs more
namespace QuasarSharedLib2 {

static constexpr int kFollowsInput = 7; // type of these followers
static constexpr int kOldInputs = 8;
static constexpr float kOldGain = 0.09f, kOldAttack = 0.2951f, kOldRelease = 0.4404f;

static bool IsOldStyle(EnvFollowerSettings const& follower)
{
    const auto is = [](ControlSignalCSD const& signal, float fValue, float fTolerance) {
        for (int s = 0; s < signal.m_uMaxModulators; ++s)
            if (signal.getSlotSelector(s)) // also if it is off
                return false;
        return std::abs(signal.m_fValue - fValue) <= fTolerance;
    };
    return follower.Type == kFollowsInput && is(follower.Gain, kOldGain, 0.00005f) && // texts have four decimals
           is(follower.Attck, kOldAttack, 0.002f) && is(follower.Relse, kOldRelease, 0.002f);
}

int QuasarPreset::envFollowerForSource(int iSource)
{
    const std::lock_guard lock(m_Mutex);
    iSource = std::clamp(iSource, 0, 8);
    unsigned uKept = 0; // by slots, also by those that are off while a part of a preset is loaded
    forEachSlot(*this, [&](SlotPlace const& place) {
        if (place.type() == kModEnvFollower)
            uKept |= 1u << place.source();
        return true;
    });
    int iFollower = -1;
    for (int i = 0; i < EfNum; ++i)
        if (!isEnvFollowerInUse(i) && !(uKept >> i & 1))
            iFollower = iFollower < 0 ? i : iFollower;
        else if (envFollowers[i].Src == iSource && IsOldStyle(envFollowers[i]))
            return i;
    if (iFollower < 0) {
        if (EfNum >= kQuasarModulators)
            return -1;
        iFollower = ++EfNum - 1;
    }
    clearEnvFollower(iFollower);
    m_aEnvFollowerUses[iFollower] = 0;
    EnvFollowerSettings& follower = envFollowers[iFollower];
    follower.Type = kFollowsInput;
    follower.Src = iSource;
    follower.Gain.m_fValue = kOldGain;
    follower.Attck.m_fValue = kOldAttack;
    follower.Relse.m_fValue = kOldRelease;
    return iFollower;
}

void QuasarPreset::validateEnvFollowerSources()
{
    for (int i = 0; i < EfNum; ++i) {
        EnvFollowerSettings& follower = envFollowers[i];
        if (follower.Type >= kModLfo && follower.Type <= kModSequencer &&
            !modulatorExists(ModType(follower.Type.Get()), follower.Src))
            follower.Src = 0;
    }
}

bool QuasarPreset::hasNewEnvFollowers()
{
    const auto isNew = [this](int i) {
        return i < EfNum && !(IsOldStyle(envFollowers[i]) && envFollowers[i].Src < kOldInputs);
    };
    bool bNew = m_bEditorShowsFollower && isNew(EfCur);
    forEachSlot(*this, [&](SlotPlace const& place) { // slots that are off are saved, too
        bNew |= place.type() == kModEnvFollower && isNew(place.source());
        return true;
    });
    return bNew;
}
}

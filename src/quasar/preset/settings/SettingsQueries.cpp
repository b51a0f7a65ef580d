/*
 * Answers questions from the stored settings: which quality limits count, which source leads when
 * several are morphed, and which values a zone has. The quality getters go through qualityLevel(),
 * which chooses between a row of a fixed table and the single parameters. The getMaster... methods
 * share masterSource(), and getParamIDForMasterSource() uses them to redirect a parameter to the
 * source that leads. The getters of single zone values go through zoneOr(), so a wrong zone index
 * gives a substitute's values; source, sequencer and step numbers aren't checked and must be in
 * range.
 */
#include "quasar/Morphing.h"
#include "platform/Forever.h"
#include "quasar/ElementModes.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/signals/RateSync.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/settings/QuasarSettings.h"
#include "quasar/preset/zones/KAZone.h"
#include <algorithm>
#include <iterator>

// Questions of the engine and the preset about the sound. Many are asked for each block or voice.
namespace QuasarSharedLib2 {

namespace {
// The limits of each level of `Quality`; with level 0 the single parameters count instead. 0: no limit
struct QualityLevel
{
    bool m_bThreeQuarterSR;
    int m_iMaxVoices;
    // The opposite of the parameter MobixFilterOversampling, which the getter therefore negates at
    // level 0.
    bool m_bFilterOversamplingOff;
    int m_iGranularMaxDensity, m_iGranularMaxTaps, m_iAdditiveMaxPartials;
    bool m_bTableFlag;
    // A fraction, while the parameter holds a percentage: 35 there equals 0.35 here.
    float m_fAcousticReverbMaxQuality;
    int m_iPhaserMaxPoles;
    // Also the opposite of its parameter, MobixStereoVoices.
    bool m_bMonoVoices;
};
// Indexed by qualityLevel(). Of row 0 only m_bTableFlag is read, as the other getters turn to the
// parameters at level 0. The values stand in the order of the members, so a member inserted in the
// middle moves those after it.
constexpr QualityLevel kQualityLevels[] = {
    { false, 6, true, 0, 0, 256, false, 0.5f, 0, false }, { false, 6, true, 4, 0, 32, true, 0.2f, 0, false },
    { false, 8, true, 6, 0, 64, false, 0.35f, 0, false }, { false, 0, false, 0, 0, 256, false, 0.5f, 0, false },
    { false, 0, false, 0, 0, 0, false, 1.0f, 0, false },
};

// zoneOr() returns a reference to this one, so it must live as long as anyone can ask for a zone.
const TForever<KAZone> kNoZone{ nullptr };
}

// The quality level that counts; 0: the single parameters count
int QuasarSettings::qualityLevel()
{
    // A render quality of one switches the levels off. Otherwise a stored number is held within
    // the table: 7 counts as 4, and -1 as 0.
    return m_pShell->isRenderQualityOne() ? 0 : std::clamp<int>(Quality, 0, int(std::size(kQualityLevels)) - 1);
}

bool QuasarSettings::isMobixThreeQuarterSR()
{
    // Asked once and kept, so that the test and the table index agree even if Quality changes in
    // between. The getters below do the same.
    const int i = qualityLevel();
    return i ? kQualityLevels[i].m_bThreeQuarterSR : MobixThreeQuarterSR.Get();
}
int QuasarSettings::getMobixMaxVoices()
{
    const int i = qualityLevel();
    return i ? kQualityLevels[i].m_iMaxVoices : MobixMaxVoices.Get();
}
bool QuasarSettings::isMobixFilterOversamplingOff()
{
    const int i = qualityLevel();
    return i ? kQualityLevels[i].m_bFilterOversamplingOff : !MobixFilterOversampling;
}
int QuasarSettings::getMobixGranularMaxDensity()
{
    const int i = qualityLevel();
    return i ? kQualityLevels[i].m_iGranularMaxDensity : MobixGranularMaxDensity.Get();
}
int QuasarSettings::getMobixGranularMaxTaps()
{
    const int i = qualityLevel();
    return i ? kQualityLevels[i].m_iGranularMaxTaps : MobixGranularMaxTaps.Get();
}
int QuasarSettings::getMobixAdditiveMaxPartials()
{
    const int i = qualityLevel();
    return i ? kQualityLevels[i].m_iAdditiveMaxPartials : MaxPartials.Get();
}
// There is no single parameter for this, so row 0 counts as well. Only level 1 has it set.
bool QuasarSettings::isQualityTableFlag() { return kQualityLevels[qualityLevel()].m_bTableFlag; }
float QuasarSettings::getMobixAcousticReverbMaxQuality()
{
    const int i = qualityLevel();
    return i ? kQualityLevels[i].m_fAcousticReverbMaxQuality : float(MobixAcousticReverbMaxQuality) / 100.0f;
}
int QuasarSettings::getMobixPhaserMaxPoles()
{
    const int i = qualityLevel();
    return i ? kQualityLevels[i].m_iPhaserMaxPoles : MobixPhaserMaxPoles.Get();
}
bool QuasarSettings::isMobixMonoVoices()
{
    const int i = qualityLevel();
    return i ? kQualityLevels[i].m_bMonoVoices : !MobixStereoVoices;
}

// Hands out pointers and not copies, so the caller sees later changes, and must not use them
// longer than the settings exist.
void QuasarSettings::getPerformControlData(TShared<float> const** ppRecords, TShared<float> const** ppSnapshotVolumes,
                                           TShared<bool> const** ppLocks)
{
    *ppRecords = performValues[0].snapshot;
    *ppSnapshotVolumes = performVolume.snapshot;
    *ppLocks = locks;
}

// Whether the source itself is on doesn't matter here.
bool QuasarSettings::isAnySourceFilterOn(int iSource)
{
    FilterSettings const* pFilters = sources[iSource].F;
    return pFilters[0].On || pFilters[1].On || pFilters[2].On;
}

float QuasarSettings::getSeqStepBeats(int iSeq)
{
    int iCount;
    float const* pBeats = getRateSyncTable(kRateSyncAll, iCount);
    const int iDuration = sequencers[iSeq].Dur;
    // Dur is an index into the table. One out of range gives 0, so a caller that divides by the
    // result has to check for it.
    return iDuration >= 0 && iDuration < iCount ? pBeats[iDuration] : 0.0f;
}

int QuasarSettings::getEnvFollowerSource(int iFollower)
{
    constexpr int kInputs = 9; // sound inputs
    const int iType = envFollowers[iFollower].Type, iSource = envFollowers[iFollower].Src;
    // Only the upper end is limited. A follower of type kModEnvFollower listens to one of the
    // inputs 0 to 8, so a stored 12 gives 8; for other types the highest number of that kind of
    // modulator is the limit.
    return std::min(iSource, iType == kModEnvFollower ? kInputs - 1 : QuasarAudioLib2::getMaxModId(ModType(iType)));
}

float QuasarSettings::getSeqValue(int iSeq, int iStep, SeqMode eMode) const
{
    SequencerSettings const& seq = sequencers[iSeq];
    switch (eMode) {
    case kSeqValues: return seq.values[iStep];
    case kSeqLengths: return seq.lengths[iStep];
    case kSeqSwings: return seq.swings[iStep];
    }
    // Any other mode gives 0.
    return 0.0f;
}

// Morphing

bool QuasarSettings::isSourceInMorphMode(int iSource) const
{
    // On a line the sources that take part depend on MorLinMd: with kLineAToB these are 0 and 1,
    // with kLineCToD 2 and 3, with kLineAToD all. On a pad the source's number doesn't matter.
    if (MorAll == kMorphLine || MorAll == kMorphElementsLine)
        return MorLinMd == kLineAToD || (MorLinMd == kLineAToB && (iSource == 0 || iSource == 1)) ||
               (MorLinMd == kLineCToD && (iSource == 2 || iSource == 3));
    return MorAll == kMorphPad || MorAll == kMorphElementsPad;
}

bool QuasarSettings::isSourceBeingMorphed(int iSource, bool bRequireOn) const
{
    // Without bRequireOn the mode alone decides. With it, the source must be on and needs a
    // partner that is on too: with kLineAToB and only source 0 on, the result is false, and the
    // source counts as a single one.
    if (!bRequireOn)
        return isSourceInMorphMode(iSource);
    if (!sources[iSource].On || !isSourceInMorphMode(iSource))
        return false;
    for (int s = 0; s < kQuasarSources; ++s) // is there a partner?
        if (s != iSource && sources[s].On && isSourceInMorphMode(s))
            return true;
    return false;
}

// Of the sources that are morphed together, or the source itself, the first one for which is(source) is true; -1: none
template <class Is> int QuasarSettings::masterSource(int iSource, Is&& is) const
{
    // The lowest number wins. iSource is asked even if it isn't morphed, the others only if they
    // are on and take part. On a pad with sources 1 and 3 on, and a condition that only 3 meets,
    // the result is 3 for both.
    for (int s = 0; s < kQuasarSources; ++s)
        if ((s == iSource || isSourceBeingMorphed(s, true)) && is(sources[s]))
            return s;
    return -1;
}

int QuasarSettings::getMasterMorphSource(int iSource) const
{
    // The condition is true for each source, so this is the lowest of those morphed together.
    return isSourceBeingMorphed(iSource, true) ? masterSource(iSource, [](SourceSettings const&) { return true; })
                                               : iSource;
}
int QuasarSettings::getMasterAdditiveSource(int iSource) const
{
    // A source outside the morph leads itself. Without this check masterSource() could return one
    // of the others that are morphed with each other. The methods below need it for the same
    // reason.
    if (!isSourceBeingMorphed(iSource, true))
        return iSource;
    // A source in resynthesis goes before a lower one that is merely additive: if source 0 has
    // AdOn in another mode and source 2 resynthesises, 2 leads both. Only when none resynthesises
    // does the second search take the first additive one.
    int s = masterSource(
        iSource, [](SourceSettings const& source) { return source.AdOn && source.AdMode == kAdditiveResynthesis; });
    if (s < 0)
        s = masterSource(iSource, [](SourceSettings const& source) { return source.AdOn; });
    return s < 0 ? iSource : s;
}
int QuasarSettings::getMasterSpectralSource(int iSource) const
{
    if (!isSourceBeingMorphed(iSource, true))
        return iSource;
    const int s = masterSource(iSource, [](SourceSettings const& source) { return source.SpOn; });
    return s < 0 ? iSource : s;
}
int QuasarSettings::getMasterPitchSource(int iSource) const
{
    if (!isSourceBeingMorphed(iSource, true))
        return iSource;
    const int s = masterSource(
        iSource, [](SourceSettings const& source) { return source.AdOn && source.AdMode == kAdditiveResynthesis; });
    // Without resynthesis the first morphed source leads, not iSource itself as in the other
    // getters, so that all morphed sources still share one pitch source.
    return s < 0 ? getMasterMorphSource(iSource) : s;
}
int QuasarSettings::getMasterVASource(int iSource) const
{
    if (!isSourceBeingMorphed(iSource, true))
        return iSource;
    const int s = masterSource(iSource, [](SourceSettings const& source) { return source.VAOn; });
    return s < 0 ? iSource : s;
}
int QuasarSettings::getMasterNoiseSource(int iSource) const
{
    if (!isSourceBeingMorphed(iSource, true))
        return iSource;
    const int s = masterSource(iSource, [](SourceSettings const& source) { return source.NsOn; });
    return s < 0 ? iSource : s;
}
int QuasarSettings::getMasterFormantSource(int iSource) const
{
    if (!isSourceBeingMorphed(iSource, true))
        return iSource;
    const int s = masterSource(iSource, [](SourceSettings const& source) { return source.FmtAOn || source.FmtSOn; });
    return s < 0 ? iSource : s;
}

// Parameters that morphed sources have in common are taken from one of them. This turns the
// identifier of such a parameter into the same parameter of the leading source.
QuasarParamID QuasarSettings::getParamIDForMasterSource(QuasarParamID id) const
{
    typedef int (QuasarSettings::*Master)(int) const;
    struct Group
    {
        int m_idFirst, m_iFamilies; // families of one parameter for each source
        Master m_master;
    };
    // Each family is four identifiers in a row, one for each source, and the families of a group
    // follow each other without a gap. A change in the order of the identifiers must keep this.
    static constexpr Group kGroups[] = {
        { kAKeyTrk, 1, &QuasarSettings::getMasterMorphSource },
        { kAAdShpe, 2, &QuasarSettings::getMasterAdditiveSource }, // and AdShMd
        { kAAdE1On, 6, &QuasarSettings::getMasterAdditiveSource }, // to AdEfT3
        { kAVAShpe, 1, &QuasarSettings::getMasterVASource },
        { kANsShpe, 1, &QuasarSettings::getMasterNoiseSource },
        { kASpMode, 1, &QuasarSettings::getMasterSpectralSource },
        { kASpE1On, 2, &QuasarSettings::getMasterSpectralSource },
        { kASpEfT1, 2, &QuasarSettings::getMasterSpectralSource },
        { kAFiPar, 7, &QuasarSettings::getMasterMorphSource }, // to F3Type
        { kAPCorOn, 2, &QuasarSettings::getMasterPitchSource },
        { kAFmtAOn, 6, &QuasarSettings::getMasterFormantSource }, // to FmtSS4
        { kSAEfxRot, 1, &QuasarSettings::getMasterMorphSource },
    };
    // A quick way out for identifiers outside all groups. The 3 takes in the last family's other
    // sources.
    if (id < kAKeyTrk || id > kSAEfxRot + 3)
        return id;
    for (Group const& group : kGroups) {
        const int i = id - group.m_idFirst;
        // i % 4 is the source, and id - i % 4 the start of its family. For i = 6 that is source 2
        // in the second family; if source 0 leads, the result is the identifier at i = 4.
        if (i >= 0 && i < 4 * group.m_iFamilies)
            return QuasarParamID(id - i % 4 + (this->*group.m_master)(i % 4));
    }
    return id;
}

// Arpeggiators and old effects

bool QuasarSettings::isArpeggiatorOn(int iArp)
{
    ControlSignal const* pMode = getArpMode(iArp);
    // The signal's 0 to 1 stands for the modes 0 to 7, rounded: 0.07 gives 0, and 0.08 gives 1. A
    // modulated mode counts as on even at 0, since modulation can raise it.
    return int(pMode->m_fValue * 7.0f + 0.5f) != 0 || pMode->m_uNumModulators != 0;
}

QuasarParamID QuasarSettings::convertLegacyEffectParam(QuasarParamID id) const
{
    const int iSlot = legacyEffectSlots[effectTypeForLegacyEffectParam(id)];
    bool bParam;
    // This call also sets bParam, so it has to come before bParam is used. An effect without a
    // slot, or a parameter without a place, gives identifier 0.
    const int iPlace = placeOfLegacyEffectParam(id, bParam);
    if (iSlot < 0 || iPlace < 0)
        return QuasarParamID(0);
    return bParam ? QuasarEffectParam(0, iSlot, iPlace) : QuasarEffectSetting(0, iSlot, iPlace);
}

std::string QuasarSettings::getAllRemixPadText() const
{
    std::string sAll;
    // Labels shorter than two characters are left out: "Dark", "-" and "Wide" give "Dark Wide".
    // Each is copied once, so that the length tested is that of the text added, even if another
    // thread changes the label.
    for (CSharedText const& label : PadLbl)
        if (std::string const s = label; s.size() >= 2)
            sAll += (sAll.empty() ? "" : " ") + s;
    return sAll;
}

// Zones

KAZone const& QuasarSettings::zoneOr(int iSource, int iZone) const
{
    auto const& vZones = sourceZones[iSource];
    // The cast makes a negative index huge, so one comparison covers both ends. The reference
    // doesn't keep the zone alive, unlike the pointer from getZone().
    return size_t(iZone) < vZones.size() ? *vZones[size_t(iZone)] : *kNoZone;
}

std::shared_ptr<KAZoneInterface> QuasarSettings::getZone(int iSource, int iZone)
{
    auto const& vZones = sourceZones[iSource];
    return size_t(iZone) < vZones.size() ? vZones[size_t(iZone)] : nullptr;
}

// Finds the present number of a zone that was last at iZone, after zones were moved or deleted; -1
// if it is in neither list.
int QuasarSettings::followZone(int iSource, int iZone, std::shared_ptr<KAZoneInterface> const& pZone)
{
    auto const& vZones = sourceZones[iSource];
    // Usually nothing has moved, and this saves the search.
    if (size_t(iZone) < vZones.size() && vZones[size_t(iZone)] == pZone)
        return iZone;
    if (const auto i = std::find(vZones.begin(), vZones.end(), pZone); i != vZones.end())
        return int(i - vZones.begin());
    auto const& vDeleted = deletedZones[iSource];
    // Compares owners instead of addresses, so a new zone that got the memory of an old one isn't
    // taken for it.
    const auto i = std::find_if(vDeleted.begin(), vDeleted.end(),
                                [&](auto const& p) { return !p.owner_before(pZone) && !pZone.owner_before(p); });
    // Numbers from kFirstDeletedZone on mean deleted zones and are no indices into sourceZones:
    // the third one gives kFirstDeletedZone + 2.
    return i != vDeleted.end() ? kFirstDeletedZone + int(i - vDeleted.begin()) : -1;
}

int QuasarSettings::getZoneKey(int iSource, int iZone) { return zoneOr(iSource, iZone).rootKey; }
int QuasarSettings::getZoneLoKey(int iSource, int iZone) { return zoneOr(iSource, iZone).loKey; }
int QuasarSettings::getZoneHiKey(int iSource, int iZone) { return zoneOr(iSource, iZone).hiKey; }
int QuasarSettings::getZoneLoVel(int iSource, int iZone) { return zoneOr(iSource, iZone).loVel; }
int QuasarSettings::getZoneHiVel(int iSource, int iZone) { return zoneOr(iSource, iZone).hiVel; }
float QuasarSettings::getZoneVolume(int iSource, int iZone) { return zoneOr(iSource, iZone).volume; }
float QuasarSettings::getZoneFineTune(int iSource, int iZone) { return zoneOr(iSource, iZone).fineTune; }
float QuasarSettings::getZoneCoarseTune(int iSource, int iZone) { return zoneOr(iSource, iZone).coarseTune; }
float QuasarSettings::getZonePan(int iSource, int iZone) { return zoneOr(iSource, iZone).pan; }
int QuasarSettings::getZoneLoopMode(int iSource, int iZone) { return zoneOr(iSource, iZone).loopMode; }
bool QuasarSettings::getZoneLoopXE(int iSource, int iZone) { return zoneOr(iSource, iZone).loopCrossfadeOn; }
float QuasarSettings::getZoneLoopXF(int iSource, int iZone) { return zoneOr(iSource, iZone).loopCrossfade; }

bool QuasarSettings::hasMatchingZone(int iSource, int iNote) const
{
    // Both end keys belong to the zone. Velocity isn't considered.
    return std::any_of(sourceZones[iSource].begin(), sourceZones[iSource].end(),
                       [&](auto const& pZone) { return pZone->loKey <= iNote && iNote <= pZone->hiKey; });
}

bool QuasarSettings::hasMatchingKeyswitch(int iSource, int iNote) const
{
    return std::any_of(sourceGroups[iSource].begin(), sourceGroups[iSource].end(),
                       [&](auto const& pGroup) { return pGroup->hasNoteKeyswitch(iNote); });
}

} // namespace QuasarSharedLib2

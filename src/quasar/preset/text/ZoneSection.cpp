// A zone: its place on the keyboard, its markers, and the file with its sound
#include "platform/FileRef.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/FileIO.h"
#include "quasar/audio/zones/KAZoneGroup.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/PresetSections.h"
#include "quasar/preset/text/QuasarSavedFile.h"
#include "quasar/preset/text/ZoneAudio.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <algorithm>

namespace QuasarSharedLib2 {

namespace {
// Values of a text that aren't the zone's own. The loop belongs to the markers for morphing.
struct ZoneValues
{
    std::string m_sFile, m_sSource;
    // These defaults stay in place for lines that a text of its version doesn't have.
    int m_iLoopStart = 1, m_iLoopEnd = 2, m_iGroup = 0;
    int m_iPosition = 1, m_iKeyswitch = -1, m_iTrigger = 0; // in place of a group, versions 47 to 76
};
}

// Saving and loading both run through these calls, so their order is the order of the lines in the
// text. A new line needs a version test, or older texts no longer fit.
static void ZoneLines(SectionLines& text, QuasarZone& zone, ZoneValues& values, bool bSampleInstrument)
{
    text.path(kZnFile, values.m_sFile);
    text.line(kZnKey, zone.rootKey);
    text.line(kZnLoKey, zone.loKey);
    text.line(kZnHiKey, zone.hiKey);
    text.line(kZnLoVel, zone.loVel);
    text.line(kZnHiVel, zone.hiVel);
    if (text.hasSince(82)) {
        text.line(kZnFadeL, zone.fadeLeft);
        text.line(kZnFadeR, zone.fadeRight);
        text.line(kZnFadeT, zone.fadeTop);
        text.line(kZnFadeB, zone.fadeBottom);
    }
    if (text.hasSince(142))
        text.line(kZnFadMod, zone.fadeMode);
    text.line(kZnLoopE, values.m_iLoopEnd);
    text.line(kZnLoopS, values.m_iLoopStart);
    if (text.hasSince(121))
        text.line(kZnLoopXE, zone.loopCrossfadeOn);
    // The length came before its switch: a text of version 115 has the length, but leaves
    // loopCrossfadeOn at the zone's default.
    if (text.hasSince(111))
        text.line(kZnLoopXF, zone.loopCrossfade);
    text.line(kZnVolume, zone.volume);
    text.line(kZnTunFin, zone.fineTune);
    if (text.hasSince(33))
        text.line(kZnTunCrs, zone.coarseTune, 6); // of 96 semitones
    text.line(kZnPan, zone.pan);
    // Versions 47 to 76 have these three, and 82 and later have a group number instead. Texts of
    // 77 to 81 have neither, and GroupOf then takes the default group.
    if (text.hasSince(47) && text.hadBefore(77)) {
        text.line(kZnSeqPos, values.m_iPosition);
        text.line(kZnSwLast, values.m_iKeyswitch);
        text.line(kZnTrig, values.m_iTrigger);
    }
    if (text.hasSince(82)) {
        text.line(kZnLoopMd, zone.loopMode);
        text.line(kZnGroup, values.m_iGroup);
    }
    // Texts of versions 141 to 164 have no segment, so their zones keep the initial offsets.
    if (text.hasSince(165) || (text.hasSince(97) && text.hadBefore(141))) {
        text.line(kZnSmpOff, zone.sampleOffset);
        text.line(kZnSmpEnd, zone.sampleEnd);
    }
    // Loading asks for these lines from version 166 on, but saving writes them just for the sample
    // instrument. A current text may therefore lack them.
    if (text.hasSince(166) && (text.isLoading() || bSampleInstrument)) {
        text.path(kZnFileSrc, values.m_sSource);
        text.line(kZnPitchLk, zone.pitchLockMode);
        text.line(kZnReverse, zone.reverse);
        text.line(kZnPitched, zone.pitched);
    }
}

// --- Saving

void chooseZoneFile(QuasarSaveManager& saver, int iSource, int iZone)
{
    QuasarPreset& preset = saver.getPreset();
    QuasarZone* pZone = findZone(preset, iSource, iZone);
    if (!pZone)
        return;
    // Files before version 12 have the pitch of the key that they are loaded with
    if (auto const* pQsa = pZone->getQsa();
        pQsa && pQsa->version < 12 && pQsa->additiveAnalysisPitch != pZone->rootKey) {
        // setDirtyQsa comes first, so that zones sharing the analysis don't get the new version
        // number too. Without that number, an analysis with pitch 60 in a zone with root key 62
        // would be set to 62 by UpdateAnalysis at the next load.
        pZone->setDirtyQsa(true);
        pZone->getQsa()->version = QuasarZone::QsaFile::kVersion;
    }
    // With pitch lock or reverse on, the sample instrument also passes the file that the sound was
    // made from. Otherwise that name is empty.
    const bool bChanged =
        preset.getPlugInSubID() == kSampleInstrument && (pZone->pitchLockMode != kPitchLockOff || pZone->reverse);
    // The saver counts zones from 1, hence iZone + 1 here and in getSavedFile.
    saver.computeSavedFile(iSource, iZone + 1, true, pZone->audioAsset, bChanged ? pZone->sourceFilename : "",
                           pZone->filenameRoot, pZone->savedFilename);
}

bool saveZoneAudio(QuasarSaveManager& saver, int iSource, int iZone)
{
    QuasarPreset& preset = saver.getPreset();
    const std::lock_guard edit(preset.m_EditMutex);
    QuasarZone* pZone = findZone(preset, iSource, iZone);
    const std::shared_ptr<QuasarSavedFile> pFile = saver.getSavedFile(iSource, iZone + 1, true);
    // A zone without a file entry has nothing to save, which counts as success.
    if (!pZone || !pFile)
        return true;
    ZoneMarkers const& markers = pZone->markers;
    // The four times are those of marker 1, loop start, loop end and the last marker. They go into
    // the written analysis; samples get none.
    const QuasarAudioLib2::QsaMarkers times = { { float(markers.timeOf(1)), float(markers.timeOf(markers.loopStart)),
                                                  float(markers.timeOf(markers.loopEnd)),
                                                  float(markers.times.maxX()) } };
    const bool bAnalysis = pFile->asset && pFile->asset->getType() == kAssetAnalysis;
    if (!saver.saveAudio(pFile, bAnalysis ? &times : nullptr))
        return false;
    // With kept references the zone still plays from its old place, so the remembered name stays
    // too. Otherwise it is set or emptied, so that no outdated name is left.
    if (!saver.hasFlag(kSaveFlagKeepReferences))
        pZone->savedFilename = saver.hasFlag(kSaveFlagUseZoneSampleName) ? pFile->assetFilename : "";
    return true;
}

void saveZone(QuasarSaveManager& saver, QuasarZone& zone, int iSource, int iZone)
{
    QuasarPreset& preset = saver.getPreset();
    // The text has to be written after saveZoneAudio, because the name of the file may still
    // change while it is saved, for example to one with a number.
    const std::shared_ptr<QuasarSavedFile> pFile = saver.getSavedFile(iSource, iZone + 1, true);
    // zone.markers belongs to the mode that the zone is in, and otherMarkers to the other one.
    // From here on the lists are told apart by their use, not by which is current.
    ZoneMarkers const& ofMorphing = zone.morphMarkersCurrent ? zone.markers : zone.otherMarkers;
    ZoneValues values;
    values.m_sFile = saver.referenceFilename(pFile);
    values.m_sSource = saver.referenceOriginFilename(pFile);
    values.m_iLoopStart = ofMorphing.loopStart;
    values.m_iLoopEnd = ofMorphing.loopEnd;
    // -1 stands for a zone without a group. In ZPM mode 2 the number is 0 for every zone.
    values.m_iGroup = saver.getZPMMode() == 2 ? 0 : zone.group ? preset.getGroupIndex(iSource, zone.group) : -1;

    SectionLines text(saver, false);
    text.section(kSectionZone);
    ZoneLines(text, zone, values, preset.getPlugInSubID() == kSampleInstrument);
    // This is a copy, because reducing the markers for the text mustn't change the zone that is
    // playing.
    ZoneMarkers other = zone.morphMarkersCurrent ? zone.otherMarkers : zone.markers;
    if (other.loopStart != 1 || other.loopEnd != 2) // readers take markers 1 and 2 as its loop
        other.reduceToKeyMarkers();
    // The list for the current mode goes first: in a morph that for morphing, else the other one.
    // Outside preset files, a morph also swaps the two names, so a text that begins with kZnSlceMk
    // tells ReadMarkers that it comes from a morph.
    const bool bMorph = preset.isSourceInMorphMode(iSource), bNamed = bMorph && saver.getMode() < kSaveModePresetFile;
    saver.saveWarpPointsParam(bNamed ? kZnSlceMk : kZnWarpMk, (bMorph ? ofMorphing : other).times);
    saver.saveWarpPointsParam(bNamed ? kZnWarpMk : kZnSlceMk, (bMorph ? other : ofMorphing).times);
}

// --- Loading

static void LimitValues(QuasarZone& zone)
{
    for (int* p : { &zone.rootKey, &zone.loKey, &zone.hiKey, &zone.loVel, &zone.hiVel, &zone.fadeLeft, &zone.fadeRight,
                    &zone.fadeTop, &zone.fadeBottom })
        *p = std::clamp(*p, 0, 127);
    // A range that is stored the wrong way round, such as 72 to 48, becomes 48 to 72.
    if (zone.loKey > zone.hiKey)
        std::swap(zone.loKey, zone.hiKey);
    // loadZoneAudioData passes the offset and the length on as int, so larger values wouldn't fit.
    for (unsigned* p : { &zone.sampleOffset, &zone.sampleEnd })
        *p = std::min(*p, unsigned(INT32_MAX));
    zone.fadeMode = std::clamp(zone.fadeMode, 0, 1);
    zone.loopMode = std::clamp(zone.loopMode, 0, int(kLoopStartLength));
    for (float* p : { &zone.volume, &zone.fineTune, &zone.coarseTune, &zone.pan })
        *p = std::clamp(*p, 0.0f, 1.0f);
    zone.loopCrossfade = std::max(zone.loopCrossfade, 0.0f); // seconds
}

// The markers of the mode that a sound was saved in come first. A source or a zone may have been in another mode than
// the one that it comes to: if it was in a morph, the names tell. Files of earlier versions always have the same names,
// but both lists have the same loop, unless somebody has moved one: that for morphing between the markers that are
// stored, the other one between its second and third
static bool IsFromOtherMode(bool bMorph, bool bNamed, WarpPoints const& first, WarpPoints const& second,
                            ZoneValues const& values)
{
    // The swapped names come just from a morph, so the lists are in the wrong order exactly if
    // this source isn't in one. Usual names prove nothing, and the loops have to decide below.
    if (bNamed)
        return !bMorph;
    constexpr double kSame = 0.001; // seconds
    // Numbers from a text may be negative or in the wrong order. This makes them usable as
    // indices, and fit checks the upper end before getX is called.
    const int iStart = std::max(values.m_iLoopStart, 0), iEnd = std::max(values.m_iLoopEnd, iStart);
    // The stored loop end must exist in the list for morphing, and the other list needs at least
    // four points, so that its second and third can be a loop.
    const auto fit = [&](WarpPoints const& ofMorphing, WarpPoints const& others) {
        return iEnd < ofMorphing.getNumPoints() && others.getNumPoints() >= 4;
    };
    const auto agree = [&](WarpPoints const& ofMorphing, WarpPoints const& others) {
        return fit(ofMorphing, others) && std::abs(ofMorphing.getX(iStart) - others.getX(1)) < kSame &&
               std::abs(ofMorphing.getX(iEnd) - others.getX(2)) < kSame;
    };
    WarpPoints const &ofMorphing = bMorph ? first : second, &others = bMorph ? second : first;
    // The lists are exchanged only if one order fails a test that the opposite order passes.
    // Example outside a morph, with loop 3 to 5, 8 points in the first list and 4 in the second:
    // marker 5 doesn't exist in the second, but does in the first, so the first is the one for
    // morphing and the result is true. If both orders do equally well, the lists stay.
    return (!fit(ofMorphing, others) && fit(others, ofMorphing)) ||
           (!agree(ofMorphing, others) && agree(others, ofMorphing));
}

static bool ReadMarkers(QuasarLoadManager& loader, QuasarZone& zone, ZoneValues const& values)
{
    zone.markers = zone.otherMarkers = ZoneMarkers();
    zone.otherMarkers.times.clear(); // the preset computes them (computeOtherWarpMarkers)
    std::string_view sName, sValue;
    // The name has to be looked at before readWarpPoints takes the first list.
    const bool bNamed = loader.getText().expectParam(sName, sValue) && sName == getParameterInfoRecord(kZnSlceMk)->key;
    // Texts before version 113 have one list. otherMarkers then stays empty, and nothing is
    // swapped.
    if (!loader.readWarpPoints(zone.markers.times) ||
        (loader.getVersion() >= 113 && !loader.readWarpPoints(zone.otherMarkers.times)))
        return false;
    if (loader.getMode() < kLoadModePresetFile && !zone.otherMarkers.times.empty() &&
        IsFromOtherMode(zone.morphMarkersCurrent, bNamed, zone.markers.times, zone.otherMarkers.times, values))
        std::swap(zone.markers.times, zone.otherMarkers.times);
    // The stored loop belongs to the list for morphing, so this choice must come after the swap.
    // If there is just one list, that one gets the loop.
    ZoneMarkers& looped =
        zone.otherMarkers.times.empty() || zone.morphMarkersCurrent ? zone.markers : zone.otherMarkers;
    looped.loopStart = values.m_iLoopStart;
    looped.loopEnd = values.m_iLoopEnd;
    // Repairing comes after the loop numbers are set, as they were taken from the text unchecked.
    // An empty second list is left empty, to be computed later.
    zone.markers.repair();
    if (!zone.otherMarkers.times.empty())
        zone.otherMarkers.repair();
    return true;
}

static std::shared_ptr<KAZoneGroup> GroupOf(QuasarPreset& preset, int iSource, int iVersion, ZoneValues const& values)
{
    if (iVersion >= 82)
        return preset.getGroup(iSource, values.m_iGroup);
    if (iVersion < 47 || iVersion > 76)
        return preset.getDefaultGroup(iSource);
    // Triggers 1 to 3 become a single bit, so 2 gives 1 << 2 = 4. Any other number counts as 0 and
    // gives 1.
    const bool bTrigger = values.m_iTrigger >= 1 && values.m_iTrigger <= 3;
    return preset.getGroupMatching(iSource, KAZoneTrigger(bTrigger ? 1 << values.m_iTrigger : 1), values.m_iPosition,
                                   values.m_iKeyswitch);
}

static void FindSound(QuasarLoadManager& loader, QuasarZone& zone, int iSource, int iZone, bool bLoopFromSample)
{
    QuasarPreset& preset = loader.getPreset();
    const bool bOpenPartials = loader.getVersion() < 141;
    const std::string sPath = loader.convertSamplePath(zone.fileReference, false);
    QuasarAudioLib2::FileIO io;
    // An analysis inside the preset takes precedence over the file on disk, which is looked for if
    // there is none.
    if (!loader.getQsaFileBuffer(io, iSource, iZone)) {
        const bool bOldPreset =
            loader.getMode() >= kLoadModePresetFile && !loader.getSummary().has(QuasarPresetSummary::kHasExtensions);
        const std::string sFound = loader.findAudioFile(sPath, false, false);
        // The alert is for a file that exists but can't be loaded.
        if (!loadZoneAudioData(preset, zone, iSource, sFound, sPath, loader.m_vAssets,
                               { bLoopFromSample && preset.isSamplerOn(iSource), bOldPreset, bOpenPartials }) &&
            CFileRef(sFound.c_str()).Exists()) // else the host knows that it is missing
            loader.addAlert("The sound of " + sFound + " cannot be read");
        zone.setQsaNotSavedYet(false);
    } else if (loadQsa(preset, zone, io, bOpenPartials)) {
        // The name is set after loadQsa, which gives the zone a new asset that was read from the
        // preset and not from this path.
        zone.setFilename(sPath);
        zone.setQsaNotSavedYet(true); // only the preset has it
    } else {
        loader.addAlert("Could not extract audio data for zone " + std::to_string(iZone + 1) + ", in source " +
                        char('A' + iSource));
        // The zone keeps its path although the data is damaged, so the name of the sound isn't
        // lost.
        zone.setMissingAudioAsset(sPath, kAssetAnalysis);
    }
}

// Builds the zone on its own, without putting it among the zones of the source. The result is null
// if the section or its markers can't be read. A sound that isn't found doesn't make it fail: the
// zone then comes back without its audio.
std::shared_ptr<QuasarZone> readZone(QuasarLoadManager& loader, int iSource, int iZone, bool bLegacy)
{
    QuasarPreset& preset = loader.getPreset();
    SectionLines text(loader);
    if (!text.section(kSectionZone))
        return nullptr;
    const auto pZone = std::make_shared<QuasarZone>(preset, iSource);
    ZoneValues values;
    // The last argument doesn't matter here, since ZoneLines reads the lines of the sample
    // instrument whenever it is loading.
    ZoneLines(text, *pZone, values, false);
    if (!ReadMarkers(loader, *pZone, values))
        return nullptr;
    // Markers and limits must be done before FindSound, because cutting a segment needs the loop
    // times and offsets that fit into an int.
    LimitValues(*pZone);
    pZone->fileReference = values.m_sFile;
    pZone->sourceFilename = values.m_sSource;
    pZone->filenameRoot = pZone->extractFilenameRoot(values.m_sFile);
    pZone->group = GroupOf(preset, iSource, loader.getVersion(), values);
    FindSound(loader, *pZone, iSource, iZone, bLegacy);
    return pZone;
}

QuasarLoadError QuasarPreset::loadZone(QuasarLoadManager& loader, int iSource, int iZone, bool bLegacy)
{
    const FullLock lock(*this);
    std::shared_ptr<QuasarZone> pZone = readZone(loader, iSource, iZone, bLegacy);
    // The new zone takes the place of an existing one and is never added. If the text broke off or
    // that place doesn't exist, the zone just read is dropped and the old zones stay.
    if (!pZone || loader.getText().brokeOff() || !findZone(*this, iSource, iZone))
        return kLoadBadText;
    // The exchange is made in a copy of the list, which replaceZones then takes over as a whole.
    std::vector<std::shared_ptr<KAZone>> vZones = sourceZones[iSource];
    vZones[size_t(iZone)] = pZone;
    replaceZones(iSource, vZones);
    // Both calls look at the zones of the source, so they come after replaceZones. The second one
    // computes the markers that the text may not have had.
    updateFormantAnalysis(*this, iSource);
    computeOtherWarpMarkers(iSource, iZone, false);
    return kLoadOK;
}
}

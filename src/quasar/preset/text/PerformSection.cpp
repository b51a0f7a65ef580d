// Performance controls with their snapshots, the pad that mixes these, and all their labels
#include "platform/SystemServices.h"
#include "quasar/preset/text/LegacyNames.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include "quasar/preset/text/PresetSections.h"
#include <algorithm>
#include <cstring>

namespace QuasarSharedLib2 {

// Reads or writes the performance part of a preset's text in one pass: performSection hands each
// value to SectionLines, which either writes it or fills it in. Values that must differ between
// text and preset travel in local copies. After a load, FinishLoad translates older texts, limits
// the values and rebuilds what no line holds, such as the pending values. Lines are expected in
// this order, so a new one needs a version test at its place. Separately, validatePresetForSave
// collects warnings about labels and unassigned controls.
static constexpr int kStoredControls = 16; // not the mod wheel
static constexpr int kSnapshots = 8;
static constexpr int kDecimals = 6; // controls are speeds, pitches and places in recordings, too

std::string trimLabel(std::string const& sText)
{
    // The byte 0xFF can't occur in valid UTF-8, so cutting it off never splits a letter.
    static constexpr char kBlanks[] = " \t\n\v\f\r\xFF";
    const size_t uFirst = sText.find_first_not_of(kBlanks);
    // "  Cutoff " has its first letter at 2 and its last at 7, which gives 7 + 1 - 2 = 6
    // characters. A text of blanks only needs the test, because substr throws when it starts at
    // npos.
    return uFirst == sText.npos ? "" : sText.substr(uFirst, sText.find_last_not_of(kBlanks) + 1 - uFirst);
}

static void LabelLine(SectionLines& text, QuasarParamID id, CSharedText& sLabel)
{
    // A save writes a trimmed copy and leaves the preset's own label alone. A load starts with an
    // empty string and stores what line() puts there, without trimming.
    std::string s = text.isLoading() ? std::string() : trimLabel(sLabel);
    text.line(id, s);
    if (text.isLoading())
        sLabel = s;
}

// One snapshot after the other, then the current values. An edit that is taken back later (mode 2 of SnapUpd) isn't
// saved.
static void SnapshotLines(SectionLines& text, QuasarPreset& preset)
{
    // The ninth round, i == 8, handles the current values. Texts before version 20 lack it, so
    // FinishLoad takes these from the active snapshot.
    const int iSnapshots = text.hasSince(20) ? kSnapshots + 1 : kSnapshots;
    for (int i = 0; i < iSnapshots; ++i) {
        const auto line = [&](QuasarParamID id, PerformValueBlock& block, int iBlock) {
            // The test for loading matters: otherwise a value read for the active snapshot would
            // land in pending, which FinishLoad overwrites, and the snapshot would miss it.
            const bool bEdited = !text.isLoading() && preset.SnapUpd == 2 && preset.m_aActiveSnapshot[iBlock] == i;
            TShared<float>& f = i == kSnapshots ? block.current : bEdited ? block.pending : block.snapshot[i];
            text.line(id, f, kDecimals);
        };
        for (int k = 0; k < kStoredControls; ++k)
            line(kContrl1 + k, preset.performValues[k], k);
        if (text.hasSince(31))
            line(text.hasSince(34) ? kPerVol : kVolume, preset.performVolume, kPerformSources);
    }
}

// --- Older texts

template <class T> static void Rearrange(T* pValues, int const* pPlaces)
{
    // All eight are moved out first, because storing in place would overwrite values that are
    // still needed. With pPlaces[0] = 3, the first value becomes the fourth. The places must be a
    // permutation of 0 to 7.
    T aOld[kSnapshots];
    std::move(pValues, pValues + kSnapshots, aOld);
    for (int k = 0; k < kSnapshots; ++k)
        pValues[pPlaces[k]] = std::move(aOld[k]);
}

static void RearrangeControls(QuasarPreset& preset, int iVersion)
{
    int const* const pPlaces = performControlPlaces(iVersion);
    if (!pPlaces)
        return;
    Rearrange(preset.labels, pPlaces);
    Rearrange(preset.performValues, pPlaces);
    // Lines for LblAto exist only from version 68 on, those for locks from 80, so older texts have
    // nothing in the old order to move.
    if (iVersion >= 68)
        Rearrange(preset.LblAto, pPlaces);
    if (iVersion >= 80)
        Rearrange(preset.locks, pPlaces);
    // With pPlaces[2] = 5, a value of 18 becomes 16 + 5 = 21. Remainders of 8 and more name
    // controls that keep their place.
    if (TShared<int>& i = preset.PerModWl; i >= 0 && i < 32 && i % 16 < kSnapshots) // the upper half is inverted
        i = i / 16 * 16 + pPlaces[i % 16];
}

static void UpdateOldValues(QuasarPreset& preset, int iVersion)
{
    PerformValueBlock& volume = preset.performVolume;
    // This runs before the limits and before computePerCurFromXY, which need today's direction.
    // Texts before version 29 have no line for RemixY, so the 0 from performSection becomes 1
    // here.
    if (iVersion < 155)
        preset.RemixY = 1.0f - preset.RemixY;
    RearrangeControls(preset, iVersion);
    if (iVersion < 31)
        std::fill(std::begin(volume.snapshot), std::end(volume.snapshot), 0.7943f);
    else if (iVersion < 34)
        volume.current = preset.getPerformVolumeValue();
    if (iVersion < 75)
        preset.setParamToDefault(kPad1Lbl, kPad1Lbl + (kSnapshots - 1));
    if (iVersion < 79)
        preset.setParamToDefault(kPAhdLbl1, kPAhdLbl4);
}

// The order counts: old values are translated as the text gave them, then limited, then the active
// snapshot is determined, and pending values are copied last, from limited snapshots.
static void FinishLoad(QuasarPreset& preset, PresetLoad const& load, int iSnapshotMode, int iOldOctave)
{
    // An octave that is played with stays when the preset has none
    if (!preset.PerOctav && !load.restoresInstance && !load.loader.hasFlag(kLoadFlagInstance))
        preset.PerOctav = iOldOctave;
    if (load.version < kPresetVersion)
        UpdateOldValues(preset, load.version);

    // Voices don't check these values
    const auto limit = [](TShared<float>& f) { f = std::clamp<float>(f, 0.0f, 1.0f); };
    const auto limitBlock = [&](PerformValueBlock& block, bool bInRange) {
        // A snapshot value of 1.7 becomes 1 if bInRange is set and stays 1.7 otherwise. The
        // current value is held between 0 and 1 in both cases.
        for (TShared<float>& f : block.snapshot) // edits between snapshots may move the nearest one that far
            f = bInRange ? std::clamp<float>(f, 0.0f, 1.0f) : std::clamp<float>(f, -4.0f, 5.0f);
        limit(block.current);
    };
    limit(preset.RemixX);
    limit(preset.RemixY);
    for (PerformValueBlock& block : preset.performValues)
        limitBlock(block, load.version < 149); // until then, no edit went that far
    limitBlock(preset.performVolume, false);

    if (load.restoresInstance && !GlobalIsSkiffleDesko())
        preset.SnapUpd = iSnapshotMode;
    // A restored instance from before version 67 skips this and keeps the PerCur of its text.
    if (load.version >= 67 || !load.restoresInstance)
        preset.computePerCurFromXY(false, -1);
    // PerCur is an index into the snapshots below, and a text may hold any number.
    preset.PerCur = std::clamp<int>(preset.PerCur, 0, kSnapshots - 1);
    std::fill(std::begin(preset.m_aActiveSnapshot), std::end(preset.m_aActiveSnapshot), preset.PerCur);
    for (PerformValueBlock& block : preset.performValues) {
        block.pending = block.snapshot[preset.PerCur];
        if (load.version < 20)
            block.current = block.pending;
    }
    preset.performVolume.pending = preset.performVolume.snapshot[preset.PerCur];
}

// --- The section

bool performSection(SectionLines& text, QuasarPreset& preset, PresetLoad* pLoad)
{
    if (!text.section(kSectionPerform))
        return false;
    QuasarSaveManager const* pSaver = text.saver();
    const int iOldOctave = preset.PerOctav;
    int iSnapshotMode = text.isLoading() ? 0 : pSaver->getZPMMode() ? 1 : preset.SnapUpd.Get();
    int iOctave = iOldOctave;
    float fX = text.isLoading() ? 0.0f : preset.RemixX.Get(), fY = text.isLoading() ? 0.0f : preset.RemixY.Get();
    if (pSaver) {
        const bool bFactory = pSaver->hasFlag(kSaveFlagValidate), bFile = pSaver->getMode() == kSaveModePresetFile;
        const std::string& sName = pSaver->getSaveName();
        // With an octave of 2, a preset file named "Bass" gets 0, while "#init" and projects get
        // 2, unless kSaveFlagValidate is set.
        if (bFactory || (bFile && sName != "#default" && sName != "#init"))
            iOctave = 0; // the octave belongs to the player
        if (bFactory) {
            fX = 0.0f;
            fY = 1.0f;
        }
    }

    text.line(kPerNum, preset.PerNum);
    text.line(kPerCur, preset.PerCur);
    if (text.hasSince(151))
        text.line(kSnapUpd, iSnapshotMode);
    text.line(kPerOctav, iOctave);
    text.line(kPerModWl, preset.PerModWl);
    text.line(kPerTime, preset.PerTime);
    if (text.hasSince(29)) {
        text.line(kRemixX, fX, kDecimals);
        text.line(kRemixY, fY, kDecimals);
    }
    for (int k = 0; k < kSnapshots; ++k)
        LabelLine(text, kCont1Lbl + k, preset.labels[k]);
    // Because of the shared keys, only the position tells these labels from the values, so they
    // must come before SnapshotLines. Controls 12 to 15 have no labels.
    for (int k = kSnapshots; k < 12; ++k) // their labels have the keys of their values
        LabelLine(text, kContrl1 + k, preset.labels[k]);
    // These old texts repeat four lines here. They are read into locals and dropped, so that the
    // first snapshot value finds its own line next.
    if (text.hadBefore(48)) {
        int i;
        float f;
        for (QuasarParamID id : { kPerNum, kPerCur, kPerOctav })
            text.line(id, i);
        text.line(kPerTime, f);
    }
    SnapshotLines(text, preset);
    if (text.hasSince(143))
        text.line(kRemxRate, preset.RemxRate, kDecimals);
    if (text.hasSince(68))
        for (int k = 0; k < 12; ++k)
            text.line(kLbl1Ato + k, preset.LblAto[k]);
    if (text.hasSince(80))
        for (int k = 0; k < kStoredControls; ++k)
            text.line(kCtl1Lock + k, preset.locks[k]);
    if (text.hasSince(75))
        for (int k = 0; k < kSnapshots; ++k)
            LabelLine(text, kPad1Lbl + k, preset.PadLbl[k]);
    if (text.hasSince(79))
        text.lines(kPAhdLbl1, preset.PAhdLbl);

    // RemixX and RemixY must be in the preset before FinishLoad works on them. The snapshot mode
    // is only passed on, because just a restored instance may take it.
    if (pLoad) {
        preset.PerOctav = iOctave;
        preset.RemixX = fX;
        preset.RemixY = fY;
        FinishLoad(preset, *pLoad, iSnapshotMode, iOldOctave);
    }
    return true;
}

// --- Requirements for factory presets

void QuasarPreset::validatePresetForSave(QuasarSaveManager& saver)
{
    // The length counts bytes after trimming, so "Q " has 1 and is too short.
    const auto isBad = [](std::string const& s) {
        const size_t uLength = trimLabel(s).size();
        return uLength < 2 || uLength > 31;
    };
    const auto hasTwins = [](CSharedText const* p, int iCount) {
        for (int i = 0; i < iCount; ++i)
            if (std::find(p + i + 1, p + iCount, p[i]) != p + iCount)
                return true;
        return false;
    };
    if (std::any_of(labels, labels + 12, isBad))
        saver.addValidationWarning("One or more performance control labels are too short or too long");
    if (std::any_of(std::begin(PadLbl), std::end(PadLbl), isBad))
        saver.addValidationWarning("One or more transform pad labels are too short or too long");
    if (hasTwins(labels, 12))
        saver.addValidationWarning("Duplicate labels found in the performance controls");
    if (hasTwins(PadLbl, kSnapshots))
        saver.addValidationWarning("Duplicate labels found in the transform pad");
    for (int k = 0; k < kStoredControls; ++k) {
        RoutingList vEntries;
        // One unassigned control is enough for the warning, so the search ends at the first.
        if (getModulatedParams(kModPerform, k, vEntries) == 0) {
            saver.addValidationWarning("Missing assignments for some performance controls");
            break;
        }
    }
}

// --- Numbers of note properties as people see them

int QuasarPreset::convertControlSignalIDForSaveOrDisplay(int iType, int iID) { return plainSource(iType, iID); }

int QuasarPreset::convertControlSignalIDForLoadOrSet(int iType, int iID, bool bConvert)
{
    // Only note properties change: 1 becomes 26 and 2 becomes 27, and other numbers pass through.
    return iType == kModNoteProperty && bConvert && (iID == 1 || iID == 2) ? iID + 25 : iID;
}
}

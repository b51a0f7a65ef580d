// The header of a preset, and what the preset database is told
#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/text/PresetSections.h"
#include "quasar/shell/EditorFramework.h"
#include <algorithm>

namespace QuasarSharedLib2 {

// Stands for a missing author in both directions: applyHeader puts it in, and StampAuthor treats
// it like an empty name.
static constexpr char kNoAuthor[] = "Unknown Artist";

// The last member is computed from restoresInstance, which must therefore be declared before it. A
// preset file loaded without the instance flag, outside a test host, sets neither of the two; with
// the flag it sets only takesInstanceSettings.
PresetLoad::PresetLoad(QuasarLoadManager& l)
    : loader(l), version(l.getVersion()),
      restoresInstance(l.getMode() == kLoadModeHostProject || l.getPreset().getShellInterface()->isTestHost()),
      takesInstanceSettings(l.getMode() != kLoadModePresetFile || l.hasFlag(kLoadFlagInstance) || restoresInstance)
{}

// The same list serves both directions. Values that need converting or a decision go through the
// header, which fillHeader prepares before saving and applyHeader evaluates after loading; the
// others are read straight into the preset. The version checks must match the texts that exist
// already, or old presets would be read wrongly.
void headerSection(SectionLines& text, QuasarPreset& preset, PresetHeader& header)
{
    const bool bToFile = !text.isLoading() && text.saver()->getMode() == kSaveModePresetFile;
    // Written in place of the two flags that preset files don't keep. It has their type, so that
    // the conditional expressions below can pass either one by reference.
    TShared<bool> bOff = false;
    text.line(kName, header.name);
    text.line(kProduct, preset.Product);
    text.line(kAuthor, header.author);
    text.line(kUserData, preset.UserData);
    text.line(kPresetId, header.presetId);
    text.line(kAttribs, header.attributes);
    text.line(kTags, header.tags);
    text.line(kComments, preset.Comments);
    text.line(kStars, preset.Stars);
    if (text.hasSince(138))
        text.line(kQuality, header.quality);
    // bToFile is false whenever a text is loaded, so this line is looked for in preset files too,
    // although saving one leaves it out.
    if (!bToFile)
        text.line(kPrstSrt, header.sort);
    text.line(kSrchAttr, header.searchAttributes);
    text.line(kSrchText, header.searchText);
    text.line(kSrchCols, header.searchColumns);
    text.path(kDataLoc, header.dataLocation);
    if (text.hasSince(38))
        text.path(kPrsetLoc, header.presetLocation);

    // Flags for the behaviour of old presets. Preset files don't keep two of them.
    if (text.hasSince(50))
        text.line(kLegSpGai, bToFile ? bOff : preset.LegSpGai);
    if (text.hasSince(52))
        text.line(kLegBtRed, preset.LegBtRed);
    if (text.hasSince(55))
        text.line(kLegPorta, preset.LegPorta);
    if (text.hasSince(56))
        text.line(kLegClip, preset.LegClip);
    if (text.hasSince(58))
        text.line(kLegSpVol, preset.LegSpVol);
    if (text.hasSince(59))
        text.line(kLegArpSu, bToFile ? bOff : preset.LegArpSu);
    if (text.hasSince(62))
        text.line(kLegAdGai, preset.LegAdGai);
    if (text.hasSince(71))
        text.line(kLegGrFB, preset.LegGrFB);
    // Only texts from 78 up to 144 have this line: version 100 has it, version 150 doesn't.
    if (text.hasSince(78) && text.hadBefore(145))
        text.line(kLegSpEng, header.oldSpectralEngine);
    if (text.hasSince(131))
        text.line(kLegEfAmp, preset.LegEfAmp);

    // Values that belong to the instance
    if (text.hasSince(158) || (text.hasSince(156) && text.hadBefore(157))) {
        // Version 156 had these two lines, 157 didn't, and from 158 on they are back. The check in
        // applyHeader leaves out 157 for the same reason.
        text.line(kBrowse1, header.browse1);
        text.line(kBrowse2, header.browse2);
    }
    if (text.hasSince(158))
        text.line(kGuiMode, header.guiMode);
    if (text.hasSince(159)) {
        // When loading, the value read ends in this variable and goes no further. The saver is
        // asked only when there is one, as isLoading is tested first.
        int iSnapshotMode = text.isLoading() || text.saver()->getZPMMode() ? 1 : preset.SnapUpd.Get();
        text.line(kSnapUpd, iSnapshotMode); // the section of the performance controls repeats this line
        text.line(kRmOctKey, header.octaveKey);
    }
}

// --- Saving

static std::shared_ptr<QuasarPresetDatabase> DatabaseOf(QuasarPreset& preset)
{
    // May be null, so callers test the result before they use it.
    return preset.getShellInterface()->getPresetDatabase();
}

// An author's name stays unless the flag asks for a new one; an empty name or the placeholder is
// always replaced. If the system has no artist name either, the placeholder is used, so the author
// is never empty afterwards.
static void StampAuthor(QuasarSaveManager& saver)
{
    std::string& sAuthor = saver.getPreset().Author;
    if (!saver.hasFlag(kSaveFlagStampAuthor) && !sAuthor.empty() && sAuthor != kNoAuthor)
        return;
    sAuthor = QuasarSystemFeatures::artistName();
    if (sAuthor.empty())
        sAuthor = kNoAuthor;
}

// A file that the database knows at another place becomes a preset of its own
static uint32_t RegisterFile(QuasarPresetDatabase& database, QuasarPreset& preset, std::string const& sPath)
{
    QuasarShellInterface* pShell = preset.getShellInterface();
    // Returns 0 on failure, and then the preset keeps its number while the header gets 0.
    uint32_t uPreset = database.registerPresetFile(pShell, sPath, uint32_t(preset.PresetId));
    if (!uPreset)
        return 0;
    // If the database gives number 12 but knows 12 under another path, the file is registered once
    // more with 0 instead of the preset's number. Otherwise two files would share one entry.
    if (const std::string sKnown = database.pathForPresetId(uPreset); !sKnown.empty() && sKnown != sPath)
        uPreset = database.registerPresetFile(pShell, sPath, 0);
    preset.PresetId = int(uPreset);
    return uPreset;
}

// Must run before headerSection writes the lines. It changes the preset as well as the header:
// product, author, locations, name, number and stars may all be different afterwards.
void fillHeader(QuasarSaveManager& saver, PresetHeader& header)
{
    QuasarPreset& preset = saver.getPreset();
    const QuasarSaveMode eMode = saver.getMode();
    const bool bFile = eMode == kSaveModePresetFile, bFactory = saver.hasFlag(kSaveFlagValidate);
    if (preset.Product.empty())
        preset.Product = "Quasar";
    if (bFactory)
        preset.validatePresetForSave(saver);
    else
        StampAuthor(saver);
    // In these modes the sound has no preset file of its own, so the old location is dropped and
    // the data directory becomes that of the saver. This has to come before the file references
    // are made at the end.
    if (!bFile && eMode != kSaveModeHostFile) {
        preset.PrsetLoc.clear();
        preset.DataLoc = saver.getDataDir();
    }
    // Relies on the order of the enum: modes after kSaveModeHostPatch keep the preset's name. A
    // name made from the time isn't taken over either. The lookup in the database below already
    // needs the right name.
    if (eMode <= kSaveModeHostPatch && !saver.isNameFromTime())
        preset.Name = saver.getSaveName();
    header.author = bFactory ? "Quillon" : preset.Author;
    header.presetId = uint32_t(preset.PresetId);
    if (const std::shared_ptr<QuasarPresetDatabase> pDatabase = DatabaseOf(preset)) {
        if (bFile)
            header.presetId = RegisterFile(*pDatabase, preset, saver.getPresetPath());
        else {
            // Carries the stars into the lookup and back out of it. If the database doesn't find
            // the preset, both the header and the preset get the number 0.
            int iStars = preset.Stars;
            if (!pDatabase->lookupPreset(header.presetId, preset.Name, preset.Comments, iStars, preset.presetTags,
                                         preset.presetAttributes))
                preset.PresetId = int(header.presetId = 0);
            preset.Stars = iStars;
            header.searchAttributes = pDatabase->searchAttributesToText(preset.searchAttributes);
        }
        header.attributes = pDatabase->attributesToText(preset.presetAttributes);
        if (!bFactory)
            header.tags = pDatabase->tagsToText(preset.presetTags);
        if (!bFile)
            header.searchColumns = pDatabase->attributesToText(preset.searchColumns);
    }
    header.name = preset.Name;
    header.quality = saver.getZPMMode() ? 0 : preset.Quality.Get();
    header.octaveKey = preset.RmOctKey;
    header.guiMode = preset.GuiMode;
    header.browse1 = preset.Browse1;
    header.browse2 = preset.Browse2;
    // For a preset file, the sort order, search text and both locations stay as they were in the
    // header passed in.
    if (bFile)
        return;
    header.sort = preset.PrstSrt;
    header.searchText = preset.SrchText;
    header.dataLocation = QuasarSystemFeatures::savedFileReference(preset.DataLoc, false);
    header.presetLocation = QuasarSystemFeatures::savedFileReference(preset.PrsetLoc, false);
}

// --- Loading

void applyHeader(PresetLoad& load)
{
    QuasarLoadManager& loader = load.loader;
    QuasarPreset& preset = loader.getPreset();
    PresetHeader const& header = load.header;
    // Texts of version 0 give an empty name, whatever the header holds.
    preset.Name = load.version >= 1 ? header.name : "";
    // For a preset file loaded in the ordinary way, the name of the file wins over the one inside,
    // so a file renamed on disk shows its new name. Instances and randomizers keep the name from
    // the text.
    if (loader.getMode() == kLoadModePresetFile && !loader.hasFlag(kLoadFlagInstance) &&
        !loader.hasFlag(kLoadFlagRandomizer))
        if (const std::string sFile = VXPathUtils::nameFromPath(loader.getDocumentPath()); !sFile.empty())
            preset.Name = sFile;
    preset.Author = header.author.empty() ? kNoAuthor : header.author;
    preset.PresetId = int(header.presetId);
    preset.DataLoc = header.dataLocation;
    preset.PrsetLoc = header.presetLocation;
    if (load.version >= 156 && load.version != 157 &&
        (loader.getMode() == kLoadModeHostProject || loader.hasFlag(kLoadFlagInstance))) {
        preset.Browse1 = header.browse1;
        preset.Browse2 = header.browse2;
        preset.GuiMode = header.guiMode;
    }
    if (load.version >= 159 && loader.hasFlag(kLoadFlagInstance))
        preset.RmOctKey = header.octaveKey;

    // The instance keeps its quality, unless it is restored
    if (loader.hasFlag(kLoadFlagRandomizer) || !(load.restoresInstance || loader.hasFlag(kLoadFlagInstance)))
        return;
    // Texts without the mobile mode count their levels from 0 to 3, one below today's. They are
    // clamped to 3 first and then moved up: an old 0 becomes 1, an old 3 or 7 becomes 4. In newer
    // texts 3 stays 3. A mobile host gets 0 in any case.
    const bool bOldLevels = !loader.getSummary().has(QuasarPresetSummary::kMobileQualityMode);
    preset.Quality = preset.m_bMobileHost ? 0 : std::clamp(header.quality, 0, 4 - bOldLevels) + bOldLevels;
}

// Must follow applyHeader, since the name, author, location and number of the preset are used
// here.
void tellDatabase(PresetLoad& load)
{
    QuasarLoadManager& loader = load.loader;
    QuasarPreset& preset = loader.getPreset();
    PresetHeader const& header = load.header;
    // Set before the database is looked for, because the preset needs it even without one.
    preset.textPairs = loader.getSummary().categories;
    const std::shared_ptr<QuasarPresetDatabase> pDatabase = DatabaseOf(preset);
    if (!pDatabase)
        return;
    std::string const& sPath = loader.getDocumentPath();
    const bool bFile = loader.getMode() == kLoadModePresetFile;
    pDatabase->attributesFromText(header.attributes, preset.presetAttributes, false);
    pDatabase->adjustAttributes(preset.presetAttributes, true);
    pDatabase->tagsFromText(header.tags, preset.presetTags);
    // Only a project brings back the search of the browser. Other loads leave the user's present
    // search alone.
    if (loader.getMode() == kLoadModeHostProject) {
        pDatabase->searchAttributesFromText(header.searchAttributes, preset.searchAttributes);
        pDatabase->attributesFromText(header.searchColumns, preset.searchColumns, true);
        preset.SrchText = header.searchText;
        preset.PrstSrt = header.sort;
    }
    pDatabase->noteLoadedPreset(&preset, sPath, bFile);
    if (bFile) {
        // In these cases the sound doesn't count as the file it came from. It gets the number 0,
        // like one whose path the database doesn't contain.
        const bool bUnknown = loader.hasFlag(kLoadFlagRandomizer) ||
                              (loader.hasFlag(kLoadFlagFromHost) && loader.hasFlag(kLoadFlagInstance));
        if (!bUnknown && pDatabase->containsPath(preset.getShellInterface()->getSystemFeatures(), sPath))
            pDatabase->noteLoadedFromFile(&preset, sPath, loader.getSummary());
        else
            preset.PresetId = 0;
        return;
    }
    pDatabase->noteLoadedWithoutFile(&preset);
    // The location is made up from name and author if the text had none. It must be set before the
    // registration below, which stores it.
    if (preset.PrsetLoc.empty())
        preset.PrsetLoc = pDatabase->makePresetLocation(preset.Name, preset.Author);
    if (!preset.PresetId) {
        pDatabase->adjustAttributes(preset.presetAttributes, false);
        pDatabase->registerPreset(preset.getShellInterface(), loader.getSummary(), preset.PrsetLoc,
                                  preset.presetAttributes, preset.presetTags);
    }
}
}

/*
 * Supplies the texts, order, visibility and enabled state of the sampler's menus, and translates
 * between menu positions and stored values. Ids are looked up by range in small constant tables;
 * ids that the text tables don't cover go to QuasarPreset. One item index runs through
 * getParamItemValues, isParamItemVisible and isParamItemEnabled, so hidden items still occupy a
 * place in the list. Building the list for kQASelectSource also writes item numbers into
 * m_avTargets, which getTargetIndexForModSource searches, so that list has to be fetched before
 * one of its items can be resolved to a target.
 */
#include "platform/FileRef.h"
#include "platform/Paths.h"
#include "quasar/AudioInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/StringTables.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/sampleinstrument/QuickParams.h"
#include "quasar/sampleinstrument/SampleQuasarPreset.h"
#include <algorithm>
#include <iterator>

// Menus. Some offer only part of the values that can be stored, in an order of their own
namespace QuasarSharedLib2 {

// clang-format off
static constexpr char const* kSynthModes[] = { "Granular", "Additive", "Spectral" };
static constexpr char const* kAdditiveEffects[] = {
    "Harmonic", "Pulse/Saw", "Partials", "Partials Lock", "Formant", "Formant Synth", "Pitch Beating", "Pitch Stretch",
    "Pitch Shift", "Autopan", "EQ", "Stereo Spread" };
static constexpr char const* kSpectralEffects[] = {
    "Formant", "Formant Synthesized", "Low/High Cut", "Bloom", "Blur", "Cloud", "Freq Stretch", "Gate", "Metalize",
    "Noise", "Noise Freq Stretch" };
static constexpr char const* kGranularEffects[] = { "Classic" };
static constexpr char const* kPlayModes[] = { "Classic", "Scrub", "Loop", "Bow", "Arp" };
static constexpr char const* kSnaps[] = { "Auto", "Off", "Transients", "Beat", "Fixed" };
// The index is the number kept in quick.ModSource and has to match kModulators in setModSource and
// the results of modSourceOfSlot: 7 is the mod wheel in all three. The dashes at 2, 8 and 12 are
// separators that take up an index too, so inserting or removing a text shifts the modulators
// after it.
static constexpr char const* kModSources[] = {
    "None", "Waveform Y", "-", "Velocity", "Key Follow", "Aftertouch", "Pitch Bend", "Mod Wheel", "-", "Held",
    "Flip Flop", "Random", "-", "Amp Envelope", "Mod Envelope", "LFO:LFO Sine 1", "LFO:LFO Sine 1/2",
    "LFO:LFO Sine 1/4", "LFO:LFO Sine 1/8", "LFO:LFO Sine 1/16", "LFO:LFO Random Glide 1", "MIDI:Ctrl A", "MIDI:Ctrl B",
    "MIDI:Ctrl C", "MIDI:Ctrl D" };
static constexpr char const* kRecordTriggers[] = { "Note", "Note+Touch" };
static constexpr char const* kRecordModes[] = { "Touch", "Trim" };
static constexpr char const* kLoopSmooths[] = { "0", "1/32", "1/16", "1/8", "1/4", "1/2", "1" };
static constexpr char const* kPitchLocks[] = { "Off", "One Note", "One Note & Octaves", "Fifths & Octaves" };
static constexpr char const* kSampleCommands[] = {
    "-", "Show in Trovel", "Clear History", "Load Audio...", "Export Audio...", "" };
static constexpr char const* kViewModes[] = { "Play", "Motion", "Trim" };
// clang-format on

struct QuickMenu
{
    // Inclusive range of parameter ids that share the texts; a single parameter is given as the
    // same id twice.
    int first, last;
    char const* const* texts;
    int count;
};
// N is deduced from the array, so a text added to a table raises the count without another edit.
template <int N> constexpr QuickMenu Menu(int iFirst, int iLast, char const* const (&aTexts)[N])
{
    return { iFirst, iLast, aTexts, N };
}
static constexpr QuickMenu kMenus[] = {
    Menu(kQAS1SynthMode, kQAS4SynthMode, kSynthModes),
    Menu(kQAS1SynthModeAdd, kQAS4SynthModeAdd, kAdditiveEffects),
    Menu(kQAS1SynthModeSpec, kQAS4SynthModeSpec, kSpectralEffects),
    Menu(kQAS1SynthModeGran, kQAS4SynthModeGran, kGranularEffects),
    Menu(kQAPlayMode, kQAPlayMode, kPlayModes),
    Menu(kQAHorizontalSnap, kQAHorizontalSnap, kSnaps),
    Menu(kQAModSource1, kQAModSource4, kModSources),
    Menu(kQARecordTrigger, kQARecordTrigger, kRecordTriggers),
    Menu(kQARecordMode, kQARecordMode, kRecordModes),
    Menu(kQALoopSmooth, kQALoopSmooth, kLoopSmooths),
    Menu(kQAPitchLock, kQAPitchLock, kPitchLocks),
    Menu(kQASampleCommands, kQASampleCommands, kSampleCommands),
    Menu(kQAViewMode, kQAViewMode, kViewModes),
};

// The first range that holds the id wins. The result counts the storable values, not the positions
// offered: 12 for the additive effects, although their menu has 5.
int SampleQuasarPreset::getParamStringTable(QuasarParamID id, char const* const** ppTable)
{
    for (QuickMenu const& menu : kMenus)
        if (In(id, menu.first, menu.last)) {
            *ppTable = menu.texts;
            return menu.count;
        }
    return QuasarPreset::getParamStringTable(id, ppTable);
}

// Values by position
struct MenuOrder
{
    int first, last, count;
    int values[6];
};
// The values are indices into the texts of the same parameter. For the play mode, position 1 is
// kQuickLoop and position 2 is kQuickScrub, while the texts list Scrub before Loop.
static constexpr MenuOrder kOrders[] = {
    { kQAS1SynthModeAdd,
      kQAS4SynthModeAdd,
      5,
      { kQuickHarmonic, kQuickPartialsLock, kQuickPartials, kQuickAddFormant, kQuickAddFormantSynth } },
    { kQAS1SynthModeSpec,
      kQAS4SynthModeSpec,
      6,
      { kQuickSpecFormant, kQuickLowHighCut, kQuickBlur, kQuickCloud, kQuickMetalize, kQuickNoise } },
    { kQAPlayMode, kQAPlayMode, 5, { kQuickClassic, kQuickLoop, kQuickScrub, kQuickBow, kQuickArp } },
};

static MenuOrder const* OrderOf(int id)
{
    for (MenuOrder const& order : kOrders)
        if (In(id, order.first, order.last))
            return &order;
    return nullptr;
}

// Without an order, or with a position outside it, the position comes back unchanged. For the
// additive effects, position 4 gives kQuickAddFormantSynth and position 5 stays 5.
int SampleQuasarPreset::mapParamPosToVal(QuasarParamID id, int iPosition)
{
    MenuOrder const* const p = OrderOf(id);
    return p && iPosition >= 0 && iPosition < p->count ? p->values[iPosition] : iPosition;
}

int SampleQuasarPreset::mapParamValToPos(QuasarParamID id, int iValue)
{
    MenuOrder const* const p = OrderOf(id);
    // Without an order pValue is null, so the next line has to test p before it forms p->values. A
    // stored value that the order leaves out is returned as it is.
    int const* const pValue = p ? std::find(p->values, p->values + p->count, iValue) : nullptr;
    return p && pValue != p->values + p->count ? int(pValue - p->values) : iValue;
}

// Twenty of the filters' types; visible: the menu shows it
static constexpr struct
{
    int type;
    bool visible = false;
} kFilterTypes[] = { { 3, true },  { 0 },  { 1, true },  { 2 },        { 4, true },  { 5, true }, { 6, true },
                     { 12 },       { 13 }, { 15, true }, { 16 },       { 20 },       { 19 },      { 21 },
                     { 23, true }, { 25 }, { 27, true }, { 38, true }, { 31, true }, { 36 } };
static constexpr int kNumFilterTypes = int(std::size(kFilterTypes));
static bool IsFilterType(int id) { return In(id, kQAS1FilterType, kQAFilterType); }

// Clamped, so a position outside the table still gives a type: -1 gives type 3, the first entry,
// and 25 gives type 36, the last.
int SampleQuasarPreset::quickFilterType(int iPosition)
{
    return kFilterTypes[std::clamp(iPosition, 0, kNumFilterTypes - 1)].type;
}

// Hidden types count too, so type 15 gives position 9. -1 means that the type isn't one of the
// twenty.
int SampleQuasarPreset::quickFilterPosition(int iType)
{
    for (int i = 0; i < kNumFilterTypes; ++i)
        if (kFilterTypes[i].type == iType)
            return i;
    return -1;
}

// The recordings in the history
static std::vector<std::string> HistoryNames(SampleQuasarPreset& preset)
{
    std::vector<CFileRef> vFiles;
    preset.getShellInterface()->getImportHistory(vFiles);
    std::vector<std::string> vNames;
    for (CFileRef const& file : vFiles)
        vNames.push_back(VXPathUtils::lastPathComponent(file.GetPath()));
    return vNames;
}

void SampleQuasarPreset::getParamItemValues(QuasarParamID id, std::vector<std::string>& vItems)
{
    // Several branches below append, so leftovers would shift the item numbers.
    vItems.clear();
    if (IsFilterType(id)) {
        int iCount;
        char const* const* const ppTypes = getStringTable(kStringsFilterTypes, iCount);
        // Hidden types are listed as well, which keeps an item's index equal to its position in
        // kFilterTypes; isParamItemVisible takes them out of sight.
        for (auto const& item : kFilterTypes)
            vItems.push_back(ppTypes[item.type]);
        return;
    }
    if (MenuOrder const* const p = OrderOf(id)) {
        char const* const* ppTexts;
        getParamStringTable(id, &ppTexts);
        for (int i = 0; i < p->count; ++i)
            vItems.push_back(ppTexts[p->values[i]]);
        return;
    }
    if (id == kQACurrentTarget) {
        for (int t = 0; t < kNumTargets; ++t) {
            // Position 14 belongs to source 2 and is listed under "Source C:". The main filter's
            // targets have no source and come under "Global:".
            const int iSource = getSourceForTarget(t);
            vItems.push_back(
                (iSource < 0 ? std::string("Global:") : std::string("Source ") + char('A' + iSource) + ":") +
                getParamName(getModulationTargets()[t], true, false, iSource < 0));
        }
        return;
    }
    if (id == kQACurrentSample) {
        vItems = HistoryNames(*this);
        // An empty history still gives one line, the loaded sample's name or a notice.
        // getValueCount counts recordings alone and returns 0 in that case.
        if (vItems.empty()) {
            const std::string sSample = VXPathUtils::lastPathComponent(getZoneSourceSampleFilename(0, 0));
            vItems.push_back(sSample.empty() ? "No audio file loaded" : sSample);
        }
        return;
    }
    if (id == kQASelectSource) { // all targets that are modulated, by modulator
        // Starts at 1, as "None" modulates nothing. With the modulators in the outer loop, the
        // targets of one modulator stand together in the menu.
        for (int iModulator = 1; iModulator < int(std::size(kModSources)); ++iModulator)
            for (int t = 0; t < kNumTargets; ++t) {
                // Positions 8 to 11 are the kXyPad1x family. With the arp, the controls of the
                // last three sources are left out and the first remains.
                if (quick.PlayMode == kQuickArp && In(t, 9, 11))
                    continue;
                for (auto& [iFrom, iItem] : m_avTargets[t])
                    if (iFrom == iModulator) {
                        // The number is the place that the text is about to take, so it has to be
                        // read before push_back. With three items listed, this one gets 3, and
                        // choosing item 3 later leads back to target t.
                        iItem = int(vItems.size());
                        vItems.push_back(std::string(kModSources[iModulator]) + ":" +
                                         getParamName(getModulationTargets()[t], true, false, true));
                    }
            }
        return;
    }
    QuasarPreset::getParamItemValues(id, vItems);
    if (In(id, kQAModSource1, kQAModSource4)) {
        // Item 1 is overwritten in place, so the base class must have filled the list by now. The
        // new text fits isParamItemEnabled, which offers the item for the main filter only while
        // source 0 is current.
        const int idSelected = quick.SelectedParamID;
        if (idSelected == kF1Cut || idSelected == kF1Res ||
            (isPlayModeControl(idSelected) && quick.PlayMode == kQuickArp))
            vItems[1] = "Waveform Y A";
    }
}

int SampleQuasarPreset::getValueCount(QuasarParamID id)
{
    if (id != kQACurrentSample)
        return QuasarPreset::getValueCount(id);
    std::vector<CFileRef> vFiles;
    getShellInterface()->getImportHistory(vFiles);
    return int(vFiles.size());
}

bool SampleQuasarPreset::isParamItemVisible(QuasarParamID id, int iItem)
{
    if (IsFilterType(id))
        return iItem >= 0 && iItem < kNumFilterTypes && kFilterTypes[iItem].visible;
    // Both target menus are reduced to a target position. Other menus give -1 and their items stay
    // visible, as does an item number that no entry of m_avTargets carries.
    const int t = id == kQASelectSource ? getTargetIndexForModSource(iItem) : id == kQACurrentTarget ? iItem : -1;
    if (t < 0 || t >= kNumTargets)
        return true;
    const int iSource = getSourceForTarget(t), idTarget = getModulationTargets()[t];
    if (iSource >= 0 && !sources[iSource].On)
        return false;
    // In the target menu a synth parameter also has to resolve to a real parameter; kNoParam hides
    // it.
    return id != kQACurrentTarget || !In(idTarget, kQAS1SynthModeParam1, kQAS4SynthModeParam4) ||
           getParamIDFromSynthID(idTarget) != kNoParam;
}

bool SampleQuasarPreset::isParamItemEnabled(QuasarParamID id, int iItem)
{
    if (In(id, kQAModSource1, kQAModSource4) && iItem == 1) { // "Waveform Y"
        const int idSelected = quick.SelectedParamID;
        const bool bMainFilter = idSelected == kF1Cut || idSelected == kF1Res;
        // The main filter takes this modulator from source 0 only, so with SCur at 2 the item is
        // disabled. Play mode controls and positions don't accept it from any source.
        return !(bMainFilter && SCur != 0) && !isPlayModeControl(idSelected) && !In(idSelected, kAPos, kDPos);
    }
    // Item 3 is "Beat", which stays disabled while the tempo of source 0 is 0.
    if (id == kQAHorizontalSnap && iItem == 3)
        return sources[0].SSTempo != 0.0f;
    if (id == kQASampleCommands && iItem == 1)
        return !getZoneSourceSampleFilename(0, 0).empty();
    // "Clear History" needs at least two recordings; with exactly one it stays disabled.
    if (id == kQASampleCommands && iItem == 2)
        return getValueCount(kQACurrentSample) > 1;
    return QuasarPreset::isParamItemEnabled(id, iItem);
}

} // namespace QuasarSharedLib2

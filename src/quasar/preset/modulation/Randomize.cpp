/*
 * Builds a random sound in stages: clear the preset, load a random template, give the sources that
 * are on new shapes or samples, then vary the values and finally correct a few performance
 * controls. The order matters, since a template decides which sources, filters and effects are on,
 * and the later stages mostly vary only those. LoadTemplate may replace the category, and
 * everything after it uses the replacement. Files are chosen and imported before m_Mutex is taken
 * for the block of value changes, while m_GroupMutex and m_EditMutex are held from start to end.
 */
#include "platform/Folders.h"
#include "platform/Paths.h"
#include "quasar/PlayingThread.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/import/QuasarAudioFileImporter.h"
#include <algorithm>

// Makes a new sound at random, from templates and samples where there are some
namespace QuasarSharedLib2 {

typedef std::vector<VXDirEntry> TEntries;

// No extensions: lists the folders
static TEntries List(std::string const& sFolder, std::vector<std::string> const& vExtensions)
{
    TEntries v;
    const unsigned uKind = vExtensions.empty() ? VXDirEntry::kFolders : VXDirEntry::kFiles;
    // An empty path gives an empty list, so callers handle a folder that wasn't found like one
    // without files.
    if (!sFolder.empty())
        VXDirEntry::scanDirectory(sFolder, v, {}, {}, vExtensions, 1, 0,
                                  uKind | VXDirEntry::kWithExtension | VXDirEntry::kNoHidden);
    return v;
}

// The list must not be empty, which callers check first. The result refers into the list and must
// not outlive it.
static VXDirEntry const& Choose(QuasarPreset& preset, TEntries const& v)
{
    return v[size_t(preset.randomIndex(int(v.size())))];
}

// The category changes if there is no template of it
static void LoadTemplate(QuasarPreset& preset, std::string& sCategory)
{
    static constexpr char kTemplates[] = "Quasar/Libraries/PresetTemplates";
    QuasarShellInterface& shell = *preset.getShellInterface();
    std::string sFolder;
    shell.resolveResourcePath(VXPathUtils::addPathComponent(kTemplates, sCategory), sFolder, true, true);
    TEntries vTemplates = List(sFolder, { "qvr" });
    if (vTemplates.empty() && shell.resolveResourcePath(kTemplates, sFolder, true, false) == 0)
        if (const TEntries vCategories = List(sFolder, {}); !vCategories.empty()) {
            // sCategory belongs to the caller: the name, the choice of samples and the special
            // cases for "Loops" and "Arpeggiated" follow the category that was really used.
            VXDirEntry const& category = Choose(preset, vCategories);
            sCategory = category.name;
            vTemplates = List(category.fullPath, { "qvr" });
        }
    // Without any template, the preset stays as clear() left it.
    if (!vTemplates.empty())
        preset.load(Choose(preset, vTemplates).fullPath, true, nullptr);
}

static void ChooseShape(QuasarPreset& preset, QuasarParamID id)
{
    static constexpr char kShapes[] = "Quasar/Libraries/WaveOsc/Basic";
    std::string sFolder;
    if (preset.getShellInterface()->resolveResourcePath(kShapes, sFolder, false, false) != 0)
        return;
    // The parameter gets the path below kShapes, not the resolved one, so it doesn't contain the
    // place of the library on this machine.
    if (const TEntries vShapes = List(sFolder, { "raw" }); !vShapes.empty())
        preset.setParamString(id, VXPathUtils::addPathComponent(kShapes, Choose(preset, vShapes).name), false,
                              kSourceLibrary);
}

static void ImportSample(QuasarPreset& preset, int iSource, std::string const& sCategory)
{
    QuasarSystemFeatures const* const pSystem = preset.getShellInterface()->getSystemFeatures();
    // Without a sample library, the source keeps what it has.
    if (!pSystem || pSystem->directoryForFactoryContent(kContentSamples).empty())
        return;
    std::string const& sLibrary = pSystem->directoryForFactoryContent(kContentSamples);
    const auto samples = [&](std::string const& sFolder) { return List(sFolder, pSystem->m_audioFileExtensions); };
    const auto instruments = [&](std::string const& sFolder) { return List(sFolder, pSystem->m_corvexFileExtensions); };

    std::string sFolder = VXPathUtils::addPathComponent(sLibrary, sCategory == "Leads" ? "Synth" : sCategory);
    TEntries vFiles = samples(sFolder);
    // Fewer than two samples are no real choice, so the search moves on: to instruments in a
    // random subfolder, or, if there are no subfolders, to a random folder of the whole library
    // and, if that has no samples, to one a level deeper.
    if (vFiles.size() < 2) {
        vFiles.clear();
        if (const TEntries vFolders = List(sFolder, {}); !vFolders.empty()) {
            sFolder = Choose(preset, vFolders).fullPath;
            vFiles = instruments(sFolder);
        } else {
            sFolder = sLibrary;
            if (const TEntries vAll = List(sLibrary, {}); !vAll.empty()) {
                sFolder = Choose(preset, vAll).fullPath;
                vFiles = samples(sFolder);
                if (const TEntries vBelow = vFiles.empty() ? List(sFolder, {}) : TEntries(); !vBelow.empty()) {
                    sFolder = Choose(preset, vBelow).fullPath;
                    vFiles = instruments(sFolder);
                }
            }
        }
        // Last try: plain samples in the folder where the search ended, for instance a subfolder
        // without instruments.
        if (vFiles.empty())
            vFiles = samples(sFolder);
    }
    if (!vFiles.empty())
        importAudio(preset, iSource, Choose(preset, vFiles).fullPath);
}

// "Warm_Pad-01" and "Pads" become "Warm Pad Pad"
static std::string NameFor(QuasarPreset& preset, std::string const& sCategory, bool bArp)
{
    std::string sWord = bArp ? "Arp" : sCategory;
    // Takes off a single plural s only: "Pads" becomes "Pad", but "Bass" stays.
    if (const size_t u = sWord.size(); !bArp && u > 2 && sWord[u - 1] == 's' && sWord[u - 2] != 's')
        sWord.pop_back();
    const int iSource = preset.SCur;
    std::string sStem =
        VXPathUtils::nameFromPath(preset.getZoneSourceSampleFilename(iSource, preset.currentZones[iSource]));
    // A final digit is taken as the end of a suffix like "-01", so three characters go; the
    // minimum of four leaves at least one.
    if (size_t u = sStem.size(); u >= 4 && sStem[u - 1] >= '0' && sStem[u - 1] <= '9') {
        u -= 3;
        while (u > 0 && (sStem[u] & 0xC0) == 0x80) // not within a character
            --u;
        sStem.resize(u);
    }
    // Without a sample name, the source's wave shape gives the stem.
    if (sStem.empty())
        sStem = VXPathUtils::nameFromPath(preset.getParamString(kAAdShpe + iSource, -1, true));
    std::replace_if(
        sStem.begin(), sStem.end(), [](char c) { return c == '_' || c == '-'; }, ' ');
    return sStem + " " + sWord;
}

void QuasarPreset::randomize(std::string& sCategoryName)
{
    // No other edit comes in between. The engine is silent only while values are exchanged
    const std::lock_guard group(m_GroupMutex);
    // These two locks come before m_Mutex, which is taken and released several times further down.
    const std::lock_guard edit(m_EditMutex);
    std::string sCategory = sCategoryName;
    clear({ .m_bDefaultGroups = true, .m_bRefresh = true, .m_bQuality = true });
    LoadTemplate(*this, sCategory);
    const bool bArpeggiated = sCategory == "Arpeggiated";
    Author = QuasarSystemFeatures::artistName();

    for (int s = 0; s < kQuasarSources; ++s) {
        if (!sources[s].On)
            continue;
        if (sources[s].AdOn)
            ChooseShape(*this, kAAdShpe + s);
        if (sources[s].VAOn)
            ChooseShape(*this, kAVAShpe + s);
        if (sources[s].GrOn)
            ImportSample(*this, s, sCategory);
        randomizeSource(s);
    }
    // Read here because the steps at the end need to know whether the sound was arpeggiated before
    // kArpMode may change.
    const bool bArp = arps[arpIndex(ArpSourc)].Mod.m_fValue > 0.0f;
    Name = NameFor(*this, sCategory, bArp);

    {
        const std::lock_guard lock(m_Mutex);
        // randomizeMorph locks m_Mutex again, so the mutex has to allow nested locks in one
        // thread.
        randomizeMorph(sCategory);
        for (FilterSettings& filter : mainFilters)
            if (filter.On) {
                for (ControlSignal* p : { &filter.Cut, &filter.Res, &filter.Drive })
                    randomizeCS(*p, 0.2f);
                randomizeCS(filter.FxMix, 0.3f);
            }
        if (Porto.m_fValue > 0.0f)
            randomizeCS(Porto, 0.1f);
        for (int r = 0; r < kQuasarRacks; ++r) {
            // A slot that is off stays off, and one that is on stays on in about half of the
            // cases. uniform() comes first, so each slot draws a number; with bOn in front, later
            // draws would depend on which slots are on.
            for (TShared<bool>& bOn : SltOn[r])
                bOn = !(uniform() < 0.5f) && bOn;
            randomizeEffects(r);
        }
        for (int a = 0; a < kQuasarArps && bArp; ++a) {
            ArpSettings& arp = arps[arpIndex(a)];
            for (ControlSignal* p : { &arp.Mod, &arp.Oct, &arp.KVl })
                randomizeCS(*p, 0.3f);
        }

        // A short attack stays short
        const float fAttack = ahdsrs[0].Attck.m_fValue;
        for (int i = 0; i < AhdNum; ++i)
            randomizeAhdsr(i);
        // Brings back the first envelope's attack, which randomizeAhdsr may have changed: 0.05
        // returns, while 0.2 gives way to the random value.
        if (fAttack < 0.1f)
            ahdsrs[0].Attck.m_fValue = fAttack;
        for (int i = 0; i < LfoNum; ++i) {
            const float fRate = lfos[i].Rate.m_fValue;
            randomizeLfo(i);
            if (sCategory == "Loops") // in time with the loops
                lfos[i].Rate.m_fValue = fRate;
        }
        for (int i = 0; i < SeqNum; ++i)
            randomizeSeq(i);
        // One draw decides for all patterns and lanes together: in about three of ten cases all of
        // them change, otherwise none.
        if (uniform() <= 0.3f)
            for (int p = 0; p < kQuasarArpPatterns; ++p)
                for (int iLane = 0; iLane < 7; ++iLane)
                    randomizeArp(p, ArpStepModes(iLane));
    }
    autoAssignPerformControls(true, -1, false, false);
    // The low 16 bits are scaled to a mode: 0 gives 1 and 0x8000 gives 1 + 3 = 4. The product is
    // divided as an integer, so 7 comes up only when all 16 bits are set.
    if (bArpeggiated)
        setParamInt(kArpMode, 1 + int(6 * (nextRandom() & 0xFFFF) / 0xFFFF), true, kSourceLibrary);

    // The sound begins as it is meant: modulated, with a short attack, and arpeggiated only if it was before
    const auto set = [&](int iControl, float fValue) {
        const CStoreLock lock(m_Mutex);
        // Both are needed: with the current value alone, the next mix of the snapshots would
        // replace it.
        performValues[iControl].current = fValue;
        writeSnapshot(iControl, 0, fValue);
    };
    if (performValues[2].current < 0.5f)
        set(2, 0.5f);
    if (performValues[12].current > 0.5f)
        set(12, 0.5f);
    // The control is found by its label, since its index isn't fixed. This has to follow
    // autoAssignPerformControls, as do the two corrections above.
    for (int i = 0; i < 8; ++i)
        if (!bArp && labels[i] == "Arp Mode")
            set(i, 0.0f);
    if (QuasarShellInterface* pShell = getShellInterface(); !pShell->isValueBroadcastSuppressed())
        pShell->requestParameterListRefresh();
}

} // namespace QuasarSharedLib2

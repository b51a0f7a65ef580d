// Waves, windows and tables from the library: how parameters that name one load it, and where the engine finds it.
// Waves, windows and formants are read before the preset's mutex is locked for the exchange.
#include "platform/FileTools.h"
#include "platform/Paths.h"
#include "quasar/AudioInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include "quasar/preset/text/ShapeData.h"
#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>

using QuasarAudioLib2::SynthWaveform;

namespace QuasarSharedLib2 {

static bool Resolve(QuasarShellInterface* pShell, std::string const& sName, std::string& sPath)
{
    return pShell->resolveResourcePath(sName, sPath, false, false) == 0;
}

// Empty: there is no such file, or it can't be read
template <class TLoad>
static AudioAssetRef LoadShape(QuasarShellInterface* pShell, std::string const& sName, TLoad const& load)
{
    // A shell without an asset manager is treated like a missing file: the reference is empty, and
    // the loaders below keep the wave they have.
    AudioAssetManager* pAssets = pShell->getAudioAssetManager();
    std::string sPath;
    return pAssets && Resolve(pShell, sName, sPath) ? load(*pAssets, sPath) : AudioAssetRef();
}

// Reads numbers that are separated by white space into pValues, up to iMaxCount. Entries beyond
// the last number keep what the caller put there, so callers fill the array first. True means that
// the file could be read, even if it held fewer numbers or none.
bool QuasarPreset::loadCsv(std::string const& sPath, float* pValues, int iMaxCount)
{
    std::string sResolved, sContent;
    if (!VXFSUtils::resolvePath(sPath, sResolved, false, true, true, 2))
        sResolved = sPath;
    if (!ReadFileContent(sResolved, sContent))
        return false;
    char const *p = sContent.data(), *pEnd = p + sContent.size();
    for (int i = 0; i < iMaxCount; ++i) {
        // isspace is undefined for negative values, which a byte above 127 may have as a char,
        // hence the cast.
        while (p < pEnd && std::isspace(static_cast<unsigned char>(*p)))
            ++p;
        float f;
        const auto [pNext, error] = std::from_chars(p, pEnd, f);
        // from_chars also accepts inf and nan, which must not get into a table. With "0.5 1 x 2"
        // the first two values are stored and the loop ends at x.
        if (error != std::errc() || !std::isfinite(f)) // the rest isn't numbers
            break;
        pValues[i] = f;
        p = pNext;
    }
    return true;
}

// ---- Waves

bool QuasarPreset::loadAdditiveShape(int iSource, std::string const& sPath)
{
    AudioAssetRef shape = LoadShape(getShellInterface(), sPath, [](AudioAssetManager& assets, std::string const& s) {
        return assets.getSynthWaveformAsset(s);
    });
    const std::lock_guard lock(m_Mutex);
    // Cleared even if the wave isn't found; LoadShapes puts the flag back when the call comes from
    // loading a source's text.
    LegAdGai = false;
    // The name is kept even without its file, so a text that is saved later still has it, while
    // the wave before stays in use.
    sources[iSource].AdShpe = sPath;
    if (!shape)
        return false;
    // After the swap the old wave hangs on shape, which was declared before the lock and so is
    // released after the mutex. A plain assignment could free the wave while others wait for the
    // lock.
    std::swap(m_pShapes->m_aSources[iSource].m_AdditiveShape, shape);
    sources[iSource].additiveShapeIsSine = VXPathUtils::nameFromPath(sPath) == "Sine";
    return true;
}

bool QuasarPreset::loadVAShape(int iSource, std::string const& sPath)
{
    AudioAssetRef shape = LoadShape(getShellInterface(), sPath, [](AudioAssetManager& assets, std::string const& s) {
        return assets.getSynthWaveformAsset(s);
    });
    const std::lock_guard lock(m_Mutex);
    sources[iSource].VAShpe = sPath;
    if (!shape)
        return false;
    std::swap(m_pShapes->m_aSources[iSource].m_VAShape, shape);
    return true;
}

bool QuasarPreset::loadNoiseShape(int iSource, std::string const& sPath)
{
    QuasarAudioInterface* pAudio = getShellInterface()->getAudio();
    const float fRate = pAudio ? pAudio->getSampleRate() : getShellInterface()->getSampleRate();
    AudioAssetRef shape = LoadShape(getShellInterface(), sPath, [&](AudioAssetManager& assets, std::string const& s) {
        return assets.getNoiseSampleAsset(s, fRate);
    });
    const std::lock_guard lock(m_Mutex);
    sources[iSource].NsShpe = sPath;
    if (!shape)
        return false;
    std::swap(m_pShapes->m_aSources[iSource].m_Noise, shape);
    return true;
}

// Asks for each named noise again, at the sample rate of now.
void QuasarPreset::resampleNoiseShapes()
{
    for (int s = 0; s < kQuasarSources; ++s)
        if (const std::string sName = sources[s].NsShpe; !sName.empty())
            loadNoiseShape(s, sName);
}

static AudioAssetRef LoadLfoShape(QuasarShellInterface* pShell, std::string const& sPath)
{
    return LoadShape(pShell, sPath,
                     [](AudioAssetManager& assets, std::string const& s) { return assets.getLFOWaveformAsset(s); });
}

bool QuasarPreset::loadLfoShape(int iLfo, std::string const& sPath, float& fPeak)
{
    fPeak = 0.0f;
    AudioAssetRef shape = LoadLfoShape(getShellInterface(), sPath);
    const std::lock_guard lock(m_Mutex);
    LfoSettings& lfo = lfos[iLfo];
    // Has to come before shapePath is overwritten: the two flags belong to the old path and
    // survive only when the same one is loaded again.
    if (!VXPathUtils::comparePaths(sPath, lfo.shapePath))
        lfo.LegRG = lfo.LegRGS = false;
    lfo.shapePath = sPath;
    if (!shape)
        return false;
    fPeak = setLfoShape(iLfo, shape);
    return true;
}

// Changes nothing in the preset. The sine stands in for a wave that can't be loaded, but the
// result is still empty if that fails as well.
AudioAssetRef QuasarPreset::findLfoShape(std::string const& sPath)
{
    AudioAssetRef shape = LoadLfoShape(getShellInterface(), sPath);
    return shape ? shape : LoadLfoShape(getShellInterface(), "Quasar/Libraries/WaveLfo/Basic/Sine.raw");
}

// Takes no lock: loadLfoShape calls it with the mutex held and the new path in place. The mode
// follows that path even without a wave; then the old wave stays and the result is 0.
float QuasarPreset::setLfoShape(int iLfo, AudioAssetRef& shape)
{
    lfos[iLfo].shapeMode = computeLfoShapeMode(iLfo);
    if (!shape)
        return 0.0f;
    std::swap(m_pShapes->m_aLfoShapes[iLfo], shape);
    // The larger distance from zero counts: limits of -0.9 and 0.4 give 0.9.
    float const* pLimits = getLfoWaveform(iLfo)->getMinMax(0);
    return std::max(std::abs(pLimits[0]), std::abs(pLimits[1]));
}

// The bare name of the file decides. Random Glide has three modes, and LegRG wins if LegRGS is set
// too; a name other than the two random ones means that the wave is used as a table.
int QuasarPreset::computeLfoShapeMode(int iLfo)
{
    LfoSettings const& lfo = lfos[iLfo];
    const std::string sName = VXPathUtils::nameFromPath(lfo.shapePath);
    if (sName == "Random Glide")
        return lfo.LegRG ? kLfoRandomGlideFree : lfo.LegRGS ? kLfoRandomGlideRestart : kLfoRandomGlide;
    return sName == "Random Hold" ? kLfoRandomHold : kLfoTable;
}

static SynthWaveform* WaveformOf(AudioAssetRef const& asset) { return asset ? asset->getWaveform() : nullptr; }

SynthWaveform* QuasarPreset::getAdditiveShapeWaveform(int iSource)
{
    return WaveformOf(m_pShapes->m_aSources[iSource].m_AdditiveShape);
}

SynthWaveform* QuasarPreset::getVAWaveform(int iSource) { return WaveformOf(m_pShapes->m_aSources[iSource].m_VAShape); }

SynthWaveform* QuasarPreset::getLfoWaveform(int iLfo) { return WaveformOf(m_pShapes->m_aLfoShapes[iLfo]); }

// The last channel serves as the right one, so a mono noise gives the same pointer twice. Fewer
// than two samples count as no noise: null pointers and 0 frames.
void QuasarPreset::getVANoise(int iSource, float*& pLeft, float*& pRight, int& iFrames)
{
    AudioAssetRef const& asset = m_pShapes->m_aSources[iSource].m_Noise;
    auto* pSound = asset ? asset->getSound() : nullptr;
    const bool bThere = pSound && pSound->getNumSamples() >= 2;
    pLeft = bThere ? pSound->getSamples(0) : nullptr;
    pRight = bThere ? pSound->getSamples(pSound->getNumChannels() - 1) : nullptr;
    // One less than there are: with 48000 samples it is 47999, and a reader at frame i can also
    // take frame i + 1 to interpolate.
    iFrames = bThere ? pSound->getNumSamples() - 1 : 0;
}

// ---- Windows and formants

bool QuasarPreset::loadGranularWindow(int iSource, std::string const& sPath)
{
    float aNew[ShapeData::kWindow];
    std::copy_n(getGranularParams(iSource), ShapeData::kWindow, aNew); // a short file leaves the rest
    std::string sFile;
    if (sPath.empty() || !Resolve(getShellInterface(), sPath, sFile) || !loadCsv(sFile, aNew, ShapeData::kWindow))
        return false;
    const std::lock_guard lock(m_Mutex);
    // The index turns first, so that getGranularParams below gives the buffer that wasn't in use:
    // from 0 the new window goes to buffer 1, the next one back to buffer 0. Copying before the
    // turn would change the window under notes that sound with it.
    m_pShapes->m_aSources[iSource].m_iWindow ^= 1;
    std::copy_n(aNew, ShapeData::kWindow, getGranularParams(iSource));
    sources[iSource].GrWind = sPath;
    return true;
}

// "Off" gives a flat table of ones. A file that can't be found leaves the table as it is but keeps
// the name, and still returns true; one that is found but can't be read gives ones, the name "Off"
// and false.
bool QuasarPreset::loadFormantShape(int iSource, int iShape, std::string const& sPath)
{
    float(&aTable)[ShapeData::kFormant] = m_pShapes->m_aSources[iSource].m_aFormants[iShape];
    float aNew[ShapeData::kFormant];
    std::copy_n(aTable, ShapeData::kFormant, aNew);
    std::string sFile;
    const bool bOff = sPath == "Off", bFound = !bOff && Resolve(getShellInterface(), sPath, sFile),
               bFailed = bFound && !loadCsv(sFile, aNew, ShapeData::kFormant);
    if (bOff || bFailed)
        std::fill_n(aNew, ShapeData::kFormant, 1.0f);
    const std::lock_guard lock(m_Mutex);
    std::copy_n(aNew, ShapeData::kFormant, aTable);
    sources[iSource].FmtSS[iShape] = bFailed ? "Off" : sPath;
    return !bFailed;
}

float* QuasarPreset::getGranularParams(int iSource)
{
    ShapeData::Source& source = m_pShapes->m_aSources[iSource];
    return source.m_aaWindows[source.m_iWindow];
}

float* QuasarPreset::getFormantCurve(int iSource, int iCurve)
{
    return m_pShapes->m_aSources[iSource].m_aFormants[iCurve];
}

// ---- Volumes of partials and bins: a modulation map, or the table that old presets had in its place

// "Fmt 1" to "Fmt 32"; -1: something else
static int ModMapOf(std::string const& sText)
{
    char acWord[10];
    int i;
    if (sText.size() >= 10 || std::sscanf(sText.c_str(), "%9s %d", acWord, &i) != 2 || std::string(acWord) != "Fmt")
        return -1;
    // Texts count from 1, the array from 0: "Fmt 3" gives 2, and "Fmt 0" gives -1.
    return i >= 1 && i <= kQuasarModMaps ? i - 1 : -1;
}

Envelope* QuasarPreset::getAdditiveEnvelope(int iSource) { return m_pShapes->m_aSources[iSource].m_pAdditiveCurve; }

Envelope* QuasarPreset::getSpectralEnvelope(int iSource) { return m_pShapes->m_aSources[iSource].m_pSpectralCurve; }

void QuasarPreset::setSpectralFormantModmap(int iModMap)
{
    const std::lock_guard lock(m_Mutex);
    m_pShapes->m_aSources[SCur].m_pSpectralCurve = &modMapCurves[iModMap];
    sources[SCur].SpAmpS = "Fmt " + std::to_string(iModMap + 1);
}

void QuasarPreset::setAdditiveFormantModmap(int iModMap)
{
    const std::lock_guard lock(m_Mutex);
    m_pShapes->m_aSources[SCur].m_pAdditiveCurve = &modMapCurves[iModMap];
    sources[SCur].AdAmpS = "Fmt " + std::to_string(iModMap + 1);
}

// Takes "Off" or a modulation map; other text changes nothing and returns false, upon which
// LoadShapes clears the name.
bool QuasarPreset::loadSpectralAmpOption(int iSource, std::string const& sPath)
{
    const int iModMap = ModMapOf(sPath);
    if (iModMap < 0 && sPath != "Off")
        return false;
    const std::lock_guard lock(m_Mutex);
    m_pShapes->m_aSources[iSource].m_pSpectralCurve = iModMap < 0 ? nullptr : &modMapCurves[iModMap];
    sources[iSource].SpAmpS = sPath;
    return true;
}

// Old presets chose a table of levels, pitches or pans. Today that is an effect, and one of its parameters takes the
// place of the old control.
struct OldTable
{
    char const* m_pName;
    AdditiveEffectType m_eType;
    int m_iParam; // of the source's twelve
};

// The result points into the list's array, which is why the callers keep their tables static: an
// array made for the call would be gone before the result is used.
static OldTable const* Find(std::initializer_list<OldTable> tables, std::string const& sText)
{
    for (OldTable const& table : tables)
        if (sText.find(table.m_pName) != std::string::npos)
            return &table;
    return nullptr;
}

// True only for a modulation map. An old table or other text drops the map, turns effect 0 on and
// returns false.
bool QuasarPreset::loadAdditiveAmpOption(int iSource, std::string const& sPath)
{
    // Four of the tables became one effect and differ in the parameter that takes the old control:
    // Fundamental 0, Octaves 1, OddEven 2, Fifths 3.
    static constexpr std::initializer_list<OldTable> kTables = {
        { "Brightness.csv", kAdditiveAmpBright, 0 }, { "Fifths.csv", kAdditiveAmpHarmonic, 3 },
        { "FiveMul.csv", kAdditiveAmp5Mul, 0 },      { "Fundamental.csv", kAdditiveAmpHarmonic, 0 },
        { "Octaves.csv", kAdditiveAmpHarmonic, 1 },  { "OddEven.csv", kAdditiveAmpHarmonic, 2 },
    };
    const std::lock_guard lock(m_Mutex);
    SourceSettings& source = sources[iSource];
    if (const int iModMap = ModMapOf(sPath); iModMap >= 0) {
        m_pShapes->m_aSources[iSource].m_pAdditiveCurve = &modMapCurves[iModMap];
        source.AdAmpS = sPath;
        return true;
    }
    if (OldTable const* p = Find(kTables, sPath)) {
        setAdditiveEffectType(iSource, 0, p->m_eType, false);
        copySignal(source.AdEP[p->m_iParam], source.AdAmp);
    }
    m_pShapes->m_aSources[iSource].m_pAdditiveCurve = nullptr;
    if (ModMapOf(source.AdAmpS) >= 0) // or the map comes back with the song
        source.AdAmpS = getParameterInfoRecord(kAAdAmpS)->defaultValue.m_p;
    source.AdEOn[0] = true;
    return false;
}

// The tables share parameter 4 and differ in the type that effect 1 gets. Without a match the type
// stays, but the effect is turned on and the result is true as well.
bool QuasarPreset::loadAdditivePitchOption(int iSource, std::string const& sPath)
{
    static constexpr std::initializer_list<OldTable> kTables = {
        { "1245-1346.csv", kAdditiveDiss1245, 4 },
        { "Dbl-Odds.csv", kAdditiveDissDblOdd, 4 },
        { "Harmonic.csv", kAdditiveDissHarm, 4 },
        { "Unison.csv", kAdditiveDissUnison, 4 },
    };
    const std::lock_guard lock(m_Mutex);
    SourceSettings& source = sources[iSource];
    if (OldTable const* p = Find(kTables, sPath)) {
        setAdditiveEffectType(iSource, 1, p->m_eType, false);
        copySignal(source.AdEP[p->m_iParam], source.AdPtch);
    }
    source.AdEOn[1] = true;
    return true;
}

// As for pitches, with effect 2 and parameter 8.
bool QuasarPreset::loadAdditivePanOption(int iSource, std::string const& sPath)
{
    static constexpr std::initializer_list<OldTable> kTables = {
        { "Brightness.csv", kAdditiveEffBright, 8 },
        { "OddEven.csv", kAdditiveEffOddEven, 8 },
        { "Unison.csv", kAdditiveEffUnison, 8 },
    };
    const std::lock_guard lock(m_Mutex);
    SourceSettings& source = sources[iSource];
    if (OldTable const* p = Find(kTables, sPath)) {
        setAdditiveEffectType(iSource, 2, p->m_eType, false);
        copySignal(source.AdEP[p->m_iParam], source.AdPan);
    }
    source.AdEOn[2] = true;
    return true;
}

// ---- Tables of the effects on partials, and of the analog element's voices

bool QuasarPreset::loadAdditiveOption(std::string const& sResource, float (*pTable)[600])
{
    std::string sPath;
    // The second row is in a file beside the first with a 2 at the end of its name, such as
    // Fifths.csv and Fifths.csv2. It isn't tried if the first can't be read.
    return Resolve(getShellInterface(), sResource, sPath) && loadCsv(sPath, pTable[0], 600) &&
           loadCsv(sPath + "2", pTable[1], 600);
}

// A table's place in the list is its index for those who call the getters below, so the order of
// names counts, and there must be as many names as tables.
void QuasarPreset::initAdditiveEffectTables()
{
    const auto load = [this](char const* pFolder, ShapeData::Table* pTables, std::initializer_list<char const*> names) {
        for (char const* pName : names) {
            // Zeros remain wherever a file is missing or short.
            std::fill_n(&(*pTables)[0][0], 2 * ShapeData::kPartials, 0.0f);
            loadAdditiveOption("Quasar/Libraries/" + std::string(pFolder) + "/" + pName + ".csv", *pTables++);
        }
    };
    load("OscillatorAmp", m_pShapes->m_aAmpTables,
         { "Brightness", "Fifths", "FiveMul", "Fundamental", "Octaves", "OddEven" });
    load("OscillatorPitch", m_pShapes->m_aPitchTables, { "1245-1346", "Dbl-Odds", "Harmonic", "Unison" });
    load("OscillatorPan", m_pShapes->m_aPanTables, { "Brightness", "OddEven", "Unison" });
}

// ppRows must have room for a pointer per table: 6 for levels, 3 for pans, 4 for pitches. The
// pointers lead into the preset's own tables; no values are copied.
template <size_t n> static void RowsOf(ShapeData::Table (&aTables)[n], int iRow, float** ppRows)
{
    for (ShapeData::Table& table : aTables)
        *ppRows++ = table[iRow];
}

void QuasarPreset::getAdditiveEffectAmpA(float** ppRows) { RowsOf(m_pShapes->m_aAmpTables, 0, ppRows); }

void QuasarPreset::getAdditiveEffectAmpB(float** ppRows) { RowsOf(m_pShapes->m_aAmpTables, 1, ppRows); }

void QuasarPreset::getAdditiveEffectPanA(float** ppRows) { RowsOf(m_pShapes->m_aPanTables, 0, ppRows); }

void QuasarPreset::getAdditiveEffectPanB(float** ppRows) { RowsOf(m_pShapes->m_aPanTables, 1, ppRows); }

void QuasarPreset::getAdditiveEffectPitchA(float** ppRows) { RowsOf(m_pShapes->m_aPitchTables, 0, ppRows); }

void QuasarPreset::getAdditiveEffectPitchB(float** ppRows) { RowsOf(m_pShapes->m_aPitchTables, 1, ppRows); }

namespace {
// How the analog element's voices are spread; the same for all instances. Each file is read when it is first needed, or
// later if it wasn't there.
class CUnisonTables
{
public:
    void CopyTo(ShapeData::Source& source, QuasarShellInterface* pShell)
    {
        const std::lock_guard lock(m_Mutex);
        for (int iWide = 0; iWide < 2; ++iWide) {
            const std::string sName = iWide ? "/UnisonWide.csv" : "/Unison.csv";
            std::string sPath;
            if (!m_bPans[iWide] && Resolve(pShell, "Quasar/Libraries/OscillatorPan" + sName, sPath))
                m_bPans[iWide] = QuasarPreset::loadCsv(sPath, m_aPans[iWide], ShapeData::kUnison);
            // Both rows must be read before they count, so a source doesn't get one without the
            // other.
            if (!m_bRatios[iWide] && Resolve(pShell, "Quasar/Libraries/OscillatorPitch" + sName, sPath))
                m_bRatios[iWide] = QuasarPreset::loadCsv(sPath, m_aRatios[iWide][0], ShapeData::kUnison) &&
                                   QuasarPreset::loadCsv(sPath + "2", m_aRatios[iWide][1], ShapeData::kUnison);
            if (m_bPans[iWide])
                std::copy_n(m_aPans[iWide], ShapeData::kUnison, source.m_aPans[iWide]);
            if (m_bRatios[iWide])
                std::memcpy(source.m_aRatios[iWide], m_aRatios[iWide], sizeof m_aRatios[iWide]);
        }
    }

private:
    std::mutex m_Mutex;
    bool m_bPans[2] = {}, m_bRatios[2] = {};
    float m_aPans[2][ShapeData::kUnison] = {}, m_aRatios[2][2][ShapeData::kUnison] = {};
};
}

void QuasarPreset::initVATables(int iSource)
{
    static CUnisonTables s_Tables;
    // The preset's mutex comes first, then that of the shared tables; other code that needs both
    // has to keep this order, or the two may deadlock.
    const std::lock_guard lock(m_Mutex);
    s_Tables.CopyTo(m_pShapes->m_aSources[iSource], getShellInterface());
}

// iIndex 0 is for voices close together, 1 for wide ones, here and in the next two.
float* QuasarPreset::getVATableA(int iSource, int iIndex) { return m_pShapes->m_aSources[iSource].m_aPans[iIndex]; }

float* QuasarPreset::getVATableB(int iSource, int iIndex)
{
    return m_pShapes->m_aSources[iSource].m_aRatios[iIndex][0];
}

float* QuasarPreset::getVATableC(int iSource, int iIndex)
{
    return m_pShapes->m_aSources[iSource].m_aRatios[iIndex][1];
}

} // namespace QuasarSharedLib2

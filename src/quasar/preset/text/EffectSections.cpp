/*
 * Turns effect racks, or a single effect, into text and back, with the curves and impulse files
 * that convolution and waveshaper effects have. Saving writes switches, effect blocks, legacy slot
 * numbers, sends, curves and carried modulators, and loading expects them in the same order, so
 * both directions must change together. Each block is parsed into an EffectText, which holds the
 * values outside the preset. Types are then inserted and values stored under the preset's mutex,
 * and impulses are loaded after it is released.
 */
#include "quasar/AudioInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/legacy/OldPresets.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include "quasar/preset/parameters/FilterKnobs.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/text/CarriedModulators.h"
#include "quasar/preset/text/PresetSections.h"
#include "quasar/preset/text/QuasarSavedFile.h"
#include "quasar/preset/zones/ConvolutionWaveforms.h"
#include <algorithm>
#include <cmath>
#include <map>

// Effect racks as text: switches, a block for each effect with the keys of its own parameters, then the curves and
// impulse responses. A text is read to its end before the racks change.
namespace QuasarSharedLib2 {

// Number of LegacyMap lines in the text. Loading fails if one of them is missing, so another
// number here would make existing texts unreadable.
static constexpr int kStoredLegacySlots = 22;

// Rack 1 and slot 3 with "ConvRevEnv" give "ConvRevEnvR1S3". Both numbers count from 0.
static std::string SlotKey(char const* pName, int iRack, int iSlot)
{
    // The parentheses make a std::string first; without them, two char pointers would be added,
    // which doesn't compile.
    return pName + ("R" + std::to_string(iRack)) + "S" + std::to_string(iSlot);
}

// --- Saving

static void SaveEffect(QuasarSaveManager& saver, int iRack, int iSlot, int iType, bool bModulation,
                       CarriedModulators const* pCarried)
{
    // The type comes from the caller instead of SltType, so that the keys, the two counts and the
    // number of lines agree even if automation changes the slot while it is being saved.
    QuasarPreset& preset = saver.getPreset();
    int iParams, iSettings;
    EffectParameterInfo const* pParams = getEffectAutoParamsByIndex(getEffectTypeIndex(iType), iParams);
    EffectParameterInfo const* pSettings = getEffectNonAutoParamsByIndex(getEffectTypeIndex(iType), iSettings);
    saver.saveIntValue("EffectRack", iRack);
    saver.saveIntValue("EffectSlot", iSlot);
    saver.saveIntValue("EffectType", iType);
    saver.saveStringValue("ExtraData", "n/a");
    saver.saveIntValue("AutomatableParams", iParams);
    saver.saveIntValue("NonAutomatableParams", iSettings);
    for (int i = 0; i < iParams; ++i) {
        ControlSignalCSD& signal = preset.effectParams[iRack][iSlot][i];
        // Works on a copy, so the preset keeps its old amplifier values. Store() converts in the
        // other direction when such a text is loaded into a preset that has LegEfAmp set.
        if (iType == kEffectAmplifier && preset.LegEfAmp && saver.getMode() < kSaveModePresetFile) {
            // Other presets will load this effect
            ControlSignalCSD todays = pCarried ? pCarried->renumbered(signal) : signal;
            convertAmplifier(todays, false);
            saver.saveControlSignal(pParams[i].key, todays, bModulation);
        } else if (pCarried) {
            // The signal in the preset must keep the preset's own modulator numbers; just the
            // written copy gets those of the text.
            ControlSignalCSD renumbered = pCarried->renumbered(signal);
            saver.saveControlSignal(pParams[i].key, renumbered, bModulation);
        } else
            saver.saveControlSignal(pParams[i].key, signal, bModulation);
    }
    for (int i = 0; i < iSettings; ++i) {
        // Filter types are kept as fractions of kLastFilterType but written as whole numbers. If
        // the last type were 20, 0.35 would be written as 7; rounding matters because the product
        // may come out slightly below 7.
        const float f = preset.effectSettings[iRack][iSlot][i];
        if (isEffectNonAutoParamAFilter(EffectType(iType), i))
            saver.saveIntValue(pSettings[i].key, int(std::lround(f * kLastFilterType)));
        else
            saver.saveFloatValue(pSettings[i].key, f, 9);
    }
}

void QuasarPreset::saveEffect(QuasarSaveManager& saver, int iRack, int iSlot, bool bModulation)
{
    SaveEffect(saver, iRack, iSlot, SltType[iRack][iSlot], bModulation, nullptr);
}

// Writes one value per point, and EffectText::ReadCurvesAndFiles() sets the same number before it
// reads. The result is always true, as for the waveshaper's curve; only the impulse file can make
// saving fail.
bool QuasarPreset::saveConvRevEnv(QuasarSaveManager& saver, int iRack, int iSlot)
{
    Envelope curve(1);
    getConvRevEnv(iRack, iSlot, curve);
    saver.pushSection(kSectionConvRevEnv);
    saver.saveEnvelope(SlotKey("ConvRevEnv", iRack, iSlot), curve);
    return true;
}

bool QuasarPreset::saveConvRevFile(QuasarSaveManager& saver, int iRack, int iSlot)
{
    saver.pushSection(kSectionConvRevFile);
    ConvolutionWaveformInfo const* pInfo = getConvolutionWaveformInfo(iRack, iSlot);
    // The section is written even without an impulse, since loading looks for it after the
    // envelope. ReadImpulse() takes "n/a" as none.
    if (!pInfo) {
        saver.saveStringValue("Impulse", "n/a");
        return true;
    }
    const auto pFile = saver.computeSavedFile(iRack, iSlot, false, pInfo->m_Asset, "", "", "");
    // Audio is written only if the file needs it. When that fails, the reference still goes into
    // the text and the failure is passed on by the result.
    const bool bSaved = !pFile->needsSave || saver.saveAudio(pFile, nullptr);
    saver.saveStringValue("Impulse", saver.referenceFilename(pFile));
    return bSaved;
}

bool QuasarPreset::saveWaveshaperEnv(QuasarSaveManager& saver, int iRack, int iSlot)
{
    Envelope curve(2);
    getWaveshaperEnv(iRack, iSlot, curve);
    saver.pushSection(kSectionWaveshaperEnv);
    saver.saveEnvelope(SlotKey("WaveshaperEnv", iRack, iSlot), curve);
    return true;
}

// Takes the type as an argument for the same reason as SaveEffect(): the curves must belong to the
// block that was written, not to what the slot has become since.
bool saveEffectCurves(QuasarSaveManager& saver, int iRack, int iSlot, int iType)
{
    QuasarPreset& preset = saver.getPreset();
    switch (iType) {
    // The envelope comes before the file, which is the order in which ReadCurvesAndFiles() takes
    // them.
    case kEffectConvolution:
        preset.saveConvRevEnv(saver, iRack, iSlot);
        return preset.saveConvRevFile(saver, iRack, iSlot);
    case kEffectWaveshaper: return preset.saveWaveshaperEnv(saver, iRack, iSlot);
    default: return true;
    }
}

// Visits the slots of one rack, or of all racks if iRack is negative, by ascending rack and then
// slot. The text has its lines in this order, so saving and loading both depend on it.
template <class F> static void ForEachSlot(int iRack, F&& f)
{
    for (int r = 0; r < kQuasarRacks; ++r)
        for (int s = 0; (iRack < 0 || r == iRack) && s < kQuasarRackSlots; ++s)
            f(r, s);
}

bool QuasarPreset::saveEffects(QuasarSaveManager& saver, bool bModulation, bool bModulators, int iRack)
{
    // Collecting has to come before the effect blocks, because renumbered() needs the collected
    // numbers to translate the slots of each signal.
    CarriedModulators carried;
    if (bModulators)
        carried.collect(*this, iRack);
    saver.pushSection(kSectionEffects);
    // Copies, because automation may change the types meanwhile
    int iEffects = 0, aiTypes[kQuasarRacks][kQuasarRackSlots];
    // As the keys don't tell the rack, only the order of the lines does when all racks are saved.
    ForEachSlot(iRack, [&](int r, int s) {
        saver.saveBoolParamValue(QuasarSlotOn(0, s), SltOn[r][s]); // all racks have the main rack's keys
        aiTypes[r][s] = SltType[r][s];
        iEffects += aiTypes[r][s] != kEffectNone;
    });
    saver.saveIntValue("NumEffects", iEffects);
    ForEachSlot(iRack, [&](int r, int s) {
        if (aiTypes[r][s] != kEffectNone)
            SaveEffect(saver, r, s, aiTypes[r][s], bModulation, bModulators ? &carried : nullptr);
    });
    // The keys count from 1, the array from 0: LegacyMap1 is entry 0. These lines are written for
    // a single rack, too, because loading requires them in any case.
    for (int i = 0; i < kStoredLegacySlots; ++i)
        saver.saveIntValue("LegacyMap" + std::to_string(i + 1), legacyEffectSlots[i]);
    // The sends belong to the whole set of racks, so a text with one rack has none, and
    // loadEffects() skips them under the same condition.
    for (int b = 0; iRack < 0 && b < kQuasarRacks - 1; ++b)
        saver.saveControlSignalParam(kEfxMastA + b, EfxMast[b], true);
    bool bSaved = true;
    // The call stands before bSaved, so that the curves of later slots are still written after one
    // file failed. The other way round, && would skip them and leave the text incomplete.
    ForEachSlot(iRack, [&](int r, int s) { bSaved = saveEffectCurves(saver, r, s, aiTypes[r][s]) && bSaved; });
    if (bModulators)
        carried.save(saver);
    return bSaved;
}

// --- Loading

namespace {
// The reference is kept beside the path found for it, because convolutionWaveformLoad() takes
// both.
struct Impulse
{
    std::string m_sPath, m_sReference; // empty: none
    AudioAssetRef m_Asset;             // keeps the sound until the effect has it
};

// An effect, as read from a text
struct EffectText
{
    // Rack and slot as the text has them, until the loading methods replace them by the place that
    // the caller wants.
    int m_iRack = 0, m_iSlot = 0;
    EffectType m_eType = kEffectNone;
    std::vector<std::pair<int, ControlSignalCSD>> m_vParams; // by their place; all others have their defaults
    std::vector<std::pair<int, float>> m_vSettings;
    Envelope m_Curve;
    // If this stays false, Store() clears the slot's curve instead of setting m_Curve.
    bool m_bCurve = false;
    Impulse m_Impulse;

    bool Read(QuasarLoadManager& loader);
    bool ReadCurvesAndFiles(QuasarLoadManager& loader); // false: the text ends within them
    // Looks at the first parameter alone, so it relies on the amplifier having that one at the
    // front of m_vParams. Without parameters the answer is false.
    bool IsAboveOldAmplifiers() const
    {
        return m_eType == kEffectAmplifier && !m_vParams.empty() && isAboveOldAmplifiers(m_vParams[0].second);
    }
    void Store(QuasarPreset& preset) const;       // with its mutex held; the slot has the type already
    void LoadImpulse(QuasarPreset& preset) const; // needs no mutex

private:
    void ReadParam(QuasarLoadManager& loader, int iPlace, char const* pKey);
    void ReadSetting(QuasarLoadManager& loader, int iPlace, char const* pKey);
};
}

// Appends first and reads into the new entry. The reference is good only until the next
// emplace_back, which may move the entries.
void EffectText::ReadParam(QuasarLoadManager& loader, int iPlace, char const* pKey)
{
    const QuasarParamID id = QuasarEffectParam(m_iRack, m_iSlot, iPlace);
    ControlSignalCSD& signal = m_vParams.emplace_back(iPlace, ControlSignalCSD()).second;
    signal.m_iParamID = id;
    loader.readControlSignalParam(signal, id, pKey, m_eType);
}

void EffectText::ReadSetting(QuasarLoadManager& loader, int iPlace, char const* pKey)
{
    float f = 0;
    loader.readFloatParamValue(f, QuasarEffectSetting(m_iRack, m_iSlot, iPlace), pKey);
    // Settings are kept within 0 to 1, so a 1.5 in the text becomes 1.
    m_vSettings.emplace_back(iPlace, std::clamp(f, 0.0f, 1.0f));
}

// Reads one block. False means that the block can't be used: a required number is missing, the
// type is unknown, or a place or count is out of range. Unlike these numbers, parameters and float
// settings don't make it fail.
bool EffectText::Read(QuasarLoadManager& loader)
{
    const int iVersion = loader.getVersion();
    std::string sIgnored;
    int iType, iParams, iSettings, iMostParams, iMostSettings;
    if (!loader.readIntValue(m_iRack, "EffectRack") || !loader.readIntValue(m_iSlot, "EffectSlot") ||
        !loader.readIntValue(iType, "EffectType"))
        return false;
    loader.readStringValue(sIgnored, "ExtraData");
    if (!loader.readIntValue(iParams, "AutomatableParams") || !loader.readIntValue(iSettings, "NonAutomatableParams"))
        return false;
    m_eType = EffectType(iType);
    EffectParameterInfo const* pParams = getEffectAutoParamsByIndex(getEffectTypeIndex(iType), iMostParams);
    EffectParameterInfo const* pSettings = getEffectNonAutoParamsByIndex(getEffectTypeIndex(iType), iMostSettings);

    // Three settings of this reverb could be modulated before
    const bool bOldAmbience = iVersion < 135 && m_eType == kEffectAmbience;
    // The old count includes the three settings. With 12 in the text, 9 remain: the block below
    // takes four lines, the three settings and AcoHold, and the loop takes places 1 to 8, which
    // makes 12 lines again.
    if (bOldAmbience)
        iParams -= 3;
    // Must stay ahead of the loops, which index the parameter tables by these counts, and of
    // Store(), which indexes the preset's arrays by rack and slot. It comes after the subtraction,
    // so a count that was too small for the old form is caught as negative.
    if (m_iRack < 0 || m_iRack >= kQuasarRacks || m_iSlot < 0 || m_iSlot >= kQuasarRackSlots || !pParams ||
        iParams < 0 || iParams > iMostParams || iSettings < 0 || iSettings > iMostSettings || iParams + iSettings == 0)
        return false;

    int iFirst = 0;
    if (bOldAmbience) {
        ReadSetting(loader, kFxAcoQual, "AcoQual");
        ReadSetting(loader, kFxAcoVar, "AcoVar");
        ReadParam(loader, kFxAcoHold, "AcoHold");
        ReadSetting(loader, kFxAcoSize, "AcoSize");
        iFirst = 1;
    }
    // Some texts have CRMix as the first line of a convolution. Its value goes to the place of
    // kFxCRWet, and the loop then goes on with place 1. The next key is looked at for convolutions
    // only.
    if (std::string_view sKey, sValue;
        m_eType == kEffectConvolution && loader.getText().expectParam(sKey, sValue) && sKey == "CRMix") {
        ReadParam(loader, kFxCRWet, "CRMix");
        iFirst = 1;
    }
    for (int i = iFirst; i < iParams; ++i)
        ReadParam(loader, i, pParams[i].key);
    // Gate attack times once had another scale. Whole presets that don't have today's get 0.
    if (m_eType == kEffectAmbience && loader.getMode() >= kLoadModePresetFile &&
        !loader.getSummary().has(QuasarPresetSummary::kRescaledAcousticReverbGateAttack))
        for (auto& [iPlace, signal] : m_vParams)
            if (iPlace == kFxAcoGtAt)
                signal.m_fValue = 0;

    // Filter types are whole numbers from version 134 on. Version 133 has a float that
    // ReadSetting() takes as it is, version 140 a number that filterTypeWithoutRemoved() has to
    // translate, and version 148 a number that is used directly.
    for (int i = 0; i < iSettings; ++i)
        if (iVersion >= 134 && isEffectNonAutoParamAFilter(m_eType, i)) {
            int iFilter;
            if (!loader.readIntValue(iFilter, pSettings[i].key))
                return false;
            if (iVersion < 148)
                iFilter = filterTypeWithoutRemoved(iFilter);
            // Brings the number back to the form that SaveEffect() multiplied by kLastFilterType.
            m_vSettings.emplace_back(i, settingOfFilterType(iFilter));
        } else
            ReadSetting(loader, i, pSettings[i].key);
    return true;
}

static bool ReadConvRevEnv(QuasarLoadManager& loader, Envelope& curve)
{
    // The result of readSection() isn't looked at; whether there is a curve is decided by
    // readEnvelope() alone.
    loader.readSection(kSectionConvRevEnv);
    return loader.readEnvelope(curve);
}

static bool ReadWaveshaperEnv(QuasarLoadManager& loader, Envelope& curve)
{
    if (!loader.readSection(kSectionWaveshaperEnv) || !loader.readEnvelope(curve))
        return false;
    // Before version 94 a second curve follows. It must be read so that the loader gets past it,
    // and if that fails, the first curve counts as unread as well.
    Envelope negative(2); // not used any more
    return loader.getVersion() >= 94 || (loader.readSection(kSectionWaveshaperNegEnv) && loader.readEnvelope(negative));
}

// Never reports a failure: a missing line, an empty one and "n/a" all give an Impulse with an
// empty path.
static Impulse ReadImpulse(QuasarLoadManager& loader)
{
    Impulse impulse;
    std::string s;
    loader.readSection(kSectionConvRevFile);
    if (!loader.readStringValue(s, "Impulse") || s.empty() || s == "n/a")
        return impulse;
    impulse.m_sReference = QuasarSystemFeatures::convertFileReference(s);
    impulse.m_sPath = loader.findAudioFile(loader.convertSamplePath(impulse.m_sReference, true), true, false);
    if (AudioAssetManager* pAssets = loader.getPreset().getShellInterface()->getAudioAssetManager())
        impulse.m_Asset = pAssets->getImpulseResponseAsset(impulse.m_sPath);
    return impulse;
}

// Effects without curves take nothing from the text and succeed, so this can be called for effects
// of any type.
bool EffectText::ReadCurvesAndFiles(QuasarLoadManager& loader)
{
    if (m_eType != kEffectConvolution && m_eType != kEffectWaveshaper)
        return true;
    if (!loader.getText().expectMore())
        return false;
    if (m_eType == kEffectConvolution) {
        m_Curve.setNumValuesPerPoint(1);
        m_bCurve = ReadConvRevEnv(loader, m_Curve);
        m_Impulse = ReadImpulse(loader);
    } else {
        m_Curve.setNumValuesPerPoint(2);
        m_bCurve = ReadWaveshaperEnv(loader, m_Curve);
    }
    // A curve that can't be read is tolerated as long as the text goes on; the slot then gets a
    // cleared curve. A text may end right after the last curve, so the end counts as a failure
    // only if the curve is missing.
    return m_bCurve || loader.getText().expectMore();
}

// Writes just the places that the text had. The caller must have put the other ones to their
// defaults before, or values of the slot's previous effect would remain.
void EffectText::Store(QuasarPreset& preset) const
{
    for (const auto& [iPlace, signal] : m_vParams) {
        ControlSignalCSD& to = preset.effectParams[m_iRack][m_iSlot][iPlace];
        to = signal;
        // The copied signal still has the id of the rack and slot in the text. If an effect of
        // rack 0 is loaded into rack 2, the id has to be made anew.
        to.m_iParamID = QuasarEffectParam(m_iRack, m_iSlot, iPlace);
        // Undoes what SaveEffect() did for effects that go to other presets. While m_bLoading is
        // set, the values are taken unconverted.
        if (m_eType == kEffectAmplifier && preset.LegEfAmp && !preset.m_bLoading)
            convertAmplifier(to, true);
    }
    for (const auto& [iPlace, f] : m_vSettings)
        preset.effectSettings[m_iRack][m_iSlot][iPlace] = f;
    if (m_eType == kEffectConvolution)
        m_bCurve ? preset.setConvRevEnv(m_iRack, m_iSlot, m_Curve) : preset.clearConvRevEnv(m_iRack, m_iSlot);
    if (m_eType == kEffectWaveshaper) // after the settings, because its bipolar switch counts
        m_bCurve ? preset.setWaveshaperEnv(m_iRack, m_iSlot, m_Curve, true)
                 : preset.clearWaveshaperEnv(m_iRack, m_iSlot);
}

// Rendering is requested even without an impulse file, since Store() may have changed the curve
// and settings that the slot had.
void EffectText::LoadImpulse(QuasarPreset& preset) const
{
    if (m_eType != kEffectConvolution)
        return;
    if (!m_Impulse.m_sPath.empty())
        preset.convolutionWaveformLoad(m_iRack, m_iSlot, m_Impulse.m_sPath, m_Impulse.m_sReference);
    if (QuasarAudioInterface* pAudio = preset.getShellInterface()->getAudio())
        pAudio->effectConvolverRenderNow(m_iRack, m_iSlot);
}

// Loads all racks if iRack is negative, otherwise the text's effects into that one rack. Every
// return of false comes before the first change to the preset, so a text that fails leaves the
// racks as they were.
bool QuasarPreset::loadEffects(QuasarLoadManager& loader, float* pLfoPeaks, int iRack, bool bClearFirst,
                               bool bSyncedTimes, float)
{
    if (!loader.readSection(kSectionEffects))
        return false;
    bool aOn[kQuasarRacks][kQuasarRackSlots] = {};
    ForEachSlot(iRack, [&](int r, int s) { loader.readBoolParamValue(aOn[r][s], QuasarSlotOn(0, s)); });
    int iEffects;
    // A count above the number of slots can't be right and is refused before any block is read.
    if (!loader.readIntValue(iEffects, "NumEffects") || iEffects > kQuasarRacks * kQuasarRackSlots)
        return false;
    // The map sorts by rack and then slot, which is the order in which saveEffects() wrote the
    // curves; the loop that reads them depends on it. If two blocks name the same place, the later
    // one replaces the earlier.
    std::map<int, EffectText> effects; // by rack and slot
    for (int i = 0; i < iEffects; ++i) {
        EffectText effect;
        if (!effect.Read(loader))
            return false;
        // Has to come before the key is made, so that the effect is filed under the rack it goes
        // to.
        effect.m_iRack = iRack < 0 ? effect.m_iRack : iRack;
        effects[effect.m_iRack * kQuasarRackSlots + effect.m_iSlot] = std::move(effect);
    }
    int aLegacySlots[kStoredLegacySlots];
    for (int i = 0; i < kStoredLegacySlots; ++i)
        if (!loader.readIntValue(aLegacySlots[i], "LegacyMap" + std::to_string(i + 1)))
            return false;
    ControlSignalCSD aSends[kQuasarRacks - 1];
    for (int b = 0; iRack < 0 && b < kQuasarRacks - 1; ++b)
        loader.readControlSignalParam(aSends[b], kEfxMastA + b);
    // A second pass, because the curves stand behind all blocks, legacy numbers and sends.
    for (auto& [iPlace, effect] : effects)
        if (!effect.ReadCurvesAndFiles(loader))
            return false;
    // Modulators are read from rack texts only; in the other modes nothing is read into this.
    // brokeOff() is asked last, when all lines have been taken.
    CarriedModulators carried;
    if ((loader.getMode() == kLoadModeEffectRack && !carried.read(loader, bSyncedTimes)) || loader.getText().brokeOff())
        return false;

    // Everything was read
    const auto typeAt = [&](int r, int s) {
        // The type that a slot will have: the text's, otherwise none if the racks are cleared
        // first, otherwise the one it has now.
        const auto p = effects.find(r * kQuasarRackSlots + s);
        return p != effects.end() ? p->second.m_eType : bClearFirst ? kEffectNone : EffectType(SltType[r][s].Get());
    };
    if (QuasarAudioInterface* pAudio = getShellInterface()->getAudio();
        pAudio && loader.getMode() < kLoadModePresetFile) // effects of whole presets are prepared already
        ForEachSlot(iRack, [&](int r, int s) {
            // Preparing happens before the mutex is taken. Slots that keep their type need none.
            if (const EffectType eType = typeAt(r, s); eType != kEffectNone && eType != SltType[r][s])
                pAudio->prepareEffect(eType);
        });
    {
        // Held from the amplifier check to the last legacy update, so others that take this mutex
        // see either the old racks or the complete new ones.
        const std::lock_guard lock(m_Mutex);
        const bool bOldDefaults = loader.getVersion() < 109;
        // bFit stays true if IsAboveOldAmplifiers() is false for all effects of the text. The
        // check must precede Store(), which depends on LegEfAmp when it converts amplifiers.
        bool bAmplifiers = false, bFit = true;
        for (const auto& [iPlace, effect] : effects) {
            bAmplifiers |= effect.m_eType == kEffectAmplifier;
            bFit &= !effect.IsAboveOldAmplifiers();
        }
        if (bAmplifiers)
            beforeNewAmplifiers(iRack, -1, bFit);
        ForEachSlot(iRack, [&](int r, int s) {
            // Without bClearFirst, slots that the text has no effect for keep theirs. Their
            // switches are still taken from the text.
            if (bClearFirst || effects.count(r * kQuasarRackSlots + s))
                insertEffect(r, s, typeAt(r, s), bOldDefaults);
            SltOn[r][s] = aOn[r][s];
        });
        // append() settles the new numbers, shift() applies them to the signals, and Store()
        // copies the signals into the preset. In another order the slots would point to wrong
        // modulators.
        carried.append(*this, pLfoPeaks);
        for (auto& [iPlace, effect] : effects) {
            for (auto& param : effect.m_vParams)
                carried.shift(param.second);
            effect.Store(*this);
        }
        // Old songs address the main rack's effects by these
        for (int i = 0; iRack <= 0 && i < kStoredLegacySlots; ++i) {
            // The entry's index is an effect type, its value a slot. LegacyMap3 with 5 means type
            // 2 in slot 5, and is kept only if that slot of the main rack now has the primary type
            // for it; otherwise the entry becomes -1. This needs the types inserted above.
            const int s = aLegacySlots[i];
            const bool bThere = s >= 0 && s < kQuasarRackSlots && SltType[0][s] == primaryEffectType(EffectType(i));
            legacyEffectSlots[i] = bThere ? s : -1;
        }
        for (int b = 0; iRack < 0 && b < kQuasarRacks - 1; ++b) {
            // The assignment replaces the whole signal, so the copy first gets the id of the one
            // it replaces.
            aSends[b].m_iParamID = EfxMast[b].m_iParamID;
            EfxMast[b] = aSends[b];
        }
        updateLegacySVFCutoff();
        updateLegacyMoogGain();
    }
    // Runs without the mutex. The effects still hold their assets here, so the sounds stay
    // available until each slot has loaded its own.
    for (const auto& [iPlace, effect] : effects)
        effect.LoadImpulse(*this);
    return true;
}

// --- One effect. In a text of its own, it has its curves and files with it

bool QuasarPreset::loadEffect(QuasarLoadManager& loader, bool bSetType, int iSlot, int iRack)
{
    // In other modes the curves don't follow the block, so they are left for the caller to read.
    const bool bAlone = loader.getMode() == kLoadModeEffect;
    EffectText effect;
    if (!effect.Read(loader) || (bAlone && !effect.ReadCurvesAndFiles(loader)) || loader.getText().brokeOff())
        return false;
    // A negative rack or slot means the place that the text names.
    effect.m_iRack = iRack < 0 ? effect.m_iRack : iRack;
    effect.m_iSlot = iSlot < 0 ? effect.m_iSlot : iSlot;
    const bool bOldDefaults = loader.getVersion() < 109;
    if (bSetType && effect.IsAboveOldAmplifiers()) {
        const std::lock_guard lock(m_Mutex);
        // Has a lock of its own, which ends before setEffectType(), because that is called without
        // the mutex.
        beforeNewAmplifiers(effect.m_iRack, effect.m_iSlot, false);
    }
    if (bSetType)
        setEffectType(effect.m_iRack, effect.m_iSlot, effect.m_eType, bOldDefaults);
    {
        const std::lock_guard lock(m_Mutex);
        // The slot is taken to have the right type already. Its parameters still need their
        // defaults, as Store() leaves out places that the text doesn't have.
        if (!bSetType)
            setEffectParamsToDefault(effect.m_iRack, effect.m_iSlot, bOldDefaults);
        effect.Store(*this);
    }
    if (bAlone)
        effect.LoadImpulse(*this);
    return true;
}

// If the curve can't be read, the slot keeps the one it has, whereas EffectText::Store() would
// clear it.
bool QuasarPreset::loadConvRevEnv(QuasarLoadManager& loader, int iRack, int iSlot)
{
    Envelope curve(1);
    if (!ReadConvRevEnv(loader, curve))
        return false;
    setConvRevEnv(iRack, iSlot, curve);
    return true;
}

bool QuasarPreset::loadConvRevFile(QuasarLoadManager& loader, int iRack, int iSlot)
{
    const Impulse impulse = ReadImpulse(loader);
    // A text without an impulse counts as success and leaves the slot's waveform alone.
    return impulse.m_sPath.empty() || convolutionWaveformLoad(iRack, iSlot, impulse.m_sPath, impulse.m_sReference);
}

bool QuasarPreset::loadWaveshaperEnv(QuasarLoadManager& loader, int iRack, int iSlot)
{
    Envelope curve(2);
    if (!ReadWaveshaperEnv(loader, curve))
        return false;
    setWaveshaperEnv(iRack, iSlot, curve, true);
    return true;
}
}

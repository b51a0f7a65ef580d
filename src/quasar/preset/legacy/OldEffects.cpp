// Before version 75 there were 19 effects with parameters of their own, and five slots that said which of them are
// heard. They become effects of a rack while they are read
#include "quasar/AudioInterface.h"
#include "quasar/ControlScales.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/legacy/OldPresets.h"
#include "quasar/preset/parameters/FilterKnobs.h"
#include "quasar/preset/text/CarriedModulators.h"

namespace QuasarSharedLib2 {

namespace {
constexpr int kOldSlots = 5;

struct OldFlags // flags of the whole preset that texts have among the effects
{
    bool m_bFilterCutoff, m_bFilterGain, m_bCompressor;
};

// Holds one old effect between its text and the rack. Read has to come first, Update then turns
// the raw values into today's, and Store copies them into a slot. Until Store runs the preset is
// untouched, so a load that fails can just drop the object.
class OldEffect
{
public:
    explicit OldEffect(EffectType eType) : m_eOld(eType), m_eType(primaryEffectType(eType)) {}

    void Read(QuasarLoadManager& loader, OldFlags& flags);
    void Update(int iVersion, bool bProject);
    void Store(QuasarPreset& preset, int iRack, int iSlot, CarriedModulators const& carried);

    const EffectType m_eOld, m_eType; // as old presets call it, and as a slot has it

private:
    void ReadParams(QuasarLoadManager& loader);
    void ReadSettings(QuasarLoadManager& loader);
    float Setting(int iPlace) const;
    void UpdateEqualizer();

    ControlSignalCSD m_aParams[17];
    // One more than the highest place that was read, so Store also copies places in between that
    // the text skipped.
    int m_iParams = 0;
    std::vector<std::pair<int, float>> m_vSettings; // by their place; all others have their defaults
    int m_iFilter = 0;                              // type, as the text has it
};

// Calls f for each parameter of an old effect. Those of two instances alternate.
template <class F> void ForEachParam(EffectType eType, int idFirst, int iCount, F&& f)
{
    // Only ids of the wanted instance use up iCount; those of the other one are stepped over. A
    // count of 0 or less calls nothing.
    for (int id = idFirst; iCount > 0; ++id)
        if (effectTypeForLegacyEffectParam(id) == eType) {
            f(QuasarParamID(id));
            --iCount;
        }
}
}

// Files of single racks count as today's version, and so do their filters
static int FilterTypeOf(int iVersion, int iType, bool& bFat)
{
    // From version 129 on the type stays as it is and the result is not fat, so callers can pass a
    // bool without a value.
    bFat = false;
    return iVersion < 129 ? todaysFilterType(iType, bFat) : iType;
}

void OldEffect::ReadParams(QuasarLoadManager& loader)
{
    int iCount;
    const int idFirst = firstLegacyEffectAutoParam(m_eOld, iCount);
    // Distortions before version 43 have one parameter less. The last id is left out, and its
    // signal stays as it was constructed.
    iCount -= m_eType == kEffectDistortion && loader.getVersion() < 43;
    ForEachParam(m_eOld, idFirst, iCount, [&](QuasarParamID id) {
        bool bParam;
        const int iPlace = placeOfLegacyEffectParam(id, bParam);
        if (bParam) {
            loader.readControlSignalParam(m_aParams[iPlace], id);
            m_iParams = std::max(m_iParams, iPlace + 1);
        } else {
            float f;
            loader.readFloatParamValue(f, id);
            m_vSettings.emplace_back(iPlace, limit01(f));
        }
    });
}

void OldEffect::ReadSettings(QuasarLoadManager& loader)
{
    int iCount, i;
    const int idFirst = firstLegacyEffectNonAutoParam(m_eOld, iCount);
    ForEachParam(m_eOld, idFirst, iCount, [&](QuasarParamID id) {
        bool bParam;
        const int iPlace = placeOfLegacyEffectParam(id, bParam);
        loader.readIntParamValue(i, id);
        // Settings other than filter types are switches: 0 stays 0, and every number from 1 on
        // becomes 1.
        if (!isEffectNonAutoParamAFilter(m_eType, iPlace))
            m_vSettings.emplace_back(iPlace, limit01(float(i)));
        else if (m_eType == kEffectFilter)
            m_iFilter = i;
        else {
            bool bFat;
            // FilterTypeOf also fills bFat, so this has to come before the line that stores it.
            m_vSettings.emplace_back(iPlace, settingOfFilterType(FilterTypeOf(loader.getVersion(), i, bFat)));
            m_vSettings.emplace_back(iPlace == kFxDelF1Typ ? kFxDelF1Fat : kFxDelF2Fat, bFat);
        }
        // Reads past the repetition. The value is dropped, because i has already been stored
        // above.
        if (id == kDelF2Ty2 && (loader.getVersion() == 23 || loader.getVersion() == 24))
            loader.readIntParamValue(i, id); // the text has this line twice
    });
}

void OldEffect::Read(QuasarLoadManager& loader, OldFlags& flags)
{
    // A flag that is younger than the text keeps what the caller put in.
    const auto readFlag = [&](bool& b, QuasarParamID id, int iSince) {
        if (loader.getVersion() >= iSince)
            loader.readBoolParamValue(b, id, {}, false);
    };
    // The text of a delay has its parameters first and its settings after them; for the other
    // effects it is the other way round.
    if (m_eType != kEffectDelay)
        ReadSettings(loader);
    ReadParams(loader);
    if (m_eType == kEffectDelay)
        ReadSettings(loader);
    if (m_eType == kEffectFilter) {
        readFlag(flags.m_bFilterCutoff, kLegSVFCu, 65);
        readFlag(flags.m_bFilterGain, kLegMgGai, 66);
    }
    if (m_eType == kEffectCompressor)
        readFlag(flags.m_bCompressor, kLegComp, 54);
}

// Finds what ReadSettings has stored, so it is of use only after Read. The first entry for a place
// counts, and 0 stands for a setting that wasn't read.
float OldEffect::Setting(int iPlace) const
{
    for (const auto& [iHere, f] : m_vSettings)
        if (iHere == iPlace)
            return f;
    return 0.0f;
}

// The equaliser had three levels, separated by two frequencies, and has three bells today
void OldEffect::UpdateEqualizer()
{
    constexpr float kHighest = 22000.0f;
    // Frequencies below note 0 count as note 0, so the lowest band doesn't get a width below zero.
    const auto note = [](float fHz) { return std::max(NoteOfHz(fHz), 0.0f); };
    const auto value = [this](int iPlace) -> TShared<float>& { return m_aParams[iPlace].m_fValue; };
    const auto width = [](float fNotes) { return convertBandwidth(std::abs(fNotes) / 24.0f); };

    for (const int iGain : { kFxEq3LoGai, kFxEq3MiGai, kFxEq3HiGai }) {
        // The old gain was 2v³, the new control is linear from -18 to 18 dB. For example, 0.5
        // gives 0.25 or -12 dB, which is stored as about 0.17; 1 gives 6 dB and about 0.67. At 0
        // the logarithm is minus infinity, which the first case turns into 0.
        const float v = value(iGain), fDB = 20.0f * std::log10(2.0f * v * v * v);
        value(iGain) = fDB < -18.0f ? 0.0f : limit01(std::min(fDB, 18.0f) / 36.0f + 0.5f);
    }
    // Both are read before the lines below overwrite their places, and sorted, because the two
    // controls could be set in either order.
    const float f1 = HzOfControl(value(kFxEq3LoFrq)), f2 = HzOfControl(value(kFxEq3HiFrq));
    const float fLow = std::min(f1, f2), fHigh = std::max(f1, f2);
    // Each bell sits in the middle of its old band. With 200 and 4000 Hz the centres are 100, 2100
    // and 13000 Hz, and the widths span 0 to 200, 200 to 4000 and 4000 to 22000 Hz, measured in
    // notes.
    value(kFxEq3LoFrq) = convertHz(fLow / 2.0f);
    value(kFxEq3MiFrq) = convertHz((f1 + f2) / 2.0f);
    value(kFxEq3HiFrq) = convertHz((kHighest + fHigh) / 2.0f);
    value(kFxEq3LoBw) = width(note(fLow));
    value(kFxEq3MiBw) = width(note(fHigh) - note(fLow));
    value(kFxEq3HiBw) = width(note(kHighest) - note(fHigh));
}

// Projects bring the state of an instance along, which is newer than their version says
void OldEffect::Update(int iVersion, bool bProject)
{
    ControlSignalCSD* const p = m_aParams;
    // For projects this skips each step below that asks for a version before 26. Steps that ask
    // for iVersion itself still apply to them.
    const int iEarly = bProject ? 26 : iVersion;
    if (m_eType == kEffectDelay) {
        // copySignal has its target first: kFxDelFbaR gets what kFxDelFback has.
        if (iEarly < 15)
            copySignal(p[kFxDelFbaR], p[kFxDelFback]);
        // Synced times are positions in a list of rates, which had 19 entries from number 3 on and
        // has 22 now. A value of 0.5 is entry 9, thus rate 12; if that were still 12 today, it
        // would be stored as 9 / 21, about 0.43. Times that aren't synced stay as they are.
        if (iEarly < 18 && Setting(kFxDelSync) != 0.0f)
            for (const int iTime : { kFxDelLRate, kFxDelRRate })
                p[iTime].m_fValue = limit01(float(rateOfVersion17(int(p[iTime].m_fValue * 18.0f) + 3) - 3) / 21.0f);
        if (iEarly < 20)
            resetSignal(p[kFxDelIPan], getEffectParameterInfo(kEffectDelay, true, kFxDelIPan)->defaultValue);
    } else if (m_eType == kEffectFlanger) {
        // The comparison is the new value: 1 if the depth is 0 and nothing modulates it, otherwise
        // 0.
        if (iEarly < 18)
            resetSignal(p[kFxModDelay], p[kFxModDepth].m_fValue == 0.0f && !p[kFxModDepth].m_uNumModulators);
        if (iEarly < 20)
            p[kFxModSte].m_fValue = 0.0f;
    } else if (m_eType == kEffectThreeBandEQ && iEarly < 21) {
        UpdateEqualizer();
    } else if (m_eType == kEffectDistortion && (iVersion == 43 || iVersion == 44)) {
        // The factor is about 2.52, so 0.25 becomes 0.63 and values from about 0.4 on end at 1.
        // This asks for the real version and so applies to projects, too.
        p[kFxDsPrGain].m_fValue = limit01(std::cbrt(16.0f) * p[kFxDsPrGain].m_fValue);
    } else if (m_eType == kEffectFilter) {
        // The order matters: numbers of version 6 must be replaced before the two checks below
        // compare the type, and the translation to today's types comes last, as those checks need
        // the old numbers.
        if (iEarly < 7)
            m_iFilter = filterTypeOfVersion6(m_iFilter);
        if (iEarly < 24 && m_iFilter == kOldRingModulator)
            p[kFxFilDrive].m_fValue = 1.0f;
        if (iEarly < 26 && isOctaveTooLow(m_iFilter))
            p[kFxFilCut].m_fValue = octaveHigher(p[kFxFilCut].m_fValue);
        bool bFat;
        m_vSettings.emplace_back(kFxFilType, settingOfFilterType(FilterTypeOf(iVersion, m_iFilter, bFat)));
        m_vSettings.emplace_back(kFxFilFat, bFat);
    }
}

// The target slot should hold defaults already, since only places that were read are written. The
// shift changes the effect's own signals, so an effect can be stored only once.
void OldEffect::Store(QuasarPreset& preset, int iRack, int iSlot, CarriedModulators const& carried)
{
    for (int i = 0; i < m_iParams; ++i) {
        carried.shift(m_aParams[i]);
        copySignal(preset.effectParams[iRack][iSlot][i], m_aParams[i]);
    }
    for (const auto& [iPlace, f] : m_vSettings)
        preset.effectSettings[iRack][iSlot][iPlace] = f;
}

static float modulated(ControlSignalCSD const& signal, int iSlot) // the value with the slot's modulator at its maximum
{
    // A depth of 0.5 does nothing. With the value 0.3 and a depth of 0.7 the result is 0.3 + 0.4 =
    // 0.7.
    return limit01(signal.m_fValue + 2.0f * (signal.getSlotDepth(iSlot) - 0.5f));
}

// Looks at each modulator alone, not at their sum. Depths below 0.5 only lower the value and so
// don't count.
bool isAboveOldAmplifiers(ControlSignalCSD const& signal)
{
    float fMost = signal.m_fValue;
    for (int n = 0; n < signal.m_uNumModulators; ++n)
        fMost = std::max(fMost, modulated(signal, n));
    return fMost > 0.5f + 1e-4f; // more than 0 dB, apart from rounding
}

void convertAmplifier(ControlSignalCSD& signal, bool bToOld)
{
    // Today's 0.5 is the old 1, and 0.25 is 0.125. Towards the old scale everything above 0.5 ends
    // at 1, so that loudness is lost; isAboveOldAmplifiers finds such signals.
    const auto place = [bToOld](float f) { return bToOld ? limit01(8.0f * f * f * f) : std::cbrt(f) / 2.0f; };
    const float fFrom = signal.m_fValue, fTo = place(fFrom);
    for (int n = 0; n < signal.m_uNumModulators; ++n) {
        const float fEnd = place(modulated(signal, n));
        // The new depth reaches the converted end point from the converted value. From the old
        // scale, 0.125 with a depth of 0.9375 reaches 1; these become 0.25 and 0.5, so the depth
        // is 0.5 + 0.25 / 2 = 0.625. In between the curves differ.
        signal.setSlotDepth(n, 0.5f + (fEnd - fTo) / 2.0f);
    }
    // Written last, because modulated() needs the old value for each slot.
    signal.m_fValue = fTo;
}

// Reads a single effect into one slot. If the text breaks off, the slot stays as it was. The flags
// are only read here and don't change those of the preset.
bool QuasarPreset::loadLegacyEffect(QuasarLoadManager& loader, EffectType eType, int iRack, int iSlot)
{
    OldFlags flags = {};
    OldEffect effect(eType);
    effect.Read(loader, flags);
    effect.Update(loader.getVersion(), false);
    if (loader.getText().brokeOff())
        return false;
    const std::lock_guard lock(m_Mutex);
    setEffectParamsToDefault(iRack, iSlot, true);
    effect.Store(*this, iRack, iSlot, {});
    return true;
}

// Reads everything into local objects first and changes the preset only under the lock, so each
// return of false comes before the first change. A negative iRack replaces the effects of all
// racks and fills the first.
bool QuasarPreset::loadEffectsCompatibility(QuasarLoadManager& loader, float* pLfoPeaks, int iRack, bool bSyncedTimes,
                                            float)
{
    // In the order of the text
    static constexpr EffectType kOrder[] = {
        kEffectDelay,         kEffectOldDelay,   kEffectReverb,     kEffectFlanger,     kEffectOldFlanger,
        kEffectDistortion,    kEffectOldDistortion, kEffectFilter,  kEffectBandPass,    kEffectBandReject,
        kEffectOldBandPass,   kEffectOldBandReject, kEffectCompressor, kEffectBassEnhancer, kEffectPanner,
        kEffectAmplifier,     kEffectThreeBandEQ, kEffectOldThreeBandEQ, kEffectAmbience,
    };
    const int iVersion = loader.getVersion();
    if (!loader.readSection(kSectionEffects))
        return false;
    bool aOn[kOldSlots];
    int aTypes[kOldSlots];
    for (int i = 0; i < kOldSlots; ++i) {
        const int iNamed = i == 4 && iVersion < 8 ? 3 : i; // the last slot had the keys of the fourth
        loader.readBoolParamValue(aOn[i], QuasarSlotOn(0, iNamed));
        loader.readIntParamValue(aTypes[i], QuasarSlotType(0, iNamed));
    }
    // Starts with the preset's own flags, which remain where the text has none.
    OldFlags flags = { LegSVFCu, LegMgGai, LegComp };
    std::vector<std::pair<int, OldEffect>> vEffects; // by their slots
    for (const EffectType eType : kOrder) {
        // Also read if no slot has this effect, since the text holds the values of all 19 one
        // after the other.
        OldEffect effect(eType);
        effect.Read(loader, flags);
        int iSlot = kOldSlots - 1;
        // Searches from the end: if two slots name the same effect, the later one gets it and the
        // earlier one stays empty.
        while (iSlot >= 0 && aTypes[iSlot] != eType)
            --iSlot;
        if (iSlot < 0)
            continue;
        effect.Update(iVersion, loader.getMode() == kLoadModeHostProject);
        vEffects.emplace_back(iSlot, std::move(effect));
    }
    CarriedModulators carried;
    if ((loader.getMode() == kLoadModeEffectRack && !carried.read(loader, bSyncedTimes)) || loader.getText().brokeOff())
        return false;

    // Everything was read
    if (QuasarAudioInterface* pAudio = getShellInterface()->getAudio())
        for (const auto& [iSlot, effect] : vEffects)
            pAudio->prepareEffect(effect.m_eType);
    // Taken only now, so that the mutex isn't held while the effects are prepared.
    const std::lock_guard lock(m_Mutex);
    iRack < 0 ? clearEffects() : clearEffects(iRack);
    iRack = std::max(iRack, 0);
    std::copy(std::begin(aOn), std::end(aOn), SltOn[iRack]);
    carried.append(*this, pLfoPeaks);
    for (auto& [iSlot, effect] : vEffects) {
        const bool bAmplifier = effect.m_eType == kEffectAmplifier;
        if (bAmplifier)
            beforeNewAmplifiers(iRack, iSlot, false);
        insertEffect(iRack, iSlot, effect.m_eType, true);
        effect.Store(*this, iRack, iSlot, carried);
        // The value is still on the old scale, which presets with LegEfAmp keep using. While
        // m_bLoading is set nothing is converted, as SetFlags turns LegEfAmp on for versions
        // before 131.
        if (bAmplifier && !LegEfAmp && !m_bLoading)
            convertAmplifier(effectParams[iRack][iSlot][kFxAmpAmp], false);
        if (iRack == 0)
            legacyEffectSlots[effect.m_eOld] = iSlot; // old automation finds it there
    }
    // Texts from before a flag existed count as having it. The two calls below then take the
    // filter flags back if no filter needs them, so they must follow the loop that fills the
    // slots.
    LegComp = flags.m_bCompressor || iVersion < 54;
    LegSVFCu = flags.m_bFilterCutoff || iVersion < 65;
    LegMgGai = flags.m_bFilterGain || iVersion < 66;
    updateLegacySVFCutoff();
    updateLegacyMoogGain();
    return true;
}
}

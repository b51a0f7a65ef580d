// Sources of earlier versions: first the updates while each source is read, then those that need the whole preset
#include "platform/Paths.h"
#include "quasar/ElementModes.h"
#include "quasar/Morphing.h"
#include "quasar/preset/legacy/OldPresets.h"
#include "quasar/preset/text/Numbers.h"
#include "quasar/preset/zones/QuasarZone.h"
#include <cmath>

namespace QuasarSharedLib2 {

// --- While a source is read

void QuasarPreset::updateOldSourceValues(QuasarLoadManager& loader, int iSource, bool bFilters)
{
    const int iVersion = loader.getVersion();
    SourceSettings& source = sources[iSource];
    // The four ids belong to source 0, and adding iSource reaches the same parameter of this
    // source, so the ids of the sources must stay consecutive.
    if (iVersion < 136)
        for (QuasarParamID id : { kAFmtSS1, kAFmtSS2, kAFmtSS3, kAFmtSS4 })
            setParamToDefault(id + iSource);
    if (iVersion < 125 && !bFilters)
        for (FilterSettings& filter : source.F)
            filter.On = false;
    // The destination comes first: the sampler volume takes over the grain volume.
    if (iVersion < 116)
        copySignal(source.SampVl, source.GrVol);
}

// Volumes of partials could follow a modulation map, which version 41 calls by another name
static void RenameModMap(std::string& sShape)
{
    // The space belongs to the prefix, so the number after it survives: "MODMAP 3" becomes "Fmt
    // 3", the form that UpdateVolumeMaps looks for later.
    constexpr std::string_view kOldName = "MODMAP ";
    if (sShape.starts_with(kOldName))
        sShape.replace(0, kOldName.size(), "Fmt ");
}

void QuasarPreset::updateOldSourceElements(QuasarLoadManager& loader, int iSource)
{
    SourceSettings& source = sources[iSource];
    if (loader.getVersion() < 85)
        source.VAOn = false;
    if (loader.getVersion() == 41) {
        RenameModMap(source.AdAmpS);
        RenameModMap(source.SpAmpS);
    }
}

// Some noises are louder now
static void UpdateNoiseVolume(QuasarLoadManager const& loader, SourceSettings& source)
{
    // Volumes are cube roots of gains, hence 60 instead of 20 in the conversion to dB: 0.5 is
    // about -18.06 dB, and an adjustment of 6 dB makes it -24.06 dB, or 0.397. Zero has no
    // logarithm and enters as -139 dB; without an adjustment that is below -138 dB and becomes
    // exactly 0 again.
    TShared<float>& fVolume = source.NsVol.m_fValue;
    const float fDB = fVolume > 0.0f ? 60.0f * std::log10(fVolume.Get()) : -139.0f;
    const float fNew = fDB - loader.dBAdjustmentForLegacyWaveNoise(source.NsShpe);
    fVolume = fNew > -0.001f && fNew <= 0.0f ? 1.0f : fNew < -138.0f ? 0.0f : std::pow(10.0f, fNew / 60.0f);
}

static void LoadOldOptions(QuasarPreset& preset, int iSource)
{
    SourceSettings const& source = preset.sources[iSource];
    preset.loadAdditiveAmpOption(iSource, source.AdAmpS);
    preset.loadAdditivePanOption(iSource, source.AdPanS);
    preset.loadAdditivePitchOption(iSource, source.AdPitS);
}

void QuasarPreset::updateOldSourceShapes(QuasarLoadManager& loader, int iSource)
{
    if (loader.getVersion() < 126)
        LoadOldOptions(*this, iSource);
    if (loader.getVersion() < 166 && !sources[iSource].NsShpe.empty())
        UpdateNoiseVolume(loader, sources[iSource]);
}

void QuasarPreset::updateOldSourceEffects(QuasarLoadManager& loader, int iSource)
{
    // Gives today's number by the old one. Before version 136, numbers from 9 on were one higher
    // and are lowered first: 11 becomes 10, which the table turns into 5. Numbers outside the
    // table become 0.
    static constexpr int kSpectral[] = { 0, 1, 0, 2, 3, 4, 6, 7, 8, 0, 5, 0, 0, 0, 9, 10, 0, 11 };
    QuasarPresetSummary const& summary = loader.getSummary();
    SourceSettings& source = sources[iSource];
    for (int i = 0; i < 3; ++i) {
        if (source.AdEfT[i] == kAdditiveDissCentroid && !summary.has(QuasarPresetSummary::kNewAddMagnetRange))
            source.AdEP[4 * i + 1].scale(1.0166667f, false);
        if (source.AdEfT[i] == kAdditiveAmpVA && !summary.has(QuasarPresetSummary::kNewAdditiveEffects))
            for (int k = 4 * i + 1; k < 4 * i + 4; ++k)
                resetSignal(source.AdEP[k], getAdditiveEffectParamDefaultValue(iSource, k, -1));
    }
    // These presets have today's numbers already; a pass through the table would change them
    // again.
    if (summary.has(QuasarPresetSummary::kNewSpectralEffects))
        return;
    for (TShared<int>& iType : source.SpEfT) {
        iType -= loader.getVersion() < 136 && iType >= 9;
        iType = iType >= 0 && iType < int(std::size(kSpectral)) ? kSpectral[iType] : 0;
    }
}

// --- Additive elements that only did what the analog element does

static bool IsAnalog(SourceSettings const& source)
{
    // The panorama isn't carried over to the analog element, and the pitch only before version
    // 126, so both must be at rest.
    const auto isNeutral = [](ControlSignalCSD const& signal) {
        return signal.m_fValue == 0.5f && !signal.m_uNumModulators;
    };
    const auto name = [](std::string const& sPath) { return VXPathUtils::nameFromPath(sPath); };
    return source.On && source.AdOn && source.AdMode == kAdditiveVA && name(source.AdShpe) != "Sine" &&
           name(source.AdAmpS) == "Fundamental" && name(source.AdPitS) == "Unison" && name(source.AdPanS) == "Unison" &&
           isNeutral(source.AdPtch) && isNeutral(source.AdPan);
}

// Turns additive elements that pass IsAnalog into analog ones, in the two crossfade modes only.
// The flags are reset even if nothing is converted, so this must run before updateSpectralModes,
// which adds its own flags to the same field.
void useAnalogElements(QuasarPreset& preset, int iVersion)
{
    preset.m_uOtherElements = 0;
    if (iVersion > 161 || (preset.MorAll != kXFadeLine && preset.MorAll != kXFadePad))
        return;
    for (int s = 0; s < kQuasarSources; ++s) {
        SourceSettings& source = preset.sources[s];
        if (!IsAnalog(source))
            continue;
        preset.loadVAShape(s, std::string(source.AdShpe));
        copySignal(source.VANOsc, source.AdNOsc);
        source.VANOsc.scale(8.0f, false);
        // IsAnalog has made sure that AdPtch is 0.5 without modulators, so before version 126 the
        // unison gets just that. Later it comes from the first parameter of the second effect.
        copySignal(source.VAUnis, iVersion < 126 ? source.AdPtch : source.AdEP[4]);
        copySignal(source.VAVol, source.AdVol);
        // As volumes are cubed to gains, the cube root applies a gain ratio of 0.125 / 0.312,
        // about 0.4: a volume of 1 becomes 0.737.
        source.VAVol.m_fValue = limit01(std::cbrt(0.125f / 0.312f) * source.AdVol.m_fValue);
        copySignal(source.VASym, source.AdSym);
        source.VAOn = true;
        source.AdOn = false;
        preset.m_uOtherElements |= uint8_t(kMadeAnalog << s);
    }
}

// --- Versions up to 40

static bool IsAdditive(SourceSettings const& source) { return source.On && source.AdOn; }
static bool IsResynthesis(SourceSettings const& source)
{
    return IsAdditive(source) && source.AdMode == kAdditiveResynthesis;
}
static bool IsOscillator(SourceSettings const& source)
{
    return IsAdditive(source) && source.AdMode != kAdditiveResynthesis;
}
static bool IsMorphing(QuasarPreset const& preset) { return preset.MorAll != kXFadeLine && preset.MorAll != kXFadePad; }

// Samplers with an empty loop at the start of the sound
static void SwitchOffSpentGrains(QuasarPreset& preset, int iSource)
{
    SourceSettings& source = preset.sources[iSource];
    QuasarZone const* pZone = findZone(preset, iSource, 0);
    // A source with more than one zone is left alone, as zone 0 would tell nothing about the
    // others.
    if (preset.numZones[iSource] != 1 || !pZone || !source.GrOn || source.GrMode != kGranularSampler)
        return;
    ZoneMarkers const& markers = pZone->markers;
    const int iLoop = preset.getSourceLoopMode(iSource);
    if (markers.timeOf(markers.loopStart) == 0.0 && markers.timeOf(markers.loopEnd) == 0.0 && iLoop != kLoopNone &&
        iLoop != kLoopAll)
        source.GrOn = false;
}

// In a morph, either all sources played the partials of a recording, or none did
static void JoinResyntheses(QuasarPreset& preset)
{
    // The first such source is the model for the others. The loop doesn't change it, because
    // IsOscillator excludes it.
    SourceSettings const* pFirst = std::find_if(std::begin(preset.sources), std::end(preset.sources), IsResynthesis);
    if (!IsMorphing(preset) || pFirst == std::end(preset.sources))
        return;
    for (int s = 0; s < kQuasarSources; ++s) {
        SourceSettings& source = preset.sources[s];
        if (!IsOscillator(source))
            continue;
        source.AdMode = kAdditiveResynthesis;
        source.AdAmpS = pFirst->AdAmpS;
        source.AdPanS = pFirst->AdPanS;
        source.AdPitS = pFirst->AdPitS;
        preset.loadAdditiveShape(s, pFirst->AdShpe);
        // Reads the names that were just copied, so it has to follow them.
        LoadOldOptions(preset, s);
    }
}

// JoinResyntheses must come before the partials' variation is set, because the sources it has
// changed are no longer oscillators and keep theirs. updateOldSources has to run afterwards, since
// it takes the variation back to 0 for plain sines.
void updateFirstSources(PresetLoad& load)
{
    QuasarPreset& preset = load.loader.getPreset();
    const int iVersion = load.version;
    if (iVersion >= 30 && iVersion <= 36 && IsMorphing(preset))
        if (const int iLoop = preset.getSourceLoopMode(0); iLoop >= 0)
            for (int s = 1; s < kQuasarSources; ++s)
                if (preset.sources[s].On)
                    preset.setSourceLoopMode(s, LoopMode(iLoop));
    if (iVersion == 33)
        preset.Volume.m_fValue = preset.Volume.m_fValue / 0.7943f; // may be more than 1: that was its range
    if (iVersion < 35)
        for (int s = 0; s < kQuasarSources; ++s)
            SwitchOffSpentGrains(preset, s);
    if (iVersion < 36)
        JoinResyntheses(preset);
    if (iVersion < 38)
        preset.PrsetLoc.clear();
    // A modulated number counts as more than one partial, because it can rise while playing.
    if (iVersion < 41)
        for (SourceSettings& source : preset.sources)
            if (IsOscillator(source) &&
                (numPartialsForParam(source.AdNOsc.m_fValue) > 1 || source.AdNOsc.m_uNumModulators))
                source.AdPVar.m_fValue = 1.0f;
}

// A sine has no symmetry; in the middle or below, partials had no variation either
static bool IsPlainSine(QuasarPreset& preset, SourceSettings& source)
{
    if (!IsOscillator(source) || !source.additiveShapeIsSine || source.AdPVar.m_uNumModulators)
        return false;
    ControlSignalCSD const& symmetry = source.AdSym;
    if (symmetry.getNumSlotsOn() == 0)
        return symmetry.m_fValue - 0.5f < 0.0001f;
    if (symmetry.getNumSlotsOn() > 1)
        return false;
    int n = 0;
    while (!symmetry.isSlotActive(n))
        ++n;
    if (symmetry.getSlotSelector(n) != kModPerform)
        return false;
    // Depths run from 0 to 1, with 0.5 as none. A control at 1 with depth 0.75 adds 0.5, so a base
    // of 0 ends in the middle and the sine counts as plain.
    const float fControl = preset.getPerformValue(symmetry.getSlotId(n));
    return std::abs(fControl * (2.0f * symmetry.getSlotDepth(n) - 1.0f) + symmetry.m_fValue - 0.5f) < 0.0001f;
}

// --- Versions 41 to 43 had another law for the volumes in modulation maps

static void UpdateVolumeMaps(QuasarPreset& preset, int iVersion)
{
    // Maps are marked first and scaled afterwards, so one that several sources use is scaled just
    // once. Names count from 1: "Fmt 3" marks aMaps[2], and numbers outside the range are ignored.
    bool aMaps[kQuasarModMaps] = {};
    const auto mark = [&](std::string_view sShape) {
        int i = 0;
        if (sShape.starts_with("Fmt ") && takeNumber(sShape = sShape.substr(4), i) && i >= 1 && i <= kQuasarModMaps)
            aMaps[i - 1] = true;
    };
    for (SourceSettings const& source : preset.sources) {
        if (iVersion > 41) // partials had today's law until then
            mark(source.AdAmpS);
        mark(source.SpAmpS);
    }
    for (int i = 0; i < kQuasarModMaps; ++i)
        if (aMaps[i])
            preset.modMapCurves[i].scale(std::cbrt(4.0f), 0);
}

// --- Pitch correction was part of the partials' variation

static void CorrectPitch(SourceSettings& source)
{
    // Turns the upper half of the variation into a correction that falls as the variation rises:
    // 0.75 gives 0.5, and 1 gives 0. The modulators then have to pull the other way, so their
    // depths are mirrored around 0.5, such as 0.7 to 0.3. The copy comes first, because both steps
    // change what it brings.
    const float fVariation = source.AdPVar.m_fValue;
    if (!IsResynthesis(source) || fVariation <= 0.5f)
        return;
    copySignal(source.PCorAm, source.AdPVar);
    source.PCorAm.m_fValue = 2.0f * (1.0f - fVariation);
    for (int n = 0; n < source.PCorAm.m_uNumModulators; ++n)
        source.PCorAm.setSlotDepth(n, 1.0f - source.PCorAm.getSlotDepth(n));
    source.PCorOn = true;
}

void updateOldSources(PresetLoad& load)
{
    QuasarPreset& preset = load.loader.getPreset();
    const int iVersion = load.version;
    if (iVersion < 34 || iVersion == 35)
        for (SourceSettings& source : preset.sources)
            if (IsPlainSine(preset, source))
                source.AdPVar.m_fValue = 0.0f;
    if (iVersion >= 41 && iVersion <= 43)
        UpdateVolumeMaps(preset, iVersion);
    // In a morph, one filter that is on brings in the other two.
    if (iVersion < 45 && IsMorphing(preset))
        for (SourceSettings& source : preset.sources)
            if (source.F[0].On || source.F[1].On || source.F[2].On)
                source.F[0].On = source.F[1].On = source.F[2].On = true;
    if (iVersion < 93)
        for (SourceSettings& source : preset.sources)
            CorrectPitch(source);
}

// Noise was a mode of the spectral element
void updateSpectralModes(QuasarPreset& preset)
{
    // Mode 0 was the noise and the rest move down by one, so 1 becomes 0. This may run only once
    // per preset: in a second pass, an element that has just become mode 0 would be taken for
    // noise.
    for (int s = 0; s < kQuasarSources; ++s)
        if (SourceSettings& source = preset.sources[s]; source.SpMode != 0)
            --source.SpMode;
        else if (source.SpOn) {
            source.SpOn = false;
            source.NsOn = true;
            copySignal(source.NsVol, source.SpVol);
            copySignal(source.NsHp, source.SpHp);
            copySignal(source.NsLp, source.SpLp);
            // These flags lie above those of useAnalogElements, which take the lowest
            // kQuasarSources bits.
            preset.m_uOtherElements |= uint8_t(kMadeNoise << s);
        }
}
}

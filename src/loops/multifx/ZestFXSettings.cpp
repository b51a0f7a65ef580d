/*
 * Loads settings, and translates those of an older version and presets of a predecessor into
 * today's parameters. Old settings only have their parameters renumbered through a table before
 * the base class loads them. Presets are read into TLegacyValues, converted value by value, and
 * then set as parameters. The conversion must run in the preset's order, since some values change
 * or depend on others. The result stays in m_Legacy, which ConvertLegacyParameter uses as well.
 */
#include "loops/multifx/LegacyPreset.h"
#include "loops/multifx/ZestFXShell.h"
#include <cmath>

inline namespace vxdsp {

using namespace Zest;

using C = CCTRLController;

static constexpr int kLegacyExciter = 21; // it had an amount of its own, and is a type of distortion now

// Our parameters by their numbers in presets of the predecessor: of its first version, and of all others
static constexpr int16_t kFirstParams[] = {
    kDistortionOn, kDrive2, kDrive3, kFilterOn, kCutoff, kResonance, kCompressorOn, kCompressorAmount,
    kCompressorMode, kNoTarget, kMix, kOutput, kNoTarget, kNoTarget, kNoTarget, kNoTarget, kNoTarget
};
// The literal indices into m_afOld, m_afNew and pValues below are positions in this table, such as
// 14 for the filter type, 18 for the cutoff and 33 for the first LFO's target. Moving an entry
// breaks them.
static constexpr int16_t kLegacyParams[] = {
    kBandPassOn, kLowCutoff, kHighCutoff, kLowResonance, kHighResonance, kRejectMix, kNoTarget, kDistortionOn,
    kDrive1, kDrive2, kDrive3, kLegacyExciter, kFilterOn, kFilterMix, kFilterType, kAttack, kRelease, kEnvelopeDepth,
    kCutoff, kResonance, kModFXOn, kModFXMix, kModFXRate, kBassOn, kBassAmount, kBassTune, kCompressorOn,
    kCompressorAmount, kCompressorRelease, kNoTarget, kMix, kOutput, kLfo1On, kLfo1Target, kLfo1Shape, kLfo1Depth,
    kLfo1Rate, kLfo1Sync, kLfo2On, kLfo2Target, kLfo2Shape, kLfo2Depth, kLfo2Rate, kLfo2Sync, kXTarget1, kYTarget1,
    kCompressorMode, kBassMode, kNoTarget, kNoTarget, kNoTarget, kNoTarget, kNoTarget
};

// Our parameters by their numbers in settings of version 6, from 1 on; -1: gone
static constexpr int16_t kVersion6[] = {
    kBandPass, kBandPassOn, kLowCutoff, kHighCutoff, kLowResonance, kHighResonance, kRejectMix, kBandPassType,
    kDistortion, kDistortionOn, kDrive1, kDrive2, kDrive3, kLegacyExciter, kFilter, kFilterOn, kFilterMix,
    kFilterType, kAttack, kRelease, kEnvelopeDepth, kInputScale, kCutoff, kResonance, kFilterDrive, kModFX, kModFXOn,
    kModFXMix, kModFXRate, kBass, kBassOn, kBassMode, kBassAmount, kBassTune, kCompressor, kCompressorOn,
    kCompressorMode, kCompressorAmount, kCompressorRelease, kMaster, kLimiter, kMix, kOutput, kLfo1, kLfo1On,
    kLfo1Target, kLfo1Shape, kLfo1Depth, kLfo1Sync, kLfo1Rate, kLfo2, kLfo2On, kLfo2Target, kLfo2Shape, kLfo2Depth,
    kLfo2Sync, kLfo2Rate, kPad, kXTarget1, kYTarget1, kXDepth1, kYDepth1, kX, kY, -1, kInputGain, kEnvelopeOn,
    kEnvelopeTarget, -1, -1, kNoTarget, -1, kDistortionType1, kDistortionType2, kDistortionType3, -1, -1, -1, -1, -1,
    -1, kXOn, kYOn, kModFXMode, kXTarget2, kYTarget2, kXDepth2, kYDepth2
};

// Targets by their codes in the predecessor's menus
static constexpr int16_t kLegacyTargets[] = {
    kLowCutoff, kHighCutoff, kLowResonance, kHighResonance, kRejectMix, kDrive1, kDrive2, kDrive3, kLegacyExciter,
    kFilterMix, kAttack, kRelease, kEnvelopeDepth, kCutoff, kResonance, kModFXMix, kModFXRate, kBassAmount,
    kBassTune, kCompressorAmount, kCompressorRelease, kMix, kOutput
};

// Synced rates, from 1/48 on: each length as triplet, straight and dotted
static constexpr float kLegacyRates[] = {
    1.0f / 48.0f, 1.0f / 32.0f, 3.0f / 64.0f, 1.0f / 24.0f, 1.0f / 16.0f, 3.0f / 32.0f, 1.0f / 12.0f, 1.0f / 8.0f,
    3.0f / 16.0f, 1.0f / 6.0f, 1.0f / 4.0f, 3.0f / 8.0f, 1.0f / 3.0f, 1.0f / 2.0f, 3.0f / 4.0f, 2.0f / 3.0f, 1.0f,
    3.0f / 2.0f, 4.0f / 3.0f, 2.0f, 3.0f, 8.0f / 3.0f, 4.0f, 6.0f, 16.0f / 3.0f, 8.0f, 12.0f, 32.0f / 3.0f, 16.0f,
    24.0f, 64.0f / 3.0f, 32.0f, 48.0f
};

static constexpr long kFirstType = 'K' << 24 | 'e' << 16 | 'C' << 8 | 'r',
                      kLaterType = 'K' << 24 | 'e' << 16 | 'P' << 8 | '3';
static std::span<int16_t const> LegacyParams(bool bFirst)
{
    return bFirst ? std::span<int16_t const>(kFirstParams) : std::span<int16_t const>(kLegacyParams);
}

CStoredSetting CZestFXShell::MakeSetting()
{
    CStoredSetting setting = PlainSetting();
    AddOrder(setting);
    AddEnd(setting);
    return setting;
}

bool CZestFXShell::ConvertOldSetting(CStoredSetting& setting)
{
    static constexpr TTargetMenu kTargetMenus[] = { { kXTarget1, 0 },
                                                    { kXTarget2, 0 },
                                                    { kYTarget1, 0 },
                                                    { kYTarget2, 0 },
                                                    { kEnvelopeTarget, kEnvelopeOn },
                                                    { kLfo1Target, kLfo1On },
                                                    { kLfo2Target, kLfo2On } };
    // Old numbers count from 1, so number 1 reads entry 0, kBandPass. Numbers outside the table
    // answer -1, like parameters that are gone.
    return ConvertSetting(
        setting, kOldVersion,
        [](long l) { return l >= 1 && l <= long(std::size(kVersion6)) ? long(kVersion6[l - 1]) : -1L; }, kTargetMenus,
        kNoTarget);
}

bool CZestFXShell::IsLegacySettingType(tSetHeader const& header) const
{
    return header.version == kOldVersion && GetPlugInIDFromSetting(&header) == uint32_t(m_ePlugInID);
}

unsigned char* CZestFXShell::CreateVersion7SettingFromLegacySetting(void const* pBlob, long lSize)
{
    return CopyConvertedSetting(pBlob, lSize);
}

float CZestFXShell::ConvertLegacyParameter(float fValue, long lIndex, bool bFirstVersion)
{
    // Depends on the preset that was loaded last, because cutoff, LFO rates and depths need
    // neighbouring values. lIndex is one of our parameters, not a position in the preset.
    return m_Legacy.Convert(fValue, lIndex, bFirstVersion);
}

bool CZestFXShell::OnSetSettings(void const* pBlob, long lSize, long lFlags)
{
    CStoredSetting setting(pBlob, lSize);
    const bool bOld = ConvertOldSetting(setting);
    // Gets the converted copy. If the base class refuses it, module order and modules stay
    // untouched.
    if (!CPlugInShell::OnSetSettings(setting.Data(), setting.Size(), lFlags))
        return false;
    if (bOld)
        ResetModuleOrder();
    LoadModules(setting, kFilterType, true);
    return true;
}

bool CZestFXShell::CheckCompatibility(void const* pBlob, long lSize, std::vector<TConvertAutoParam>* pConversions)
{
    if (CPlugInShell::CheckCompatibility(pBlob, lSize, pConversions))
        return true;
    const long lType = LegacyPresetType(pBlob, lSize, 1024);
    if (lType != kFirstType && lType != kLaterType)
        return false;
    // Without pConversions the caller just learns that the preset fits. Otherwise each position is
    // listed, 17 for the first version and 53 for later ones, including those that lead to
    // kNoTarget.
    for (long i = 0; pConversions && i < long(LegacyParams(lType == kFirstType).size()); ++i)
        pConversions->push_back({ i, 200 });
    return true;
}

bool CZestFXShell::ConvertLegacyAutomation(std::vector<TConvertAutoEvent>& vIn, std::vector<TConvertAutoEvent>& vOut,
                                           void const* pBlob, long lSize)
{
    const std::span<int16_t const> params = LegacyParams(LegacyPresetType(pBlob, lSize, 1024) == kFirstType);
    // Works on copies, so vIn stays as it is. Events with flag 1 or a number outside the table are
    // dropped. Number 4 of the first version and 18 of later ones both become kCutoff; just the
    // number is translated here.
    for (TConvertAutoEvent event : vIn)
        if (!(event.flags & 1) && event.index >= 0 && event.index < long(params.size())) {
            event.index = params[event.index];
            vOut.push_back(event);
        }
    return true;
}

float CZestFXShell::TLegacyValues::Cutoff(float f)
{
    // With cutoff 0.8 and envelope depth 0.25, f becomes 0.6. An active LFO of depth 0.5 on target
    // code 12, the envelope's depth, then takes off 0.6 * 0.04 * 0.5 and leaves 0.588.
    f *= 1.0f - m_afOld[17]; // an envelope's depth lowered it
    // Depth reads this lowered cutoff later, still on the old scale and without the LFOs' share.
    m_afOld[18] = f;
    for (int iLfo : { 32, 38 }) // and so did LFOs that moved this depth: target and depth follow their switch
        if (LegacyCode(m_afOld[iLfo + 1]) == 12 && m_afOld[iLfo] != 0.0f)
            f -= f * 0.04f * m_afOld[iLfo + 3];
    return ConvertOldFreqToNew(f);
}

float CZestFXShell::TLegacyValues::Rate(float f, bool bSynced, float fShape) const
{
    if (!bSynced)
        return f == 0.0f ? 0.01f : 8.0f * f;
    // Random shapes use the entry three places earlier, which is the same kind of note at half the
    // length. f = 0.5 gives index 16, a length of 1; with a random shape it is 13, a length of
    // 1/2.
    const int iRandom = fShape == 5.0f || fShape == 12.0f ? 3 : 0;
    // The scale runs backwards: f = 1 gives 1/48. f = 0 would give index 33, so the clamp brings
    // it to the last entry, 48.
    return kLegacyRates[std::clamp(int((1.0f - f) * 33.0f) - iRandom, 0, int(std::size(kLegacyRates)) - 1)];
}

float CZestFXShell::TLegacyValues::Depth(float f, float fTarget) const
{
    const float fCutoff = m_afOld[18], fHalf = 0.5f * f;
    switch (int(fTarget)) {
    case kCutoff:
        // The cutoff's scale isn't linear, so the depth is measured as twice the converted
        // distance from the cutoff to half the depth away. It is measured upwards unless that
        // passes 1: cutoff 0.9 with depth 0.4 would reach 1.1, so the distance from 0.7 to 0.9
        // counts.
        return 2.0f * (fCutoff + fHalf > 1.0f ? ConvertOldFreqToNew(fCutoff) - ConvertOldFreqToNew(fCutoff - fHalf)
                                              : ConvertOldFreqToNew(fCutoff + fHalf) - ConvertOldFreqToNew(fCutoff));
    case kModFXRate: return 0.1f * f;
    case kEnvelopeDepth: return 0.24f * f;
    default: return f;
    }
}

float CZestFXShell::TLegacyValues::Convert(float f, long lParam, bool bFirst)
{
    switch (lParam) {
    // Rounds to steps of 1/15: 0.5 becomes 1 - 8/15 = 7/15.
    case kDrive1: return 1.0f - std::trunc((1.0f - f) * 15.0f + 1.0f) / 15.0f;
    case kFilterType:
        // Works because the type is at position 14 and the resonance at 19: 0.2 becomes 0.6, and
        // 0.5 stops at 1.
        if (const int iCode = LegacyCode(f); iCode >= 3 && iCode <= 5)
            m_afOld[19] = std::min(1.0f, 3.0f * m_afOld[19]); // the resonance, which comes later
        return ConvertOldFilterType(LegacyCode(f));
    // The first version's table has no envelope depth or LFOs, so Cutoff must not look for them
    // there.
    case kCutoff: return bFirst ? ConvertOldFreqToNew(f) : Cutoff(f);
    case kResonance: {
        // The filter type as already converted. The first version has no type at this position,
        // hence the test of bFirst first.
        const float fType = m_afNew[14];
        return bFirst ? f : fType == 37.0f ? 0.5f * f + 0.5f : fType >= 0.0f && fType <= 27.0f ? 0.9f * f : f;
    }
    case kModFXMix:
    case kModFXRate:
    case kAttack: return 0.5f * f;
    case kBassTune: return 0.5f * f + 0.25f;
    // Puts the linear range 100 to 2000 on a logarithmic one from 5 to 5000: f = 0 gives about
    // 0.43, f = 1 about 0.87.
    case kCompressorRelease: return std::log10((1900.0f * f + 100.0f) / 5.0f) / 3.0f;
    case kXTarget1:
    case kYTarget1:
    case kLfo1Target:
    case kLfo2Target: return kLegacyTargets[std::clamp(LegacyCode(f), 0, int(std::size(kLegacyTargets)) - 1)];
    case kRelease: {
        // The old range is 0.2 to 3 seconds. On the new scale the lower half reaches 1 second and
        // the upper half 10, so 3 seconds become 0.5 + 0.5 * 2 / 9, about 0.61.
        const float fSeconds = 2.8f * f + 0.2f;
        return fSeconds <= 1.0f ? 0.5f * fSeconds : 0.5f + 0.5f * (fSeconds - 1.0f) / 9.0f;
    }
    case kEnvelopeDepth: return 0.04f * m_afOld[17];
    case kLfo1Shape:
    case kLfo2Shape: {
        bool bInverted;
        const float fShape = ConvertOldLfoShape(LegacyCode(f), bInverted);
        // An inverted shape is expressed by a negative depth. The depth directly follows the shape
        // in the preset, so it is converted with the new sign.
        if (float& fDepth = m_afOld[lParam == kLfo1Shape ? 35 : 41]; bInverted)
            fDepth = -fDepth;
        return fShape;
    }
    // The sync switch comes after the rate in the preset, so its old value is read; the shape
    // comes before it and is already converted.
    case kLfo1Rate: return Rate(f, m_afOld[37] != 0.0f, m_afNew[34]);
    case kLfo2Rate: return Rate(f, m_afOld[43] != 0.0f, m_afNew[40]);
    case kLfo1Depth: return Depth(f, m_afNew[33]);
    case kLfo2Depth: return Depth(f, m_afNew[39]);
    default: return f;
    }
}

// Answers the number of values; -1: not a preset of the predecessor
long CZestFXShell::TLegacyValues::Read(void const* pBlob, long lSize, bool& bFirst)
{
    float fVersion = 0.0f;
    const long lCount = ReadLegacyPreset(pBlob, lSize, fVersion, m_afOld);
    bFirst = fVersion == 1.0f;
    // Limiting the count to the table's size lets OnSetNonPSTSettings index the table by position.
    // A version that wasn't filled in stays 0 and is refused.
    return lCount <= long(LegacyParams(bFirst).size()) && fVersion >= 1.0f && fVersion <= 3.0f ? lCount : -1;
}

bool CZestFXShell::TakesNonPSTSettings(void const* pBlob, long lSize, __KolxDictionary*)
{
    bool bFirst;
    // Reads into a temporary, so that merely asking doesn't replace the values in m_Legacy.
    return TLegacyValues().Read(pBlob, lSize, bFirst) >= 0;
}

long CZestFXShell::OnSetNonPSTSettings(void const* pBlob, long lSize, long, __KolxDictionary*)
{
    // Replaced even if the preset turns out to be unreadable; the controllers, however, are reset
    // only after the check.
    TLegacyValues& values = m_Legacy = {};
    bool bFirst;
    const long lCount = values.Read(pBlob, lSize, bFirst);
    const std::span<int16_t const> params = LegacyParams(bFirst);
    if (lCount < 0)
        return kErrSetting;
    float const* const pNew = values.m_afNew;
    // Ascending order is essential: filter type before resonance, cutoff before LFO depths, and
    // each LFO's target and shape before its depth and rate.
    for (size_t i = 0; i < size_t(lCount); ++i)
        values.m_afNew[i] = values.Convert(values.m_afOld[i], params[i], bFirst);

    ResetAllControllersToDefaultValue(); // for parameters that the preset doesn't have
    ResetModuleOrder();
    if (lCount > 43) { // synced rates need their switch first
        SetParam(kLfo1Sync, pNew[37], C::kModeLoad);
        SetParam(kLfo2Sync, pNew[43], C::kModeLoad);
    }
    for (size_t i = 0; i < size_t(lCount); ++i)
        SetParam(params[i], pNew[i], C::kModeLoad);
    // Has to follow the loop, as it overwrites amounts, targets and depths that the loop has set.
    // The first version has no exciter.
    if (!bFirst)
        PlaceLegacyExciter(pNew);
    // The presets hold targets for the pad but no depths, so it gets the full depth.
    SetParam(kXDepth1, 1.0f);
    SetParam(kYDepth1, 1.0f);
    if (CtrlValue(kFilterType) == float(eType_Peaking))
        SetParam(kFilterDrive, 0.5f);
    // The first version's table has no filter type, so the default would remain.
    if (bFirst)
        SetParam(kFilterType, float(eType_LP2_BQ));
    return 0;
}

// Bit crusher, grit and dirt each had a fixed place, which are the three distortions now, and the exciter an extra one.
// It takes the first distortion whose amount is 0 and isn't modulated; if that is the second, the bit crusher moves
// there and the exciter takes the first. Without a free one the exciter is gone, and its modulators are switched off.
void CZestFXShell::PlaceLegacyExciter(float const* pValues)
{
    // Targets and depths are taken from the preset, not from the controllers, so a modulator moved
    // by one call of move isn't caught by the next. The last two members tell how to silence it:
    // an LFO by its switch, a pad axis by an empty target.
    const struct { int m_iMenu, m_iDepth; float m_fTarget, m_fDepth; int m_iRest; float m_fRest; } aModulators[] = {
        { kLfo1Target, kLfo1Depth, pValues[33], pValues[35], kLfo1On, 0.0f },
        { kLfo2Target, kLfo2Depth, pValues[39], pValues[41], kLfo2On, 0.0f },
        { kXTarget1, kXDepth1, pValues[44], 1.0f, kXTarget1, kNoTarget },
        { kYTarget1, kYDepth1, pValues[45], 1.0f, kYTarget1, kNoTarget },
    };
    const auto move = [&](int iFrom, int iTo, float fType, float fAmount) {
        // Relies on each distortion's type being numbered directly before its amount.
        SetParam(iTo - 1, fType);
        SetParam(iTo, fAmount);
        for (const auto& m : aModulators)
            if (m.m_fTarget == float(iFrom)) {
                SetParam(m.m_iMenu, float(iTo), C::kModeLoad); // the entry may be disabled
                SetParam(m.m_iDepth, m.m_fDepth);
            }
    };
    const float fCrusher = pValues[8], fGrit = pValues[9], fDirt = pValues[10], fExciter = pValues[11];
    const auto isFree = [&](float fAmount, int iTarget) {
        // An amount can also be below 0, as an old 0 for the bit crusher converts to 1 - 16/15. An
        // LFO counts as a modulator even if it is switched off.
        return !(fAmount > 0.0f) && std::none_of(std::begin(aModulators), std::end(aModulators),
                                                 [=](const auto& m) { return m.m_fTarget == float(iTarget); });
    };
    // An exciter without amount and modulators had no effect, so nothing needs a place.
    if (isFree(fExciter, kLegacyExciter))
        return;
    if (isFree(fCrusher, kDrive1)) {
        move(kLegacyExciter, kDrive1, CZestDistortion::kExciter, fExciter);
    } else if (isFree(fGrit, kDrive2)) {
        // With crusher 0.5 and grit 0, the second distortion becomes a crusher at 0.5, and LFOs or
        // pad axes aimed at the first follow it there.
        move(kDrive1, kDrive2, CZestDistortion::kBitCrusher, fCrusher);
        move(kLegacyExciter, kDrive1, CZestDistortion::kExciter, fExciter);
    } else if (isFree(fDirt, kDrive3)) {
        move(kDrive2, kDrive2, CZestDistortion::kGrit, fGrit);
        move(kLegacyExciter, kDrive3, CZestDistortion::kExciter, fExciter);
    } else {
        // Modulators with other targets keep running.
        for (const auto& m : aModulators)
            if (m.m_fTarget == float(kLegacyExciter))
                SetParam(m.m_iRest, m.m_fRest);
    }
}
}

/*
 * Saves and loads parameters by fixed places instead of plug-in numbers, and turns engine values
 * into settings for the vocoder. Loading first copies the whole setting into an array and adapts
 * old values there, then sets the controllers, then the voice's levels, and calls
 * ControllerChanged last. EngineChange files its values under the same places, so BandSettings and
 * VocoderSettings work for plug-ins with different parameter numbers.
 */
#include "effects/vocoder/MurmurShellBasis.h"
#include "params/SyncControllers.h"

inline namespace vxdsp {

namespace {
enum EPlace : size_t {
    kBands = 3, kLowFrequency, kHighFrequency, kFormantShift, kStretch, kResonance, kFreeze, kAttack, kRelease,
    kStereo, kUnvoiced, kSensitivity, kUnvoicedLevel, kOut = 19, kOutputLevel, kLfoRate = 42, kLfoWave,
    kLfoToFormant, kLfo2Rate = 85, kKeyboardMode = 92, kCutoff = 99, kUnison = 107, kDistortion = 110,
    kLowBandMode, kHighBandMode, kRootNote = 115, kScale
};
} // namespace

CStoredSetting CMurmurShellBasis::MakeSetting()
{
    CStoredSetting setting = NewSetting(kPlaces);
    for (size_t i = 0; i < m_Places.size(); ++i)
        if (m_Places[i])
            setting.Set(m_Places[i], CtrlValue(long(i)));
    // The levels are saved in percent from kFirstLevel on, so 0.5 becomes 50; OnSetSettings
    // divides again.
    if (CMurmur const* const p = Vocoder()) {
        const CMurmur::TLevels levels = p->GetLevels();
        for (size_t b = 0; b < levels.size(); ++b)
            setting.Set(long(kFirstLevel + b), 100.0f * levels[b]);
    }
    return setting;
}

bool CMurmurShellBasis::OnSetSettings(void const* pBlob, long lSize, long)
{
    const CStoredSetting setting(pBlob, lSize);
    if (!CheckCompatibility(setting.Header()))
        return false;
    float af[kPlaces];
    for (size_t i = 0; i < kPlaces; ++i)
        af[i] = setting.Get(long(i), std::numeric_limits<float>::quiet_NaN()); // what is missing gets its default

    // Maps 20 Hz to 0 and 20 kHz to 1: 2000 Hz gives log10(100) / 3 = 0.67. A missing value is
    // NaN, fails the comparison and stays as it is.
    if (af[kCutoff] >= 20.0f) // older settings have hertz
        af[kCutoff] = std::log10(af[kCutoff] / 20.0f) / 3.0f;
    // A rate below 0 is a note value, which means nothing without a tempo, so it gives way to the
    // default.
    for (const EPlace ePlace : { kLfoRate, kLfo2Rate })
        if (!m_bMusicalContextIsProvided && af[ePlace] < 0.0f)
            af[ePlace] = std::numeric_limits<float>::quiet_NaN();

    const auto load = [&](size_t i) {
        const bool bAsItIs = m_Places[i] == kRootNote || m_Places[i] == kScale;
        if (CCTRLController* const p = m_Places[i] ? GetController(int(i)) : nullptr)
            p->SetValue(af[m_Places[i]], CCTRLController::kModeLoad | (bAsItIs ? 0L : long(CCTRLController::kSnap)));
    };
    // Places that this plug-in doesn't have are skipped. The scale comes before the root.
    static constexpr EPlace kFirst[] = { kKeyboardMode, kUnison, kScale, kRootNote }; // others depend on them
    for (const EPlace ePlace : kFirst)
        if (const auto it = std::find(m_Places.begin(), m_Places.end(), ePlace); it != m_Places.end())
            load(size_t(it - m_Places.begin()));
    // Goes by place and not by parameter, so the order is the same throughout the family. Place 0
    // means "not saved", and what was loaded above isn't loaded twice.
    for (size_t uPlace = 1; uPlace < kPlaces; ++uPlace)
        if (const auto it = std::find(m_Places.begin(), m_Places.end(), uPlace);
            it != m_Places.end() && std::find(std::begin(kFirst), std::end(kFirst), uPlace) == std::end(kFirst))
            load(size_t(it - m_Places.begin()));

    if (CMurmur* const p = Vocoder()) {
        CMurmur::TLevels levels;
        for (size_t b = 0; b < levels.size(); ++b) {
            const float f = 0.01f * af[kFirstLevel + b];
            // NaN fails both comparisons, so a level that is missing becomes 1, as does a negative
            // or huge one.
            levels[b] = f >= 0.0f && f < 100.0f ? f : 1.0f;
        }
        p->GiveLevels(levels);
    }
    ControllerChanged();
    return true;
}

bool CMurmurShellBasis::GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue)
{
    // The base class looks values up by place, so the number is translated first. A parameter
    // without a place yields false.
    return lIndex > 0 && size_t(lIndex) < m_Places.size() && m_Places[lIndex] &&
           CPlugInShell::GetValueFromSetting(pBlob, lSize, m_Places[lIndex], fValue);
}

void const* CMurmurShellBasis::BandsProperty(int iLow, int iHigh, int iBands, int iShift, int iStretch) const
{
    const auto position = [this](int i) {
        CCTRLController const* const p = GetController(i);
        // A missing controller counts as position 0, and so does a negative position.
        return p ? float(std::max(p->GetPosition(), 0L)) / float(p->GetMaxPosition()) : 0.0f;
    };
    const float af[] = { position(iLow), position(iHigh), CtrlValue(iBands), CtrlValue(iShift), CtrlValue(iStretch) };
    return VXPlugInUserDataCpp_Data(af, sizeof af);
}

void CMurmurShellBasis::OfferFreeRatesOnly(std::initializer_list<int> rates)
{
    if (!m_bMusicalContextIsProvided)
        for (const int i : rates)
            static_cast<CCTRLSyncLfo*>(GetController(i))->EnableSyncPositions(false);
}

CMurmurSynthesis::TSettings CMurmurShellBasis::BandSettings() const
{
    // The array is indexed by place and starts with zeros, so a parameter that the plug-in lacks
    // reads as 0. That switches the modes off, but a stretch needs the replacement by 1 below.
    const auto& f = m_afEngine;
    return { .m_lBands = long(f[kBands]),
             .m_fLow = f[kLowFrequency],
             .m_fHigh = f[kHighFrequency],
             .m_fStretch = f[kStretch] > 0.0f ? f[kStretch] : 1.0f, // the filter bank has no stretch
             .m_fResonance = f[kResonance],
             .m_fSpread = f[kStereo],
             .m_bLowPass = f[kLowBandMode] == 1.0f,
             .m_bHighPass = f[kHighBandMode] == 1.0f,
             .m_bDistorts = f[kDistortion] == 1.0f };
}

// Only what the plug-ins have in common; carrier and side chain keep their defaults until the
// caller sets them.
CMurmur::TSettings CMurmurShellBasis::VocoderSettings() const
{
    const auto& f = m_afEngine;
    CMurmur::TSettings s;
    s.m_Bands = BandSettings();
    s.m_fShift = f[kFormantShift];
    s.m_fAttack = f[kAttack];
    s.m_fRelease = f[kRelease];
    s.m_bFreeze = f[kFreeze] != 0.0f;
    s.m_eUnvoiced = CMurmur::EUnvoiced(int(f[kUnvoiced]));
    s.m_fSensitivity = f[kSensitivity];
    s.m_fUnvoicedLevel = f[kUnvoicedLevel];
    s.m_fLfoRate = f[kLfoRate];
    s.m_lLfoWave = long(f[kLfoWave]);
    s.m_fLfoToFormant = f[kLfoToFormant];
    s.m_eOut = CMurmur::EOut(int(f[kOut]));
    s.m_fLevel = f[kOutputLevel];
    return s;
}
}

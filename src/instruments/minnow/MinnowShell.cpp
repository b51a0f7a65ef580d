/*
 * Connects the drum engine to the host: it sets up the parameters, passes their changes to the
 * engine, answers questions about keys, names and icons, and stores and loads settings. OnSetup
 * builds the engine and then the parameters; before that m_pSynth is null, which several of the
 * host's calls check. Later changes arrive in EngineChange. A setting holds a word for each
 * parameter number, and loading one brings in its module first and then puts the stored knobs on
 * top. Changes of many parameters are made under a CBulk.
 */
#include "instruments/minnow/MinnowShell.h"
#include "dsp/Units.h"
#include "instruments/drumlin/DS1Setting.h"
#include "platform/FileRef.h"
#include "platform/PlugInUsers.h"
#include <algorithm>
#include <cstring>

inline namespace vxdsp {

using C = CCTRLController;

static constexpr long kUniversalKey = 60; // plays a drum at its own pitch
// Settings: the header, spare bytes, then the words of all parameters
static constexpr long kWordsAt = 2056, kSettingBytes = kWordsAt + 4 * kDrumModuleWords;
using TWords = std::array<float, kDrumModuleWords>;

CMinnowShell::CMinnowShell() : CPlugInShell("Drum Synth", "DrumSynth", "Drum Synth", 0)
{
    SetPluginInfo(EPlugInID(DS1Setting::kCompact), kHasEditor | kInstrument, s_pDrumInstPath, s_pDrumInstLegacyPath);
    m_pWhat = "drum sounds that follow the keys";
}

tIOConfig const* const* CMinnowShell::GetIOConfigList() const { return s_aptMonoAndStereoOut; }

std::vector<int> CMinnowShell::GetMostImportantParameterIDs()
{
    return { int(Knob(0)), int(Knob(1)), int(Knob(2)), int(Knob(3)) };
}

long CMinnowShell::OnSetup()
{
    if (NumOutputChannels() < 1)
        return kErrLayout;
    m_pSynth = std::make_unique<CMinnow>(GetSampleRate(), NumOutputChannels(), this, CDS1SampleROM());
    m_Faders = CDS1VoiceFaders(this);
    // Without this, a repeated setup would make LoadModule store the default values as knobs that
    // the player left.
    m_pLeft = nullptr;
    const CBulk bulk(*this);
    // Creates the drum's parameters, which AddKnobs then offers as targets. The module is loaded
    // last, over the defaults.
    m_Faders.Setup(0, false, true, true, true);
    AddKnobs();
    ResetAllControllersToDefaultValue();
    m_Faders.SetupDep(0);
    LoadModule(false);
    m_bNamed = true;
    m_bTrackingWanted = false;
    MakeFolders();
    TellHost();
    return 0;
}

// Gives each category a settings folder named like its menu entry. Existing folders stay as they
// are, and without the standard folder nothing is made.
void CMinnowShell::MakeFolders()
{
    CFileRef settings;
    if (!StandardFolder(0, 3, "Plug-In Settings/Drum Synth", settings))
        return;
    C* const pCategory = GetController(kCategory);
    for (long c = 0; c <= pCategory->GetMaxPosition(); ++c) {
        char acName[64];
        pCategory->MapFaderPosToString(acName, sizeof acName, c);
        CFileRef folder = settings;
        folder.AddToPath(acName, true);
        if (!folder.Exists())
            CFileUtilCreateDir(folder, 0755);
    }
}

void CMinnowShell::OnTickleMemory() { m_pSynth->TickleMemory(); }

void CMinnowShell::OnIdle()
{
    if (m_bTells.Take())
        TellHost();
}

void CMinnowShell::EngineChange(long lIndex, float fValue)
{
    // The middle knobs have no branch here, as they act through the drum parameters they move. A
    // category has at most ten modules, so each module gets a seed of its own: category 2, module
    // 3 gives 100 * 23 = 2300.
    CMinnowBackplane& drum = m_pSynth->Backplane();
    if (lIndex >= kFirstVoiceParam)
        drum.SetVoiceParam(lIndex, fValue);
    else if (lIndex == kModule)
        drum.NewModule(100 * long(10.0f * CtrlValue(kCategory) + fValue));
    else if (lIndex == Knob(0))
        drum.SetPitchOffset(fValue);
    else if (lIndex == Knob(kVolumeKnob))
        SetOutputGain(GainFromDb(fValue));
}

// What the host shows of the sound

char const* CMinnowShell::GetPatchName() const
{
    if (m_bNamed)
        for (TDrumModuleName const& name : GetDrumModuleNames())
            if (name.m_lCategory == m_lCategory && name.m_lModule == m_alModules[m_lCategory])
                return name.m_pName;
    return nullptr;
}

// An offset of 12 semitones puts the root key at 60 - 12 = 48.
int CMinnowShell::GetRootKey() const { return int(float(kUniversalKey) - CtrlValue(kKeyOffset)); }

bool CMinnowShell::GetKeyLabel(int iKey, char* pBuffer, unsigned long uSize) const
{
    // Other keys leave the buffer untouched, though the result is true for them as well.
    if (pBuffer && uSize >= 3 && m_pSynth && iKey == GetRootKey())
        utf8_strlcpy(pBuffer, "Root Key", uSize);
    return true;
}

bool CMinnowShell::SetRootKey(unsigned char uKey, bool bKeyTracking)
{
    if (!m_pSynth)
        return true;
    if (uKey != 255)
        m_pSynth->Backplane().m_lRootKey = uKey;
    const bool bTracks = CtrlValue(kKeyTracking) != 0.0f;
    // The wish is kept even if the present module cannot track keys; Choose fulfils it when a
    // module that can is chosen.
    m_bTrackingWanted = m_bTrackingWanted || (bKeyTracking && !bTracks);
    if (bKeyTracking != bTracks && CanTrackKeys())
        Set(kKeyTracking, bKeyTracking ? 2.0f : 0.0f);
    return true;
}

void CMinnowShell::SetValueForKey(void const* pKey, void const* pValue)
{
    if (!IsKey(pKey, "TrackIconNotificationDict"))
        return CPlugInShell::SetValueForKey(pKey, pValue);
    // A null value takes the icon away, while a value of another type leaves the present one.
    if (auto const* const p = KolxCast<__KolxDictionary>(pValue))
        m_pTrackIcon = KolxAdopt(__KolxDictionary::CreateCopy(p));
    else if (!pValue || pValue == kKolxNull)
        m_pTrackIcon = nullptr;
}

void const* CMinnowShell::GetValueForKey(void const* pKey)
{
    return IsKey(pKey, "CanChangeTrackIcon") ? KolxLend(KolxNumberWithInt(1)) : CPlugInShell::GetValueForKey(pKey);
}

void CMinnowShell::Notify(long lCode, void const* pData)
{
    if (lCode == kPreview && m_pSynth) {
        SetNeedPermanentProcess(true);
        m_pSynth->Preview(pData != nullptr);
    } else if (lCode == kIcon) {
        m_iIcon = IntFromKolxNumber(pData);
    }
    CPlugInShell::Notify(lCode, pData);
}

void const* CMinnowShell::OnGetProperty(void const* pID)
{
    if (VXPropertyIDCpp(pID).GetMainID() != kKnobNames)
        return CPlugInShell::OnGetProperty(pID);
    VXPlugInUserDataCpp_Array names;
    // Before OnSetup there are no knob controllers to ask, so the array stays empty.
    for (long m = 0; m < kKnobs && m_pSynth; ++m)
        names.Append(KolxAdopt(KolxStringCreate(GetController(int(Knob(m)))->m_pName)).Get());
    return names;
}

void const* CMinnowShell::GetPropertyInfo(void const* pID)
{
    if (VXPropertyIDCpp(pID).GetMainID() != kKnobNames)
        return CPlugInShell::GetPropertyInfo(pID);
    return VXPlugInUserDataCpp_PropertyInfo(false, true);
}

// Settings

bool CMinnowShell::CheckCompatibility(tSetHeader const& header)
{
    return DS1Setting::IsMaker(header) && short(header.version) >= 1;
}

CStoredSetting CMinnowShell::MakeSetting()
{
    const CHold hold(*this); // no other thread may change the module meanwhile
    TWords words{};
    // Word 0 stays zero, as parameters count from 1. The faders then write the drum's values over
    // these words, so the order matters.
    for (long i = 1; i < kDrumModuleWords; ++i)
        words[i] = CtrlValue(i);
    m_Faders.SetSettingDataFromFaders(words, 0, true);
    CStoredSetting setting = NewSetting(0);
    // Zeros fill the space after the header, so that the words begin at byte 2056 whatever the
    // header's size.
    setting.AppendZeros(size_t(kWordsAt - setting.Size()));
    setting.Append(words.data(), sizeof words);
    setting.SetCount(kDrumModuleWords);
    return setting;
}

// Both the bytes at hand and the size stated in the header must cover all words, because the
// readers copy without further checks.
static bool IsOwn(tSetHeader const& header, long lSize)
{
    return DS1Setting::IsMaker(header) && header.plugInID == DS1Setting::kCompact && lSize >= kSettingBytes &&
           long(header.size) >= kSettingBytes;
}

bool CMinnowShell::GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue)
{
    // The length is tested before the header is read, so that a short blob is refused unread.
    if (!pBlob || lSize < kSettingBytes || !IsOwn(ReadSetHeader(pBlob), lSize) || lIndex < 0 ||
        lIndex >= kDrumModuleWords)
        return false;
    // The word of parameter 591, the module, lies at 2056 + 4 * 591 = 4420. Copying bytes works at
    // any alignment of the blob.
    std::memcpy(&fValue, static_cast<char const*>(pBlob) + kWordsAt + 4 * lIndex, sizeof fValue);
    return true;
}

// Loads the module, its knobs and other parameters that people can turn. The rest comes with the module.
bool CMinnowShell::OnSetSettings(void const* pBlob, long lSize, long)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    const bool bOwn = header.plugInID == DS1Setting::kCompact;
    if (!CheckCompatibility(header) || (bOwn && !IsOwn(header, lSize)))
        return false;
    {
        const CBulk bulk(*this);
        // For a setting of the large synthesizer the words stay zero, which chooses category 0 and
        // module 0 and, as the volume attribute is not 41, leaves the module's own knob values.
        TWords words{};
        if (bOwn)
            std::memcpy(words.data(), static_cast<char const*>(pBlob) + kWordsAt, sizeof words);
        const auto whole = [&](long l) {
            const float f = words[l];
            return f >= 0.0f && f < float(kModules) ? long(f) : -1; // also for NaN
        };
        SetModule(whole(kCategory), whole(kModule));
        m_bNamed = !bOwn;
        // Runs even if SetModule refused, and then loads the present module afresh. The stored
        // values must follow it, or the module's data would overwrite them.
        LoadModule(false);
        if (words[Knob(kVolumeKnob) + 1] == kVolumeAttribute)
            for (long m = 0; m < kKnobs; ++m)
                Set(Knob(m), words[Knob(m)]);
        // Key tracking is taken over only if the module just loaded offers it.
        for (const long i : { kMode, kFilterTracking, kKeyTracking })
            if (bOwn && (i != kKeyTracking || CanTrackKeys()))
                Set(i, words[i]);
        ShowReset();
    }
    // Comes after the bulk has closed, when the targets have reached their final positions.
    TellHost();
    return true;
}
}

// The caller owns the new object.
CPlugInShell* NewInstanceCMinnowShell() { return new CMinnowShell; }

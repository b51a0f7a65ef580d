// Settings of all versions, of one drum for another instance, and those of the compact instrument
#include "framework/FileError.h"
#include "instruments/drumlin/DS1Shell.h"
#include "instruments/drumlin/DS1Places.h"
#include "instruments/drumlin/DrumSounds.h"
#include "platform/Convert.h"
#include <algorithm>
#include <cstring>

// Packs the state of the drum instrument into one block and takes it back from there. Writing
// collects parameters, row flags, steps, step offsets and sound files in a writer that turns them
// into bytes at the end. Reading first decides what is wanted: the drum of a compact instrument, a
// second kit, the master section, one drum for another, or everything. ReadKit serves both kits,
// told apart by a flag. A full load sets the controllers first, then the kit, then hands values to
// the engine, and only after that refreshes the editor and tells the host.
inline namespace vxdsp {

using B = CDS1Backplane;
using C = CCTRLController;
using F = CDS1VoiceFaders;
using DS1Setting::CReader;

static constexpr long kShakerPreset = 8;
// kHasLastDrum is a word of the whole setting, while kRowFlags counts from the first word of a
// drum: the flags of pattern 3 are word 286 of that drum.
static constexpr long kHasLastDrum = 521, kRowFlags = 283;
static constexpr long kSpareOutput = 3;

// Looks at one word in the raw bytes without building a reader. The size test stands before
// ReadSetHeader in the condition, so the header is read only from a block that reaches past the
// switch.
bool DS1SequencerActive(void const* pData, long lSize)
{
    constexpr long kSwitch = DS1Setting::CWriter::kHead + 4 * long(B::kSequencer);
    if (!pData || lSize < kSwitch + 4 || ReadSetHeader(pData).plugInID != DS1Setting::kDrumlin)
        return false;
    float f;
    // Copied because the block need not be aligned for a float.
    std::memcpy(&f, static_cast<char const*>(pData) + kSwitch, sizeof f);
    return f != 0.0f;
}

// Fetches one value without loading the setting. The number of a global parameter is also its
// word. Drum parameters are numbered 400 apart but stored kDrumWords apart, so F::kFirst + 805 is
// parameter 5 of drum 2, at kFirstDrumWord + 2 * kDrumWords + 5. If it returns false, fValue is
// left as it was.
bool CDS1Shell::GetValueFromSetting(void const* pBlob, long lSize, long lIndex, float& fValue)
{
    const CReader setting(pBlob, pBlob ? lSize : 0);
    const long lDrum = (lIndex - F::kFirst) / 400, k = (lIndex - F::kFirst) % 400;
    const long lWord = lIndex >= F::kFirst ? DS1Setting::kFirstDrumWord + DS1Setting::kDrumWords * lDrum + k : lIndex;
    // Parameter numbers have gaps, since a drum uses fewer than the 400 numbers of its range; the
    // test of k refuses a number in such a gap. For a global parameter k is zero or negative and
    // passes.
    if (!DS1Setting::IsMaker(setting.Header()) || setting.Header().plugInID != DS1Setting::kDrumlin ||
        lIndex < B::kFirstGlobal || lIndex >= kMirror || k >= CDS1Voice::kNumParams ||
        lWord >= long(setting.Words().size()))
        return false;
    fValue = setting.Word(lWord);
    return true;
}

// Writing

long CDS1Shell::OnGetSettings(void* pBuffer, __KolxDictionary* pRequest)
{
    DS1Setting::CWriter setting;
    for (long d = 0; d < kDrums; ++d) {
        setting.SetName(d, GetVoiceName(d).c_str());
        const long lFirst = DS1Setting::kFirstDrumWord + DS1Setting::kDrumWords * d;
        for (long k = 0; k < CDS1Voice::kNumParams; ++k)
            setting.SetWord(lFirst + k, CtrlValue(DrumParam(d, k)));
        std::ranges::copy(m_Faders.HiddenDistances(d), &setting.Words()[F::WordOfDistances(d)]);
        setting.SetWord(lFirst + kBuiltInSound, float(BuiltInSound(d)));
        for (long p = 0; p < CDS1Seq::kPatterns; ++p) {
            setting.SetWord(lFirst + kRowFlags + p, float(Seq().GetRowFlags(p, d)));
            // Steps lie drum by drum, and within a drum pattern by pattern: pattern 1 of drum 2
            // starts kSteps * (2 * kPatterns + 1) words after kFirstStep. ReadSteps must use the
            // same formula.
            Drums().UpdateDS1SeqParamsFromSteps(
                &setting.Words()[DS1Setting::kFirstStep + CDS1Seq::kSteps * (CDS1Seq::kPatterns * d + p)], p, d);
        }
    }
    for (DS1Setting::TSection const& section : DS1Setting::kParams)
        for (long i = section.m_lFirst; i < section.m_lEnd; ++i)
            setting.SetWord(i, CtrlValue(i));
    // These words are set after the parameter loop so that they replace whatever the controllers
    // gave for the same numbers. A saved setting thus holds the action at rest.
    setting.SetWord(kAction, float(kRestingAction));
    setting.SetWord(kSetting2, 0.0f);
    setting.SetWord(kSeqStates, IsOn(kPatternTrigger) ? 2.0f : 0.0f);
    // Tells OnSetSettings that the setting has its own last drum, so that loading it does not put
    // the default one there.
    setting.SetWord(kHasLastDrum, 1.0f);
    // The size is in bytes, the buffer in floats: 400 bytes make 100 floats, and the section again
    // takes all 400 bytes. Without offsets there is no section, which ReadKit reads as no offsets
    // at all.
    if (const long lBytes = Drums().DS1SeqOffsetsParamSize(); lBytes > 0) {
        std::vector<float> vOffsets(size_t(lBytes) / 4);
        Drums().CreateDataFromDS1SeqOffsets(vOffsets.data());
        const auto* const p = reinterpret_cast<unsigned char const*>(vOffsets.data());
        setting.AddSection(DS1Setting::kStepOffsets, { p, p + lBytes });
    }
    m_pFiles->Write(setting, BuiltInDrums(),
                    pRequest ? KolxCast<__KolxDictionary>(pRequest->Get("TranslateAssetPaths")) : nullptr);
    // Finish comes last because it yields the bytes of everything added so far. The mask keeps the
    // low seven bits of the sub ID, so 133 becomes 5.
    auto const& vBytes = setting.Finish(uint8_t(GetPlugInSubID() & 0x7F));
    return WriteSetting(pBuffer, { vBytes.data(), long(vBytes.size()) });
}

// Reading

// Takes one drum of a setting for one of ours, or a sound file in its stead
struct CDS1Shell::TTransfer
{
    TTransfer(CReader const& setting, __KolxDictionary const* pRequest)
    {
        const auto drum = [=](char const* pKey) {
            void const* const p = pRequest ? pRequest->Get(pKey) : nullptr;
            // Keys count from kFirstKey, so kFirstKey + 3 is drum 3. A missing key or one past the
            // last drum gives -1, and one below kFirstKey stays negative; IsWanted refuses them
            // all.
            const long d = p ? LongFromKolxNumber(p) - CDS1::kFirstKey : -1;
            return d < kDrums ? d : -1;
        };
        m_lFrom = drum("ReadVoiceDataForNoteNumber");
        m_lTo = drum("WriteVoiceDataForNoteNumber");
        // Beyond this point pRequest cannot be null, because both drum numbers came out of it.
        if (!IsWanted())
            return;
        m_sName = setting.Name(m_lFrom);
        if (__KolxString const* const pName = KolxCast<__KolxString>(pRequest->Get("ChannelName")))
            m_sName = pName->Text();
        if (__KolxString const* const pFile = KolxCast<__KolxString>(pRequest->Get("ApplyAudioFile")))
            m_File.Set(pFile, kPosixPath);
        // A path that leads to no file is dropped here, so DoTransfer has to ask only IsValid, and
        // takes the drum from the setting instead.
        if (!m_File.IsFile())
            m_File.Invalidate();
    }
    bool IsWanted() const { return m_lFrom >= 0 && m_lTo >= 0; }

    long m_lFrom = -1, m_lTo = -1;
    std::string m_sName;
    CFileRef m_File;
};

// The tests go from special to general, and the first that fits ends the call. Blocks that are
// refused change nothing, since each refusal comes before the first write.
bool CDS1Shell::OnSetSettings(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pRequest)
{
    const CReader setting(pBlob, lSize);
    if (!DS1Setting::IsMaker(setting.Header()))
        return false;
    // Has to come before IsWhole, because the compact instrument has a layout of its own, whose
    // size ReadCompact checks itself.
    if (setting.Header().plugInID == DS1Setting::kCompact)
        return ReadCompact(pBlob, lSize);
    if (!setting.IsWhole())
        return false;
    // Only the kit is read: the parameters of the running instrument and its editor stay as they
    // are.
    if (m_bIntoSecondKit) {
        ReadKit(setting, true, false, pRequest);
        return true;
    }
    if (lFlags & kLoadPlayersPart) { // the master section
        {
            const CBulk bulk(*this);
            ReadParams(setting, DS1Setting::kParams[0]);
        }
        EngineTakesParams();
        TellHostOfAll();
        return true;
    }
    if (const TTransfer transfer(setting, pRequest); transfer.IsWanted()) {
        DoTransfer(setting, transfer, pRequest);
        return true;
    }
    {
        const CBulk bulk(*this);
        for (DS1Setting::TSection const& section : DS1Setting::kParams)
            ReadParams(setting, section);
        // The kit follows the parameters, because the default last drum also sets its output,
        // which ReadParams would otherwise overwrite. The default needs both the flag and a
        // setting whose word is not 1.
        ReadKit(setting, false, lFlags & kLoadFillsKit && setting.Word(kHasLastDrum) != 1.0f, pRequest);
        Set(kEnvSelect, 3.0f, kQuietly);
        EngineTakesParams();
    }
    // ReadParams passes over the selected drum, so that it is chosen here, once the kit is in
    // place.
    ShowAll(ToInt64(setting.Word(B::kVoiceSelect)));
    m_bLetsKeysGo = true;
    ForgetNews();
    BroadcastNotification(kNewsSettingLoaded, nullptr, false);
    TellHostOfAll();
    TellUnreadableFiles(m_pFiles->GetUnreadable(), m_vTold); // last, because the program may go on and save meanwhile
    return true;
}

// Parameters that a section of an older setting lacks go to their presets
void CDS1Shell::ReadParams(CReader const& setting, DS1Setting::TSection const& section)
{
    // Parameter i lies as far into the section as into its range. If the range has 12 parameters
    // and the section 10 words, the last two get their presets.
    setting.ForSections(section.m_lTag, [&](long lFirst, long lEnd) {
        for (long i = section.m_lFirst; i < section.m_lEnd; ++i) {
            C* const p = GetController(int(i));
            const long lWord = lFirst + i - section.m_lFirst;
            if (p && i != B::kVoiceSelect && i != kAction && i != kSeqStates)
                p->SetValue(lWord < lEnd ? setting.Word(lWord) : p->GetPresetValue(), C::kModeLoad);
        }
    });
}

// Fills either the playing kit or the second one. Offsets of steps are touched only for the
// playing kit, while drums, files and steps are read for both. bDefaultLast then puts a preset in
// place of the key drum.
void CDS1Shell::ReadKit(CReader const& setting, bool bSecondKit, bool bDefaultLast, __KolxDictionary* pRequest)
{
    if (!bSecondKit) {
        // Cleared first, because a setting without an offsets section never calls the function
        // below, and the old offsets would play on with the new kit.
        for (long p = 0; p < CDS1Seq::kPatterns; ++p)
            for (long d = 0; d < kDrums; ++d)
                Seq().GetOffsets(p, d) = tDS1VoiceOffsets();
        setting.ForSections(DS1Setting::kStepOffsets, [&](long lFirst, long) { // their place is fixed
            const auto bytes = setting.BytesFrom(std::min(lFirst, DS1Setting::kFixedWords));
            Drums().SetAllDS1SeqOffsetParams(bytes.data(), long(bytes.size()));
        });
    }
    ReadDrums(setting, bSecondKit);
    m_pFiles->Read(setting, bSecondKit, pRequest, !bDefaultLast);
    for (long d = 0; d < kDrums; ++d) {
        // Taken before the samples are registered, so that the number from the setting counts
        // whatever registering does to the word. It is one more than the number of the sound: 5
        // means sound 4, and 0 means none.
        const long lBuiltIn = long(Drums().VoiceWord(d, kBuiltInSound, bSecondKit));
        Drums().RegisterSampleInfo(d, bSecondKit, m_pFiles->Drum(d, bSecondKit).m_vSamples);
        if (lBuiltIn >= 1)
            RegisterNewSampleROM(lBuiltIn - 1, d, bSecondKit);
    }
    if (setting.HasSteps())
        ReadSteps(setting, bSecondKit);
    // Comes last, since anything read for this drum before has to give way to the preset.
    if (bDefaultLast) {
        SetPresetVoice(B::kKeyDrum, kShakerPreset, false);
        SetVoiceName(B::kKeyDrum, GetStartDrumName(kShakerPreset));
        Set(B::kOutput + B::kKeyDrum, float(kSpareOutput), C::kModeLoad);
    }
}

void CDS1Shell::ReadDrums(CReader const& setting, bool bSecondKit)
{
    // If no drum has a name, they become "Voice 1", "Voice 2" and so on. As soon as one has a
    // name, the others keep their empty ones.
    bool bNamed = false;
    for (long d = 0; d < kDrums; ++d)
        bNamed = bNamed || !setting.Name(d).empty();
    for (long d = 0; d < kDrums; ++d) {
        SetVoiceName(d, bNamed ? setting.Name(d) : "Voice " + std::to_string(d + 1), bSecondKit);
        // Zeroed anew for each drum, so that words the setting does not fill are 0 and not those
        // of the drum before.
        float afWords[F::kBlock] = {};
        F::SetVoiceDataFromSettingData(afWords, setting.Words(), d);
        for (long k = 0; k < B::kVoiceWords; ++k)
            Drums().VoiceWord(d, k, bSecondKit) = afWords[k];
        TakeWords(d, B::kVoiceWords, bSecondKit);
        F::TDistances distances;
        for (long j = 0; j < F::kLinks; ++j)
            distances[j] = setting.Word(F::WordOfDistances(d) + j);
        // The faders hold the distances of the playing kit only; those of the second kit wait in
        // an array of their own.
        if (bSecondKit)
            m_aSecondDistances[d] = distances;
        else
            m_Faders.TakeHiddenDistances(d, distances);
    }
}

void CDS1Shell::ReadSteps(CReader const& setting, bool bSecondKit)
{
    for (long d = 0; d < kDrums; ++d)
        for (long p = 0; p < CDS1Seq::kPatterns; ++p)
            Drums().UpdateDS1SeqStepsFromParams(
                &setting.Words()[DS1Setting::kFirstStep + CDS1Seq::kSteps * (CDS1Seq::kPatterns * d + p)], p, d,
                bSecondKit);
}

// The audio thread hears of all parameters before its next block. Editing needs some now.
void CDS1Shell::EngineTakesParams()
{
    for (long i = B::kSeqLength; i < B::kGroupLevel; ++i)
        PatternParamChange(i, CtrlValue(i));
    for (long d = 0; d < kDrums; ++d) {
        float fMod, fVia;
        // Called for its effect on the drum; the two values it returns are not needed here.
        Drums().AssignPan(d, CtrlValue(B::kPanning + d), fMod, fVia, false);
        m_afLevels[d] = CtrlValue(B::kLevel + d);
    }
    Seq().SelectPattern(long(CtrlValue(B::kPattern)));
    SetNeedPermanentProcess(IsOn(B::kSequencer) || m_bConnected);
}

// Brings the editor in line with a new setting. The drum is selected before the faders are set,
// because they show the row of the selected drum. The clamp is needed as the number comes straight
// from the setting.
void CDS1Shell::ShowAll(long lDrum)
{
    const CSilence silence(*this);
    for (long p = 0; p < CDS1Seq::kPatterns; ++p)
        MarkPattern(p);
    m_lStep = 0;
    Drums().SetSelectedStep(0);
    Set(kStepSelect, 0.0f, kQuietly);
    SelectDrum(std::clamp(lDrum, 0L, kDrums - 1));
    SetAllDS1SeqFaders(true);
}

// With a valid sound file, the drum gets the sample preset and that file. Otherwise the whole
// setting goes through the second kit, and the drum from there through the clipboard; what both
// held before is lost.
void CDS1Shell::DoTransfer(CReader const& setting, TTransfer const& transfer, __KolxDictionary* pRequest)
{
    const long lFrom = transfer.m_lFrom, lTo = transfer.m_lTo;
    if (transfer.m_File.IsValid()) {
        SetPresetVoice(lTo, kSamplePreset, false);
        SelectDrum(lTo);
        SetVoiceName(lTo, transfer.m_sName);
        if (LoadSample(lTo, transfer.m_File)) {
            Set(kEnvZoom, 1.0f);
            Set(kEnvSelect, 3.0f);
            // These numbers name no drum, which is why lTo was selected above. The decay follows
            // the length of the sample: 2 seconds give 0.2.
            Set(kMirror + Place::Env(4, Place::kDecay), 0.1f * SampleSeconds(lTo));
            for (const auto& [lPlace, f] : { std::pair(Place::Env(4, Place::kAttackX1), 0.3f),
                                             { Place::Env(4, Place::kAttackY1), 0.3f },
                                             { Place::Env(4, Place::kAttackX2), 0.7f },
                                             { Place::Env(4, Place::kAttackY2), 0.7f } })
                Set(kMirror + lPlace, f);
        } else {
            // The drum has already got the sample preset and its new name by now, and keeps them.
            FileError(*this, transfer.m_File);
        }
        ResetSamplerFaders(lTo);
        DS1SampleMenu();
        return TellHostOfAll();
    }
    ReadKit(setting, true, false, pRequest);
    CopyDS1Voice(lFrom, true);
    SetClipboardVoiceName(transfer.m_sName);
    // Level and panning lie outside the words of a drum, so they are carried over by hand: from
    // drum 2 to drum 5, word kLevel + 2 goes to parameter kLevel + 5.
    for (const long lFirst : { long(B::kLevel), long(B::kPanning) })
        Set(lFirst + lTo, setting.Word(lFirst + lFrom));
    PasteDS1Voice(lTo, kNoPattern, false);
}

// Reads a setting of the compact instrument: its drum becomes the first one, at the pitch that its knob has given it
bool CDS1Shell::ReadCompact(void const* pBlob, long lSize)
{
    constexpr long kHead = 2056, kCategory = 590, kModule = 591, kPitch = 600;
    std::vector<float> vWords(size_t{ kDrumModuleWords });
    if (lSize < kHead + 4 * kDrumModuleWords || m_bIntoSecondKit)
        return false;
    std::memcpy(vWords.data(), static_cast<char const*>(pBlob) + kHead, 4 * vWords.size());
    float afWords[F::kBlock] = {};
    // The last point at which the setting can be refused; up to here only local buffers were
    // filled.
    if (!F::SetVoiceDataFromSettingData(afWords, vWords, 0))
        return false;
    {
        const CBulk bulk(*this);
        for (long d = 1; d < kDrums; ++d) {
            SetPresetVoice(d, 0, false);
            SetVoiceName(d, GetStartDrumName(0));
        }
        // Drum 0 gives up its old sound before its words are overwritten.
        UnRegister(0, false);
        for (long k = 0; k < CDS1Voice::kNumParams; ++k)
            Drums().VoiceWord(0, k) = afWords[k];
        TakeWords(0, CDS1Voice::kNumParams);
        m_Faders.SetFadersFromModViaAmntData(vWords);
        // Both numbers must match. If none does, the name of drum 0 stays.
        for (TDrumModuleName const& name : GetDrumModuleNames())
            if (float(name.m_lCategory) == vWords[kCategory] && float(name.m_lModule) == vWords[kModule])
                SetVoiceName(0, name.m_pName);
        if (afWords[kBuiltInSound] >= 1.0f)
            RegisterNewSampleROM(long(afWords[kBuiltInSound]) - 1, 0, false);
        Set(B::kMasterLevel, 0.0f, C::kModeLoad);
        EngineTakesParams();
    }
    ShowAll(0);
    // A pitch outside -48 to 48 counts as 0, and so does one that is not a number, as it fails
    // both comparisons. With 7, a drum pitch of -2 becomes 5.
    const float fPitch = vWords[kPitch] >= -48.0f && vWords[kPitch] <= 48.0f ? vWords[kPitch] : 0.0f;
    for (const long lPlace : { long(Place::kPitch1), long(Place::kPitch2) })
        Set(DrumParam(0, lPlace), CtrlValue(DrumParam(0, lPlace)) + fPitch);
    m_bLetsKeysGo = true;
    TellProperty(kPropFirstGraph);
    AutomationCallback(-1, kHintDescriptionsChanged, -1, kSourceLibrary);
    TellHostOfAll();
    return true;
}
}

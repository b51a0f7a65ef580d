// Samples of drums: files, built-in sounds, and kits of the host's sampler
#include "framework/FileError.h"
#include "instruments/drumlin/DS1Shell.h"
#include "instruments/drumlin/DS1Places.h"
#include "instruments/drumlin/DrumSounds.h"
#include "instruments/drumlin/SamplerFile.h"
#include "params/CTRLMenu.h"
#include "platform/Host.h"
#include <algorithm>
#include <cstdio>

// Fills drums with samples from single files, built-in sounds or whole sampler kits, for the
// playing kit and the second one. What a drum plays is known in two places, the engine and
// m_pFiles, and SetSamples changes both together; built-in sounds are registered with the engine
// alone and remembered as a number. A kit is read into zones, DrumOfKey gathers the zones of one
// key into layers, and PutDrum makes a drum of them. The file dialog loads while the user listens,
// and therefore keeps the earlier state to return to.
inline namespace vxdsp {

using B = CDS1Backplane;
using C = CCTRLController;

static constexpr long kAmpDecay = Place::Env(4, Place::kDecay);
static constexpr long kSampleKinds = 223395, kKitKinds = 6144; // kinds of files that the host's dialogs offer
static constexpr long kWithPreview = 3;
// After so many missing files of a kit no more are looked for: the others are hardly there
static constexpr size_t kMostMissing = 2;

void CDS1Shell::SetSamples(long lDrum, bool bSecondKit, CDrumFiles::TDrum files)
{
    // Has to come before the move in the next line, which takes the list out of files.
    Drums().RegisterSampleInfo(lDrum, bSecondKit, files.m_vSamples);
    m_pFiles->Drum(lDrum, bSecondKit) = std::move(files);
}

// Stored both in the controller and in the voice. 0 means no built-in sound, and n means entry n -
// 1 of the list.
void CDS1Shell::SetBuiltInSound(long lDrum, long lSound)
{
    Set(DrumParam(lDrum, kBuiltInSound), float(lSound), kIfMoved);
    Drums().SetDS1VoiceParam(lDrum, CDS1Voice::kFirstParam + kBuiltInSound, float(lSound));
}

void CDS1Shell::UnRegister(long lDrum, bool bSecondKit)
{
    // Only the playing kit has a number for its built-in sound, so for the second kit just the
    // samples are taken away.
    if (!bSecondKit)
        SetBuiltInSound(lDrum, 0);
    SetSamples(lDrum, bSecondKit, {});
}

bool CDS1Shell::LoadSample(long lDrum, CFileRef const& file)
{
    // Loading comes first: if the file gives no samples, the drum keeps what it has and the caller
    // hears of it through false.
    TSampleList v = m_pFiles->Load(file);
    if (v.empty())
        return false;
    UnRegister(lDrum, false);
    SetSamples(lDrum, false, { std::move(v), {}, {}, nullptr });
    SetSettingDirty(true);
    return true;
}

// Plays a built-in sample, which belongs to no file
void CDS1Shell::RegisterNewSampleROM(long lSample, long lDrum, bool bSecondKit)
{
    // A number outside the list leaves the drum as it is.
    if (lSample < 0 || lSample >= long(m_pBuiltIn->GetEntries().size()))
        return;
    // Clears files and number first. In the other order it would set the number stored below back
    // to 0.
    UnRegister(lDrum, bSecondKit);
    Drums().RegisterSampleInfo(lDrum, bSecondKit, { m_pBuiltIn->GetEntries()[lSample].m_Sample });
    // Entry 4, for example, is stored as 5, so that 0 remains free for none; DS1SampleMenu
    // subtracts the 1 again.
    if (!bSecondKit)
        SetBuiltInSound(lDrum, lSample + 1);
}

// One bit for each drum of the playing kit: built-in sounds on drums 0 and 3 give 1001 in binary,
// or 9.
uint32_t CDS1Shell::BuiltInDrums() const
{
    uint32_t u = 0;
    for (long d = 0; d < kDrums; ++d)
        u |= uint32_t(BuiltInSound(d) >= 1) << d;
    return u;
}

// Length of the longest layer, measured at the rate of the first. Layers of 48000 and 96000
// frames, the first at 48000 Hz, give 2 seconds. A drum without samples gives 0, and the test for
// frames keeps v[0] from being read then.
float CDS1Shell::SampleSeconds(long lDrum)
{
    long lLongest = 0;
    TSampleList const& v = m_pFiles->Drum(lDrum).m_vSamples;
    for (TSampleShareData const& sample : v)
        lLongest = std::max(lLongest, sample.m_lFrames);
    return lLongest > 0 && v[0].m_fSampleRate > 0.0f ? float(lLongest) / v[0].m_fSampleRate : 0.0f;
}

void CDS1Shell::LoadSampleForMidiNote(long lNote, CFileRef const& file)
{
    const long d = lNote - CDS1::kFirstKey;
    if (d < 0 || d >= kDrums || !m_pEngine)
        return;
    // The drum is selected before loading, because DS1SampleMenu below describes the selected one.
    // It stays selected if the file can't be loaded.
    Set(B::kVoiceSelect, float(d), kIfMoved);
    if (!LoadSample(d, file))
        return FileError(*this, file);
    ResetSamplerFaders(d);
    DS1SampleMenu();
}

// The menu for the selected drum

bool CDS1Shell::DS1SampleMenu()
{
    // Positions in the menu; number 1 isn't touched here.
    enum EItem : int { kShowsName, kUnload = 2, kShowFile, kClearMissing };
    auto& menu = static_cast<CCTRLMenu&>(*GetController(kLoadSample));
    CDrumFiles::TDrum const& files = m_pFiles->Drum(m_lDrum);
    const long lBuiltIn = BuiltInSound(m_lDrum) - 1;
    const bool bBuiltIn = lBuiltIn >= 0 && lBuiltIn < long(m_pBuiltIn->GetEntries().size()),
               bFile = !files.m_vSamples.empty();
    // A built-in sound comes first, then the first file, then the note that files are missing.
    if (bBuiltIn)
        utf8_strlcpy(m_Texts.m_acSample, m_pBuiltIn->GetEntries()[lBuiltIn].m_pName, sizeof m_Texts.m_acSample);
    else if (bFile) {
        const std::vector<CFileRef> vFiles = files.Files();
        char acName[200] = "";
        vFiles[0].GetFileName(acName, sizeof acName);
        utf8_strlcpy(m_Texts.m_acSample, acName, sizeof m_Texts.m_acSample);
    } else
        utf8_strlcpy(m_Texts.m_acSample, files.HasMissing() ? "Missing..." : "No Sample Loaded",
                     sizeof m_Texts.m_acSample);
    bool bMissing = false;
    // Looks at all drums, not just the selected one, so the item for missing files is available
    // whichever drum is shown.
    for (long d = 0; d < kDrums; ++d)
        bMissing = bMissing || m_pFiles->Drum(d).HasMissing();
    menu.EnableSelection(kUnload, bBuiltIn || bFile, false);
    menu.EnableSelection(kShowFile, bFile, false);
    menu.EnableSelection(kClearMissing, bMissing, false);
    menu.SetSelectionName(kShowsName, m_Texts.m_acSample, nullptr, nullptr, 0.0f, true);
    // A tenth of the length in seconds: a sample of 2 seconds gives 0.2. DS1SampleFileDialog sets
    // the decay by the same rule.
    if (bFile) // a decay that lets the sample play to its end
        GetController(kMirror + kAmpDecay)->SetPresetValue(0.1f * SampleSeconds(m_lDrum));
    return bBuiltIn || bFile;
}

// A new sample plays as it is
void CDS1Shell::ResetSamplerFaders(long lDrum)
{
    static constexpr struct
    {
        int m_iPlace;
        float m_fValue;
    } kFaders[] = { { Place::kReverse, 0.0f },
                    { Place::kStartSoft, 0.0f },
                    { Place::kStartFull, 0.0f },
                    { Place::kLayerMin, 0.0f },
                    { Place::kLayerMax, 1.0f },
                    { Place::kDetune2, 0.0f },
                    { Place::kPitch2, 60.0f },
                    { Place::kPitch2 + Place::kTo, 60.0f },
                    { Place::kPitch2 + Place::kViaTo, 60.0f } };
    // The selected drum is changed through its mirror controls, any other through its own
    // parameters.
    for (auto const& fader : kFaders)
        Set(lDrum == m_lDrum ? kMirror + fader.m_iPlace : DrumParam(lDrum, fader.m_iPlace), fader.m_fValue, kIfMoved);
    if (lDrum == m_lDrum)
        GraphUpdateFromIndex(1076, 0);
}

// The dialog, in which one can listen to files with the drum's sound. Cancelled, it leaves the drum as it was.

void CDS1Shell::DS1SampleFileDialog()
{
    CHost* const pHost = GetHost();
    if (m_bMustSuppressDialogs || !pHost || m_bDialogOpen)
        return;
    // Held fixed for the whole dialog, as another drum may be selected while it is open. This is
    // why d is compared with m_lDrum again at the end.
    const long d = m_lAuditionedDrum = m_lDrum;
    // A copy, because PreviewCB loads each file into the drum itself and so replaces what is
    // there.
    const CDrumFiles::TDrum before = m_pFiles->Drum(d);
    const long lBuiltIn = BuiltInSound(d);
    CFileRef file = m_LastSample;
    if (!file.IsValid())
        StandardFolder(1, 0, "Drumlin Samples", file);
    // Forgets the file of the last dialog. Otherwise PreviewCB would take the same file for one
    // already loaded and leave it out.
    m_Auditioned = CFileRef();
    // Keeps a second dialog from opening on top of this one.
    m_bDialogOpen = true;
    const bool bChosen = pHost->OpenFileDialog(kSampleKinds, kWithPreview, "Load Sample", PreviewCB, this, &file);
    m_bDialogOpen = false;
    Drums().PreviewSample(d, false, false, false);
    // The chosen file is loaded again, whether or not it was listened to. If that fails, the error
    // is shown and the drum goes back to its earlier state, as after a cancelled dialog.
    if (bChosen && LoadSample(d, file)) {
        m_LastSample = file;
        ResetSamplerFaders(d);
        Set(d == m_lDrum ? kMirror + kAmpDecay : DrumParam(d, kAmpDecay), 0.1f * SampleSeconds(d));
        return;
    }
    if (bChosen)
        FileError(*this, file);
    // A built-in sound has no files in the copy, so it is registered again by its number; anything
    // else comes back from the copy.
    if (lBuiltIn >= 1)
        RegisterNewSampleROM(lBuiltIn - 1, d, false);
    else
        SetSamples(d, false, before);
}

int CDS1Shell::PreviewCB(void* pThis, CFileRef* pFile, eAudioFileDialogFlags eFlags)
{
    constexpr int kOn = 0x08, kOff = 0x10, kThroughDrum = 0x40, kAlone = 0x80;
    static bool s_bOn = false, s_bThroughDrum = false; // for all dialogs
    auto& shell = *static_cast<CDS1Shell*>(pThis);
    // The switches keep their state between calls, and switching off wins if both bits are set.
    // Flags 0x48 turn on both the preview and the way through the drum, a later 0 changes neither,
    // and 0x90 turns off both.
    s_bOn = (s_bOn || eFlags & kOn) && !(eFlags & kOff);
    s_bThroughDrum = (s_bThroughDrum || eFlags & kThroughDrum) && !(eFlags & kAlone);
    // Folders and the file that is already loaded don't count as new, so repeated calls don't load
    // again.
    const bool bNewFile = pFile && pFile->IsFile() && !(*pFile == shell.m_Auditioned);
    if (bNewFile) {
        shell.m_Auditioned = *pFile;
        shell.LoadSample(shell.m_lAuditionedDrum, *pFile);
    }
    if (eFlags != 0 || bNewFile)
        shell.Drums().PreviewSample(shell.m_lAuditionedDrum, true, s_bOn, s_bThroughDrum);
    return s_bOn;
}

// Kits

bool CDS1Shell::Setting2Dialog()
{
    // Returns true only if the second kit has been filled. A sampler kit is spread over the drums
    // by key; any other file is read as a setting of this instrument.
    CHost* const pHost = GetHost();
    CFileRef file = m_LastSetting;
    if (!file.IsValid())
        StandardFolder(1, 0, "Plug-In Settings/Drumlin", file);
    m_bDialogOpen = true;
    const bool bChosen = pHost && pHost->OpenFileDialog(kKitKinds, 0, "Import 2nd Kit", nullptr, nullptr, &file);
    m_bDialogOpen = false;
    if (!bChosen)
        return false;
    bool bLoaded;
    if (CDrumFiles::IsKit(file)) {
        bLoaded = DistributeCorvexKit(file, true, 0);
    } else {
        const std::vector<unsigned char> vBytes = ReadWholeFile(file);
        const bool bDirty = IsSettingDirty(); // the kit that plays isn't touched
        // Sends SetSettings to the second kit. It must be false again before any other setting is
        // loaded, or that would go there as well.
        m_bIntoSecondKit = true;
        bLoaded = SetSettings(vBytes.data(), long(vBytes.size()), 0, nullptr) == 0;
        m_bIntoSecondKit = false;
        SetSettingDirty(bDirty);
    }
    // The file is remembered only after it has loaded, so a bad choice doesn't become the place
    // where the next dialog starts.
    if (bLoaded)
        m_LastSetting = file;
    else
        FileError(*this, file);
    return bLoaded;
}

// Both ends belong to the zone.
static bool HasKey(TSamplerZone const& zone, long lKey) { return zone.m_iLowKey <= lKey && lKey <= zone.m_iHighKey; }

// Bit d stands for the key CDS1::kFirstKey + d. Zones that lie wholly outside the drums' keys add
// nothing.
static uint32_t CoveredBy(std::vector<TSamplerZone> const& vZones)
{
    uint32_t u = 0;
    for (long d = 0; d < B::kDrums; ++d)
        for (TSamplerZone const& zone : vZones)
            u |= uint32_t(HasKey(zone, CDS1::kFirstKey + d)) << d;
    return u;
}

// Empty: it can't be read
std::vector<TSamplerZone> CDS1Shell::ZonesOf(CFileRef& kit)
{
    constexpr size_t kMostZones = 5000;
    std::vector<TSamplerZone> vZones;
    m_pFiles->AskAgain();
    if (m_pFiles->Find(kit, nullptr))
        ReadSamplerFile(GetHost(), kit, vZones, false, kMostZones);
    return vZones;
}

// An unreadable kit has no zones and so gives 0.
uint32_t CDS1Shell::CoveredDrums(CFileRef& kit) { return CoveredBy(ZonesOf(kit)); }

// Each key of a kit becomes a drum
bool CDS1Shell::DistributeCorvexKit(CFileRef& kit, bool bSecondKit, long lBank)
{
    const std::vector<TSamplerZone> vZones = ZonesOf(kit);
    // Nothing has been changed up to here, so a kit that can't be read leaves both kits alone.
    if (vZones.empty())
        return false;
    if (bSecondKit)
        FillSecondKit(vZones, kit, lBank);
    else
        FillPlayingKit(vZones);
    TellHostOfAll();
    return true;
}

// Drums take the samples of their own keys, as far as any are found
void CDS1Shell::FillPlayingKit(std::vector<TSamplerZone> const& vZones)
{
    const uint32_t uCovered = CoveredBy(vZones);
    size_t uMissing = 0;
    // Stops once two files are missing; the drums after that keep their sounds, as do those whose
    // key has no zone.
    for (long d = 0; d < kDrums && uMissing < kMostMissing; ++d) {
        if (!(uCovered >> d & 1))
            continue;
        CDrumFiles::TDrum drum = DrumOfKey(vZones, CDS1::kFirstKey + d, uMissing);
        if (!drum.m_vSamples.empty()) {
            Set(B::kLevel + d, 0.0f); // first, because a change of pan takes its modulation along
            Set(B::kPanning + d, 0.0f);
            PutDrum(d, false, std::move(drum));
        } else if (m_pFiles->Drum(d).m_vSamples.empty() && BuiltInSound(d) < 1) {
            m_pFiles->Drum(d) = std::move(drum); // shows the missing files; drums that play something keep it
        }
    }
    Set(kEnvSelect, 3.0f);
    Set(kEnvZoomFactor, 2.0f);
    SelectDrum(m_lDrum);
    SetSettingDirty(true);
}

// The second kit takes all keys of a file in order, in banks of 25
void CDS1Shell::FillSecondKit(std::vector<TSamplerZone> const& vZones, CFileRef const& kit, long lBank)
{
    // Keys with at least one zone, in rising order. Gaps between them are closed, so drums here
    // don't follow their own keys as in FillPlayingKit.
    std::vector<long> vKeys;
    for (long lKey = 0; lKey < 128; ++lKey)
        if (std::any_of(vZones.begin(), vZones.end(), [=](TSamplerZone const& zone) { return HasKey(zone, lKey); }))
            vKeys.push_back(lKey);
    // Must be compared before m_SecondKit is overwritten. A new file starts at bank 0, whatever
    // was asked for, while the same file keeps its number of banks and just turns to another.
    if (!(kit == m_SecondKit)) {
        lBank = 0;
        // The highest bank, not how many there are: 25 keys give 0, 26 give 1, and 60 give 59 / 25
        // = 2, which means banks 0 to 2.
        m_lKitBanks = vKeys.size() > size_t(kDrums) ? (long(vKeys.size()) - 1) / kDrums : 0;
        TellProperty(kPropKitBanks, KolxLend(KolxNumberWithLong(m_lKitBanks)));
    }
    m_SecondKit = kit;
    lBank = std::clamp(lBank, 0L, m_lKitBanks);
    Set(kCorvexBank, float(lBank), kQuietly);
    size_t uMissing = 0;
    for (long d = 0; d < kDrums; ++d) {
        const size_t uKey = size_t(d + kDrums * lBank);
        // Beyond the last key, -1 yields an empty drum. With 60 keys in bank 2, drums 0 to 9 take
        // keys 50 to 59 of the list, and the others are emptied.
        PutDrum(d, true, DrumOfKey(vZones, uKey < vKeys.size() ? vKeys[uKey] : -1, uMissing));
    }
}

// uMissing counts the files of the whole kit that are missing
CDrumFiles::TDrum CDS1Shell::DrumOfKey(std::vector<TSamplerZone> const& vZones, long lKey, size_t& uMissing)
{
    CDrumFiles::TDrum drum;
    const size_t uBefore = uMissing;
    long lPlace = 0;
    for (TSamplerZone const& zone : vZones) {
        // Zones are skipped when the drum is full or too many files are missing. In the second kit
        // the remaining drums are then filled with nothing.
        if (!HasKey(zone, lKey) || lPlace == DS1Setting::kMostLayers || uMissing >= kMostMissing)
            continue;
        DS1Setting::TLayer layer = CDrumFiles::LayerOf(zone.m_Sample);
        // One zone may span several keys, so its tuning is worked out for the key of this drum.
        layer.m_fTune = zone.TuneAt(int(lKey));
        m_pFiles->AddLayer(drum, lPlace++, layer, zone.m_Sample.m_File, nullptr);
        // Brought up to date after each layer, so the limit can end the search within a drum: with
        // 1 missing before and 1 here it is 2, and the remaining zones are passed over.
        uMissing = uBefore + drum.m_vMissing.size();
    }
    return drum;
}

void CDS1Shell::PutDrum(long lDrum, bool bSecondKit, CDrumFiles::TDrum drum)
{
    char acName[200];
    // An empty drum gets its number as a name, counted from 1. A drum with samples is named after
    // the first file, without the spaces: Big Snare becomes BigSnare.
    std::snprintf(acName, sizeof acName, "--- Voice %2ld ---", lDrum + 1);
    std::string sName = acName;
    if (!drum.m_vSamples.empty()) {
        drum.m_vSamples[0].m_File.GetFileName(acName, sizeof acName);
        sName = acName;
        std::erase(sName, ' ');
    }
    // The preset comes first, so that the samples and the name set after it are the ones that
    // stay. The name was worked out above, before the samples are moved away.
    SetPresetVoice(lDrum, kSamplePreset, bSecondKit);
    SetSamples(lDrum, bSecondKit, std::move(drum));
    SetVoiceName(lDrum, sName, bSecondKit);
}

// Files that settings name

long CDS1Shell::OnGetUsedFiles(std::vector<CFileRef>& vFiles)
{
    vFiles.clear();
    // Without m_pFiles the list stays empty.
    for (long d = 0; d < kDrums && m_pFiles; ++d) {
        const std::vector<CFileRef> v = m_pFiles->Drum(d).Files();
        vFiles.insert(vFiles.end(), v.begin(), v.end());
    }
    return long(vFiles.size());
}

long CDS1Shell::OnGetUsedFiles(void const* pSetting, std::vector<CFileRef>& vFiles)
{
    vFiles.clear();
    if (!pSetting)
        return 0;
    const tSetHeader header = ReadSetHeader(pSetting);
    // Reads the list from a stored setting without loading it. Settings of another maker or
    // instrument give an empty list.
    if (DS1Setting::IsMaker(header) && header.plugInID == DS1Setting::kDrumlin)
        vFiles = CDrumFiles::List(DS1Setting::CReader(pSetting, long(header.size)), GetHost());
    return long(vFiles.size());
}

long CDS1Shell::OnSetUsedFiles(std::vector<CFileRef> const& vNow, std::vector<CFileRef> const& vBefore, bool)
{
    // The lists are matched by position: each file of vBefore is replaced by the one at the same
    // place in vNow. If their lengths differ, nothing is relinked.
    for (size_t i = 0; i < vNow.size() && vNow.size() == vBefore.size() && m_pFiles; ++i)
        m_pFiles->Relink(vNow[i], vBefore[i]);
    return 0;
}
}

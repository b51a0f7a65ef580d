// Drums as a whole: the one that the editor shows, their names, and the clipboard that all instances share
#include "instruments/drumlin/DEPNoteToHertz.h"
#include "instruments/drumlin/DS1Shell.h"
#include "instruments/drumlin/DrumSounds.h"
#include "params/CTRLMenu.h"
#include "platform/Forever.h"
#include <algorithm>

inline namespace vxdsp {

using B = CDS1Backplane;
using C = CCTRLController;

// In the order of their words on the clipboard
static constexpr long kMixer[] = { B::kLevel, B::kPanning, B::kOutput, B::kSolo, B::kMute };

namespace {
// A copied drum, except for its words and rows, which the engine keeps. Main thread.
struct TClipboard
{
    // Only a drum of the first kit brings mixer words along, so CanPasteMixer asks for kFirstKit,
    // while pasting and swapping need just something other than kEmpty.
    enum { kEmpty, kFirstKit, kSecondKit } m_eFrom = kEmpty;
    std::string m_sName;
    CDrumFiles::TDrum m_Files;                 // also those that are missing
    CDS1VoiceFaders::TDistances m_Distances{}; // distances of modulation amounts that the words don't tell
    uint64_t m_uPatterns = 0;                  // patterns that play the drum, one bit each
    // Goes up with each copy and swap. An instance compares it with the m_iShownClipboard it
    // keeps, and so learns of a copy made in another instance.
    int m_iRevision = 0;
};
} // namespace
static TClipboard& Clipboard()
{
    static TForever<TClipboard> s_Clipboard;
    return *s_Clipboard;
}

// The shown drum

void CDS1Shell::SetDS1Voice(long lDrum)
{
    m_lDrum = m_lCopySource = std::clamp(lDrum, 0L, kDrums - 1);
    Seq().SetCurrentRow(m_lDrum);
    ShowMirror();
    GetDS1GraphData();
    DS1SampleMenu();
    SetAllDS1SeqFaders(false);
    if (IsOn(B::kSeqEditMode))
        SelectDS1SeqStep(false);
    ShowStepOffsets();
}

// Selects a drum and shows it, also when it is the selected one already
void CDS1Shell::SelectDrum(long lDrum)
{
    {
        const CBulk bulk(*this);
        Set(B::kVoiceSelect, float(lDrum), kWithRules);
    }
    SetDS1Voice(lDrum);
}

// Shows the parameters of the selected drum. This comes before the rules do the same one by one and tell the host of
// each.
void CDS1Shell::ShowMirror()
{
    const CBulk bulk(*this);
    const auto show = [this](long lShown, long lFrom) {
        C *const pShown = GetController(int(lShown)), *const pFrom = GetController(int(lFrom));
        if (!pShown || !pFrom)
            return;
        pShown->SetPresetValue(pFrom->GetPresetValue());
        pShown->SetFaderPosition(std::max(pFrom->GetPosition(), 0L), kWithRules);
    };
    for (long k = 0; k < CDS1Voice::kNumParams; ++k)
        show(kMirror + k, DrumParam(m_lDrum, k));
    // Place 9 of the mirror shows the mixer's pan. This has to follow the loop, which has just put
    // the drum's own parameter 9 there.
    show(kMirror + 9, B::kPanning + m_lDrum);
    ShowHertz();
}

// The Hertz displays are worked out from other places of the mirror, so ShowMirror has to fill
// those first: place 34 comes from the note in 19 and the detune in 24, place 57 from 44 and 49.
// The same conversion of the presets gives each display a preset that fits.
void CDS1Shell::ShowHertz()
{
    for (const auto& [lHertz, lNote, lDetune] : { std::array{ 34L, 19L, 24L }, { 57L, 44L, 49L } }) {
        const auto hertz = [&](auto&& value) {
            float f;
            CDEPNoteToHertz::SemiCentToHertz(value(lNote), value(lDetune), f, GetHost());
            return f;
        };
        Set(kMirror + lHertz, hertz([this](long k) { return CtrlValue(kMirror + k); }), kQuietly);
        GetController(int(kMirror + lHertz))->SetPresetValue(hertz(CDS1VoiceFaders::Preset));
    }
}

// The engine then plays what the parameters can show
void CDS1Shell::TakeWords(long lDrum, long lWords, bool bSecondKit)
{
    if (!bSecondKit) {
        const CBulk bulk(*this);
        for (long k = 0; k < lWords; ++k)
            if (C* const p = GetController(int(DrumParam(lDrum, k)))) {
                p->SetValue(Drums().VoiceWord(lDrum, k), C::kModeLoad);
                Drums().VoiceWord(lDrum, k) = p->GetValue();
            }
        m_Faders.TakePositions(lDrum);
        if (lDrum == B::kKeyDrum)
            m_pEngine->SetMiniSynthKybdMode(IsOn(DrumParam(lDrum, 5)));
    }
    // Has to come after the loop, which may still change the words of the first kit.
    Drums().SetAllDS1VoiceParams(lDrum, bSecondKit);
}

// Writes a start drum's words straight into the engine's and lets TakeWords spread them. For the
// second kit only the kept distances are cleared after that; the first kit also refreshes the
// mirror, if the drum is selected, and marks the setting as changed.
void CDS1Shell::SetPresetVoice(long lDrum, long lPreset, bool bSecondKit)
{
    UnRegister(lDrum, bSecondKit);
    const std::span<float const> values = GetStartDrum(lPreset);
    for (size_t k = 0; k < values.size(); ++k)
        Drums().VoiceWord(lDrum, long(k), bSecondKit) = values[k];
    TakeWords(lDrum, long(values.size()), bSecondKit);
    if (bSecondKit) {
        m_aSecondDistances[lDrum] = {};
        return;
    }
    if (lDrum == m_lDrum)
        ShowMirror();
    SetSettingDirty(true);
}

// Names

void CDS1Shell::SetVoiceName(long lDrum, std::string sName, bool bSecondKit)
{
    // The cast makes bytes from 128 up negative, so they go as well as control characters: of the
    // two bytes C3 A9 of an accented e, none is left.
    std::erase_if(sName, [](char c) { return (signed char)c < 32; }); // names are of plain letters
    sName.resize(std::min(sName.size(), size_t(TDS1Texts::kName - 1)));
    if (bSecondKit) {
        m_asSecondNames[lDrum] = sName;
        return TellDrumProperty(kPropSecondKitName, lDrum, KolxLend(KolxStringCreate(sName)));
    }
    GetController(int(kVoiceName + lDrum))->SetValueFromString(sName.c_str(), kQuietly);
    if (sName.empty())
        return;
    char* const pLabel = m_Texts.m_aacLabels[lDrum];
    // Adding 101 and dropping the first digit gives two digits counted from 1: drum 0 makes 101
    // and so "01: ", drum 9 makes 110 and "10: ". The prefix takes four of the label's kName
    // bytes, so a long name is cut shorter here than in its parameter.
    utf8_strlcpy(pLabel, (std::to_string(101 + lDrum).substr(1) + ": " + sName).c_str(), TDS1Texts::kName);
    static_cast<CCTRLMenu*>(GetController(B::kVoiceSelect))
        ->SetSelectionName(int(lDrum), pLabel, nullptr, nullptr, float(lDrum), true);
}

std::string CDS1Shell::GetVoiceName(long lDrum, bool bSecondKit) const
{
    char acName[TDS1Texts::kName] = "";
    if (!bSecondKit)
        GetController(int(kVoiceName + lDrum))->MapFaderPosToString(acName, sizeof acName, 0);
    return bSecondKit ? m_asSecondNames[lDrum] : acName;
}

// The clipboard

bool CDS1Shell::CanPasteMixer() { return Clipboard().m_eFrom == TClipboard::kFirstKit; }
// The revision stays as it is, since RebuildCopySeqMenu shows nothing that depends on the name.
void CDS1Shell::SetClipboardVoiceName(std::string sName) { Clipboard().m_sName = std::move(sName); }

void CDS1Shell::CopyDS1Voice(long lDrum, bool bSecondKit)
{
    if (lDrum < 0 || lDrum >= kDrums)
        return;
    TClipboard& to = Clipboard();
    Drums().CopyDS1VoiceToClipboard(lDrum, bSecondKit, kAllPatterns);
    // The mixer's five words lie behind the voice's, in the order of kMixer. For the second kit
    // they keep what an earlier copy left there.
    for (long i = 0; i < long(std::size(kMixer)) && !bSecondKit; ++i)
        B::Clipboard()[B::kVoiceWords + i] = CtrlValue(kMixer[i] + lDrum);
    to.m_eFrom = bSecondKit ? TClipboard::kSecondKit : TClipboard::kFirstKit;
    to.m_sName = GetVoiceName(lDrum, bSecondKit);
    to.m_Files = m_pFiles->Drum(lDrum, bSecondKit);
    to.m_Distances = bSecondKit ? m_aSecondDistances[lDrum] : m_Faders.HiddenDistances(lDrum);
    to.m_uPatterns = Seq().GetAllPatternSeqFlags(lDrum, bSecondKit);
    ++to.m_iRevision;
}

// A negative lPattern pastes the sound without steps: row flags and patterns are then left alone,
// and TakeWords gets kNumParams words rather than kVoiceWords.
void CDS1Shell::PasteDS1Voice(long lDrum, long lPattern, bool bWithMixer)
{
    TClipboard const& from = Clipboard();
    if (lDrum < 0 || lDrum >= kDrums || from.m_eFrom == TClipboard::kEmpty)
        return;
    // The mixer comes first, because a change of pan takes its modulation along
    for (long i = 0; i < long(std::size(kMixer)) && bWithMixer; ++i)
        Set(kMixer[i] + lDrum, B::Clipboard()[B::kVoiceWords + i]);
    UnRegister(lDrum, false);
    Drums().PasteDS1VoiceFromClipboard(lDrum, lPattern);
    if (lPattern >= 0)
        TakeRowFlags(lDrum);
    const long lBuiltIn = BuiltInSound(lDrum);
    TakeWords(lDrum, lPattern < 0 ? CDS1Voice::kNumParams : B::kVoiceWords);
    m_Faders.TakeHiddenDistances(lDrum, from.m_Distances);
    // Built-in sounds count from 1 and the ROM from 0: sound 1 registers ROM entry 0. With 0 or
    // less the drum takes the files that were copied with it.
    if (lBuiltIn >= 1)
        RegisterNewSampleROM(lBuiltIn - 1, lDrum, false);
    else
        SetSamples(lDrum, false, from.m_Files);
    SetVoiceName(lDrum, from.m_sName);
    SelectDrum(lDrum);
    for (long p = 0; p < CDS1Seq::kPatterns && lPattern >= 0; ++p)
        MarkPattern(p);
    SetAllDS1SeqFaders(true);
    SetSettingDirty(true);
    TellHostOfAll();
}

void CDS1Shell::SwapDS1Voice(long lDrum, long lPattern, bool bWithMixer)
{
    TClipboard& clipboard = Clipboard();
    if (lDrum < 0 || lDrum >= kDrums || clipboard.m_eFrom == TClipboard::kEmpty)
        return;
    clipboard.m_uPatterns = Seq().GetAllPatternSeqFlags(lDrum, false);
    SwapDS1Seq(lDrum, lPattern); // without a pattern the drum keeps its steps, and the clipboard gets them too
    // Everything of the old drum is saved in locals first, because PasteDS1Voice overwrites the
    // drum and still reads the clipboard, which therefore can't take the old values yet.
    std::array<float, B::kClipboardWords> words;
    for (long k = 0; k < B::kVoiceWords; ++k)
        words[k] = Drums().VoiceWord(lDrum, k);
    for (size_t i = 0; i < std::size(kMixer); ++i)
        words[size_t(B::kVoiceWords) + i] = CtrlValue(kMixer[i] + lDrum);
    std::string sName = GetVoiceName(lDrum);
    CDrumFiles::TDrum files = m_pFiles->Drum(lDrum);
    const CDS1VoiceFaders::TDistances distances = m_Faders.HiddenDistances(lDrum);
    // Without a pattern, as SwapDS1Seq has dealt with the rows already.
    PasteDS1Voice(lDrum, kNoPattern, bWithMixer);
    std::copy_n(words.begin(), CDS1Voice::kNumParams, B::Clipboard());
    if (bWithMixer)
        std::copy_n(words.begin() + B::kVoiceWords, std::size(kMixer), B::Clipboard() + B::kVoiceWords);
    clipboard.m_sName = std::move(sName);
    clipboard.m_Files = std::move(files);
    clipboard.m_Distances = distances;
    ++clipboard.m_iRevision;
}

// Exchanges two drums through the clipboard. With drums 2 and 5: the clipboard takes 2, the swap
// puts it into 5 and the old 5 into the clipboard, and the paste brings that to 2. What was on the
// clipboard before is lost.
void CDS1Shell::SwapDS1Voices(long a, long b, long lPattern)
{
    if (a == b)
        return;
    CopyDS1Voice(a, false);
    SwapDS1Voice(b, lPattern, true);
    PasteDS1Voice(a, lPattern, true);
    Set(B::kVoiceSelect, float(b), kIfMoved);
}

// "Action" offers what there is to paste
void CDS1Shell::RebuildCopySeqMenu()
{
    TClipboard const& clipboard = Clipboard();
    // Notes the revision and compares it with the one noted before in a single step, so the menu
    // is rebuilt once for each change.
    if (std::exchange(m_iShownClipboard, clipboard.m_iRevision) == clipboard.m_iRevision)
        return;
    // Entries of the menu. Those of the patterns start at 3 and must end before the swap at 27,
    // which leaves room for 24.
    constexpr int kPaste = 1, kPasteAll = 2, kPastePattern = 3, kSwap = 27;
    auto& menu = static_cast<CCTRLMenu&>(*GetController(kAction));
    const bool bAny = clipboard.m_eFrom != TClipboard::kEmpty;
    menu.EnableSelection(kPaste, bAny, false);
    menu.EnableSelection(kSwap, bAny, false);
    menu.EnableSelection(kPasteAll, clipboard.m_uPatterns != 0, false);
    // Bit p stands for pattern p: flags of 5, which are bits 0 and 2, enable entries 3 and 5.
    for (int p = 0; p < CDS1Seq::kPatterns; ++p)
        menu.EnableSelection(kPastePattern + p, clipboard.m_uPatterns >> p & 1, false);
    SetPasteItem(clipboard.m_eFrom != TClipboard::kSecondKit);
}

void CDS1Shell::SetPasteItem(bool bShown)
{
    static_cast<CCTRLMenu*>(GetController(kAction))
        ->SetSelectionName(1, bShown ? "Paste Voice" : "", nullptr, nullptr, 1.0f, true);
    Set(kAction, float(kRestingAction), kQuietly);
}
}

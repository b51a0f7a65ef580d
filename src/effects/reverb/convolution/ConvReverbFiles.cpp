// The convolution reverb's response files: chosen, missed and decoded
#include "effects/reverb/convolution/ConvReverbShell.h"
#include "effects/reverb/convolution/ResponseDecoder.h"
#include "params/CTRLMenu.h"
#include "platform/AudioFileIO.h"
#include "platform/Host.h"
#include "platform/PlainLocale.h"
#include <algorithm>
#include <cctype>

inline namespace vxdsp {

static constexpr long kSoundFiles = 16407; // kinds for the host's dialog

// Gives an empty string when the file yields no name. pName holds the copied string until the text
// is in the returned std::string.
static std::string NameOf(CFileRef const& file)
{
    const KolxRef<__KolxString> pName = KolxAdopt(file.CopyFileNameWithoutExtension());
    return pName ? pName->Text() : "";
}

// Asks for a file, unless the last one is wanted and exists
void CConvReverbShell::PlayFile(EFileAction eAction)
{
    if (eAction == kRestore && m_File.IsFile()) {
        Play(m_File);
        return Tell(kNewsMode);
    }
    // Something that exists at the path but isn't a file, such as a folder, is not searched for:
    // bLocate stays false and the ordinary load dialog opens.
    const bool bLocate = eAction == kRestore && IsFileNamed() && !m_File.Exists();
    if (bLocate && GetHost()->CheckFile(m_File.GetPath())) {
        ShowMode();
        return Tell(kNewsFile);
    }
    // The dialog works on a copy, so cancelling leaves m_File as it was.
    CFileRef file = m_File;
    if (!m_bMustSuppressDialogs &&
        GetHost()->OpenFileDialog(kSoundFiles, 0, bLocate ? "Please locate" : "Load Impulse Response", nullptr, nullptr,
                                  &file)) {
        if (!bLocate)
            TriggerFullSettingUndoStep();
        // The swap comes before ResetFaders, as in TakeFile. Play calls it again with the same
        // argument, so SwapValues must bear a repeated call.
        SwapValues(true);
        if (eAction == kLoadAndReset) {
            ResetFaders();
            Tell(kNewsAllValues);
        }
        Play(file);
    } else if (bLocate && IsSampled()) {
        // Reached when dialogs are suppressed or the search is cancelled. A cancelled ordinary
        // load skips this and keeps the current response.
        PlayMissing();
    }
    ShowMode();
    Tell(kNewsDialog);
}

void CConvReverbShell::Play(CFileRef const& file)
{
    SwapValues(true);
    HandOver(file);
    m_eMode = EResponseMode::Sampled;
    ShowMode();
}

void CConvReverbShell::HandOver(CFileRef const& file)
{
    // Comes first because the loader and the name both read m_File. The argument may be m_File
    // itself, as when PlayFile restores it.
    m_File = file;
    m_uFile = m_pLoader->SetFile(m_File);
    SetFileName(NameOf(m_File));
}

// Silence, until somebody finds the file
void CConvReverbShell::PlayMissing()
{
    // m_File is kept, so a later kRestore can look for the same file again.
    m_eMode = EResponseMode::Empty;
    if (m_File.IsValid()) {
        const auto pSuffix = KolxAdopt(VXCreateLocalizedKolxString(KolxBundleLibrary(), "MissingFileSuffix", nullptr));
        SetFileName(NameOf(m_File) + " " + pSuffix->Text());
    }
    ShowMode();
    Tell(kNewsFile);
}

void CConvReverbShell::SetFileName(std::string const& sName)
{
    m_sFileName = sName;
    m_pFileMenu->SetSelectionName(3, m_sFileName.c_str(), nullptr, nullptr, 0.0f, true);
}

// Takes a file that doesn't come from the menu, for example one that was dropped on the editor
void CConvReverbShell::TakeFile(CFileRef const& file)
{
    static constexpr unsigned kTypes[] = { 0x41494643, 0x41494646, 0x534A4952, 0x53643266, 0x57415645, 0x79726E66 };
    static constexpr char const* kExtensions[] = { "wav", "wal",  "war", "aif", "ail",
                                                   "air", "aiff", "sir", "yrn", "sjir" };
    // std::tolower depends on the C locale, so this has to be in place before the extension is
    // converted.
    const CPlainLocale plain;
    std::string sExtension = file.Extension();
    std::transform(sExtension.begin(), sExtension.end(), sExtension.begin(),
                   [](unsigned char c) { return std::tolower(c); });
    // Either test is enough: "Hall.WAV" passes by its extension, whatever its type code. A refused
    // file changes nothing and leaves no undo step.
    if (std::find(std::begin(kTypes), std::end(kTypes), CFileUtilFileType(file)) == std::end(kTypes) &&
        std::find(std::begin(kExtensions), std::end(kExtensions), sExtension) == std::end(kExtensions))
        return;
    TriggerFullSettingUndoStep();
    SwapValues(true);
    ResetFaders();
    Play(file);
}

void CConvReverbShell::DecodeRecording()
{
    CFileRef recording, test;
    const auto ask = [this](char const* pTitle, CFileRef& file) {
        return GetHost()->OpenFileDialog(kSoundFiles, 0, pTitle, nullptr, nullptr, &file);
    };
    if (!ask("Load Coded Impulse Response for Deconvolution", recording) || !ask("Load test signal", test))
        return;
    // The save dialog starts from the recording's own path, so "Hall.wav" suggests "Hall.SJIR".
    CFileRef output = recording;
    output.ReplaceExtensionBy("SJIR");
    if (GetHost()->SaveFileDialog(1, "Save decoded IR", &output))
        DecodeResponse(recording, test, output);
}

long CConvReverbShell::OnGetUsedFiles(std::vector<CFileRef>& vFiles)
{
    vFiles.clear();
    if (IsSampled())
        vFiles.push_back(m_File);
    return long(vFiles.size());
}

long CConvReverbShell::OnSetUsedFiles(std::vector<CFileRef> const& vFiles, std::vector<CFileRef> const&, bool bLater)
{
    // Any count but one is refused before m_File changes.
    if (vFiles.size() != 1)
        return -1;
    m_File = vFiles[0];
    // With bLater the file is only remembered, and PlayFile(kRestore) can start it afterwards.
    if (!bLater && m_File.IsValid())
        Play(m_File);
    return 0;
}
}

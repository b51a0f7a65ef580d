/*
 * Handles what is special about saving a preset in reduced form: flags and log, the mapping of
 * sound files into the shared library, and an estimate of the memory that sounds take.
 * beginReducedContent has to run first, because it switches the mode on and sets the library
 * folder that the path methods build on. endReducedContent comes last and compares the memory
 * summed up in m_llMemory with the preset's limit. Problems on the way go through
 * addValidationWarning, which also decides whether the preset stays valid.
 */
#include "platform/Paths.h"
#include "platform/SystemServices.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/parameters/ParameterAccess.h"
#include "quasar/preset/text/QuasarSaveManager.h"
#include "quasar/preset/text/QuasarSavedFile.h"
#include <algorithm>
#include <cctype>
#include <cmath>

// Presets for small devices, with a limit for all their sounds: they share a library, use its files where they lie and
// have no more zones than they need
namespace QuasarSharedLib2 {

// Shared by all save managers, so the log is started once and later presets add to it.
VXFormattedLog QuasarSaveManager::s_zpmLogFile("QuasarZPM");

void QuasarSaveManager::addValidationWarning(std::string const& sWarning, bool bInvalid)
{
    // In reduced mode a warning only reaches the log, and is dropped if there is none. The
    // validity changes in either case, and a later harmless warning doesn't restore it.
    if (!m_uZPMMode)
        m_vWarnings.push_back(sWarning);
    else if (s_zpmLogFile.isLogging())
        s_zpmLogFile.write("  WARNING: %s\n", sWarning.c_str());
    m_bValid &= !bInvalid;
}

void QuasarSaveManager::beginReducedContent()
{
    m_uZPMMode = 2;
    // Clears what the caller may have set, then adds the two flags that this mode needs.
    // References are among both, so they end up being kept.
    m_uFlags &=
        ~(kSaveFlagKeepAnalysisInPlace | kSaveFlagKeepReferences | kSaveFlagStampAuthor | kSaveFlagFactoryFolder);
    m_uFlags |= kSaveFlagKeepReferences | kSaveFlagValidate;
    m_sLibraryDir = VXPathUtils::addPathComponent(m_pFeatures->m_homeFolder, "QuiltworkSharing/Library.bundle");
    if (m_pFeatures->m_zpmTrace && !s_zpmLogFile.isLogging() &&
        s_zpmLogFile.startLoggingToFile(m_pFeatures->m_desktopFolder, "Quasar", "Trace.txt", false, false, true))
        s_zpmLogFile.write("Started with audio data limit of %dMB\n", int(m_pPreset->ZPMAudioDataLimitMB));
    if (s_zpmLogFile.isLogging())
        s_zpmLogFile.write("Saving %s\n", m_sPresetPath.c_str());
}

void QuasarSaveManager::endReducedContent()
{
    // The limit is in units of 2^20 bytes: 50 stands for 52428800. It is widened before the shift
    // so that a large limit can't overflow an int. This check stays ahead of the return below,
    // since validity matters without a log, too.
    if (m_llMemory > int64_t(m_pPreset->ZPMAudioDataLimitMB) << 20)
        addValidationWarning("Referenced audio files exceed audio data limit", true);
    if (!s_zpmLogFile.isLogging())
        return;
    const std::string sName = VXPathUtils::lastPathComponent(m_sPresetPath);
    s_zpmLogFile.write("STATS: %ld,%ld,%s\n", long(m_llFileBytes), long(m_llMemory), sName.c_str());
    if (!m_bValid)
        s_zpmLogFile.write("Exclude \"%s\"\n", sName.c_str());
}

// --- Folders

static constexpr char kSharedSupport[] = "Application Support/Rozerorazo Didozad";

size_t QuasarSaveManager::isInSharedPresets(std::string const& sPath) const
{
    // Answers the number from isPathInDir for the first folder that contains the path, or 0 if
    // neither does. Sample instruments have a settings folder of their own, while "Patches" serves
    // both kinds.
    const std::string sSupport = VXPathUtils::addPathComponent(m_sLibraryDir, kSharedSupport);
    const auto isIn = [&](char const* pFolder) {
        return QuasarSystemFeatures::isPathInDir(sPath, VXPathUtils::addPathComponent(sSupport, pFolder));
    };
    const bool bSampleInstrument = hasFlag(kSaveFlagSampleInstrument);
    const size_t u = isIn(bSampleInstrument ? "Plug-In Settings/Sample Quasar" : "Plug-In Settings/Quasar");
    return u ? u : isIn("Patches");
}

std::string QuasarSaveManager::mapDirPrefix(std::string const& sPath, bool bToOldLayout)
{
    // Folders in the hosts' layout, and in that of the shared library
    static constexpr char const* kFolders[][2] = {
        { "Application Support/Tessera/Quasar Samples", "Application Support/Rozerorazo Didozad/Quasar Samples" },
        { "Application Support/Tessera/Drumlin Samples", "Application Support/Rozerorazo Didozad/Drumlin Samples" },
        { "Application Support/Tessera/Corvex Factory Samples",
          "Application Support/Rozerorazo Didozad/Sampler/Sampler Files" },
        { "Application Support/Tessera/Sampler Instruments",
          "Application Support/Rozerorazo Didozad/Sampler/Sampler Instruments" },
        { "Application Support/Tessera/Samples", "Application Support/Rozerorazo Didozad/Samples" },
        { "Application Support/Skiffle/Rozerorazo Didozad/Sampler/Sampler Files",
          "Application Support/Rozerorazo Didozad/Sampler/Sampler Files" },
        { "Application Support/Skiffle/Rozerorazo Didozad/Sampler/Sampler Instruments",
          "Application Support/Rozerorazo Didozad/Sampler/Sampler Instruments" },
        { "Audio/Quillon Loops/Quillon", "Audio/Quillon Loops" },
        { "Audio/Impulse Responses/Quillon", "Audio/Impulse Responses" },
    };
    // A path of nothing but slashes, or an empty one, gives an empty string here instead of an
    // exception from substr.
    const size_t uStart = std::min(sPath.find_first_not_of('/'), sPath.size());
    const std::string s = sPath.substr(uStart);
    // The flag picks the column to compare with, and the other column supplies the replacement:
    // without it, "Application Support/Tessera/Samples/a.wav" becomes "Application
    // Support/Rozerorazo Didozad/Samples/a.wav". The first match wins, so the order of rows
    // matters on the way back: "Sampler Files" returns to the Tessera folder, never to the Skiffle
    // one. An empty result means that no row fits.
    for (char const* const* ppPair : kFolders)
        if (const size_t u = VXPathUtils::isPathWithinDirectory(s, ppPair[bToOldLayout]))
            return VXPathUtils::addPathComponent(ppPair[!bToOldLayout], s.substr(u));
    return {};
}

std::string QuasarSaveManager::convertSavedFilename(std::string const& sPath) const
{
    std::string s = sPath;
    // Content below the factory root is saved as if it lay in /Library in the hosts' layout. A
    // path that has no row in the table keeps its form.
    if (GlobalIsSkiffleMobix() && m_pFeatures)
        if (const size_t u = QuasarSystemFeatures::isPathInDir(sPath, m_pFeatures->m_factoryContentRoot))
            if (const std::string sMapped = mapDirPrefix(sPath.substr(u), true); !sMapped.empty())
                s = "/Library/" + sMapped;
    return QuasarSystemFeatures::savedFileReference(s, true);
}

std::string QuasarSaveManager::convertFactoryPathForZPM(std::string const& sName, std::string const& sSource) const
{
    // A name that already points into the library is final; mapping it again would nest the
    // folders.
    if (QuasarSystemFeatures::isPathInDir(sName, m_sLibraryDir))
        return sName;
    const std::string sFile = VXPathUtils::lastPathComponent(sName);
    const auto join = VXPathUtils::addPathComponent;
    if (m_pPreset->getPlugInSubID() != kSampleInstrument) {
        // The folder comes from the source and the file name from sName, as the saved file may be
        // called something else than the sound it was made from.
        const std::string s = join(VXPathUtils::deleteLastPathComponent(sSource), sFile);
        if (const size_t u = QuasarSystemFeatures::isPathInDir(s, "/Library"))
            if (const std::string sMapped = mapDirPrefix(s.substr(u), false); !sMapped.empty())
                return join(m_sLibraryDir, sMapped);
    }
    // Sample instruments, and sources outside the mapped folders, end up together in one folder,
    // without their own subfolders.
    return join(join(join(m_sLibraryDir, kSharedSupport), "Quasar Samples"), sFile);
}

// Whether the sample can be converted; if not, it goes into the library as it is
bool QuasarSaveManager::chooseReducedSample(QuasarSavedFile& file)
{
    // An impulse response is only worth a warning. The two cases below that prevent a conversion
    // make the preset invalid.
    if (file.isImpulseResponse)
        addValidationWarning("Uses impulse response " + file.sourcePath);
    std::string sName = VXPathUtils::lastPathComponent(file.sourcePath);
    // tolower is undefined for negative values, which bytes of non-ASCII names can be as plain
    // char, so it gets an unsigned char.
    std::transform(sName.begin(), sName.end(), sName.begin(), [](unsigned char c) { return char(std::tolower(c)); });
    const bool bConsolidated = sName.find("consolidated") != sName.npos && sName.ends_with(".caf");
    if (bConsolidated)
        addValidationWarning("Consolidated sound file detected " + file.sourcePath, true);
    else if (QuasarSystemFeatures::doesPathExist(file.sourcePath, true))
        return true;
    else
        addValidationWarning("Unable to convert " + file.sourcePath, true);
    file.targetPath = convertFactoryPathForZPM(file.assetFilename, file.sourcePath);
    return false;
}

// --- Memory that the sounds take

int QuasarPreset::zpmMaxWrittenPartials(int iSource)
{
    float fLowest = 0, fHighest = 1;
    // Needs the parameter IDs of the sources to follow each other. The count is taken from the
    // upper end of the range and capped at MaxPartials.
    getParamMinMax(kAAdNOsc + iSource, fLowest, fHighest, false);
    return std::min<int>(numPartialsForParam(fHighest), MaxPartials);
}

static int64_t SizeOf(Envelope const& envelope)
{
    // Each point takes 4 bytes per value and 4 more: 10 points with one value make 80 bytes.
    return int64_t(envelope.getNumPoints()) * (envelope.getNumValuesPerPoint() + 1) * 4;
}

template <class Sound> static int64_t SizeOf(Sound const& sound, int iBytes)
{
    return int64_t(sound.numFrames()) * iBytes;
}

int64_t QuasarSaveManager::estimateMemoryForZPM(QuasarSavedFile const& file) const
{
    if (!file.asset)
        return 0;
    if (file.isImpulseResponse) {
        auto const* pSound = file.asset->getSound();
        return pSound ? SizeOf(*pSound, 4 * pSound->getNumChannels()) : 0;
    }
    // Samples count 2 bytes per frame, whatever their number of channels, whereas impulse
    // responses above count 4 bytes for each channel.
    if (auto const* pSample = file.asset->getSample())
        return SizeOf(*pSample, 2);
    auto const* pQsa = file.asset->getQsa();
    if (!pQsa)
        return 0;
    SourceSettings const& source = m_pPreset->sources[file.sourceIndex];
    int64_t llBytes = 0;
    // Of an analysis, partials and spectral data count only if the source has them switched on;
    // the formant envelope is added regardless.
    if (source.AdOn && source.AdMode > 0)
        for (int i = 0;
             i < std::min(m_pPreset->zpmMaxWrittenPartials(file.sourceIndex), pQsa->additiveData->numPartials); ++i)
            llBytes += SizeOf(pQsa->additiveData->partialEnvelopes[size_t(i)]);
    if (source.SpOn) {
        constexpr float kFrame = 512.0f / 44100.0f, kPerSecond = 9 * 44100;
        // The constants work out to about 4608 bytes per spectral frame, so 100 frames take some
        // 460800.
        llBytes += int64_t(kFrame * float(pQsa->spectralData->getNumFrames()) * kPerSecond);
    }
    return llBytes + SizeOf(pQsa->formantEnvelope);
}
}

/*
 * Converts stored paths in two stages: first the folder, then the name. hasTunerackSearchPrefix
 * tells the kind and length of a symbolic prefix. Sample paths get a real folder in its place,
 * while library paths are brought to one common prefix, which the lookup of renamed files and of
 * noise levels depends on. The tables of new names are asked with lower-case paths relative to
 * their folder. findAudioFile gives bare names a folder and leaves the final search to the shell.
 */
#include "platform/ContentFolders.h"
#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/text/LegacyNames.h"
#include "quasar/preset/text/QuasarLoadManager.h"
#include <algorithm>

// Where the files that a text names are today. A rule that doesn't fit leaves the path alone.
namespace QuasarSharedLib2 {

// Compared with the plain int that hasTunerackSearchPrefix writes, so the order has to stay that
// of its numbers.
enum EPrefix { kPrefixNone, kPrefixContent, kPrefixDocument, kPrefixLibraries, kPrefixPresets, kPrefixSamples };

static constexpr std::string_view kLibraries = "Quasar/Libraries/";

static std::string Join(std::string const& sFolder, std::string const& sRest)
{
    return VXPathUtils::addPathComponent(sFolder, sRest);
}

// Changes A to Z only and doesn't depend on the locale. Bytes of other UTF-8 characters stay as
// they are, and so does the length.
static std::string LowerCase(std::string s)
{
    for (char& c : s)
        if (c >= 'A' && c <= 'Z')
            c += 'a' - 'A';
    return s;
}

static std::string_view QuasarPrefix(std::string const& sPath)
{
    // The slash belongs to the prefix, so "Quasar2/" isn't taken for "Quasar/". The views point to
    // literals and may be returned.
    for (const std::string_view s : { "Quasar/", "Quasar2/" })
        if (sPath.starts_with(s))
            return s;
    return {};
}

std::string QuasarLoadManager::convertSamplePath(std::string const& sStored, bool bImpulseResponse) const
{
    if (!m_pFeatures)
        return sStored;
    std::string sPath = sStored;
    int iKind;
    const std::string sRest = sStored.substr(VXPathClassifier::hasTunerackSearchPrefix(sStored, iKind));
    if (iKind == kPrefixContent)
        sPath = Join(m_pFeatures->m_factoryContentRoot, sRest);
    else if (iKind == kPrefixDocument) {
        std::string sFolder = m_sDocumentPath;
        // The document path may name a file or a folder; only a file loses its last part. With
        // "/P/Song" as a file, "Kick.wav" becomes "/P/Kick.wav", or "/P/Quasar Samples/Kick.wav"
        // for a patch of the host.
        if (!sFolder.empty() && !VXFSUtils::isDirectory(sFolder))
            sFolder = VXPathUtils::deleteLastPathComponent(sFolder);
        if (m_eMode == kLoadModeHostPatch)
            sFolder = Join(sFolder, "Quasar Samples");
        sPath = sFolder.empty() ? sRest : Join(sFolder, sRest);
    } else if (bImpulseResponse) {
        // Impulse responses have rules of their own: prefixes of presets and samples aren't
        // replaced for them, but "Quasar2/IR/Hall.wav" becomes "IR/Hall.wav" in the legacy content
        // root.
        if (iKind == kPrefixLibraries)
            sPath = Join(m_pFeatures->directoryForLegacyContent(kContentLibraries), sRest);
        else if (const std::string_view sPrefix = QuasarPrefix(sStored); !sPrefix.empty())
            sPath = Join(m_pFeatures->m_legacyContentRoot, sStored.substr(sPrefix.size()));
    } else if (iKind == kPrefixPresets || iKind == kPrefixSamples)
        sPath = Join(
            m_pFeatures->directoryForLegacyContent(iKind == kPrefixPresets ? kContentPresets : kContentSamples), sRest);

    // Factory samples that have another name today
    VXPathClassifier classifier;
    classifier.classify(sPath);
    const size_t uFolder = QuasarSystemFeatures::isQuasarDeskoOSFactorySample(classifier);
    if (uFolder == 0)
        return sPath;
    // If only slashes follow, the search gives npos, and substr would throw; the limit makes it an
    // empty name instead.
    const size_t uName = std::min(sPath.find_first_not_of('/', uFolder), sPath.size());
    // The lower-case string is gone after this line, so the view that comes back has to point into
    // the table and not into the argument.
    const std::string_view sNew = renamedFactorySample(LowerCase(sPath.substr(uName)));
    if (sNew.empty())
        return sPath;
    const std::string sRenamed = Join(sPath.substr(0, uFolder), std::string(sNew));
    // The old path stays only if its file exists and the renamed one doesn't. If both or neither
    // exist, the new name wins.
    return !QuasarSystemFeatures::doesPathExist(sRenamed, true) && QuasarSystemFeatures::doesPathExist(sPath, true)
               ? sPath
               : sRenamed;
}

std::string QuasarLoadManager::findAudioFile(std::string const& sStored, bool bImpulseResponse, bool bInstrument) const
{
    if (sStored.empty())
        return sStored;
    std::string sPath = sStored;
    // Only a bare name gets a folder; a path with a slash goes to the shell as it is.
    if (sPath.find('/') == sPath.npos) {
        const auto exists = [](std::string const& s) {
            return !s.empty() && QuasarSystemFeatures::doesPathExist(s, true);
        };
        const std::string sBeside = VXPathUtils::deleteLastPathComponent(m_sDocumentPath);
        // It's the folder that is tested, not the file in it: an existing DataLoc wins even if the
        // sample lies beside the document. DataLoc must have been read before the samples for
        // this.
        if (hasFlag(kLoadFlagDataLocation) && exists(m_pPreset->DataLoc))
            sPath = Join(m_pPreset->DataLoc, sPath);
        else if (exists(sBeside))
            sPath = Join(sBeside, sPath);
    }
    // Starts as the path itself, which is then the result if the shell doesn't change it.
    std::string sFound = sPath;
    m_pPreset->getShellInterface()->resolveSamplePath(sPath, sFound, bImpulseResponse, !bInstrument, bInstrument,
                                                      m_pDictionary);
    return sFound;
}

std::string QuasarLoadManager::convertLibraryPath(std::string const& sPath, bool bBundle) const
{
    static constexpr std::string_view kOldBundle =
        "/Library/Audio/Plug-Ins/Components/Quasar 2.component/Contents/Resources/Libraries/";

    int iKind;
    const size_t uPrefix = VXPathClassifier::hasTunerackSearchPrefix(sPath, iKind);
    std::string sTail;
    if (iKind == kPrefixLibraries)
        sTail = sPath.substr(uPrefix);
    else {
        VXPathClassifier classifier;
        classifier.classify(sPath);
        if (const size_t u = QuasarSystemFeatures::isQuasarFactoryResource(classifier))
            sTail = sPath.substr(std::min(sPath.find_first_not_of('/', u), sPath.size()));
        // The last of three ways to find the part behind the library folder, after the prefix and
        // the factory resources, and only for callers that ask for it.
        if (bBundle && sTail.empty()) {
            // Also a copy in somebody's home folder
            const size_t uStart = sPath.starts_with("/Users/") ? sPath.find('/', 7) : 0;
            // The search from 7 starts behind "/Users/": for "/Users/me/Library" it gives 9, where
            // "/Library" begins. Without a further slash it gives npos, for which compare would
            // throw, so that is tested first.
            if (uStart != sPath.npos && sPath.compare(uStart, kOldBundle.size(), kOldBundle) == 0)
                sTail = sPath.substr(uStart + kOldBundle.size());
        }
    }
    // A bundle path that ends in "Libraries/Waves/Saw.wav" becomes
    // "Quasar/Libraries/Waves/Saw.wav".
    return sTail.empty() ? sPath : std::string(kLibraries) + sTail;
}

// The lower-case path in the library's folder for a kind of file; empty: it doesn't lie there
static std::string PathInLibrary(std::string const& sPath, ResourceType eType)
{
    int iKind;
    const size_t uPrefix = VXPathClassifier::hasTunerackSearchPrefix(sPath, iKind);
    // The slash keeps a folder from matching another one whose name only begins the same. The
    // folder is compared with its case; only the rest is made lower-case.
    const std::string sFolder = QuasarSystemFeatures::subdirectoryForResourceType(eType, false) + '/';
    if (iKind != kPrefixLibraries || sPath.compare(uPrefix, sFolder.size(), sFolder) != 0)
        return {};
    return LowerCase(sPath.substr(std::min(sPath.find_first_not_of('/', uPrefix + sFolder.size()), sPath.size())));
}

std::string QuasarLoadManager::legacyLibraryFilename(std::string const& sPath, QuasarParamID id) const
{
    const auto renamed = [&](ResourceType eType) -> std::string {
        const std::string_view sNew = renamedLibraryFile(eType, m_iVersion, PathInLibrary(sPath, eType));
        if (sNew.empty())
            return sPath;
        return std::string(kLibraries) + QuasarSystemFeatures::subdirectoryForResourceType(eType, false) + '/' +
               std::string(sNew);
    };
    switch (int(id)) {
    case kSAdShpe:
    case kSVAShpe: {
        const std::string sNew = renamed(kResourceWaveOsc);
        // A shape may come from either folder. An unchanged path is the sign that the first table
        // had no new name, and then the second is asked.
        return sNew == sPath ? renamed(kResourceWaveLfo) : sNew;
    }
    case kSGrWind: return renamed(kResourceWindow);
    case kLfoShape: return renamed(kResourceWaveLfo);
    case kSFmtSS1:
    case kSFmtSS2:
    case kSFmtSS3:
    case kSFmtSS4: return renamed(kResourceFormant);
    default: return sPath;
    }
}

float QuasarLoadManager::dBAdjustmentForLegacyWaveNoise(std::string const& sPath) const
{
    // The version isn't looked at here; the limit to those before 166 is left to the caller. The
    // path must have the library prefix already.
    return legacyNoiseLevel(PathInLibrary(sPath, kResourceWaveNoise));
}
}

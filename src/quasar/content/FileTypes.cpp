// Names and extensions of files
#include "quasar/content/QuasarSystemFeatures.h"

// Gives the file extensions and folder names for kinds of files and for the synthesizer's
// resources. The resource functions look up one table by ResourceType. Types before kResourceLfo
// name their extensions there, while the later ones, the presets of single modules, get theirs
// through fileExtensionForFileType, so that each of those extensions is written only once.
inline namespace vxdsp {

std::string QuasarSystemFeatures::fileExtensionForFileType(eAudioFileTypeMask eType)
{
    switch (eType) {
    case kFileAnalysis: return "qsa";
    case kFilePreset: return "qvr";
    case kFileSource: return "src";
    case kFileEffects: return "eff";
    case kFileModMap: return "mma";
    case kFileSequencer: return "seq";
    case kFileEnvFollower: return "ef";
    case kFileAhdsr: return "ahd";
    case kFileLfo: return "lfo";
    case kFileMseg: return "mse";
    case kFileArp: return "arp";
    case kFileAcousticReverb: return "acr";
    case kFileDelay: return "dly";
    case kFileModFx: return "mfx";
    case kFileClassicReverb: return "cvb";
    case kFileWaveshaper: return "shp";
    case kFileConvolutionReverb: return "cvr";
    case kFilePhaser: return "phs";
    case kFileCompressor: return "vcp";
    case kFileMidi: return "mid";
    // The whole value is compared, not single bits: kFileLfo | kFileMseg matches no case and ends
    // here.
    default: return "";
    }
}

// A row's place is its ResourceType, so rows and enumeration must keep the same order. A missing
// row still compiles, but leaves a null folder name at the end, which std::string must not be
// given.
static constexpr struct
{
    char const* m_pFolder;
    char const* m_apExtensions[2] = {}; // of sounds and tables
    eAudioFileTypeMask m_eFile = {};    // of presets of single modules
} kResources[kNumResourceTypes] = {
    { "WaveOsc", { "raw" } },
    { "Window", { "csv" } },
    { "WaveNoise", { "wav" } },
    { "Formant", { "csv" } },
    { "WaveLfo", { "raw" } },
    { "OscillatorAmp", { "csv", "csv2" } },
    { "OscillatorPitch", { "csv", "csv2" } },
    { "OscillatorPan", { "csv", "csv2" } },
    { "Lfo", {}, kFileLfo },
    { "Ahdsr", {}, kFileAhdsr },
    { "Mseg", {}, kFileMseg },
    { "Sequencer", {}, kFileSequencer },
    { "EnvFollow", {}, kFileEnvFollower },
    { "Arp", {}, kFileArp },
    { "ModMap", {}, kFileModMap },
    { "Effects", {}, kFileEffects },
    { "Compressor", {}, kFileCompressor },
    { "Delay", {}, kFileDelay },
    { "ModFx", {}, kFileModFx },
    { "Phaser", {}, kFilePhaser },
    { "AcousticReverb", {}, kFileAcousticReverb },
    { "ClassicReverb", {}, kFileClassicReverb },
    { "ConvolutionReverb", {}, kFileConvolutionReverb },
    { "Waveshaper", {}, kFileWaveshaper },
};

void QuasarSystemFeatures::fileExtensionsForResourceType(ResourceType eType, std::vector<std::string>& vExtensions)
{
    vExtensions.clear();
    if (eType < 0 || eType >= kNumResourceTypes)
        return;
    // Unused places are null: "Window" yields only "csv", "OscillatorPan" both "csv" and "csv2".
    for (char const* p : kResources[eType].m_apExtensions)
        if (p)
            vExtensions.push_back(p);
    if (eType >= kResourceLfo)
        vExtensions.push_back(fileExtensionForFileType(kResources[eType].m_eFile));
}

std::string QuasarSystemFeatures::subdirectoryForResourceType(ResourceType eType, bool bPlain)
{
    if (eType < 0 || eType >= kNumResourceTypes)
        return "";
    // kResourceLfo gives "Subsettings/Lfo", or "Lfo" with bPlain.
    return (eType < kResourceLfo || bPlain ? "" : "Subsettings/") + std::string(kResources[eType].m_pFolder);
}
}

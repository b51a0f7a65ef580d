#pragma once
#include "quasar/preset/assets/AudioAsset.h"

namespace QuasarSharedLib2 {

// The impulse response of a convolution reverb
struct ConvolutionWaveformInfo
{
    int m_iRack, m_iSlot;
    AudioAssetRef m_Asset;    // stays, with its name, even if the file was not found
    std::string m_sReference; // the file's name in presets
};

} // namespace QuasarSharedLib2

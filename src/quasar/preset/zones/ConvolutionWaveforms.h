#pragma once
#include "quasar/preset/assets/AudioAsset.h"

namespace QuasarSharedLib2 {

// The impulse response of a convolution reverb
struct ConvolutionWaveformInfo
{
    int m_iRack, m_iSlot;
    AudioAssetRef m_Asset;    // one that was not found stays, with its name
    std::string m_sReference; // as presets have it
};

} // namespace QuasarSharedLib2

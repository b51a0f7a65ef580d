/*
 * Makes the effect that belongs to a type and hands its ownership to the caller. The new object
 * still lacks a preset and a slot, so setPresetInterface() and setEffectIndex() have to be called
 * before it can read parameters in process().
 */
#include "quasar/audio/effects/NewEffect.h"
#include "quasar/audio/effects/AmbienceReverb.h"
#include "quasar/audio/effects/Amplifier.h"
#include "quasar/audio/effects/AudioDelay.h"
#include "quasar/audio/effects/BPFilter.h"
#include "quasar/audio/effects/ConvolutionReverb.h"
#include "quasar/audio/effects/Distortion.h"
#include "quasar/audio/effects/Flanger.h"
#include "quasar/audio/effects/KACompressor.h"
#include "quasar/audio/effects/KACompressorPower.h"
#include "quasar/audio/effects/MMFilterEffect.h"
#include "quasar/audio/effects/Phaser.h"
#include "quasar/audio/effects/Reverb.h"
#include "quasar/audio/effects/ThreeBandEQ.h"
#include "quasar/audio/effects/VOriv.h"
#include "quasar/audio/effects/Waveshaper.h"

inline namespace vxdsp {

using namespace QuasarAudioLib2;

// Each effect has its line here
std::unique_ptr<KAEffect> NewEffect(EffectType eType, float fSampleRate)
{
    switch (eType) {
    case kEffectDelay: return std::make_unique<AudioDelay>(fSampleRate);
    case kEffectReverb: return std::make_unique<Reverb>();
    // The constructor allocates the delay lines for this rate; a later reset() at the same rate
    // only clears them.
    case kEffectFlanger: return std::make_unique<Flanger>(fSampleRate);
    case kEffectDistortion: return std::make_unique<Distortion>();
    case kEffectFilter: return std::make_unique<MMFilterEffect>(fSampleRate);
    case kEffectBandPass: return std::make_unique<BPFilter>();
    // Made without a rate, it starts at the base class's 44.1 kHz, so reset() must follow with the
    // real one. The same holds for the power compressor and the phaser.
    case kEffectCompressor: return std::make_unique<KACompressor>();
    case kEffectBassEnhancer: return std::make_unique<VOriv>();
    case kEffectPanner: return std::make_unique<Panner>();
    case kEffectAmplifier: return std::make_unique<Amplifier>(fSampleRate);
    case kEffectAmbience: return std::make_unique<AmbienceReverb>();
    case kEffectThreeBandEQ: return std::make_unique<ThreeBandEQ>();
    case kEffectBandReject: return std::make_unique<BPReject>();
    case kEffectPhaser: return std::make_unique<Phaser>();
    case kEffectConvolution: return std::make_unique<ConvolutionReverb>(fSampleRate);
    case kEffectPowerCompressor: return std::make_unique<KACompressorPower>();
    case kEffectWaveshaper: return std::make_unique<Waveshaper>(fSampleRate);
    // A type whose line was forgotten ends here as well and isn't reported in any other way, so
    // callers have to test for null.
    default: return nullptr;
    }
}
}

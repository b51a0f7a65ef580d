#pragma once
#include "quasar/audio/effects/KAEffect.h"

inline namespace vxdsp {

// Null for types without an effect
std::unique_ptr<KAEffect> NewEffect(EffectType eType, float fSampleRate);
}

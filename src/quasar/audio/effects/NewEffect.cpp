#include "quasar/audio/effects/NewEffect.h"

// Each effect has its line here
std::unique_ptr<KAEffect> NewEffect(EffectType eType, float /*fSampleRate*/)
{
    switch (eType) {
    default: return nullptr;
    }
}

#include "quasar/audio/sources/spectral/SpectralEffectManager.h"
#include "quasar/audio/sources/spectral/FrequencyEffects.h"
#include "quasar/audio/sources/spectral/SpectralEffectGateAndHold.h"
#include "quasar/audio/sources/spectral/TimeEffects.h"
#include <algorithm>

namespace QuasarAudioLib2 {

static constexpr size_t kPage = 1 << 16; // the largest that any processor has
template <class... T> static constexpr size_t Largest() { return std::max({ sizeof(T)... }); }
const size_t SpectralEffectManager::s_uPlace =
    (Largest<SpectralEffectBinShift, SpectralEffectStretch, SpectralEffectFilterBank, SpectralEffectGliding,
             SpectralEffectAveraging, SpectralEffectBlur, SpectralEffectShuffle, SpectralEffectShimmer,
             SpectralEffectGateAndHold>() +
     kPage - 1) /
    kPage * kPage;

SpectralEffectManager::SpectralEffectManager()
{
    for (; m_iPlaces > 0; m_iPlaces /= 2) { // some systems only promise what they have
        m_pMemory = std::make_unique<CSparseMemory>(size_t(m_iPlaces) * s_uPlace);
        if (m_pMemory->data())
            break;
    }
}

// Notes may end after everything else has
SpectralEffectManager& SpectralEffectManager::get()
{
    static SpectralEffectManager& s_Manager = *new SpectralEffectManager;
    return s_Manager;
}

unsigned char* SpectralEffectManager::take()
{
    for (int i = 0; i < m_iPlaces; ++i) {
        uint8_t uState = m_aStates[i].load(std::memory_order_relaxed);
        if (uState != kTaken && uState != kBusy &&
            m_aStates[i].compare_exchange_strong(uState, kTaken, std::memory_order_acquire))
            return m_pMemory->data() + size_t(i) * s_uPlace;
    }
    return nullptr;
}

SpectralEffectPtr SpectralEffectManager::createNewEffect(SpectralEffectType eType, VXRandomnessSource& random)
{
    if (eType <= kSpectralNone || eType >= kNumSpectralEffects)
        return nullptr;
    unsigned char* const p = get().take();
    if (!p)
        return nullptr;
    switch (eType) {
    case kSpectralSmear: return SpectralEffectPtr(new (p) SpectralEffectAveraging(random));
    case kSpectralFreqShift: return SpectralEffectPtr(new (p) SpectralEffectBinShift);
    case kSpectralBlur: return SpectralEffectPtr(new (p) SpectralEffectBlur(random));
    case kSpectralGlide: return SpectralEffectPtr(new (p) SpectralEffectGliding(random));
    case kSpectralMetallize: return SpectralEffectPtr(new (p) SpectralEffectFilterBank);
    case kSpectralShimmer: return SpectralEffectPtr(new (p) SpectralEffectShimmer);
    case kSpectralShuffle: return SpectralEffectPtr(new (p) SpectralEffectShuffle(random));
    case kSpectralFreqStretch: return SpectralEffectPtr(new (p) SpectralEffectStretch(random));
    default: return SpectralEffectPtr(new (p) SpectralEffectGateAndHold(eType, random));
    }
}

void SpectralEffectManager::Deleter::operator()(SpectralEffect* pEffect) const
{
    SpectralEffectManager& manager = get();
    const auto uPlace = size_t(reinterpret_cast<unsigned char*>(pEffect) - manager.m_pMemory->data()) / s_uPlace;
    pEffect->~SpectralEffect();
    manager.m_aStates[uPlace].store(kUsed, std::memory_order_release);
}

void SpectralEffectManager::cleanup()
{
    SpectralEffectManager& manager = get();
    for (int i = 0; i < manager.m_iPlaces; ++i) {
        uint8_t uState = manager.m_aStates[i].load(std::memory_order_relaxed);
        if (uState == kUsed) {
            manager.m_aStates[i].compare_exchange_strong(uState, kRested, std::memory_order_relaxed);
        } else if (uState == kRested &&
                   manager.m_aStates[i].compare_exchange_strong(uState, kBusy, std::memory_order_acquire)) {
            manager.m_pMemory->Forget(size_t(i) * s_uPlace, s_uPlace);
            manager.m_aStates[i].store(kUnused, std::memory_order_release);
        }
    }
}
}

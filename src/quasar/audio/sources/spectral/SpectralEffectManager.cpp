/*
 * Builds effects in equal places of one reserved block and tracks each place with an atomic state,
 * so that taking and returning one needs no lock. createNewEffect claims a place and constructs
 * into it, the Deleter destroys the effect and marks the place as used, and cleanup later gives
 * its memory back. Whoever sets kTaken or kBusy has the place to itself until it stores the next
 * state.
 */
#include "quasar/audio/sources/spectral/SpectralEffectManager.h"
#include "platform/Forever.h"
#include "quasar/audio/sources/spectral/FrequencyEffects.h"
#include "quasar/audio/sources/spectral/SpectralEffectGateAndHold.h"
#include "quasar/audio/sources/spectral/TimeEffects.h"
#include <algorithm>
#include <mutex>

namespace QuasarAudioLib2 {

template <class... T> static constexpr size_t Largest() { return std::max({ sizeof(T)... }); }
static constexpr size_t kPage = 1 << 16; // the largest that any processor has
// Rounded up to whole pages, so that cleanup can forget one place without touching its neighbours:
// 70000 bytes would take 131072.
static constexpr size_t kPlace = (Largest<SpectralEffectBinShift, SpectralEffectStretch, SpectralEffectFilterBank,
                                          SpectralEffectGliding, SpectralEffectAveraging, SpectralEffectBlur,
                                          SpectralEffectShuffle, SpectralEffectShimmer, SpectralEffectGateAndHold>() +
                                  kPage - 1) /
                                 kPage * kPage;

SpectralEffectManager::SpectralEffectManager()
{
    // If even a single place is refused, m_iPlaces ends at 0, and createNewEffect finds nothing to
    // take.
    for (; m_iPlaces > 0; m_iPlaces /= 2) { // some systems refuse to reserve more than they have
        m_pMemory = std::make_unique<CSparseMemory>(size_t(m_iPlaces) * kPlace);
        if (m_pMemory->data())
            break;
    }
}

std::shared_ptr<SpectralEffectManager> SpectralEffectManager::get()
{
    static std::mutex s_Mutex;
    // Being weak, it lets the manager go with its last user; the next call then makes a new one.
    // The lock keeps two threads from making one each.
    static TForever<std::weak_ptr<SpectralEffectManager>> s_pManager;
    const std::lock_guard lock(s_Mutex);
    auto pManager = s_pManager->lock();
    if (!pManager)
        *s_pManager = pManager = std::shared_ptr<SpectralEffectManager>(new SpectralEffectManager);
    return pManager;
}

SpectralEffectPtr SpectralEffectManager::createNewEffect(SpectralEffectType eType, VXRandomnessSource& random)
{
    if (eType <= kSpectralNone || eType >= kNumSpectralEffects)
        return nullptr;
    for (int i = 0; i < m_iPlaces; ++i) {
        uint8_t uState = m_aStates[i].load(std::memory_order_relaxed);
        // The exchange fails if another thread was faster, and the search goes on. Acquire pairs
        // with the release stores of the Deleter and cleanup, so their work on the place is over
        // before the new effect is built.
        if (uState != kTaken && uState != kBusy &&
            m_aStates[i].compare_exchange_strong(uState, kTaken, std::memory_order_acquire))
            return { make(eType, m_pMemory->data() + size_t(i) * kPlace, random), { this } };
    }
    return nullptr;
}

SpectralEffect* SpectralEffectManager::make(SpectralEffectType eType, unsigned char* p,
                                            VXRandomnessSource& random) const
{
    switch (eType) {
    case kSpectralSmear: return new (p) SpectralEffectAveraging(random);
    case kSpectralFreqShift: return new (p) SpectralEffectBinShift;
    case kSpectralBlur: return new (p) SpectralEffectBlur(random);
    case kSpectralGlide: return new (p) SpectralEffectGliding(random);
    case kSpectralMetallize: return new (p) SpectralEffectFilterBank;
    case kSpectralShimmer: return new (p) SpectralEffectShimmer;
    case kSpectralShuffle: return new (p) SpectralEffectShuffle(random);
    case kSpectralFreqStretch: return new (p) SpectralEffectStretch(random);
    default: return new (p) SpectralEffectGateAndHold(eType, random);
    }
}

void SpectralEffectManager::Deleter::operator()(SpectralEffect* pEffect) const
{
    const auto uPlace = size_t(reinterpret_cast<unsigned char*>(pEffect) - m_pManager->m_pMemory->data()) / kPlace;
    // Has to come before the store: from then on another thread may build in this place.
    pEffect->~SpectralEffect();
    m_pManager->m_aStates[uPlace].store(kUsed, std::memory_order_release);
}

void SpectralEffectManager::cleanup()
{
    for (int i = 0; i < m_iPlaces; ++i) {
        uint8_t uState = m_aStates[i].load(std::memory_order_relaxed);
        if (uState == kUsed) {
            // The first call marks a used place and the next one empties it, unless a note has
            // taken it in between.
            m_aStates[i].compare_exchange_strong(uState, kRested, std::memory_order_relaxed);
        } else if (uState == kRested &&
                   m_aStates[i].compare_exchange_strong(uState, kBusy, std::memory_order_acquire)) {
            m_pMemory->Forget(size_t(i) * kPlace, kPlace);
            m_aStates[i].store(kUnused, std::memory_order_release);
        }
    }
}
}

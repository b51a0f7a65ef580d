#pragma once
#include "platform/Memory.h"
#include "quasar/Types.h"
#include <atomic>
#include <memory>

inline namespace vxdsp {
class VXRandomnessSource;
}

namespace QuasarAudioLib2 {
class SpectralEffect;

// Gives notes their spectral effects, in memory that all engines share: an effect may keep seconds of spectra, and
// there are thousands of places for one. A place that was never used takes up no memory. The first free place is taken,
// so that the same ones are used again and again.
class SpectralEffectManager
{
public:
    static std::shared_ptr<SpectralEffectManager> get(); // any thread but audio threads; has to outlive its effects

    struct Deleter
    {
        void operator()(SpectralEffect* pEffect) const;
        SpectralEffectManager* m_pManager = nullptr;
    };
    typedef std::unique_ptr<SpectralEffect, Deleter> EffectPtr;
    // Audio threads; nothing is allocated or cleared. Null: there is no such effect, or no place left
    EffectPtr createNewEffect(SpectralEffectType eType, VXRandomnessSource& random);

    void cleanup(); // other threads, now and then: gives memory back that no note has used since the last time

private:
    enum State : uint8_t { kUnused, kTaken, kUsed, kRested, kBusy };
    static constexpr int kMostEffects = 2048; // for two engines with all voices, sources and sides

    SpectralEffectManager();
    SpectralEffect* make(SpectralEffectType eType, unsigned char* pPlace, VXRandomnessSource& random) const;

    std::unique_ptr<CSparseMemory> m_pMemory;
    int m_iPlaces = kMostEffects;
    std::atomic<uint8_t> m_aStates[kMostEffects] = {};
};
typedef SpectralEffectManager::EffectPtr SpectralEffectPtr;
}

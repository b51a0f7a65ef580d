#pragma once
#include "platform/Shared.h"
#include <atomic>
#include <memory>
#include <vector>

inline namespace vxdsp {

// What an editor draws of the sound that went in and came out, by its place in the loop. It costs something only while
// an editor looks.
class CLoopPictures
{
public:
    enum EPicture { kInput, kOutput, kNumPictures };

    // The main thread
    std::vector<float> const& Look(EPicture ePicture); // one loop; valid until the next look at it
    void Clear();
    void StopDrawing() { m_bLooks = false; }

    // The audio thread
    void Begin(long lLoopFrames);
    bool IsDrawing() const { return m_pDrawn != nullptr; }
    void Draw(EPicture ePicture, double dPhase, float const* const* ppSound, long lChannels, long lFrames);

private:
    struct TPicture
    {
        explicit TPicture(size_t u) : m_vSound(u * kNumPictures), m_uFrames(u) {}
        TShared<float>& At(EPicture e, size_t u) { return m_vSound[size_t(e) * m_uFrames + u]; }
        std::vector<TShared<float>> m_vSound;
        size_t m_uFrames;
    };

    std::vector<std::unique_ptr<TPicture>> m_vpPictures; // each twice as long as the one before; the last one counts
    std::atomic<TPicture*> m_pPicture{ nullptr };
    TShared<bool> m_bLooks{ false };
    TShared<long> m_lLoop{ 0 };
    std::vector<float> m_avShown[kNumPictures];
    TPicture* m_pDrawn = nullptr; // where the audio thread draws; null: nowhere
};
}

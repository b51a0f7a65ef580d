#pragma once
#include <cstdint>
#include <vector>

inline namespace vxdsp {

// A note's onset, a hit, a pluck. Sound files contain these records byte for byte.
#pragma pack(push, 4)
struct CTransient
{
    static constexpr uint32_t kEdited = 1; // placed, dragged or taken out by the user

    int64_t m_llPosition = 0; // in samples; -1 if a detector has found none
    float m_fStrength = 1e-6f;
    uint32_t m_uFlags = 0;
    float m_fVisibility = 1e-6f; // shown if m_fStrength is at least this; 0 or less: taken out, not shown
    uint32_t m_uLength = 0;      // samples to the end of its decay
    float m_fPeak = 0.0f;
    int32_t m_iSliceOffset = 0; // samples before the position, where a cut sounds best
    float m_fFrequency = 0.0f;  // centre of the band in which it was found, in Hz; 0: the whole sound

    bool IsFound() const { return m_llPosition >= 0 && m_fStrength > 0.0f; }
    bool IsVisible() const { return m_fVisibility > 0.0f && m_fStrength >= m_fVisibility; }
    bool IsEdited() const { return m_uFlags & kEdited; }
};
#pragma pack(pop)
static_assert(sizeof(CTransient) == 36);

// Transients, as a rule in order of position
class CTransients : public std::vector<CTransient>
{
public:
    enum EMaterial : int32_t { kUnknown = -1, kPercussive = 0, kNotPercussive = 2 };

    using std::vector<CTransient>::vector;
    void SortByPos();

    int32_t m_iMaterial = kPercussive;
    int32_t m_iFromFile = 0; // 1: they come from a file that could be read
};

// A TSwapChunk for transients. Files are little-endian, as our machines are, so it changes nothing.
void SwapTransientCallback(void* pBody, long lSize, unsigned char ucToFile);
}

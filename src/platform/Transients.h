#pragma once
#include <cstdint>
#include <vector>

// A note's onset, a hit, a pluck. Sound files hold these records byte for byte.
#pragma pack(push, 4)
struct CTransient
{
    static constexpr uint32_t kEdited = 1; // placed or dragged by the user

    int64_t m_llPosition = 0; // in samples; -1 where a detector has found none
    float m_fStrength = 1e-6f;
    uint32_t m_uFlags = 0;
    float m_fVisibility = 1e-6f; // shown from this strength on; 0 or less keeps it out of showing and hiding
    uint32_t m_uLength = 0;      // samples to the end of its decay
    float m_fPeak = 0.0f;
    int32_t m_iSliceOffset = 0; // samples before the position, where a cut is best
    float m_fFrequency = 0.0f;  // centre of the band that found it, in Hz; 0: the whole sound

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
    int32_t m_iFromFile = 0; // 1 when they come from a file that could be read
};

// For a chunk of transients. Files hold little-endian numbers, as our machines do: there is nothing to turn.
void SwapTransientCallback(void* pBody, long lSize, unsigned char ucToFile);

#pragma once
#include "effects/vocoder/MurmurBands.h"
#include "platform/Lanes.h"
#include <array>

inline namespace vxdsp {

// The bands of a voice and how loud each of them is, followed frame by frame
class CMurmurAnalysis
{
public:
    explicit CMurmurAnalysis(float fFs) : m_fFs(fFs) {}

    void Set(TMurmurBands const& bands, float fAttack, float fRelease); // milliseconds
    void Freeze(bool bOn) { m_bFrozen = bOn; }                          // levels stay, through a reset too
    void Process(float const* pIn, long lFrames, float* pLevels);       // pLevels: TMurmurBands::kLanes values a frame
    void Reset();

    float GetLevel(long b) const { return m_aGroups[b / 8].m_Level[b % 8]; }
    void SetLevel(long b, float f) { m_aGroups[b / 8].m_Level[b % 8] = f; }

private:
    struct TStage
    {
        TFloat8 m_A, m_AG, m_AGG, m_Band, m_Low;
    };
    struct TGroup
    {
        std::array<TStage, 2> m_aStages;
        TFloat8 m_Gain, m_Level;
    };

    const float m_fFs;
    std::array<TGroup, TMurmurBands::kGroups> m_aGroups{};
    long m_lGroups = 0;
    float m_fIn = 1.0f;                        // input gain, lower for narrow bands; see Set
    float m_fAttack = 1.0f, m_fRelease = 1.0f; // weights of a frame
    bool m_bFrozen = false;
};
}

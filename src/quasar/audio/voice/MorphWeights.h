#pragma once
#include "quasar/audio/sources/analog/ValuePair.h"
#include "quasar/audio/voice/VoiceSound.h"

namespace QuasarAudioLib2 {

// How much there is of each source, at one place on the morph pad or on a line between sources
struct MorphWeights
{
    float m_a[kQuasarSources] = {};

    static MorphWeights onLine(float fPlace, int iLine); // iLine: MorphLine
    static MorphWeights onPad(float fX, float fY);       // A at the top left, B right of it, C and D below
    void curve();                                        // louder between the sources
    // Their sum becomes 1. If all are 0, all that are included get the same
    void normalise(const bool* pIncluded);
    void keep(const bool* pIncluded); // the others become 0

    float& operator[](int i) { return m_a[i]; }
    float operator[](int i) const { return m_a[i]; }
};

inline constexpr MorphWeights kOnlySource[kQuasarSources] = {
    { { 1, 0, 0, 0 } }, { { 0, 1, 0, 0 } }, { { 0, 0, 1, 0 } }, { { 0, 0, 0, 1 } }
};

struct WeightPair // at the start and at the end of a block
{
    MorphWeights m_Start, m_End;
    ValuePair operator[](int i) const { return { m_Start[i], m_End[i] }; }
};

// Levels of sources that aren't morphed, but sound at the same time
MorphWeights XFadeWeights(const MorphWay& way, float fX, float fY, bool bCurved);
// The same for many voices, most of which are at one place
class XFadeCache
{
public:
    void reset() { m_fX = -1.0f; }
    const MorphWeights& get(const MorphWay& way, float fX, float fY, bool bCurved)
    {
        if (fX != m_fX || fY != m_fY || way != m_Way)
            m_Weights = XFadeWeights(m_Way = way, m_fX = fX, m_fY = fY, bCurved);
        return m_Weights;
    }

private:
    MorphWay m_Way;
    float m_fX = -1.0f, m_fY = -1.0f;
    MorphWeights m_Weights;
};
// The level of a source outside of the line that others are morphed on
inline float LevelOutsideLine(bool bCurved) { return bCurved ? 0.70710677f : 0.5f; }
}

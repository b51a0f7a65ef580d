#pragma once

namespace QuasarAudioLib2 {

// A control value at the start and at the end of a block
struct ValuePair
{
    float m_fStart = 0.0f, m_fEnd = 0.0f;

    ValuePair operator*(ValuePair other) const { return { m_fStart * other.m_fStart, m_fEnd * other.m_fEnd }; }
    ValuePair operator*(float f) const { return { m_fStart * f, m_fEnd * f }; }
    bool operator==(const ValuePair&) const = default;
    // At one of the block's five points
    float At(int iPoint) const { return m_fStart + 0.25f * float(iPoint) * (m_fEnd - m_fStart); }
};
inline constexpr ValuePair kFadesOut = { 1.0f, 0.0f }, kFadesIn = { 0.0f, 1.0f };
}

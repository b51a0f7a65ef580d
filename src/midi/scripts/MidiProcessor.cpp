/*
 * Holds a MIDI processor's parameter values and delivers the changed ones. A store writes the
 * value, marks its bit and then raises a common flag; CallParameterChanged takes these marks in
 * the opposite order and reports each marked parameter once, with its latest value.
 */
#include "midi/scripts/MidiProcessor.h"
#include <algorithm>
#include <bit>

inline namespace vxdsp {

int CMidiProcessor::GetArticulationLabel(int, char* pBuffer, unsigned long uSize)
{
    if (pBuffer && uSize)
        *pBuffer = 0;
    return 0;
}

std::unique_ptr<TMidiProcessorParameterInfo> CMidiProcessor::CreateParameterInfo(long)
{
    return std::make_unique<TMidiProcessorParameterInfo>();
}

void CMidiProcessor::AllocateParameterCaches()
{
    // Parameters beyond this number get no storage: stores to them are ignored, and they read as
    // 0.
    constexpr unsigned long kMost = 5020; // parameters of a shell
    const size_t uCount = std::min(GetNumParameters(), kMost);
    m_vfValues.assign(uCount, TShared<float>(0.0f));
    // The extra word covers a remainder: 70 parameters need 70 / 64 + 1 = 2 words.
    m_vuChanged = std::vector<std::atomic<uint64_t>>(uCount / 64 + 1);
    m_bChanged = false;
}

void CMidiProcessor::CacheParameterValue(long lParameter, float fValue)
{
    if (lParameter < 0 || size_t(lParameter) >= m_vfValues.size())
        return;
    m_vfValues[lParameter] = fValue;
    // The value must be stored before its bit. Release here pairs with the acquire in
    // CallParameterChanged, so whoever sees the bit also sees the value.
    m_vuChanged[size_t(lParameter) / 64].fetch_or(uint64_t(1) << (lParameter & 63), std::memory_order_release);
    m_bChanged.Exchange(true);
}

float CMidiProcessor::GetParameterValue(long lParameter) const
{
    return lParameter >= 0 && size_t(lParameter) < m_vfValues.size() ? m_vfValues[lParameter].Get() : 0.0f;
}

void CMidiProcessor::ForgetChange(long lParameter)
{
    if (lParameter >= 0 && size_t(lParameter) < m_vfValues.size())
        m_vuChanged[size_t(lParameter) / 64].fetch_and(~(uint64_t(1) << (lParameter & 63)), std::memory_order_relaxed);
    // Other parameters may still wait, so the flag is worked out again from all words.
    m_bChanged = std::any_of(m_vuChanged.begin(), m_vuChanged.end(), [](auto const& u) { return u != 0; });
}

void CMidiProcessor::CallParameterChanged()
{
    if (!m_bChanged.Take())
        return;
    for (size_t i = 0; i < m_vuChanged.size(); ++i)
        for (uint64_t u = m_vuChanged[i].exchange(0, std::memory_order_acq_rel); u != 0; u &= u - 1) {
            const long lParameter = long(i) * 64 + std::countr_zero(u);
            ParameterChanged(lParameter, GetParameterValue(lParameter));
        }
}
}

#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

inline namespace vxdsp {

// A magnetic medium as domains that flip when the field passes their switching field, up or down, and stay as they are
// in between. For callers outside the library.
class CMagnet
{
public:
    explicit CMagnet(int iDomains) : m_vStates(std::size_t(iDomains)) {}
    virtual ~CMagnet() = default;

    // One switching field per domain; the caller keeps the table alive. A table of another length is ignored.
    void SetSwitchingHTable(float* pFields, int iLength)
    {
        if (std::size_t(iLength) == m_vStates.size())
            m_pFields = pFields;
    }
    void Clear() { m_vStates.assign(m_vStates.size(), 0); }
    float Process(float fField); // the magnetisation, -1 to 1; 0 without a table

private:
    std::vector<int8_t> m_vStates; // up 1, down -1, not yet magnetised 0
    const float* m_pFields = nullptr;
};
}

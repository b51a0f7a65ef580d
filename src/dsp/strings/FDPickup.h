#pragma once
#include "framework/Gen.h"

inline namespace vxdsp {

// Reads a string's displacement at a place that glides. The string calls it and outputs the result.
class CFDPickup : public CGen
{
public:
    static constexpr float kGlideMs = 20.0f; // for a pickup's or an exciter's way to a new place

    explicit CFDPickup(CProcData& procData);

    void SetModulation(long lIndex, float* pBuffer) override // 0: added to the position, one value per control block
    {
        if (lIndex == 0)
            m_pPositionMod = In(pBuffer);
    }
    void Start() override
    {
        m_bStarts = true;
        m_fPosition = m_fTarget;
    }

    virtual void SetStart(float fKey, long lElements) { m_lElements = lElements; }
    virtual void SetRelPosition(float fPosition) { m_fTarget = fPosition; } // 0 to 1 along the string
    virtual void ProcessBlockStart(long lSteps, long lElements);
    virtual void ProcessOneCRStep(long lFrames);
    void KeepPlace(long lElements) // when the string's number of elements changes
    {
        m_fElement *= (float(lElements) - 0.5f) / (float(m_lElements) - 0.5f);
        m_lElements = lElements;
    }

    // Moves on by a frame and reads the displacement there. pElements: from the first element on.
    float Read(float const* pElements)
    {
        m_fElement += m_fStep;
        const long i = long(m_fElement);
        return pElements[i] + (m_fElement - float(i)) * (pElements[i + 1] - pElements[i]);
    }

private:
    float* m_pPositionMod = m_pNullBuf;
    long m_lStep = 0, m_lElements = 1;
    float m_fTarget = 0.4f, m_fPosition = 0.4f; // relative
    const float m_fGlide;                       // weight per control block
    float m_fElement = 0.0f, m_fStep = 0.0f;    // the place in elements, its way per frame
    bool m_bStarts = true;
};
}

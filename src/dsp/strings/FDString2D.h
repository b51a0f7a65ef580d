#pragma once
#include "dsp/strings/FDExcite2D.h"
#include "dsp/strings/FDPickup2D.h"
#include "dsp/strings/FDString.h"

inline namespace vxdsp {

// A string on a neck, with up to 540 elements, that magnetic pickups hear. Its tension is that of the open string;
// notes shorten it, or make it longer. The pitch input stays at the open string's note and bends what is played.
class CFDString2D : public CFDString
{
public:
    CFDString2D(CProcData& procData, float const* pKeys, long lKeys);

    void SetStringBaseTune(float fNote) { m_fOpenNote = fNote; } // for the next note
    float GetStringBaseTune() const { return m_fOpenNote; }
    void Refret(float fNote);                                // while it sounds; the pickups have to start again
    void SetPickups(long lCount, CFDPickup2D** ppPickups);   // up to 2
    void SetExciters(long lCount, CFDExcite2D** ppExciters); // up to 4; masses act first, the others in this order
    using CFDString::Process;
    void Process() override;

    // Where the elements are now, ends included. Answers their number, 0 when there is no room for them.
    long GetGraphData(float* pOut, long lCapacity);

private:
    void LayOut(float fKey) override;

    static constexpr long kMaxElements = 544;
    CFDPickup2D* m_apFields[kMaxPickups] = {};
    float m_fOpenNote = 0.0f;
};
}

#pragma once
#include "dsp/filters/BiquadChain.h"
#include "effects/reverb/spring/SpringNode.h"
#include <span>

inline namespace vxdsp {

class CFileRef;
class CVovorVerb;

// The spring of amps and pedals: its responses come from a file of the library's bundle and can be made darker or
// thinner. The lighter form has no responses and puts a small room in their place.
class CSpringReverb : public CSpringNode
{
public:
    CSpringReverb(CProcData& procData, long lChannels, long lSlots, bool bLight);
    ~CSpringReverb() override;

    // At set-up. fFade: the share of the response, at its end, that fades out. fGain 0 brings the response to the usual
    // loudness. lPreDelay is ignored. Answers 1 for success.
    virtual long SetIRForIndex(long lSlot, float fFs, long lLength, float const* pSamples, long lPreDelay, float fFade,
                               float fGain);
    // Loads the response lTag from a spring file, or only its first part
    virtual long SetIRForIndexFromDataFileContent(long lSlot, unsigned char const* pData, long lSize, long lTag,
                                                  float fPart, float fFade, float fGain);
    // Loads springs from a file of the bundle, or shares those of a reverb with the same pUser and rate. No response
    // can be loaded afterwards.
    struct TSpring
    {
        char m_aTag[5];
        float m_fPart, m_fFade;
    };
    void LoadSprings(char const* pUser, std::span<TSpring const> springs);
    virtual void FeedFromStaticField();                                     // the built-in springs
    static unsigned char* CreateDataFromFile(CFileRef* pFile, long* pSize); // null when it can't be read
    static void ReleaseData(unsigned char* pData);

    virtual void SetTone(float fTone); // -1 dark, 0 as it is, 1 thin
    void TickleMemory();

protected:
    float* Buffer() override { return m_pConvolver ? m_pConvolver->Buffer() : m_Mono.data(); }
    void Reverberate() override;
    void ResetReverb() override;

private:
    static constexpr long kMaxLength = 120000;

    CBiquadChain m_Tone; // a high pass and a low pass
    const long m_lSlots;
    std::unique_ptr<CVovorVerb> m_pRoom; // the lighter form
    CAlignedBuffer<float> m_Mono;
};
}

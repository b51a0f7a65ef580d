#pragma once
#include "dsp/filters/FIRFilter.h"
#include "dsp/glide/Glide.h"
#include "dsp/spectral/IRInterpolator.h"
#include "effects/amps/CabinetFile.h"
#include "platform/Worker.h"

inline namespace vxdsp {

// A loudspeaker cabinet and the microphone in front of it, which may stand anywhere between the places that the cabinet
// was measured at. A worker reads and blends the responses, and the sound crossfades to each new one. Before the first
// one the sound passes unchanged, as without a cabinet.
class CSpeakerAndMicFX final : public CBasicFX
{
public:
    enum EParam : long {
        kCabinet, kMicrophone,                          // cabinet 0: none; see CabinetFile
        kPositionX, kPositionZ,                         // 0 to 1: centre to edge, near to far
        kLength,                                        // 0 to 1: how much of the response is played
        kBlend,                                         // CIRInterpolator::EMode
        kLevel = 7,                                     // dB
        kNumParams
    };

    CSpeakerAndMicFX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames, ECabinetGrid eGrid, bool bLight);

    void Coefficients(long lParam, float fValue); // the audio thread, before its next block
    void Reset() override;
    void TickleMemory() override { m_Convolver.TickleMemory(); }
    long OnProcess(TProcessInfo* pInfo) override;

private:
    static constexpr long kMaxTaps = 8192;

    void Ask();
    void Load();
    void Blend();

    const ECabinetGrid m_eGrid;
    CProcData m_ProcData;
    CFIRFilter m_Convolver;
    CGlide m_Level;
    bool m_bChanged = false;
    TShared<long> m_lCabinet{ 0 }, m_lMicrophone{ 0 }, m_lBlendMode{ CIRInterpolator::kSumPhase };
    TShared<float> m_fX{ 0.0f }, m_fZ{ 0.0f }, m_fLength;
    // Used by the worker only
    long m_lLoadedCabinet = 0, m_lLoadedMicrophone = 0;
    TCabinetResponses m_Responses;
    CIRInterpolator m_Interpolator;
    CWorker m_Worker; // last: everything else is there when it starts
};
}

#pragma once
#include "dsp/filters/FIRSegments.h"
#include "framework/BasicFX.h"
#include "framework/Gen.h"
#include "platform/HandOver.h"
#include "platform/Shared.h"
#include <atomic>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

inline namespace vxdsp {

// Convolves up to 16 inputs with impulse responses, without delay. The responses are shortened, faded at their ends,
// mixed with the dry signal and brought to one level; all that happens on the thread that sets them, or on another one
// that is already loading responses. The audio thread picks whole responses up and crossfades to them. Setters
// neither allocate nor wait, so responses and settings may change on the audio thread itself. One response is set by
// one thread at a time.
class CFIRFilter : public CGen
{
public:
    static constexpr long kMaxChannels = 16;
    // One response for all, one for each input, or one for each input and output
    enum EIRMode : long { kOneForAll, kSeparate, kMatrix };
    enum EAutoScale : long { kNone, kPeak, kAverage };

    // Throws std::invalid_argument for more inputs than kMaxChannels
    CFIRFilter(CProcData& procData, long lIRMode, long lNumInputs, long lNumOutputs, long lLongestIR);

    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override;
    void Reset() override;
    void Process() override { Process(1, 0, nullptr); }
    void Process(long lStride, long lOffset, ICGen** ppNodes) override;

    // lPeakPos is where the response is anchored when it is shortened, and where the dry signal comes in. pfIR
    // null: a unit impulse.
    void SetIR(long lIn, long lOut, long lLength, long lPeakPos, float const* pfIR, float fGain);
    void SetRelLength(float fLength);               // 0 to 1: how much is kept around the peak
    void SetRelWindowWidth(float fWidth);           // 0 to 1: how much of each side of the peak fades
    void SetMix(float fMix);                        // 0: only the dry signal
    void SetAutoScaleMode(long lMode);              // brings the spectrum's loudest part or weighted average to 0 dB
    void SetAutoScaleRange(float fMin, float fMax); // Hz, range of the average
    void SetAutoScaleSmoothing(float fSemitones);
    void SetFadeLength(long lFrames) { m_lFadeLength = lFrames; }
    // At least so long from one crossfade to the next
    void SetUpdateInterval(long lFrames) { m_lUpdateInterval = lFrames; }

    // pfOut = pfIn times the response's magnitude, or pfIn itself unless there is one response for all. Answers 0.
    long FrequencyResponse(float* pfIn, float* pfOut, float* pfFreqs, long lCount);
    void TickleMemory();

    TShared<long> m_lUpdateLock{ 0 }; // above 0, responses wait: raised around changes that belong together

private:
    struct TSlot
    {
        explicit TSlot(long lLongestIR);
        struct TRaw
        {
            explicit TRaw(long lLongestIR) { m_v.reserve(size_t(lLongestIR)); }
            std::vector<float> m_v;
            long m_lPeakPos = 0;
        };
        std::unique_ptr<TRaw> m_pFilled; // filled by SetIR
        TExchange<TRaw> m_NewRaw;
        // The loader's
        std::unique_ptr<TRaw> m_pRaw;
        std::unique_ptr<TFIRResponse> m_pSpare;
        TExchange<TFIRResponse> m_Loaded;
        // The audio thread's
        std::unique_ptr<TFIRResponse> m_pActive, m_pIncoming;
        bool m_bFades = false;
    };

    static unsigned OrderFor(long lLength); // order of the transform that shows a response's spectrum
    void Prepare(const TSlot& slot);        // into m_vTaps
    float Scale();                          // the factor for m_vTaps
    void PowerSpectrum(unsigned uOrder);    // transforms m_vTaps into m_vPower
    void Load(TSlot& slot);
    template <class T> void Change(TShared<T>& setting, T value);
    void Reload();

    void PickUp();
    void FinishFade();
    void ProcessPiece(long lFrames, long lStride, long lOffset);
    const float* Convolve(long lOut, bool bIncoming, bool bWhole, long lFrames);

    const long m_lIRMode, m_lNumInputs, m_lNumOutputs, m_lLongestIR;
    std::vector<float*> m_vInputs, m_vOutputs;
    std::deque<TSlot> m_vSlots;

    TShared<float> m_fRelLength{ 1.0f }, m_fRelWindowWidth{ 0.1f }, m_fMix{ 1.0f };
    TShared<long> m_lAutoScaleMode{ kPeak };
    TShared<float> m_fScaleMin{ 200.0f }, m_fScaleMax{ 5000.0f }, m_fScaleSmoothing{ 4.0f };
    std::atomic<bool> m_bReload{ false }; // a setting has changed
    std::atomic<bool> m_bToLoad{ false }; // a setting or a response has changed
    // Held while the loader's members are in use; threads that change something only try it
    std::mutex m_Loading;
    CLibFFT m_LoaderFFT;
    std::vector<float> m_vTaps, m_vSplit;
    std::vector<double> m_vPower;

    TShared<bool> m_bFresh{ false };
    TShared<long> m_lFadeLength, m_lUpdateInterval;

    // The audio thread's
    CLibFFT m_FFT{ kFIROrder };
    std::vector<CFIRHistory> m_vHistory; // per input
    long m_lPos = 0;                     // in the present segment
    long m_lHold = 0, m_lFaded = 0;
    bool m_bFirst = true, m_bFading = false;
    CAlignedBuffer<float> m_vResult, m_vSpectrum;
    // What earlier segments add to the present one, per output: active and incoming response
    CAlignedBuffer<float> m_vTails;
    std::vector<char> m_vTailReady;
};

class CFIRFilterFX : public CBasicFX
{
public:
    CFIRFilterFX(float fFs, long lInputs, long lOutputs, long lMaxFrames, long lLongestIR,
                 CFIRFilter::EIRMode eMode = CFIRFilter::kOneForAll);

    void Reset() override { m_Filter.Reset(); }
    void TickleMemory() override { m_Filter.TickleMemory(); }
    long OnProcess(TProcessInfo* pInfo) override;
    CFIRFilter* GetFilter() { return &m_Filter; }

private:
    CProcData m_ProcData;
    CFIRFilter m_Filter;
};
}

#pragma once
#include "framework/BasicFXHost.h"
#include "framework/ProcessInfo.h"
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"
#include "platform/SpeakerLayouts.h"

inline namespace vxdsp {

class CProcData;
class ICGen;

// Base of the DSP cores that plug-in shells hand their blocks to: bypass, cutting long blocks up, and helpers that
// bring a block's channels to the subclass's Core routines.
class CBasicFX
{
public:
    CBasicFX(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames)
        : m_pHost(pHost), m_fFs(fFs), m_lNumInputs(lInputs), m_lNumOutputs(lOutputs), m_lMaxFrames(lMaxFrames),
          m_lSubBlockSize(lMaxFrames)
    {}
    virtual ~CBasicFX() = default;
    CBasicFX(const CBasicFX&) = delete;
    CBasicFX& operator=(const CBasicFX&) = delete;

    virtual void TickleMemory() {}               // touch the buffers, so that they stay resident
    virtual long GetProcessDelay() { return 0; } // latency in frames
    virtual long GetSmoothingFramesForIdx(int) { return 0; }
    virtual void Reset() = 0;
    virtual long OnProcess(TProcessInfo*) { return 0; }
    virtual void Core(float* pIn, float* pOut, long lFrames, long lChannel) {}
    virtual void Core(float* pIn, float* pOut, float* pKey, long lFrames, long lChannel) {}
    virtual void Core(float* pInL, float* pInR, float* pOutL, float* pOutR, long lFrames) {}
    virtual void Core(float* pInL, float* pInR, float* pOutL, float* pOutR, float* pKeyL, float* pKeyR, long lFrames) {}

    long Process(TProcessInfo* pInfo); // what the shell calls
    // Blocks above this size are cut up. 0 and below: the maximum block; else a power of two from 64 to the maximum.
    bool SetSubBlockSize(long lFrames);
    void Bypass(TProcessInfo* pInfo, long lChannels); // copies inputs to outputs; -1: all outputs
    void SetBypass(bool bBypass) { m_bBypass = bBypass; }
    bool IsBypassed() const { return m_bBypass; }
    double GetProcessStartTime() const { return m_dProcessStartTime; }
    double SecondsSinceProcess() const; // since the last block began; for meters that stop with the sound
    CBasicFXHost* GetHost() const { return m_pHost; }
    long GetNumInputs() const { return m_lNumInputs; }
    long GetNumOutputs() const { return m_lNumOutputs; }
    long GetNumKeys() const { return m_lNumKeys; }

protected:
    // Calls OnProcess for every lPiece frames, also from within it. lFirst: length of the first piece; 0: lPiece
    void ProcessPieces(TProcessInfo* pInfo, long lPiece, long lFirst = 0);

    // For OnProcess: call Core for every channel, or once for the stereo pair. In the "MonoIn" forms input 0 feeds all
    // outputs. The "Key" forms add the side chain: its channels follow the main inputs; a missing one is replaced by
    // another side-chain channel or the main input.
    void Independent_Channel_Processing(TProcessInfo* pInfo);
    void Independent_Channel_Processing_MonoIn(TProcessInfo* pInfo);
    void True_Stereo_Processing(TProcessInfo* pInfo);
    void Independent_Key_Processing(TProcessInfo* pInfo);
    void Independent_Key_Processing_MonoIn(TProcessInfo* pInfo);
    void True_Stereo_Key_Processing(TProcessInfo* pInfo);
    // For an effect around one node, whose context it owns: runs the node on the block's buffers
    void Node_Processing(TProcessInfo* pInfo, CProcData& procData, ICGen& node);

    CBasicFXHost* m_pHost;                      // may be null
    TShared<double> m_dProcessStartTime{ 0.0 }; // seconds, monotonic
    float m_fFs;
    long m_lNumInputs, m_lNumOutputs;
    long m_lNumKeys = 0; // side-chain channels behind the inputs, set by the core
    long m_lMaxFrames;
    long m_lSubBlockSize;      // 0: never cut
    long m_lPosition = 0;      // of the (sub-)block being processed
    long m_lWholePosition = 0; // of the whole block that the sub-block belongs to
    TShared<bool> m_bBypass{ false };

private:
    void CopyThrough(TProcessInfo* pInfo, long lChannels);
    template <class F> void ForEachMonoIn(TProcessInfo* pInfo, F&& process);
};

// Adds the stereo-to-surround fan-out by speaker angle: left speakers hear the left input, right ones the right, centre
// and rear centre half the sum, those without a direction nothing.
class CBasicFXPlus : public CBasicFX
{
public:
    CBasicFXPlus(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames, float const* pfAngles);

protected:
    void Independent_Channel_Processing_StereoIn(TProcessInfo* pInfo);

    CAlignedBuffer<float> m_pfAngles;                 // degrees, one per output; empty when none were given
    CAlignedBuffer<float> m_pfMonoSum;                // only when a speaker needs it
    long m_lLeftSurround = -1, m_lRightSurround = -1; // outputs between 25 and 50 degrees to either side
};

// The same, but the bus format says where the speakers are
class CBasicFXPlusNew : public CBasicFX
{
public:
    CBasicFXPlusNew(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames,
                    TAudioBusFormat eFormat);

protected:
    void Independent_Channel_Processing_StereoIn(TProcessInfo* pInfo);

    TAudioBusFormat m_eFormat;
    CAlignedBuffer<float> m_pfMonoSum;
};
}

#pragma once
#include "synth/SynthBackplane.h"
#include <array>
#include <memory>

inline namespace vxdsp {

// A backplane that renders in control blocks of its own, which count from the last reset: notes sound the same however
// the host cuts its blocks. For a CSynth with a control block for every frame (control time 1 / fFs). The voices render
// a whole control block into buffers of the instrument's own.
template <class TVoice, long kNumVoices> class TGridBackplane : public CSynthBackplane
{
public:
    static constexpr long kVoices = kNumVoices;
    static constexpr float kControlTime = 0.0004f; // seconds, about
    static long ControlBlockFor(float fFs, float fControlTime = kControlTime)
    {
        return CProcData::ControlRateForFsAndTimeResolution(fFs, fControlTime);
    }

    TGridBackplane(CProcData& procData, long lOutputs, float fControlTime = kControlTime)
        : CSynthBackplane(procData, lOutputs, 0),
          m_ControlBlock(ControlBlockFor(procData.m_fFs, fControlTime), procData.m_fFs,
                         ControlBlockFor(procData.m_fFs, fControlTime)),
          m_Out(size_t(lOutputs * m_ControlBlock.m_lControlBlockSize))
    {}

    void Setup() override {}
    void Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode) override
    {
        m_abVoiceInUse[lVoice] = true;
        SetNoteDetune(lVoice, fTuning, true);
        m_apVoices[lVoice]->Start(fPitch, fVelocity, lMode);
    }
    void Stop(long lVoice, float) override { m_apVoices[lVoice]->Stop(); }
    long Shutdown(long lVoice, long lFrames) override
    {
        m_apVoices[lVoice]->Shutdown(std::max(lFrames / m_ControlBlock.m_lControlBlockSize - 1, 1L));
        return 1;
    }
    bool SetNoteDetune(long lVoice, float f, bool bAtOnce) override
    {
        m_apVoices[lVoice]->SetNoteDetune(f, bAtOnce);
        return true;
    }
    void Process(float** ppIn, float** ppOut) override
    {
        const long lFrames = m_pProcData.m_lFrames, lBlock = m_ControlBlock.m_lControlBlockSize;
        BeginStretch(m_lDone > 0 ? lBlock - m_lDone : 0);
        for (long l = 0; l < lFrames;) {
            if (m_lDone == 0)
                RenderControlBlock();
            const long n = std::min(lBlock - m_lDone, lFrames - l);
            TakeInput(ppIn, l, m_lDone, n);
            for (long c = 0; c < m_lNumOutputs; ++c)
                std::copy_n(Out(c) + m_lDone, n, ppOut[c] + l);
            l += n;
            m_lDone = (m_lDone + n) % lBlock;
        }
    }

protected:
    virtual void BeginStretch(long lNextControlBlock) {}                        // frames until the next control block
    virtual void TakeInput(float** ppIn, long lFrom, long lTo, long lFrames) {} // for the next control block
    virtual void Render() = 0;                                                  // one control block, into Out

    float* Out(long lChannel) { return m_Out.data() + lChannel * m_ControlBlock.m_lControlBlockSize; }
    void ResetGrid()
    {
        m_ControlBlock.m_lTotalFrames = m_ControlBlock.m_lTotalBlocks = 0;
        m_lDone = 0;
        ResetVoiceUsed();
        m_lNumVoicesInUse = 0;
    }

    CProcData m_ControlBlock;
    std::array<std::unique_ptr<TVoice>, size_t(kNumVoices)> m_apVoices; // made by the instrument

private:
    void RenderControlBlock()
    {
        m_ControlBlock.BeginBlock(m_ControlBlock.m_lControlBlockSize, long(m_ControlBlock.m_lTotalFrames));
        long lUsed = 0;
        for (size_t v = 0; v < m_apVoices.size(); ++v)
            lUsed += m_abVoiceInUse[v] = m_apVoices[v]->GetSignal();
        m_lNumVoicesInUse = lUsed;
        Render();
    }

    CAlignedBuffer<float> m_Out;
    long m_lDone = 0; // frames of the control block that have been played
};
}

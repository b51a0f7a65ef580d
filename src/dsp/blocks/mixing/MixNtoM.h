#pragma once
#include "dsp/blocks/mixing/MixFrames.h"
#include "framework/Gen.h"
#include "platform/AlignedBuffer.h"
#include "platform/Shared.h"
#include <limits>
#include <vector>

inline namespace vxdsp {

// A matrix of levels from N inputs to M outputs. Every change glides in a straight line from the level reached, if
// wished after a delay. Levels may be set on any thread.
class CMixNtoM : public CGen
{
public:
    // One level and its glide
    class CNodeLevel
    {
    public:
        explicit CNodeLevel(int iRampFrames) : m_iRampFrames(iRampFrames) {}
        void SetLevel(float fLevel) { m_fPending.Exchange(fLevel); }
        void SetRampFrames(int iFrames) { m_iRampFrames = iFrames; }
        void SetStartDelay(int iFrames) { m_iStartDelay = iFrames; }      // for levels that no block has taken yet
        bool GetLevel(float& fLevel) const;                               // the target; true: the level isn't there yet
        bool Active() const;                                              // false when it is silent and stays so
        bool Rests(float& fLevel);                                        // true: the level, fLevel, stays as it is
        void Reset();                                                     // jumps to the newest level
        void CreateRamp(const float* pIn, float* pSum, unsigned uFrames); // adds the input at this level
        void CreateRamp(float* pBuffer, unsigned uFrames);                // brings the buffer to this level

    private:
        static constexpr float kNone = std::numeric_limits<float>::quiet_NaN();

        void Update();
        template <class FHold, class FRamp> void Run(long lFrames, FHold&& hold, FRamp&& ramp);

        TShared<float> m_fPending{ kNone }, m_fTarget{ 0.0f }, m_fCurrent{ 0.0f };
        TShared<int> m_iRampFrames, m_iStartDelay{ 0 };
        TShared<int> m_iRampLeft{ 0 }, m_iDelayLeft{ 0 };
    };

    // bAdd: the outputs keep what they hold and the mix is added. Throws std::invalid_argument without inputs, outputs
    // or frames.
    CMixNtoM(CProcData& procData, unsigned uInputs, unsigned uOutputs, float fRampMs, bool bAdd);

    // Null: no input
    void SetInput(long lIndex, float* pBuffer) override
    {
        m_vInputs[lIndex] = pBuffer;
        m_bRewired = true;
    }
    void SetOutput(long lIndex, float* pBuffer) override
    {
        m_vOutputs[lIndex] = pBuffer;
        m_bRewired = true;
    }
    void SetInput(float*) override {}
    void SetOutput(float*) override {}
    void SetInputBuffers(float** ppBuffers)
    {
        m_vInputs.assign(ppBuffers, ppBuffers + m_vInputs.size());
        m_bRewired = true;
    }
    void SetOutputBuffers(float** ppBuffers)
    {
        m_vOutputs.assign(ppBuffers, ppBuffers + m_vOutputs.size());
        m_bRewired = true;
    }
    void Reset() override { ++m_uResets; } // the next block starts at its levels
    void Process() override;
    using CGen::Process;

    virtual void SetLevelForInOut(float fLevel, unsigned uInput, unsigned uOutput, float fDelayMs);
    bool LevelForInOut(float& fLevel, unsigned uInput, unsigned uOutput) const
    {
        return Node(uInput, uOutput).GetLevel(fLevel);
    }
    bool ActiveForInOut(unsigned uInput, unsigned uOutput) const { return Node(uInput, uOutput).Active(); }
    bool IsFading() const;
    bool IsActive() const; // false when every level is 0 and stays so
    void SetAllLevels(float fLevel);
    void ClearAllLevels() { SetAllLevels(0.0f); }
    void SetAllLevelsToTargetLevel();
    void SetRampTime_ms(float fMs);
    void SetProcessInputsRange(unsigned uFirst, unsigned uLast); // only these are mixed
    void SetProcessOutputsRange(unsigned uFirst, unsigned uLast);

protected:
    unsigned NumInputs() const { return unsigned(m_vInputs.size()); }
    unsigned NumOutputs() const { return unsigned(m_vOutputs.size()); }

private:
    const CNodeLevel& Node(unsigned uInput, unsigned uOutput) const
    {
        return m_vLevels[size_t(uInput) * m_vOutputs.size() + uOutput];
    }
    CNodeLevel& Node(unsigned uInput, unsigned uOutput)
    {
        return m_vLevels[size_t(uInput) * m_vOutputs.size() + uOutput];
    }

    bool MixResting();

    std::vector<float*> m_vInputs, m_vOutputs;
    std::vector<CNodeLevel> m_vLevels; // one row per input
    std::vector<float> m_vGains;       // all levels, while none of them moves
    std::vector<TMixInput> m_vHeard;   // inputs that are mixed into some output
    CAlignedBuffer<float> m_Work;      // one row per output, for outputs that are also inputs
    bool m_bAdd, m_bRewired = true, m_bInPlace = false;
    TShared<unsigned> m_uResets{ 1 };
    unsigned m_uResetsDone = 0;
    unsigned m_uFirstInput = 0, m_uLastInput, m_uFirstOutput = 0, m_uLastOutput;
};
}

#pragma once
#include "analysis/stretch/EATransposed.h"
#include "dsp/blocks/SumBuffer.h"

inline namespace vxdsp {

// The base of engines that add up overlapping pieces of the source
class CEAFrames : public CEATransposed
{
public:
    CEAFrames(eElasticAudioType eType, int iChannels, int iMaxFrames, unsigned uMaxSize);

protected:
    // Forgets the sound before. Answers where the first piece begins: so early that all pieces that reach into
    // iPosition are there.
    virtual int64_t StartAt(int64_t iPosition) = 0;
    // Adds the piece that begins at iPosition, and answers the distance to the next one
    virtual unsigned RenderFrame(int64_t iPosition) = 0;
    void Add(unsigned uFrames, int64_t iPosition)
    {
        m_Sums.Sum(m_vpFrame.data(), m_uChannels, uFrames, int(iPosition - Played()));
    }

    std::vector<float*> m_vpFrame; // the current piece

private:
    void getData(double dPosition, unsigned uFrames, float** ppTo) override;

    CSumBuffer m_Sums;
    std::vector<CAlignedBuffer<float>> m_vFrame;
    std::vector<float*> m_vpOut;
    int64_t m_iFrame = 0; // where the next piece begins
};
}

#pragma once
#include "analysis/stretch/EATransposed.h"
#include "dsp/blocks/SumBuffer.h"

// The base of engines that add up overlapping pieces of the source
class CEAFrames : public CEATransposed
{
public:
    CEAFrames(eElasticAudioType eType, int iChannels, int iMaxFrames, unsigned uMaxSize);

protected:
    // A start forgets what was, and says where the first piece begins, so that all that reach into the position are
    // there
    virtual int64_t StartAt(int64_t iPosition) = 0;
    // Adds the piece that begins there, and answers how far behind it the next one does
    virtual unsigned RenderFrame(int64_t iPosition) = 0;
    void Add(unsigned uFrames, int64_t iPosition)
    {
        m_Sums.Sum(m_vpFrame.data(), m_uChannels, uFrames, int(iPosition - Played()));
    }

    std::vector<float*> m_vpFrame; // the piece at hand

private:
    void getData(double dPosition, unsigned uFrames, float** ppTo) override;

    CSumBuffer m_Sums;
    std::vector<CAlignedBuffer<float>> m_vFrame;
    std::vector<float*> m_vpOut;
    int64_t m_iFrame = 0; // where the next piece begins
};

#pragma once
#include "analysis/stretch/FileData.h"

inline namespace vxdsp {

// A loop file for engines that play slices of it: as it is, or a stretched copy when there is one that suits. Either
// way also backwards.
class CStretchStreamAudio : public CAudioDataProvider
{
public:
    // Copies are used up to the wanted factor divided by this; their slices are cut to length
    static inline double __dTempoTolerance = 0.5;

    void setData(FileData* pFile); // a std::shared_ptr has to own it
    FileData* File() const { return m_pFile.get(); }
    // Asks for a copy; not on the audio thread
    void SetHostStretchFactor(double dFactor, eElasticPreRenderMode eMode);
    // Takes a copy that suits, if there is one now. Answers its stretch factor, 1 for the file itself. Positions count
    // frames of the one that is read.
    double CheckForStretch();

    unsigned numFrames() const override { return m_pCopy ? m_pCopy->NumFrames() : m_pFile ? m_pFile->numFrames() : 0; }
    double samplerate() const override { return m_pFile ? m_pFile->samplerate() : 0.0; }
    unsigned numChannels() const override { return m_pFile ? m_pFile->numChannels() : 0; }
    void SetReverseRead(bool bReverse) override { m_bReverse = bReverse; }
    using CAudioDataProvider::read;
    bool read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse, bool b,
              unsigned* puTransient) override;

private:
    std::shared_ptr<FileData> m_pFile;
    TPreRender m_pCopy;
    bool m_bReverse = false;
    double m_dHostStretchFactor = 1.0, m_dSearchFrom = 1.0, m_dSearchWidth = 0.0;
};
}

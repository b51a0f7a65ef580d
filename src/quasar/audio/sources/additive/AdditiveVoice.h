#pragma once
#include "quasar/audio/sources/additive/AdditiveSettings.h"
#include "quasar/audio/sources/additive/PartialReader.h"

namespace QuasarAudioLib2 {

// Plays up to 600 partials for each of four sources: those of a recording, at any pitch and speed, or harmonics.
// Sources that are morphed become one set of partials. Nothing is allocated, and memory that no note has needed is
// never touched.
class AdditiveVoice
{
public:
    void reset(int iSource) { m_aPlays[iSource] = false; } // a note begins
    void prepare(int iSource) const;                       // takes the source's memory; not on the audio thread
    // Adds a block. iSource: the source whose partials go on from block to block, and whose effects are used. pRight
    // may be null
    void process(int iSource, const AdditiveSettings& settings, const AdditiveEffectBlock& block, float fSampleRate,
                 AdditiveWork& work, float* pLeft, float* pRight);

    // Levels and frequencies of the partials in the last block; answers how many there were
    int getAdditiveDisplayData(int iSource, float* pAmps, float* pHz) const;

private:
    struct Source
    {
        int m_iCount; // of the last block; -1: there was none
        PartialReader m_Reader;
        AdditiveEffectSlot m_aEffects[3];
        Partials m_Now; // at the end of the last block
        uint32_t m_aPhases[PartialRow::Padded(PartialRow::kMost)];
    };
    struct Block;

    Source& source(int iSource); // cleared by the first call of a note
    void startPhases(Source& source, const AdditiveSettings& settings, const ZoneAdditiveData* pData,
                     VXRandomnessSource& random) const;
    void readSources(const Block& b, bool bEnd, Partials& out);
    void computePartials(const Block& b, bool bEnd, float& fAutoGain, Partials& out);

    bool m_aPlays[kQuasarSources] = {};
    Source m_aSources[kQuasarSources]; // valid for sources that play
};
}

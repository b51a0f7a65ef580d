#pragma once
#include "quasar/audio/samples/ZoneData.h"
#include <memory>
#include <string>

namespace QuasarAudioLib2 {

class FileIO;

// Four places in a zone's sound, in seconds
struct QsaMarkers
{
    float m_aPositions[4] = {};
};

// Functions that compute what analysis files don't store, called when one is read. Either may be null.
struct QsaLoadCallbacks
{
    void (*onSpectralFrame)(ZoneSpectralData& data, int iFrame, int iBins) = nullptr;
    void (*onFormantEnvelope)(Envelope const& formants, std::vector<float>& vInverseFilter) = nullptr;

    static QsaLoadCallbacks Standard(); // peaks and inverse filters
};

// Everything that the analysis of one zone's sound found out, and the file that keeps it. Voices share the two blocks
// of data. No lock: one thread at a time.
class QsaFile
{
public:
    static constexpr unsigned kVersion = 20; // of files that are written. All earlier versions can be read.

    QsaFile(std::shared_ptr<ZoneAdditiveData> const& pAdditive, std::shared_ptr<ZoneSpectralData> const& pSpectral)
        : additiveData(pAdditive), spectralData(pSpectral)
    {}

    void clear();
    void copyFrom(QsaFile const& other, std::shared_ptr<ZoneAdditiveData> const& pAdditive,
                  std::shared_ptr<ZoneSpectralData> const& pSpectral, bool bCopyFormant);
    size_t allocatedMemory() const;
    void tickleMemory() const;

    // Writes at the stream's position. A source file or markers that are given are written in place of the object's.
    // iMaxPartials: 0 for all. Compact: fewer bits for the spectra. Mono: the left channel, and no pans.
    bool save(FileIO& io, std::string const& sSourceFile, QsaMarkers const* pMarkers, bool bAdditive, bool bSpectral,
              bool bFormant, int iMaxPartials, bool bCompact, bool bMono) const;
    bool save(std::string const& sPath, std::string const& sSourceFile, QsaMarkers const* pMarkers, bool bAdditive,
              bool bSpectral, bool bFormant, int iMaxPartials, bool bCompact, bool bMono) const;
    // False leaves the object partly filled: clear it. Throws std::bad_alloc.
    bool load(FileIO& io, QsaLoadCallbacks const& callbacks);
    bool load(std::string const& sPath, QsaLoadCallbacks const& callbacks);

    std::shared_ptr<ZoneAdditiveData> additiveData; // never null
    std::shared_ptr<ZoneSpectralData> spectralData; // never null
    Envelope pitchOffset, originalPitchOffset;      // semitones over seconds; the second as it was analysed
    Envelope formantEnvelope;                       // line spectral pairs
    std::vector<float> inverseFilter;               // made from them
    QsaMarkers markers;
    std::string sourceFilename;
    float tempo = 0.0f, tempoConfidence = 0.0f; // beats per minute; 4 for a tempo that was given
    unsigned onsetCount = 0;
    int additiveAnalysisPitch = -1; // note; -1: none
    float analysisPitchCents = 0.0f;
    unsigned version = kVersion; // of the file that was read
    bool soundIsPitched = true;
    bool sourceDetached = false; // the source file doesn't have this sound, as after editing
    bool tempoAnalysed = false, pitchAnalysed = false;
};
}

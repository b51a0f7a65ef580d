#include "quasar/audio/samples/QsaFile.h"
#include "platform/Memory.h"
#include "quasar/audio/samples/FileIO.h"
#include "quasar/audio/samples/InverseFilter.h"
#include "quasar/audio/samples/PackedValues.h"
#include "quasar/audio/samples/SpectralSoundAnalyser.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include <algorithm>
#include <climits>
#include <cmath>

namespace QuasarAudioLib2 {

static constexpr float kFormantScale = 131070.0f; // 0 to 0.5 fill 16 bits
static constexpr int kMaxFormants = 58;           // values of a frame that voices can use
static constexpr int kMaxOldBins = 4097;          // in a frame of old sounds
static constexpr float kLatest = 100000.0f;       // seconds

QsaLoadCallbacks QsaLoadCallbacks::Standard()
{
    return { SpectralSoundAnalyser::computeZoneSpectralPeakBinsForFrame, computeInverseFilterCompressed };
}

void QsaFile::clear()
{
    additiveData->clear();
    spectralData->clearData(kSpectralBins, 2, false);
    spectralData->stereo = true;
    spectralData->hasMask = spectralData->analysisFileFlag = false;
    pitchOffset.clear();
    originalPitchOffset.clear();
    formantEnvelope.clear();
    inverseFilter.clear();
    markers = {};
    sourceFilename.clear();
    tempo = tempoConfidence = analysisPitchCents = 0.0f;
    onsetCount = 0;
    additiveAnalysisPitch = -1;
    version = kVersion;
    soundIsPitched = true;
    sourceDetached = tempoAnalysed = pitchAnalysed = false;
}

void QsaFile::copyFrom(QsaFile const& other, std::shared_ptr<ZoneAdditiveData> const& pAdditive,
                       std::shared_ptr<ZoneSpectralData> const& pSpectral, bool bCopyFormant)
{
    const auto pNewAdditive = pAdditive;
    const auto pNewSpectral = pSpectral; // they may be references into this object
    if (this != &other)
        *this = other;
    additiveData = pNewAdditive;
    spectralData = pNewSpectral;
    if (!bCopyFormant) {
        formantEnvelope.clear();
        inverseFilter.clear();
    }
}

size_t QsaFile::allocatedMemory() const
{
    return sizeof(QsaFile) + sizeof(ZoneAdditiveData) + additiveData->allocatedMemory() +
           spectralData->allocatedMemory() + pitchOffset.allocatedMemory() + originalPitchOffset.allocatedMemory() +
           formantEnvelope.allocatedMemory() + inverseFilter.capacity() * sizeof(float) + sourceFilename.capacity();
}

void QsaFile::tickleMemory() const
{
    additiveData->tickleMemory();
    spectralData->tickleMemory();
    for (Envelope const* p : { &pitchOffset, &originalPitchOffset, &formantEnvelope })
        p->tickleMemory();
    TickleMemoryRange(inverseFilter.data(), inverseFilter.size() * sizeof(float));
}

// ---- Writing

static void WritePositions(FileIO& io, Envelope const& envelope)
{
    for (int i = 0; i < envelope.getNumPoints(); ++i)
        io.writeValue(envelope.getX(i));
}

// A curve with one value a point
static void WriteCurve(FileIO& io, Envelope const& envelope)
{
    io.writeValue(uint32_t(envelope.getNumPoints()));
    WritePositions(io, envelope);
    for (int i = 0; i < envelope.getNumPoints(); ++i)
        io.writeValue(envelope.getValue(i, 0));
}

static void WriteAdditive(FileIO& io, CPackedValues& packed, ZoneAdditiveData const& data, int iPitch, int iPartials,
                          bool bMono)
{
    WriteCurve(io, data.overallEnvelope);
    io.writeValue(int32_t(iPitch));
    io.writeValue(uint32_t(iPartials));
    std::vector<float> vValues;
    for (int i = 0; i < iPartials; ++i) {
        Envelope const& envelope = data.partialEnvelopes[size_t(i)];
        const int n = envelope.getNumPoints(), iValues = std::min(envelope.getNumValuesPerPoint(), 3);
        vValues.assign(size_t(3 * n), 0.0f);
        std::fill_n(vValues.begin() + 2 * n, n, 0.5f); // in the middle
        for (int k = 0; k < iValues; ++k)
            for (int j = 0; j < n; ++j)
                vValues[size_t(k * n + j)] = envelope.getValue(j, k);
        io.writeValue(data.initialPhases[size_t(i)]);
        io.writeValue(uint32_t(n));
        WritePositions(io, envelope);
        packed.WritePartial(io, n, vValues.data(), vValues.data() + n, vValues.data() + 2 * n, bMono);
    }
}

// The bins of a frame are kept in quarters; the first has one more
template <class TPart> static bool ForQuarters(int iBins, TPart const& part)
{
    const int iSize = std::max((iBins - 1) / 4, 1);
    for (int iFrom = 0, i = 0; iFrom < iBins; ++i) {
        const int iCount = std::min(i == 0 ? iSize + 1 : iSize, iBins - iFrom);
        if (!part(i, iFrom, iCount))
            return false;
        iFrom += iCount;
    }
    return true;
}

static void WriteSpectral(FileIO& io, CPackedValues& packed, ZoneSpectralData const& data, float fScale, bool bCompact,
                          bool bMono)
{
    const int iValues = data.legacyFrames.getNumValuesPerPoint(), iChannels = bMono ? 1 : data.getNumChannels();
    const int iBins = data.legacyMode ? std::max(iValues / data.getNumChannels() / 3, 1) : data.halfFftSize + 1;
    io.writeValue(uint8_t(data.legacyMode));
    io.writeValue(uint32_t(data.getNumFrames()));
    io.writeValue(uint32_t(iBins));
    io.writeValue(uint32_t(iChannels));
    io.writeValue(uint32_t(data.analysisFileFlag));
    io.writeValue(uint32_t(data.onsetPhases.getNumPoints()));
    WritePositions(io, data.onsetPhases);
    for (int i = 0; i < data.onsetPhases.getNumPoints(); ++i)
        io.writeBytes(data.onsetPhases.getValuePtr(i), int(sizeof(float)) * iChannels * iBins);

    std::vector<float> vAmps(size_t(iBins), 0.0f), vFreqs(data.legacyMode ? size_t(iBins) : 0),
        vPhases(size_t(iBins), 0.0f);
    for (int f = 0; f < data.getNumFrames(); ++f) {
        if (data.legacyMode)
            io.writeValue(data.legacyFrames.getX(f));
        for (int c = 0; c < iChannels; ++c) {
            if (data.legacyMode) {
                float const* p = data.legacyFrames.getValuePtr(f) + c * (iValues / 2);
                const double dPerBin = double(iBins - 1) / (0.5 * double(kAnalysisRate));
                for (int k = 0; k < iBins; ++k) {
                    vAmps[size_t(k)] = p[k];
                    vFreqs[size_t(k)] = float((double(p[iBins + k]) * dPerBin - double(k) + 2.0) * 0.25);
                    vPhases[size_t(k)] = p[2 * iBins + k] + 1.0f;
                }
            } else {
                uint8_t const* p = data.record(f, c);
                for (int k = 0; k < iBins; ++k) {
                    vAmps[size_t(k)] = data.amp(p, k);
                    vPhases[size_t(k)] = data.phase(p[data.phaseOffset + k]) + 1.0f;
                }
            }
            for (float& fAmp : vAmps)
                fAmp = std::clamp(fAmp * (1.0f / fScale), 0.0f, 1.0f);
            float fBelow = 0.0f;
            ForQuarters(iBins, [&](int i, int iFrom, int iCount) {
                float const* pAmps = vAmps.data() + iFrom;
                const float fMax = *std::max_element(pAmps, pAmps + iCount);
                packed.WriteBins(io, i, fMax, fBelow, iCount, pAmps, data.legacyMode ? vFreqs.data() + iFrom : nullptr,
                                 vPhases.data() + iFrom, bCompact);
                fBelow = fMax;
                return true;
            });
        }
    }
    io.writeValue(uint32_t(data.hasMask));
    if (data.hasMask) {
        const size_t uSize = data.stereo && bMono ? data.mask.size() / 2 : data.mask.size();
        io.writeValue(int32_t(uSize));
        io.writeBytes(data.mask.data(), int(uSize));
    }
}

bool QsaFile::save(FileIO& io, std::string const& sSourceFile, QsaMarkers const* pMarkers, bool bAdditive,
                   bool bSpectral, bool bFormant, int iMaxPartials, bool bCompact, bool bMono) const
{
    CPackedValues packed;
    io.writeBytes("QSA", 3);
    io.writeValue(uint8_t(kVersion));
    const std::string sSource =
        QuasarSystemFeatures::savedFileReference(sSourceFile.empty() ? sourceFilename : sSourceFile, false);
    io.writeBytes(sSource.c_str(), int(sSource.size()) + 1);
    io.writeValue(uint8_t(soundIsPitched));
    const float fScale = spectralData->getMaxAmpValueFloat();
    io.writeValue(fScale);
    for (float f : (pMarkers ? *pMarkers : markers).m_aPositions)
        io.writeValue(f);
    WriteCurve(io, pitchOffset);
    WriteCurve(io, originalPitchOffset);

    bAdditive = bAdditive && !pitchOffset.empty();
    io.writeValue(uint32_t(bAdditive));
    if (bAdditive)
        WriteAdditive(io, packed, *additiveData, additiveAnalysisPitch,
                      iMaxPartials ? std::min(iMaxPartials, additiveData->numPartials) : additiveData->numPartials,
                      bMono);
    bSpectral = bSpectral && spectralData->getNumFrames() > 0;
    io.writeValue(uint32_t(bSpectral));
    if (bSpectral)
        WriteSpectral(io, packed, *spectralData, fScale, bCompact, bMono);
    const int iFormants = formantEnvelope.getNumValuesPerPoint();
    bFormant = bFormant && !formantEnvelope.empty() && iFormants > 0;
    io.writeValue(uint32_t(bFormant));
    if (bFormant) {
        io.writeValue(uint32_t(formantEnvelope.getNumPoints()));
        io.writeValue(uint32_t(iFormants));
        for (int i = 0; i < formantEnvelope.getNumPoints(); ++i)
            for (int k = 0; k < iFormants; ++k)
                io.writeValue(
                    uint16_t(std::clamp(formantEnvelope.getValue(i, k) * kFormantScale + 0.5f, 0.0f, 65535.0f)));
    }

    io.writeValue(uint8_t(sourceDetached));
    io.writeValue(uint8_t(pitchAnalysed));
    io.writeValue(int32_t(additiveAnalysisPitch));
    io.writeValue(uint8_t(tempoAnalysed));
    if (tempoAnalysed) {
        io.writeValue(uint32_t(onsetCount));
        io.writeValue(tempo);
        io.writeValue(tempoConfidence);
    }
    io.writeValue(analysisPitchCents);
    return true;
}

bool QsaFile::save(std::string const& sPath, std::string const& sSourceFile, QsaMarkers const* pMarkers, bool bAdditive,
                   bool bSpectral, bool bFormant, int iMaxPartials, bool bCompact, bool bMono) const
{
    FileIO io;
    return io.openWrite(sPath, 204800) &&
           save(io, sSourceFile, pMarkers, bAdditive, bSpectral, bFormant, iMaxPartials, bCompact, bMono) && io.close();
}

// ---- Reading

namespace {
// Once something is missing, everything after it reads as 0. So a count may be used before the next look at Ok.
class CReader
{
public:
    CReader(FileIO& io, int iVersion) : m_IO(io), m_iVersion(iVersion) {}

    template <class T> T Get()
    {
        T value{};
        if (m_bOk && !m_IO.readValue(value))
            Fail();
        return m_bOk ? value : T{};
    }
    // A number of items that take llBytesEach: fails if the file has no room for as many
    int Count(int64_t llBytesEach)
    {
        const auto i = Get<int32_t>();
        return Fits(i, llBytesEach) ? i : 0;
    }
    bool Fits(int64_t llCount, int64_t llBytesEach)
    {
        if (llCount < 0 || llBytesEach < 0 || (llBytesEach > 0 && llCount > m_IO.getRemaining() / llBytesEach))
            Fail();
        return m_bOk;
    }
    static float Limit(float f, float fFrom) { return std::isfinite(f) ? std::clamp(f, fFrom, kLatest) : 0.0f; }
    int Note() { return std::clamp(Get<int32_t>(), -1, 127); }
    float Position() { return Limit(Get<float>(), 0.0f); }
    std::vector<float> Floats(int iCount)
    {
        std::vector<float> v(size_t(Fits(iCount, sizeof(float)) ? iCount : 0));
        Check(m_IO.readBytes(v.data(), int(v.size() * sizeof(float))));
        return v;
    }
    // Makes room for the points and places them; their values are still to come, in that order
    void Points(Envelope& envelope, int iCount, int iValues, float fFrom = -kLatest)
    {
        std::vector<float> v = Floats(iCount);
        for (float& f : v)
            f = Limit(f, fFrom);
        std::sort(v.begin(), v.end());
        Shape(envelope, int(v.size()), iValues);
        for (float f : v)
            envelope.insert(f, nullptr, 0.0f);
    }
    void Curve(Envelope& envelope)
    {
        Points(envelope, Count(2 * sizeof(float)), envelope.getNumValuesPerPoint());
        for (int i = 0; i < envelope.getNumPoints(); ++i)
            envelope.setValue(i, Get<float>(), 0);
    }
    static void Shape(Envelope& envelope, int iPoints, int iValues)
    {
        envelope.clear();
        if (iValues != envelope.getNumValuesPerPoint())
            envelope.resize(0, iValues);
        envelope.resize(iPoints, iValues);
    }

    void Check(bool bOk) { m_bOk = m_bOk && bOk; }
    void Fail() { m_bOk = false; }
    bool Ok() const { return m_bOk; }
    int Version() const { return m_iVersion; }
    bool AtEnd() const { return m_IO.getRemaining() < 1; }
    FileIO& IO() { return m_IO; }
    CPackedValues& Packed() { return m_Packed; }

private:
    FileIO& m_IO;
    CPackedValues m_Packed;
    int m_iVersion;
    bool m_bOk = true;
};
}

static void ReadMarkerCurve(CReader& in, Envelope& envelope)
{
    const int iCount = in.Count(2 * sizeof(float));
    std::vector<int> vKept;
    envelope.clear();
    for (int i = 0; i < iCount; ++i) {
        const float f = in.Position();
        if (vKept.empty() || f - envelope.maxX() >= 1.0f / 130.0f) {
            vKept.push_back(i);
            envelope.insert(f, nullptr, 0.0f);
        }
    }
    const std::vector<float> vValues = in.Floats(iCount);
    for (size_t i = 0; i < vKept.size() && in.Ok(); ++i)
        envelope.setValue(int(i), vValues[size_t(vKept[i])], 0);
}

static void ReadPartials(CReader& in, ZoneAdditiveData& data)
{
    const int iPartials = in.Count(8);
    if (iPartials > ZoneAdditiveData::kMaxPartials)
        in.Fail();
    data.numPartials = in.Ok() ? iPartials : 0;
    std::vector<float> vValues;
    for (int i = 0; i < iPartials && in.Ok(); ++i) {
        Envelope& envelope = data.partialEnvelopes[size_t(i)];
        data.initialPhases[size_t(i)] = in.Get<float>();
        in.Points(envelope, in.Count(sizeof(float)), 3, 0.0f);
        const int n = envelope.getNumPoints();
        if (in.Version() < 5) {
            vValues = in.Floats(3 * n);
            for (int j = 0; j < n && in.Ok(); ++j)
                std::copy_n(vValues.data() + 3 * j, 3, envelope.getValuePtr(j));
            continue;
        }
        vValues.resize(size_t(3 * n));
        in.Check(in.Packed().ReadPartial(in.IO(), n, vValues.data(), vValues.data() + n, vValues.data() + 2 * n));
        for (int j = 0; j < n; ++j)
            for (int k = 0; k < 3; ++k)
                envelope.getValuePtr(j)[k] = vValues[size_t(k * n + j)];
    }
}

// Two bytes a bin: ten bits for its level, six for how far its frequency is off
static void ReadOldestFrames(CReader& in, ZoneSpectralData& data, float fScale)
{
    const int iFrames = in.Get<int32_t>(), iBins = in.Get<int32_t>();
    if (iFrames < 0 || iBins < 2 || iBins > kMaxOldBins || !in.Fits(iFrames, 4 + 2 * int64_t(iBins)) ||
        int64_t(iFrames) * iBins * 3 > INT_MAX)
        return in.Fail();
    data.clearData(iBins - 1, 1, true);
    data.stereo = data.analysisFileFlag = false;
    CReader::Shape(data.legacyFrames, iFrames, 3 * iBins);
    const float fBinHz = 0.5f * kAnalysisRate / float(iBins);
    const std::vector<float> vSilence(size_t(3 * iBins), 0.0f);
    for (int f = 0; f < iFrames; ++f) {
        data.legacyFrames.insert(f, std::max(in.Position(), data.legacyFrames.maxX()), vSilence);
        float* p = data.legacyFrames.getValuePtr(f);
        for (int k = 0; k < iBins; ++k) {
            const int i0 = in.Get<uint8_t>(), i1 = in.Get<uint8_t>();
            p[k] = fScale * (float(i0 * 4 + i1 / 64) / 1023.0f);
            p[iBins + k] = fBinHz * (float(k) + 5.0f * float(i1 % 64) / 63.0f - 2.0f);
        }
    }
    data.updateMaskAndPeaksLength(-1);
}

static void ReadFrames(CReader& in, ZoneSpectralData& data, int iFrames, float fScale,
                       QsaLoadCallbacks const& callbacks)
{
    const int iBins = data.halfFftSize + 1;
    std::vector<float> vAmps(size_t(iBins), 0.0f), vPhases(size_t(iBins), 0.0f);
    data.ampScale = std::max(data.ampScale, fScale);
    data.setNumFrames(iFrames, false);
    for (int f = 0; f < iFrames && in.Ok(); ++f) {
        for (int c = 0; c < data.numChannels; ++c) {
            in.Check(ForQuarters(iBins, [&](int, int iFrom, int iCount) {
                return in.Packed().ReadBins(in.IO(), iCount, vAmps.data() + iFrom, nullptr, vPhases.data() + iFrom);
            }));
            uint8_t* p = data.record(f, c);
            for (int k = 0; k < iBins; ++k) {
                data.setAmp(p, k, vAmps[size_t(k)] * fScale);
                p[data.phaseOffset + k] = data.phaseCode(vPhases[size_t(k)] - 1.0f);
            }
        }
    }
    for (int f = 0; f < iFrames && in.Ok() && callbacks.onSpectralFrame; ++f) // each may look at its neighbours
        callbacks.onSpectralFrame(data, f, data.halfFftSize);
}

static void ReadOldFrames(CReader& in, ZoneSpectralData& data, int iFrames, int iBins, int iChannels, float fScale)
{
    const bool bPhases = in.Version() >= 9; // before, they were only kept at onsets: from there they are followed
    const int iValues = 3 * iChannels * iBins;
    const float fBinHz = 0.5f * kAnalysisRate / float(iBins);
    std::vector<float> vFreqs(size_t(iBins), 0.0f);
    const std::vector<float> vSilence(size_t(iValues), 0.0f);
    std::vector<double> vRunning(size_t(iBins), 0.0);
    CReader::Shape(data.legacyFrames, iFrames, iValues);
    float fOffset = 0.0f;
    int iOnset = 0;
    for (int f = 0; f < iFrames && in.Ok(); ++f) {
        const auto fStored = in.Get<float>();
        if (f == 0 && fStored < 0.0f)
            fOffset = -fStored;
        const float fTime = std::max(CReader::Limit(fStored + fOffset, 0.0f), data.legacyFrames.maxX());
        data.legacyFrames.insert(f, fTime, vSilence);
        for (int c = 0; c < iChannels; ++c) {
            float* p = data.legacyFrames.getValuePtr(f) + c * (iValues / 2);
            float* pPhases = p + 2 * iBins;
            in.Check(ForQuarters(iBins, [&](int, int iFrom, int iCount) {
                return in.Packed().ReadBins(in.IO(), iCount, p + iFrom, vFreqs.data() + iFrom,
                                            bPhases ? pPhases + iFrom : nullptr);
            }));
            const bool bOnset = iOnset < data.onsetPhases.getNumPoints() && fTime >= data.onsetPhases.getX(iOnset);
            if (!bPhases && bOnset)
                std::copy_n(data.onsetPhases.getValuePtr(iOnset++) + c * iBins, iBins, vRunning.begin());
            for (int k = 0; k < iBins; ++k) {
                p[k] *= fScale;
                p[iBins + k] = fBinHz * (4.0f * vFreqs[size_t(k)] + float(k - 2));
                if (bPhases) {
                    pPhases[k] -= 1.0f;
                    continue;
                }
                double& d = vRunning[size_t(k)];
                d -= 2.0 * std::nearbyint(0.5 * d);
                pPhases[k] = float(d);
                if (!bOnset)
                    d += double(p[iBins + k]) * 2.0 / (4.0 * double(fBinHz));
            }
        }
    }
}

static void ReadSpectral(CReader& in, ZoneSpectralData& data, float fScale, QsaLoadCallbacks const& callbacks)
{
    const int iVersion = in.Version();
    data.hasMask = false;
    if (iVersion < 3)
        return ReadOldestFrames(in, data, fScale);
    const bool bLegacy = iVersion < 17 || in.Get<uint8_t>() != 0;
    const int iFrames = in.Get<int32_t>(), iBins = in.Get<int32_t>();
    const int iChannels = iVersion >= 10 ? in.Get<int32_t>() : 1;
    const bool bFlag = iVersion >= 15 && in.Get<int32_t>() > 0;
    // Silent frames are the smallest: 24 bytes for each channel
    if ((bLegacy ? iBins < 5 || iBins > kMaxOldBins : iBins != data.halfFftSize + 1) || iChannels < 1 ||
        iChannels > 2 || !in.Fits(iFrames, 24 * iChannels) ||
        (bLegacy && 3 * int64_t(iFrames) * iChannels * iBins > INT_MAX))
        return in.Fail();
    data.clearData(iBins - 1, iChannels, bLegacy);
    data.stereo = iChannels == 2;
    data.analysisFileFlag = bFlag;

    const int iPhases = iChannels * iBins;
    if (iVersion >= 4) {
        in.Points(data.onsetPhases, in.Count(int64_t(sizeof(float)) * (1 + iPhases)), iPhases);
        for (int i = 0; i < data.onsetPhases.getNumPoints(); ++i)
            in.Check(in.IO().readBytes(data.onsetPhases.getValuePtr(i), int(sizeof(float)) * iPhases));
    } else {
        data.onsetPhases.insert(0.0f, std::vector<float>(size_t(iPhases), 0.0f));
    }
    data.updateMaskAndPeaksLength(iFrames);
    if (bLegacy)
        ReadOldFrames(in, data, iFrames, iBins, iChannels, fScale);
    else
        ReadFrames(in, data, iFrames, fScale, callbacks);

    if (iVersion < 16 || in.Get<int32_t>() == 0)
        return;
    const int iSize = in.Count(1), iUnit = ZoneSpectralData::kMaskBytes * iChannels;
    std::vector<uint8_t> vMask(size_t(iSize), 0);
    in.Check(in.IO().readBytes(vMask.data(), iSize));
    if (in.Ok() && iSize % iUnit == 0 && iSize / iUnit >= iFrames) { // it may be longer than the sound
        data.mask = std::move(vMask);
        data.hasMask = true;
    }
}

static void ReadFormants(CReader& in, Envelope& envelope)
{
    const auto iPoints = in.Get<int32_t>(), iValues = in.Get<int32_t>();
    if (iValues < 1 || !in.Fits(iValues, sizeof(uint16_t)) || !in.Fits(iPoints, int64_t(iValues) * 2))
        return in.Fail();
    if (iValues > kMaxFormants) { // no voice could use them
        in.Check(in.IO().seek(in.IO().getPosition() + 2 * iPoints * iValues));
        return;
    }
    CReader::Shape(envelope, iPoints, iValues);
    std::vector<float> v(size_t(iValues), 0.0f);
    for (int i = 0; i < iPoints; ++i) {
        for (float& f : v)
            f = std::min(float(in.Get<uint16_t>()) * (1.0f / kFormantScale), 0.5f);
        envelope.insert(i, float(i + 2) * (512.0f / kAnalysisRate), v); // where the analysis has them
    }
}

bool QsaFile::load(FileIO& io, QsaLoadCallbacks const& callbacks)
{
    char acMagic[3];
    uint8_t uVersion;
    if (!io.readBytes(acMagic, 3) || std::memcmp(acMagic, "QSA", 3) != 0 || !io.readValue(uVersion))
        return false;
    version = uVersion;
    CReader in(io, uVersion); // newer versions begin like ours

    sourceFilename.clear();
    if (uVersion >= 6) {
        auto* pEnd = static_cast<char const*>(std::memchr(io.peek(), 0, size_t(io.getRemaining())));
        const int iLength = pEnd ? int(pEnd - io.peek()) : io.getRemaining();
        sourceFilename = QuasarSystemFeatures::convertFileReference({ io.peek(), size_t(iLength) });
        io.seek(io.getPosition() + iLength + (pEnd != nullptr));
    }
    soundIsPitched = uVersion < 13 || in.Get<uint8_t>() != 0;
    float fScale = in.Get<float>();
    if (uVersion < 2)
        fScale = 200.0f;
    if (!(std::abs(fScale) <= 1e9f))
        return false;
    for (float& f : markers.m_aPositions)
        f = uVersion >= 1 ? in.Get<float>() : 0.0f;
    if (uVersion >= 11) {
        in.Curve(pitchOffset);
        in.Curve(originalPitchOffset);
    }

    additiveAnalysisPitch = -1;
    if (in.Get<int32_t>() >= 1) {
        if (uVersion >= 7)
            ReadMarkerCurve(in, additiveData->overallEnvelope);
        if (uVersion < 11) {
            in.Curve(pitchOffset);
            originalPitchOffset = pitchOffset;
        }
        if (uVersion >= 12)
            additiveAnalysisPitch = in.Note();
        ReadPartials(in, *additiveData);
    }
    if (in.Get<int32_t>() >= 1 && !in.AtEnd())
        ReadSpectral(in, *spectralData, fScale, callbacks);

    formantEnvelope.clear();
    inverseFilter.clear();
    if (uVersion >= 14 && in.Get<int32_t>() >= 1)
        ReadFormants(in, formantEnvelope);
    if (!in.Ok())
        return false;
    if (!formantEnvelope.empty() && callbacks.onFormantEnvelope)
        callbacks.onFormantEnvelope(formantEnvelope, inverseFilter);

    // Files may end before any of these but tempoAnalysed
    sourceDetached = uVersion >= 17 && !in.AtEnd() && in.Get<uint8_t>() != 0;
    pitchAnalysed = false;
    if (uVersion >= 18 && !in.AtEnd()) {
        pitchAnalysed = in.Get<uint8_t>() != 0;
        additiveAnalysisPitch = in.Note();
    }
    tempoAnalysed = uVersion >= 19 && in.Get<uint8_t>() != 0;
    onsetCount = tempoAnalysed ? in.Get<uint32_t>() : 0;
    tempo = tempoAnalysed ? in.Get<float>() : 0.0f;
    tempoConfidence = tempoAnalysed ? in.Get<float>() : 0.0f;
    analysisPitchCents = uVersion >= 20 && !in.AtEnd() ? in.Get<float>() : 0.0f;
    return in.Ok();
}

bool QsaFile::load(std::string const& sPath, QsaLoadCallbacks const& callbacks)
{
    FileIO io;
    return io.openRead(sPath) && load(io, callbacks);
}
}

/*
 * Loads the measured responses of both ears once for a sample rate, keeps them as spectra and
 * mixes a response for any direction from them. ForRate hands out a shared set, which Read fills
 * from the file and FillGaps completes, so that At finds a spectrum for every row and column.
 * CalcInterpolatedIR blends up to four of these spectra, splits the delay into whole frames and a
 * turn of the phase, and transforms back. The shared set doesn't change once ForRate has returned
 * it; the working buffers belong to each CBinauralPanData and are overwritten by every call.
 */
#include "effects/panning/BinauralPanData.h"
#include "effects/analog/impulse/ResponseConverter.h"
#include "framework/BundleTools.h"
#include "framework/ChunkStreams.h"
#include "platform/Forever.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <mutex>
#include <stdexcept>

inline namespace vxdsp {

static constexpr unsigned kTagSet = 0x48535431, kTagDirection = 0x48495231;
static constexpr long kMaxRows = 25, kMaxColumns = 180, kMaxLength = 4096;

namespace {
// Read copies the file's bytes straight into this struct, so the order and sizes of the fields are
// the file's layout.
struct TSetRecord
{
    uint32_t m_uKind;
    int32_t m_iColumns, m_iRows;
    float m_fLowest, m_fStep, m_fDistance, m_fFs;
};
struct TDirectionRecord // its samples follow, the left ear's first
{
    uint32_t m_uColumn, m_uRow, m_auUnused[4], m_uLength;
};
} // namespace

// The list holds only weak pointers: a set is freed with its last user, and a later call reads the
// file again. The lock is held during the reading, too, so that two threads can't both load the
// same rate.
std::shared_ptr<CEarMeasurements const> CEarMeasurements::ForRate(float fFs)
{
    static std::mutex s_Mutex;
    static TForever<std::vector<std::weak_ptr<CEarMeasurements const>>> s_vShared;
    const std::lock_guard<std::mutex> lock(s_Mutex);
    std::erase_if(*s_vShared, [](auto const& p) { return p.expired(); });
    // Rates that differ by less than 0.1 % share one set, for example 44100 and 44110.
    for (auto const& pWeak : *s_vShared)
        if (const auto p = pWeak.lock(); p && std::abs(p->m_fFs / fFs - 1.0f) < 0.001f)
            return p;

    const auto p = std::make_shared<CEarMeasurements>();
    // Read converts to this rate, so it must be set before.
    p->m_fFs = fFs;
    CFileRef file;
    if (!SetFileRefToDataFileInBundle(file, "bip1", "data", nullptr) || !p->Read(ReadWholeFile(file)))
        throw std::runtime_error("CEarMeasurements: no responses");
    s_vShared->push_back(p);
    return p;
}

bool CEarMeasurements::Read(std::vector<unsigned char> const& vFile)
{
    CChunkReader reader(vFile.data(), vFile.size(), false);
    TSetRecord set;
    // The negated comparisons reject NaN as well as zero and negative values.
    if (!reader.FindChunk(kTagSet) || !reader.ReadStruct(&set, sizeof set) || set.m_iColumns < 1 || set.m_iRows < 1 ||
        set.m_iColumns > kMaxColumns || set.m_iRows > kMaxRows || !(set.m_fStep > 0.0f) || !(set.m_fDistance > 0.0f) ||
        !(set.m_fFs > 0.0f))
        return false;
    m_lRows = set.m_iRows;
    m_lColumns = set.m_iColumns;
    m_fLowest = set.m_fLowest;
    m_fStep = set.m_fStep;
    m_fDistance = set.m_fDistance;

    const double dRatio = double(m_fFs) / set.m_fFs;
    CResponseConverter converter(set.m_fFs, m_fFs);
    // The record number for each row and column; -1 marks a direction without a record until
    // FillGaps looks for a neighbour.
    std::vector<int> viRecords(size_t(m_lRows * m_lColumns), -1);
    std::vector<float> vMeasured, vTime;
    std::unique_ptr<CLibFFT> pFFT;
    int iRecords = 0;
    reader.Rewind();
    for (TDirectionRecord record; reader.FindNextChunk(kTagDirection);) {
        // A record needs 8 bytes a sample: one 4-byte float for each ear.
        if (!reader.ReadStruct(&record, sizeof record) || long(record.m_uRow) >= m_lRows ||
            long(record.m_uColumn) >= m_lColumns || record.m_uLength < 8 ||
            reader.GetBytesLeft() < 8 * long(record.m_uLength))
            continue;
        if (!pFFT) { // the first record tells the length of all
            vMeasured.resize(record.m_uLength);
            // 512 samples measured at 48 kHz become 1024 at 96 kHz, which gives order 10 and 512
            // bins. A length of 441 gives order 9, and the last 71 samples of vTime stay zero from
            // the resize.
            m_lLength = long(std::ceil(dRatio * double(record.m_uLength)));
            if (m_lLength > kMaxLength)
                return false;
            m_uOrder = unsigned(std::bit_width(size_t(m_lLength - 1)));
            m_lBins = 1L << m_uOrder >> 1;
            pFFT = std::make_unique<CLibFFT>(m_uOrder);
            vTime.resize(size_t(2 * m_lBins));
            m_vSpectra.reserve(viRecords.size() * size_t(2 * 3 * m_lBins));
        }
        if (record.m_uLength != vMeasured.size())
            continue;
        // Skipped records get no number, so this number also gives the place of the spectra in
        // m_vSpectra. If a direction comes twice, the later record counts.
        viRecords[long(record.m_uRow) * m_lColumns + long(record.m_uColumn)] = iRecords++;
        for (int iEar = 0; iEar < 2; ++iEar) {
            reader.ReadFloatBuffer(vMeasured.data(), vMeasured.size());
            if (m_fFs == set.m_fFs)
                std::copy(vMeasured.begin(), vMeasured.end(), vTime.begin());
            else
                converter.Convert(vMeasured.data(), long(vMeasured.size()), vTime.data(), m_lLength);
            // The pointers are taken after the resize, because it may move the data.
            const size_t uStart = m_vSpectra.size();
            m_vSpectra.resize(uStart + size_t(3 * m_lBins));
            float *const pRe = &m_vSpectra[uStart], *const pIm = pRe + m_lBins, *const pMagnitudes = pIm + m_lBins;
            // Forward transforms double; at a higher rate more samples share the same sound
            const auto fScale = float(0.5 / dRatio);
            // The real transform works in place on packed samples: even ones in the real part, odd
            // ones in the imaginary part.
            for (long i = 0; i < m_lBins; ++i) {
                pRe[i] = fScale * vTime[2 * i];
                pIm[i] = fScale * vTime[2 * i + 1];
            }
            const DSPSplitComplex split = { pRe, pIm };
            pFFT->FwdFFT_R_IP(&split);
            // Bin 0 is left out because its imaginary part belongs to Nyquist, and hypot would mix
            // the two.
            for (long k = 1; k < m_lBins; ++k)
                pMagnitudes[k] = std::hypot(pRe[k], pIm[k]);
            // Measurements often lack 0 Hz, and the lowest notes would be missing, too
            const float fLows = 0.25f * (pMagnitudes[1] + pMagnitudes[2] + pMagnitudes[3] + pMagnitudes[4]);
            // With fLows at 1.0, a value of 0.2 at 0 Hz is replaced by 1.0, while 0.8 is kept.
            pMagnitudes[0] = pRe[0] < 0.7f * fLows ? fLows : pRe[0];
        }
    }
    return FillGaps(viRecords);
}

// A direction that wasn't measured uses the nearest one of its row. False: a row has none.
bool CEarMeasurements::FillGaps(std::vector<int> const& viRecords)
{
    m_vuRecords.reserve(viRecords.size());
    for (long lRow = 0; lRow < m_lRows; ++lRow)
        for (long lColumn = 0; lColumn < m_lColumns; ++lColumn) {
            // Wraps around the circle: with 72 columns, column 72 is column 0 and column -1 is
            // column 71.
            const auto record = [&](long l) { return viRecords[lRow * m_lColumns + (l + m_lColumns) % m_lColumns]; };
            int iRecord = record(lColumn);
            // Searches both ways at once, up to the opposite side. At equal distance the clockwise
            // neighbour wins.
            for (long l = 1; iRecord < 0 && l <= m_lColumns / 2; ++l)
                iRecord = record(lColumn + l) < 0 ? record(lColumn - l) : record(lColumn + l);
            if (iRecord < 0)
                return false;
            m_vuRecords.push_back(size_t(iRecord));
        }
    return true;
}

// The column after the last one is the first again, which the interpolation relies on. Rows don't
// wrap, so the caller must keep them in range. The pointers are valid as long as the measurements
// live.
CEarMeasurements::TSpectrum CEarMeasurements::At(long lRow, long lColumn, EEar eEar) const
{
    const size_t uRecord = m_vuRecords[lRow * m_lColumns + lColumn % m_lColumns];
    float const* const p = &m_vSpectra[(2 * uRecord + eEar) * size_t(3 * m_lBins)];
    return { p, p + m_lBins, p + 2 * m_lBins };
}

float CEarMeasurements::RowOf(float fElevation) const { return (fElevation - m_fLowest) / m_fStep; }

CBinauralPanData::CBinauralPanData(float fFs)
    : m_pMeasured(CEarMeasurements::ForRate(fFs)), m_FFT(m_pMeasured->m_uOrder), m_Re(size_t(m_pMeasured->m_lBins)),
      m_Im(m_Re.size()), m_Magnitudes(m_Re.size())
{}

void CBinauralPanData::CalcInterpolatedIR(SpatialPosition::Polar const& direction, float fDelay, EEar eEar, float* pOut)
{
    CEarMeasurements const& measured = *m_pMeasured;
    const long lBins = measured.m_lBins;
    float fElevation = direction.m_fElevation, fAzimuth = direction.m_fAzimuth;
    // An elevation of 100 degrees at azimuth 30 is the same direction as 80 degrees at azimuth
    // 210.
    if (fElevation > 90.0f) { // over the top
        fElevation = 180.0f - fElevation;
        fAzimuth += 180.0f;
    }
    // Interpolates between four directions; close to one of them, that one is used alone
    struct TPlace
    {
        long m_lFirst;
        float m_fShare;
        explicit TPlace(float f) : m_lFirst(long(f)), m_fShare(f - float(m_lFirst))
        {
            m_fShare = m_fShare < 0.05f ? 0.0f : m_fShare > 0.95f ? 1.0f : m_fShare;
        }
    };
    // With the lowest row at -45 degrees and steps of 15, elevation 10 lies at 3.67: row 3, with a
    // share of 0.67 for row 4. Directions beyond the measured rows use the outermost one.
    const TPlace row(std::clamp(measured.RowOf(fElevation), 0.0f, float(measured.m_lRows - 1)));
    const TPlace column(measured.ColumnOf(fAzimuth - 360.0f * std::floor(fAzimuth / 360.0f)));
    m_Re.Clear();
    m_Im.Clear();
    m_Magnitudes.Clear();
    // Bit 0 of i selects the column, bit 1 the row. Column share 0.25 and row share 0.5 give the
    // weights 0.375, 0.125, 0.375 and 0.125.
    for (int i = 0; i < 4; ++i) {
        const float fShare =
            (i & 1 ? column.m_fShare : 1.0f - column.m_fShare) * (i & 2 ? row.m_fShare : 1.0f - row.m_fShare);
        // Not only for speed: on the last row the next one doesn't exist, and its share is 0
        // there.
        if (fShare == 0.0f)
            continue;
        const auto spectrum = measured.At(row.m_lFirst + i / 2, column.m_lFirst + i % 2, eEar);
        for (long k = 0; k < lBins; ++k) {
            m_Re[k] += fShare * spectrum.m_pRe[k];
            m_Im[k] += fShare * spectrum.m_pIm[k];
            m_Magnitudes[k] += fShare * spectrum.m_pMagnitudes[k];
        }
    }

    // A sum of responses with different delays loses high frequencies, so only its phase is used, with the mean of the
    // magnitudes. The fractional part of the delay is added to the phase.
    const long lDelay = std::lround(fDelay);
    // The phase turn from one bin to the next. A delay of 32.3 is split into 32 whole frames and
    // 0.3 for the phase; the fraction lies between -0.5 and 0.5.
    const double dTurn = -M_PI * double(fDelay - float(lDelay)) / double(lBins);
    const double dCos = std::cos(dTurn), dSin = std::sin(dTurn);
    double dRe = dCos, dIm = dSin;
    // dRe and dIm turn on by one more dTurn for each bin, which saves a sine and cosine per bin.
    for (size_t k = 1; k < size_t(lBins); ++k) {
        const float fSum = std::sqrt(m_Re[k] * m_Re[k] + m_Im[k] * m_Im[k]);
        const float fScale = fSum > 1e-20f ? m_Magnitudes[k] / fSum : 0.0f;
        const float fRe = fScale * m_Re[k], fIm = fScale * m_Im[k];
        m_Re[k] = fRe * float(dRe) - fIm * float(dIm);
        m_Im[k] = fRe * float(dIm) + fIm * float(dRe);
        const double dNext = dRe * dCos - dIm * dSin;
        dIm = dRe * dSin + dIm * dCos;
        dRe = dNext;
    }
    m_Re[0] = m_Magnitudes[0];

    const DSPSplitComplex split = { m_Re.data(), m_Im.data() };
    m_FFT.InvFFT_R_IP(&split);
    // The whole frames become leading zeros, and the end of the response is cut off to keep the
    // length. A negative delay starts at frame 0; one of m_lLength or more leaves only zeros.
    const long lStart = std::clamp(lDelay, 0L, measured.m_lLength);
    const float fScale = 0.5f / float(lBins);
    std::fill_n(pOut, lStart, 0.0f);
    for (long i = lStart; i < measured.m_lLength; ++i) {
        const auto u = size_t(i - lStart);
        pOut[i] = fScale * (u & 1 ? m_Im : m_Re)[u / 2];
    }
}
}

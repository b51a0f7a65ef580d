/*
 * Brings a sound into a form that can be read repeatedly, and analyses it. A TSoundFile refers to
 * the user's file or to a copy in memory that it owns, so pipes, files for which CheckSound
 * answers false, levelled mono versions and resampled versions all look the same to readers.
 * IsOneVoice measures periods with two window lengths, then how the energy spreads over the
 * harmonics, and decides by the share of sufficiently loud frames that meet its conditions.
 */
#include "SoundAnalysis.h"
#include "Errors.h"
#include "SoundFile.h"
#include "analysis/pitch/AKFAnalysisService.h"
#include "dsp/spectral/WavekitSRC.h"
#include "platform/AudioFileIO.h"
#include "platform/VectorDSP.h"
#include <sys/mman.h>
#include <unistd.h>
#include <algorithm>
#include <array>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <utility>

// A nameless file in memory. Its path under /proc/self/fd leads to it only while the descriptor is
// open, so a TSoundFile keeps it open as long as m_Ref may be used. Opening that path starts at
// the beginning, wherever the writes ended.
static int MakeCopy() { return memfd_create("sound", MFD_CLOEXEC); }
static std::string PathOf(int iCopy) { return "/proc/self/fd/" + std::to_string(iCopy); }

TSoundFile::TSoundFile(const std::string& sPath) : m_Ref(InputPath(sPath).c_str())
{
    CheckReadable(m_Ref.GetPath());
    if (std::error_code error; std::filesystem::is_fifo(m_Ref.GetPath(), error)) {
        m_iCopy = MakeCopy();
        std::ifstream pipe(m_Ref.GetPath(), std::ios::binary);
        std::vector<char> vPiece(size_t(1) << 20);
        // A pipe can be read just once. The last read may be short and fail, but gcount still
        // counts its bytes: 2.5 MiB come as pieces of 1, 1 and 0.5 MiB, and then 0 ends the loop.
        while (pipe.read(vPiece.data(), std::streamsize(vPiece.size())), pipe.gcount() > 0)
            if (write(m_iCopy, vPiece.data(), size_t(pipe.gcount())) != pipe.gcount())
                throw TFailure("can't keep what '" + sPath + "' brings: " + std::strerror(errno));
        m_Ref.Set(PathOf(m_iCopy).c_str());
    }
    if (!CheckSound(m_Ref.GetPath(), sPath)) {
        const int iCopy = MakeCopy();
        std::ofstream copy(PathOf(iCopy), std::ios::binary);
        // The second call gets a stream to write into. An earlier copy is closed only afterwards,
        // because m_Ref still leads to it during this call.
        CheckSound(m_Ref.GetPath(), sPath, &copy);
        if (m_iCopy >= 0)
            close(m_iCopy);
        m_iCopy = iCopy;
        if (!copy.flush())
            throw TFailure("can't keep what '" + sPath + "' holds: " + std::strerror(errno));
        m_Ref.Set(PathOf(m_iCopy).c_str());
    }
    const CAudioFileIO io(m_Ref, 0);
    if (!io.IsOpen() || io.GetNumFrames() < 1)
        throw TFailure("can't read any sound from '" + sPath + "'");
    m_dFs = double(io.GetSampleRate());
}

// m_Ref's initialiser uses m_iCopy, so the class has to declare m_iCopy first: members are
// initialised in the order of their declaration.
TSoundFile::TSoundFile(const TSoundFile& other, float fPeak)
    : m_iCopy(MakeCopy()), m_Ref(PathOf(m_iCopy).c_str()), m_dFs(other.m_dFs)
{
    static constexpr float kBackground = 0.001f; // -60 dB, such as the hum of a room
    long long llFrames = 0;
    const std::unique_ptr<float[]> pSound(CAudioFileIO(other.m_Ref, 0).CreateMonoBuffer(llFrames, 0, 0));
    if (!pSound)
        throw TFailure("the sound is too long for the memory");
    // A sound at or below the background is copied at its own level, which also keeps silence from
    // a division by 0. With fPeak 0.5 and a peak of 0.25, the factor is 2 and m_dGain 20 *
    // log10(2), about 6.02 dB.
    if (const float fNow = Vec::MaxMagnitude(pSound.get(), Vec::TLen(llFrames)); fNow > kBackground) {
        Vec::Scale(pSound.get(), fPeak / fNow, pSound.get(), Vec::TLen(llFrames));
        m_dGain = 20.0 * std::log10(double(fPeak / fNow));
    }
    std::ofstream copy(m_Ref.GetPath(), std::ios::binary);
    copy << MakeAudioHeader(kAudioFileTypeWave, { std::lround(m_dFs), 1, 32, true }, llFrames, 0);
    copy.write(reinterpret_cast<char const*>(pSound.get()), std::streamsize(sizeof(float)) * llFrames);
    if (!copy.flush())
        throw TFailure(std::string("can't keep a copy of the sound: ") + std::strerror(errno));
}

namespace {
// Feeds the converter from a file, in order and piece by piece. m_lNext advances only after a
// successful read, and FillBuffer answers 0 both at the end and after a read error.
class CFileFeed final : public CWavekitSRC_DataSource
{
public:
    explicit CFileFeed(const CFileRef& file) : m_File(file, 0) {}
    unsigned long FillBuffer(std::vector<std::vector<float>>& vBuffers, unsigned long uFrames) override
    {
        const long lFrames = std::min(long(uFrames), m_File.GetNumFrames() - m_lNext);
        const size_t uChannels = vBuffers.size();
        m_vPiece.resize(uFrames * uChannels);
        if (lFrames <= 0 || m_File.Read(m_vPiece.data(), m_lNext, lFrames) != 0)
            return 0;
        for (size_t i = 0; i < size_t(lFrames) * uChannels; ++i)
            vBuffers[i % uChannels][i / uChannels] = m_vPiece[i];
        m_lNext += lFrames;
        return (unsigned long)(lFrames);
    }
    unsigned int ChannelCount() override { return unsigned(m_File.GetNumChannels()); }
    long NumFrames() const { return m_File.GetNumFrames(); }

private:
    CAudioFileIO m_File;
    long m_lNext = 0;
    std::vector<float> m_vPiece;
};
} // namespace

TSoundFile::TSoundFile(const TSoundFile& other, TRate rate)
    : m_iCopy(MakeCopy()), m_Ref(PathOf(m_iCopy).c_str()), m_dFs(rate.m_d)
{
    static constexpr long kPiece = 16384;
    CFileFeed feed(other.m_Ref);
    CWavekitSRC converter(other.m_dFs, m_dFs, &feed, kConverterComplexityBest, 64);
    // The length has to be known before the first sample, because the header comes first. 44100
    // frames at 44100 Hz become 48000 at 48000 Hz, rendered in pieces of 16384, 16384 and 15232.
    const long lChannels = long(feed.ChannelCount()),
               lFrames = std::lround(double(feed.NumFrames()) * m_dFs / other.m_dFs);
    std::vector<std::vector<float>> vPiece(feed.ChannelCount(), std::vector<float>(kPiece));
    std::vector<float*> vpPiece;
    for (auto& v : vPiece)
        vpPiece.push_back(v.data());
    std::vector<float> vInterleaved(size_t(lChannels * kPiece));
    std::ofstream copy(m_Ref.GetPath(), std::ios::binary);
    copy << MakeAudioHeader(kAudioFileTypeWave, { std::lround(m_dFs), lChannels, 32, true }, lFrames, 0);
    CProgress progress;
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        n = std::min(kPiece, lFrames - lDone);
        progress.Show(double(lDone) / double(lFrames));
        converter.RenderOutput(vpPiece.data(), vpPiece.size(), (unsigned long)(n));
        for (long i = 0; i < n * lChannels; ++i)
            vInterleaved[i] = vPiece[i % lChannels][i / lChannels];
        copy.write(reinterpret_cast<char const*>(vInterleaved.data()), std::streamsize(sizeof(float)) * n * lChannels);
    }
    if (!copy.flush())
        throw TFailure(std::string("can't keep a copy of the sound: ") + std::strerror(errno));
}

TSoundFile::~TSoundFile()
{
    if (m_iCopy >= 0)
        close(m_iCopy);
}

std::unique_ptr<VXDSPTransientService> FindTransients(const TSoundFile& file)
{
    return WithProgress([&] {
        auto pService = std::make_unique<VXDSPTransientService>(float(file.m_dFs), 16, 2.0f, 5000.0f, true, false);
        const auto pTitle = KolxAdopt(KolxStringCreate("Transients"));
        pService->TransientsFromFile(file.m_Ref, 0, 0, pTitle.Get(), nullptr, nullptr);
        return pService;
    });
}

static constexpr int kHarmonics = 12; // harmonic 0 is the constant part

// The share of a windowed sound that each harmonic of this period has
static std::array<double, kHarmonics> SharesOfHarmonics(float const* pSound, std::vector<float> const& vWindow,
                                                        double dPeriod)
{
    // Goertzel's method: two running values per harmonic give its power without a whole transform.
    // The sign of the period doesn't matter, as the cosine ignores it.
    std::array<double, kHarmonics> adTurn, adNow{}, adBefore{}, adShares;
    for (int k = 0; k < kHarmonics; ++k)
        adTurn[k] = 2.0 * std::cos(2.0 * M_PI * double(k) / dPeriod);
    double dEnergy = 1e-20;
    for (const float f : vWindow) {
        const double d = double(f * *pSound++);
        dEnergy += d * d;
        for (int k = 0; k < kHarmonics; ++k) {
            const double dNext = d + adTurn[k] * adNow[k] - adBefore[k];
            adBefore[k] = std::exchange(adNow[k], dNext);
        }
    }
    // The factor 3 fits a Hann window of N samples: a sine of amplitude A has the power A²N²/16 at
    // its harmonic and the energy 3A²N/16, so its share is about 1. A constant sound would reach 2
    // at harmonic 0, which IsOneVoice leaves out.
    for (int k = 0; k < kHarmonics; ++k)
        adShares[k] = 3.0 * (adNow[k] * adNow[k] + adBefore[k] * adBefore[k] - adTurn[k] * adNow[k] * adBefore[k]) /
                      (double(vWindow.size()) * dEnergy);
    return adShares;
}

// About 1, often a little more, for sound that repeats exactly. Corrects for long periods, of which fewer fit into a
// window.
static double ClarityOf(CAKFAnalysisService const& service, CMultiPeakData const& record)
{
    const double dPeriod = double(std::abs(CAKFAnalysisService::PeriodOf(record)));
    // A shift by one period leaves only window minus period samples to compare. With a window of
    // 4096, a period of 1024 and a clarity of 0.75, this gives 0.75 / 0.75 = 1. The period has to
    // be shorter than the window.
    return std::max(double(record.m_fClarity), 0.0) / (1.0 - dPeriod / double(service.WindowSize()));
}

// A single voice repeats from period to period. Several voices hardly do, or only with a common period that none of
// them has, and at whose frequency there is no sound then.
bool IsOneVoice(const TSoundFile& file)
{
    static constexpr int kBlock = 4096;
    static constexpr float kQuiet = 30.0f; // dB below the loudest frame
    static constexpr float kHigh = 260.0f; // Hz; hardly any distorted chords repeat that fast
    static constexpr double kTrace = 0.001, kClearly = 0.01, kDistorted = 0.08;
    long long llFrames = 0;
    const std::unique_ptr<float[]> pSound(CAudioFileIO(file.m_Ref, 0).CreateMonoBuffer(llFrames, 0, 0));
    const auto fFs = float(file.m_dFs);
    CAKFAnalysisService service(kBlock, int(fFs), CAKFAnalysisService::OrderFor(fFs, 12), 1.0f);
    CAKFAnalysisService forLow(kBlock, int(fFs), CAKFAnalysisService::OrderFor(fFs, 13), 1.0f);
    service.SetAnalyzerOverlap(8);
    forLow.SetAnalyzerOverlap(8);
    CAKFAnalysisService::TRecords records, recordsForLow;
    service.ProcessStreaming(pSound.get(), records, 0, long(llFrames));
    forLow.ProcessStreaming(pSound.get(), recordsForLow, 0, long(llFrames));

    const long lWindow = service.WindowSize();
    std::vector<float> vWindow;
    for (long l = 0; l < lWindow; ++l)
        vWindow.push_back(float(0.5 - 0.5 * std::cos(2.0 * M_PI * double(l) / double(lWindow))));
    float fLoudest = -1000.0f;
    for (CMultiPeakData const& record : records)
        fLoudest = std::max(fLoudest, record.m_fLevel);
    // dClarities is a sum and the others count frames; as doubles they can be compared with shares
    // of dFrames.
    double dFrames = 0.0, dClarities = 0.0, dFundamentals = 0.0, dSingles = 0.0, dDense = 0.0, dHarmonics = 0.0;
    for (size_t i = 0; i < records.size(); ++i) {
        const long lEnd = long(i + 1) * service.HopSize();
        // The last two conditions keep the window from lEnd - lWindow to lEnd inside the sound,
        // because SharesOfHarmonics reads it without a check.
        if (records[i].m_fLevel < fLoudest - kQuiet || lEnd < lWindow || lEnd > llFrames)
            continue;
        double dClarity = ClarityOf(service, records[i]);
        float fPeriod = CAKFAnalysisService::PeriodOf(records[i]);
        // The record of the longer window with nearly the same middle
        const auto uLow = size_t((lEnd + lWindow / 2) / forLow.HopSize() - 1);
        // The index takes the longer window to be twice as long. With windows of 4096 and 8192,
        // lEnd 8192 and a longer hop of 1024, record 10240 / 1024 - 1 = 9 spans 2048 to 10240, and
        // both middles are at 6144. Its period counts only if it is the clearer one.
        if (uLow < recordsForLow.size() && ClarityOf(forLow, recordsForLow[uLow]) > dClarity) {
            dClarity = ClarityOf(forLow, recordsForLow[uLow]);
            fPeriod = CAKFAnalysisService::PeriodOf(recordsForLow[uLow]);
        }
        ++dFrames;
        dClarities += dClarity;
        const auto adShares = SharesOfHarmonics(pSound.get() + lEnd - lWindow, vWindow, double(fPeriod));
        // Two notes a fifth apart contain every second and every third of these harmonics, and both contain the sixth.
        // The other harmonics only come from distortion, and are weak.
        double dSingle = 0.0, dShared = 0.0;
        // Harmonics 1, 5, 7 and 11 go to dSingle, those divisible by 2 or 3 to dShared.
        for (int k = 1; k < kHarmonics; ++k)
            (k % 2 && k % 3 ? dSingle : dShared) += adShares[k];
        const bool bSingle = dSingle > kDistorted * dShared;
        dSingles += bSingle || std::abs(fPeriod) * kHigh < fFs;
        // Low notes through an amp may have little of these, too, but no gaps on either side of the sixth
        dDense +=
            std::max(adShares[5], adShares[7]) > kTrace && adShares[5] * adShares[7] > 0.15 * adShares[6] * adShares[6];
        dFundamentals += adShares[1] > kTrace;
        // The 7th harmonic of a fifth or fourth is only weak distortion, and a fourth hardly has a 2nd or 5th one
        const double d7Or11 = std::max(adShares[7], adShares[11]);
        // A frame counts in one of two ways: a 7th or 11th harmonic that stands out, with a 2nd or
        // 5th present, or, if bSingle holds, a 7th that stands out beside a clear 2nd, 3rd and
        // 5th.
        dHarmonics += (std::max(adShares[2], adShares[5]) > 0.05 * adShares[4] &&
                       d7Or11 > std::max({ kTrace, 0.04 * adShares[3], 0.1 * adShares[4], 0.5 * adShares[6] })) ||
                      (bSingle && adShares[7] > std::max({ kTrace, 0.1 * adShares[5], 0.1 * adShares[6] }) &&
                       std::min({ adShares[2], adShares[3], adShares[5] }) > kClearly);
    }
    // The lambda copies the totals here, so they must be complete. Both comparisons are strict, so
    // if no frame was counted, each answer is false and so is the result.
    const auto Are = [=](double dClear, double dCount, double dShare) {
        return dClarities > dClear * dFrames && dCount > dShare * dFrames;
    };
    // The less clear the sound, the more frames need a fundamental. With 100 frames and a mean
    // clarity of 0.93, the first test fails and the second needs more than 80.
    const bool bFundamental =
        Are(1.0, dFundamentals, 0.3) || Are(0.92, dFundamentals, 0.8) || Are(0.84, dFundamentals, 0.9);
    // Low notes may hardly have a fundamental
    return (bFundamental && (dSingles > 0.5 * dFrames || dDense > 0.7 * dFrames)) || Are(1.0, dHarmonics, 0.3);
}

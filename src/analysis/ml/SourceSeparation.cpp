/*
 * Splits a stretch of a sound file into stem files with a model that takes fixed, overlapping
 * chunks of stereo sound. Process opens a writer per stem and calls Extract, which for each chunk
 * reads and converts the sound, runs the model, turns the predicted spectra back into sound in
 * parallel and hands it to the writers. A writer keeps the end of a chunk to fade it into the
 * next, so chunks must come in order. Process then closes the files or, after a failure or
 * cancellation, removes them.
 */
#include "analysis/ml/SourceSeparation.h"
#include "dsp/blocks/SimpleBufferFiller.h"
#include "dsp/models/SeparationModel.h"
#include "dsp/spectral/LibFFT.h"
#include "platform/AudioFileIO.h"
#include "platform/Forever.h"
#include "platform/Hardware.h"
#include "platform/TaskQueue.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cmath>

inline namespace vxdsp {

namespace VXDSP {

// Chunk and hop lengths count frames at this rate; sound at another rate is converted before the
// model and again after it.
static constexpr double kModelRate = 44100.0;
static constexpr long kChunk = CSeparationModel::kSamples, kHop = 529920; // chunks overlap by a tenth
static constexpr long kStems = CSeparationModel::kStems;
static constexpr unsigned kOrder = 11;
static constexpr long kSize = 1L << kOrder, kFrameHop = kSize / 4;

// The output for each of the model's stems
static constexpr AudioSourceSeparationService::EOutput kOutputs[kStems] = {
    AudioSourceSeparationService::kBass,     AudioSourceSeparationService::kPercussion,
    AudioSourceSeparationService::kAmbience, AudioSourceSeparationService::kCentre,
    AudioSourceSeparationService::kLeft,     AudioSourceSeparationService::kRight
};

static void Resample(double dFrom, double dTo, float const* pIn, long lIn, float* pOut, long lOut)
{
    // Equal rates need no converter. The copy is cut or padded with silence to lOut frames: with 5
    // in and 8 out, the last 3 are zero.
    if (dFrom == dTo) {
        std::copy_n(pIn, std::min(lIn, lOut), pOut);
        std::fill(pOut + std::min(lIn, lOut), pOut + lOut, 0.0f);
        return;
    }
    ConvertRate(pIn, lIn, dFrom, pOut, lOut, dTo, kConverterComplexityNormal);
}

// Writes chunks that overlap, each fading over into the next
class CStemWriter
{
public:
    bool Open(CFileRef const& file, unsigned uType, long lChannels, int iBits, unsigned uRate)
    {
        m_lChannels = lChannels;
        return IsGood(m_File.CreateAndOpenChannels(file, lChannels, iBits, long(uRate), uType));
    }
    bool Write(std::array<std::vector<float>, 2>& aChunk, long lPosition, long lNext);
    bool Finish() { return IsGood(m_File.Close()); }
    void Discard() { m_File.Discard(); }
    int Error() const { return m_iError; } // as errno

private:
    // Takes errno right after the file call, before another call can change it. A success clears
    // an earlier error.
    bool IsGood(short sStatus)
    {
        m_iError = sStatus ? errno : 0;
        return !sStatus;
    }

    CAudioFileIO m_File;
    long m_lChannels = 0;
    int m_iError = 0;
    std::array<std::vector<float>, 2> m_aTail; // the part of the last chunk that wasn't written
    std::vector<float> m_vInterleaved;
};

// Mixes the kept tail into the start of the chunk, writes the frames from lPosition to before
// lNext and keeps the rest as the new tail. The next call must start at lNext, or the tail would
// be mixed in at the wrong place.
bool CStemWriter::Write(std::array<std::vector<float>, 2>& aChunk, long lPosition, long lNext)
{
    const size_t uFrames = size_t(lNext - lPosition);
    m_vInterleaved.resize(uFrames * size_t(m_lChannels));
    for (size_t c = 0; c < size_t(m_lChannels); ++c) {
        std::vector<float>&tail = m_aTail[c], &chunk = aChunk[c];
        // The new chunk's weight rises from 0: with a tail of 4 frames it is 0, 0.25, 0.5, 0.75.
        // The first chunk finds an empty tail and stays as it is.
        for (size_t i = 0; i < std::min(tail.size(), chunk.size()); ++i)
            chunk[i] = tail[i] + float(i) / float(tail.size()) * (chunk[i] - tail[i]);
        for (size_t i = 0; i < uFrames; ++i)
            m_vInterleaved[i * size_t(m_lChannels) + c] = chunk[i];
        tail.assign(chunk.begin() + long(uFrames), chunk.end());
    }
    return IsGood(m_File.Write(m_vInterleaved.data(), lPosition, long(uFrames)));
}

// Turns one plane of the model's spectra, a channel of a stem, into sound
class CSynthesis
{
public:
    // Sums the squared windows where Run will lay its frames, once for all planes. The sum is
    // kSize longer than a chunk because centred frames reach beyond both of its ends.
    CSynthesis() : m_vWindow(kSize), m_vWeights(size_t(kChunk + kSize))
    {
        Vec::Hann(m_vWindow.data(), kSize, false);
        for (long t = 0; t < CSeparationModel::kFrames; ++t)
            for (long i = 0; i < kSize; ++i)
                m_vWeights[t * kFrameHop + i] += m_vWindow[i] * m_vWindow[i];
    }

    // An inverse short-time Fourier transform by overlap-add. It changes no member and has its own
    // FFT and buffers, so that tasks can share one object.
    std::vector<float> Run(MLArray const& real, MLArray const& imaginary, long lPlane) const
    {
        CLibFFT fft(kOrder);
        std::vector<float> vRe(kSize / 2), vIm(kSize / 2), vSum(m_vWeights.size());
        const DSPSplitComplex data{ vRe.data(), vIm.data() };
        for (long t = 0; t < CSeparationModel::kFrames; ++t) {
            float const* const pRe = real.Data() + lPlane * real.Stride(1) + t * real.Stride(2);
            float const* const pIm = imaginary.Data() + lPlane * imaginary.Stride(1) + t * imaginary.Stride(2);
            std::copy_n(pRe, kSize / 2, vRe.data());
            std::copy_n(pIm, kSize / 2, vIm.data());
            vIm[0] = pRe[kSize / 2]; // the highest bin lies beside the lowest
            fft.InvFFT_R_IP(&data);
            float* const pSum = &vSum[t * kFrameHop];
            // The inverse real transform leaves even samples in the real part and odd ones in the
            // imaginary part: sample 5 is vIm[2].
            for (long i = 0; i < kSize / 2; ++i) {
                pSum[2 * i] += vRe[i] * m_vWindow[2 * i];
                pSum[2 * i + 1] += vIm[i] * m_vWindow[2 * i + 1];
            }
        }
        std::vector<float> vOut(kChunk);
        for (size_t i = 0; i < vOut.size(); ++i) // frames are centred, so that half a window lies before the start
            vOut[i] = vSum[i + kSize / 2] / (float(kSize) * m_vWeights[i + kSize / 2]);
        return vOut;
    }

private:
    std::vector<float> m_vWindow, m_vWeights;
};

class AudioSourceSeparationServiceBSR final : public AudioSourceSeparationService
{
public:
    bool Process(CFileRef const& input, unsigned uFileType, unsigned uOutputRate, int iFirst, int iEnd,
                 std::vector<CFileRef> const& stems, TProgress const& fnProgress) override;
    int GetNumStems() const override { return int(kStems); }
    unsigned long long GetRequiredMemoryInBytes() const override { return 1100ull << 20; }

private:
    using TWriters = std::array<CStemWriter, kStems>;
    static bool Extract(CAudioFileIO& file, long lFirst, long lFrames, double dOutputRate, TWriters& writers,
                        TProgress const& fnProgress);
};

bool AudioSourceSeparationServiceBSR::Process(CFileRef const& input, unsigned uFileType, unsigned uOutputRate,
                                              int iFirst, int iEnd, std::vector<CFileRef> const& stems,
                                              TProgress const& fnProgress)
{
    CAudioFileIO file;
    // The loop below uses the first kStems files, so a shorter list is refused before anything is
    // created.
    if (iFirst < 0 || iEnd <= iFirst || long(stems.size()) < kStems || file.Open(input, 0) != 0 ||
        file.GetNumChannels() < 1)
        return false;
    const int iBits = int(file.Info().m_uBitsPerSample);
    TWriters writers;
    bool bGood = true;
    // After one failure the && keeps the remaining files from being created. A depth other than 8,
    // 16, 24 or 32 bits becomes 24, for example 12 or 64.
    for (size_t s = 0; s < writers.size(); ++s)
        bGood = bGood && writers[s].Open(stems[s], uFileType, std::min(file.GetNumChannels(), 2L),
                                         iBits >= 8 && iBits <= 32 && iBits % 8 == 0 ? iBits : 24, uOutputRate);
    bGood = bGood && Extract(file, iFirst, iEnd - iFirst, double(uOutputRate), writers, fnProgress);
    // If closing stem 3 fails, files 0 to 2 are already complete and have to be deleted by path.
    // bGood then turns false, so that the later ones are discarded.
    for (size_t s = 0; s < writers.size(); ++s) {
        if (bGood && writers[s].Finish())
            continue;
        for (size_t n = 0; bGood && n < s; ++n)
            CFileUtilDelete(stems[n]);
        bGood = false;
        writers[s].Discard();
    }
    if (bGood)
        fnProgress(1.0f, 0);
    // The clean-up may have changed errno, so it is set anew from the writers. Of several errors
    // the last one counts.
    errno = 0;
    for (CStemWriter const& writer : writers)
        errno = writer.Error() ? writer.Error() : errno;
    return bGood;
}

bool AudioSourceSeparationServiceBSR::Extract(CAudioFileIO& file, long lFirst, long lFrames, double dOutputRate,
                                              TWriters& writers, TProgress const& fnProgress)
{
    const KolxRef<__KolxURL> pLocation = KolxAdopt(ke77nsfms3_8024::URLOfModelInThisBundle());
    const auto pModel = MLModel::Load(pLocation.Get(), {});
    const auto pInput = MLArray::Create({ 1, 2, kChunk });
    const std::initializer_list<long> shape{ 1, 2 * kStems, CSeparationModel::kFrames, CSeparationModel::kBins };
    const auto pReal = MLArray::Create(shape), pImaginary = MLArray::Create(shape);
    if (!pModel || !pInput || !pReal || !pImaginary)
        return false;
    // Predict puts its results into these two arrays, which are used again for each chunk.
    MLPredictOptions options;
    options.m_Outputs = { { "var_11707", pReal.get() }, { "var_11751", pImaginary.get() } };

    const double dRate = double(file.GetSampleRate());
    const long lChannels = file.GetNumChannels();
    // Lengths are rounded up. At 48 kHz a hop is 529920 * 48000 / 44100 = 576783.7, so 576784
    // frames, and 1000000 frames make two chunks.
    const long lChunk = long(std::ceil(double(kChunk) * dRate / kModelRate)),
               lHop = long(std::ceil(double(kHop) * dRate / kModelRate)),
               lOutputChunk = long(std::ceil(double(kChunk) * dOutputRate / kModelRate)),
               lChunks = (lFrames + lHop - 1) / lHop;
    // Converts from the absolute position instead of adding rounded hops, so that errors don't
    // grow and a chunk's end is exactly the next one's start. From 48 to 44.1 kHz, 576784 becomes
    // 529921.
    const auto outputPosition = [&](long l) { return long(std::ceil(double(l) * dOutputRate / dRate)); };
    const CSynthesis synthesis;
    std::vector<float> vRead(size_t(lChunk * lChannels)), vChannel(static_cast<size_t>(lChunk));
    const auto tStart = std::chrono::steady_clock::now();
    for (long k = 0; k < lChunks; ++k) {
        const long lRead = std::min(lFrames - k * lHop, lChunk);
        // Near the end a read may not fill the buffer; without this, sound of the previous chunk
        // would remain behind it.
        std::fill(vRead.begin(), vRead.end(), 0.0f);
        if (file.Read(vRead.data(), lFirst + k * lHop, lRead) != 0)
            return false;
        for (long c = 0; c < 2; ++c) {
            // Mono goes to both inputs of the model; of more than two channels, the first two are
            // used.
            Vec::Copy(vRead.data() + std::min(c, lChannels - 1), lChannels, vChannel.data(), 1, vChannel.size());
            Resample(dRate, kModelRate, vChannel.data(), lChunk, pInput->Data() + c * pInput->Stride(1), kChunk);
        }
        if (!pModel->Predict(*pInput, options))
            return false;

        std::array<std::array<std::vector<float>, 2>, kStems> aStems;
        TaskGroup group;
        // Plane p is channel p % 2 of stem p / 2: plane 5 is the second channel of stem 2, which
        // kOutputs sends to the kAmbience file. No lock is needed, as each task fills a vector of
        // its own.
        for (long p = 0; p < 2 * kStems; ++p)
            group.Async(TaskQueue::Global(), [&, p] {
                const std::vector<float> vSound = synthesis.Run(*pReal, *pImaginary, p);
                std::vector<float>& vOut = aStems[p / 2][p % 2];
                vOut.resize(size_t(lOutputChunk));
                Resample(kModelRate, dOutputRate, vSound.data(), kChunk, vOut.data(), lOutputChunk);
            });
        // The tasks refer to locals of this pass and to arrays that the next Predict overwrites,
        // so they must end here.
        group.Wait();
        const long lPosition = outputPosition(k * lHop), lNext = outputPosition(std::min((k + 1) * lHop, lFrames));
        for (size_t s = 0; s < aStems.size(); ++s)
            if (!writers[kOutputs[s]].Write(aStems[s], lPosition, lNext))
                return false;

        const std::chrono::duration<double> spent = std::chrono::steady_clock::now() - tStart;
        // The share counts up to this chunk's start, so the first call reports 0; Process reports
        // 1 once the files are closed. The time left is the mean per chunk times the chunks to
        // come: 10 s for the first of 3 gives 20 s.
        if (!fnProgress(float(k * lHop) / float(lFrames), int(spent.count() / double(k + 1) * double(lChunks - 1 - k))))
            return false;
    }
    return true;
}

// Serves the kinds that don't exist: it fails without touching a file and inherits 0 stems and 0
// bytes.
class AudioSourceSeparationService_Null final : public AudioSourceSeparationService
{
    bool Process(CFileRef const&, unsigned, unsigned, int, int, std::vector<CFileRef> const&, TProgress const&) override
    {
        return false;
    }
};

class AudioSourceSeparationServiceFactoryImpl final : public AudioSourceSeparationServiceFactory
{
public:
    AudioSourceSeparationServiceInfo GetServiceInfo(int iKind) const override
    {
        return iKind == 0 ? AudioSourceSeparationServiceInfo{ { 0, 1, 2, 3, 5, 6 }, 1200ull << 20 }
                          : AudioSourceSeparationServiceInfo{};
    }
    std::unique_ptr<AudioSourceSeparationService> CreateService(int iKind) const override
    {
        if (iKind == 0)
            return std::make_unique<AudioSourceSeparationServiceBSR>();
        return std::make_unique<AudioSourceSeparationService_Null>();
    }
};

std::shared_ptr<AudioSourceSeparationServiceFactory> GetProductionAudioSourceSeparationServiceFactory()
{
    static const TForever s_pFactory = std::make_shared<AudioSourceSeparationServiceFactoryImpl>();
    return *s_pFactory;
}

bool AudioSourceSeparationServiceIsAvailable(unsigned long long ullMemory, HVHardwareUtilitiesProtocol* pHardware)
{
    static constexpr int k64Bit = 0x01000000, kX86 = 7, kUnknownFamily = -1, kFirstFamily = 1600;
    const int iFamily = pHardware->SocFamily();
    // Without the 64-bit flag one comparison covers both x86 types: 0x01000007 becomes 7. An
    // unknown family passes; known ones below 1600 don't.
    return pHardware->physicalRAM() >= ullMemory && (iFamily >= kFirstFamily || iFamily == kUnknownFamily) &&
           (pHardware->machineCpuType() & ~k64Bit) != kX86;
}

bool AudioSourceSeparationServiceHasEnoughMemory(unsigned long long ullMemory)
{
    MemoryAvailability::Manager* const pManager = MemoryAvailability::Manager::SharedInstance();
    // Without a manager to ask, the memory counts as sufficient.
    return !pManager || pManager->HasEnoughMemoryFor(ullMemory);
}

}
}

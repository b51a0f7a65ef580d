/*
 * Pulls audio through the platform's converter. RenderOutput asks the converter for output frames,
 * and the converter calls FloatInputProc as often as it needs input, which fetches a chunk from
 * the data source into the object's own buffers. FromFloatInputProcSD is a separate callback of
 * the same kind that feeds one channel of a file. Both hand out pointers to their buffers instead
 * of copies, so the data lasts only until the next fetch.
 */
#include "dsp/spectral/WavekitSRC.h"
#include <algorithm>
#include <cstdlib>
#include <cstring>

inline namespace vxdsp {

CWavekitSRC::CWavekitSRC(double dInFs, double dOutFs, CWavekitSRC_DataSource* pSource, unsigned int uComplexity,
                         unsigned int uQuality)
    : m_dInFs(dInFs), m_dOutFs(dOutFs), m_pSource(pSource)
{
    // Without a source there is no converter, and RenderOutput answers 0.
    if (!pSource)
        return;
    const unsigned uChannels = pSource->ChannelCount();
    m_vBuffers.assign(uChannels, std::vector<float>(kChunk));
    m_pOutput = AudioBufferListCreate(uChannels);
    m_pConverter =
        AudioConverterNew(PlanarFloatDescription(dInFs, uChannels), PlanarFloatDescription(dOutFs, uChannels));
    AudioConverterSet(m_pConverter, kConverterQuality, uQuality);
    AudioConverterSet(m_pConverter, kConverterComplexity, uComplexity);
    AudioConverterReset(m_pConverter);
}

CWavekitSRC::~CWavekitSRC()
{
    AudioConverterDispose(m_pConverter);
    std::free(m_pOutput);
}

long CWavekitSRC::SetupForRealtime()
{
    AudioConverterSet(m_pConverter, kConverterPrimeMethod, kConverterPrimeNormal);
    AudioConverterSet(m_pConverter, kConverterQuality, kConverterQualityLow);
    AudioConverterSet(m_pConverter, kConverterComplexity, kConverterComplexityNormal);
    // Asked for last, because the reach of the filter depends on the settings above.
    const AudioConverterPriming priming = AudioConverterGetPriming(m_pConverter);
    return long(priming.leading) + long(priming.trailing);
}

void CWavekitSRC::SetInitialPhase(double dPhase)
{
    // Written so that NaN becomes 0 as well.
    AudioConverterSet(m_pConverter, kConverterInitialPhase, dPhase >= 0.0 && dPhase < 1.0 ? dPhase : 0.0);
}
void CWavekitSRC::Reset() { AudioConverterReset(m_pConverter); }

unsigned long CWavekitSRC::RenderOutput(float** ppOut, unsigned long uChannels, unsigned long uFrames)
{
    unsigned long uDone = 0;
    while (m_pConverter && uDone < uFrames) {
        // At most 2^28 frames a pass, so that the byte count, four times as much, fits into 32
        // bits.
        unsigned uPass = unsigned(std::min(uFrames - uDone, 1ul << 28));
        // Outputs beyond the source's channels are left untouched.
        m_pOutput->count = unsigned(std::min(uChannels, (unsigned long)(m_vBuffers.size())));
        for (unsigned c = 0; c < m_pOutput->count; ++c)
            m_pOutput->buffers[c] = { 1, 4 * uPass, ppOut[c] + uDone };
        AudioConverterFill(m_pConverter, FloatInputProc, this, uPass, *m_pOutput);
        // A pass without any frames would repeat forever.
        if (!uPass)
            break;
        uDone += uPass;
    }
    return uDone;
}

int CWavekitSRC::FloatInputProc(AudioConverter*, unsigned& uPackets, AudioBufferList& list, void**, void* pContext)
{
    CWavekitSRC& self = *static_cast<CWavekitSRC*>(pContext);
    const unsigned uAsked = std::min(uPackets, kChunk);
    uPackets = unsigned(std::min(self.m_pSource->FillBuffer(self.m_vBuffers, uAsked), (unsigned long)(uAsked)));
    // Zero packets would tell the converter that the stream has ended. Zeros keep it running, so
    // the filter's tail comes out and a source that has data again later is heard.
    if (!uPackets) {
        for (std::vector<float>& buffer : self.m_vBuffers)
            std::fill_n(buffer.begin(), uAsked, 0.0f);
        uPackets = uAsked;
    }
    list.count = unsigned(self.m_vBuffers.size());
    for (unsigned c = 0; c < list.count; ++c)
        list.buffers[c] = { 1, 4 * uPackets, self.m_vBuffers[c].data() };
    return 0;
}

unsigned int CWavekitSRC::CheckForBogusBuffers(AudioBufferList const* pList)
{
    // Adds up raw bits, so that the reads have a result. The sum may wrap; its value has no
    // meaning as audio.
    unsigned int uSum = 0;
    for (unsigned c = 0; pList && c < pList->count; ++c) {
        const AudioBuffer& buffer = pList->buffers[c];
        if (!buffer.data || buffer.byteSize < 4)
            continue;
        unsigned int aEnds[2];
        std::memcpy(aEnds, buffer.data, 4);
        // The last whole float: in 10 bytes it starts at byte 4.
        std::memcpy(aEnds + 1, static_cast<const char*>(buffer.data) + (buffer.byteSize / 4 - 1) * 4, 4);
        uSum += aEnds[0] + aEnds[1];
    }
    return uSum;
}

int FromFloatInputProcSD(AudioConverter*, unsigned& uPackets, AudioBufferList& list, void**, void* pContext)
{
    TFileChannelInput& input = *static_cast<TFileChannelInput*>(pContext);
    const long lChunk = long(input.vChunk.size());
    if (input.lDelivered < 0 || input.lDelivered >= lChunk) {
        // A file of 5000 frames gives 2048, 2048, 904 and from then on 0.
        const long n = std::clamp(input.lLength - input.lPosition, 0L, lChunk), lChannels = input.pFile->ChannelCount();
        long lRead = 0;
        if (n > 0 && input.uChannel < lChannels) {
            input.vInterleaved.resize(size_t(lChunk * lChannels));
            lRead = std::clamp(input.pFile->ReadFrames(input.vInterleaved.data(), input.lPosition, n), 0L, n);
            for (long i = 0; i < lRead; ++i)
                input.vChunk[i] = input.vInterleaved[i * lChannels + input.uChannel];
        }
        std::fill(input.vChunk.begin() + lRead, input.vChunk.end(), 0.0f);
        // Moves on by the frames wanted, not by those read, so that a failed read leaves a gap of
        // silence and what follows keeps its time.
        input.lPosition += n;
        input.lDelivered = 0;
    }
    // Hands out no more than the rest of the chunk; the converter calls again for more.
    uPackets = std::min(uPackets, unsigned(lChunk - input.lDelivered));
    list.count = 1;
    list.buffers[0] = { 1, 4 * uPackets, input.vChunk.data() + input.lDelivered };
    input.lDelivered += uPackets;
    return 0;
}
}

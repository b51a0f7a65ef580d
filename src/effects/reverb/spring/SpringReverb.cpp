/*
 * Prepares responses for the base class's convolver and shapes the reverb with a tone filter.
 * Responses arrive as plain samples, from chunks of a spring file or from the built-in records,
 * and all pass through SetIRForIndex, which converts, fades and scales them. LoadSprings keeps one
 * copy for reverbs of the same user and inner rate. In the light form there is no convolver, and a
 * small room works on m_Mono instead. Either way the tone filter runs last, in place on Buffer.
 */
#include "effects/reverb/spring/SpringReverb.h"
#include "effects/reverb/classic/VovorVerb.h"
#include "effects/reverb/convolution/EnergyCompensation.h"
#include "effects/reverb/spring/SpringRecords.h"
#include "framework/BundleTools.h"
#include "platform/FileRef.h"
#include "platform/Forever.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <mutex>
#include <string>

inline namespace vxdsp {

CSpringReverb::CSpringReverb(CProcData& procData, long lChannels, long lSlots, bool bLight)
    : CSpringNode(procData, lChannels), m_Tone(1, 2, procData, true, false), m_lSlots(lSlots)
{
    if (bLight) {
        m_Mono.Allocate(size_t(procData.m_lMaxFrames));
        m_pRoom = std::make_unique<CVovorVerb>(procData.m_fFs, 1, 1);
        // The room gives only reverb, since CSpringNode adds the dry sound itself.
        m_pRoom->Coefficients(CVovorVerb::kDry, 0.0f);
        m_pRoom->Coefficients(CVovorVerb::kWet, 100.0f);
        m_pRoom->Coefficients(CVovorVerb::kPreDelay, 0.0f);
        m_pRoom->Coefficients(CVovorVerb::kReflectivity, 41.0f);
        m_pRoom->Coefficients(CVovorVerb::kRoomSize, 74.0f);
        m_pRoom->Coefficients(CVovorVerb::kDamping, 4700.0f);
        m_pRoom->Coefficients(CVovorVerb::kLowCut, 290.0f);
        m_pRoom->Coefficients(CVovorVerb::kDensity, 74.0f);
    } else {
        MakeConvolver(lSlots, kMaxLength);
    }
    // Buffer depends on which form was built above, so the filter is connected only now. It keeps
    // this address, so the buffer must not be allocated anew later.
    m_Tone.SetInput(0, CSpringReverb::Buffer());
    m_Tone.SetOutput(0, CSpringReverb::Buffer());
    m_Tone.SetType(0, 0, eBQHighPass, false);
    m_Tone.SetQ(0, 0, 0.2f, -3.0f, false);
    m_Tone.SetType(0, 1, eBQLowPass1, false);
    for (int i = 0; i < 2; ++i)
        m_Tone.SetGlideTime(0, i, 20.0f);
    SetTone(0.0f);
    Reset();
}

// Defined here because the header only declares CVovorVerb, and unique_ptr needs the complete type
// to delete it.
CSpringReverb::~CSpringReverb() = default;

long CSpringReverb::SetIRForIndex(long lSlot, float fFs, long lLength, float const* pSamples, long, float fFade,
                                  float fGain)
{
    // The light form has nothing to load but reports success, so callers can treat both forms
    // alike.
    if (!m_pConvolver)
        return 1;
    // Written as a negation so that a NaN rate is refused as well.
    if (lSlot < 0 || lSlot >= m_lSlots || !(fFs > 0.0f))
        return 0;
    constexpr size_t kPiece = 4096;
    std::vector<float> v = SpringAtRate(pSamples, lLength, fFs, m_pConvolver->InnerRate());
    // Rounds the length up to whole pieces, filled with zeros, but not beyond kMaxLength: 60001
    // frames become 15 * 4096 = 61440. The fade below therefore ends at the padded length.
    v.resize(std::min((v.size() + kPiece - 1) / kPiece * kPiece, size_t(kMaxLength)));
    // With 61440 frames and fFade 0.25, the last 15360 are faded, from a gain of 1 down to
    // 1/15360.
    const auto uFade = size_t(float(v.size()) * std::clamp(fFade, 0.0f, 1.0f));
    for (size_t i = 0; i < uFade; ++i)
        v[v.size() - uFade + i] *= 1.0f - float(i) / float(uFade);
    float* pPath = v.data();
    // Measured after the fade, so the loudness is that of the response as it will be played.
    if (fGain == 0.0f && !v.empty())
        fGain = CalcEnergyCompensation3(&pPath, 1, long(v.size()), m_pConvolver->InnerRate());
    Vec::Scale(pPath, fGain, pPath, v.size());
    // Load ignores the response once the convolver shares or borrows its responses, yet the answer
    // is still 1.
    m_pConvolver->Load(lSlot, std::move(v));
    return 1;
}

namespace {
// A spring file is a sequence of such chunks, in which everything is little-endian
struct TSpringChunk
{
    uint32_t m_uTag;
    int32_t m_iLength; // including this head
    int32_t m_iFs, m_iPreDelay, m_iFrames;
};
} // namespace

long CSpringReverb::SetIRForIndexFromDataFileContent(long lSlot, unsigned char const* pData, long lSize, long lTag,
                                                     float fPart, float fFade, float fGain)
{
    constexpr long kHead = 8;
    // Walks from chunk to chunk by their lengths and loads the first one with the wanted tag.
    // Chunks with other tags need only a tag and a length, 8 bytes, which is why the copy may be
    // shorter than the struct and the rest stays zero.
    for (long lAt = 0; lSize - lAt >= kHead;) {
        TSpringChunk chunk{};
        std::memcpy(&chunk, pData + lAt, size_t(std::min(lSize - lAt, long(sizeof chunk))));
        // A length of 0 would keep the loop in place for ever, and one beyond the data would lead
        // past its end.
        if (chunk.m_iLength < 1 || chunk.m_iLength > lSize - lAt)
            return 0;
        if (chunk.m_uTag != uint32_t(lTag)) {
            lAt += chunk.m_iLength;
            continue;
        }
        // Frames that fit behind the 20-byte head: a chunk of 4020 bytes holds up to 1000. The
        // length is checked separately because the division rounds towards zero: 17 bytes would
        // give a room of 0, not a negative one.
        const long lRoom = (chunk.m_iLength - long(sizeof chunk)) / long(sizeof(float));
        if (chunk.m_iLength < long(sizeof chunk) || chunk.m_iFs < 1 || chunk.m_iFrames < 0 || chunk.m_iFrames > lRoom)
            return 0;
        long lFrames = chunk.m_iFrames;
        // Any share outside 0 to 1, and 0 or 1 itself, means the whole response.
        if (fPart > 0.0f && fPart < 1.0f)
            lFrames = long(float(lFrames) * fPart);
        std::vector<float> v(static_cast<size_t>(lFrames)); // a copy: the file's samples may be unaligned
        std::memcpy(v.data(), pData + lAt + sizeof chunk, v.size() * sizeof(float));
        return SetIRForIndex(lSlot, float(chunk.m_iFs), lFrames, v.data(), chunk.m_iPreDelay, fFade, fGain);
    }
    return 0;
}

void CSpringReverb::LoadSprings(char const* pUser, std::span<TSpring const> springs)
{
    static std::mutex s_Mutex;
    // By user and rate
    static TForever<std::map<std::pair<std::string, float>, std::weak_ptr<CSpringConvolver::TShared const>>> s_Shared;
    if (!m_pConvolver)
        return;
    // Held during the whole load, so that a second reverb with the same key waits and then borrows
    // instead of reading the file again.
    const std::lock_guard<std::mutex> lock(s_Mutex);
    // The key holds neither the list of springs nor the number of slots, so one pUser must always
    // stand for the same ones. The weak pointer lets the responses go with the last convolver that
    // uses them; the next call loads them again.
    auto& shared = (*s_Shared)[{ pUser, m_pConvolver->InnerRate() }];
    if (auto p = shared.lock())
        return m_pConvolver->Borrow(std::move(p));
    CFileRef file;
    if (!SetFileRefToDataFileInBundle(file, "1734423155", "data", nullptr))
        return;
    const std::vector<unsigned char> vData = ReadWholeFile(file);
    for (size_t i = 0; i < springs.size(); ++i) {
        char const* const p = springs[i].m_aTag;
        // The tag's first character becomes the highest byte: "abcd" gives 0x61626364. The gain of
        // 1 keeps the file's own level.
        SetIRForIndexFromDataFileContent(long(i), vData.data(), long(vData.size()),
                                         long(p[0]) << 24 | p[1] << 16 | p[2] << 8 | p[3], springs[i].m_fPart,
                                         springs[i].m_fFade, 1.0f);
    }
    // If nothing was loaded, Share gives null and the next reverb tries the file again.
    shared = m_pConvolver->Share();
}

void CSpringReverb::FeedFromStaticField()
{
    const std::span<const TSpringRecord> records = BuiltInSprings();
    // Fades each record over its full length and lets SetIRForIndex find the gain. Records beyond
    // the last slot are refused there.
    for (size_t i = 0; i < records.size(); ++i)
        SetIRForIndex(long(i), records[i].m_fFs, long(records[i].m_vSamples.size()), records[i].m_vSamples.data(), 0,
                      1.0f, 0.0f);
    Reset();
}

unsigned char* CSpringReverb::CreateDataFromFile(CFileRef* pFile, long* pSize)
{
    const std::vector<unsigned char> v = pFile ? ReadWholeFile(*pFile) : std::vector<unsigned char>();
    // Allocated with malloc and owned by the caller, who gives it back through ReleaseData.
    unsigned char* const p = v.empty() ? nullptr : static_cast<unsigned char*>(std::malloc(v.size()));
    if (p)
        std::memcpy(p, v.data(), v.size());
    if (pSize)
        *pSize = p ? long(v.size()) : 0;
    return p;
}

void CSpringReverb::ReleaseData(unsigned char* pData) { std::free(pData); }

void CSpringReverb::SetTone(float fTone)
{
    // At most one filter is active, and at 0 neither is. The high pass goes from 20 Hz to 500 Hz
    // (100 Hz at 0.5), the low pass from 7000 Hz down to 500 Hz at -1 (about 1870 Hz at -0.5). The
    // idle filter's frequency waits at its mild end, where its range begins.
    m_Tone.SetActive(0, 0, fTone > 0.0f, false);
    m_Tone.SetFrequency(0, 0, 20.0f * std::pow(25.0f, std::max(fTone, 0.0f)), true);
    m_Tone.SetActive(0, 1, fTone < 0.0f, false);
    m_Tone.SetFrequency(0, 1, 500.0f * std::pow(14.0f, std::min(fTone, 0.0f) + 1.0f), true);
}

void CSpringReverb::Reverberate()
{
    if (m_pConvolver) {
        m_pConvolver->Process();
    } else {
        float* pMono = m_Mono.data();
        TProcessInfo info(long(m_pProcData.m_lPosition), long(m_pProcData.m_lFrames), &pMono, &pMono);
        m_pRoom->Process(&info);
    }
    m_Tone.Process();
}

void CSpringReverb::ResetReverb()
{
    // The base clears only a convolver, and does nothing in the light form. Room and filter are
    // cleared here so that no old sound returns when the spring starts again.
    CSpringNode::ResetReverb();
    if (m_pRoom)
        m_pRoom->Reset();
    m_Tone.Reset();
}

void CSpringReverb::TickleMemory()
{
    if (m_pConvolver)
        m_pConvolver->TickleMemory();
    else
        m_pRoom->TickleMemory();
    m_Tone.TickleMemory();
}
}

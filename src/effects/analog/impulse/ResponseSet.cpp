/*
 * Loads a set of impulse responses, one or more per channel, from a property list and brings them
 * to the rate in use. Load checks the file's numbers before it makes the set. ReadChannel then
 * unpacks a whole channel, and its responses are converted or copied and faded one at a time. The
 * audible length is measured once they are all in place. If a channel can't be read, the result is
 * null rather than a partly filled set.
 */
#include "effects/analog/impulse/ResponseSet.h"
#include "effects/analog/impulse/ResponseConverter.h"
#include "platform/FileRef.h"
#include "platform/PropertyLists.h"
#include "platform/SystemServices.h"
#include "platform/VectorDSP.h"
#include <cmath>
#include <cstdio>
#include <cstring>
#include <vector>

inline namespace vxdsp {

// There is one margin more than there are responses, so two channels of three responses have
// seven.
CResponseSet::CResponseSet(long lChannels, long lResponses, long lFrames)
    : m_lChannels(lChannels), m_lResponses(lResponses), m_lFrames(lFrames),
      m_Frames(size_t(lChannels * lResponses * (m_lFrames + kMargin) + kMargin))
{}

void CResponseSet::TickleMemory() const
{
    const volatile float* const p = m_Frames.data(); // volatile: the compiler may not leave these reads out
    // A step of 1024 floats is 4096 bytes, so each memory page of that size is touched.
    for (size_t i = 0; i < m_Frames.size(); i += 1024)
        p[i];
}

// Finds the length behind which no response exceeds 3e-4 of the loudest sample in the set, about
// -70 dB. A silent set gets 1.
void CResponseSet::FindAudibleFrames()
{
    const float fLimit = 3e-4f * Vec::MaxMagnitude(m_Frames.data(), m_Frames.size());
    m_lAudible = 1;
    for (long i = 0; i < m_lChannels * m_lResponses; ++i) {
        const float* const p = Response(0, i); // one channel after the other
        // Goes back from the end; a loud frame raises m_lAudible to k, which ends the loop. Later
        // responses are searched only beyond that: after 400 from the first, one of 1000 frames is
        // looked at from 1000 down to 401.
        for (long k = m_lFrames; k > m_lAudible; --k)
            if (std::abs(p[k - 1]) > fLimit)
                m_lAudible = k;
    }
}

namespace {
// The samples of a channel; empty when they aren't what the file promises
std::vector<float> ReadChannel(__KolxDictionary const& top, long lChannel, long lSamples)
{
    const std::string sNumber = std::to_string(lChannel);
    auto const* pData = KolxCast<__KolxData>(top.Get(("Channel" + sNumber).c_str()));
    void const* const pBits = top.Get("BitDepth");
    // Without a BitDepth the samples are taken as 32-bit floats; 16-bit integers are accepted too.
    const long lBytes = pBits ? LongFromKolxNumber(pBits) / 8 : 4;
    if (!pData || (lBytes != 2 && lBytes != 4) || pData->Length() / lBytes < lSamples)
        return {};
    const bool bSwap = !BoolFromKolxNumber(top.Get("LittleEndian"));
    std::vector<float> vSamples(static_cast<size_t>(lSamples));
    if (lBytes == 4) {
        std::memcpy(vSamples.data(), pData->Bytes(), size_t(lSamples) * 4);
        if (bSwap)
            PSwapInt32(vSamples.data(), lSamples);
    } else {
        std::vector<int16_t> vIntegers(vSamples.size());
        std::memcpy(vIntegers.data(), pData->Bytes(), size_t(lSamples) * 2);
        if (bSwap)
            PSwapInt16(vIntegers.data(), lSamples);
        // Integers get their level from the channel's own Scale entry. Without one they keep their
        // integer size, up to 32768.
        void const* const pScale = top.Get(("Scale" + sNumber).c_str());
        const float fScale = pScale ? float(DoubleFromKolxNumber(pScale)) : 1.0f;
        std::transform(vIntegers.begin(), vIntegers.end(), vSamples.begin(),
                       [=](int16_t i) { return fScale * float(i); });
    }
    const bool bSound = std::all_of(vSamples.begin(), vSamples.end(), [](float f) { return std::isfinite(f); });
    return bSound ? vSamples : std::vector<float>();
}

// Fades both ends, so that the response begins and ends without a step
void FadeEnds(float* p, long lFrames)
{
    // Neither fade takes more than half the response. Of 1000 frames, the first 10 rise from 0 to
    // 1 and the last 200 fall from 1 to 0. The divisor is at least 1, so a fade of one frame gives
    // 0 instead of dividing by zero.
    const long lIn = std::min(10L, lFrames / 2), lOut = std::min(200L, lFrames / 2);
    for (long i = 0; i < lIn; ++i)
        p[i] *= float(i) / float(std::max(lIn - 1, 1L));
    for (long i = 0; i < lOut; ++i)
        p[lFrames - 1 - i] *= float(i) / float(std::max(lOut - 1, 1L));
}

CResponseSet::EStereoMode StereoMode(__KolxDictionary const& top, long lChannels)
{
    // Text ends at the first zero byte, so a role stored with a terminator still compares equal.
    const auto role = [&](const char* pKey) {
        auto const* pData = KolxCast<__KolxData>(top.Get(pKey));
        const std::string s(pData ? static_cast<const char*>(pData->Bytes()) : "", pData ? size_t(pData->Length()) : 0);
        return s.substr(0, s.find('\0'));
    };
    if (lChannels != 2)
        return CResponseSet::kLeftRight;
    const std::string sRoles = role("ChannelRole0") + " " + role("ChannelRole1");
    return sRoles == "Right Left" ? CResponseSet::kRightLeft
           : sRoles == "Mid Side" ? CResponseSet::kMidSide
           : sRoles == "Side Mid" ? CResponseSet::kSideMid
                                  : CResponseSet::kLeftRight;
}
}

std::unique_ptr<CResponseSet> CResponseSet::Load(const CFileRef& file, float fFs)
{
    const std::vector<unsigned char> vFile = ReadWholeFile(file);
    if (vFile.empty()) {
        std::fprintf(stderr, "file open error: %s\n", file.GetPath() ? file.GetPath() : "n/a");
        return nullptr;
    }
    const auto pTree = ReadPList(vFile.data(), long(vFile.size()));
    auto const* pRoot = KolxCast<__KolxDictionary>(pTree.Get());
    auto const* pTop = pRoot ? KolxCast<__KolxDictionary>(pRoot->Get("$top")) : nullptr;
    if (!pTop)
        return nullptr;

    // These numbers decide how much memory is taken, so they are limited first. Dividing the
    // file's size avoids a product that might overflow: 1000000 bytes and 100 responses allow
    // 10000 frames each. The negated test of the rate also turns down NaN.
    const long lChannels = LongFromKolxNumber(pTop->Get("NumChannels"));
    const long lResponses = LongFromKolxNumber(pTop->Get("NumBuffers"));
    const long lFrames = LongFromKolxNumber(pTop->Get("NumFramesPerIR"));
    const double dFileFs = DoubleFromKolxNumber(pTop->Get("FileSamplerate"));
    // The file has to be large enough for these numbers
    if (lChannels < 1 || lChannels > 16 || lResponses < 1 || lResponses > 4096 || lFrames < 1 ||
        lFrames > long(vFile.size()) / lResponses || !(dFileFs >= 1000.0 && dFileFs <= 1e7))
        return nullptr;

    // Compared as floats, because fFs can't hold the further digits of a double.
    const bool bConvert = float(dFileFs) != fFs;
    // The length follows the rate: 2000 frames at 96000 become 1000 at 48000, unless MaxFrames
    // allows fewer.
    const long lNewFrames =
        std::min(bConvert ? long(double(fFs) / dFileFs * double(lFrames)) : lFrames, MaxFrames(fFs));
    if (lNewFrames < 1)
        return nullptr;
    auto pSet = std::make_unique<CResponseSet>(lChannels, lResponses, lNewFrames);
    CResponseConverter converter(dFileFs, fFs);
    for (long c = 0; c < lChannels; ++c) {
        const std::vector<float> vSamples = ReadChannel(*pTop, c, lResponses * lFrames);
        if (vSamples.empty())
            return nullptr;
        for (long i = 0; i < lResponses; ++i) {
            float* const pTo = pSet->Response(c, i);
            const float* const pFrom = vSamples.data() + i * lFrames;
            if (bConvert)
                converter.Convert(pFrom, lFrames, pTo, pSet->NumFrames());
            else
                std::copy_n(pFrom, pSet->NumFrames(), pTo);
            // Comes after the cut to the new length, so a shortened response ends without a step
            // as well.
            FadeEnds(pTo, pSet->NumFrames());
        }
    }
    // The limit depends on the loudest sample of the whole set, so every channel has to be filled
    // by now.
    pSet->FindAudibleFrames();
    // A missing Direction, or one beyond 180 either way, leaves m_fDirection as it was.
    if (const double d = DoubleFromKolxNumber(pTop->Get("Direction")); pTop->Get("Direction") && std::abs(d) <= 180.0)
        pSet->m_fDirection = float(d);
    pSet->m_eStereoMode = StereoMode(*pTop, lChannels);
    return pSet;
}
}

#include "instruments/epiano/KeyNoise.h"
#include "dsp/blocks/SimpleBufferFiller.h"
#include "platform/AudioConverter.h"
#include "framework/BundleTools.h"
#include "platform/AudioFileIO.h"
#include <algorithm>
#include <map>
#include <mutex>

static constexpr float kFadeFrames = 128.0f;

static void Add(std::vector<float>& vTo, char const* pName, float fFs)
{
    CFileRef file;
    CAudioFileIO sound;
    if (!SetFileRefToDataFileInBundle(file, pName, "aif", nullptr) || sound.Open(file, 0) != 0)
        return;
    long long llFrames = 0;
    const std::unique_ptr<float[]> pSamples(sound.CreateMonoBuffer(llFrames, 0, 0));
    if (!pSamples || llFrames <= 0)
        return;
    CSimpleBufferFiller source;
    source.m_pBuffer = pSamples.get();
    source.m_uLength = (unsigned long)llFrames;
    CWavekitSRC converter(double(sound.GetSampleRate()), double(fFs), &source, kConverterComplexityBest, 64);
    std::vector<float> v(size_t(double(llFrames) * double(fFs) / double(sound.GetSampleRate())));
    for (size_t i = 0; i < v.size();) {
        const unsigned long uDone = converter.RenderOutput(&v[i], v.size() - i);
        if (uDone == 0)
            break;
        i += uDone;
    }
    vTo.resize(std::max(vTo.size(), v.size()));
    for (size_t i = 0; i < v.size(); ++i)
        vTo[i] += v[i];
}

// All pianos at a rate share one. Without the files there is no noise.
static std::shared_ptr<std::vector<float> const> Recording(float fFs)
{
    static std::mutex s_Mutex;
    static std::map<float, std::weak_ptr<std::vector<float> const>> s_Recordings;
    const std::lock_guard lock(s_Mutex);
    auto& pKept = s_Recordings[fFs];
    auto p = pKept.lock();
    if (!p) {
        std::vector<float> v;
        Add(v, "Residue HF_96_67", fFs);
        Add(v, "Residue LF_74_63", fFs);
        pKept = p = std::make_shared<std::vector<float> const>(std::move(v));
    }
    return p;
}

CKeyNoise::CKeyNoise(float fFs) : m_pRecording(Recording(fFs)) { Reset(); }

void CKeyNoise::Start(int iKey, float fLevel, float fLeft, float fRight)
{
    TPlayer& player = m_aPlayers[size_t(iKey)];
    if (player.m_lLeft > 0) {
        TPlayer& old = m_aPlayers[size_t(kKeys + m_iFading)];
        m_iFading = (m_iFading + 1) % kFading;
        old = player;
        old.m_fStep = -1.0f / kFadeFrames;
    }
    player = { .m_lLeft = fLevel > 0.0f ? long(m_pRecording->size()) : 0,
               .m_fLeft = fLevel * fLeft,
               .m_fRight = fLevel * fRight };
}

void CKeyNoise::Process(float* pLeft, float* pRight, long lFrames)
{
    for (TPlayer& p : m_aPlayers) {
        const long n = std::min(p.m_lLeft, lFrames);
        float const* const pFrom = m_pRecording->data() + p.m_lAt;
        for (long i = 0; i < n; ++i) {
            const float f = p.m_fFade * pFrom[i];
            p.m_fFade = std::max(p.m_fFade + p.m_fStep, 0.0f);
            pLeft[i] += p.m_fLeft * f;
            pRight[i] += p.m_fRight * f;
        }
        p.m_lAt += n;
        p.m_lLeft = p.m_fFade > 0.0f ? p.m_lLeft - n : 0;
    }
}

/*
 * Plays two recorded key noises, mixing them into the piano's stereo output. Start sets up a
 * player for a key and sound, Process advances the active players block by block, and a player
 * switches itself off at its end. Recordings are loaded once per sample rate and shared between
 * instances.
 */
#include "instruments/epiano/KeyNoise.h"
#include "dsp/blocks/SimpleBufferFiller.h"
#include "platform/AudioConverter.h"
#include "framework/BundleTools.h"
#include "platform/AudioFileIO.h"
#include "platform/Forever.h"
#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>

inline namespace vxdsp {

static constexpr float kFadeFrames = 128.0f;

// Returns the recording converted to fFs, or an empty vector on failure, which Process treats as a
// sound already over.
static std::vector<float> Load(char const* pName, float fFs)
{
    CFileRef file;
    CAudioFileIO sound;
    if (!SetFileRefToDataFileInBundle(file, pName, "aif", nullptr) || sound.Open(file, 0) != 0)
        return {};
    long long llFrames = 0;
    const std::unique_ptr<float[]> pSamples(sound.CreateMonoBuffer(llFrames, 0, 0));
    if (!pSamples || llFrames <= 0)
        return {};
    const double dFs = double(sound.GetSampleRate());
    std::vector<float> v(size_t(double(llFrames) * double(fFs) / dFs));
    ConvertRate(pSamples.get(), long(llFrames), dFs, v.data(), long(v.size()), double(fFs), kConverterComplexityBest);
    return v;
}

// The recordings, shared by all pianos at a sample rate. Without the files there is no noise.
static std::shared_ptr<CKeyNoise::TSounds const> Sounds(float fFs)
{
    static std::mutex s_Mutex;
    static TForever<std::map<float, std::weak_ptr<CKeyNoise::TSounds const>>> s_Sounds;
    // Held while loading, so a second piano waits instead of loading the same files again. The map
    // keeps only weak pointers: the memory goes with the last piano.
    const std::lock_guard lock(s_Mutex);
    auto& pKept = (*s_Sounds)[fFs];
    auto p = pKept.lock();
    if (!p)
        pKept = p = std::make_shared<CKeyNoise::TSounds const>(
            CKeyNoise::TSounds{ Load("Residue HF_96_67", fFs), Load("Residue LF_74_63", fFs) });
    return p;
}

CKeyNoise::CKeyNoise(float fFs) : m_pSounds(Sounds(fFs)) { Reset(); }

void CKeyNoise::Start(int iKey, ESound eSound, long lDelay, float fLevel, float fSemitones, float fLeft, float fRight)
{
    TPlayer& player = m_aPlayers[kNumSounds * iKey + eSound];
    // A sounding player moves to a spare slot and fades out over 128 frames, which avoids a click;
    // one still waiting is simply replaced. The spare slots are reused in turn.
    if (player.m_bOn && player.m_lDelay == 0) {
        TPlayer& old = m_aPlayers[kNumSounds * kKeys + m_iFading];
        m_iFading = (m_iFading + 1) % kFading;
        old = player;
        old.m_fFadeStep = -1.0f / kFadeFrames;
    }
    // Limits the step to between 1/1024 and 1024; 12 semitones give 2.
    const float fPitch = std::max(-120.0f, std::min(120.0f, fSemitones));
    player = { .m_eSound = eSound,
               .m_bOn = fLevel > 0.0f,
               .m_lDelay = lDelay,
               .m_dStep = std::exp2(double(fPitch) / 12.0),
               .m_fLeft = fLevel * fLeft,
               .m_fRight = fLevel * fRight };
}

void CKeyNoise::Process(float* pLeft, float* pRight, long lFrames)
{
    for (TPlayer& p : m_aPlayers) {
        if (!p.m_bOn)
            continue;
        std::vector<float> const& v = (*m_pSounds)[p.m_eSound];
        // A delay of 100 in blocks of 64 skips one whole block, then 36 frames of the next.
        const long lFirst = std::min(p.m_lDelay, lFrames);
        p.m_lDelay -= lFirst;
        for (long i = lFirst; i < lFrames && p.m_bOn; ++i) {
            const size_t u = size_t(p.m_dAt);
            // Interpolation reads v[u + 1], so playing ends before the last sample.
            if (!(p.m_bOn = u + 1 < v.size() && p.m_fFade > 0.0f))
                break;
            const float f = p.m_fFade * std::lerp(v[u], v[u + 1], float(p.m_dAt - double(u)));
            p.m_dAt += p.m_dStep;
            p.m_fFade += p.m_fFadeStep;
            pLeft[i] += p.m_fLeft * f;
            pRight[i] += p.m_fRight * f;
        }
    }
}
}

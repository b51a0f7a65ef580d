#include "quasar/audio/sources/granular/GrainBlock.h"
#include "quasar/audio/voice/BlockGains.h"
#include <cmath>
#include <utility>

namespace QuasarAudioLib2 {

static constexpr int kFrames = kQuasarBlock;

void GrainCloud::reset()
{
    m_Motion = {};
    m_bBegun = false;
    m_iSilent = 0;
    m_iCountdown = 0;
    m_iUntilLook = 0;
    m_iGrains = 0;
    std::fill(std::begin(m_aHits), std::end(m_aHits), Hit{});
}

// Adds a grain, unless all of its tap are busy
void GrainCloud::Add(const Grain& grain)
{
    int iBusy = 0;
    for (const Grain& other : Grains())
        iBusy += other.m_iTap == grain.m_iTap && other.Remaining(grain) > kMaxDensity;
    if (iBusy < kMaxDensity && m_iGrains < int(std::size(m_aGrains)))
        m_aGrains[m_iGrains++] = grain;
}

// Whether a loop is so short (40 ms) that it is heard as a pitch
bool GrainCloud::Settings::IsTone(const SampleSeam& loop) const
{
    return loop.m_iEnd > loop.m_iStart && loop.m_iEnd - loop.m_iStart < int(0.04 * m_pFile->samplerate());
}

SampleSeam GrainCloud::Settings::GrainLoop() const
{
    const AudioFile& file = *m_pFile;
    const int iFrames = int(file.numFrames());
    const auto frame = [&](float f) { return std::clamp(int(std::lround(double(f) * file.samplerate())), 0, iFrames); };
    const SampleSeam round = { frame(m_Loop.m_fStart), frame(m_Loop.m_fEnd) }; // the loop of the place
    if (m_bFollowWave && IsTone(round))
        return round;
    const SampleSeam whole = { 0, iFrames };
    if (m_bFollowWave && m_eLoop == kLoopForwardBack) {
        // The place turns at the ends of its loop, and grains have no loop. Only a tone goes round, and a recording
        // shorter than a grain, unless it has hits: a drum would be struck each time
        const bool bShort = iFrames < int(double(m_fSize) * file.samplerate()) && file.getHits().empty();
        return bShort || IsTone(whole) ? whole : SampleSeam{};
    }
    if (m_eLoop == kLoopNone)
        return {};
    if (m_eLoop == kLoopAll || file.getLoopEndSample() == 0)
        return whole;
    const int iStart = std::clamp(file.getLoopStartSample(), 0, iFrames);
    const int iEnd = std::clamp(file.getLoopEndSample(), 0, iFrames);
    return iEnd > iStart ? SampleSeam{ iStart, iEnd } : SampleSeam{}; // the file is damaged
}

void GrainCloud::process(float fSampleRate, const Settings& settings, float* pLeft, float* pRight,
                         VXRandomnessSource& random)
{
    if (m_pFile != settings.m_pFile) {
        m_pFile = settings.m_pFile;
        m_iGrains = 0;
        std::fill(std::begin(m_aHits), std::end(m_aHits), Hit{});
    }
    Settings placed = settings;
    if (settings.m_bFollowWave) {
        m_Motion.Step({ settings.m_fStart, settings.m_fEnd }, settings.m_bLed, double(kFrames) / double(fSampleRate));
        if (m_Motion.Leaps()) // the cloud stays at the old place until the new one is reached
            placed.m_fStart = placed.m_fEnd = m_Motion.Before();
        const ValuePair loop = settings.m_Loop;
        if (loop.m_fEnd > loop.m_fStart && settings.m_fStart > loop.m_fEnd) {
            // The loop's end was moved to before the place, which goes on at the loop's start. So it comes to that end
            // now, and to the hit with which the loop begins
            placed.m_fStart = loop.m_fEnd - 2.0f * float(m_pFile->getHitLength()) / m_pFile->getSampleRate();
            placed.m_fEnd = loop.m_fEnd;
        }
    }
    // Without random time a note sounds the same each time
    VXRandomnessSource& randomTime = settings.m_fRandomTime > 0.0f ? random : m_Alike;
    const Block block = { placed, fSampleRate, pRight != nullptr, random, randomTime };
    if (settings.m_bFollowWave)
        Follow(block);
    else
        Scatter(block);
    m_iCountdown = std::max(m_iCountdown - kFrames, 0);
    if (!settings.m_bFollowWave || m_iGrains == 0) {
        Render(block, pLeft, pRight);
        return;
    }
    // The gain moves all grains. If each kept the gain at its start, a drum struck while the gain rises would stay soft
    float aSound[2][kFrames] = {}, aGains[kQuasarBlockPoints];
    for (int k = 0; k < kQuasarBlockPoints; ++k)
        aGains[k] = settings.GainAt(k);
    Render(block, aSound[0], pRight ? aSound[1] : nullptr);
    MulAddPoints(aSound[0], aGains, pLeft);
    if (pRight)
        MulAddPoints(aSound[1], aGains, pRight);
}

// Clouds of older sounds: grains begin at the place, whatever the recording has there
void GrainCloud::Scatter(const Block& block)
{
    const Settings& settings = block.m_Settings;
    VXRandomnessSource& random = block.m_Random;
    const AudioFile& file = block.m_File;
    const bool bWhole = settings.m_eLoop == kLoopAll || file.getLoopEndSample() == 0;
    const double dLoopEnd =
        bWhole ? block.m_dDuration : std::min(double(file.getLoopEndSample()) / block.m_dRate, block.m_dDuration);
    for (; m_iCountdown < kFrames; m_iCountdown += block.m_iSpacing) {
        const bool bFirst = !std::exchange(m_bBegun, true);
        if (settings.m_bOver || double(settings.m_fStart) >= block.m_dDuration)
            continue;
        const float fTime = random.Uniform() - 0.5f, fPan = random.Uniform() - 0.5f;
        // A grain keeps the gain at its start. The level is that of the block's end, because an envelope that begins in
        // this block is still at 0 at the block's start
        const float fVolume = settings.m_pVolume[Block::PointAt(m_iCountdown)];
        const float fGain = settings.m_Level.m_fEnd * (fVolume * fVolume * fVolume);
        if (!(fGain > 0.0f))
            continue;
        const auto start = [&](float fSpray, float fGrainPan, int iElapsed) {
            const double dSpray = double(fSpray * settings.m_fRandomTime * kSpray);
            for (int iTap = 0; iTap < block.m_iTaps; ++iTap) {
                double d = block.TapPlace(m_iCountdown, dSpray, iTap);
                // Where the loop turns, grains begin so early that they end about a second before it
                if (settings.m_eLoop == kLoopForwardBack && !settings.m_bLegacy &&
                    d + double(block.m_fSize) * block.RatioAt(m_iCountdown) >= dLoopEnd)
                    d = dLoopEnd - double(block.m_fSize) - 1.0 - std::abs(dSpray);
                d = std::max(d, 0.0);
                if (d >= block.m_dDuration) {
                    if (bFirst && settings.m_bLegacy)
                        continue;
                    d = block.m_dDuration - 1e-6;
                }
                Grain grain = block.MakeGrain(m_iCountdown, iTap);
                grain.m_fAmplitude = fGain / float(block.m_iDensity);
                grain.m_fPan = fGrainPan;
                grain.m_iElapsed = iElapsed;
                block.SetPlace(grain, d * block.m_dRate);
                Add(grain);
            }
        };
        if (!bFirst)
            start(fTime, 0.5f + settings.m_fRandomPan * fPan, 0);
        else
            for (int i = 0; i < block.m_iDensity; ++i) // a cloud begins as if it had been there before
                start(random.Uniform() - 0.5f, 0.5f, i * block.m_iSpacing);
    }
}

// Adds a grain's sound times its gains to a block: one side, or both if they read at the same place
template <int kSides>
static void AddGrain(const AudioFile& file, const int* pChannels, double& dPlace, float fStep,
                     const float (*pGains)[kFrames + 8], int iFrames, const SampleSeam& loop, float* const* ppTo)
{
    const int iLast = int(file.numFrames()) - 1;
    const double dEnd = loop.m_iEnd > 0 ? double(loop.m_iEnd) : double(iLast + 1);
    const bool bOther = pChannels[kSides - 1] != pChannels[0];
    for (int iDone = 0; iDone < iFrames;) {
        if (dPlace >= dEnd) {
            if (loop.m_iEnd == 0)
                return;
            dPlace = loop.m_iStart + std::fmod(dPlace - loop.m_iStart, double(loop.m_iEnd - loop.m_iStart));
        }
        const double dThere = std::ceil((dEnd - dPlace) / double(fStep));
        const int iRun = dThere < double(iFrames - iDone) ? std::max(int(dThere), 1) : iFrames - iDone;
        const SamplePath path = { dPlace, fStep, 0.0f };
        const SampleReader first(file.getSamples(pChannels[0]), iLast, path, loop),
            last(file.getSamples(pChannels[kSides - 1]), iLast, path, loop);
        const auto add = [&](int i, const auto& to) {
            const SampleReader::Places places = first.PlacesAt(i);
            const TFloat8 v = first.Read(places);
            to(ppTo[0] + iDone + i, Load8(pGains[0] + iDone + i), v);
            if constexpr (kSides > 1)
                to(ppTo[1] + iDone + i, Load8(pGains[1] + iDone + i), bOther ? last.Read(places) : v);
        };
        int i = 0;
        for (; i + 8 <= iRun; i += 8)
            add(i, [](float* p, TFloat8 vGain, TFloat8 v) { Store8(p, Load8(p) + vGain * v); });
        if (i < iRun)
            add(i, [&](float* p, TFloat8 vGain, TFloat8 v) {
                v *= vGain;
                for (int k = 0; i + k < iRun; ++k)
                    p[k] += v[k];
            });
        dPlace += double(fStep) * double(iRun);
        iDone += iRun;
    }
}

void GrainCloud::Render(const Block& block, float* pLeft, float* pRight)
{
    const AudioFile& file = block.m_File;
    const SampleSeam& loop = block.m_Loop;
    const bool bStereo = file.getNumChannels() > 1, bMono = !pRight;
    if (bMono && bStereo) // half of each channel
        pRight = pLeft;
    const float fLevel = file.getGain() * (1.0f / 32768.0f);
    const float *const pWindow = block.m_Settings.m_pWindow, *const pOldWindow = block.m_Settings.m_pOldWindow;
    for (int i = 0; i < m_iGrains;) {
        Grain& grain = m_aGrains[i];
        if (grain.m_iFirst >= kFrames) { // it begins in a later block
            grain.m_iFirst -= kFrames;
            ++i;
            continue;
        }
        const int iLeft = std::min(grain.m_iLength - grain.m_iElapsed, grain.m_iGoes);
        const int iFrames = std::clamp(iLeft, 0, kFrames - grain.m_iFirst);

        // The window's gain is linear within every eight frames
        const float fScale = float(kWindow - 1) / float(std::max(grain.m_iLength, 1));
        const auto gain = [&](int i) {
            const float f = std::min(fScale * float(grain.m_iElapsed + i), float(kWindow - 1));
            const int k = std::min(int(f), kWindow - 2);
            const auto read = [&](const float* p) { return p[k] + (f - float(k)) * (p[k + 1] - p[k]); };
            float fWindow = read(pWindow);
            if (pOldWindow && pOldWindow != pWindow)
                fWindow += (1.0f - float(grain.m_iFirst + i) / float(kFrames)) * (read(pOldWindow) - fWindow);
            return grain.Presence(i) * fWindow * grain.m_fAmplitude * fLevel;
        };
        float aGains[2][kFrames + 8];
        float aSides[2] = { 2.0f * (1.0f - grain.m_fPan), 2.0f * grain.m_fPan };
        if (bMono)
            aSides[0] = aSides[1] = bStereo ? 0.5f : 1.0f;
        float fFrom = gain(0);
        for (int k = 0; k < iFrames; k += 8) {
            const float fTo = gain(k + 8);
            const TFloat8 v = Splat8(fFrom) + Splat8((fTo - fFrom) * 0.125f) * (kCountTo8 - 1.0f);
            Store8(aGains[0] + k, v * aSides[0]);
            if (pRight)
                Store8(aGains[1] + k, v * aSides[1]);
            fFrom = fTo;
        }
        const int aChannels[2] = { 0, bStereo };
        float* const apTo[2] = { pLeft + grain.m_iFirst, pRight ? pRight + grain.m_iFirst : nullptr };
        double* const p = grain.m_aPlaces;
        if (pRight && p[0] == p[1]) {
            AddGrain<2>(file, aChannels, p[0], grain.m_fStep, aGains, iFrames, loop, apTo);
            p[1] = p[0];
        } else
            for (int i = 0; i < (pRight ? 2 : 1); ++i)
                AddGrain<1>(file, aChannels + i, p[i], grain.m_fStep, aGains + i, iFrames, loop, apTo + i);
        grain.m_iElapsed += iFrames;
        grain.m_iCame += iFrames;
        grain.m_iGoes -= iFrames;
        grain.m_iFirst = 0;
        const auto isOver = [&](double d) { return loop.m_iEnd == 0 && d >= double(file.numFrames()); };
        if (iLeft <= iFrames || (isOver(grain.m_aPlaces[0]) && isOver(grain.m_aPlaces[1])))
            grain = m_aGrains[--m_iGrains];
        else
            ++i;
    }
}
}

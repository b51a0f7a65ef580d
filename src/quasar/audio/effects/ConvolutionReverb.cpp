/*
 * Delays the input, convolves it with the current response, sends the result through two filters
 * and mixes it with the dry sound. The setters and knob edits change m_Recipe under its mutex;
 * Make, on the worker or in render, copies the recipe, builds a convolver and publishes it through
 * m_Convolvers. The audio thread picks it up in Convolve, fades over from the old one and gives
 * that back for the worker to delete.
 */
#include "quasar/audio/effects/ConvolutionReverb.h"
#include "quasar/ParamIDs.h"
#include "quasar/PresetInterface.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

static constexpr float kLongestPredelay = 0.3f, kPredelayFade = 0.5f; // seconds
static constexpr float kSecondsBetweenEdits = 0.25f, kResponseFade = 0.02f;

// The recipe starts with a default curve instead of null, because Make dereferences m_pEnvelope
// without a test.
ConvolutionReverb::ConvolutionReverb(float fSampleRate)
    : m_Recipe{ nullptr, std::make_shared<const Envelope>(), {}, fSampleRate },
      m_PredelayLeft(long(kLongestPredelay * fSampleRate), long(kPredelayFade * fSampleRate)),
      m_PredelayRight(m_PredelayLeft), m_aFilters{ SwitchedFilter(fSampleRate), SwitchedFilter(fSampleRate) },
      m_Worker("Quasar response", [this] {
          // The worker is also woken just to delete a convolver after a fade; the flag tells the
          // two cases apart. Requests that pile up before it runs end in one Make, which reads the
          // latest recipe.
          if (m_bRequested.Take())
              Make();
          m_Convolvers.DeleteReturned();
      })
{
    m_fSampleRate = fSampleRate;
}

void ConvolutionReverb::reset(float fSampleRate)
{
    // The response depends on the sample rate only through the recipe, so at an unchanged rate it
    // is kept and just the signal is cleared.
    if (fSampleRate != m_fSampleRate) {
        m_fSampleRate = fSampleRate;
        for (CFadingDelay* pDelay : { &m_PredelayLeft, &m_PredelayRight })
            pDelay->Prepare(long(kLongestPredelay * fSampleRate), long(kPredelayFade * fSampleRate));
        {
            const std::lock_guard<std::mutex> lock(m_RecipeMutex);
            m_Recipe.m_fSampleRate = fSampleRate;
        }
        Request();
    }
    rest();
    m_Through.reset();
    // Ending the fade first leaves one convolver in play, so only that one has buffers to clear.
    // The test below covers both a missing object and an object that holds null for "no waveform".
    m_Convolvers.EndFade();
    if (const TConvolver* const p = m_Convolvers.Playing(); p && *p)
        (*p)->clear_buffers();
}

void ConvolutionReverb::rest()
{
    m_PredelayLeft.Reset();
    m_PredelayRight.Reset();
    for (SwitchedFilter& filter : m_aFilters)
        filter.reset(m_fSampleRate);
}

void ConvolutionReverb::Request()
{
    // The flag must be set before the worker wakes, or it could find no request and go back to
    // sleep.
    m_bRequested = true;
    m_Worker.Request();
}

ResponseShape ConvolutionReverb::ReadShape() const
{
    if (!m_pPreset)
        return {}; // the first block reads it from the preset
    return { SettingValue(kFxCRStart), SettingValue(kFxCREnd), SettingValue(kFxCRStrtch), Setting(kFxCRRevrse) != 0,
             Setting(kFxCREnvEn) != 0 };
}

void ConvolutionReverb::setWaveform(const float* pLeft, const float* pRight, int iFrames, float fRate)
{
    std::shared_ptr<StereoSound> pSource;
    // Missing buffers, no frames or a rate of 0 remove the waveform: the source stays null, and
    // Make then publishes a null convolver.
    if (pLeft && pRight && iFrames > 0 && fRate > 0.0f) {
        pSource = std::make_shared<StereoSound>();
        pSource->m_avChannels[0].assign(pLeft, pLeft + iFrames);
        pSource->m_avChannels[1].assign(pRight, pRight + iFrames);
        pSource->m_fSampleRate = fRate;
    }
    m_bWaveform = pSource != nullptr;
    std::shared_ptr<const StereoSound> pOld = std::move(pSource);
    {
        const std::lock_guard<std::mutex> lock(m_RecipeMutex);
        // The long copy was made before the lock, which covers little more than a swap. pOld now
        // holds the previous sound and lets go of it after the lock is released, so the audio
        // thread's attempts to lock seldom fail.
        m_Recipe.m_pSource.swap(pOld);
        m_Recipe.m_Shape = ReadShape();
        // The request below already includes earlier edits; a flag left standing would make the
        // same response twice.
        m_bEdited = false;
    }
    Request();
}

void ConvolutionReverb::setEnvelope(const Envelope* pEnvelope, bool)
{
    auto p = std::make_shared<const Envelope>(*pEnvelope);
    {
        const std::lock_guard<std::mutex> lock(m_RecipeMutex);
        m_Recipe.m_pEnvelope.swap(p);
    }
    // Set after the swap: if a block took the flag earlier, it could request a response with the
    // old curve and the new one would be forgotten. RequestAfterEdits does the requesting.
    m_bEdited = true;
}

bool ConvolutionReverb::render()
{
    {
        const std::lock_guard<std::mutex> lock(m_RecipeMutex);
        m_Recipe.m_Shape = ReadShape();
    }
    // Runs on the calling thread, so the new response is published when this returns, without
    // waiting for the worker.
    Make();
    return m_bWaveform;
}

// Any thread but the audio thread
void ConvolutionReverb::Make()
{
    // Taken before the recipe is copied, so that of two overlapping calls the later one also has
    // the newer recipe and publishes last.
    const std::lock_guard<std::mutex> makeLock(m_MakeMutex);
    TRecipe recipe;
    {
        const std::lock_guard<std::mutex> lock(m_RecipeMutex);
        // Copies only pointers and a few values. The shared pointers keep sound and curve alive
        // even if a setter replaces them during the calculation.
        recipe = m_Recipe;
    }
    try {
        TConvolver pConvolver;
        if (recipe.m_pSource) {
            const StereoSound response =
                MakeConvolutionResponse(*recipe.m_pSource, recipe.m_Shape, *recipe.m_pEnvelope, recipe.m_fSampleRate);
            pConvolver =
                std::make_unique<QuasarConvolver>(response.m_avChannels[0].data(), response.m_avChannels[1].data(),
                                                  response.Length(), recipe.m_fSampleRate);
        }
        m_Convolvers.Publish(std::make_unique<const TConvolver>(std::move(pConvolver)));
    } catch (const std::bad_alloc&) {
        // The old response goes on playing
    }
}

// While a knob turns or a curve is drawn, four new responses a second are enough
void ConvolutionReverb::RequestAfterEdits(int iFrames)
{
    // The cap of one second keeps the counter from overflowing. Its large starting value lets the
    // first edit through at once; after that, 11025 frames must pass at 44100 Hz, which is 173
    // blocks of 64.
    m_iSinceRequest = std::min(m_iSinceRequest + iFrames, int(m_fSampleRate));
    if (!m_bWaveform || float(m_iSinceRequest) < kSecondsBetweenEdits * m_fSampleRate)
        return;
    const std::unique_lock<std::mutex> lock(m_RecipeMutex, std::try_to_lock);
    const ResponseShape shape = ReadShape();
    // The order of the tests matters: without the lock, Take isn't reached, so the edit survives
    // for the next block. A taken flag leads to a request even when the shape is the same, since
    // the curve may have changed.
    if (!lock.owns_lock() || (!m_bEdited.Take() && shape == m_Recipe.m_Shape))
        return;
    m_Recipe.m_Shape = shape;
    m_iSinceRequest = 0;
    Request();
}

void ConvolutionReverb::process(float* pLeft, float* pRight, int iFrames, const SProcessParams& params, float, double)
{
    RequestAfterEdits(iFrames);
    m_Worker.WaitOffline();
    const ParamRamp dry = ParamOverBlock(kFxCRDry, params), wet = ParamOverBlock(kFxCRWet, params);

    alignas(32) float aWetLeft[kQuasarBlock], aWetRight[kQuasarBlock];
    const auto predelay = [&](CFadingDelay& delay, float* pIn, float* pOut) {
        for (int i = 0; i < iFrames; ++i)
            pIn[i] = KeptSample(pIn[i]); // NaN would stay for as long as the response
        // A setting of 0.25 at 48000 Hz gives 2400 frames. A full setting asks for 0.2 s, within
        // the 0.3 s that the lines were prepared for.
        delay.SetDelay(long(0.2f * SettingValue(kFxCRPreDly) * m_fSampleRate));
        delay.Write(pIn, iFrames);
        delay.ReadWritten(pOut, iFrames);
    };
    predelay(m_PredelayLeft, pLeft, aWetLeft);
    predelay(m_PredelayRight, pRight, aWetRight);
    Convolve(aWetLeft, aWetRight, params);
    Filter(0, params, aWetLeft, aWetRight);
    Filter(1, params, aWetLeft, aWetRight);

    const ParamRamp spread = ParamOverBlock(kFxCRSpread, params);
    const auto cube = [](float f) { return f * f * f; };
    // Only the ends of the ramp are cubed, and the gain runs straight between them. A knob at 0.5
    // gives gain 0.125.
    const float fDry = cube(dry.m_fStart), fDryStep = (cube(dry.m_fEnd) - fDry) / float(iFrames);
    const float fWet = cube(wet.m_fStart), fWetStep = (cube(wet.m_fEnd) - fWet) / float(iFrames);
    for (int i = 0; i < iFrames; ++i) {
        // Counting from i + 1 makes the last frame reach the end value, so the next block goes on
        // from there without repeating a gain.
        const float fDryNow = fDry + fDryStep * float(i + 1), fWetNow = fWet + fWetStep * float(i + 1);
        const float fSpread = spread.m_fStart + (spread.m_fEnd - spread.m_fStart) / float(iFrames) * float(i + 1);
        // At spread 0 both sides get the mean, at 1 each keeps its own signal. At 0.5 the left
        // side becomes 0.75 left + 0.25 right.
        const float fMiddle = 0.5f * (1.0f - fSpread) * (aWetLeft[i] + aWetRight[i]);
        pLeft[i] = fDryNow * pLeft[i] + fWetNow * (fMiddle + fSpread * aWetLeft[i]);
        pRight[i] = fDryNow * pRight[i] + fWetNow * (fMiddle + fSpread * aWetRight[i]);
    }
}

void ConvolutionReverb::Convolve(float* pLeft, float* pRight, const SProcessParams& params)
{
    // The output needs buffers of its own, because during a fade both convolvers read the same
    // input from pLeft and pRight.
    float *const pOutLeft = params.scratchLeft, *const pOutRight = params.scratchRight;
    const auto run = [&](const TConvolver* pConvolver, float* pToLeft, float* pToRight) {
        if (pConvolver && *pConvolver)
            return (*pConvolver)->process_frames(pLeft, pRight, pToLeft, pToRight, kQuasarBlock);
        std::copy_n(pLeft, kQuasarBlock, pToLeft);
        std::copy_n(pRight, kQuasarBlock, pToRight);
        m_Through.Apply(m_bWaveform ? 0.0f : 1.0f, kQuasarBlock, pToLeft, pToRight); // silent while a response is made
    };
    // A response published during a fade waits until the fade is over, so no more than two
    // convolvers run in a block.
    if (!m_Convolvers.Fading()) {
        m_Convolvers.TakeNewAndFade();
        m_iFadeFrames = 0;
    }
    run(m_Convolvers.Playing(), pOutLeft, pOutRight);
    if (const TConvolver* const pOld = m_Convolvers.Fading()) {
        alignas(32) float aOldLeft[kQuasarBlock], aOldRight[kQuasarBlock];
        run(pOld, aOldLeft, aOldRight);
        // The fade takes 882 frames at 44100 Hz and so ends in the fourteenth block; f is held at
        // 1 for the rest of that block.
        const float fStep = 1.0f / (kResponseFade * m_fSampleRate);
        for (int i = 0; i < kQuasarBlock; ++i) {
            const float f = std::min(fStep * float(m_iFadeFrames + i), 1.0f);
            pOutLeft[i] = aOldLeft[i] + f * (pOutLeft[i] - aOldLeft[i]);
            pOutRight[i] = aOldRight[i] + f * (pOutRight[i] - aOldRight[i]);
        }
        m_iFadeFrames += kQuasarBlock;
        if (fStep * float(m_iFadeFrames) >= 1.0f) {
            m_Convolvers.EndFade();
            m_Worker.Request(); // deletes the old response
        }
    }
    std::copy_n(pOutLeft, kQuasarBlock, pLeft);
    std::copy_n(pOutRight, kQuasarBlock, pRight);
}

void ConvolutionReverb::Filter(int iFilter, const SProcessParams& params, float* pLeft, float* pRight)
{
    const float fCutoff = Param(iFilter ? kFxCRFlt2Ct : kFxCRFlt1Ct, params);
    const float fResonance = Param(iFilter ? kFxCRFlt2Rs : kFxCRFlt1Rs, params);
    // Settings from 0 to 1 are rounded to whole numbers: 0.5 gives type 19 and version 500.
    // m_pPreset must be set before the first block, as it isn't tested here.
    const TMMFilterSettings settings = { int(SettingValue(iFilter ? kFxCRFlt2Tp : kFxCRFlt1Tp) * 38.0f + 0.5f), false,
                                         int(SettingValue(iFilter ? kFxCRF2Ver : kFxCRF1Ver) * 999.0f + 0.5f),
                                         !m_pPreset->isMobixFilterOversamplingOff(), kSaturationDefault };
    m_aFilters[iFilter].process(IsSettingOn(iFilter ? kFxCRFlt2En : kFxCRFlt1En), settings, fCutoff, fResonance, pLeft,
                                pRight);
}

} // namespace QuasarAudioLib2

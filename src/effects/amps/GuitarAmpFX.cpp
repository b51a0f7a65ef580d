/*
 * Fills the guitar amp engine with the data of thirteen amplifiers and four tone stacks, and adds
 * the springs and the gain curve. The tables are constants. When parameters have changed, the
 * engine looks up the model by its ID and the tone stack by its index, and sets its devices from
 * what it finds. It calls SelectSpring and VoiceGain on the way, the latter also at each step
 * while the gain, master or presence knob glides.
 */
#include "effects/amps/GuitarAmpFX.h"
#include "framework/Interpolator.h"

inline namespace vxdsp {

using W = CWaveShaper;
using enum EAmpHighPass;
using enum EAmpPlace;

// The order is that of the menu, as the engine uses the parameter kToneStack as the index: 2 picks
// kJtm. An index of 4 or more falls back to the first entry, so moving entries changes the sound
// of existing settings.
static constexpr CModelEQ::EModel kToneStacks[] = { CModelEQ::kJmp1, CModelEQ::kVox, CModelEQ::kJtm,
                                                    CModelEQ::kProReverb };

// Models are found by the ID in front and not by their position, so IDs have to be unique: the
// search stops at the first match. The first row is also the model in use until a known ID is set.
// Gain and master knobs add to the gains of the first and third stage. In model 1, gain at 5 turns
// -7 dB into 7 dB, and master at 10 turns 1.4 dB into 13.4 dB. Rows with kLinCube run their power
// stage without oversampling at any sample rate, those with kTanh with a factor of 2 below 80 kHz.
static constexpr TGuitarAmp kAmps[] = {
    { 1, "British Clean (Skiffle)", 1, EAmpPresence::Bell, 0, W::kLinCube, 1, 0,
      { Between,
        { { -7, FirstOrder, 1800, W::kTube, 0 }, { 0, Steep, 20, W::kTube, 0 }, { 1.4f, Steep, 20 } },
        { { true, Before, eBQPeak, 146, 2, 9 },
          { true, Before, eBQPeak, 8100, 1.6f, 6.5f },
          { true, Before, eBQHighShelf2, 13200, 0.69f, 6.5f } } },
      {} },
    { 2, "British Gain (Skiffle)", 0, EAmpPresence::Bell, 0, W::kLinCube, 0, 0,
      { Behind,
        { { 18.5f, Soft, 810, W::kTube, 0 }, { 14.5f, Steep, 20, W::kTube, 0 }, { 1, Steep, 20 } },
        { { true, Before, eBQLowPass, 4150, 0.66f, 0 },
          { true, Before, eBQPeak, 385, 0.1f, -3.5f },
          { true, Between, eBQPeak, 350, 0.73f, 5.5f },
          { true, Behind, eBQPeak, 2600, 0.2f, 4.5f } } },
      {} },
    { 3, "American Clean (Skiffle)", 3, EAmpPresence::Bell, 0, W::kLinCube, 0.14f, 0,
      { Before,
        { { -28.5f, FirstOrder, 20, W::kTube, 0.08f }, { -4.5f, Steep, 20, W::kTube, -0.36f }, { 30, Steep, 20 } },
        { { true, Before, eBQLowShelf2, 790, 1.1f, -17.5f },
          { true, Before, eBQPeak, 48, 2, 10 },
          { true, Before, eBQPeak, 6200, 0.48f, 8.5f },
          { true, Between, eBQHighShelf2, 6200, 0.44f, -8.5f },
          { true, Behind, eBQPeak, 500, 0.69f, 8 } } },
      {} },
    { 4, "American Gain (Skiffle)", 0, EAmpPresence::Bright, 0, W::kLinCube, 0.05f, 0,
      { Behind,
        { { 16, Soft, 470, W::kTube, 0 }, { 0, Steep, 20, W::kTube, 0 }, { -0.5f, Steep, 20 } },
        { { true, Before, eBQLowPass, 4150, 0.66f, 0 },
          { true, Between, eBQPeak, 350, 0.73f, 5.5f } } },
      {} },
    { 5, "Clean Tube Amp", 0, EAmpPresence::Bell, 0, W::kTanh, 0, 0,
      { Behind,
        { { -30, FirstOrder, 20, W::kTube, 0 }, { -25, Steep, 20, W::kTube, 0 }, { 41, Steep, 20 } },
        {} },
      {} },
    { 6, "UK Combo 30W", 1, EAmpPresence::Shelf, 0, W::kTanh, 0.68f, 0,
      { Before,
        { { 0, FirstOrder, 500, W::kOff, 0 }, { 0, Steep, 20, W::kOff, 0 }, { 0, Steep, 20 } },
        { { true, Before, eBQPeak, 400, 1.5f, -8 } } },
      {} },
    { 7, "US Combo 40W", 3, EAmpPresence::Bright, 0, W::kTanh, 0, 0,
      { Before,
        { { 6, FirstOrder, 20, W::kTube, 0 }, { 0, Steep, 20, W::kOff, 0 }, { 3.5f, Steep, 20 } },
        { { true, Before, eBQPeak, 20, 0.11f, -18 },
          { true, Before, eBQPeak, 270, 1.2f, -7 },
          { true, Behind, eBQPeak, 114, 1.1f, 7 } } },
      {} },
    { 8, "US Hot Combo 40W", 3, EAmpPresence::Bright, 0, W::kTanh, 0, 0,
      { Before,
        { { 6, FirstOrder, 20, W::kTube, 0 }, { 8, Steep, 20, W::kTube, 0 }, { 7, Steep, 20 } },
        { { true, Before, eBQPeak, 20, 0.11f, -18 },
          { true, Before, eBQPeak, 270, 1.2f, -7 },
          { true, Between, eBQPeak, 2600, 0.66f, 6 },
          { true, Behind, eBQPeak, 114, 1.1f, 7 },
          { true, Behind, eBQPeak, 20000, 2, -18 } } },
      {} },
    { 9, "Custom 50W", 1, EAmpPresence::Shelf, 0, W::kTanh, 0, 0,
      { Between,
        { { 7, FirstOrder, 475, W::kTube, 0 }, { 9.5f, Steep, 20, W::kOff, 0 }, { 3, Steep, 20 } },
        { { true, Before, eBQPeak, 1060, 2.3f, -6.5f },
          { true, Before, eBQPeak, 4200, 0.42f, 4 },
          { true, Between, eBQPeak, 26, 0.44f, -13 },
          { true, Behind, eBQPeak, 96, 1.2f, 6.5f },
          { true, Behind, eBQPeak, 20000, 0.42f, -7 } } },
      {} },
    { 10, "UK Top 50W", 2, EAmpPresence::Bright, 0, W::kTanh, 0, 0,
      { Behind,
        { { 0, Soft, 20, W::kTube, 0 }, { 0, Steep, 20, W::kOff, 0 }, { 0, Steep, 20 } },
        { { true, Before, eBQPeak, 20, 0.16f, -17 },
          { true, Before, eBQPeak, 1040, 4, -8 },
          { true, Before, eBQPeak, 7400, 0.5f, 9 } } },
      {} },
    { 11, "US Hot Top 100W", 2, EAmpPresence::Bright, 0, W::kTanh, 0, 0,
      { Behind,
        { { 9, FirstOrder, 1020, W::kTube, 0 }, { 9, Steep, 20, W::kTube, 0 }, { 7, Steep, 20 } },
        { { true, Before, eBQPeak, 1040, 4, -8 },
          { true, Before, eBQPeak, 20000, 1.5f, -6 },
          { true, Between, eBQPeak, 20, 0.55f, -15 },
          { true, Behind, eBQPeak, 130, 1, 7.5f } } },
      {} },
    { 12, "Fender Normal Test Model", 3, EAmpPresence::Bell, 0, W::kTanh, 0, 0,
      { Before,
        { { 0, FirstOrder, 20, W::kTube, 0 }, { 0, Steep, 20, W::kTube, 0 }, { 0, Steep, 20 } },
        { { true, Before, eBQLowShelf2, 750, 0.71f, -18 },
          { true, Before, eBQPeak, 32.5f, 0.79f, 14 },
          { true, Before, eBQPeak, 5400, 0.57f, 7.5f } } },
      {} },
    { 13, "Fender Vib Test Model", 3, EAmpPresence::None, 0, W::kTanh, 0, 0,
      { Before,
        { { 0, FirstOrder, 20, W::kTube, 0 }, { 0, Steep, 20, W::kTube, 0 }, { 0, Steep, 20 } },
        { { true, Before, eBQLowShelf2, 600, 0.71f, -18 },
          { true, Before, eBQPeak, 48, 0.79f, 10 },
          { true, Before, eBQPeak, 6200, 0.48f, 8.5f } } },
      {} },
};

// A view of the static table and no copy, so it stays valid as long as the program runs.
std::span<const TGuitarAmp> CGuitarAmpFX::Amps() { return kAmps; }

// The engine keeps views of both tables and a pointer to the current model, which their static
// storage keeps valid. m_Springs may take m_ProcData because the base class is complete by then.
// The base constructor itself must not use the springs, which don't exist yet.
CGuitarAmpFX::CGuitarAmpFX(float fFs, long lChannels, CBasicFXHost* pHost)
    : CGuitarAmpEngine(fFs, lChannels, pHost, kAmps, kToneStacks), m_Springs(m_ProcData, lChannels)
{}

// Translates the menu entry into the number of the impulse response: 0 stays 0, 1 becomes 2 and 2
// becomes 1. Other entries keep the response selected before. The engine calls this after any
// parameter change, so the same response is often selected again.
void CGuitarAmpFX::SelectSpring(long lType)
{
    static constexpr long kSprings[] = { 0, 2, 1 };
    if (lType >= 0 && lType < 3)
        m_Springs.SelectIR(kSprings[lType]);
}

// Adds the knob's gain to the first stage, on top of the model's own value. The voicing has to be
// a fresh copy of the model's, as the engine provides it. In model 3, a knob at 7.5 adds 23 dB to
// -28.5 dB, which gives -5.5 dB.
void CGuitarAmpFX::VoiceGain(const TGuitarAmp&, float fKnob, TAmpVoicing& voicing) const
{
    // Both tables need as many points as the count passed below. The lowest quarter of the knob
    // covers 35 dB, the next two 9 dB each and the last one 7 dB.
    static constexpr float kKnob[] = { 0.0f, 2.5f, 5.0f, 7.5f, 10.0f },
                           kGaindB[] = { -30.0f, 5.0f, 14.0f, 23.0f, 30.0f };
    voicing.m_aStages[0].m_fGaindB += CInterpolator::GetInterpolatedValue(kKnob, kGaindB, 5, fKnob);
}
}

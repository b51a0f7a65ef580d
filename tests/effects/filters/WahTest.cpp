/*
 * Drives one wah filter in short blocks and judges it by the sound that comes out: where its band
 * lies, whether a key opens it, whether changes click, and how the auto gain behaves. A rig owns
 * the filter and its processing context, and the tests set parameters on the filter directly. They
 * then play a stretch of a buffer, which is overwritten with the result. A later stretch goes on
 * with the same filter state unless a test resets it.
 */
#include "Sound.h"
#include "effects/filters/Wah.h"
#include <doctest/doctest.h>

class CWahRig
{
public:
    explicit CWahRig(CWah::eWahType eType)
    {
        m_Wah.SetWahType(eType);
        m_Wah.SetFxLeveldB(0.0f);
    }
    void Play(std::vector<float>& v, size_t uFrom, size_t uTo, const float* pKey = nullptr)
    {
        // Input and output are the same buffer, so a stretch that has been played holds the
        // result. The last block may be shorter than 96 frames, and the start frame goes along as
        // the position.
        for (size_t i = uFrom; i < uTo; i += 96) {
            m_Wah.SetInput(0, &v[i]);
            m_Wah.SetOutput(0, &v[i]);
            if (pKey)
                m_Wah.SetInput(2, const_cast<float*>(pKey + i));
            m_Context.BeginBlock(long(std::min(uTo - i, size_t(96))), long(i));
            m_Wah.Process();
        }
    }

    // Must stay declared before the filter, whose constructor takes it, as members are built in
    // the order of their declaration.
    CProcData m_Context{ 512, 48000.0f, 0.0004f };
    CWah m_Wah{ m_Context, 1 };
};

static double Centre(CWahRig& rig) // in Hz, where an impulse comes out strongest
{
    rig.m_Wah.Reset();
    std::vector<float> v(24000);
    v[0] = 1.0f;
    rig.Play(v, 0, v.size());
    double dBest = 0.0, dCentre = 0.0;
    // Steps of 0.5 % are fine enough for the 2 % that the caller allows.
    for (double dHz = 50.0; dHz < 20000.0; dHz *= 1.005)
        if (const double d = std::abs(ResponseAt(v, dHz / 48000.0)); d > dBest) {
            dBest = d;
            dCentre = dHz;
        }
    return dCentre;
}

TEST_CASE("Wah: the pedal moves the band along its curve")
{
    const struct { float m_fPedal, m_fOffset, m_fRange, m_fCutoff; } aCases[] = {
        { 0.0f, 0.0f, 1.0f, 0.51f },  { 0.5f, 0.0f, 1.0f, 0.6f }, { 1.0f, 0.0f, 1.0f, 0.67f },
        { 1.0f, 0.0f, 9.0f, 0.72f },  // held at the curve's end
        { 0.5f, -1.0f, 1.0f, 0.46f }, { 1.0f, 0.5f, 0.125f, 0.625f },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_fPedal);
        CAPTURE(c.m_fOffset);
        CWahRig rig(CWah::eRidoroRoz);
        rig.m_Wah.SetPedalPosition(c.m_fPedal);
        rig.m_Wah.SetPosOffset(c.m_fOffset);
        rig.m_Wah.SetRangeScale(c.m_fRange);
        // The cutoff is an exponent between 20 Hz and 20 kHz: 0.6 gives 20 * 1000^0.6 = 1262 Hz,
        // which the key test plays as its tone.
        CHECK(Centre(rig) == doctest::Approx(20.0 * std::pow(1000.0, c.m_fCutoff)).epsilon(0.02));
    }
}

TEST_CASE("Wah: a key opens it without being heard")
{
    const std::vector<float> vKey(24000, 0.5f);
    for (float fDepth : { 0.0f, 1.0f }) {
        CWahRig rig(CWah::eRidoroRoz);
        rig.m_Wah.SetAutoWahDepth(fDepth);
        rig.m_Wah.SetAutoWahAttack(10.0f);
        std::vector<float> v = Sine(24000, 1262.0f, 0.1f); // the band's centre half-way up
        rig.Play(v, 0, v.size(), vKey.data());
        CHECK((Peak(v, 20000) > 0.3f) == (fDepth > 0.0f));
        std::vector<float> vSilence(24000);
        rig.Play(vSilence, 0, 24000, vKey.data());
        CHECK(Peak(vSilence, 20000) < 1e-5f);
    }
}

TEST_CASE("Wah: another type, pedal, resonance, auto gain or auto wah makes no click")
{
    for (int i = 0; i < 6; ++i) {
        CAPTURE(i);
        CWahRig rig(CWah::eRidoroRoz);
        // Needs some depth from the start, so that there is something to take away at frame 24000.
        if (i == 5)
            rig.m_Wah.SetAutoWahDepth(5.0f);
        std::vector<float> v = Sine(48000, 200.0f, 0.1f);
        rig.Play(v, 0, 24000);
        if (i == 0)
            rig.m_Wah.SetWahType(CWah::eResonantLP);
        if (i == 1)
            rig.m_Wah.SetWahType(CWah::eOff);
        if (i == 2)
            rig.m_Wah.SetPedalPosition(1.0f);
        if (i == 3)
            rig.m_Wah.SetQScale(0.5f);
        if (i == 4)
            rig.m_Wah.SetAutoGainDepth(1.0f);
        if (i == 5)
            rig.m_Wah.SetAutoWahDepth(0.0f);
        rig.Play(v, 24000, 48000);
        CHECK(Peak(v, 40000) > 0.01f);
        CHECK(LargestBend(v, 20000) < 4e-4f); // the sine's own bend: 7e-5 at full level
    }
}

TEST_CASE("Wah: sounds that the filter holds back don't wind the auto gain up")
{
    CWahRig rig(CWah::eResonantLP); // 159 Hz at the heel
    rig.m_Wah.SetAutoGainDepth(1.0f);
    std::vector<float> v = Sine(48000, 8000.0f, 0.5f);
    const std::vector<float> vBass = Sine(24000, 60.0f, 0.5f);
    std::copy(vBass.begin(), vBass.end(), v.begin() + 24000);
    rig.Play(v, 0, 48000);
    // Had the gain risen while the 8 kHz tone was held back, the bass would burst out far above
    // its own 0.5.
    CHECK(Peak(v, 24000) < 5.0f);
    CHECK(Peak(v, 44000) == doctest::Approx(0.5f).epsilon(0.2));
}

TEST_CASE("Wah: a type that is chosen at once doesn't begin with the auto gain of the one before")
{
    float aPeaks[2];
    // The run without a change is the yardstick for the one that comes from another type.
    for (bool bChanged : { false, true }) {
        CWahRig rig(bChanged ? CWah::eRidoroRoz : CWah::eZavuzuzIvo); // the first one holds the tone back
        rig.m_Wah.SetAutoGainDepth(0.4f);
        std::vector<float> v = Sine(48000, 100.0f, 0.28f);
        rig.Play(v, 0, 24000);
        rig.m_Wah.SetWahTypeInUse(CWah::eZavuzuzIvo);
        rig.Play(v, 24000, 48000);
        aPeaks[bChanged] = Peak(v, 24000);
    }
    CHECK(aPeaks[true] < 1.1f * aPeaks[false]);
}

#include "../../Sound.h"
#include "../../framework/TestTransport.h"
#include "instruments/drumlin/DS1.h"
#include "instruments/drumlin/DS1VoiceFaders.h"
#include <doctest/doctest.h>

using B = CDS1Backplane;

// The engine with a kit of its own: all drums are the same tone, without effects
struct TKit
{
    explicit TKit(float fFs = 48000.0f, long lStereo = 1, long lMono = 0)
        : m_Engine(fFs, 0, 2 * lStereo + lMono, nullptr, lStereo, lMono), m_fFs(fFs), m_Out(size_t(2 * lStereo + lMono))
    {
        for (long d = 0; d < B::kDrums; ++d) {
            for (long k = 0; k < CDS1Voice::kNumParams; ++k)
                Set(d, k, CDS1VoiceFaders::Preset(k));
            Set(d, 12, 0.0f); // directly
        }
    }
    void Set(long lDrum, long lPlace, float f) { m_Engine.Backplane().SetDS1VoiceParam(lDrum, 1000 + lPlace, f); }
    void Note(long lTime, int iKey, int iVelocity)
    {
        CMidiEvent<ZeroExtension> event(lTime, iVelocity ? 0x90 : 0x80, iKey, iVelocity);
        m_Engine.MidiEvent(&event, false);
    }
    void Trigger(long p, long lRow, long lStep, uint8_t uVelocity = 95)
    {
        m_Engine.Seq().SetStep(p, lRow, lStep, { 1, uVelocity });
    }
    void Run(long lFrames, long lBlock)
    {
        for (long lDone = 0; lDone < lFrames; lDone += lBlock) {
            const long n = std::min(lBlock, lFrames - lDone);
            std::vector<float*> vpOut;
            for (auto& v : m_Out) {
                v.resize(v.size() + size_t(n));
                vpOut.push_back(v.data() + v.size() - n);
            }
            m_State.lPosition = m_lPosition;
            SetTransportState(m_State);
            TProcessInfo info(m_lPosition, n, nullptr, vpOut.data());
            m_Engine.Process(&info);
            m_lPosition += n;
            if (m_State.bPlaying)
                m_State.lSongPosition = long(double(m_lPosition - m_lSongStart) * double(m_State.lTempo) /
                                             (60000.0 * double(m_fFs)) * kSongUnitsPerQuarter);
        }
    }
    void Play(double dTempo)
    {
        m_State.lTempo = std::lround(1000.0 * dTempo);
        m_State.bPlaying = true;
        m_lSongStart = m_lPosition;
        m_Engine.Backplane().SetDS1GlobalParam(B::kSequencer, 1.0f);
    }
    ~TKit() { ResetTransportState(); }

    CDS1 m_Engine;
    float m_fFs;
    TSound m_Out;
    TransportState m_State;
    long m_lPosition = 0, m_lSongStart = 0;
};

// Where sounds begin after silence
static std::vector<long> Onsets(std::vector<float> const& v)
{
    std::vector<long> vOnsets;
    long lQuiet = 1000;
    for (size_t i = 0; i < v.size(); ++i) {
        if (v[i] != 0.0f && lQuiet >= 100)
            vOnsets.push_back(long(i));
        lQuiet = v[i] != 0.0f ? 0 : lQuiet + 1;
    }
    return vOnsets;
}

TEST_CASE("Drumlin: the sequencer plays each step on its sample, at any tempo and block length")
{
    for (const double dTempo : { 60.0, 123.4, 333.0, 900.0 })
        for (const long lBlock : { 512L, 64L, 37L, 1L }) {
            if (lBlock == 1 && dTempo != 900.0)
                continue;
            CAPTURE(dTempo);
            CAPTURE(lBlock);
            TKit kit;
            kit.Set(0, 198, 0.0002f); // 2 ms
            for (long s = 0; s < 32; ++s)
                kit.Trigger(0, 0, s);
            kit.m_Engine.Seq().SetResolution(0, 4);
            kit.Play(dTempo);
            kit.Run(48000, lBlock);
            const std::vector<long> vOnsets = Onsets(kit.m_Out[0]);
            const double dStep = 48000.0 * 60.0 / dTempo / 8.0;
            REQUIRE(vOnsets.size() == size_t(std::ceil(48000.0 / dStep)));
            long lFirst = vOnsets[0]; // a tone begins at 0
            CHECK(lFirst <= 2);
            for (size_t i = 0; i < vOnsets.size(); ++i)
                CHECK(std::abs(double(vOnsets[i] - lFirst) - std::ceil(double(i) * dStep - 1e-3)) <= 0.0);
        }
}

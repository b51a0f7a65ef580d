/*
 * Plays CMonolith directly, without its shell, for tests that listen to the engine. The
 * constructor sends it the sound of a new instance as plain coefficients; a test then changes
 * values with Set, sends events with Midi or Note, and gets the sound from Play. m_lPosition is
 * the clock that they share: events are stamped relative to it and Play moves it on, so an event
 * has to be sent before the Play in which it should sound.
 */
#pragma once
#include "Sound.h"
#include "framework/ProcessInfo.h"
#include "instruments/monolith/Monolith.h"
#include "instruments/monolith/MonolithParams.h"
#include "platform/Denormals.h"
#include <map>

using namespace Monolith;

// Made once for all players
inline const std::shared_ptr<TBodyResponses const> s_apBodies[] = { GetBodyResponses(48000.0f),
                                                                    GetBodyResponses(96000.0f) };

// The engine without a plug-in around it, with the sound that a new instance has
struct TMonolithPlayer
{
    explicit TMonolithPlayer(float fFs = 48000.0f, long lOutputs = 2, float const* pfAngles = nullptr, long lInputs = 0)
        : m_fFs(fFs), m_Synth(fFs, lInputs, lOutputs, nullptr, pfAngles), m_vOut(size_t(lOutputs))
    {
        static constexpr struct
        {
            long m_lIndex;
            float m_fValue;
        } kSound[] = {
            { kPolyphony, 16 },
            { kBendUp, 2 },
            { kLimiterMode, 1 },
            { kVibratoMaxDepth, 0.2f },
            { kVibratoPhaseVari, -0.8f },
            { kResolution, 60 },
            { kObject1On, 1 },
            { kObject1Type, 1 },
            { kObject1Velocity, 1 },
            { kObject2On, 0 },
            { kObject2Type, 7 },
            { kObject2Velocity, 1 },
            { kObject3On, 0 },
            { kObject3Type, 11 },
            { kWaveShapeOn, 0 },
            { kWaveShapeType, 1 },
            { kFilterOn, 0 },
            { kFilterType, 1 },
            { kAmpDecay, 500 },
            { kAmpSustain, 1 },
            { kAmpRelease, 2500 },
            { kEnv1RunMode, 1 },
            { kEnv2RunMode, 1 },
            { kMorphRunMode, 1 },
            { kMorphEnvDepth, 100 },
            { kDelayOn, 0 },
        };
        for (auto const& s : kSound)
            Set(s.m_lIndex, s.m_fValue);
        // One list for all five points, so the place on the pad makes no difference until a test
        // sets a point apart.
        static constexpr float kPoint[] = { 0.1f, 0.35f, 0.35f, 0, 0.36f, 0.5f,  0,     0, 0.36f, 0.5f, 0,
                                            0,    0.36f, 0.5f,  0, 0,     0.21f, 0.61f, 0, 0,     0.5f, 0 };
        for (long p = 0; p < 5; ++p)
            for (long k = 0; k < 22; ++k)
                Set(MorphParam(int(p), int(k)), kPoint[k]);
        // These are factors on the main value: 60 * 3 = 180 for low keys and 60 * 0.3 = 18 for
        // high ones.
        m_Synth.SetKeyScale(0, 3.0f); // more elements for low keys
        m_Synth.SetKeyScale(1, 0.3f);
    }

    void Set(long lIndex, float fValue) { m_Synth.Coefficients(lIndex, fValue); }
    void SetAllPoints(long lValue, float fValue)
    {
        for (long p = 0; p < 5; ++p)
            Set(MorphParam(int(p), int(lValue)), fValue);
    }
    void Midi(int iStatus, int iData1, int iData2, long lFrame = 0)
    {
        CMidiEvent<ZeroExtension> event(m_lPosition + lFrame, uint8_t(iStatus), iData1, iData2);
        m_Synth.MidiEvent(&event, false);
    }
    // By the MIDI standard, a velocity of 0 releases the key.
    void Note(int iKey, int iVelocity = 100, long lFrame = 0) { Midi(0x90, iKey, iVelocity, lFrame); }

    TSound Play(long lFrames, long lBlock = 512)
    {
        const CFlushDenormals flush;
        TSound sound(m_vOut.size(), std::vector<float>(size_t(lFrames)));
        std::vector<float*> vpOut(m_vOut.size()), vpIn(m_vIn.size());
        // The last block takes what is left: 1000 frames become 512 and 488.
        for (long lDone = 0, n; lDone < lFrames; lDone += n, m_lPosition += n) {
            n = std::min(lBlock, lFrames - lDone);
            for (size_t c = 0; c < vpOut.size(); ++c)
                vpOut[c] = sound[c].data() + lDone;
            // lDone starts at 0 in each call, so inputs are read from their beginning every time
            // and need at least lFrames values.
            for (size_t c = 0; c < vpIn.size(); ++c)
                vpIn[c] = m_vIn[c].data() + lDone;
            TProcessInfo info(m_lPosition, n, vpIn.data(), vpOut.data());
            m_Synth.Process(&info);
        }
        return sound;
    }

    float m_fFs;
    CMonolith m_Synth;
    // Of m_vOut only the number of channels is used. m_vIn has no channels at first; a test that
    // makes the engine with inputs has to fill it before Play.
    TSound m_vOut, m_vIn;
    long m_lPosition = 0;
};

/*
 * Runs the early reflections and the tank on a stereo block and mixes both into the output, each
 * with its own level and stereo width. The tank hears the input plus an adjustable share of the
 * early sound, so the early part has to run first. Set gives the mix gains as glide targets,
 * Process advances every glide once per call, and Reset jumps to the targets.
 */
#include "effects/reverb/velvet/VelvetVerb.h"

inline namespace vxdsp {

CVelvetVerb::CVelvetVerb(float fFs, bool bMayDouble) : m_Early(fFs), m_Late(fFs, bMayDouble)
{
    for (CGlide* p : { &m_IntoLate, &m_EarlySame, &m_EarlyCross, &m_LateSame, &m_LateCross })
        p->SetLength(CGlide::Frames(20.0f, fFs));
}

void CVelvetVerb::Set(const TSettings& s)
{
    m_Early.Set(s.m_Early);
    m_Late.Set(s.m_Late);
    m_IntoLate.Set(s.m_fEarlyIntoLate);
    // Both gains add up to fGain: a width of 100 gives 1 and 0, 50 gives 0.75 and 0.25, and 0
    // gives 0.5 each, which is mono. The balance passed in below leaves both parts at full level
    // at 0.5; at 0.75 the early part is halved.
    const auto set = [](CGlide& same, CGlide& cross, float fGain, float fWidth) {
        const float fCross = (100.0f - std::clamp(fWidth, 0.0f, 100.0f)) / 200.0f;
        same.Set(fGain * (1.0f - fCross));
        cross.Set(fGain * fCross);
    };
    set(m_EarlySame, m_EarlyCross, s.m_fEarlyLevel * std::clamp(2.0f - 2.0f * s.m_fBalance, 0.0f, 1.0f),
        s.m_fEarlyWidth);
    set(m_LateSame, m_LateCross, s.m_fLateLevel * std::clamp(2.0f * s.m_fBalance, 0.0f, 1.0f), s.m_fLateWidth);
}

void CVelvetVerb::Reset()
{
    m_Early.Reset();
    m_Late.Reset();
    for (CGlide* p : { &m_IntoLate, &m_EarlySame, &m_EarlyCross, &m_LateSame, &m_LateCross })
        p->Jump();
}

void CVelvetVerb::Process(const float* const (&apIn)[2], float* const (&apOut)[2], long lFrames)
{
    const TRamp intoLate = m_IntoLate.Next(lFrames);
    const TRamp earlySame = m_EarlySame.Next(lFrames), earlyCross = m_EarlyCross.Next(lFrames),
                lateSame = m_LateSame.Next(lFrames), lateCross = m_LateCross.Next(lFrames);
    float aaEarly[2][kMaxFrames], aaLate[2][kMaxFrames];
    m_Early.Process(apIn, { aaEarly[0], aaEarly[1] }, lFrames);
    for (long c = 0; c < 2; ++c) {
        std::copy_n(apIn[c], lFrames, aaLate[c]);
        intoLate.Add(aaEarly[c], aaLate[c], lFrames);
    }
    m_Late.Process({ aaLate[0], aaLate[1] }, { aaLate[0], aaLate[1] }, lFrames);
    const bool bMoves = earlySame.Moves() || earlyCross.Moves() || lateSame.Moves() || lateCross.Moves();
    for (long c = 0; c < 2; ++c) {
        if (bMoves) {
            // Scale overwrites the output and the other three add to it, so it must come first.
            earlySame.Scale(aaEarly[c], apOut[c], lFrames);
            earlyCross.Add(aaEarly[1 - c], apOut[c], lFrames);
            lateSame.Add(aaLate[c], apOut[c], lFrames);
            lateCross.Add(aaLate[1 - c], apOut[c], lFrames);
            continue;
        }
        for (long i = 0; i < lFrames; ++i) // the same in one go
            apOut[c][i] = earlySame.m_fTo * aaEarly[c][i] + earlyCross.m_fTo * aaEarly[1 - c][i] +
                          lateSame.m_fTo * aaLate[c][i] + lateCross.m_fTo * aaLate[1 - c][i];
    }
}
}

// What each parameter sets in the sound. Parameters are known by their index, which stored settings and automation
// hold.
#include "dsp/Units.h"
#include "instruments/monolith/Monolith.h"
#include <cmath>

void CMonolith::Coefficients(long i, float f)
{
    if (SetRoute(i, f) || SetMorphPoint(i, f) || SetFreeEnv(i, f) || SetMorphEnv(i, f))
        Backplane().SoftenModulation();
    else
        SetGlobal(i, f) || SetLfo(i, f) || SetStringAndObjects(i, f) || SetTone(i, f) || SetMorphPad(i, f) ||
            SetDelay(i, f);
}

bool CMonolith::SetGlobal(long i, float f)
{
    const long l = long(f);
    if (i >= 16 && i <= 22) { // who follows which MIDI controller
        using B = CMonolithBackplane;
        static constexpr long kControls[] = { B::kForVibrato, B::kForCtrlA,  B::kForCtrlB, B::kForEnv1,
                                              B::kForEnv2,    B::kForMorphX, B::kForMorphY };
        Backplane().SetControlNumber(kControls[i - 16], l);
        return true;
    }
    switch (i) {
    case 2: m_lPolyphony = std::clamp(l, 1L, m_lNumVoices); break;
    case 3: SetKybdMode(); break;
    case 4: Backplane().SetGlide(f); break;
    case 5: m_fTune = 0.01f * f; break;
    case 6: m_fUnisonDetune = 2.0f * f; break;
    case 7: SetBendRanges(f, m_fBendDownParam); break;
    case 8: SetBendRanges(m_fBendUpParam, f); break;
    case 9: Backplane().SetLevel(GainFromDb(f)); break;
    case 10: SetLimiterMode(l); break;
    case 11: m_fTranspose = f; break;
    case 12: SetBaseChannel(l); break;
    case 13: m_fChannelBendRange = f; break;
    case 14: Backplane().SetRenderMode(std::lround(f)); break;
    case 435: Backplane().SetStringAnimation(f != 0.0f); break;
    default: return false;
    }
    return true;
}

// ---- Modulation

bool CMonolith::SetRoute(long i, float f)
{
    struct TRoute
    {
        long m_lRouter, m_lOn, m_lTarget, m_lVia, m_lMin, m_lMax;
    };
    static constexpr TRoute kRoutes[] = {
        { 0, 124, 125, 0, 126, 0 },      { 1, 128, 129, 0, 130, 0 },      { 2, 141, 142, 143, 144, 145 },
        { 3, 146, 147, 148, 149, 150 },  { 4, 159, 160, 161, 162, 163 },  { 5, 164, 165, 166, 167, 168 },
        { 6, 182, 183, 0, 185, 0 },      { 7, 187, 188, 0, 190, 0 },      { 8, 200, 201, 0, 203, 0 },
        { 9, 205, 206, 0, 208, 0 },      { 10, 210, 211, 0, 212, 0 },     { 11, 213, 214, 0, 215, 0 },
        { 12, 0, 0, 0, 30, 31 },         { 13, 416, 417, 0, 418, 0 },     { 14, 420, 421, 0, 422, 0 },
        { 15, 424, 425, 0, 426, 0 },     { 16, 428, 429, 0, 430, 0 },     { 18, 222, 223, 224, 225, 226 },
        { 19, 227, 228, 229, 230, 231 }, { 21, 272, 273, 274, 275, 276 }, { 22, 277, 278, 279, 280, 281 },
        { 23, 0, 0, 382, 0, 0 },         { 24, 0, 0, 382, 0, 0 },
    };
    CMonolithBackplane& b = Backplane();
    bool bFound = false;
    for (TRoute const& route : kRoutes) {
        const long r = route.m_lRouter;
        if (i == route.m_lOn)
            b.SetRouterActive(r, f != 0.0f);
        else if (i == route.m_lTarget)
            b.SetRouterDest(r, long(f));
        else if (i == route.m_lVia)
            b.SetRouterVia(r, long(f));
        else if (i == route.m_lMin)
            b.SetRouterMin(r, f);
        else if (i == route.m_lMax)
            b.SetRouterMax(r, f);
        else
            continue;
        bFound = true;
    }
    if (bFound)
        return true;
    switch (i) {
    case 127: b.SetRouterSource(0, long(f)); return true;
    case 131: b.SetRouterSource(1, long(f)); return true;
    case 419: // controllers A and B: as they are, or as they were when the note began
    case 423:
    case 427:
    case 431: {
        const long r = 13 + (i - 419) / 4, lFirst = r < 15 ? 2 : 3;
        b.SetRouterSource(r, f != 0.0f ? lFirst + 5 : lFirst);
        return true;
    }
    default: return false;
    }
}

bool CMonolith::SetLfo(long i, float f)
{
    CMonolithBackplane& b = Backplane();
    if (i == 175 || i == 193) {
        b.SetLfoRate(i == 175 ? 3 : 4, f);
        return true;
    }
    // Vibrato has fewer parameters than the other two, which are alike
    static constexpr long kVibrato[] = { 133, 134, 0, 0, 137, 0, 139 };
    const bool bVibrato = i >= 28 && i <= 34;
    const long lLfo = bVibrato ? 0 : i >= 151 ? 2 : 1, lParam = bVibrato ? kVibrato[i - 28] : lLfo == 2 ? i - 18 : i;
    switch (lParam) {
    case 133: b.SetLfoWave(lLfo, f); break;
    case 134: SetSyncableLfoRate(i, lLfo, f); break;
    case 135: b.SetLfoRateModSource(lLfo, long(f)); break;
    case 136: b.SetLfoRateModAmount(lLfo, f); break;
    case 137: b.SetLfoPhaseRnd(lLfo, f); break;
    case 138: b.SetLfoDelay(lLfo, f); break;
    case 139: b.SetLfoCurve(lLfo, f); break;
    default: return false;
    }
    return true;
}

// ---- The string, what acts on it, and what it passes

// The values that morph, by point
bool CMonolith::SetMorphPoint(long i, float f)
{
    if (i < 444 || i > 578)
        return false;
    CMonolithBackplane& b = Backplane();
    const long lPoint = (i - 444) / 27, lValue = (i - 444) % 27, lObject = (lValue - 4) / 4;
    switch (lValue) {
    case 0: b.SetStiffness(f, lPoint); break;
    case 1: b.SetInnerLoss(f, lPoint); break;
    case 2: b.SetMediaLoss(f, lPoint); break;
    case 3: b.SetTensionMod(f, lPoint); break;
    case 4:
    case 8:
    case 12: b.SetExcitePos(lObject, f, lPoint); break;
    case 5:
    case 9:
    case 13: b.SetExciteStrength(lObject, f, lPoint); break;
    case 6:
    case 10:
    case 14: b.SetExciteTimbre(lObject, f, lPoint); break;
    case 7:
    case 11:
    case 15: b.SetExciteTweak1(lObject, f, lPoint); break;
    case 16:
    case 17: b.SetPickupPos(lValue - 16, f, lPoint); break;
    case 18: b.SetWaveShapeInScale(f, lPoint); break;
    case 19: b.SetWaveShapeVari(f, lPoint); break;
    case 20: b.SetFilterCutoff(f, lPoint); break;
    case 21: b.SetFilterResonance(f, lPoint); break;
    default: break;
    }
    return true;
}

bool CMonolith::SetStringAndObjects(long i, float f)
{
    CMonolithBackplane& b = Backplane();
    if (i >= 58 && i <= 84) {
        const long lObject = (i - 58) / 12;
        switch ((i - 58) % 12) {
        case 0: b.SetExciteUsed(lObject, f != 0.0f); break;
        case 1: b.SetExciteType(lObject, long(f)); break;
        case 2: b.SetExciteGateMode(lObject, long(f)); break;
        case 8: b.SetExciteVeloSens(lObject, f); break;
        default: break;
        }
        return true;
    }
    switch (i) {
    case 36: b.SetNumElements(long(f)); break;
    case 95: b.SetPickupLevel(1, f != 0.0f ? -1.0f : 1.0f); break;
    case 96:
        b.SetPickupPan(0, f);
        b.SetPickupPan(1, -f);
        break;
    case 97:
        b.SetKeyPan(0, f);
        b.SetKeyPan(1, f);
        break;
    case 98: b.SetPanAngle(0.5f * f); break;
    case 99: b.SetDiversity(f); break;
    case 579: b.UseLegacySurroundLevelMode(f != 0.0f); break;
    default: return false;
    }
    return true;
}

bool CMonolith::SetTone(long i, float f)
{
    CMonolithBackplane& b = Backplane();
    switch (i) {
    case 101: b.SetWaveShapeUsed(f != 0.0f); break;
    case 102: b.SetWaveShapeType(long(f)); break;
    case 107: b.SetFilterUsed(f != 0.0f); break;
    case 108: b.SetFilterType(long(f)); break;
    case 111: b.SetFilterKeyTrack(f); break;
    case 112: b.SetFilterVeloSens(f); break;
    case 116:
        b.SetEnvAttackSoft(0, f);
        SetKybdMode();
        break;
    case 117:
        b.SetEnvAttackHard(0, f);
        SetKybdMode();
        break;
    case 118: b.SetEnvDecay(0, f); break;
    case 119: b.SetEnvSustain(0, f); break;
    case 120: b.SetEnvRelease(0, f); break;
    default: return false;
    }
    return true;
}

// ---- Envelopes

bool CMonolith::SetFreeEnv(long i, float f)
{
    if (i < 221 || i > 319)
        return false;
    CMonolithBackplane& b = Backplane();
    const long lEnv = i >= 270, lParam = i - 50 * lEnv;
    if (lParam >= 244 && lParam <= 259) {
        const long lPoint = 1 + (lParam - 244) / 4;
        long lMode;
        float fTime;
        switch ((lParam - 244) % 4) {
        case 0:
            GetPolySyncTimeValAndMode(i, f, lMode, fTime);
            b.SetFreeEnvTime(lEnv, lPoint, fTime, lMode);
            break;
        case 1: b.SetFreeEnvCurve(lEnv, lPoint, f); break;
        case 2: b.SetFreeEnvVari(lEnv, lPoint, f); break;
        case 3: b.SetFreeEnvLevel(lEnv, lPoint, f); break;
        }
        return true;
    }
    switch (lParam) {
    case 221: b.SetFreeEnvRunMode(lEnv, long(f)); break;
    case 232: b.SetFreeEnvRecordEnable(lEnv, f != 0.0f); break;
    case 234: b.SetFreeEnvRecordTriggerMode(lEnv, long(f)); break;
    case 243: b.SetFreeEnvLevel(lEnv, 0, f); break;
    case 260: b.SetFreeEnvSustainMode(lEnv, long(f)); break;
    case 261: b.SetFreeEnvSustainPoint(lEnv, long(f)); break;
    case 262: b.SetFreeEnvVariModSource(lEnv, long(f)); break;
    case 263: b.SetFreeEnvVariModAmount(lEnv, f); break;
    case 264: b.SetFreeEnvLoopPoint(lEnv, long(f)); break;
    case 265: b.SetFreeEnvTimeScale(lEnv, 0.01f * f); break;
    case 268: b.SetFreeEnvAttackVeloSens(lEnv, f); break;
    case 269: b.SetFreeEnvLevelVeloSens(lEnv, f); break;
    default: break;
    }
    return true;
}

bool CMonolith::SetMorphPad(long i, float f)
{
    switch (i) {
    case 321: Backplane().SelectMorphPoint(long(f)); break;
    case 323: Backplane().SetMorphX(f); break;
    case 324: Backplane().SetMorphY(f); break;
    case 384: Backplane().SetMorphScan(f); break;
    default: return false;
    }
    return true;
}

bool CMonolith::SetMorphEnv(long i, float f)
{
    CMonolithBackplane& b = Backplane();
    if (i >= 352 && i <= 377) {
        const long lPoint = (i - 351) / 3;
        long lMode;
        float fTime;
        switch ((i - 351) % 3) {
        case 0:
            GetPolySyncTimeValAndMode(i, f, lMode, fTime);
            b.SetMorphEnvTime(lPoint, fTime, lMode);
            break;
        case 1: b.SetMorphEnvLevelX(lPoint, f); break;
        case 2: b.SetMorphEnvLevelY(lPoint, f); break;
        }
        return true;
    }
    switch (i) {
    case 335: b.SetMorphEnvRunMode(long(f)); break;
    case 336: b.SetMorphEnvSelectedPoint(long(f)); break;
    case 337: b.SetFreeEnvRecordEnable(-1, f != 0.0f); break;
    case 338: b.SetFreeEnvRecordTriggerMode(-1, long(f)); break;
    case 378: b.SetMorphEnvSustainMode(long(f)); break;
    case 379: b.SetMorphEnvSustainPoint(long(f)); break;
    case 380: b.SetMorphEnvLoopPoint(long(f)); break;
    case 381: b.SetMorphEnvDepth(0.01f * f); break;
    case 383: b.SetMorphEnvDepthModAmount(f); break;
    case 385: b.SetMorphEnvTimeScale(0.01f * f); break;
    case 388: // below 0 the transitions are curved, above it what was recorded comes out more
        b.SetMorphEnvCurve(-1, std::min(f, 0.0f));
        b.SetMorphEnvVari(-1, std::max(f, 0.0f) - 1.0f);
        break;
    default: return false;
    }
    return true;
}

// ---- Delay

bool CMonolith::SetDelay(long i, float f)
{
    CMonolithBackplane& b = Backplane();
    switch (i) {
    case 402: b.SetDelayUsed(f != 0.0f); break;
    case 403: b.SetDelayLevel(0.01f * f); break;
    case 405: {
        long lMode;
        float fTime;
        GetPolySyncTimeValAndMode(i, f, lMode, fTime);
        b.SetDelayTimeBase(fTime, lMode);
        break;
    }
    case 406: b.SetDelayInputBalance(f); break;
    case 407:
        m_fSpread = std::pow(0.9f, f);
        DelayTimeCoeffs();
        break;
    case 408:
        m_fSideGroove = 0.01f * f;
        DelayTimeCoeffs();
        break;
    case 409:
        for (long c = 0; c < (m_lNumOutputs > 2 ? 4 : 2); ++c)
            b.SetDelayFeedback(c, c, 0.01f * f);
        break;
    case 410:
        m_fCrossfeed = 0.01f * f;
        DelayCrossfeedCoeffs(false);
        break;
    case 411: b.SetDelayFeedbackLPFreq(f); break;
    case 412: b.SetDelayFeedbackHPFreq(f); break;
    case 413: b.SetDelayStereoBase(f); break;
    case 414:
        m_fDepthGroove = 0.01f * f;
        DelayTimeCoeffs();
        break;
    case 438:
        m_lCrossfeedMode = long(f);
        DelayCrossfeedCoeffs(true);
        break;
    default: return false;
    }
    return true;
}

// The filters and curves of the preamp's models
#include "effects/amps/DIBox.h"
#include "effects/amps/PreAmp.h"
#include "framework/Interpolator.h"

inline namespace vxdsp {

// Interpolates eleven values over the tweak knob
static float Tweak(float fKnob, const float (&values)[11])
{
    // The tables below hold one value for each tenth of the knob, so 0.5 stands at the sixth
    // entry. The array type refuses a list of more than eleven values, but a shorter one compiles
    // and its last places become 0, so count the values when you change a table.
    static constexpr float kKnob[] = { 0.0f, 0.1f, 0.2f, 0.3f, 0.4f, 0.5f, 0.6f, 0.7f, 0.8f, 0.9f, 1.0f };
    return CInterpolator::GetInterpolatedValue(kKnob, values, 11, fKnob);
}

// Writes the stages that the model and its switches use and leaves the others as they came, so v
// has to arrive with fresh defaults or the stages of another model stay in it. The same goes for
// m_iGainStage and for m_bTube, which is cleared here but not set. No model writes m_aPost[0]. An
// unknown model answers false with v untouched.
bool CPreAmp::Voice(TVoicing& v) const
{
    TChainStage *const pPre = v.m_aPre, *const pPost = v.m_aPost;
    const float fBright = m_aParams[kBright], fLow = m_aParams[kExtraLow], fTweak = m_aParams[kTweak];
    const bool bHigh = m_aParams[kExtraHigh] > 0.0f;
    switch (long(m_aParams[kModel])) {
    case kPlain:
        pPre[0] = MakeStage(eBQPeak, 1000, 0.71f);
        v.m_bTube = false;
        break;
    case kBass400Ch1:
        pPre[0] = MakeStage(eBQHighPass1, 10);
        pPre[1] = MakeStage(eBQLowShelf2, 134, 0.5f, -18);
        pPre[2] = MakeStage(eBQPeak, 5400, 0.48f, 4, -25);
        if (fBright > 0.0f)
            pPre[3] = MakeStage(eBQHighShelf2, 3750, 0.5f, 20);
        pPost[1] = MakeStage(eBQPeak, 850, 0.71f, -1.5f, 20);
        if (fLow > 0.0f)
            pPost[2] = MakeStage(eBQPeak, 250, 0.2f, 4.5f);
        break;
    case kBass400Ch2:
        pPre[0] = MakeStage(eBQHighPass1, 10);
        pPre[1] = MakeStage(eBQLowShelf2, 49.5f, 0.5f, -18);
        pPre[2] = MakeStage(eBQPeak, 5700, 0.467f, 7, -25);
        // Unlike in channel 1, this stage is in use in both positions: off cuts 8.5 dB with a
        // shelf at 6300 Hz, on lifts 11 dB with one at 2450 Hz.
        pPre[3] =
            fBright == 0.0f ? MakeStage(eBQHighShelf2, 6300, 0.5f, -8.5f) : MakeStage(eBQHighShelf2, 2450, 0.5f, 11);
        pPost[1] = MakeStage(eBQPeak, 850, 0.71f, -1.5f, 20);
        if (fLow > 0.0f)
            pPost[2] = MakeStage(eBQPeak, 250, 0.2f, 4.5f);
        break;
    case kSvtCh1:
        pPre[0] = MakeStage(eBQHighPass, 114, 0.35f);
        pPre[1] = MakeStage(eBQPeak, 305, 0.2f, 1.5f);
        pPre[2] = MakeStage(eBQHighShelf2, 12000, 0.5f, -1.5f, -25);
        if (fBright > 0.0f)
            pPre[3] = MakeStage(eBQLowShelf2, 670, 0.5f, -10, 3);
        if (bHigh)
            pPre[4] = MakeStage(eBQHighShelf2, 2350, 0.5f, 28);
        // The low switch is compared exactly: 1 scoops out 540 Hz by 21.5 dB, -1 adds the high
        // pass at 200 Hz below, and anything else, 0.9 too, adds neither.
        if (fLow == 1.0f) {
            pPre[5] = MakeStage(eBQPeak, 540, 2.8f, -21.5f);
            pPre[6] = MakeStage(eBQLowShelf2, 130, 0.5f, -2.5f);
        }
        if (fLow == -1.0f)
            pPre[7] = MakeStage(eBQHighPass1, 200);
        pPost[1] = MakeStage(eBQPeak, 500, 0.71f, 0, 20);
        break;
    case kSvtCh2:
        pPre[0] = MakeStage(eBQHighPass, 250, 0.48f);
        pPre[1] = MakeStage(eBQHighShelf2, 2000, 0.5f, -2, -25);
        if (fBright > 0.0f)
            pPre[2] = MakeStage(eBQPeak, 75, 0.2f, -10);
        if (bHigh) {
            pPre[3] = MakeStage(eBQHighShelf2, 1220, 0.5f, 16);
            pPre[4] = MakeStage(eBQPeak, 200, 0.33f, -1);
        }
        // Position -1 of the low switch has no stage in this model and gives the same voicing as
        // 0.
        if (fLow == 1.0f)
            pPre[5] = MakeStage(eBQLowShelf2, 46, 0.5f, 24, -8);
        pPost[1] = MakeStage(eBQPeak, 500, 0.71f, 0, 20);
        break;
    case kSvtIIPro: {
        // Half the sampling rate, 24000 Hz at 48 kHz, keeps the low pass below out of the way.
        const float fOpen = 0.5f * m_pProcData.m_fFs;
        pPre[0] = MakeStage(eBQHighPass1, 20);
        pPre[1] = MakeStage(eBQHighShelf2, 11000, 0.5f, -3, -25);
        // The bright peak depends on the low switch: 7 dB at 2500 Hz with it at 0, 9 dB at 5000 Hz
        // in any other position.
        if (fBright > 0.0f)
            pPre[2] = fLow == 0.0f ? MakeStage(eBQPeak, 2500, 0.31f, 7) : MakeStage(eBQPeak, 5000, 0.27f, 9);
        if (bHigh) {
            pPre[3] = MakeStage(eBQHighShelf2, 2800, 0.5f, 9);
            pPre[4] = MakeStage(eBQPeak, 300, 0.37f, -0.5f);
        }
        if (fLow == 1.0f) {
            pPre[5] = MakeStage(eBQLowShelf2, 100, 0.71f, 1.5f, 2);
            pPre[6] = MakeStage(eBQPeak, 500, 1.4f, -12.5f);
        }
        if (fTweak > 0.0f) {
            // With the knob at 0.5 the peak is 7.5 dB at 1720 Hz with a Q of 0.16.
            pPre[7] =
                MakeStage(eBQPeak, Tweak(fTweak, { 3000, 2800, 2500, 2200, 2000, 1720, 1340, 1120, 900, 760, 760 }),
                          Tweak(fTweak, { 0.11f, 0.11f, 0.11f, 0.11f, 0.13f, 0.16f, 0.2f, 0.24f, 0.28f, 0.31f, 0.31f }),
                          Tweak(fTweak, { 0, 1.5f, 3, 4.5f, 6, 7.5f, 10, 11.5f, 13.5f, 14, 14.5f }));
            // Up to 0.7 the corner stays at half the sampling rate; then it goes to 22000, 10000
            // and 5000 Hz at 0.8, 0.9 and 1.
            pPost[2] = MakeStage(eBQLowPass1, Tweak(fTweak, { fOpen, fOpen, fOpen, fOpen, fOpen, fOpen, fOpen, fOpen,
                                                              22000, 10000, 5000 }));
        }
        pPost[1] = MakeStage(eBQPeak, 500, 0.71f, 0, 20);
        break;
    }
    case kU5:
        VoiceDIBox(long(m_aParams[kTone]), m_aParams[kHFDamp] > 0.0f, v.m_aPre);
        // VoiceDIBox() lays out the stages here, so the gain belongs on the box's own gain stage,
        // the one that CBassAmp2DIFX uses too.
        v.m_iGainStage = kDIBoxGainStage;
        v.m_bTube = false;
        break;
    case kEden:
        pPre[0] = MakeStage(eBQHighPass, 25, 0.98f);
        pPre[1] = MakeStage(eBQHighShelf2, 6000, 0.5f, -20, -25);
        // Set at knob 0 too, where the peak is 0 dB. At 0.5 it cuts 15.5 dB at 265 Hz with a Q of
        // 0.88.
        pPost[1] =
            MakeStage(eBQPeak, Tweak(fTweak, { 340, 340, 300, 280, 270, 265, 265, 270, 270, 270, 280 }),
                      Tweak(fTweak, { 0.11f, 0.16f, 0.27f, 0.39f, 0.71f, 0.88f, 1.1f, 1.4f, 1.8f, 2.3f, 2.6f }),
                      Tweak(fTweak, { 0, -2.5f, -6.5f, -9.5f, -13, -15.5f, -17.5f, -21, -23.5f, -27.5f, -28.5f }), 25);
        if (fTweak > 0.0f)
            pPost[2] =
                MakeStage(eBQLowShelf2, 40, 0.45f, Tweak(fTweak, { 0, -1, -1, -1, -1, -1, -1, -1.5f, -2, -4, -4 }),
                          Tweak(fTweak, { 0, 2, 4.5f, 6, 7, 8, 8.5f, 10, 11, 13, 13 }));
        break;
    case kGK200MB:
        pPre[0] = MakeStage(eBQHighPass1, 25);
        pPre[1] = MakeStage(eBQPeak, 67, 0.3f, 12);
        pPre[2] = MakeStage(eBQPeak, 3250, 0.43f, 13);
        pPre[3] = MakeStage(eBQLowPass1, 20000);
        // The bright switch has to be exactly 1 here, while kSvtIIPro, for one, takes anything
        // above 0.
        if (fBright == 1.0f) {
            pPre[4] = MakeStage(eBQHighShelf2, 1340, 0.5f, 20.5f);
            pPre[5] = MakeStage(eBQPeak, 180, 0.41f, -1);
        }
        if (fLow == 1.0f) {
            pPre[6] = MakeStage(eBQLowShelf2, 25, 0.5f, -4, 4.5f);
            pPre[7] = MakeStage(eBQPeak, 550, 0.98f, -14.5f);
        }
        v.m_bTube = false;
        break;
    default: return false;
    }
    return true;
}
}

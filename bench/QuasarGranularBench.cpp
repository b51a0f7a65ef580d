// Quasar's granular element: notes of a sampler, and clouds
#include "EngineTiming.h"
#include "quasar/audio/engine/SamplePreset.h"
#include <cstdio>

int main()
{
    const struct
    {
        char const* m_pWhat;
        int m_iMode;
        float m_fDensity, m_fTaps;
        bool m_bStereo;
    } aCases[] = {
        { "18 notes of a sampler, mono", 1, 0.0f, 0.0f, false },
        { "18 notes of a sampler, stereo", 1, 0.0f, 0.0f, true },
        { "18 clouds of 5 grains", 0, 0.4f, 0.0f, false },
        { "18 clouds of 5 grains, stereo", 0, 0.4f, 0.0f, true },
        { "18 clouds of 10 times 8 grains", 0, 1.0f, 1.0f, false },
    };
    for (auto const& c : aCases) {
        // A new rig for each case, so that no notes or settings of the previous one remain.
        SampleRig rig;
        rig.m_Preset.Set(kNmVoices, 32);
        rig.m_Preset.Set(kF1On, 0);
        rig.m_Preset.Set(kAStereo, c.m_bStereo);
        rig.m_Preset.SetMode(0, c.m_iMode);
        rig.m_Preset.Set(kAGrDens, c.m_fDensity);
        rig.m_Preset.Set(kAGrTaps, c.m_fTaps);
        // Has to be measured before the notes start. It is printed beside the total, not
        // subtracted from it, so the difference of both numbers is what the 18 notes cost.
        const double dSilent = NanosecondsAFrame(rig);
        // Keys 48 to 65, which the 32 voices set above can hold at once.
        for (int i = 0; i < 18; ++i)
            rig.NoteOn(48 + i);
        std::printf("%-32s %7.1f ns a frame, of which %.1f in silence\n", c.m_pWhat, NanosecondsAFrame(rig), dSilent);
    }
}

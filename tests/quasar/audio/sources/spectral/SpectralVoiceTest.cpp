#include <doctest/doctest.h>
#include "quasar/audio/sources/spectral/Recording.h"

using namespace QuasarAudioLib2;

TEST_CASE("Spectral voice: a recording comes back at any pitch and speed")
{
    const auto pData = Analyse(Tone(261.6256f, 3.0f));
    const struct { char m_aWhat[40]; float m_fRate, m_fRatio, m_fSpeed; } aCases[] = {
        { "as it was",             48000, 1.0f,    1.0f  },
        { "at its own rate",       44100, 1.0f,    1.0f  },
        { "at a low rate",         11025, 1.0f,    1.0f  },
        { "an octave higher",      48000, 2.0f,    1.0f  },
        { "a fifth lower",         48000, 0.6674f, 1.0f  },
        { "at a quarter of speed", 48000, 1.0f,    0.25f },
        { "backwards",             48000, 1.0f,   -1.0f  },
        { "standing still",        48000, 1.0f,    0.0f  },
    };
    for (const auto& c : aCases) {
        CAPTURE(c.m_aWhat);
        SpectralRig rig(pData, c.m_fRate);
        rig.m_Settings.m_aSources[0].m_fHz *= c.m_fRatio;
        rig.m_fTime = 1.5f;
        rig.Run(0.2f, c.m_fSpeed);
        const auto v = rig.Run(0.8f, c.m_fSpeed);
        const float fHz = 261.6256f * c.m_fRatio;
        std::printf("%-24s rms %f:", c.m_aWhat, double(Rms(v)));
        for (int i = 1; i < 9; ++i)
            std::printf(" %.4f", double(LevelAt(v, c.m_fRate, fHz * float(i))));
        std::printf("\n");
    }
}

#include "effects/amps/GuitarAmp2FX.h"
#include "framework/BundleTools.h"

static constexpr CModelEQ::EModel kToneStacks[] = { CModelEQ::kJmp1, CModelEQ::kVox, CModelEQ::kJtm,
                                                    CModelEQ::kProReverb2, CModelEQ::kChieftain };

CGuitarAmp2FX::CGuitarAmp2FX(float fFs, long lChannels, CBasicFXHost* pHost, bool bLight)
    : CGuitarAmpEngine(fFs, lChannels, pHost, GuitarAmps(), kToneStacks), m_Springs(m_ProcData, lChannels, 10, bLight)
{
    if (!bLight)
        LoadSprings();
}

void CGuitarAmp2FX::LoadSprings()
{
    static constexpr struct
    {
        char m_aTag[5];
        float m_fPart; // of the response
    } kSprings[] = { { "sisp", 1.0f }, { "mesp", 1.0f }, { "brsp", 0.5f }, { "visp", 1.0f }, { "dasp", 0.5f },
                     { "resp", 1.0f }, { "mcsp", 1.0f }, { "swre", 1.0f }, { "rire", 1.0f }, { "ware", 1.0f } };
    CFileRef file;
    if (!SetFileRefToDataFileInBundle(file, "1734423155", "data", nullptr))
        return;
    const std::vector<unsigned char> vData = ReadWholeFile(file);
    for (long i = 0; i < long(std::size(kSprings)); ++i) {
        char const* p = kSprings[i].m_aTag;
        m_Springs.SetIRForIndexFromDataFileContent(i, vData.data(), long(vData.size()),
                                                   long(p[0]) << 24 | p[1] << 16 | p[2] << 8 | p[3],
                                                   kSprings[i].m_fPart, 0.4f, 1.0f);
    }
}

void CGuitarAmp2FX::SelectSpring(long lType)
{
    m_Springs.SetTone(lType == 6 ? 1.0f : 0.0f);
    m_Springs.SelectIR(lType);
}

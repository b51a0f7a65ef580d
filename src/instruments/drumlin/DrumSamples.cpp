/*
 * Loads the built-in drum sounds once, in the constructor: each AIFF resource of the bundle is
 * read whole into memory and becomes an entry, while one that can't be found, opened or read, or
 * that has more than two channels, is passed over.
 */
#include "instruments/drumlin/DrumSamples.h"
#include "framework/BundleTools.h"
#include "platform/AudioFileIO.h"

inline namespace vxdsp {

namespace {
struct TResource
{
    char const *m_pFile, *m_pName;
};
} // namespace
static constexpr TResource kResources[] = { { "Sustained Cymbal", "Sustained Cymbal" }, { "Clap", "Clap" } };

CDS1SampleROM::CDS1SampleROM()
{
    for (TResource const& resource : kResources) {
        TSampleShareData sample;
        if (!SetFileRefToDataFileInBundle(sample.m_File, resource.m_pFile, "aif", nullptr))
            continue;
        CAudioFileIO file;
        if (file.Open(sample.m_File, 0) != 0 || file.GetNumFrames() < 1 || file.GetNumChannels() < 1 ||
            file.GetNumChannels() > 2)
            continue;
        const auto pSamples = std::make_shared<std::vector<float>>(size_t(file.GetNumFrames() * file.GetNumChannels()));
        if (file.Read(pSamples->data(), 0, file.GetNumFrames()) != 0)
            continue;
        sample.m_pSamples = pSamples->data();
        sample.m_fSampleRate = float(file.GetSampleRate());
        sample.m_iChannels = int(file.GetNumChannels());
        sample.m_lFrames = file.GetNumFrames();
        sample.m_pOwner = pSamples;
        // Entries follow the order of kResources without gaps: if the cymbal fails to load, the
        // clap is entry 0.
        m_vEntries.push_back({ std::move(sample), resource.m_pName });
    }
}
}

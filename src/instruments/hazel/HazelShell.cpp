/*
 * Wraps a minimal synth in a plug-in shell: MakeSynth hands out a synth that adds no sound code to
 * the template and, in its constructor, just switches on features that the template shares.
 */
#include "synth/template/SynthTemplateShell.h"

inline namespace vxdsp {

namespace {
// Plain sines, to try out what all instruments share
class CHazel final : public CSynthTemplate
{
public:
    CHazel(float fFs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames, long lVoices)
        : CSynthTemplate(fFs, lOutputs, pHost, lMaxFrames, lVoices)
    {
        m_fDetuneKeyScaling = 0.5f; // low notes spread wider
        m_bRoundRobin = m_bUnisonDetuneComp = m_bUnisonLevelComp = true;
    }
};

class CHazelShell final : public CSynthTemplateShell
{
public:
    CHazelShell() : CSynthTemplateShell("Hazel", EPlugInID(359)) { m_pWhat = "synth of plain sine tones"; }

private:
    std::unique_ptr<CSynthTemplate> MakeSynth() override
    {
        // The shell passes itself as the host, with 512 as the most frames and 32 voices.
        return std::make_unique<CHazel>(GetSampleRate(), NumOutputChannels(), this, 512, 32);
    }
};
} // namespace
}

CPlugInShell* NewInstanceCHazelShell() { return new CHazelShell; }

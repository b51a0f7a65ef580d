/*
 * Gives zone tests a preset on a bare shell, with sounds made in memory instead of read from
 * files. The shell answers from plain fields, so a test can set the tempo, host or project folder
 * before the preset asks. The constructor hands each source its managers, after which a test edits
 * through the arrow operator or reaches a zone directly.
 */
#pragma once
#include "quasar/EmptyShell.h"
#include "quasar/audio/zones/ZoneStartManagers.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/zones/QuasarZone.h"

using namespace QuasarSharedLib2;
using QuasarAudioLib2::AudioFile;

// A new preset whose zones can have sounds
struct ZoneRig
{
    struct Shell : EmptyShell
    {
        CHost* getHost() override { return m_pHost; }
        float getBPM() override { return m_fBPM; }
        long getPlugInSubID() override { return m_lPlugIn; }
        AudioAssetManager* getAudioAssetManager() override { return &m_Assets; }
        std::string projectDirectory(QuasarProjDirType eType) const override
        {
            // With a folder "/p", type 2 gives "/p/2"; with none the answer is empty, not "/2".
            return m_sProject.empty() ? "" : m_sProject + "/" + std::to_string(int(eType));
        }
        void showAlert(char const* pMessage, bool) const override { m_sAlert = pMessage; }

        CHost* m_pHost = nullptr;
        float m_fBPM = 0.0f;
        long m_lPlugIn = 0;
        AudioAssetManager m_Assets;
        std::string m_sProject; // its folder
        mutable std::string m_sAlert;
    };

    ZoneRig()
    {
        for (int s = 0; s < kQuasarSources; ++s) {
            m_p->roundRobinManagers[s] = std::make_shared<KARoundRobinManager>();
            m_p->keyswitchManagers[s] = std::make_shared<KAKeyswitchManager>(m_p.get(), s);
            m_p->controllerManagers[s] = std::make_shared<KAControllerManager>(m_p.get());
        }
    }
    QuasarPreset* operator->() { return m_p.get(); }
    // Dereferences what is found at once, so the zone has to exist.
    QuasarZone& zone(int iSource, int iZone) { return *findZone(*m_p, iSource, iZone); }

    void setSample(int iSource, int iZone, int iFrames, float fRate, int iLoopStart = 0, int iLoopEnd = 0)
    {
        const AudioAssetRef asset = m_Shell.m_Assets.newAudioAsset(kAssetSample);
        // One channel of a constant level; the loop points go in after the frames, and both are 0
        // unless given.
        const std::vector<short> vFrames(size_t(iFrames), 1000);
        short const* pFrames = vFrames.data();
        asset->getSample()->assign(&pFrames, 1, iFrames, fRate, 0.0f, false);
        asset->getSample()->setLoopStartSample(iLoopStart);
        asset->getSample()->setLoopEndSample(iLoopEnd);
        m_p->setAudioAsset(iSource, iZone, asset);
    }

    Shell m_Shell;
    // Declared after the shell because it is given its address: members are destroyed in reverse,
    // so the preset goes first.
    std::unique_ptr<QuasarPreset> m_p = std::make_unique<QuasarPreset>(&m_Shell);
};

inline std::vector<double> timesOf(WarpPoints const& points)
{
    std::vector<double> v;
    for (int i = 0; i < points.getNumPoints(); ++i)
        v.push_back(points.getX(i));
    return v;
}

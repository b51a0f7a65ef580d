#pragma once
#include "effects/reverb/convolution/ConvolverBank.h"
#include "effects/reverb/convolution/ResponseOverview.h"
#include "effects/reverb/convolution/ResponseSettings.h"
#include "platform/FileRef.h"
#include "platform/HandOver.h"
#include "platform/ObjectHandOver.h"
#include "platform/Worker.h"
#include <optional>

inline namespace vxdsp {

// Reads or synthesizes responses on a thread of its own and hands them over ready to be played
class CResponseLoader
{
public:
    CResponseLoader(TReverbSpeakers speakers, float fFs);

    // Any thread. Makes a new response only if settings have changed.
    template <class F> void Update(F&& getSettings)
    {
        m_Change.Run([&] {
            const TResponseSettings settings = getSettings();
            if (m_Newest == settings)
                return;
            m_Newest = settings;
            m_Settings.Publish(settings);
            m_Worker.Request();
        });
    }
    bool IsReady() const { return m_Worker.IsIdle(); }
    void SetStep(long lFrames) { m_lStep = lFrames; } // for the banks to come: see CConvolverBank::Reset
    float Progress() const { return m_fProgress; }    // 0 to 1 while it works, else 0
    long Length() const { return m_lLength; }         // of the newest response, in frames at fFs

    // The main thread. A bounce's thread calls SetFile, too.
    uint32_t SetFile(CFileRef const& file); // for recorded responses: answers its number, for the settings
    struct TNews                            // of the last response
    {
        bool m_bFailed = false, m_bTooLong = false; // m_bTooLong: for the memory
        bool m_bDamaged = false;                    // plays as far as the file can be read
        long m_lFrames = 0;                         // at fFs
        std::string m_sKind;
        float m_fSeconds = 0.0f;
        bool m_bPerSource = false, m_bSoundField = false;
    };
    bool TakeNews(TNews& news);
    CResponseOverview const& Overview() const { return m_Overview; }
    void DeleteReturned() { m_Banks.DeleteReturned(); }

    // The audio thread
    using TBank = std::unique_ptr<CConvolverBank>;
    TObjectHandOver<TBank>& Banks() { return m_Banks; }
    void WaitOffline() const { m_Worker.WaitOffline(); }

private:
    void Load();
    TResponse Make(TResponseSettings const& settings, float fFs);
    std::unique_ptr<CConvolverBank> MakeBank(TResponseSettings const& settings, TNews& news);

    const TReverbSpeakers m_Speakers;
    const float m_fFs;
    CRecompute m_Change; // guards m_Newest
    std::optional<TResponseSettings> m_Newest;
    THandOver<TResponseSettings> m_Settings;
    TObjectHandOver<TBank> m_Banks;
    CResponseOverview m_Overview;
    TShared<float> m_fProgress{ 0.0f };
    TShared<long> m_lStep{ 0 }, m_lLength{ 0 };
    std::mutex m_Mutex; // guards the rest
    CFileRef m_File;
    uint32_t m_uFile = 0;
    TNews m_News;
    bool m_bNews = false;

    CWorker m_Worker; // last: it ends first
};
}

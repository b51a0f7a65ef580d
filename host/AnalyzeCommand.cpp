#include "Arguments.h"
#include "Commands.h"
#include "Errors.h"
#include "Progress.h"
#include "analysis/notes/NoteFinderService.h"
#include "analysis/pitch/PitchServices.h"
#include "analysis/transients/TransientService.h"
#include "platform/AudioFileIO.h"
#include "platform/Collections.h"
#include "platform/FileRef.h"
#include "platform/Progress.h"
#include <cmath>
#include <cstdio>
#include <future>

// Runs an analysis beside this thread, which shows what it reports
template <class F> static auto WithProgress(F&& analyse)
{
    CProgress progress;
    auto result = std::async(std::launch::async, analyse);
    while (result.wait_for(std::chrono::milliseconds(50)) != std::future_status::ready)
        for (const TProgressIndicator& indicator : OpenProgressIndicators())
            progress.Show(double(indicator.m_fValue));
    return result.get();
}

// A result as rows of named numbers, for people or for programs
class CReport
{
public:
    CReport(bool bJson, std::vector<char const*> vNames) : m_bJson(bJson), m_vNames(std::move(vNames)) {}

    void Add(std::vector<double> const& vValues)
    {
        m_sText += m_bJson ? (m_sText.empty() ? "{" : ",\n {") : "";
        for (size_t i = 0; i < vValues.size(); ++i) {
            char acNumber[32];
            std::snprintf(acNumber, sizeof acNumber, m_bJson ? "%.9g" : "%12.4f", vValues[i]);
            const std::string sNumber = m_bJson && !std::isfinite(vValues[i]) ? "null" : acNumber;
            m_sText += m_bJson ? std::string(i ? "," : "") + "\"" + m_vNames[i] + "\":" + sNumber : sNumber;
        }
        m_sText += m_bJson ? "}" : "\n";
    }
    void Print() const
    {
        if (m_bJson) {
            std::printf("[%s]\n", m_sText.c_str());
            return;
        }
        for (char const* pName : m_vNames)
            std::printf("%12s", pName);
        std::printf("\n%s", m_sText.c_str());
    }

private:
    bool m_bJson;
    std::vector<char const*> m_vNames;
    std::string m_sText;
};

struct TSoundFile
{
    explicit TSoundFile(const std::string& sPath) : m_Ref(sPath.c_str())
    {
        const CAudioFileIO io(m_Ref, 0);
        if (!io.IsOpen() || io.GetNumFrames() < 1)
            throw TFailure("can't read any sound from '" + sPath + "'");
        m_dFs = double(io.GetSampleRate());
    }
    CFileRef m_Ref;
    double m_dFs;
};

static std::unique_ptr<VXDSPTransientService> FindTransients(const TSoundFile& file)
{
    return WithProgress([&] {
        auto pService = std::make_unique<VXDSPTransientService>(float(file.m_dFs), 16, 2.0f, 5000.0f, true, false);
        const auto pTitle = KolxAdopt(KolxStringCreate("Transients"));
        pService->TransientsFromFile(file.m_Ref, 0, 0, pTitle.Get(), nullptr, nullptr);
        return pService;
    });
}

static void AnalyzeTempo(const TSoundFile& file, bool bJson)
{
    float fConfidence = 0.0f;
    const float fBPM = FindTransients(file)->GetMostConfidentBPM(fConfidence);
    if (bJson)
        std::printf("{\"tempo\":%s}\n", fBPM > 0.0f ? NumberText(fBPM).c_str() : "null");
    else if (fBPM > 0.0f)
        std::printf("%.2f beats per minute\n", double(fBPM));
    else
        std::printf("no tempo found\n");
}

static void AnalyzeTransients(const TSoundFile& file, bool bJson)
{
    CReport report(bJson, { "time", "strength" });
    for (const CTransient& transient : FindTransients(file)->GetList())
        report.Add({ double(transient.m_llPosition) / file.m_dFs, double(transient.m_fStrength) });
    report.Print();
}

static void AnalyzePitch(const TSoundFile& file, bool bJson)
{
    float fReference = 440.0f;
    bool bFailed = false;
    const std::unique_ptr<CPliantPitchEvents> pEvents(WithProgress([&]() -> CPliantPitchEvents* {
        CAKFAnalysisResults results;
        bool bCancelled = false;
        VXDSPServiceAnalyzePitchForFile(bCancelled, file.m_Ref, false, &results, nullptr, false, true, nullptr, 0.0f,
                                        fReference);
        return results.m_pNoteChunk
                   ? CPliantPitchEvent::ConvertChunkToVector(*results.m_pNoteChunk, fReference, bFailed)
                   : nullptr;
    }));
    if (!pEvents)
        throw TFailure("the pitch can't be analysed");
    CReport report(bJson, { "time", "frequency", "confidence" });
    double dHz = 0.0;
    for (CPliantPitchEvent const* pEvent : *pEvents)
        if (pEvent->IsKind(CPliantPitchEvent::eKindPitch)) {
            const double dNote = double(pEvent->Value());
            dHz = dNote > 0.0 ? double(fReference) * std::exp2((dNote - 69.0) / 12.0) : 0.0;
        } else if (pEvent->IsKind(CPliantPitchEvent::eKindConfidence))
            report.Add({ double(pEvent->Position()) / file.m_dFs, dHz, std::max(0.0, double(pEvent->Value())) });
    report.Print();
    DeleteEvents(*pEvents);
}

static void AnalyzeNotes(const TSoundFile& file, bool bJson)
{
    VXDSPEvents events = WithProgress([&] {
        VXDSPNoteFinderService service(file.m_Ref, 1024);
        const unsigned long uProgress = VXAcquireProgressIndicator(nullptr, 0);
        VXDSPEvents found = service.compileEvents(uProgress);
        VXReleaseProgressIndicator(uProgress);
        return found;
    });
    std::sort(events.begin(), events.end(), [](VXDSPEvent const& a, VXDSPEvent const& b) {
        return std::pair(a.m_llPosition, a.m_u8Data1) < std::pair(b.m_llPosition, b.m_u8Data1);
    });
    CReport report(bJson, { "start", "length", "note", "velocity" });
    for (VXDSPEvent const& e : events)
        report.Add({ double(e.m_llPosition) / file.m_dFs, double(e.m_llLength) / file.m_dFs, double(e.m_u8Data1),
                     double(e.m_u8Data2) });
    report.Print();
}

static void Analyze(const std::vector<std::string>& vWords)
{
    static constexpr struct
    {
        char const* m_pName;
        void (*m_pfnRun)(const TSoundFile&, bool bJson);
    } kAnalyses[] = {
        { "tempo", AnalyzeTempo },
        { "transients", AnalyzeTransients },
        { "pitch", AnalyzePitch },
        { "notes", AnalyzeNotes },
    };
    const CArguments arguments(vWords, { "json" });
    if (arguments.Plain().size() != 2)
        throw TUsageError("analyze needs what to look for and a sound file: vxhost analyze tempo FILE.wav");
    std::string sKnown;
    for (const auto& analysis : kAnalyses) {
        if (arguments.Plain()[0] == analysis.m_pName)
            return analysis.m_pfnRun(TSoundFile(arguments.Plain()[1]), arguments.Has("json"));
        sKnown += (sKnown.empty() ? "" : ", ") + std::string(analysis.m_pName);
    }
    throw TUsageError("can't analyze '" + arguments.Plain()[0] + "'; there are " + sKnown);
}

const TCommand kAnalyzeCommand = { "analyze", "tempo|transients|pitch|notes FILE [--json]", Analyze };

#include "analysis/services/AutoLoop.h"
#include <cxxabi.h>
#include <dlfcn.h>
#include <elf.h>
#include <cstdlib>
#include <cstring>
#include <doctest/doctest.h>
#include <fstream>
#include <iterator>
#include <set>
#include <string>

// What the library exports, as it is written in C++
static std::set<std::string> ExportedNames()
{
    Dl_info info;
    REQUIRE(dladdr(reinterpret_cast<void*>(&ZAZA7AutoLoopLowRes), &info));
    std::ifstream file(info.dli_fname, std::ios::binary);
    const std::string s(std::istreambuf_iterator<char>(file), {});
    const auto At = [&](auto& to, size_t uOffset) { std::memcpy(&to, s.data() + uOffset, sizeof to); };
    const auto Section = [&](size_t u) {
        Elf64_Ehdr header;
        Elf64_Shdr section;
        At(header, 0);
        At(section, header.e_shoff + u * sizeof section);
        return section;
    };
    std::set<std::string> names;
    Elf64_Ehdr header;
    At(header, 0);
    for (size_t u = 0; u < header.e_shnum; ++u) {
        const Elf64_Shdr section = Section(u);
        if (section.sh_type != SHT_DYNSYM)
            continue;
        const char* const pTexts = s.data() + Section(section.sh_link).sh_offset;
        for (size_t i = 0; i < section.sh_size; i += sizeof(Elf64_Sym)) {
            Elf64_Sym symbol;
            At(symbol, section.sh_offset + i);
            int iStatus = 1;
            char* const p =
                symbol.st_shndx ? abi::__cxa_demangle(pTexts + symbol.st_name, nullptr, nullptr, &iStatus) : nullptr;
            if (symbol.st_shndx)
                names.insert(p ? p : pTexts + symbol.st_name);
            std::free(p);
        }
    }
    return names;
}

TEST_CASE("Hosts find the services of the analysis by name")
{
    // Each begins a name: of a function, with its arguments where they matter
    static constexpr char const* kWanted[] = {
        "VXDSPHalfDoubleRateService::VXDSPHalfDoubleRateService(int)",
        "VXDSPHalfDoubleRateService::DownsampleBuffers(",
        "VXDSPHalfDoubleRateService::UpsampleBuffers(",
        "VXDSPTransientService::GetList(",
        "VXDSPTransientService::GetBPM(",
        "VXDSPTransientService::CancelProcess(",
        "VXDSPTransientService::SetBPMDefaultParams(int)",
        "VXDSPBPMCounterService::GetDisplayBPM(",
        "VXDSPBPMCounterService::~VXDSPBPMCounterService(",
        "VXDSPMusicAnalysis::VXDSPMusicAnalysis()",
        "VXDSPMusicAnalysis::Process(float*, long long)",
        "VXDSPMusicAnalysis::State(",
        "VXDSPTuningEstimator::VXDSPTuningEstimator(float*, long long, float)",
        "VXDSPTuningEstimator::VXDSPTuningEstimator(CFileRef&)",
        "VXDSPZuzeZavavService::VXDSPZuzeZavavService(CFileRef&)",
        "VXDSPZuzeZavavService::GetTuneResult(float*, long long)",
        "VXDSPZuzeZavavService::GetStringsDetected(",
        "VXDSPZuzeZavavService::CreateMonoBufferFromFile(CFileRef&)",
        "VXDSPNoteFinderService::VXDSPNoteFinderService(",
        "VXDSPNoteFinderService::~VXDSPNoteFinderService(",
        "VXDSPSamplerZoneAnalyser::VXDSPSamplerZoneAnalyser()",
        "VXDSPSamplerZoneAnalyser::GetLoopPoints(int&, int&, int&)",
        "VXDSPLoudnessAnalyzerService::SetInput(long, float*)",
        "VXDSPLoudnessMeasure::Analyze(float const*, long long)",
        "VXDSPLoudnessMeasure::Loudness(",
        "VXDSPLoopSearch::CalcLoopLength(",
        "VXDSPLoopSearch::CalcLoopLengthKeymap(",
        "VXDSPLoopSearch::Cancel(",
        "VXDSPFilterBank::SetFilter(",
        "VXDSPMusicRecDSP::SetGaindB(float)",
        "VXDSPGapFillerService::Destroy(",
        "CSimilarityAnalyzer::CalcComplete(",
        "CLoopSearchV0::CLoopSearchV0(",
        "CLoopSearchV1::CLoopSearchV1(",
        "CLoopSearchV2::CLoopSearchV2(",
        "CAKFAnalysisService::CAKFAnalysisService(int, int, int, float)",
        "CAKFAnalysisService::Process(CAudioFileIO&, HVTimeMarker&,",
        "CAKFAnalysisService::HopSize(",
        "CZaziVed::CZaziVed(CProcData&, int, int, int)",
        "CZaziVedFX::CZaziVedFX(float, long, long, int, int)",
        "CZaziVedFX::SetMacro(int, float)",
        "CZaziVedFX::GetGraphData(int)",
        "AutoLoopFineTune(float*,",
        "AutoLoopShortSearch(float*,",
        "FileData::BeatsToTempo(",
        "FileData::TestForChild(FileData*)",
        "PliantPitchOffLineProcess(CFileRef&,",
        "PliantPitchOffLineProcess(CFileRef*,",
        "CStretchFeeder::sfDecayMax",
        "kKey_QuillonLoopUsedFiles",
        "kKey_PN_Selected",
        "VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Prepare",
    };
    const std::set<std::string> names = ExportedNames();
    for (char const* pWanted : kWanted) {
        CAPTURE(pWanted);
        const auto it = names.lower_bound(pWanted);
        CHECK((it != names.end() && it->starts_with(pWanted)));
    }
}

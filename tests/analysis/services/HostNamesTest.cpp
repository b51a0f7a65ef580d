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
#include <vector>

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
    const std::pair<char const*, std::vector<char const*>> aWanted[] = {
        { "VXDSPHalfDoubleRateService::", { "VXDSPHalfDoubleRateService(int)", "~VXDSPHalfDoubleRateService()", "DownsampleBuffers(int, int, float**, float**)", "UpsampleBuffers(int, int, float**, float**)", "Reset()" } },
        { "VXDSPTransientService::", { "VXDSPTransientService(float, long, float, float, bool, bool)", "SetBPMDefaultParams(int)", "GetList()", "GetListPointer()", "GetBPM()", "CancelProcess()", "FrequencyHigh()", "TransientNormalisationFactor()" } },
        { "VXDSPBPMCounterService::", { "VXDSPBPMCounterService(CFileRef&, long)", "VXDSPBPMCounterService(long, float, float*, float*, long)", "~VXDSPBPMCounterService()", "Process()", "GetDisplayBPM()", "Rhythmness()" } },
        { "CAKFAnalysisService::", { "CAKFAnalysisService(int, int, int, float)", "Process(CAudioFileIO&, HVTimeMarker&,", "Process(float const*, long long, HVTimeMarker&,", "ProcessNoProgressBar(", "ProcessStreaming(float const*,", "SetAnalyzerOverlap(long)", "SetProgressBlockAndFileRef(", "CheckForOptimalNumFrames(long)", "CheckForMerge()", "Merge(CAKFAnalysisService&)", "MergeStreaming(", "Latency()", "HopSize()" } },
        { "CCepstrumService::", { "CCepstrumService(int, float, int)", "Analyze(float&, float*)" } },
        { "VXDSPTuningEstimator::", { "VXDSPTuningEstimator(float*, long long, float)", "VXDSPTuningEstimator(CFileRef&)", "Analysis()" } },
        { "VXDSPZuzeZavavService::", { "VXDSPZuzeZavavService(float)", "VXDSPZuzeZavavService(CFileRef&)", "CreateMonoBufferFromFile(CFileRef&)", "GetTuneResult(float*, long long)", "GetTuneResult(CFileRef&)", "GetStringsDetected()" } },
        { "VXDSPMusicAnalysis::", { "VXDSPMusicAnalysis()", "VXDSPMusicAnalysis(float, bool, bool, bool)", "Process(float*, long long)", "State()", "StateChangePos()", "SetTuningGesture(bool)" } },
        { "VXDSPNoteFinderService::", { "VXDSPNoteFinderService(float*, unsigned int, float, unsigned int)", "VXDSPNoteFinderService(CFileRef&, unsigned int)", "~VXDSPNoteFinderService()", "setEventType(bool, bool, bool)", "setFrameOffset(long long)", "setHardwareDelay(float)", "compileEvents()", "compileNextEvents(float*, long long, long long)" } },
        { "VXDSPSamplerZoneAnalyser::", { "VXDSPSamplerZoneAnalyser()", "~VXDSPSamplerZoneAnalyser()", "GetLoopPoints(int&, int&, int&)", "GetLoopOn()", "SetMaxVel(int)" } },
        { "VXDSPLoudnessAnalyzerService::", { "SetInput(long, float*)", "GetEnvAmplitudes(bool)", "GetFilterFrequencies()" } },
        { "VXDSPLoudnessMeasure::", { "Analyze(float*, long long)", "Analyze(float*, float*, long long)", "Amplify(float*, long long, float)", "Reset()", "Loudness()" } },
        { "VXDSPLoopSearch::", { "CalcLoopLength(float const*, long long, long long&, long long&)", "CalcLoopLengthKeymap(float const*, long long, long long&, long long&)", "Cancel()", "SetSampleRate(float)", "SetOverlap(int)" } },
        { "VXDSPFilterBank::", { "SetFilter(long, float, float)", "SetFrequencyRange(float, float)" } },
        { "VXDSPMusicRecDSP::", { "Reset()", "SetGaindB(float)", "GaindB()" } },
        { "VXDSPGapFillerService::", { "Create(unsigned long, unsigned long)", "Destroy(VXDSPGapFillerService*)" } },
        { "CSimilarityAnalyzer::", { "CSimilarityAnalyzer(CProcData&, bool, int, int)", "CalcComplete()", "PhaseCancelBuffersWithTolerance(float)" } },
        { "CLoopSearchV0::", { "CLoopSearchV0(float, float*, int, float, float, int, int, bool)", "PreProcessBuffer(", "VXDSPChooseLoopPoints8(" } },
        { "CLoopSearchV1::", { "CLoopSearchV1(float, float const*, int, int, float, float, int, int, bool, int volatile*)", "CompactSpectralFramesForSearch(int, int, float, float)", "VXDSPChooseLoopPoints9WithPreProcessedAnalysis(", "LoopContinuationScore(int, int, int, float, float)", "CreateQueue()", "DestroyQueue()" } },
        { "CLoopSearchV2::", { "CLoopSearchV2(float, float const*, int, int, float, float, int, int, int, int volatile*)", "PreProcessBuffer(", "LoopContinuationScore(int, int, int, float, float)" } },
        { "CZaziVed::", { "CZaziVed(CProcData&, int, int, int)", "AmplifyTo(float, int, long long)", "ProcessCompressor(int, long long)", "ProcessMatchEQ(long long)", "ProcessMatchEQCorrectionAmount(float, long long)", "ProcessMainMasteringChain(long long)", "ReInitAnalyzeBufferFromRecordingBuffer(long long, long long)", "ResetProcessors()", "SetInternalPD(int, float)" } },
        { "CZaziVedFX::", { "CZaziVedFX(float, long, long, int, int)", "SetMode(int)", "SetMacro(int, float)", "GetGraphData(int)" } },
        { "FileData::", { "BeatsToTempo(double)", "TempoToBeats(double)", "SimpleIntegrityCheck()", "StretchFactorForTempoAndTranspose(double, double)", "RemoveChild(FileData*)", "TestForChild(FileData*)", "JettisonUnusedPrerenderings()" } },
        { "CElasticAudio::", { "CreateElasticAudioObject(CElasticAudio::eElasticAudioType, bool, int, int)", "CreatePliantDataFromPitchChunk(CChunkData&, unsigned long long, float)", "DestroyPliantData(void*&)" } },
        { "CStretchFeeder::", { "sfDecayMax", "sfDecayMin" } },
        { "kKey_QuillonLoop", { "URLforPreRenderFolder", "UsedFiles", "TempoTolerance" } },
        { "kKey_PN_", { "Selected", "VibratoStartPosition", "VibratoStopPosition" } },
        { "", { "ZAZA7AutoLoopLowRes(float*, int, int, float, float, int, int, int&, int&,", "AutoLoopFineTune(float*, int, int, int, int, int, int, int*, int*)", "AutoLoopShortSearch(float*, int, int, int, int, int, int, int*, int*, int, int)", "CreateTimeStretchOffLine(FileData*, double, int)", "pitchInferenceFixedSequenceLength(std::vector<float, std::allocator<float> >&,",
"ElasticAudioUtils::PitchChunkNeedsConversion(CFileRef&)", "PliantPitchOffLineProcess(CFileRef&,", "PliantPitchOffLineProcess(CFileRef*,", "VXDSPAKFAnalysisServiceAnalyzePitchForFileAndWriteToCSV(bool&, CFileRef const&, std::", "VXDSPAKFAnalysisServiceAnalyzePitchStreaming_Prepare" } },
    };
    const std::set<std::string> names = ExportedNames();
    for (auto const& [pOwner, wanted] : aWanted)
        for (char const* const p : wanted) {
            const std::string sWanted = std::string(pOwner) + p;
            CAPTURE(sWanted);
            const auto it = names.lower_bound(sWanted);
            CHECK((it != names.end() && it->starts_with(sWanted)));
        }
}

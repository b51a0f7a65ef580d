/*
 * Guards the names under which the analysis services can be looked up from outside. A table pairs
 * an owner with the beginnings of its names, the two are joined to one string, and each string
 * must begin at least one entry of the sorted set that ExportedNames() returns. Nothing is called
 * or constructed, so the services appear only as text and none of their headers is needed.
 */
#include "ExportedNames.h"
#include <doctest/doctest.h>
#include <set>
#include <string>
#include <utility>
#include <vector>

// An entry must match character by character, including spaces and the spelling of types, such as
// "long long" or "float const*". A closed argument list pins down one overload, so a changed
// parameter type fails the test. An entry that ends in an open bracket or a comma leaves the rest
// free: "PreProcessBuffer(" accepts whatever arguments follow. The owner is a plain prefix and
// brings its own "::" if it needs one. The kKey_ owners have none, which gives names like
// kKey_QuillonLoopUsedFiles, and the empty owner at the end serves functions that belong to no
// class.
TEST_CASE("Hosts find the services of the analysis by name")
{
    // Each begins a name: of a function, with its arguments where they matter
    const std::pair<char const*, std::vector<char const*>> aWanted[] = {
        { "VXDSPHalfDoubleRateService::", { "VXDSPHalfDoubleRateService(int)", "~VXDSPHalfDoubleRateService()", "DownsampleBuffers(int, int, float**, float**)", "UpsampleBuffers(int, int, float**, float**)", "Reset()" } },
        { "VXDSPTransientService::", { "VXDSPTransientService(float, long, float, float, bool, bool)", "SetBPMDefaultParams(int)", "GetList()", "GetListPointer()", "GetBPM()", "CancelProcess()", "FrequencyHigh()", "TransientNormalisationFactor()" } },
        { "VXDSPBPMCounterService::", { "VXDSPBPMCounterService(CFileRef&, long)", "VXDSPBPMCounterService(long, float, float*, float*, long)", "~VXDSPBPMCounterService()", "Process()", "GetDisplayBPM()", "Rhythmness()" } },
        { "CAKFAnalysisService::", { "CAKFAnalysisService(int, int, int, float)", "Process(CAudioFileIO&, HVTimeMarker&,", "Process(float const*, long long, HVTimeMarker&,", "ProcessNoProgressBar(", "ProcessStreaming(float const*,", "SetAnalyzerOverlap(long)", "SetProgressBlockAndFileRef(", "CheckForOptimalNumFrames(long)", "CorrectOctaveJumps(CMultiPeakData*, long)", "CheckSegment(CMultiPeakData*, CMultiPeakData*)", "CorrectSegment(CMultiPeakData*, CMultiPeakData*, float)", "CheckForMerge()", "Merge(CAKFAnalysisService&)", "MergeStreaming(", "Latency()", "HopSize()" } },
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
    // Fetched once for the whole table. The set keeps the names in order, on which the search
    // below relies. If it were empty, each check would fail and none would pass unnoticed.
    const std::set<std::string> names = ExportedNames();
    for (auto const& [pOwner, wanted] : aWanted)
        for (char const* const p : wanted) {
            // Joined without a separator. With the owner "CCepstrumService::" and "Analyze(float&,
            // float*)" the search is for CCepstrumService::Analyze(float&, float*).
            const std::string sWanted = std::string(pOwner) + p;
            CAPTURE(sWanted);
            // Finds the first name that isn't less than the wanted text. Names that begin with
            // this text stand together from that place on, so if the first one doesn't begin with
            // it, none does. One lookup is therefore enough, and a name equal to the text is found
            // as well.
            const auto it = names.lower_bound(sWanted);
            // The test for end() has to come first, because a text that sorts after the last name
            // leaves nothing to dereference. The second pair of brackets is needed since doctest
            // can't take apart an expression with && in it. As a CHECK it lets the loop go on, so
            // one run lists all the names that are gone, each with its captured text.
            CHECK((it != names.end() && it->starts_with(sWanted)));
        }
}

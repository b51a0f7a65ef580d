// Quasar's engine with the sound of a new preset
#include "EngineTiming.h"
#include "quasar/audio/engine/EngineRig.h"
#include <cstdio>

// Times the whole engine: creating an instance, then running it silent, with 1, 8 and 32 notes,
// without filters, and with every modulator in use. At the end it takes the block in which 32
// notes start together, the worst moment for a real-time deadline. One rig gathers notes from case
// to case, while a second one holds the eight-note variants.
static void Measure(char const* pWhat, EngineRig<>& rig)
{
    std::printf("%-32s %7.1f ns a frame\n", pWhat, NanosecondsAFrame(rig));
}

// Ten for each of seven controls, at no depth
static void UseAllModulators(StandInPreset& preset)
{
    // Runs on across the controls and stops at 64, so six controls get ten slots and the seventh
    // four.
    int i = 0;
    for (QuasarParamID id : { kPan, kAPan, kATunFin, kTuneFine, kAVAUnis, kAVASym, kAWait })
        for (int iSlot = 0; iSlot < 10 && i < 4 * kQuasarModulators; ++iSlot, ++i) {
            QuasarAudioLib2::ControlSignal& signal = *preset.getCSParamValue(id);
            // Quotient and remainder pick kind and number: with 16 of each kind, i = 37 is number
            // 5 of the third kind.
            signal.setSlotSelector(iSlot, kModLfo + i / kQuasarModulators);
            signal.setSlotId(iSlot, i % kQuasarModulators);
            signal.setSlotDepth(iSlot, 0.5f);
            signal.setSlotActive(iSlot, true);
            signal.resizeNumModulators();
        }
}

int main()
{
    // The rig dies at the end of the call, so destruction is included.
    std::printf("%-32s %7.1f ms\n", "new instance", Nanoseconds([] { EngineRig rig; }, 1) * 1e-6);
    EngineRig rig;
    rig.m_Preset.Set(kNmVoices, 32);
    Measure("silent", rig);
    int iNotes = 0;
    for (int iMore : { 1, 7, 24 }) {
        // Adds to the notes already held: 1, then 8, then 32, which uses up the voices.
        for (int i = 0; i < iMore; ++i)
            rig.NoteOn(36 + 2 * iNotes++);
        Measure((std::to_string(iNotes) + " notes").c_str(), rig);
    }

    EngineRig eight;
    eight.m_Preset.Set(kF1On, 0);
    for (int i = 0; i < 8; ++i)
        eight.NoteOn(36 + 2 * i);
    Measure("8 notes without filters", eight);
    for (QuasarParamID id : { kLfoNum, kAhdNum, kMsgNum, kSeqNum })
        eight.m_Preset.Set(id, kQuasarModulators);
    UseAllModulators(eight.m_Preset);
    Measure("  and with 64 modulators each", eight);

    double dBlock = 1e30;
    for (int iRound = 0; iRound < 20; ++iRound) {
        // Drops the notes of the round before and runs four blocks untimed before the new ones
        // start.
        rig.m_Audio.clearNotes(&rig.m_Preset);
        rig.Run(4);
        for (int i = 0; i < 32; ++i)
            rig.NoteOn(36 + i);
        const CFlushDenormals flush;
        const auto tStart = std::chrono::steady_clock::now();
        rig.Run();
        // Keeps the fastest round, as interruptions can only add time.
        dBlock = std::min(dBlock, std::chrono::duration<double>(std::chrono::steady_clock::now() - tStart).count());
    }
    // 64 frames at 48 kHz last 1.33 ms, the time within which the block has to be ready.
    std::printf("%-32s %7.2f ms for the block, which lasts %.2f\n", "32 notes at once", dBlock * 1e3, 64 / 48.0);
}

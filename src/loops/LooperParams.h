#pragma once

inline namespace vxdsp {

// The parameters of loop player and loop recorder, which also use these numbers to tell each other what was turned.
// Saved settings and automation store them.
enum ELoopPlayerParam : long {
    kPlayerHost = 1, kPlayerPatchStopping, kPlayerActions, kPlayerMarkerCommands, kPlayerSyncTitle, kPlayerSync,
    kPlayerSnap, kPlayerPlayFrom, kPlayerGroup, kPlayerFileTitle, kPlayerFilename, kPlayerLength, kPlayerNumerator,
    kPlayerDenominator, kPlayerOptionsTitle, kPlayerMode, kPlayerFadeTime, kPlayerPitchCoarse, kPlayerPitchFine,
    kPlayerCountIn, kPlayerMetronome, kPlayerCycle, kPlayerOnPatchChange, kPlayerOnPlay, kPlayerTransportTitle,
    kPlayerSwitch, kPlayerSwitchHere, kPlayerSwitchStart, kPlayerSwitchMarker, kPlayerSwitchRelative, kPlayerPlay,
    kPlayerStop, kPlayerReturn, kPlayerPrevious, kPlayerNext, kPlayerFadeOut, kPlayerMarkersTitle, kPlayerGotoMarker,
    kPlayerMarkerName, kPlayerCurrentMarker, kPlayerUpcomingMarker, kPlayerStatusTitle, kPlayerTempo, kPlayerPosition,
    kPlayerPositionInput, kPlayerPositionSeconds, kPlayerToEnd, kPlayerToEndSeconds, kPlayerFromMarker,
    kPlayerFromMarkerSeconds, kPlayerToMarker, kPlayerToMarkerSeconds, kPlayerMarkerNear, kPlayerSeconds,
    kPlayerBeatsOrSeconds, kPlayerRAM = 57, kPlayerEdited, kPlayerStopBeforeSnap, kPlayerPlace, kPlayerPatchStarts,
    kPlayerPatchStops, kPlayerSelected /* not a parameter */, kPlayerTransportStarts, kPlayerPlayOnPatch,
    kPlayerPlayOnTransport, kPlayerFix, kPlayerLargeBuffer, kPlayerNumParams = 70
};

enum ELoopRecorderParam : long {
    kRecHost = 1, kRecPatchStopping, kRecActions, kRecSyncTitle, kRecSync, kRecSnap, kRecPlayFrom, kRecGroup,
    kRecBasicTitle, kRecPosition, kRecTime, kRecLength, kRecSeconds, kRecBeatsOrSeconds, kRecTempo, kRecNumerator,
    kRecDenominator, kRecOptionsTitle, kRecFadeTime, kRecMonitor, kRecClick, kRecCountIn, kRecMetronome,
    kRecOnPatchChange, kRecOnPlay, kRecClearOnStart, kRecAlwaysSeconds, kRecTransportTitle, kRecPlay, kRecReverse,
    kRecStop, kRecUndo, kRecClear, kRecRecord, kRecPlayStop, kRecFadeOut, kRecHostPlays, kRecHasLength, kRecNoLength,
    kRecStopBeforeSnap, kRecClearToZero, kRecWhenSelected, kRecWhenClockStarts, kRecConcertTempo, kRecSlot, kRecChannel,
    kRecMonitorToggle,
    // No parameters: what the host tells by kRecHost
    kRecPatchStarts, kRecPatchStops, kRecSelected, kRecTransportStarts,
    kRecNumParams = 54
};

// Events that a host reports to player and recorder through their first parameter
enum ELooperHostEvent : long {
    kHostStartsPatch = 1, // until then the player is silent, and the recorder only lets its input through
    kHostStopsPatch,
    kHostStartsSong,     // sent before the song starts: the options for a start of the song take effect
    kHostContinuesSong,  // sent before the song starts again: the player goes on if it played at the last reset
    kHostSelectsPatch    // or a set of patches
};

// What player and recorder ask the host to do: NotifyAutomation gets kHintTakeOver and one of these as the index
enum ELooperHostRequest : long {
    kMetronomeOff = -9999,
    kMetronomeOn = -9998,
    kCountInStarts = -9997, // let the metronome click until kCountInEnds
    kCountInEnds = -9996,
    // Start the song. Until it plays, a recorder with "Sync" records nothing.
    kStartTransport = -9995,
    kStartTransportHere = -9994,
    kStartWithConcertTempo = -9993, // start it with the tempo of the first take, which is kRecTempo
    kSaving = -9992                 // nothing: the recorder's setting is being saved
};
}

// What scripts find in the global object "MIDI": names of notes and controllers, and helpers for events.
var MIDI = (function() {
    var notes = ["C", "C#", "D", "D#", "E", "F", "F#", "G", "G#", "A", "A#", "B"];
    var controllers = {
        0: "Bank Select", 1: "Modulation", 2: "Breath", 4: "Foot", 5: "Portamento Time", 6: "Data Entry", 7: "Volume",
        8: "Balance", 10: "Pan", 11: "Expression", 12: "Effect 1", 13: "Effect 2", 16: "General Purpose 1",
        17: "General Purpose 2", 18: "General Purpose 3", 19: "General Purpose 4", 32: "Bank Select LSB",
        64: "Sustain", 65: "Portamento", 66: "Sostenuto", 67: "Soft Pedal", 68: "Legato", 69: "Hold 2",
        70: "Sound Variation", 71: "Resonance", 72: "Release Time", 73: "Attack Time", 74: "Brightness",
        75: "Decay Time", 76: "Vibrato Rate", 77: "Vibrato Depth", 78: "Vibrato Delay", 80: "General Purpose 5",
        81: "General Purpose 6", 82: "General Purpose 7", 83: "General Purpose 8", 84: "Portamento Control",
        91: "Reverb Level", 92: "Tremolo Level", 93: "Chorus Level", 94: "Detune Level", 95: "Phaser Level",
        96: "Data Increment", 97: "Data Decrement", 98: "NRPN LSB", 99: "NRPN MSB", 100: "RPN LSB", 101: "RPN MSB",
        120: "All Sound Off", 121: "Reset All Controllers", 122: "Local Control", 123: "All Notes Off",
        124: "Omni Off", 125: "Omni On", 126: "Mono On", 127: "Poly On"
    };
    function limit(number, low, high) {
        return Math.min(Math.max(Math.trunc(number) || 0, low), high);
    }
    return {
        // 60 is "C3"
        noteName: function(number) {
            number = limit(number, 0, 127);
            return notes[number % 12] + (Math.floor(number / 12) - 2);
        },
        // The other way round; flats too. undefined for what is no note
        noteNumber: function(name) {
            var parts = /^([A-G])([#b]?)(-?\d+)$/i.exec(String(name).trim());
            if (!parts)
                return undefined;
            var key = notes.indexOf(parts[1].toUpperCase()) + (parts[2] === "#" ? 1 : parts[2] ? -1 : 0);
            var number = key + 12 * (Number(parts[3]) + 2);
            return number >= 0 && number <= 127 ? number : undefined;
        },
        ccName: function(number) {
            number = limit(number, 0, 127);
            return controllers[number] || "Controller " + number;
        },
        allNotesOff: function() {
            var off = new ControlChange;
            off.number = 123;
            off.value = 0;
            for (var channel = 1; channel <= 16; ++channel) {
                off.channel = channel;
                off.send();
            }
        },
        normalizeStatus: function(status) { return limit(status, 128, 239) & 0xF0; },
        normalizeChannel: function(channel) { return limit(channel, 1, 16); },
        normalizeData: function(data) { return limit(data, 0, 127); }
    };
})();

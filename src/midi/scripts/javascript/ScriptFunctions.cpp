/*
 * Implements the functions that a script calls on the global object and on its events, plus a
 * prelude script. The tables at the end bind each script name to an instance of Function, which
 * finds the processor from the context, packs the arguments and runs one handler. Sending copies
 * and checks the event, then hands it to the processor with its time. The parameter calls turn a
 * name or number into an index; while a rebuild is pending, reading looks at the script's own
 * array first. The handlers keep no state of their own: what they share lives in the processor.
 */
#include "midi/scripts/javascript/ScriptFunctions.h"
#include "midi/scripts/javascript/JavaScriptMidiProcessor.h"
#include "midi/scripts/javascript/ScriptClasses.h"
#include "params/CTRLMIDICtrlSelect.h"
#include "params/NumberText.h"
#include "platform/Collections.h"
#include "platform/Forever.h"
#include "platform/MusicalContext.h"
#include <cmath>

inline namespace vxdsp {

using E = CMidiProcessorEvent;
using S = CCTRLMIDICtrlSelect;

namespace {
// The order matters: Send compares with kAfterBeats, so the kinds from there on are those that
// need musical timing.
enum ESend { kNow, kAfterMilliseconds, kAfterBeats, kAtBeat };
} // namespace
// Send indexes this with ESend, so the rows must stay in the order of the enumeration.
static constexpr struct
{
    char const *m_pName, *m_pStop; // m_pStop ends the message that arguments are missing
} kSends[] = { { "send", "" }, { "sendAfterMilliseconds", "." }, { "sendAfterBeats", "" }, { "sendAtBeat", "" } };

namespace {
// Arguments as scripts give them, to a global function or to a method of an event
struct TArguments
{
    JSContextRef m_Context;
    JSObjectRef m_Self;
    size_t m_uCount;
    JSValueRef const* m_p;
    // A plain call has the global object as its self. Then the event is the first argument and the
    // time the second; for a method, self is the event and the time is the first argument.
    bool IsMethod() const { return m_Self != JSContextGetGlobalObject(m_Context); }
    JSValueRef Undefined() const { return JSValueMakeUndefined(m_Context); }
};
} // namespace

struct TScriptCalls
{
    using P = CJavaScriptMidiProcessor;

    // The handler is a template argument because the engine's callback carries no user data. Each
    // handler thus gets its own plain function with the signature that JavaScriptCore expects.
    template <JSValueRef (*pFunction)(P&, TArguments const&)>
    static JSValueRef Function(JSContextRef c, JSObjectRef, JSObjectRef self, size_t uCount,
                               JSValueRef const* pArguments, JSValueRef*)
    {
        P& processor = *static_cast<P*>(CScriptEngine::OwnerOf(c));
        // While the processor is priming, or once the engine has stopped, a call has no effect and
        // gives undefined, without a message.
        return processor.m_bPriming || processor.m_Engine.WhyStopped()
                   ? JSValueMakeUndefined(c)
                   : pFunction(processor, { c, self, uCount, pArguments });
    }

    static bool HasTiming(P& p) { return p.m_bNeedsTimingInfo && p.GetMusicalContext(); }
    static void HintAtTiming(P& p)
    {
        p.ConsoleOutput("hint: add 'var NeedsTimingInfo = true' to your script at the global scope.\n");
    }

    // Reads the event to send; m_bValid is false if it can't be sent
    static E Decode(P& p, JSContextRef c, JSValueRef value)
    {
        E const* const pEvent = ScriptClasses::EventOf(c, value);
        if (!pEvent)
            return {};
        // A copy, so that the status, data bytes and target filled in below don't change the event
        // that the script holds.
        E event = *pEvent;
        if (event.IsFader())
            return DecodeTarget(p, c, JSValueToObject(c, value, nullptr), event);
        // Scripts count channels from 1 to 16, and data bytes have 7 bits. Anything outside makes
        // the event invalid, and Send reports it.
        event.m_bValid = event.Kind() != 0 && event.m_uChannel >= 1 && event.m_uChannel <= 16 && event.m_uData1 < 128 &&
                         event.m_uData2 < 128;
        // The low half of the status byte is the channel counted from 0: kind 0x90 on channel 3
        // gives 0x92.
        event.m_uStatus = uint8_t(event.Kind() | ((event.m_uChannel - 1) & 15));
        return event;
    }

    // The target is the name of one of the script's parameters, and that parameter's value says what the event turns
    static E DecodeTarget(P& p, JSContextRef c, JSObjectRef object, E event)
    {
        static const TForever<CScriptText> target("target"), amount("value");
        // Both properties must exist. Decoding goes on without them, so one call can print several
        // messages before Send rejects the event.
        event.m_bValid = JSObjectHasProperty(c, object, *target) && JSObjectHasProperty(c, object, *amount);
        const int iTarget = p.GetKeyForParaName(TextOf(c, JSObjectGetProperty(c, object, *target, nullptr)));
        if (iTarget < 0) {
            p.ConsoleOutput("Error: Target does not exist\n");
            event.m_bValid = false;
        }
        double dValue = NumberOf(c, JSObjectGetProperty(c, object, *amount, nullptr));
        // The test is negated so that NaN is caught too. -0.2 becomes 0, 1.5 becomes 1, and NaN
        // also becomes 1 because it isn't below 0.
        if (!(dValue >= 0.0 && dValue <= 1.0)) {
            dValue = dValue < 0.0 ? 0.0 : 1.0;
            p.ConsoleOutput("Warning: Value of TargetEvent was clamped, needs to be between 0 and 1\n");
        }
        // The 0 for an unknown target is just a filler: the event is already marked invalid, so
        // what is built from it isn't sent.
        const int iCode = iTarget < 0 ? 0 : int(p.GetParameterValue(iTarget));
        // A learned target has no MIDI bytes to fill in. The event carries the parameter's index
        // and the value instead.
        if (iCode == S::kLearned) {
            event.m_iTarget = iTarget;
            event.m_fTargetValue = float(dValue);
        } else if (iCode == S::kAftertouch) {
            // The channel half is 0 here and in the two cases below, so these messages go out on
            // channel 1 whatever channel the event had.
            event.m_uStatus = 0xD0;
            event.m_uData1 = uint8_t(dValue * 127.0);
        } else if (iCode == S::kPitchBend) {
            // Spreads the value over 14 bits, low 7 bits first. 0.5 gives 8191, sent as 127 and
            // 63; 1 gives 16383, sent as 127 and 127.
            const int iBend = int(dValue * 16383.0);
            event.m_uStatus = 0xE0;
            event.m_uData1 = uint8_t(iBend % 128);
            event.m_uData2 = uint8_t(iBend / 128);
        } else if (iCode >= 0 && iCode < S::kNoteNumber) {
            event.m_uStatus = 0xB0;
            event.m_uData1 = uint8_t(iCode);
            event.m_uData2 = uint8_t(dValue * 127.0);
        } else {
            event.m_uStatus = 0; // "Off", or not learned yet: nothing is sent, without a message
        }
        return event;
    }

    // One body for all four ways to send, both as global function and as method. It returns
    // undefined in every case, so a script learns of a failure only from the console.
    template <ESend eSend> static JSValueRef Send(P& p, TArguments const& a)
    {
        const std::string sName = kSends[eSend].m_pName;
        if (eSend >= kAfterBeats && !HasTiming(p)) {
            HintAtTiming(p);
            return a.Undefined();
        }
        // A global function needs the event, and a timed one needs a time as well: 2 arguments for
        // a timed global function, 1 for a timed method or a global send now, 0 for the method
        // send().
        if (a.m_uCount < size_t(!a.IsMethod()) + size_t(eSend != kNow)) {
            p.ConsoleOutput("Error: " + sName + "() called with too few arguments" + kSends[eSend].m_pStop + "\n");
            return a.Undefined();
        }
        E event = Decode(p, a.m_Context, a.IsMethod() ? a.m_Self : a.m_p[0]);
        // Sending now uses the beat stored in the event. The other kinds take the time from the
        // argument after the event, which is the first one for a method.
        const double dWhen = eSend == kNow ? event.m_dBeat : NumberOf(a.m_Context, a.m_p[a.IsMethod() ? 0 : 1]);
        // An event without a beat of its own, that is with beat 0, can be sent now without timing
        // information. Any other beat means something only with a musical context.
        if (eSend == kNow && dWhen != 0.0 && !HasTiming(p)) {
            HintAtTiming(p);
            return a.Undefined();
        }
        // Infinite or NaN times are stopped here, before they reach the processor's scheduling.
        if (!event.m_bValid || !std::isfinite(dWhen) || !std::isfinite(event.m_dBeat)) {
            p.ConsoleOutput("Error: " + sName + "() called with malformed MIDI event\n");
            return a.Undefined();
        }
        if (eSend == kAtBeat) // the event's own beat may come again, in the next pass of a cycle
            event.m_dOriginBeat = std::nan("");
        // A status below 0x10 is the silent case from DecodeTarget, dropped without a message. The
        // numbers passed are a delay in milliseconds, a delay in beats and a beat:
        // sendAfterBeats(2) on an event at beat 5 passes 0, 2 and 5, while sendAtBeat(8) passes 0,
        // 0 and 8.
        if (event.m_uStatus >= 0x10)
            p.CMidiProcessor::Send(event, eSend == kAfterMilliseconds ? dWhen : 0.0, eSend == kAfterBeats ? dWhen : 0.0,
                                   eSend == kAfterMilliseconds ? 0.0
                                   : eSend == kAfterBeats      ? event.m_dBeat
                                                               : dWhen);
        return a.Undefined();
    }

    static JSValueRef Trace(P& p, TArguments const& a)
    {
        // Trace() without an argument prints nothing, not even an empty line.
        if (!a.IsMethod() && a.m_uCount == 0)
            return a.Undefined();
        const JSValueRef value = a.IsMethod() ? a.m_Self : a.m_p[0];
        const JSContextRef c = a.m_Context;
        if (E const* const pEvent = ScriptClasses::EventOf(c, value); !pEvent) {
            p.Trace(TextOf(c, value) + "\n");
        } else if (pEvent->IsFader()) {
            // Target and value are properties of the script's object, so they are read from there,
            // as DecodeTarget does.
            const JSObjectRef object = JSValueToObject(c, value, nullptr);
            const auto property = [&](char const* pName) {
                return JSObjectGetProperty(c, object, CScriptText(pName), nullptr);
            };
            // Longer target names are cut to fit; the buffer holds 47 bytes and the terminator.
            char acTarget[48], acValue[64];
            utf8_strlcpy(acTarget, TextOf(c, property("target")).c_str(), sizeof acTarget);
            // Rounding to float first bounds the length: even the largest float takes fewer than
            // 50 characters with "%f", whereas a double could take over 300. It also means that
            // 16777217 prints as 16777216.
            PrintNumber(acValue, sizeof acValue, "%f", double(float(NumberOf(c, property("value")))));
            p.Trace(std::string("[TargetEvent target:") + acTarget + " value:" + acValue + "]\n");
        } else {
            p.Trace(pEvent->JSTraceStr() + "\n");
        }
        return a.Undefined();
    }

    // Finds the parameter whose name or number is the first argument; -1, with a message, if there is none
    static long FindParameter(P& p, TArguments const& a, std::string const& sName, size_t uArguments)
    {
        // The count must match exactly; surplus arguments are refused too, unlike in Send.
        if (a.m_uCount != uArguments) {
            p.ConsoleOutput(sName + "() called with too " + (a.m_uCount < uArguments ? "few" : "many") +
                            " arguments.\n");
            return -1;
        }
        // A string is taken as a name even if it looks like a number: "3" looks for a parameter
        // called 3, not for index 3.
        if (JSValueIsString(a.m_Context, a.m_p[0])) {
            const std::string sParameter = TextOf(a.m_Context, a.m_p[0]);
            const int i = p.GetKeyForParaName(sParameter);
            if (i < 0)
                p.ConsoleOutput(sName + "() called with an argument: (" + sParameter +
                                ") that does not equal any registered parameter name.\n");
            return i;
        }
        if (JSValueIsNumber(a.m_Context, a.m_p[0])) {
            // Adding 0.5 and cutting off rounds to the nearest index: 2.4 gives 2 and 2.6 gives 3.
            // With 4 parameters, 3.4 still gives 3, but 3.5 is past the end. Negative numbers give
            // the first parameter.
            const double d = NumberOf(a.m_Context, a.m_p[0]) + 0.5;
            if (!(d >= 1.0) && p.m_uParameters > 0) // also for NaN
                return 0;
            if (d < double(p.m_uParameters))
                return long(d);
        }
        // Reached by values of other types and also by numbers past the last parameter; both get
        // the same message.
        SayNeither(p, sName);
        return -1;
    }
    static void SayNeither(P& p, std::string const& sName)
    {
        p.ConsoleOutput(sName + "() called with an argument that is neither a string (the parameter name) nor a number "
                                "(the parameter index).\n");
    }

    // A property of an entry of "PluginParameters", as the script has it now; null: there is no such entry
    static JSValueRef PropertyOfParameter(JSContextRef c, unsigned long u, char const* pName)
    {
        // Guards each step, since a script may put anything in the array or replace it altogether.
        const auto object = [c](JSValueRef value) {
            return value && JSValueIsObject(c, value) ? JSValueToObject(c, value, nullptr) : nullptr;
        };
        const JSObjectRef list =
            object(JSObjectGetProperty(c, JSContextGetGlobalObject(c), CScriptText("PluginParameters"), nullptr));
        const JSObjectRef entry = list && u < P::kMostParameters
                                      ? object(JSObjectGetPropertyAtIndex(c, list, unsigned(u), nullptr))
                                      : nullptr;
        // An entry that lacks the property gives undefined rather than null. GetNewParameter
        // relies on this to tell an entry without a default from no entry.
        return entry ? JSObjectGetProperty(c, entry, CScriptText(pName), nullptr) : nullptr;
    }

    // Whether another parameter has taken its place
    static bool IsReplaced(P& p, JSContextRef c, unsigned long u)
    {
        // Compares the name in the script's array with the one read at the last build. An entry
        // that is gone, or whose name isn't a string, doesn't count as replaced.
        const JSValueRef name = u < p.m_vParameters.size() ? PropertyOfParameter(c, u, "name") : nullptr;
        return name && JSValueIsString(c, name) && TextOf(c, name) != p.m_vParameters[u].m_sName;
    }

    // Parameters that the script has made since the shell last built them can be read at once; null: it isn't one of
    // these
    static JSValueRef GetNewParameter(P& p, TArguments const& a)
    {
        const JSContextRef c = a.m_Context;
        // Without a pending request to rebuild, the built parameters are current. A wrong number
        // of arguments is left to FindParameter, which prints the message.
        if (!p.m_bReconfigured || a.m_uCount != 1)
            return nullptr;
        unsigned long u = 0;
        if (JSValueIsString(c, a.m_p[0])) {
            const std::string sName = TextOf(c, a.m_p[0]);
            if (p.GetKeyForParaName(sName) >= 0)
                return nullptr;
            // Walks the script's array until the name matches or there is no entry at u. In the
            // second case the lookup of the default below gives null too, and the caller goes on
            // to its usual error.
            for (JSValueRef name; (name = PropertyOfParameter(c, u, "name")) && TextOf(c, name) != sName;)
                ++u;
        } else {
            // Rounds as FindParameter does, and negative numbers become 0. NaN passes through
            // std::max because it is the first operand, then fails the negated test below.
            const double d = JSValueIsNumber(c, a.m_p[0]) ? std::max(NumberOf(c, a.m_p[0]) + 0.5, 0.0) : -1.0;
            if (!(d >= 0.0 && d < double(P::kMostParameters)))
                return nullptr;
            u = (unsigned long)d;
            // An index that still belongs to the same parameter has a live value in the processor,
            // which counts for more than its default.
            if (u < p.m_uParameters && !IsReplaced(p, c, u))
                return nullptr;
        }
        // A loaded value for this index and name comes before the default, but only if the entry
        // exists.
        const JSValueRef value = PropertyOfParameter(c, u, "defaultValue");
        if (float const* const pLoaded = p.m_Loaded.Find(long(u), TextOf(c, PropertyOfParameter(c, u, "name")));
            value && pLoaded)
            return JSValueMakeNumber(c, *pLoaded);
        // Null lets GetParameter go on to the built parameters. An entry whose default isn't a
        // number reads as 0.
        return !value || JSValueIsNumber(c, value) ? value : JSValueMakeNumber(c, 0.0);
    }

    // Tries the parameters awaiting a rebuild first, because FindParameter would print an error
    // for a name that isn't built yet.
    static JSValueRef GetParameter(P& p, TArguments const& a)
    {
        if (const JSValueRef value = GetNewParameter(p, a))
            return value;
        const long l = FindParameter(p, a, "GetParameter", 1);
        return l < 0 ? a.Undefined() : JSValueMakeNumber(a.m_Context, p.GetParameterValue(l));
    }
    // Unlike GetParameter, this doesn't look in the script's array for parameters declared since
    // the last build.
    static JSValueRef SetParameter(P& p, TArguments const& a)
    {
        const long l = FindParameter(p, a, "SetParameter", 2);
        if (l < 0)
            return a.Undefined();
        // With a name, the value must really be a number. With an index, NumberOf converts
        // whatever is given.
        if (JSValueIsString(a.m_Context, a.m_p[0]) && !JSValueIsNumber(a.m_Context, a.m_p[1]))
            SayNeither(p, "SetParameter");
        else
            p.ChangeParameter(l, float(NumberOf(a.m_Context, a.m_p[1])));
        return a.Undefined();
    }

    static JSValueRef GetTimingInfo(P& p, TArguments const& a)
    {
        if (HasTiming(p)) {
            CMusicalContext const& block = *p.GetMusicalContext();
            // The script sees the transport as playing only if both the context and the processor
            // say so.
            return ScriptClasses::MakeTimingInfo(a.m_Context, block, block.bPlaying && p.m_bPlaying);
        }
        HintAtTiming(p);
        return a.Undefined();
    }
    static JSValueRef UpdatePluginParameters(P& p, TArguments const& a)
    {
        // Only leaves a request. The shell's OnIdle takes it later and rebuilds, because that
        // can't be done in the middle of a script's call; until then GetNewParameter answers for
        // new entries.
        p.m_bReconfigured = true;
        return a.Undefined();
    }
};

using C = TScriptCalls;
// Scripts can neither overwrite nor delete these functions.
static constexpr JSPropertyAttributes kFixed = kJSPropertyAttributeReadOnly | kJSPropertyAttributeDontDelete;

// The empty last entry ends the table for JavaScriptCore, here and below, so new functions go
// before it.
const JSStaticFunction kGlobalFunctions[] = {
    { "SendMIDIEventNow",               C::Function<C::Send<kNow>>,               kFixed },
    { "SendMIDIEventAfterMilliseconds", C::Function<C::Send<kAfterMilliseconds>>, kFixed },
    { "SendMIDIEventAtBeat",            C::Function<C::Send<kAtBeat>>,            kFixed },
    { "SendMIDIEventAfterBeats",        C::Function<C::Send<kAfterBeats>>,        kFixed },
    { "Trace",                          C::Function<C::Trace>,                    kFixed },
    { "GetParameter",                   C::Function<C::GetParameter>,             kFixed },
    { "SetParameter",                   C::Function<C::SetParameter>,             kFixed },
    { "GetTimingInfo",                  C::Function<C::GetTimingInfo>,            kFixed },
    { "UpdatePluginParameters",         C::Function<C::UpdatePluginParameters>,   kFixed },
    {}
};
// The same handlers as above; they find out from IsMethod that the event is their self.
const JSStaticFunction kEventFunctions[] = {
    { "send",                  C::Function<C::Send<kNow>>,               kFixed },
    { "sendAfterMilliseconds", C::Function<C::Send<kAfterMilliseconds>>, kFixed },
    { "sendAtBeat",            C::Function<C::Send<kAtBeat>>,            kFixed },
    { "sendAfterBeats",        C::Function<C::Send<kAfterBeats>>,        kFixed },
    { "trace",                 C::Function<C::Trace>,                    kFixed },
    {}
};

// The engine can be stopped only between its steps. A single step over a huge array could take gigabytes and a minute,
// so the size of typed arrays is limited.
char const* const kScriptPrelude = R"(
(function(global) {
    function limit(size, length) {
        if (size * length > 64e6)
            throw new RangeError("Out of memory");
    }
    ("ArrayBuffer Int8Array Uint8Array Uint8ClampedArray Int16Array Uint16Array Int32Array Uint32Array Float16Array " +
     "Float32Array Float64Array BigInt64Array BigUint64Array").split(" ").forEach(function(name) {
        var plain = global[name];
        if (!plain)
            return;
        var size = plain.BYTES_PER_ELEMENT || 1;
        global[name] = plain.prototype.constructor = new Proxy(plain, { construct: function(type, values, made) {
            try {
                var first = values[0];
                if (name == "ArrayBuffer") { // reads its sizes once: the next time, an object may answer more
                    first = values[0] = +first;
                    var most = (values[1] || {}).maxByteLength;
                    values[1] = most === undefined ? most : { maxByteLength: most = +most };
                    limit(1, most);
                }
                limit(size, Object(first) === first ? first.length : first);
                return Reflect.construct(type, values, made);
            } catch (error) {
                if (error instanceof Error)
                    error.line = 0; // it is none of the user's
                throw error;
            }
        } });
    });
    delete ArrayBuffer.prototype.transfer;
    delete ArrayBuffer.prototype.transferToFixedLength;
})(this);

Event.prototype.className = function() {
    return Object.prototype.toString.call(this).slice(8, -1);
};
(function() {
    function start(event) { return "[" + event.className() + " channel:" + event.channel; }
    function rest(event) {
        return (event.articulationID > 0 ? " articulationID:" + event.articulationID : "") +
               (event.port > 1 ? " port:" + event.port : "") + "]";
    }
    function pitch(event) { return " pitch:" + event.pitch + " [" + MIDI.noteName(event.pitch) + "]"; }
    Note.prototype.toString = function() {
        return start(this) + pitch(this) + " velocity:" + this.velocity + rest(this);
    };
    PolyPressure.prototype.toString = function() {
        return start(this) + pitch(this) + " value:" + this.value + "]";
    };
    ControlChange.prototype.toString = function() {
        return start(this) + " number:" + this.number + " [" + MIDI.ccName(this.number) + "] value:" + this.value +
               rest(this);
    };
    ProgramChange.prototype.toString = function() { return start(this) + " number:" + this.number + "]"; };
    ChannelPressure.prototype.toString = function() { return start(this) + " value:" + this.value + rest(this); };
    PitchBend.prototype.toString = function() {
        var percent = parseInt(this.value / 8192 * 100);
        return start(this) + " value:" + this.value + " [" + (percent > 0 ? "+" : "") + percent + "%]" + rest(this);
    };
    TargetEvent.prototype.toString = function() {
        return "[" + this.className() + " target:" + this.target + " value:" + this.value + "]";
    };
})();
)";
}

/*
 * Gives scripts their event and timing objects through the C interface of JavaScriptCore. Each
 * such object carries a heap copy of a C++ struct as private data, and tables tie property names
 * to small template functions that read or write that struct. The classes are built once, at first
 * use, and shared by all scripts, while the constructors are put into one context at a time.
 * Events made by a script's "new" and those made in C++ both end in MakeEvent, and EventOf leads
 * back from a script's value to the struct. The engine's garbage collector frees the structs by
 * way of the finalizers.
 */
#include "midi/scripts/javascript/ScriptClasses.h"
#include "midi/scripts/javascript/ScriptEngine.h"
#include "midi/scripts/javascript/ScriptFunctions.h"
#include "platform/MusicalContext.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using namespace ScriptClasses;
using E = CMidiProcessorEvent;

static constexpr JSPropertyAttributes kWritable = kJSPropertyAttributeDontDelete;
static constexpr JSPropertyAttributes kReadOnly = kJSPropertyAttributeDontDelete | kJSPropertyAttributeReadOnly;

// Get and the timing answers pick one of these by the type of the field or expression. A long fits
// none of them better than another and wouldn't compile, so it is cast to double first.
static JSValueRef Value(JSContextRef c, bool b) { return JSValueMakeBoolean(c, b); }
static JSValueRef Value(JSContextRef c, double d) { return JSValueMakeNumber(c, d); }
static JSValueRef Value(JSContextRef c, uint8_t u) { return JSValueMakeNumber(c, u); }
static JSValueRef Value(JSContextRef c, float f) { return JSValueMakeNumber(c, f); }

// Rounds towards 0. What is too large becomes the nearest number that fits; NaN becomes 0.
static long Whole(double d) { return std::isnan(d) ? 0 : long(std::clamp(d, -9e18, 9e18)); }
static void Store(JSContextRef c, JSValueRef v, uint8_t& u)
{
    // 300 is stored as 44 and -1 as 255. 1e12 is first limited to 0x7FFFFFFF and so gives 255;
    // what can't be converted is NaN and gives 0.
    u = uint8_t(std::clamp(Whole(NumberOf(c, v)), -0x80000000L, 0x7FFFFFFFL)); // its low bits
}
static void Store(JSContextRef c, JSValueRef v, double& d) { d = NumberOf(c, v); }
static void Store(JSContextRef c, JSValueRef v, float& f) { f = float(NumberOf(c, v)); }
// By the script's own idea of truth: 0, NaN and "" are false, but the text "false" is true.
static void Store(JSContextRef c, JSValueRef v, bool& b) { b = JSValueToBoolean(c, v); }

// The field is a template argument because the engine's callback has no room for a pointer of
// ours; so each property gets a function of its own. Null means "not here", and the engine goes on
// looking in parent classes and prototypes.
template <auto pField> static JSValueRef Get(JSContextRef c, JSObjectRef object, JSStringRef, JSValueRef*)
{
    E const* const p = static_cast<E*>(JSObjectGetPrivate(object));
    return p ? Value(c, p->*pField) : nullptr;
}
// False tells the engine that the assignment wasn't handled here.
template <auto pField> static bool Set(JSContextRef c, JSObjectRef object, JSStringRef, JSValueRef value, JSValueRef*)
{
    E* const p = static_cast<E*>(JSObjectGetPrivate(object));
    if (p)
        Store(c, value, p->*pField);
    return p != nullptr;
}
template <auto pField> static constexpr JSStaticValue Field(char const* pName)
{
    return { pName, Get<pField>, Set<pField>, kWritable };
}

// Not a plain Field: reading asks Kind(), while writing stores the byte in m_uStatus.
static JSValueRef GetStatus(JSContextRef c, JSObjectRef object, JSStringRef, JSValueRef*)
{
    E const* const p = static_cast<E*>(JSObjectGetPrivate(object));
    return p ? JSValueMakeNumber(c, p->Kind()) : nullptr;
}
static JSValueRef GetValue(JSContextRef c, JSObjectRef object, JSStringRef, JSValueRef*)
{
    E const* const p = static_cast<E*>(JSObjectGetPrivate(object));
    return p ? JSValueMakeNumber(c, p->Value()) : nullptr;
}
// Fractions are cut off, so 63.9 sets 63; a text that isn't a number sets 0.
static bool SetValue(JSContextRef c, JSObjectRef object, JSStringRef, JSValueRef value, JSValueRef*)
{
    E* const p = static_cast<E*>(JSObjectGetPrivate(object));
    if (p)
        p->SetValue(Whole(NumberOf(c, value)));
    return p != nullptr;
}
static constexpr JSStaticValue kValue = { "value", GetValue, SetValue, kWritable };

// The song

namespace {
// Being a copy, it still describes its own block if the script keeps the object for longer.
struct TTiming
{
    CMusicalContext m_Block;
    bool m_bPlaying;
    double Beat(long lSong) const
    {
        // A beat is one unit of the meter's denominator, and the first beat is 1. One quarter into
        // the song, x/4 gives 1 + 1 = 2, and x/8 gives 2 + 1 = 3.
        return double(lSong) / (4.0 * kSongUnitsPerQuarter / double(m_Block.lDenominator)) + 1.0;
    }
};
} // namespace
using TQuestion = JSValueRef (*)(JSContextRef, TTiming const&);
template <TQuestion pAnswer> static JSValueRef GetTiming(JSContextRef c, JSObjectRef object, JSStringRef, JSValueRef*)
{
    TTiming const* const p = static_cast<TTiming*>(JSObjectGetPrivate(object));
    return p ? pAnswer(c, *p) : nullptr;
}
template <TQuestion pAnswer> static constexpr JSStaticValue Timing(char const* pName)
{
    return { pName, GetTiming<pAnswer>, nullptr, kReadOnly };
}
// A lambda without captures converts to a TQuestion at compile time, so it can be a template
// argument.
#define ANSWER(expression) [](JSContextRef c, TTiming const& t) { return Value(c, expression); }
// Tempo is kept in thousandths: 120500 reads as 120.5. The empty entry ends the table, here as in
// those below, because the engine reads on until it finds a null name.
static const JSStaticValue kTimingValues[] = {
    Timing<ANSWER(t.m_bPlaying)>("playing"),
    Timing<ANSWER(t.m_Block.bCycling)>("cycling"),
    Timing<ANSWER(t.Beat(t.m_Block.lCycleStart))>("leftCycleBeat"),
    Timing<ANSWER(t.Beat(t.m_Block.lCycleEnd))>("rightCycleBeat"),
    Timing<ANSWER(t.Beat(t.m_Block.lBlockStart))>("blockStartBeat"),
    Timing<ANSWER(t.Beat(t.m_Block.lBlockEnd))>("blockEndBeat"),
    Timing<ANSWER(0.001 * double(t.m_Block.lTempo))>("tempo"),
    Timing<ANSWER(double(t.m_Block.lNumerator))>("meterNumerator"),
    Timing<ANSWER(double(t.m_Block.lDenominator))>("meterDenominator"),
    Timing<ANSWER(t.Beat(t.m_Block.lBlockEnd) - t.Beat(t.m_Block.lBlockStart))>("blockLength"),
    {}
};
#undef ANSWER

// Events

static const JSStaticValue kEventValues[] = { { "status", GetStatus, Set<&E::m_uStatus>, kWritable },
                                              Field<&E::m_uChannel>("channel"),
                                              Field<&E::m_bRealtime>("isRealtime"),
                                              Field<&E::m_dBeat>("beatPos"),
                                              Field<&E::m_uArticulation>("articulationID"),
                                              Field<&E::m_uData1>("data1"),
                                              Field<&E::m_uData2>("data2"),
                                              Field<&E::m_uArticulation>("data3"),
                                              Field<&E::m_uPort>("port"),
                                              {} };
// Second names for bytes that Event already shows: setting pitch also changes data1.
static const JSStaticValue kNoteValues[] = { Field<&E::m_uData1>("pitch"), Field<&E::m_uData2>("velocity"), {} };
static const JSStaticValue kNoteOnValues[] = { Field<&E::m_fDetune>("detune"), {} };
static const JSStaticValue kPolyPressureValues[] = { Field<&E::m_uData1>("pitch"), kValue, {} };
static const JSStaticValue kControlChangeValues[] = { Field<&E::m_uData1>("number"), kValue, {} };
static const JSStaticValue kProgramChangeValues[] = { Field<&E::m_uData1>("number"), {} };
static const JSStaticValue kOnlyValue[] = { kValue, {} };

namespace {
struct TClasses
{
    TClasses()
    {
        // Every class comes after its parent
        const struct
        {
            EClass m_eClass, m_eParent;
            char const* m_pName;
            JSStaticValue const* m_pValues;
        } aClasses[] = {
            { kEvent, kNumClasses, "Event", kEventValues },
            { kTargetEvent, kEvent, "TargetEvent", nullptr },
            { kNote, kEvent, "Note", kNoteValues },
            { kNoteOff, kNote, "NoteOff", nullptr },
            { kNoteOn, kNote, "NoteOn", kNoteOnValues },
            { kPolyPressure, kEvent, "PolyPressure", kPolyPressureValues },
            { kControlChange, kEvent, "ControlChange", kControlChangeValues },
            { kProgramChange, kEvent, "ProgramChange", kProgramChangeValues },
            { kChannelPressure, kEvent, "ChannelPressure", kOnlyValue },
            { kPitchBend, kEvent, "PitchBend", kOnlyValue },
            { kTimingInfo, kNumClasses, "TimingInfo", kTimingValues },
        };
        for (auto const& c : aClasses) {
            JSClassDefinition definition = kJSClassDefinitionEmpty;
            definition.className = c.m_pName;
            definition.staticValues = c.m_pValues;
            // kNumClasses stands for "no parent". A row placed before its parent would find no
            // class in m_a yet.
            if (c.m_eParent != kNumClasses)
                definition.parentClass = m_a[c.m_eParent];
            if (c.m_eClass == kEvent) {
                definition.staticFunctions = kEventFunctions;
                // Only the base class has a finalizer for events. The engine calls those of parent
                // classes as well, so one in a derived class would delete the event twice. It may
                // run during garbage collection and therefore must not call into the script's
                // context.
                definition.finalize = [](JSObjectRef o) { delete static_cast<E*>(JSObjectGetPrivate(o)); };
            } else if (c.m_eClass == kTimingInfo) {
                definition.finalize = [](JSObjectRef o) { delete static_cast<TTiming*>(JSObjectGetPrivate(o)); };
            }
            // These references are never released, since the classes serve until the process ends.
            m_a[c.m_eClass] = JSClassCreate(&definition);
        }
    }
    JSClassRef m_a[kNumClasses];
};
} // namespace
static JSClassRef Class(EClass eClass)
{
    // C++ lets only one thread initialize a local static while others wait, which matters because
    // scripts run on threads of their own.
    static const TClasses s_Classes; // for all scripts
    return s_Classes.m_a[eClass];
}

// Objects of derived classes count as events, too. The pointer belongs to the script's object and
// is good only as long as that lives.
E* ScriptClasses::EventOf(JSContextRef c, JSValueRef value)
{
    return value && JSValueIsObjectOfClass(c, value, Class(kEvent))
               ? static_cast<E*>(JSObjectGetPrivate(JSValueToObject(c, value, nullptr)))
               : nullptr;
}

// Has the part for Event that the Make methods of E have for the other classes.
static void MakePlain(E& event, E const* pSource)
{
    event = pSource ? *pSource : E();
    if (!pSource)
        event.m_uChannel = event.m_uPort = 1;
}
// For "new NoteOn()". If another event is given, all but the kind is copied from it; "new Event" copies the kind, too.
template <EClass eClass, auto pMake>
static JSObjectRef Construct(JSContextRef c, JSObjectRef, size_t uArguments, JSValueRef const* pArguments, JSValueRef*)
{
    // Further arguments are ignored, and a first one that isn't an event counts as none.
    E const* const pSource = uArguments > 0 ? EventOf(c, pArguments[0]) : nullptr;
    E event;
    // Decided at compile time, because pMake is a plain function for Event but a pointer to a
    // method otherwise; the wrong branch wouldn't compile.
    if constexpr (eClass == kEvent)
        pMake(event, pSource);
    else
        (event.*pMake)(pSource);
    return MakeEvent(c, eClass, event);
}

// Works on the global object of one context, so a context opened later, as by
// CScriptEngine::Clear, needs its own call. TimingInfo has no constructor here. "new Note" makes a
// NoteOn, which inherits from Note.
void ScriptClasses::AddConstructors(JSContextRef c)
{
    static constexpr struct
    {
        char const* m_pName;
        EClass m_eClass;
        JSObjectCallAsConstructorCallback m_pConstruct;
    } kConstructors[] = {
        { "Event", kEvent, Construct<kEvent, MakePlain> },
        { "TargetEvent", kTargetEvent, Construct<kTargetEvent, &E::MakeFader> },
        { "Note", kNote, Construct<kNoteOn, &E::MakeNoteOn> },
        { "NoteOff", kNoteOff, Construct<kNoteOff, &E::MakeNoteOff> },
        { "NoteOn", kNoteOn, Construct<kNoteOn, &E::MakeNoteOn> },
        { "PolyPressure", kPolyPressure, Construct<kPolyPressure, &E::MakePolyPressure> },
        { "ControlChange", kControlChange, Construct<kControlChange, &E::MakeControlChange> },
        { "ProgramChange", kProgramChange, Construct<kProgramChange, &E::MakeProgramChange> },
        { "ChannelPressure", kChannelPressure, Construct<kChannelPressure, &E::MakeChannelPressure> },
        { "PitchBend", kPitchBend, Construct<kPitchBend, &E::MakePitchBend> },
    };
    // Scripts may overwrite or delete these names. MakeEvent doesn't depend on them, since it
    // takes the class directly.
    for (auto const& constructor : kConstructors)
        JSObjectSetProperty(c, JSContextGetGlobalObject(c), CScriptText(constructor.m_pName),
                            JSObjectMakeConstructor(c, Class(constructor.m_eClass), constructor.m_pConstruct),
                            kJSPropertyAttributeNone, nullptr);
}

EClass ScriptClasses::ClassOf(E const& event)
{
    // In the order of the status byte's upper half, from 0x8 to 0xE.
    static constexpr EClass kKinds[] = { kNoteOff,       kNoteOn,          kPolyPressure, kControlChange,
                                         kProgramChange, kChannelPressure, kPitchBend };
    // 0x91 gives 0x11 >> 4 = 1, a note-on. Bytes below 0x80 give a negative number and 0xF0 or
    // more gives 7; both mean no class.
    const int iKind = (event.m_uStatus - 0x80) >> 4;
    // By MIDI convention, a note-on with velocity 0 is a note-off.
    return iKind < 0 || iKind > 6 ? kNumClasses : iKind == 1 && event.m_uData2 == 0 ? kNoteOff : kKinds[iKind];
}

// The object owns its copy, so later changes to the caller's event don't reach the script. eClass
// must be one of the event classes: the finalizer of kTimingInfo would delete the wrong type, and
// kNumClasses, which ClassOf may return, lies beyond the array. A caller that keeps the object
// anywhere but on the stack has to protect it from garbage collection.
JSObjectRef ScriptClasses::MakeEvent(JSContextRef c, EClass eClass, E const& event)
{
    return JSObjectMake(c, Class(eClass), new E(event));
}
JSObjectRef ScriptClasses::MakeTimingInfo(JSContextRef c, CMusicalContext const& block, bool bPlaying)
{
    return JSObjectMake(c, Class(kTimingInfo), new TTiming{ block, bPlaying });
}
}

// The text of a preset: words with spaces between them, in the order of the functions below. One function for each
// record both writes and reads it.
#include "midi/scriptedinstrument/GenericScriptedInstrument.h"
#include <algorithm>
#include <charconv>
#include <cmath>
#include <iomanip>
#include <sstream>

inline namespace vxdsp {

using M = GenericMapper;
static constexpr char kTitle[] = "scripted-instrument";
static constexpr int kMostInts = 1 << 30;

namespace {
// A Pass function compiles once with this class and once with CTextReader. Check exists only in
// the reader, so calls to it must stay under if constexpr (S::kReads). The writer takes references
// to data that is still in use, and stores nothing into them.
class CTextWriter
{
public:
    static constexpr bool kReads = false;
    explicit CTextWriter(std::ostringstream& text) : m_Text(text) {}

    // The reader refuses a number out of its range, so it's clamped here to keep the text
    // readable: 130 for a pitch of 0 to 127 is written as 127.
    void Int(int const& i, int iLow, int iHigh) { Number(std::clamp(i, iLow, iHigh)); }
    void Bool(bool const& b) { Number(int(b)); }
    // Infinity and NaN become 0, since the reader refuses both. A float goes out as the double
    // with the same value and so comes back exactly.
    template <class T> void Real(T const& d) { Number(std::isfinite(double(d)) ? double(d) : 0.0); }
    void Text(std::string const& s) { m_Text << std::quoted(s) << ' '; }
    void EndLine() { m_Text << '\n'; }
    template <class V, class TMake, class TEach> void List(V const& v, size_t, TMake const&, TEach const& each)
    {
        Number(int(v.size()));
        for (auto const& x : v)
            each(const_cast<typename V::value_type&>(x)); // nothing changes it
    }

private:
    // std::to_chars ignores the locale, so the decimal point stays a point, and it writes the
    // shortest digits that give the same number again. These take far fewer than 64 characters.
    template <class T> void Number(T value)
    {
        char ac[64];
        m_Text << std::string_view(ac, size_t(std::to_chars(ac, std::end(ac), value).ptr - ac)) << ' ';
    }
    std::ostringstream& m_Text;
};

// Text that it can't understand ends the reading
class CTextReader
{
public:
    static constexpr bool kReads = true;
    explicit CTextReader(std::istringstream& text) : m_Text(text) {}

    void Int(int& i, int iLow, int iHigh)
    {
        int iRead = 0;
        if (Number(iRead) && Check(iRead >= iLow && iRead <= iHigh))
            i = iRead;
    }
    void Bool(bool& b)
    {
        int i = b;
        Int(i, 0, 1);
        b = i;
    }
    template <class T> void Real(T& d)
    {
        double dRead = 0.0;
        // The unary plus gives the plain number type behind d, so this assigns a float or a double
        // to match.
        if (Number(dRead) && Check(std::isfinite(dRead)))
            d = decltype(+d)(dRead);
    }
    void Text(std::string& s)
    {
        // std::quoted would take a word without quotes too, so the opening quote is checked first.
        if (Check(bool(m_Text >> std::ws) && m_Text.peek() == '"'))
            Check(bool(m_Text >> std::quoted(s)));
    }
    void EndLine() {}
    template <class V, class TMake, class TEach> void List(V& v, size_t uMost, TMake const& make, TEach const& each)
    {
        // A count that can't be read stays 0 and leaves the list empty. The loop stops at the
        // first element that fails, so an allowed count of a million with nothing after it makes
        // one element, not a million.
        int iCount = 0;
        Int(iCount, 0, int(uMost));
        v.clear();
        for (int i = 0; i < iCount && m_bOK; ++i) {
            v.push_back(make());
            each(v.back());
        }
    }
    // Once false, m_bOK stays false, so one look at the end covers everything read before it.
    // Check(true) only asks for the state.
    bool Check(bool b) { return m_bOK = m_bOK && b; }

private:
    template <class T> bool Number(T& value)
    {
        std::string s;
        if (!Check(bool(m_Text >> s)))
            return false;
        // The whole word must be a number: 12x stops before the x and fails, and a number too
        // large for the type sets result.ec.
        const auto result = std::from_chars(s.data(), s.data() + s.size(), value);
        return Check(result.ec == std::errc() && result.ptr == s.data() + s.size());
    }
    std::istringstream& m_Text;
    bool m_bOK = true;
};
} // namespace

template <class S, class E> static void Enum(S& s, E& e, int iCount)
{
    int i = int(e);
    s.Int(i, 0, iCount - 1);
    if constexpr (S::kReads) // a text is written while the audio thread reads
        e = E(i);
}

// The words carry no field names, so a field that is added, dropped or moved shifts all that
// follow, and texts already stored no longer read correctly.
template <class S> static void Pass(S& s, M::Unit& unit)
{
    s.Int(unit.kind, 0, M::Unit::kText);
    s.Real(unit.value);
    s.Text(unit.text);
}

template <class S> static void Pass(S& s, M::Observation& o)
{
    for (bool* p : { &o.absoluteValue, &o.rangeIsGlobal, &o.negate, &o.enabled, &o.timeInMilliseconds, &o.untranslated,
                     &o.newValue })
        s.Bool(*p);
    Pass(s, o.constantValue);
    s.Int(o.componentToObserve, 0, kMostInts);
    s.Int(o.observationType, 0, M::kFirstVariable + int(Instrument::kMaxEntries));
    s.Int(o.beatUnit, 0, M::Observation::kLastBeatUnit);
}

// A node comes before its children, and a word of 0 or 1 before each child says whether it
// follows.
template <class S> static void Pass(S& s, M::BooleanTreeNode& node, int iDepth = 0)
{
    Enum(s, node.nodeType, M::BooleanTreeNode::kComparison + 1);
    Enum(s, node.comparator, M::BooleanTreeNode::kNoComparison + 1);
    Pass(s, node.leftObservation);
    Pass(s, node.rightObservation);
    for (auto* pp : { &node.firstChild, &node.secondChild }) {
        bool b = bool(*pp);
        s.Bool(b);
        if constexpr (S::kReads) {
            constexpr int kMostCases = 12; // that many levels hold all that can be imported
            // The recursion goes as deep as the text says, so the depth is limited to keep the
            // stack from running out. After a failure Check is false too, no child is made, and
            // the recursion ends.
            if (b && s.Check(iDepth <= M::kMaxDepth + kMostCases))
                *pp = std::make_unique<M::BooleanTreeNode>(nullptr);
        }
        if (*pp)
            Pass(s, **pp, iDepth + 1);
    }
}

template <class S> static void Pass(S& s, M::GenericMappingFunction& f)
{
    s.EndLine();
    Enum(s, f.functionType, M::kNumFunctions);
    s.Real(f.curveBend);
    s.Bool(f.inverse);
    for (M::Unit* p : { &f.inputLow, &f.inputHigh, &f.outputLow, &f.outputHigh })
        Pass(s, *p);
    Pass(s, f.observation);
    auto& vPoints = f.table.entries;
    const auto point = [&](std::pair<double, float>& entry) {
        s.Real(entry.first);
        s.Real(entry.second);
    };
    s.List(
        vPoints, size_t(kMostInts), [] { return std::pair(0.0, 0.0f); }, point);
    // The points must rise strictly in their first number: 0, 0.5, 0.5 is refused, as is 0.5, 0.
    if constexpr (S::kReads)
        for (size_t i = 1; i < vPoints.size(); ++i)
            s.Check(vPoints[i - 1].first < vPoints[i].first);
}

template <class S> static void Pass(S& s, CLattice& lattice)
{
    s.Int(lattice.inputCount, 0, M::kMaxInputs);
    const auto number = [&](double& d) { s.Real(d); };
    std::vector<CLattice::TRow> vNone; // of an import that hasn't ended
    s.List(
        S::kReads || lattice.IsFinished() ? lattice.rows : vNone, size_t(kMostInts), [] { return CLattice::TRow(); },
        [&](CLattice::TRow& row) {
            s.List(
                row.inputs, size_t(M::kMaxInputs), [] { return 0.0; }, number);
            s.Real(row.output);
        });
    if constexpr (S::kReads) {
        // Each row brings its own count of inputs, so it's compared with inputCount before Finish
        // works on the rows. After an error, Finish isn't called at all.
        for (CLattice::TRow const& row : lattice.rows)
            s.Check(row.inputs.size() == size_t(lattice.inputCount));
        if (s.Check(true))
            lattice.Finish();
    }
}

template <class S> static void Pass(S& s, M& m)
{
    const auto observation = [&] { return M::Observation(&m); };
    s.EndLine();
    for (bool* p : { &m.expanded, &m.enabled, &m.timeInMilliseconds, &m.generates, &m.isOffset, &m.usesConditional })
        s.Bool(*p);
    s.Int(m.modifyMode, 0, M::kFirstVariable + int(Instrument::kMaxEntries));
    s.Int(m.firstComponentToModify, 0, kMostInts);
    s.List(
        m.moreComponentsToModify, Instrument::kMaxEntries, [] { return 0; }, [&](int& i) { s.Int(i, 0, kMostInts); });
    Pass(s, m.inputObservation);
    // One less than kMaxInputs, because inputObservation before it is the first input.
    s.List(m.inputObservations, size_t(M::kMaxInputs - 1), observation, [&](M::Observation& o) { Pass(s, o); });
    s.List(
        m.functions, size_t(M::kMaxFunctions), [&] { return M::GenericMappingFunction(&m); },
        [&](M::GenericMappingFunction& f) { Pass(s, f); });
    Pass(s, m.lattice);
    Pass(s, m.booleanSentence);
    s.Int(m.importCount, 0, M::kMaxImports);
    if constexpr (S::kReads) {
        s.Check(!m.functions.empty());
        // No word says whether a tree follows. The reader goes by importCount, so importTree has
        // to exist exactly when that count isn't 0, or the words after it are misread.
        if (m.importCount)
            m.importTree = std::make_unique<M::BooleanTreeNode>(nullptr);
    }
    if (m.importTree)
        Pass(s, *m.importTree);
}

// Owner: the instrument that modifiers refer to, and to which the content that was read moves later
template <class S> static void Pass(S& s, TInstrumentContent& instrument, Instrument& owner)
{
    using TComponent = Instrument::GSIComponentData;
    s.EndLine();
    Enum(s, instrument.state.polyphonyMode, InstrumentState::kPolyphonic + 1);
    Enum(s, instrument.state.pitchRemappingMode, InstrumentState::kObserveTranslated + 1);
    s.List(
        instrument.state.ranges, InstrumentState::kMaxRanges, [] { return MonophonicRange(); },
        [&](MonophonicRange& r) {
            s.EndLine();
            s.Text(r.label);
            s.Int(r.lowPitch, 0, 127);
            s.Int(r.highPitch, 0, 127);
            s.Int(r.pitchOffset, -127, 127);
        });
    s.List(
        instrument.components, Instrument::kMaxEntries, [] { return TComponent(); },
        [&](TComponent& c) {
            s.EndLine();
            s.Text(c.name);
            s.Int(c.componentNumber, 1, kMostInts);
            Enum(s, c.componentType, TComponent::kNumTypes);
            Enum(s, c.componentTriggeredBy, TComponent::kNumTriggers);
            s.Bool(c.tracksIncreasingMovement);
            s.Bool(c.triggeredByCC);
            s.Bool(c.triggeredByPitchBend);
            s.Int(c.ccNumber, 0, 127);
            // The rules are kept by component number, so the number must be read first. Writing
            // gives a component without rules the default ones, and rules whose number no
            // component has are left out.
            const auto it = instrument.articulationMatrix.find(c.componentNumber);
            RulesForAComponent rules = it == instrument.articulationMatrix.end() ? RulesForAComponent() : it->second;
            s.Bool(rules.defaultEnabled);
            s.Bool(rules.muted);
            using TRule = std::pair<std::string, RulesForAComponent::RuleEntry>;
            std::vector<TRule> vRules(rules.entries.begin(), rules.entries.end());
            s.List(
                vRules, Instrument::kMaxEntries, [] { return TRule(); },
                [&](TRule& rule) {
                    s.Text(rule.first);
                    s.Bool(rule.second.plays);
                    s.Bool(rule.second.silent);
                });
            if constexpr (S::kReads) {
                rules.entries = { vRules.begin(), vRules.end() };
                instrument.articulationMatrix[c.componentNumber] = std::move(rules);
            }
        });
    s.List(
        instrument.variables, Instrument::kMaxEntries, [] { return GSIVariable(); },
        [&](GSIVariable& v) {
            s.EndLine();
            s.Text(v.name);
            Enum(s, v.type, int(std::size(GSIVariable::typeNames)));
            s.Bool(v.userFacing);
            Enum(s, v.triggeredBy, int(std::size(GSIVariable::triggeredByNames)));
            Enum(s, v.updateMode, int(std::size(GSIVariable::updateModeNames)));
            s.Real(v.initValue);
            // The text has no current value, so a variable starts again at its initial one.
            if constexpr (S::kReads)
                v.SetValue(v.initValue);
        });
    s.List(
        instrument.modifiers, Instrument::kMaxEntries, [&] { return std::make_unique<M>(owner); },
        [&](std::unique_ptr<M>& p) {
            Pass(s, *p);
            if constexpr (S::kReads)
                p->RefersToItself();
        });
    s.EndLine();
}

void GenericScriptedInstrument::savePreset(std::ostringstream& text) const
{
    // The version also tells whether generating copies share an event; no other word does. The
    // line end that Pass writes first separates it from what follows.
    text << kTitle << ' ' << (HasGeneratingCopies() && !copiesShareEvent ? kCopiesApart : kWithSustain);
    CTextWriter writer(text);
    auto& self = const_cast<GenericScriptedInstrument&>(*this); // nothing changes it
    Pass(writer, self, self);
}

// Reads into content and not into the instrument itself, so a text that fails halfway leaves the
// instrument as it was. Returns the version of the text or kUnreadable.
int GenericScriptedInstrument::readPreset(std::istringstream& text, TInstrumentContent& content)
{
    std::string sTitle;
    int iVersion = kUnreadable;
    CTextReader reader(text);
    if (!(text >> sTitle) || sTitle != kTitle)
        return kUnreadable;
    reader.Int(iVersion, kWithoutSustain, kCopiesApart);
    if (reader.Check(true))
        Pass(reader, content, *this);
    // Comes after Pass, since only then are the modifiers there to be asked. Example: copies that
    // share an event are written with kWithSustain, which gives true here, and kCopiesApart gives
    // false.
    content.copiesShareEvent = iVersion < kCopiesApart && content.HasGeneratingCopies();
    return reader.Check(true) ? iVersion : kUnreadable;
}
}

/*
 * Builds the script editor's window and links its two text views to the shell. LayOut makes the
 * views, awakeFromNib sets them up, and JavaScriptMidiEditorWrapper forwards calls to the
 * controller as long as there is one. The script's text goes through the controller to the shell,
 * either on a run or, for a syntax check, after a pause in typing. What the script prints comes
 * back through appendConsoleText, which queues it. The console is one text in which m_lPrompt
 * parts the printed output from the command being typed, so code that changes this text has to
 * keep that offset right.
 */
#include "midi/scripts/editor/ScriptEditor.h"
#include "midi/scripts/javascript/MidiJavaScriptShell.h"
#include "platform/MainLoop.h"
#include "platform/kit/HostWindow.h"
#include <algorithm>
#include <sstream>

inline namespace vxdsp {

char const* const dspOpenScriptEditorNotification = "jsMidiOpenScriptEditorNotification";

static constexpr double kEditorFontSize = 11.0;
// Measured from the same edge, the button takes 4 to 26, the console 30 to 180 and the script 180
// to 480, so a change to one frame must leave room for its neighbours.
static constexpr KitRect kScriptFrame = { 0.0, 180.0, 640.0, 300.0 }, kConsoleFrame = { 0.0, 30.0, 640.0, 150.0 },
                         kButtonFrame = { 10.0, 4.0, 100.0, 22.0 };

// The controller keeps just a weak pointer to the result, so it is the scroll view, as owner of
// its document, that must keep the text alive afterwards.
template <class T> static KolxRef<T> AddText(KitView& view, KitRect const& frame)
{
    const auto pScroll = KitNew<KitScrollView>(frame);
    const auto pText = KitNew<T>();
    view.AddSubview(pScroll);
    pScroll->SetDocumentView(pText.Get());
    return pText;
}

// The cast holds because the layout is registered under the name that JavaScriptMIDIViewController
// passes to its base class. The two strings have to stay equal.
static void LayOut(KitViewController& viewController, KitView& view)
{
    auto& controller = static_cast<JavaScriptMIDIViewController&>(viewController);
    controller.scriptTextView = AddText<JavaScriptMIDISourceTextView>(view, kScriptFrame);
    controller.consoleTextView = AddText<JavaScriptMIDIConsoleTextView>(view, kConsoleFrame);
    const auto pButton = KitNew<KitButton>(KitButton::kPush, "Run Script", kButtonFrame);
    // The action holds a plain pointer to the controller, which is why the controller's destructor
    // takes the action away.
    pButton->action = [p = &controller](KitControl*) { p->goButton(); };
    controller.runButton = pButton;
    view.AddSubview(pButton);
}
// The variable exists for its initializer, which registers the layout before a controller is made.
[[maybe_unused]] static const bool s_bLaidOut = KitRegisterLayout("JavaScriptMIDIViewController", LayOut);

// The window

void JavaScriptMidiEditorWrapper::openEditor()
{
    // An editor that is already open keeps its controller, and with it the script, the console and
    // the command history.
    if (!m_pController)
        m_pController = KitNew<JavaScriptMIDIViewController>();
    KitShowInHostWindow(dspOpenScriptEditorNotification, "Script Editor", m_pController->View(), m_pController.Get());
}

void JavaScriptMidiEditorWrapper::closeEditor()
{
    if (!m_pController)
        return;
    // The window is found by the controller's view, so it is closed before the reference is
    // dropped. The destructor calls this method too, and finds a null controller if the editor was
    // closed before.
    KitCloseHostWindow(m_pController->View());
    m_pController = nullptr;
}

void JavaScriptMidiEditorWrapper::setShell(CMidiJavaScriptShell* pShell)
{
    if (m_pController)
        m_pController->shell = pShell;
}
void JavaScriptMidiEditorWrapper::setScriptString(std::string const& sText)
{
    if (m_pController)
        m_pController->scriptTextView->setSource(UTF16FromUTF8(sText));
}
std::optional<std::string> JavaScriptMidiEditorWrapper::getScriptString() const
{
    // No value means that there is no editor, which a caller can tell from an empty script.
    return m_pController ? std::optional(UTF8FromUTF16(m_pController->scriptTextView->source())) : std::nullopt;
}
void JavaScriptMidiEditorWrapper::setErrorLine(long lLine)
{
    if (m_pController)
        m_pController->scriptTextView->setErrorLine(lLine);
}
void JavaScriptMidiEditorWrapper::appendConsoleText(std::string const& sText)
{
    if (m_pController)
        m_pController->consoleTextView->appendConsoleText(sText);
}
void JavaScriptMidiEditorWrapper::clearConsoleText()
{
    if (m_pController)
        m_pController->consoleTextView->clearConsoleText();
}

JavaScriptMIDIViewController::~JavaScriptMIDIViewController()
{
    // runButton is set when the view is laid out, so without a loaded view there is nothing to
    // undo here.
    if (!IsViewLoaded())
        return;
    // The window may have been given another delegate since, and that one has to stay.
    if (KitWindow* const pWindow = View()->Window(); pWindow && pWindow->delegate == this)
        pWindow->delegate = nullptr;
    // Someone else may still hold the button, and its action would then call a controller that is
    // gone.
    runButton->action = nullptr;
}

void JavaScriptMIDIViewController::awakeFromNib()
{
    const KitFont font = KitFont::Monospaced(kEditorFontSize);
    scriptTextView->controller = this;
    scriptTextView->font = font;
    // This ends in didChangeText, so a first colouring and syntax check are due after the usual
    // pause.
    scriptTextView->setScriptSyntaxColors();
    consoleTextView->controller = this;
    consoleTextView->font = font;
    // Undo would change the text without moving m_lPrompt, and the prompt would no longer be where
    // the console looks for it.
    consoleTextView->style.undo = false;
    KitTextView::TStyle& style = scriptTextView->style;
    style.findBar = style.incrementalSearch = true;
    style.fontPanel = style.rich = false;
    style.tabInterval = style.typingTabInterval = 4.0 * font.CharacterWidth();
    style.typingFont = font;
    // Curly quotes and long dashes put in for typed ones would not be JavaScript.
    for (KitTextView* const p :
         { static_cast<KitTextView*>(scriptTextView), static_cast<KitTextView*>(consoleTextView) })
        p->style.dashSubstitution = p->style.quoteSubstitution = false;
}

void JavaScriptMIDIViewController::windowWillClose(KitWindow*)
{
    if (shell)
        shell->CloseEditor(0);
}

void JavaScriptMIDIViewController::goButton()
{
    if (!shell)
        return;
    // Cleared before the run, so that what the new run prints isn't wiped.
    consoleTextView->clearConsoleText();
    shell->UpdateFromScript(UTF8FromUTF16(scriptTextView->source()), false);
    if (KitWindow* const pWindow = View()->Window())
        pWindow->MakeFirstResponder(scriptTextView);
    shell->SetSettingDirty(true);
}

void JavaScriptMIDIViewController::checkJSSyntax(std::string const& sScript)
{
    if (shell)
        shell->CheckJSSyntax(sScript);
}

void JavaScriptMIDIViewController::evaluateJSFromPrompt(std::string const& sCommand)
{
    // The old mark goes first, so that an error line reported because of the command can stay.
    scriptTextView->setErrorLine(0);
    if (shell)
        shell->EvaluateCommand(sCommand.c_str());
}

// The script view

void JavaScriptMIDISourceTextView::setScriptSyntaxColors()
{
    // Words are parted by white space, so a literal that is continued on the next line has to end
    // in a space. A word that stands twice in a list, such as length, just stores the same colour
    // again.
    static constexpr struct { char const *m_pColor, *m_pWords; } kWords[] = {
        { "midiAPI",
          "Initialize ProcessMIDI HandleMIDI Reset Idle NeedsTimingInfo ResetParameterDefaults GetTimingInfo "
          "ParameterChanged GetParameter SetParameter UpdatePluginParameters Trace Event Note NoteOff NoteOn "
          "PolyPressure ControlChange ProgramChange ChannelPressure PitchBend send sendAfterMilliseconds "
          "sendAfterBeats sendAtBeat trace MIDI noteNumber noteName ccName allNotesOff normalizeStatus "
          "normalizeChannel normalizeData playing blockStartBeat blockEndBeat tempo meterNumerator meterDenominator "
          "cycling leftCycleBeat rightCycleBeat blockLength" },
        { "parameterDefinition",
          "PluginParameters name type unit minValue maxValue defaultValue numberOfSteps valueStrings "
          "disableAutomation hidden readOnly" },
        { "keyword",
          "this undefined null true false Infinity function switch do for while in if else return break continue "
          "case default with try catch finally throw var new typeof instanceof parseInt parseFloat constructor "
          "prototype const void eval" },
        { "nativeAPI",
          "Array concat join length pop push reverse shift slice sort toSource unshift Boolean Date getFullYear "
          "getYear getMonth getDate getDay getHours getMinutes getSeconds getMilliseconds getTime getTimezoneOffset "
          "getUTCFullYear getUTCMonth getUTCDate getUTCDay getUTCHours getUTCMinutes getUTCSeconds "
          "getUTCMilliseconds setFullYear setYear setMonth setDate setHours setMinutes setSeconds setMilliseconds "
          "setTime setUTCFullYear setUTCMonth setUTCDate setUTCHours setUTCMinutes setUTCSeconds setUTCMilliseconds "
          "toGMTString toLocaleString toLocaleDateString toLocaleTimeString toUTCString parse UTC Function "
          "Arguments caller length apply call Math abs acos asin atan atan2 ceil cos exp floor log max min pow "
          "random round sin sqrt tan LN2 LN10 LOG2E LOG10E PI SQRT1_2 SQRT2 Number toExponential toFixed "
          "toPrecision MAX_VALUE MIN_VALUE NEGATIVE_INFINITY POSITIVE_INFINITY NaN Object hasOwnProperty "
          "isPrototypeOf propertyIsEnumerable toLocaleString toString valueOf keys preventExtensions seal freeze "
          "String length charAt charCodeAt concat fromCharCode indexOf lastIndexOf match replace search slice split "
          "substr substring toLowerCase toUpperCase RegExp global ignoreCase lastIndex multiline source exec test" },
    };
    std::unordered_map<std::u16string, KitColor> colors; // a later list wins
    // KitColor::Named has to know the colour name of each list, as its result is dereferenced.
    for (auto const& list : kWords) {
        std::istringstream words(list.m_pWords);
        for (std::string sWord; words >> sWord;)
            colors[UTF16FromUTF8(sWord)] = *KitColor::Named(nullptr, list.m_pColor);
    }
    setKeywordColors(std::move(colors));
}

void JavaScriptMIDISourceTextView::didChangeText()
{
    constexpr double kPause = 0.5; // seconds
    // Each change queues a call with its own count, and a call does its work only if no change
    // came after it. With changes 1, 2 and 3 within half a second, the calls of 1 and 2 find
    // m_uChanges at 3 and do nothing, and the call of 3 colours the text. The weak pointer covers
    // a view that is gone by then.
    MainQueue::AsyncAfter(kPause, [p = KitWeak<JavaScriptMIDISourceTextView>(this), uChange = ++m_uChanges] {
        if (p && p->m_uChanges == uChange)
            p->parseAndHighlight();
    });
}

void JavaScriptMIDISourceTextView::parseAndHighlight()
{
    // ColorText also removes the background of a marked line, so the check, which may lead to a
    // new mark, has to come after it. An empty script is not checked.
    ColorText();
    if (controller && Length() > 0)
        controller->checkJSSyntax(UTF8FromUTF16(source()));
}

void JavaScriptMIDISourceTextView::keyDown(KitEvent const& event)
{
    if (event.key == KitKey::Return && event.Has(KitEvent::kOption)) {
        if (controller)
            controller->goButton();
        // The key ends here, so running the script doesn't add a line to it.
        return;
    }
    if (event.Has(KitEvent::kCommand | KitEvent::kOption)) {
        if (event.characters == u"[")
            return shiftLeft(SelectedRange());
        if (event.characters == u"]")
            return shiftRight(SelectedRange());
    }
    JavaScriptSourceTextView::keyDown(event);
}

// The console

void JavaScriptMIDIConsoleTextView::insertPrompt()
{
    // A console with no output yet gets no prompt here, and Append adds one with the first output.
    // Otherwise the offset lies behind the new character: with 3 characters of text, the prompt
    // goes to 3 and m_lPrompt becomes 4.
    if (Length() > 1)
        ReplaceRange({ Length(), 0 }, std::u16string(1, kPrompt));
    m_lPrompt = Length();
}

void JavaScriptMIDIConsoleTextView::clearConsoleText()
{
    SetString({});
    // The offset has to follow the text, or HasPrompt would read behind its end.
    m_lPrompt = 0;
}

void JavaScriptMIDIConsoleTextView::setSelectedRangeEOF()
{
    SetSelectedRange({ Length(), 0 });
    if (KitScrollView* const pScroll = EnclosingScrollView())
        pScroll->ScrollToEnd();
}

void JavaScriptMIDIConsoleTextView::appendConsoleText(std::string const& sText)
{
    constexpr long kMost = 1000000; // characters
    if (sText.empty())
        return;
    // The length is compared before sText is added, so the console can grow past the limit by what
    // was let through. The call that finds it too long puts the notice in place of the whole log,
    // the new text included.
    if (Length() > kMost) {
        SetString(UTF16FromUTF8("log length exceeded " + std::to_string(kMost) + " characters. log cleared.\n"));
        return insertPrompt();
    }
    // The call runs later, so it has its own copy of the text and a weak pointer to the view.
    MainQueue::Async([p = KitWeak<JavaScriptMIDIConsoleTextView>(this), sText] {
        if (p)
            p->Append(sText);
    });
}

void JavaScriptMIDIConsoleTextView::Append(std::string const& sText)
{
    KitScrollView* const pScroll = EnclosingScrollView();
    // Read before the text grows, because afterwards the scroller is no longer at the end. A
    // reader who has scrolled up is left there.
    const bool bAtEnd = pScroll && pScroll->VerticalScroller() == 1.0;
    const KitRange selection = SelectedRange();
    // New text goes in before the prompt character. With "ab", a line break and ">tr", m_lPrompt
    // is 4 and lAt is 3, so two new characters land before the ">" and m_lPrompt becomes 6.
    // Without a prompt the text goes to m_lPrompt itself and brings a ">" along, which m_lPrompt
    // then counts too.
    const long lAt = m_lPrompt - HasPrompt();
    const std::u16string sNew = UTF16FromUTF8(sText) + (HasPrompt() ? u"" : u">");
    ReplaceRange({ lAt, 0 }, sNew);
    SetTextColor({ 0, Length() }, KitColor::Text());
    m_lPrompt += long(sNew.size());
    // A selection at or behind the insertion moves along with its text, so typing goes on at the
    // same place in the command. One that starts in older output stays where it is.
    SetSelectedRange(
        { selection.location >= lAt ? selection.location + long(sNew.size()) : selection.location, selection.length });
    if (bAtEnd)
        pScroll->ScrollToEnd();
}

void JavaScriptMIDIConsoleTextView::keyDown(KitEvent const& event)
{
    if (event.key == KitKey::Return && event.Has(KitEvent::kOption)) {
        if (controller)
            controller->goButton();
        return;
    }
    // The text can get shorter by ways that don't pass through here, and the offset must not lie
    // behind its end.
    m_lPrompt = std::min(m_lPrompt, Length());
    const KitRange selection = SelectedRange();
    if (selection.location < m_lPrompt) // printed text can't be changed
        return setSelectedRangeEOF();
    switch (event.key) {
    case KitKey::Return:
        // With the caret in the middle of a command the line break would split it. At the end it
        // just follows the command, and evaluateCommandOnPrompt strips it.
        setSelectedRangeEOF();
        KitTextView::keyDown(event);
        return evaluateCommandOnPrompt();
    case KitKey::Delete:
        // With the caret right behind the prompt and nothing selected, the key would remove the
        // prompt itself.
        if (selection.location > m_lPrompt || selection.length > 0)
            return KitTextView::keyDown(event);
        return setSelectedRangeEOF();
    case KitKey::Left:
        KitTextView::keyDown(event);
        if (event.Has(KitEvent::kCommand | KitEvent::kControl)) { // but not past the prompt
            // The jump may have ended before the prompt. With m_lPrompt at 4 and the caret at 7, a
            // jump with Shift that selects back to 0 is cut to the three characters from 4 to 7,
            // and one without Shift leaves the caret at 4.
            const long lEnd = event.Has(KitEvent::kShift) ? std::max(SelectedRange().End(), m_lPrompt) : m_lPrompt;
            SetSelectedRange({ m_lPrompt, lEnd - m_lPrompt });
        }
        return;
    case KitKey::Up: return insertPreviousCommand();
    case KitKey::Down: return insertNextCommand();
    default: KitTextView::keyDown(event);
    }
}

void JavaScriptMIDIConsoleTextView::evaluateCommandOnPrompt()
{
    // The next Up key starts again from the newest command.
    m_uShown = 0;
    setSelectedRangeEOF();
    if (m_lPrompt < Length()) {
        std::u16string sCommand = string().substr(size_t(m_lPrompt));
        // Line breaks go wherever they stand, so a command pasted as several lines is joined into
        // one.
        std::erase_if(sCommand, [](char16_t c) { return c == u'\n' || c == u'\r'; });
        const auto isSpace = [](char16_t c) { return c == u' ' || c == u'\t'; };
        // base() points just behind the last character that isn't a space, so the tail is cut from
        // there. A command of spaces alone becomes empty, is still passed on, but isn't kept in
        // the history.
        sCommand.erase(std::find_if_not(sCommand.rbegin(), sCommand.rend(), isSpace).base(), sCommand.end());
        sCommand.erase(sCommand.begin(), std::find_if_not(sCommand.begin(), sCommand.end(), isSpace));
        if (sCommand == u"clear")
            clearConsoleText();
        else if (controller)
            controller->evaluateJSFromPrompt(UTF8FromUTF16(sCommand));
        if (!sCommand.empty())
            m_vHistory.push_back(sCommand);
    }
    // What the command prints is queued, so it arrives when this prompt is already there and is
    // put above it. After "clear" the text is empty and no prompt appears yet.
    insertPrompt();
    setSelectedRangeEOF();
}

void JavaScriptMIDIConsoleTextView::ReplaceCommand(std::u16string const& sCommand)
{
    ReplaceRange({ m_lPrompt, Length() - m_lPrompt }, sCommand);
    setSelectedRangeEOF();
}
void JavaScriptMIDIConsoleTextView::insertPreviousCommand()
{
    // The sample isn't part of the history, so m_uShown stays 0.
    if (m_vHistory.empty())
        ReplaceCommand(u"Trace('hello world');"); // shows what can be done here
    else if (m_uShown < m_vHistory.size())
        ReplaceCommand(m_vHistory[m_vHistory.size() - ++m_uShown]);
}
void JavaScriptMIDIConsoleTextView::insertNextCommand()
{
    // At 1 the newest command is shown and there is nothing newer. With the history a, b, c, three
    // Up keys lead to index 0 and m_uShown 3, and Down then makes it 2 and shows index 1, which is
    // b.
    if (m_uShown >= 2)
        ReplaceCommand(m_vHistory[m_vHistory.size() - --m_uShown]);
}
}

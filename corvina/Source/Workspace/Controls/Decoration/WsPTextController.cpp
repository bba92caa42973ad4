/*
 * Connects the form's rows for text, font, alignment and colours with the text plugin. Form fields
 * write properties of this controller, which pass the change to the plugin and reload the values
 * shown; typing takes a path of its own through textDidChange(), which also merges keys into undo
 * steps. An empty text means that the placeholder is in use, and many methods branch on this.
 * Style changes go through restyle(), which picks the placeholder, the text view or the stored
 * runs as its target.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextController.h"

#include <QFontDialog>
#include <QPushButton>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/NodeTitle.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Decoration/PatchWatch.h"
#include "corvina/Source/Workspace/Controls/Decoration/TextDefaults.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsMonoFontTextView.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"
#include "frameworks/Tessel/SegmentedControl.h"
#include "platform/ui/Form.h"
#include "platform/ui/Multiple.h"

namespace {

constexpr double longestTypingPause = 15;  // seconds

// A placeholder has alignment and background of its own.
constexpr const char* notPlaceholder = "!usingDefaultString";

struct AlignmentSegment {
    TextAlignment alignment;
    const char* picture;
    const char* actionName;
};

// The position in this table is the segment number that the control, alignmentSegment() and
// setAlignmentSegment() exchange: 0 is left and 3 is justified. Buttons and undo names follow the
// same order.
constexpr AlignmentSegment alignmentSegments[] = {
    {TextAlignment::Left, "textLeft", QT_TRANSLATE_NOOP("WsPTextController", "Left Align Text")},
    {TextAlignment::Center, "textCenter", QT_TRANSLATE_NOOP("WsPTextController", "Center Align Text")},
    {TextAlignment::Right, "textRight", QT_TRANSLATE_NOOP("WsPTextController", "Right Align Text")},
    {TextAlignment::Justified, "textJustified", QT_TRANSLATE_NOOP("WsPTextController", "Justify Text")},
};
constexpr int alignmentCount = std::size(alignmentSegments);

void addAlignmentRow(Form& form)
{
    auto* control = new SegmentedControl;
    control->setTracking(SegmentedControl::Tracking::SelectOne);
    control->setSegmentCount(alignmentCount);
    for (int i = 0; i < alignmentCount; ++i) {
        control->segment(i).setImage(Picture::named(alignmentSegments[i].picture));
        control->segment(i).toolTip = WsPTextController::tr(alignmentSegments[i].actionName);
    }
    const auto show = [control](const QVariant& segment) { control->setSelectedSegment(segment.toInt()); };
    form.field(WsPTextController::tr("Alignment:"), "alignmentSegment", control, show)
        .enabled("parametersActive")
        .enabled(notPlaceholder);
    QObject::connect(control, &SegmentedControl::clicked, &form, [&form](int i) { form.write("alignmentSegment", i); });
}

void addFontRow(Form& form)
{
    auto* button = new QPushButton;
    // Shared by the two lambdas, so that the dialog opens with the font that the button stands
    // for. If several texts are selected, that is the font of the first.
    const auto shown = std::make_shared<QFont>();
    const auto show = [button, shown](const QVariant& font) {
        *shown = (isMultiple(font) ? font.value<Multiple>().first : font).value<QFont>();
        button->setText(isMultiple(font)
                ? WsPTextController::tr("Multiple Selected")
                : QStringLiteral("%1 %2").arg(shown->family()).arg(QFontInfo(*shown).pointSize()));
    };
    form.field(WsPTextController::tr("Font:"), "font", button, show).enabled("parametersActive");
    QObject::connect(button, &QPushButton::clicked, &form, [&form, shown] {
        auto* panel = new QFontDialog(*shown, &form);
        panel->setAttribute(Qt::WA_DeleteOnClose);
        // The dialog does not block, so the user can change the patch while it is open. The watch
        // is created with the dialog, and a font chosen after such a change is dropped instead of
        // landing in another patch.
        const auto take = [&form, patch = std::make_shared<PatchWatch>()](const QFont& font) {
            if (!patch->hasChanged())
                form.write("font", font);
        };
        QObject::connect(panel, &QFontDialog::fontSelected, &form, take);
        panel->open();
    });
}

}  // namespace

WsPTextController::WsPTextController(WsPluginFactory& plugin) : WsPluginController(plugin) {}

WsPTextController::~WsPTextController() = default;

WsPTextPlugin& WsPTextController::control() const { return static_cast<WsPTextPlugin&>(*plugin()); }

// ---- The text ------------------------------------------------------------------------------------------------------

bool WsPTextController::usingDefaultString() const { return control().text().empty(); }

bool WsPTextController::isTextViewFirstResponder() const { return m_textView && m_textView->hasFocus(); }

AttributedString WsPTextController::text() const
{
    // In Edit mode an empty text stays empty, and the view shows a hint instead. With the focus in
    // the view the placeholder gives way, so that the user does not type into it.
    const bool showsPlaceholder = usingDefaultString() && mode() == Mode::Layout && !isTextViewFirstResponder();
    return showsPlaceholder ? control().defaultAttributedString() : control().text();
}

void WsPTextController::setText(const AttributedString& text, const QString& undoString)
{
    control().setText(text, undoString);
    // An empty text has no first run to take a style from, so the remembered defaults stay as they
    // are.
    if (!text.empty())
        textDefaults::rememberFontAndColor(text.front().attributes());
}

void WsPTextController::setTextAndRefresh(const AttributedString& text)
{
    willReloadValues();
    setText(text);
    didReloadValues();
}

QString WsPTextController::layoutNote()
{
    return tr(
        "Patches without a text of their own show what you type here. To give a patch its own, click Edit, and then "
        "the text on the stage.");
}

QString WsPTextController::editNote() const
{
    const auto node = currentNode();
    if (!node)
        return {};
    const auto title = titleOf(*node->engineNode());
    // The node shows another node's text here, so the note names that node and the checkbox that
    // gives this one its own.
    if (!parametersActive()) {
        return tr("“%1” shows the text of “%2”. For a text of its own, tick “%3”.")
            .arg(title, titleOf(*nodeInEffect()->engineNode()), overrideSettingText());
    }
    if (!node->isPatch() && usingDefaultString())
        return tr("Each patch shows its own text. What you type here replaces it in all patches of “%1”.").arg(title);
    // Past the checks above, a group's text applies to its patches unless they override it. For a
    // single patch the wording depends on whether any node's setting is in effect.
    const auto note = !node->isPatch()
        ? tr("All patches of “%1” show this text, except where “%2” is ticked.").arg(title, titleOfOverride(node.get()))
        : nodeInEffect() ? tr("Only “%1” shows this text.").arg(title)
                         : tr("Only “%1” shows this text: each patch has its own.").arg(title);
    return control().hasRoomForText() ? note
                                      : note + ' '
            + tr("The arrow in its corner means that lines are missing: choose a smaller font, or click Layout and "
                 "draw the text larger.");
}

void WsPTextController::showText(bool isBeingEdited)
{
    // When editing begins, the stored text is shown even if it is empty. Asking text() instead
    // would depend on whether the view already reports the focus.
    if (plugin() && m_textView)
        m_textView->showText(isBeingEdited ? control().text() : text(), textAttributes());
}

// ---- Typing --------------------------------------------------------------------------------------------------------

// Continuous typing is one undo step, but no undo group stays open, because it could capture other edits. Saving ends
// the step, too: what is typed afterwards must mark the concert as changed.
void WsPTextController::textDidChange()
{
    if (!plugin())
        return;
    auto* undo = document()->undoManager();
    const auto before = undo->state();
    // Must be worked out before endUndoGrouping() clears m_typingState. Say the first key moves
    // the undo state from 7 to 8 and stores 8: the next key finds 8 and continues the step. If
    // another edit has made it 9, the key registers a step of its own.
    const bool continues = m_typingState == before && !undo->canRedo() && document()->hasUnautosavedChanges();
    endUndoGrouping();
    // Only the values that typing can alter elsewhere in the form are announced. The text is left
    // out, because the view already shows it.
    willChange("usingDefaultString");
    willChange("editNote");
    {
        // A continuing key registers nothing, so undo goes back to the text before the first key.
        // The block ends the suppression before the changes are announced.
        const UndoRegistrationDisabled disabled(continues ? undo : nullptr);
        setText(m_textView->attributedString());
    }
    didChange("editNote");
    didChange("usingDefaultString");
    // A first key that left the undo state as it was has registered no step, so there is none that
    // later keys could continue.
    if (continues || undo->state() != before) {
        m_typingState = undo->state();
        // The call set by the previous key was cancelled above, so the time runs from the latest
        // key: with keys at 0 and 10 seconds, the step ends at 25.
        m_delayed.perform("endUndoGrouping", longestTypingPause, [this] { endUndoGrouping(); });
    }
}

void WsPTextController::endUndoGrouping()
{
    m_typingState.reset();
    m_delayed.cancelAll();
}

// ---- Styles --------------------------------------------------------------------------------------------------------

TextAttributes WsPTextController::textAttributes() const { return control().textAttributes(); }

// For the placeholder only the style is stored. A real text is rebuilt from its plain string with
// this one style, so differences between its parts are lost.
void WsPTextController::setTextAttributes(const TextAttributes& attributes)
{
    willReloadValues();
    if (usingDefaultString())
        control().setTextAttributes(attributes);
    else
        control().setText(AttributedString::styled(control().text().string(), attributes));
    didReloadValues();
}

// Changes the style of the placeholder, or of the text: through the text view, which may have a selection, or else in
// each run.
void WsPTextController::restyle(const std::function<void(WsMonoFontTextView&)>& inView,
    const std::function<void(TextAttributes&)>& change, const QString& undoString)
{
    const auto changed = [&](TextAttributes attributes) {
        change(attributes);
        return attributes;
    };
    willReloadValues();
    if (usingDefaultString()) {
        control().setTextAttributes(changed(textAttributes()));
    } else if (m_textView) {
        inView(*m_textView);
        // This setText() also remembers the style of the first run as the default for new texts.
        // The branch below stores the runs directly and leaves the defaults alone.
        setText(m_textView->attributedString(), undoString);
    } else {
        AttributedString text;
        // Each run keeps its other attributes: if a red and a blue run are centred, they stay red
        // and blue.
        for (const auto& run : control().text())
            text.append(run.text, changed(run.attributes()));
        control().setText(text, undoString);
    }
    didReloadValues();
}

int WsPTextController::alignmentSegment() const
{
    // An alignment that is not in the table would give 4, one past the last segment.
    const auto* segment =
        std::ranges::find(alignmentSegments, textAttributes().alignment, &AlignmentSegment::alignment);
    return int(segment - alignmentSegments);
}

void WsPTextController::setAlignmentSegment(int segment)
{
    // A refused click reloads the values, so that the control shows the stored alignment again.
    // The range check also protects the table access below.
    if (usingDefaultString() || segment < 0 || segment >= alignmentCount)
        return reloadValues();
    const auto alignment = alignmentSegments[segment].alignment;
    textDefaults::rememberAlignment(alignment);
    restyle([&](auto& view) { view.applyAlignment(alignment); },
        [&](auto& attributes) { attributes.alignment = alignment; }, tr(alignmentSegments[segment].actionName));
}

void WsPTextController::setFont(const QFont& font)
{
    restyle([&](auto& view) { view.applyFont(font); }, [&](auto& attributes) { attributes.font = font; });
}

void WsPTextController::setTextColor(const QColor& color)
{
    restyle([&](auto& view) { view.applyColor(color); }, [&](auto& attributes) { attributes.color = color; });
}

QColor WsPTextController::backgroundColor() const { return control().backgroundColor(); }

void WsPTextController::setBackgroundColor(const QColor& color)
{
    willReloadValues();
    control().setBackgroundColor(color);
    didReloadValues();
}

void WsPTextController::backgroundColorDidChange(const QColor& color)
{
    // The placeholder has a background of its own, so the colour is refused and the field goes
    // back to the stored one.
    if (usingDefaultString())
        return reloadValues();
    setBackgroundColor(color);
    // Remembered here and not in setBackgroundColor(), so that only a colour set through the
    // form's property becomes a default.
    textDefaults::rememberBackgroundColor(color);
}

bool WsPTextController::hideBackground() const { return control().hideBackground(); }

void WsPTextController::setHideBackground(bool hides)
{
    willChange("hideBackground");
    control().setHideBackground(hides);
    didChange("hideBackground");
}

// ---- The panes -----------------------------------------------------------------------------------------------------

// The form keeps this inspector alive, and so does each connection.
void WsPTextController::addTextView(Form& form)
{
    auto* view = new WsMonoFontTextView;
    m_textView = view;
    const auto show = [this, view](const QVariant&) {
        if (plugin()) {
            // The hint is for Edit mode only, as the layout inspector shows the placeholder text.
            // It is blank while the node's parameters are inactive, because nothing can be typed
            // then.
            if (const auto node = document()->currentNode(); node && mode() == Mode::Edit) {
                const auto hint = tr("Type here the text for “%1”").arg(titleOf(*node->engineNode()));
                view->setPlaceholderText(parametersActive() ? hint : QString());
            }
            view->showText(text(), textAttributes());
            view->showBackgroundColor(backgroundColor());
        }
    };
    form.field(tr("Text:"), "text", view, show).enabled("parametersActive");
    // Each pane that is built replaces m_textView. The handlers work on m_textView and not on the
    // sender, so signals from an earlier pane's view are ignored.
    const auto on = [view, controller = self(this)](auto signal, auto call) {
        QObject::connect(view, signal, view, [view, controller, call] {
            if (controller->m_textView == view)
                call();
        });
    };
    on(&WsMonoFontTextView::typed, [this] { textDidChange(); });
    on(&WsMonoFontTextView::editingBegan, [this] { showText(true); });
    // Leaving the view closes the typing step, and an empty text in the layout inspector gives way
    // to the placeholder again.
    on(&WsMonoFontTextView::editingEnded, [this] {
        endUndoGrouping();
        showText(false);
    });
}

void WsPTextController::addTextRows(Form& form)
{
    addFontRow(form);  // above the text, whose first size is small on the stage
    addAlignmentRow(form);
    addTextView(form);
    addColorRows(form);
}

void WsPTextController::addStyleRows(Form& form)
{
    addFontRow(form);
    addColorRows(form);
}

void WsPTextController::addColorRows(Form& form)
{
    form.color(tr("Text Color:"), "textColor").enabled("parametersActive");
    // The placeholder can have its own text colour, which restyle() stores, but not its own choice
    // of background, hence the second condition.
    form.color(tr("Background Color:"), "backgroundColor").enabled("parametersActive").enabled(notPlaceholder);
}

std::unique_ptr<QWidget> WsPTextController::newLayoutView()
{
    auto form = newForm();
    form->note("layoutNote");
    addTextRows(*form);
    form->checkBox(tr("Hide Frame"), "hideBackground");
    return form;
}

WsPluginController::Views WsPTextController::newEditViews()
{
    auto form = newForm();
    addOverrideRow(*form);
    form->note("editNote");
    addTextRows(*form);
    return {.attributes = std::move(form)};
}

void WsPTextController::awakeLayoutInspector()
{
    WsPluginController::awakeLayoutInspector();
    reloadValues();  // the placeholder depends on the mode
}

void WsPTextController::destroyLayoutInspector()
{
    // Also cancels the delayed call, which would otherwise still be due after the pane is gone.
    endUndoGrouping();
    WsPluginController::destroyLayoutInspector();
}

void WsPTextController::destroyEditInspector()
{
    endUndoGrouping();
    WsPluginController::destroyEditInspector();
}

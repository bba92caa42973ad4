/*
 * Builds the inspector's tabs and chooses those that suit the selected nodes. The tabs are made
 * once, when inspectors() first needs them, and reused for later selections. Their forms are bound
 * by key names to m_attributes or m_tuning, so showing another node only takes a notification that
 * the values have changed. The user's tab is remembered by its title, which lets the choice
 * survive a change to a node with other tabs. The forms are detached when this object is
 * destroyed.
 */
#include "corvina/Source/Patchlist/Inspectors/PatchListInspectors.h"

#include <QApplication>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Focus/WsTabbedViewObject.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsTuningEngine.h"
#include "corvina/Source/Mixer/Views/WsMIDISourceController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserController.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/UI/Formatters/WsTimeSigFormatter.h"
#include "corvina/Source/UI/Menus/WsPopUpButton.h"
#include "corvina/Source/UI/Views/WsIconPicker.h"
#include "pelionpro/core/Time/PnSong.h"
#include "platform/ui/Form.h"
#include "platform/ui/FormColumns.h"
#include "platform/ui/TextField.h"

namespace {

// Holds the fields of a tab. Return in one of them returns the keyboard focus to the patch list, where the arrow keys
// choose the next patch.
class Fields : public QWidget {
public:
    explicit Fields(WsPatchListController& patchList) : m_patchList(&patchList) {}

protected:
    void keyPressEvent(QKeyEvent* event) override
    {
        const bool isReturn = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
        // Return in a widget that takes no typing keeps its usual handling, as it does once the
        // patch list is gone.
        if (isReturn && m_patchList && takesTyping(QApplication::focusWidget()))
            m_patchList->takeFocus();
        else
            QWidget::keyPressEvent(event);
    }

private:
    QPointer<WsPatchListController> m_patchList;  // may be destroyed earlier
};

// Looks up the texts of these free functions in a fixed context, as they have no class whose tr()
// they could use.
QString tr(const char* text) { return QCoreApplication::translate("PatchListInspectors", text); }

QList<Form::Choice> rootKeys()
{
    QList<Form::Choice> keys;
    for (const auto& name : NodeTuning::keyNames())
        keys.append({name, int(keys.size())});
    return keys;
}

// The key isEnabled decides whether the tempo can be edited. A leading "!" negates it, which the
// concert uses to lock the field while the tempo comes from MIDI.
void addTempoField(Form& form, const QString& isEnabled)
{
    // With fewer decimals, the click would drift away from a song of a few minutes.
    const NumberRange range {.minimum = kPnLowestTempo, .maximum = kPnHighestTempo, .decimals = 2, .unit = tr(" BPM")};
    form.number(tr("Tempo:"), "tempo", range).enabled(isEnabled).toolTip(tr("Quarter notes in a minute, also in 6/8."));
}

void addTempoRows(Form& form)
{
    form.checkBox(tr("Tempo"), "hasTempo");
    addTempoField(form, "hasTempo");
}

void addTimeSignatureRows(Form& form)
{
    form.checkBox(tr("Time Signature"), "hasTimeSignature");
    form.number(tr("Beats:"), "timeSignatureNumerator", WsTimeSigFormatter::range()).enabled("hasTimeSignature");
    QList<Form::Choice> notes;
    // Doubling leaves just the powers of two, up to and including the shortest beat. The value is
    // the denominator itself: "1/8" writes 8.
    for (int note = 1; note <= kPnShortestBeat; note *= 2)
        notes.append({"1/" + QString::number(note), note});
    form.popUp(tr("Beat:"), "timeSignatureDenominator", notes).enabled("hasTimeSignature");
}

void addIconRow(Form& form, const WsPatchListController& patchList)
{
    constexpr int wellSize = 48;
    auto* picker = new WsIconPicker;
    picker->setAccessibleName(tr("Icon"));
    picker->setFixedSize(wellSize, wellSize);
    picker->popUp().dataSource = {
        .numberOfIcons = [] { return int(WsPreferences::icons().size()); },
        .iconAtIndex = &WsPreferences::iconAtIndex,
        .selectedIndex =
            [&patchList] {
                // Asked for anew each time, so the index follows the selection. The patch list is
                // captured by reference and must exist whenever the picker asks.
                const auto nodes = patchList.selectedNodes();
                // Several nodes may have different icons, so the first icon is marked then, as it
                // is if the index found is negative.
                return nodes.size() == 1
                    ? std::max(int(WsPreferences::indexOfIconWithPath(nodes.first()->imagePath())), 0)
                    : 0;
            },
    };
    // The value itself is not used, because the picker gets its index from the data source above.
    // Reloading is enough.
    form.field(tr("Icon:"), "imagePath", picker, [picker](const QVariant&) { picker->reloadData(); });
    QObject::connect(picker, &JxIconPicker::picked, &form, [&form, picker](int index) {
        if (const auto path = WsPreferences::iconPathAtIndex(index); !path.isEmpty())
            form.write("imagePath", path);
        // Done even if no path was written, so that the picker shows the node's icon again and not
        // the one just clicked.
        picker->reloadData();
    });
}

// The menu shows the port's own names for its channels.
void addProgramChangeChannelRow(Form& form, const NodeAttributes& attributes)
{
    // The menu is built anew whenever this key is notified, since it depends on the port as well
    // as on the channel. The port is read at that moment, so attributes must outlive the form's
    // use of it.
    auto* popUp = new WsPopUpButton;
    form.field(tr("Channel:"), "programChangeChannel", popUp, [&form, &attributes, popUp](const QVariant& channel) {
        popUp->setMenu(WsMIDISourceController::makeMIDIInputChannelMenuForPort(attributes.programChangePort(),
            [&form](const QAction* item) { form.write("programChangeChannel", item->data()); }));
        // Comes after setMenu(), because the channel is to be selected in the new menu.
        WsMIDISourceController::updateMIDIChannelForPopUpSelectedTag(*popUp, channel.toInt());
    });
}

Form* newProgramForm(const WsPatchListController& patchList)
{
    auto* form = new Form;
    addIconRow(*form, patchList);
    form->checkBox(tr("Program Change Number"), "hasProgramChange");
    // Program numbers in MIDI have seven bits, so 127 is the highest.
    form->number(tr("Number:"), "programChange", {.maximum = 127}).enabled("hasProgramChange");
    form->note("duplicateProgramChangeWarning").shown("duplicateProgramChange");
    return form;
}

void addTimeRows(Form& form)
{
    addTempoRows(form);
    addTimeSignatureRows(form);
}

Form* newPatchChangeForm()
{
    auto* form = new Form;
    form->checkBox(tr("Deferred Patch Change"), "hasDeferredPatchChange")
        .enabled("canDeferPatchChange")
        .toolTip(tr("The next patch waits until all keys and pedals are released."));
    form->checkBox(tr("Instantly Silence Previous Patch"), "hasInstantlyKillsPatches");
    return form;
}

Form* newConcertForm(const NodeAttributes& attributes)
{
    auto* form = new Form;
    // The third argument is a key, not a fixed list, so the menu can follow the devices when
    // devicesUpdated() notifies it.
    form->popUp(tr("Program Changes from:"), "programChangePortIndex", "deviceList");
    addProgramChangeChannelRow(*form, attributes);
    form->popUp(tr("Pan Law:"), "panLaw",
        {{tr("Balance"), kPnBalance}, {tr("Constant Power, -3 dB"), kPnConstantPower},
            {tr("Constant Power, 0 dB"), kPnConstantPowerFullCentre}});
    return form;
}

// ---- Tuning --------------------------------------------------------------------------------------------------------

void addButton(Form& form, const QString& title, const QString& shownKey, const std::function<void()>& action)
{
    auto* button = new QPushButton(title);
    button->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    // The form is the context of the connection, so the action is not called after the form is
    // destroyed.
    QObject::connect(button, &QPushButton::clicked, &form, action);
    // A button has no value to show. It is bound to the key only to become a row that can be
    // hidden, and its setter does nothing.
    form.field({}, shownKey, button, [](const QVariant&) {}).shown(shownKey);
}

// Holds the rows of all modes at once; the keys given to shown() leave those of the current mode.
// In mode 3, these are the second root key, both stretches and the reset button. The buttons keep
// a reference to tuning, which must exist when they are clicked.
Form* newTuningForm(NodeTuning& tuning)
{
    auto* form = new Form;
    auto* mode = form->popUp(tr("Tuning:"), "tuningModeIndex", "tuningModeList").field();
    mode->setMinimumWidth(180);  // room for the names of all presets
    form->popUp(tr("Preset:"), "presetFilename", "presetList")
        .enabled("hasAvailblePresets")
        .shown("tuningModeIsPreset");
    form->popUp(tr("Root Key:"), "presetRootKey", rootKeys()).shown("tuningModeIsPreset");
    addButton(*form, tr("Copy to User Tuning"), "tuningModeIsPreset", [&] { tuning.copyPresetTuningToUserTuning(); });
    form->popUp(tr("Type:"), "hermodeType",
            {{tr("Thirds and Fifths"), WsTuningEngine::ThirdsAndFifths}, {tr("Sevenths, too"), WsTuningEngine::SeventhsToo}})
        .shown("tuningModeIsHermode");
    form->number(tr("Depth:"), "hermodeDepth", {.maximum = 100, .unit = " %"}).shown("tuningModeIsHermode");
    form->popUp(tr("Root Key:"), "userRootKey", rootKeys()).shown("tuningModeIsUser");
    // The upper bound is the number from which NodeTuning subtracts for the inverted stretch,
    // which is thus 0 at the top of this range.
    const NumberRange stretch {.maximum = 200, .decimals = 1, .unit = tr(" ct")};
    form->number(tr("Upper Stretch:"), "userStretchUpper", stretch).shown("tuningModeIsUser");
    form->number(tr("Lower Stretch:"), "userStretchLower", stretch).shown("tuningModeIsUser");
    addButton(*form, tr("Reset"), "tuningModeIsUser", [&] { tuning.resetUserTuning(); });
    return form;
}

// Makes half an octave, so that two forms can stand side by side: 0 gives "user0" to "user5", and
// 6 gives "user6" to "user11".
Form* newOffsetsForm(int firstOffset)
{
    auto* form = new Form;
    for (int offset = firstOffset; offset < firstOffset + NodeTuning::octave / 2; ++offset) {
        const auto key = QStringLiteral("user%1").arg(offset);
        // The fixed title is right only for root key C. The label key replaces it when the root
        // key moves: with root key 5, "user7" is titled "C:" instead of "G".
        form->number(NodeTuning::keyNames()[offset], key,
                {.minimum = -100, .maximum = 100, .decimals = 1, .unit = tr(" ct")})
            .titleFrom(key + "Label")
            .shown("tuningModeIsUser");
    }
    return form;
}

// Who wants a second sound looks here first, and would lose the one that the patch has.
std::unique_ptr<QWidget> newLibraryView(WsBrowser& browser)
{
    auto view = std::make_unique<QWidget>();
    view->setToolTip(
        PatchListInspectors::tr("For a further patch, click + above the Patch List first.\n"
                                "Other instruments, such as pianos: right-click the instrument in the channel strip."));
    auto* hint = new QLabel(PatchListInspectors::tr(
        "To add a sound, drag a channel strip to the others. A click replaces all sounds of this patch."));
    hint->setMargin(4);
    auto* rows = new QVBoxLayout(view.get());
    rows->setContentsMargins({});
    rows->setSpacing(0);
    rows->addWidget(hint);
    // The stretch of 1 gives the browser all remaining height, while the hint keeps its own.
    rows->addWidget(new WsBrowserPlace(browser, WsBrowser::Inspector), 1);
    return view;
}

}  // namespace

PatchListInspectors::PatchListInspectors(WsPatchListController& patchList, WsDocument* document)
    : m_patchList(patchList),
      m_document(document),
      m_attributes(patchList),
      m_tuning(document, [this] { return m_attributes.node(); })
{
}

PatchListInspectors::~PatchListInspectors()
{
    // Comes before the forms are detached, so that nothing read meanwhile reaches for the patch
    // list.
    m_attributes.forgetPatchList();
    // A form can outlive this object, but m_attributes and m_tuning cannot, so it must not keep a
    // pointer to them. Forms that are gone already are skipped.
    for (const auto& form : std::as_const(m_forms))
        if (form)
            form->setObject(nullptr);
}

// ---- The tabs ------------------------------------------------------------------------------------------------------

PatchListInspectors::Tab PatchListInspectors::tabWithForms(
    const QList<Form*>& forms, Observable& object, const QString& title)
{
    // The forms sit in a Fields widget, to which Return comes when a field has not handled it.
    auto columns = std::make_unique<Fields>(m_patchList);
    auto* layout = new FormColumns(columns.get());
    for (auto* form : forms) {
        layout->addWidget(form, 0, Qt::AlignTop);
        form->setObject(&object);
        // Remembered for the destructor, which has to detach the form.
        m_forms.append(form);
    }
    layout->addStretch(1);
    return WsTabbedViewObject::tabWithViewTitle(scrolledTabContent(std::move(columns)), title);
}

void PatchListInspectors::makeTabs()
{
    // Patch, set and concert share this title on purpose of the lookup by title: whoever goes from
    // a patch to a set stays in the attributes.
    const auto attributes = tr("Attributes");
    auto* timeForm = new Form;
    addTimeRows(*timeForm);
    m_patchTab = tabWithForms({newProgramForm(m_patchList), timeForm, newPatchChangeForm()}, m_attributes, attributes);
    auto* setForm = new Form;
    // The text is also the condition, so the note takes no room while it is empty.
    setForm->note("silenceNote").shown("silenceNote");
    addTimeRows(*setForm);
    m_setTab = tabWithForms({setForm}, m_attributes, attributes);

    auto* concertForm = new Form;
    concertForm->note("silenceNote").shown("silenceNote");
    concertForm->note("effectsNote");
    addTempoField(*concertForm, "!followMIDITempo");
    concertForm->checkBox(tr("Get Tempo from MIDI Input"), "followMIDITempo");
    concertForm->popUp(tr("MIDI Clock from:"), "midiClockPortIndex", "deviceList").enabled("followMIDITempo");
    addTimeSignatureRows(*concertForm);
    m_concertTab = tabWithForms({concertForm, newConcertForm(m_attributes)}, m_attributes, attributes);

    // The empty title keeps this tab from being remembered as the user's choice, see
    // tabWasSelectedAtIndex().
    m_multipleTab =
        WsTabbedViewObject::tabWithViewTitle(messageTabContent(tr("Multiple patches are currently selected.")), {});

    m_tuningTab = tabWithForms(
        {newTuningForm(m_tuning), newOffsetsForm(0), newOffsetsForm(NodeTuning::octave / 2)}, m_tuning, tr("Tuning"));

    // Without a window or its browser, m_libraryTab stays null and inspectors() leaves it out.
    const auto* window = m_document->mainWindowController();
    if (auto* browser = window ? window->browserController().browser() : nullptr) {
        m_libraryTab = WsTabbedViewObject::tabWithViewTitle(tabContent(newLibraryView(*browser)), tr("Patch Library"));
        m_libraryTab->setPadding(0);
    }
}

WsInspectorOwner::Tabs PatchListInspectors::inspectors()
{
    const auto nodes = m_patchList.selectedNodes();
    // makeTabs() needs the document, so there are no tabs without one.
    if (!m_document)
        return {};
    // The patch tab stands for all of them, as makeTabs() creates them together. Creating them
    // again would append further forms to m_forms.
    if (!m_patchTab)
        makeTabs();
    updateTuningTab();
    if (nodes.size() != 1)
        return m_inspectors = {m_multipleTab};
    const auto& node = *nodes.first();
    m_inspectors.clear();
    // The library has to come first: showLibrary() relies on index 0 to reach it.
    if (node.isPatch() && m_libraryTab)
        m_inspectors.append(m_libraryTab);
    m_inspectors << (node.isPatch() ? m_patchTab : node.isSet() ? m_setTab : m_concertTab) << m_tuningTab;
    return m_inspectors;
}

QString PatchListInspectors::headerTitle() const
{
    const auto nodes = m_patchList.selectedNodes();
    if (nodes.isEmpty())
        return tr("Patch List Inspector");
    if (nodes.size() > 1)
        return tr("Multiple Selection");
    return nodes.first()->isPatch() ? tr("Patch Inspector")
        : nodes.first()->isSet()    ? tr("Set Inspector")
                                    : tr("Concert Inspector");
}

int PatchListInspectors::selectedTabIndex() const
{
    const auto found = std::ranges::find_if(
        m_inspectors, [this](const auto& tab) { return tab->title() == m_selectedInspectorTitle; });
    // The remembered title is kept even if no tab has it. After "Patch Library", a set shows its
    // first tab, and the next patch opens with the library again.
    return found == m_inspectors.end() ? 0 : int(found - m_inspectors.begin());
}

void PatchListInspectors::inspectorWillReload() { showInspector(); }

// If the pane selects a tab only because the chosen one does not exist at the moment, this is not the user's choice.
void PatchListInspectors::tabWasSelectedAtIndex(WsTabbedViewObject& tab, int)
{
    auto* window = m_document ? m_document->mainWindowController() : nullptr;
    // Without a window, no reload can be told apart, so the selection counts as the user's.
    const bool isChosen = !window || !window->focusController().isReloading();
    if (isChosen && !tab.title().isEmpty())
        m_selectedInspectorTitle = tab.title();
}

// ---- What they show ------------------------------------------------------------------------------------------------

void PatchListInspectors::showInspector()
{
    m_attributes.reloadValues();
    m_tuning.reloadTuningValues();
    updateTuningTab();
}

void PatchListInspectors::updateTuningTab()
{
    const auto nodes = m_patchList.selectedNodes();
    // The values can be reloaded before the tabs are made, so the tab may still be null.
    if (!m_tuningTab || nodes.size() != 1)
        return;
    const auto& node = *nodes.first();
    // A patch needs at least one channel with tuning; one without channels is disabled, too, since
    // none_of is true for an empty list. Sets and concerts keep the tab, because their patches can
    // inherit the tuning.
    m_tuningTab->setDisabled(node.isPatch() && std::ranges::none_of(node.channels(), &WsAbstractChannel::hasTuning));
}

void PatchListInspectors::devicesUpdated()
{
    m_attributes.didChange("deviceList");
    // The channel may be the same as before, but the notification makes its row rebuild the menu,
    // whose names come from the port.
    m_attributes.didChange("programChangeChannel");
}

bool PatchListInspectors::showLibrary()
{
    auto* window = m_document ? m_document->mainWindowController() : nullptr;
    if (!window)
        return false;
    // Must precede the reload: with no title to look for, selectedTabIndex() returns 0, which is
    // the library if a patch is selected.
    m_selectedInspectorTitle.clear();
    window->focusController().reloadData();
    auto& browser = window->browserController();
    browser.update();
    // The reload does not guarantee that the browser can be seen: a set, for example, has no
    // library tab. The caller then learns that the focus was not moved.
    if (!browser.browserIsVisible())
        return false;
    browser.browser()->takeFocus();
    return true;
}

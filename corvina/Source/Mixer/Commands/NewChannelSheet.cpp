/*
 * Lets the user choose the number, type, format, routing and keyboard of new channel strips. Each
 * control writes to m_choices, and the update...() methods bring the menus in line with it. All
 * types share one set of pop-ups, so switchType() shows the rows that a type needs and fills them
 * again from that type's own choices. Where a device lacks the chosen input or output, the menu
 * shows a substitute and the choice is kept. done() stores everything, and NewChannelConfiguration
 * reads it from there.
 */
#include "corvina/Source/Mixer/Commands/NewChannelSheet.h"

#include <QAction>
#include <QButtonGroup>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/WsMIDISourceController.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/UI/Menus/WsPopUpButton.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"
#include "platform/model/values/Formatter.h"
#include "platform/ui/tabToChosen.h"

namespace {

// Selects the item with this tag, or else the one with `none`. Returns the selected tag.
int selectTag(WsPopUpButton& popUp, int tag, int none = -1)
{
    // If the tag isn't in the menu, the search is repeated with `none`, which also becomes the
    // result. With tag 9 missing, the item with -1 is selected and -1 returned. Most callers
    // ignore the result, so that their choice survives.
    auto* item = menuItemWithTag(*popUp.menu(), tag);
    if (!item)
        item = menuItemWithTag(*popUp.menu(), tag = none);
    popUp.selectItem(item);
    return tag;
}

}  // namespace

NewChannelSheet::NewChannelSheet(
    WsMixerViewController& mixerController, WsDocument& document, bool isForNewPatch, QWidget* window)
    : QDialog(window),
      m_mixerController(mixerController),
      m_document(document),
      m_node(document.currentNode()),
      m_types(new QButtonGroup(this)),
      m_count(new QLineEdit),
      m_form(new QFormLayout)
{
    setWindowTitle(tr("New Channel Strip"));
    // The sheet deletes itself when it closes, so it must be created with new and not be used
    // afterwards.
    setAttribute(Qt::WA_DeleteOnClose);
    auto* layout = new QVBoxLayout(this);
    // Makes the window follow its contents as switchType() shows and hides rows.
    layout->setSizeConstraint(QLayout::SetFixedSize);
    if (isForNewPatch) {
        m_newPatchName = new QLineEdit;
        m_form->addRow(tr("Patch Name:"), m_newPatchName);
    }
    makeTypes(*layout);
    makeFields(*m_form);
    layout->addLayout(m_form);
    auto* song = new QLabel(tr("To play a song, choose File > Import and Export > Import Audio Files instead."));
    song->setForegroundRole(QPalette::PlaceholderText);
    layout->addWidget(song);

    auto* buttons = new QDialogButtonBox;
    auto* create = buttons->addButton(tr("Create"), QDialogButtonBox::AcceptRole);
    buttons->addButton(tr("Cancel"), QDialogButtonBox::RejectRole);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    layout->addWidget(buttons);
    create->setDefault(true);

    // The menus must exist before the click below, which selects items in them.
    makeKeyboardMenu();
    updateOutputMenu();
    updateMIDIOutputPortMenu();
    followMenus();
    // Set before the click as well, because switchType() lowers the number if the mixer has fewer
    // channels of that type left. setText() doesn't emit textEdited(), so countWasTyped() isn't
    // called.
    m_count->setText(QString::number(m_choices.count));
    // click() and not setChecked(), since only a click emits idClicked() and so runs switchType(),
    // which sets up the rows. A stored number without a button falls back on Audio.
    auto* type = m_types->button(m_choices.selection);
    (type ? type : m_types->button(NewChannelChoices::Audio))->click();
    m_count->setFocus();
    m_count->selectAll();
}

QString NewChannelSheet::newPatchName() const { return m_newPatchName ? m_newPatchName->text().trimmed() : QString(); }

// accept() and reject() both end here, so the choices are remembered after Cancel too. They are
// stored before QDialog::done(), because that emits the signals on which the channels may be
// created, and NewChannelConfiguration takes its choices from the settings.
void NewChannelSheet::done(int result)
{
    // The field can be left empty, as countWasTyped() allows that. Anything below 1 counts as 1.
    m_choices.count = std::max(leadingInteger(m_count->text()), 1);
    m_choices.remember(m_document.mixerModel()->numOutputs());
    QDialog::done(result);
}

// ---- Fields --------------------------------------------------------------------------------------------------------

void NewChannelSheet::makeTypes(QLayout& layout)
{
    const QString titles[] {tr("Audio"), tr("Software Instrument"), tr("External Instrument"), tr("Aux")};
    auto* row = new QHBoxLayout;
    // The number of a type is its index in `titles`, its button id and the value in the settings,
    // so the titles must keep the order of the enumeration.
    for (int selection = NewChannelChoices::Audio; selection <= NewChannelChoices::Aux; ++selection) {
        auto* type = new QRadioButton(titles[selection]);
        m_types->addButton(type, selection);
        row->addWidget(type);
    }
    connect(m_types, &QButtonGroup::idClicked, this, &NewChannelSheet::switchType);
    tabToChosen(*m_types);
    // QLayout has no addLayout(), so the caller must pass a QVBoxLayout, as the constructor does.
    static_cast<QVBoxLayout&>(layout).addLayout(row);
}

WsPopUpButton* NewChannelSheet::addPopUp(QFormLayout& form, const QString& name)
{
    auto* popUp = new WsPopUpButton;
    // In a dialog, a focused button with autoDefault takes the Return key. Without this line,
    // Return could open a menu instead of pressing Create.
    popUp->setAutoDefault(false);
    popUp->setAccessibleName(name);
    popUp->setMinimumWidth(220);
    form.addRow(name + ':', popUp);
    return popUp;
}

void NewChannelSheet::makeFields(QFormLayout& form)
{
    m_count->setAccessibleName(tr("Number of Channel Strips"));
    m_count->setMaximumWidth(60);
    form.addRow(tr("Number of Channel Strips:"), m_count);
    connect(m_count, &QLineEdit::textEdited, this, &NewChannelSheet::countWasTyped);

    m_keyboardPopUp = addPopUp(form, tr("MIDI Input"));
    m_MIDIOutputPortPopUp = addPopUp(form, tr("MIDI Output Port"));
    m_MIDIOutputChannelPopUp = addPopUp(form, tr("MIDI Output Channel"));
    m_formatPopUp = addPopUp(form, tr("Format"));
    m_inputPopUp = addPopUp(form, tr("Audio Input"));
    m_outputPopUp = addPopUp(form, tr("Audio Output"));

    auto formats = std::make_unique<QMenu>();
    const auto choose = [this](const QAction* item) { switchFormat(item->data().toInt()); };
    // The tag is the number of channels itself, so updateFormat() can select the item by
    // numChannels.
    addMenuItem(*formats, tr("Mono"), 1, choose);
    addMenuItem(*formats, tr("Stereo"), 2, choose);
    m_formatPopUp->setMenu(std::move(formats));
}

// Updates the menus while the sheet is open, as devices can come and go.
void NewChannelSheet::followMenus()
{
    using Mixer = WsMixerViewController;
    auto& center = NotificationCenter::defaultCenter();
    // One pop-up serves all three types, so each of these notifications rebuilds it for the type
    // selected at that moment.
    for (const auto& name : {Mixer::audioInputMenusChangedNotification, Mixer::extInstInputMenusChangedNotification,
             Mixer::auxInputMenusChangedNotification})
        m_observations.push_back(center.addObserver(name, &m_mixerController, [this] { updateInputMenu(); }));
    m_observations.push_back(center.addObserver(
        Mixer::outputMenuChangedNotification, &m_mixerController, [this] { updateOutputMenu(); }));
    m_observations.push_back(center.addObserver(
        Mixer::MIDIOutputMenusChangedNotification, &m_mixerController, [this] { updateMIDIOutputPortMenu(); }));
}

void NewChannelSheet::switchType(int selection)
{
    // Comes first, as everything below asks m_choices.type().
    m_choices.selection = selection;
    updateRows();
    updateKeyboard();
    updateFormat();
    updateInputMenu();
    // The number is only ever lowered here: 40 becomes 10 if the new type has 10 left, and stays
    // 10 when the user switches back.
    if (leadingInteger(m_count->text()) > mostChannels())
        m_count->setText(QString::number(mostChannels()));
}

void NewChannelSheet::updateRows()
{
    const auto type = m_choices.type();
    const bool isExternal = type == WsChannelType::ExternalInstrument;
    m_form->setRowVisible(m_keyboardPopUp, hasMIDIInput(type));
    m_form->setRowVisible(m_MIDIOutputPortPopUp, isExternal);
    m_form->setRowVisible(m_MIDIOutputChannelPopUp, isExternal);
    m_form->setRowVisible(m_formatPopUp, m_choices.inputOfType(type));
    m_form->setRowVisible(m_inputPopUp, m_choices.inputOfType(type));
}

// ---- Number --------------------------------------------------------------------------------------------------------

int NewChannelSheet::mostChannels() const
{
    return m_document.mixerModel()->countOfAvailableChannelsOfType(m_choices.type());
}

void NewChannelSheet::countWasTyped(const QString& text)
{
    // Lets the user clear the field before typing another number.
    if (text.isEmpty())
        return;
    // With 5 channels left, "9" becomes "5" and "007" becomes "7". If none are left, the result is
    // 0; std::clamp() would be undefined then, as its upper limit would be below the lower one.
    const auto corrected = QString::number(std::min(std::max(leadingInteger(text), 1), mostChannels()));
    if (corrected != text)
        m_count->setText(corrected);
}

// ---- Format and input ----------------------------------------------------------------------------------------------

void NewChannelSheet::updateFormat()
{
    if (const auto* input = m_choices.inputOfType(m_choices.type()))
        selectTag(*m_formatPopUp, input->numChannels);
}

// Keeps the selected inputs of the device. Their index changes between mono and stereo.
void NewChannelSheet::switchFormat(int numChannels)
{
    const auto type = m_choices.type();
    auto* input = m_choices.inputOfType(type);
    if (!input || numChannels == input->numChannels)
        return;
    const int tag = m_choices.inputTagOfType(type);
    const bool isDeviceInput = type != WsChannelType::Aux && tag >= 0 && !WsMixerViewController::getIOIndexFromTag(tag).isBus;
    // Mono tag 5 becomes 5 * 1 / 2 = 2, the pair that contains this input. Stereo tag 2 becomes 2
    // * 2 / 1 = 4, the first input of the pair. This needs the old format, so numChannels may
    // change only afterwards. Buses and the sources of an aux keep their tags.
    if (isDeviceInput)
        input->tag = tag * input->numChannels / numChannels;
    input->numChannels = numChannels;
    updateInputMenu();
}

void NewChannelSheet::updateInputMenu()
{
    const auto type = m_choices.type();
    // The notifications also arrive while Software Instrument is selected, which has no input to
    // show.
    if (!m_choices.inputOfType(type))
        return;
    // Keeps the type for which the menu is made, so that a choice is stored with that type. The
    // input is looked up again when the user chooses.
    const auto choose = [this, type](const QAction* item) {
        m_choices.inputOfType(type)->tag = item->data().toInt();
        updateInput();
    };
    m_inputPopUp->setMenu(m_mixerController.makeInputMenuForChannelType(
        type, m_choices.inputOfType(type)->numChannels, m_node.get(), choose, choose));
    updateInput();
}

void NewChannelSheet::updateInput()
{
    const auto type = m_choices.type();
    // Shows the same substitute that NewChannelConfiguration will use. With mono tag 6 and 2
    // inputs, item 0 is selected, but the choice stays 6 and is selected again once a menu update
    // finds a device that has it.
    selectTag(*m_inputPopUp, m_choices.availableInputTagOfType(type));
}

// ---- Output --------------------------------------------------------------------------------------------------------

void NewChannelSheet::updateOutputMenu()
{
    m_outputPopUp->setMenu(m_mixerController.makeOutputMenu([this](const QAction* item) {
        m_choices.outputTag = item->data().toInt();
        updateOutput();
    }));
    // The new menu replaces the old one with its selection, so the item has to be selected again.
    updateOutput();
}

void NewChannelSheet::updateOutput() { selectTag(*m_outputPopUp, m_choices.availableOutputTag(m_document)); }

// ---- MIDI ----------------------------------------------------------------------------------------------------------

void NewChannelSheet::makeKeyboardMenu()
{
    auto menu = std::make_unique<QMenu>();
    // This menu is made once and used for both kinds of instrument, so the type is looked up at
    // the moment of the choice, unlike in updateInputMenu().
    const auto choose = [this](const QAction* item) {
        const bool isExternal = m_choices.type() == WsChannelType::ExternalInstrument;
        (isExternal ? m_choices.externalInstrumentKeyboardIndex : m_choices.keyboardIndex) = item->data().toInt();
    };
    addMenuItem(*menu, tr("None"), -1, choose);
    int index = 0;
    // The tags count from 0 in the order of the names, and have to match the indexes that
    // availableKeyboardIndexOfType() returns.
    for (const auto& name : m_document.workspaceManager()->keyboardObjectNamesMin(1))
        addMenuItem(*menu, name, index++, choose);
    m_keyboardPopUp->setMenu(std::move(menu));
}

// Another concert may have the keyboard that was chosen last, so that choice stays.
void NewChannelSheet::updateKeyboard()
{
    selectTag(*m_keyboardPopUp, m_choices.availableKeyboardIndexOfType(m_choices.type(), m_document));
}

void NewChannelSheet::updateMIDIOutputPortMenu()
{
    m_MIDIOutputPortPopUp->setMenu(m_mixerController.makeMIDIOutputPortMenu([this](const QAction* item) {
        m_choices.MIDIOutputPortTag = item->data().toInt();
        updateMIDIOutputPort();
        updateMIDIOutputChannelMenu();
    }));
    // The port comes first: it may fall back to none, and the menu of channels is made for the
    // resulting port.
    updateMIDIOutputPort();
    updateMIDIOutputChannelMenu();
}

void NewChannelSheet::updateMIDIOutputPort()
{
    // Unlike with inputs and outputs, the substitute replaces the choice, as the menu of channels
    // is made from this tag. A port that disappears while the sheet is open is therefore
    // forgotten, and done() stores none.
    m_choices.MIDIOutputPortTag = selectTag(
        *m_MIDIOutputPortPopUp, m_choices.MIDIOutputPortTag, WsMIDIPortToIndex(WsMIDIPortReference::none()));
}

void NewChannelSheet::updateMIDIOutputChannelMenu()
{
    m_MIDIOutputChannelPopUp->setMenu(WsMIDISourceController::makeMIDIOutputChannelMenuForPort(
        WsMIDIPortFromIndex(m_choices.MIDIOutputPortTag),
        [this](const QAction* item) { m_choices.MIDIOutputChannel = item->data().toInt(); }));
    // Selects the remembered channel in the new menu, which was made without knowing it.
    WsMIDISourceController::updateMIDIChannelForPopUpSelectedTag(
        *m_MIDIOutputChannelPopUp, m_choices.MIDIOutputChannel);
}

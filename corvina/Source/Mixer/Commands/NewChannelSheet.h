// The New Channel Strip sheet: how many strips of which type to create, and their initial settings. It starts with the
// last choices, and remembers the new ones when it closes, even if cancelled. Main thread only.
//
//     auto* sheet = new NewChannelSheet(mixerController, document, window);
//     connect(sheet, &QDialog::accepted, ...);
//     sheet->open();
#pragma once

#include <QDialog>
#include <memory>
#include <vector>

#include "corvina/Source/Mixer/Commands/NewChannelChoices.h"
#include "platform/model/observing/Observation.h"

class QButtonGroup;
class QFormLayout;
class QLineEdit;
class WsAbstractNode;
class WsDocument;
class WsMixerViewController;
class WsPopUpButton;

class NewChannelSheet : public QDialog {
    Q_OBJECT
public:
    // `isForNewPatch`: the strips are the first ones of a new patch, which can be named here, too.
    NewChannelSheet(WsMixerViewController& mixerController, WsDocument& document, bool isForNewPatch, QWidget* window);

    const NewChannelChoices& choices() const { return m_choices; }
    // Empty unless the user has typed one.
    QString newPatchName() const;

    void done(int result) override;

private:
    void makeTypes(QLayout& layout);
    void makeFields(QFormLayout& form);
    WsPopUpButton* addPopUp(QFormLayout& form, const QString& name);
    void followMenus();

    void switchType(int selection);
    void updateRows();
    void switchFormat(int numChannels);
    void updateFormat();
    void updateInputMenu();
    void updateInput();
    void updateOutputMenu();
    void updateOutput();
    void makeKeyboardMenu();
    void updateKeyboard();
    void updateMIDIOutputPortMenu();
    void updateMIDIOutputPort();
    void updateMIDIOutputChannelMenu();

    int mostChannels() const;
    void countWasTyped(const QString& text);

    WsMixerViewController& m_mixerController;
    WsDocument& m_document;
    const std::shared_ptr<WsAbstractNode> m_node;  // where the strips will be created
    NewChannelChoices m_choices = NewChannelChoices::remembered();

    QButtonGroup* m_types;
    QLineEdit* m_count;
    QLineEdit* m_newPatchName = nullptr;
    QFormLayout* m_form;
    WsPopUpButton* m_keyboardPopUp;
    WsPopUpButton* m_MIDIOutputPortPopUp;
    WsPopUpButton* m_MIDIOutputChannelPopUp;
    WsPopUpButton* m_formatPopUp;
    WsPopUpButton* m_inputPopUp;
    WsPopUpButton* m_outputPopUp;
    std::vector<Observation> m_observations;
};

/*
 * Edits a stored mode for each kind of file, and consolidates the concert's project with these
 * modes. The user settings hold the state: the getters read them, a choice in the form is written
 * to them at once, and consolidate() reads them again instead of asking the form. A single choice
 * goes through chooseMode(), which has Move confirmed, while Copy All and Move All go through
 * setAll(), which asks nothing. Writes are enclosed in willChange() and didChange(), so that
 * observers follow.
 */
#include "corvina/Source/Controllers/Exchange/WsConsolidateProjectWindowController.h"

#include <QDialogButtonBox>
#include <QPushButton>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/presentError.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/Alert.h"
#include "platform/ui/Form.h"

namespace {

// Ties together the name under which a mode is stored, the property that is announced when it
// changes, and the text for the user. The text is stored untranslated and goes through tr() where
// it is shown.
struct Kind {
    const char* preference;
    const char* key;
    const char* description;
};
// The getters and setters use fixed indices from 0 to 3, so reordering these entries would connect
// properties to the wrong preferences. The order is also that of the rows in the form.
constexpr Kind kinds[] {
    {"consolidateProject_OVTMode", "OVTMode",
        QT_TRANSLATE_NOOP("WsConsolidateProjectWindowController", "Sampler Instruments")},
    {"consolidateProject_drumwellMode", "drumwellMode",
        QT_TRANSLATE_NOOP("WsConsolidateProjectWindowController", "Drumwell samples")},
    {"consolidateProject_halvernMode", "halvernMode",
        QT_TRANSLATE_NOOP("WsConsolidateProjectWindowController", "impulse responses")},
    {"consolidateProject_playbackLoopbackMode", "playbackLoopbackMode",
        QT_TRANSLATE_NOOP("WsConsolidateProjectWindowController", "Playback/Loopback samples")},
};
constexpr const char* deletesEmptyFoldersKey = "consolidateProject_deleteEmptyFolders";

int storedMode(const char* preference) { return UserSettings::standard().intForKey(preference); }

}  // namespace

WsConsolidateProjectWindowController::WsConsolidateProjectWindowController(WsDocument& document)
    : ProjectWindow(document)
{
    window()->setWindowTitle(tr("Consolidate Project"));
    form().note("projectPath");
    connect(&document, &Document::displayNameChanged, this, [this] { didChange("projectPath"); });  // by Save As
    const QList<Form::Choice> modes {{tr("Leave"), Leave}, {tr("Move"), Move}, {tr("Copy"), Copy}};
    for (const auto& kind : kinds) {
        auto label = tr(kind.description) + ':';
        label[0] = label[0].toUpper();  // in the questions, the same texts are in the middle of a sentence
        form().popUp(label, kind.key, modes);
    }
    form().checkBox(tr("Delete folders left empty"), "deletesEmptyFolders");
    form().setObject(this);
    // The slots take a sender, but clicked() delivers a bool. The lambda drops it and passes null.
    const auto addButton = [&](const QString& title, QDialogButtonBox::ButtonRole role, auto slot) {
        connect(buttons().addButton(title, role), &QPushButton::clicked, this, [this, slot] { (this->*slot)(nullptr); });
    };
    addButton(tr("Copy All"), QDialogButtonBox::ActionRole, &WsConsolidateProjectWindowController::copyAll);
    addButton(tr("Move All"), QDialogButtonBox::ActionRole, &WsConsolidateProjectWindowController::moveAll);
    addButton(tr("Consolidate"), QDialogButtonBox::AcceptRole, &WsConsolidateProjectWindowController::consolidate);
    addButton(tr("Cancel"), QDialogButtonBox::RejectRole, &WsConsolidateProjectWindowController::cancel);
}

QString WsConsolidateProjectWindowController::projectPath() const { return concert().projectFolder(); }
int WsConsolidateProjectWindowController::OVTMode() const { return storedMode(kinds[0].preference); }
int WsConsolidateProjectWindowController::drumwellMode() const { return storedMode(kinds[1].preference); }
int WsConsolidateProjectWindowController::halvernMode() const { return storedMode(kinds[2].preference); }
int WsConsolidateProjectWindowController::playbackLoopbackMode() const { return storedMode(kinds[3].preference); }
void WsConsolidateProjectWindowController::setOVTMode(int mode) { chooseMode(mode, kinds[0].preference, kinds[0].key); }
void WsConsolidateProjectWindowController::setDrumwellMode(int mode)
{
    chooseMode(mode, kinds[1].preference, kinds[1].key);
}
void WsConsolidateProjectWindowController::setHalvernMode(int mode)
{
    chooseMode(mode, kinds[2].preference, kinds[2].key);
}
void WsConsolidateProjectWindowController::setPlaybackLoopbackMode(int mode)
{
    chooseMode(mode, kinds[3].preference, kinds[3].key);
}

bool WsConsolidateProjectWindowController::deletesEmptyFolders() const
{
    return UserSettings::standard().boolForKey(deletesEmptyFoldersKey);
}

void WsConsolidateProjectWindowController::setDeletesEmptyFolders(bool deletes)
{
    willChange("deletesEmptyFolders");
    UserSettings::standard().setValue(deletes, deletesEmptyFoldersKey);
    didChange("deletesEmptyFolders");
}

// ---- Modes ---------------------------------------------------------------------------------------------------------

void WsConsolidateProjectWindowController::chooseMode(int mode, const char* preference, const char* key)
{
    // The wanted mode is stored first, because confirmModeForDefaultsKey() reads it from the
    // settings. Its answer then replaces it. If the user picks Move but answers "No, copy
    // instead", the setting goes from 2 to 3, and didChange() comes after both writes, so that
    // observers read the final mode.
    willChange(key);
    UserSettings::standard().setValue(mode, preference);
    UserSettings::standard().setValue(confirmModeForDefaultsKey(preference), preference);
    didChange(key);
}

// Asks for confirmation if necessary, and returns the mode that the user has decided on.
int WsConsolidateProjectWindowController::confirmModeForDefaultsKey(const QString& preference)
{
    const auto& settings = UserSettings::standard();
    // Leave and Copy need no question and are returned as they are.
    if (settings.intForKey(preference) != Move)
        return settings.intForKey(preference);
    // Finds the kind for its description in the question. For an unknown preference the result is
    // Leave, which touches no files.
    const auto* kind = std::ranges::find(kinds, preference, &Kind::preference);
    if (!satisfied(kind != std::end(kinds), "the preference is that of a kind of files"))
        return Leave;
    Alert question(
        Alert::Warning, tr("Really move %1?").arg(tr(kind->description)), tr("They might be used by other projects!"));
    question.setButtons(tr("No, copy instead"), tr("No, leave"), tr("Yes, move"));
    question.setDontWarnDefaultsKey("dontWarnAgain_consolidateMove", Alert::Other);
    // The buttons were given in the order default, cancel, other. An answer that is neither of the
    // two named here leaves the files where they are.
    switch (question.runModal()) {
    case Alert::Default: return Copy;
    case Alert::Other: return Move;
    default: return Leave;
    }
}

// Converts a stored mode, which starts at 1, to the number that the document expects, which starts
// at 0: Leave is 1 and gives 0, Copy is 3 and gives 2. A number outside 1 to 4 is logged and gives
// 0, the same as Leave.
int WsConsolidateProjectWindowController::pelionModeForDefaultsKey(const QString& preference)
{
    const int mode = UserSettings::standard().intForKey(preference);
    if (mode >= 1 && mode <= 4)
        return mode - 1;
    logMessage("Invalid consolidate mode %d", mode);
    return 0;
}

// Does not go through chooseMode(), which would ask for each kind separately when moving. So a
// caller that passes Move must have asked before.
void WsConsolidateProjectWindowController::setAll(int mode)
{
    for (const auto& kind : kinds) {
        willChange(kind.key);
        UserSettings::standard().setValue(mode, kind.preference);
        didChange(kind.key);
    }
}

void WsConsolidateProjectWindowController::copyAll(QObject*) { setAll(Copy); }

void WsConsolidateProjectWindowController::moveAll(QObject*)
{
    // One question here stands for those about the single kinds. Without consent, the stored modes
    // stay as they are.
    Alert question(Alert::Warning, tr("Really move all files?"), tr("Some of them might be used by other projects!"));
    question.setButtons(tr("OK"), tr("Cancel"));
    question.setDontWarnDefaultsKey("dontWarnAgain_consolidateMoveAll", Alert::Default);
    if (question.runModal() == Alert::Default)
        setAll(Move);
}

// ---- Consolidating -------------------------------------------------------------------------------------------------

void WsConsolidateProjectWindowController::consolidate(QObject*)
{
    // Closing only schedules the deletion of this object, so the concert and the settings can
    // still be used below.
    window()->close();
    DocumentError error;
    const bool isDone = concert().consolidateProjectWithOVTModeHalvernModeDrumwellModeDeleteUnusedFolders(
        pelionModeForDefaultsKey("consolidateProject_OVTMode"), pelionModeForDefaultsKey("consolidateProject_halvernMode"),
        pelionModeForDefaultsKey("consolidateProject_drumwellMode"),
        pelionModeForDefaultsKey("consolidateProject_playbackLoopbackMode"), deletesEmptyFolders(), &error);
    if (!isDone)
        presentError(error);
}

// Choices were stored when they were made, so cancelling skips the consolidation but does not take
// them back.
void WsConsolidateProjectWindowController::cancel(QObject*) { window()->close(); }

#include "corvina/Source/Workspace/Standard/Window/StageAnnouncements.h"

#include <QApplication>
#include <QLabel>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Focus/InspectorPane.h"
#include "corvina/Source/Controllers/Window/SpokenTexts.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Mixer/Views/WsMixerView.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/UI/Views/WsLearnButton.h"
#include "corvina/Source/Workspace/Standard/Window/WsLearnController.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "platform/model/application/UserSettings.h"
#include "platform/ui/NumberField.h"
#include "platform/ui/ancestorOfType.h"

namespace {

constexpr std::chrono::milliseconds interval(100);  // SpokenPitch relies on it

QString tr(const char* text) { return QCoreApplication::translate("StageAnnouncements", text); }

QString nameOf(WsWindowMode mode)
{
    switch (mode) {
    case WsWindowMode::Layout: return tr("Layout");
    case WsWindowMode::Edit: return tr("Edit");
    case WsWindowMode::Perform: return tr("Perform");
    case WsWindowMode::FullScreen: return tr("Full Screen");
    case WsWindowMode::None: break;
    }
    return {};
}

// What the user can change at the keyboard focus: a control of a strip, or a field that learns its value. Also the
// notes in the inspector that has the focus, such as a warning.
QList<std::pair<QString, QString>> statesAtFocus()
{
    const auto* focus = QApplication::focusWidget();
    const auto* mixer = qobject_cast<const WsMixerView*>(focus);
    const auto* strip = mixer ? mixer->selectedChannelStripView() : nullptr;
    if (const auto cell = strip ? strip->cellWithKeys() : nullptr)
        return {{strip->dataSource()->name() + cell->accessibleName, cell->accessibleValue()}};
    QList<std::pair<QString, QString>> states;
    const auto* inspectors = ancestorOfType<const InspectorPane>(focus);
    for (const auto* label : inspectors ? inspectors->findChildren<QLabel*>() : QList<QLabel*>()) {
        if (label->wordWrap())
            states.append({"note " + QString::number(quintptr(label)), label->isVisible() ? label->text() : QString()});
    }
    const auto* button = qobject_cast<const WsLearnButton*>(focus);
    if (!button)
        return states;
    states.append({button->accessibleName(), button->learning() ? tr("Learning") : tr("Learning ended")});
    if (const auto* field = button->parentWidget()->findChild<NumberField*>(); field && field->isVisible())
        states.append({field->accessibleName(), field->text()});
    return states;
}

}  // namespace

StageAnnouncements::StageAnnouncements(WsPerformanceView& view) : QObject(&view), m_view(view)
{
    m_timer.setInterval(interval);
    m_timer.callOnTimeout(this, [this] {
        if (const auto changes = takeChanges(); !changes.isEmpty())
            announce(changes.join(", "));
    });
    QAccessible::installActivationObserver(this);
    accessibilityActiveChanged(QAccessible::isActive());
}

StageAnnouncements::~StageAnnouncements() { QAccessible::removeActivationObserver(this); }

void StageAnnouncements::accessibilityActiveChanged(bool isActive)
{
    m_announced.clear();
    isActive ? m_timer.start() : m_timer.stop();
}

// Polls, because mappings, scripts, undo and MIDI clock change these states, too.
QStringList StageAnnouncements::takeChanges()
{
    auto* document = m_view.standardWorkspaceController().document();
    const auto* documents = WsDocumentController::sharedDocumentController();
    if (!document || !document->corvinaEngine() || (documents && documents->currentDocument() != document)) {
        m_announced.clear();  // only the concert that is played speaks
        return {};
    }
    QStringList changes;
    QHash<QString, QString> latest, announced;
    for (const auto& [subject, state] : states(*document)) {
        auto& told = announced[subject] = m_announced.value(subject, state);
        if (told != state && m_latest.value(subject) == state) {  // not while a pedal still moves it
            changes.append(state);
            told = state;
        }
        latest.insert(subject, state);
    }
    m_latest = latest;
    m_announced = announced;
    changes.append(tunerMessage(*document));
    changes.removeAll(QString());
    changes.removeDuplicates();
    return changes;
}

// A state is announced when it changes, but not when its subject comes or goes, as strips do with their patch.
QList<std::pair<QString, QString>> StageAnnouncements::states(WsDocument& document) const
{
    const auto& configuration = document.corvinaEngine()->corvinaConfiguration();
    const auto& window = m_view.standardWorkspaceController().mainWindowController();
    const bool hasMetronome = UserSettings::standard().boolForKey("metronomeEnabled");
    QList<std::pair<QString, QString>> states {
        {"mode", nameOf(window.windowMode())},
        {"recording", configuration.isRecording() ? tr("Recording") : tr("Recording ended")},
        {"transport", configuration.isPlaying() ? tr("Playing") : tr("Stopped")},
        {"metronome", hasMetronome ? tr("Metronome on") : tr("Metronome off")},
        {"master", configuration.isMasterMuted() ? tr("All muted") : tr("All no longer muted")},
        // Undoing all changes since the file was saved is not saving.
        {"file " + QString::number(document.undoManager()->state()),
            document.isDocumentEdited() ? QString() : tr("Saved")},
        {"tuner", configuration.isTunerActive() ? tr("Tuner on") : tr("Tuner off")},
    };
    if (const auto node = document.currentNode()) {
        // Said once in each patch, as the light of a channel strip stays on until then.
        const auto subject = "clipping " + QString::number(quintptr(node.get()));
        const auto master = document.mixerModel()->masterChannel();
        const bool isClipping = master && std::max(master->peakLevelAtIndex(0), master->peakLevelAtIndex(1)) > 1;
        states.append({subject, isClipping ? tr("Clipping") : m_announced.value(subject)});
        for (const auto& strip : node->effectiveChannels()) {
            if (strip->type() == WsChannelType::Master)
                continue;  // said as "All"
            const auto text = strip->isMuted() ? tr("%1 muted") : tr("%1 no longer muted");
            // With its name, so that another name is not taken for a change of the state.
            states.append({"strip " + strip->UUID() + ' ' + strip->name(), text.arg(strip->name())});
        }
    }
    const bool isLearning = window.learnController().learnModeEnabled();
    states.append({"learning", isLearning ? tr("Learning") : tr("Learning ended")});
    // What the selected control has learned. A keyboard ends learning with its first key.
    const bool canLearn = isLearning || window.windowMode() == WsWindowMode::Layout;
    if (auto* control = canLearn ? QAccessible::queryAccessibleInterface(&m_view)->focusChild() : nullptr)
        states.append({QString::number(QAccessible::uniqueId(control)), control->text(QAccessible::Name)});
    return states + statesAtFocus();
}

QString StageAnnouncements::tunerMessage(const WsDocument& document)
{
    const auto reading = document.mixerModel()->getTunerNoteCentsOctave();
    return m_pitch.advance(reading ? TunerReading {reading->note, reading->cents, reading->octave} : TunerReading());
}

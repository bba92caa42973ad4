/*
 * Connects a browser view to the host program, the preferences and the other open browsers.
 * setupSearchEngineController() prepares the view and the observers and then lets the base class
 * finish. From then on, controls call the host through one shared set of functions, while
 * notifications keep browsers in step about playback, volume and button keywords. The tag of a
 * view is split into m_selectedView and m_selectedButtonLayout, and is what the preferences and
 * the host's settings store.
 */
#include "pelionloopbrowser/Browser/LBLoopBrowserController.h"

#include <QComboBox>
#include <QKeyEvent>
#include <QScopedValueRollback>
#include <QStackedWidget>
#include <utility>

#include "frameworks/Tessel/SegmentedControl.h"
#include "pelionloopbrowser/Browser/DfProSETableView.h"
#include "pelionloopbrowser/Browser/DfProSlider.h"
#include "pelionloopbrowser/Browser/LBProSplitView.h"
#include "pelionloopbrowser/Browser/LoopBrowserView.h"
#include "pelionloopbrowser/LBPreferences.h"
#include "pelionloopbrowser/LBResourceProvider.h"
#include "pelionloopbrowser/Library/SharedSearchEngine.h"
#include "pelionloopbrowser/LoopBrowserNotifications.h"
#include "pelionloopbrowser/Packs/DfVelvoManager.h"
#include "platform/model/observing/NotificationCenter.h"

namespace {

// Shared by the controllers of all browsers. Functions may be unset, so they are tested before
// they are called here, with a fallback such as 0 for the global key or 0.75 for the volume.
LBPelionFunctions functions;

constexpr char selectedViewKey[] = "LBSelectedView";
constexpr char splitterPositionKey[] = "LBSplitterPosition";

// The buttons of the view, from left to right.
constexpr int buttonTags[] = {LBLoopBrowserController::FirstButtonsMode, LBLoopBrowserController::SecondButtonsMode,
    LBLoopBrowserController::ColumnsMode};

bool isPrelistenKey(const QKeyEvent& event)
{
    // If the host maps keys, it alone decides, and the space bar has no special role. The fallback
    // refuses auto-repeat, as a held key would otherwise start and stop the loop in turn.
    if (functions.keyCommandAction)
        return functions.keyCommandAction(event) == LBPelionFunctions::PrelistenCommand;
    return event.key() == Qt::Key_Space && event.modifiers() == Qt::NoModifier && !event.isAutoRepeat();
}

}  // namespace

LBLoopBrowserController::~LBLoopBrowserController() = default;

void LBLoopBrowserController::setPelionFunctions(const LBPelionFunctions& newFunctions)
{
    functions = newFunctions;
    sharedSEWrapper().setFileMatchFunctionPointer(functions.fileMatch);
}

void LBLoopBrowserController::setupSearchEngineController()
{
    // Not setSelectedViewWithButtonTag(): that returns early if the tag is already selected, and
    // otherwise saves the preference again and reports a switch of views to the base class, whose
    // setup comes last.
    takeButtonTag(LBPreferences::sharedPreferences().loopBrowserSelectedView());
    showSelectedView();
    connect(m_view.modes, &SegmentedControl::clicked, this,
        [this](int button) { setSelectedViewWithButtonTag(buttonTags[button]); });

    m_view.libraries->setToolTip(
        LBResourceProvider::localizedString("Choose which loops you want to view in the loop browser."));
    updateLibraries();
    m_view.signature->setCurrentIndex(m_view.signature->findText("4/4"));
    connect(m_view.signature, &QComboBox::activated, this, &LBLoopBrowserController::signaturePopUpAction);
    connect(m_view.playKey, &QComboBox::activated, this, &LBLoopBrowserController::playKeyPopUpAction);
    m_view.table->isKeyCommand = isPrelistenKey;

    connect(m_view.volume, &DfProSlider::moved, this, [this](double volume) {
        // The notification below reaches this controller too, and the guard keeps it from moving
        // the slider under the mouse. Other controllers have their own flag, still false, and read
        // the new volume from the host, so it must be set before posting.
        const QScopedValueRollback guard(m_isSettingVolume, true);
        if (functions.setPrelistenVolume)
            functions.setPrelistenVolume(float(volume));
        NotificationCenter::defaultCenter().post(loopbrowser::didChangePrelistenVolume, this);
    });
    m_view.volume->updateTooltip = [](const QMouseEvent* event, double volume) {
        if (functions.volumeTooltip)
            functions.volumeTooltip(event, volume);
    };
    m_view.takeRegions = [](const QMimeData& regions) { return functions.regionDrop && functions.regionDrop(regions); };

    setupObservers();
    BasicLoopBrowserController::setupSearchEngineController();
}

void LBLoopBrowserController::setupObservers()
{
    auto& center = NotificationCenter::defaultCenter();
    m_observations.push_back(
        center.addObserver(loopbrowser::loopLibraryWillChange, [this](const auto&) { updateLibraries(); }));
    const auto isOther = [this](const NotificationSender& sender) { return !(sender == NotificationSender(this)); };
    // Only one browser can show a loop as playing.
    m_observations.push_back(
        center.addObserver(loopbrowser::didStartPrelistening, [=, this](const auto&, const NotificationSender& sender) {
            // This clears the browser's own record and display without calling the host's
            // stopPrelisten(), which would end the loop that the other browser has just started.
            if (isOther(sender))
                pelionDidStopPrelistening();
        }));
    m_observations.push_back(center.addObserver(
        loopbrowser::didChangeButtonLayout, [=, this](const auto&, const NotificationSender& sender) {
            const auto* other = sender.as<LBLoopBrowserController>();
            if (isOther(sender) && other && other->m_selectedButtonLayout == m_selectedButtonLayout)
                resetKeywordButtons();
        }));
    m_observations.push_back(center.addObserver(
        loopbrowser::didChangePrelistenVolume, [this](const auto&) { updatePrelistenVolumeSlider(); }));
    m_observations.push_back(
        center.addObserver(loopbrowser::willChangeScreenset, [this](const auto&) { stopPrelistening(); }));
}

void LBLoopBrowserController::updateLibraries()
{
    DfVelvoManager::sharedVelvoManager().setupLoopLibrPopUp(*m_view.libraries);
}

void LBLoopBrowserController::updateSEInterface()
{
    BasicLoopBrowserController::updateSEInterface();
    updateChangeKeyEnabled();
    updatePrelistenVolumeSlider();
}

// ---- The program outside -------------------------------------------------------------------------------------------

int LBLoopBrowserController::getGlobalKey() const { return functions.globalKey ? functions.globalKey() : 0; }

bool LBLoopBrowserController::preListenAudioFile(const QString& path, Prelisten when)
{
    if (!functions.startPrelisten || !functions.stopPrelisten)
        return false;
    if (when == Prelisten::OnlyIfPlaying && m_preListenAudioFile.isEmpty())
        return false;
    // An empty path stops playback, and so does the path that is already playing: asking twice for
    // the same loop starts and then stops it. The record is cleared first, so code that the host
    // runs while stopping sees that nothing plays.
    if (path.isEmpty() || path == m_preListenAudioFile) {
        m_preListenAudioFile.clear();
        functions.stopPrelisten();
        return false;
    }
    // The record changes to the new file only after the host has accepted it. If the host refuses,
    // OrStop ends the former loop through the branch above, while the other modes let it go on;
    // the result then tells whether a loop is still playing.
    if (!functions.startPrelisten(path, m_prelistenKeyScale)) {
        if (when == Prelisten::OrStop && !m_preListenAudioFile.isEmpty())
            preListenAudioFile({}, Prelisten::Always);
        return !m_preListenAudioFile.isEmpty();
    }
    m_preListenAudioFile = path;
    NotificationCenter::defaultCenter().post(loopbrowser::didStartPrelistening, this);
    return true;
}

void LBLoopBrowserController::pelionDidStopPrelistening()
{
    m_preListenAudioFile.clear();
    m_view.results.setPlayingPath({});
}

void LBLoopBrowserController::playKeyPopUpAction()
{
    m_prelistenKeyScale = m_view.playKey->currentData().toInt();
    // Calls the host directly: preListenAudioFile() would take the same path as a request to stop.
    if (!m_preListenAudioFile.isEmpty() && functions.startPrelisten)
        functions.startPrelisten(m_preListenAudioFile, m_prelistenKeyScale);
}

// While the song plays, loops are heard in its key.
void LBLoopBrowserController::updateChangeKeyEnabled()
{
    const bool isPlaying = functions.isPlaying && functions.isPlaying();
    m_view.playKey->setEnabled(!isPlaying);
    // Shows the project key during playback but leaves m_prelistenKeyScale alone, so the user's
    // choice reappears when the song stops.
    m_view.playKey->setCurrentIndex(
        m_view.playKey->findData(isPlaying ? int(LBPrelistenKey::Project) : m_prelistenKeyScale));
}

void LBLoopBrowserController::updatePrelistenVolumeSlider()
{
    if (!m_isSettingVolume)
        m_view.volume->setDoubleValue(functions.prelistenVolume ? double(functions.prelistenVolume()) : 0.75);
}

void LBLoopBrowserController::updateMatchColumn() { m_view.results.updateMatches(functions.fileMatch); }

// ---- Views ---------------------------------------------------------------------------------------------------------

void LBLoopBrowserController::takeButtonTag(int tag)
{
    // The column view leaves the button layout as it was: tag 2 followed by tag 0 gives Columns
    // with layout 1.
    m_selectedView = tag == ColumnsMode ? LoopSearchView::Columns : LoopSearchView::Buttons;
    if (tag != ColumnsMode)
        m_selectedButtonLayout = tag == SecondButtonsMode ? 1 : 0;
}

int LBLoopBrowserController::selectedButtonTag() const
{
    if (m_selectedView == LoopSearchView::Columns)
        return ColumnsMode;
    return m_selectedButtonLayout == 0 ? FirstButtonsMode : SecondButtonsMode;
}

void LBLoopBrowserController::showSelectedView()
{
    const bool showsButtons = m_selectedView == LoopSearchView::Buttons;
    m_view.modes->setSelectedSegment(int(std::ranges::find(buttonTags, selectedButtonTag()) - buttonTags));
    m_view.keywords->setCurrentIndex(showsButtons ? 0 : 1);
    m_view.split->setShowsButtonRows(showsButtons);
}

void LBLoopBrowserController::setSelectedViewWithButtonTag(int tag)
{
    // The range test relies on the tags running from 0 to 2, and drops other values that stored
    // settings may contain.
    if (tag < ColumnsMode || tag > SecondButtonsMode || tag == selectedButtonTag())
        return;
    // Read before takeButtonTag() overwrites them; the base class gets the former view once the
    // new one is showing.
    const auto formerView = m_selectedView;
    const int formerLayout = m_selectedButtonLayout;
    LBPreferences::sharedPreferences().setLoopBrowserSelectedView(tag);
    takeButtonTag(tag);
    showSelectedView();
    searchEngineViewSwitched(formerView, formerLayout);
}

void LBLoopBrowserController::saveCustomKeywords(const QStringList& keywords)
{
    BasicLoopBrowserController::saveCustomKeywords(keywords);
    NotificationCenter::defaultCenter().post(loopbrowser::didChangeButtonLayout, this);
}

void LBLoopBrowserController::signaturePopUpAction()
{
    // The place in this list is the item data set in LoopBrowserView: 6/8 has data 5, and {0, 0}
    // at 9 stands for any signature. Reordering one list requires the same change in the other.
    static constexpr DfSignature signatures[] = {
        {2, 2}, {2, 4}, {3, 4}, {4, 4}, {5, 4}, {6, 8}, {7, 8}, {9, 8}, {12, 8}, {0, 0}};
    m_signature = signatures[m_view.signature->currentData().toInt()];
    filterPopUpAction();
}

QVariantMap LBLoopBrowserController::settingsDict() const
{
    return {{selectedViewKey, selectedButtonTag()}, {splitterPositionKey, double(m_view.split->position())}};
}

void LBLoopBrowserController::setSettingsWithDict(const QVariantMap& settings)
{
    // Both entries are optional. Restoring a view other than the current one also stores it as the
    // preference, from which the next browser starts.
    if (settings.contains(splitterPositionKey))
        m_view.split->setPosition(int(settings[splitterPositionKey].toDouble()));
    if (settings.contains(selectedViewKey))
        setSelectedViewWithButtonTag(settings[selectedViewKey].toInt());
    updatePrelistenVolumeSlider();
}

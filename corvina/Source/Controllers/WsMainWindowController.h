// Controls the main window of a concert: places its panes, switches its modes, and runs the commands for the whole
// concert. Created by the document. Main thread only.
#pragma once

#include <QDeadlineTimer>
#include <QTimer>
#include <memory>
#include <optional>

#include "corvina/Source/Controllers/Focus/WsFocusController.h"
#include "corvina/Source/Models/WsWindowMode.h"
#include "platform/base/NotificationName.h"
#include "platform/model/observing/Observation.h"
#include "platform/ui/Commands.h"
#include "platform/ui/WindowController.h"

class IdleInhibition;
class PatchListPane;
class ToolBar;
struct MappingCommand;
class WsDocument;
enum class WsAction : int32_t;
class WsLayoutController;
class WsLearnController;
class WsBrowserController;
class WsLayoutSubview;
class WsMixerViewController;
class WsPaletteController;
class WsPaneTabView;
class WsParameterMapping;
class WsPatchListController;
class WsStandardWorkspaceController;
class WsTransitionController;
class WsWindow;
enum class WsKeyboardViewMode;

class WsMainWindowController : public WindowController, public CommandValidator {
    Q_OBJECT
public:
    static constexpr NotificationName<> windowModeChangedNotification {"Window Mode Changed"};
    static constexpr NotificationName<> userTriggeredPanicNotification {"User-triggered Panic Notification"};
    // Posted with the document as sender.
    static constexpr NotificationName<> documentNameChangedNotification {"Document Name Changed Notification"};

    WsMainWindowController();
    ~WsMainWindowController() override;

    // Creates the window's content for the document, which must be a WsDocument.
    void setDocument(Document* document) override;
    bool shouldCloseDocument() const override { return true; }

    // None before the window has its content. Changing it posts windowModeChangedNotification. Playing continues,
    // except in layout mode, which is silent.
    WsWindowMode windowMode() const { return m_windowMode; }
    WsWindowMode oldWindowMode() const { return m_oldWindowMode; }
    // Whether the concert is performed or recorded, or plays a song. The user is then asked before it is closed.
    bool mayHaveAudience() const;
    // If screen controls overlap, the user is asked when leaving layout mode, and can cancel. IsNeeded skips the
    // question, for operations that depend on the new mode.
    enum class ModeChange { CanBeRefused, IsNeeded };
    void setWindowMode(WsWindowMode mode, ModeChange change = ModeChange::CanBeRefused);
    // Returns to the previous mode if the window is in full screen.
    void leaveFullScreenMode();
    // Leaves full screen to go on performing in the window. Call this in place of leaveFullScreenMode() if the user has
    // not asked for it: the keys are silent in Layout mode, to which that function may return.
    void performInWindow();
    // Hides the plug-in windows, or shows them again unless the user had hidden them before.
    void showPlugins(bool shows);
    // The same for the keyboard window.
    void showKeyboardWindow(bool shows);

    // Covers the window with a picture of itself until the caller fades it out. Null if the preference
    // "showTransitions" is off.
    WsTransitionController* showTransition();

    // While another concert is played, the stage is inactive and shows a picture of itself.
    void replaceContextWithImage();
    void replaceImageWithContext();

    WsStandardWorkspaceController* standardWorkspaceController() const { return m_standardWorkspaceController.get(); }
    WsPaletteController* paletteController() const { return m_paletteController.get(); }
    WsFocusController& focusController() { return m_focusController; }
    WsLearnController& learnController() const { return *m_learnController; }
    // The library browser of the inspectors.
    WsBrowserController& browserController() const { return *m_browserController; }
    // Null before the window has its content.
    WsPatchListController* outlineController() const;
    WsMixerViewController* mixerViewController() const { return m_mixerViewController; }
    // The tabs that the commands for tabs apply to; null while performing.
    WsPaneTabView* currentTabView() const;
    ToolBar& toolBar() const { return *m_toolBar; }

    // Called for items of menus and tool bars: see WsMainWindowValidation.cpp.
    bool validate(const QString& command, QAction& item) override;

    // Called by the mixer when the user has added channel strips or cancelled.
    void didCreateNewChannel();
    void didCancelCreateNewChannel();
    // The metronome is on as long as retain calls outnumber release calls, regardless of the preferences.
    void retainMetronome();
    void releaseMetronome();

    // ---- Offered: Corvina does not call these ----

    WsLayoutController* layoutController() const { return m_layoutController.get(); }

public slots:
    void undo(QObject* sender);
    void redo(QObject* sender);
    void performClose(QObject* sender);

    // data() of the sender: the WsWindowMode; for layoutPatchToggle the WsWindowMode minus 1.
    void setWindowViewMode(QObject* sender);
    void layoutPatchToggle(QObject* sender);
    void toggleChannelStrips(QObject* sender);
    void toggleInspector(QObject* sender);
    void toggleLearnMode(QObject* sender);

    // For the tabs of the inspector. Only tabs of mappings can be added and removed.
    void createTab(QObject* sender);
    void removeTab(QObject* sender);
    void selectNextTab(QObject* sender);
    void selectPreviousTab(QObject* sender);
    // The tab's index is in the sender's data().
    void selectSpecificTab(QObject* sender);
    void togglePlugins(QObject* sender);
    // How a second mapping of a screen control follows the first one. The sender's data() is the value of the
    // preference.
    void setDefaultMappingRelationType(QObject* sender);

    // Change the patch list, regardless of the keyboard focus.
    void addPatch(QObject* sender);
    void addSet(QObject* sender);
    void moveAgain(QObject* sender);
    // While the concert is edited, the patch list finds what is typed, and only needs the keyboard. While it is played,
    // the search needs no list.
    void allFindPatch(QObject* sender);

    // ---- While playing: WsMainWindowPerformance.cpp ----

    // The sender's data() is 0 for previous, 1 for next.
    void switchPatch(QObject* sender);
    void switchSet(QObject* sender);
    // Ends all hanging notes; with Alt or Shift also on external instruments.
    void resetMIDI(QObject* sender = nullptr);
    // The metronome. It needs a running transport, and starts it if necessary.
    void toggleMetronome(QObject* sender = nullptr);
    void setMetronome(bool isOn);
    void togglePlayStop(QObject* sender = nullptr);
    // Records the output: see WsMixerModelController.
    void toggleRecording(QObject* sender = nullptr);
    // Sets the tempo with each tap, and lights the button.
    void tapTempo(QObject* sender = nullptr);
    void toggleMasterMute(QObject* sender = nullptr);
    // Switches between the current patch and its saved state, for comparison.
    void resetPatch(QObject* sender = nullptr);
    // The tuner replaces the layout until another patch is selected.
    void toggleTunerMode(QObject* sender = nullptr);
    void setTunerMode(QObject* sender = nullptr);
    void clearTunerMode(QObject* sender = nullptr);

    // Commands from mappings.
    void actionStart();
    void actionStop(const MappingCommand& command);
    void actionContinue();
    void setMetronomeMapping(const MappingCommand& command);
    void setRecordingMapping(const MappingCommand& command);
    void setTunerMapping(const MappingCommand& command);
    void setMasterMuteMapping(const MappingCommand& command);
    void resetPatchMapping(const MappingCommand& command);
    void setGlobalTuningMapping(const MappingCommand& command);
    void loadPresetThruMapping(const MappingCommand& command);
    // Run the mapping's script, and ask it for its range.
    void executeKorvanScriptMapping(const MappingCommand& command);
    void computeKorvanScriptMinMax(const MappingCommand& command);

protected:
    QString title() const override;
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    WsDocument* concertDocument() const;
    WsWindow* mainWindow() const;
    // Whether this window's concert is the one that is played; only then can it run commands for playing.
    bool isCurrentDocument() const;
    void windowDidLoad();
    void observeDocument();
    void enterWindowMode();
    void fillScreen(bool isAlone);
    void returnFocus();
    void deactivateScreenSaver();
    QString wayToPlaySong() const;
    bool validateForToolBar(const QString& command) const;
    bool validateTabCommand(const QString& command) const;
    void audioEngineReset();
    void setRecordingToStateFromMapping(bool isOn, const std::shared_ptr<WsParameterMapping>& mapping);
    void learnActionMappingWithIndex(WsAction action);
    void showChannelStrips(bool isShown);
    // Layout mode and edit mode have separate settings.
    void showInspector(bool isShown);
    void selectTabBeside(int direction);
    bool isInspectorHidden() const;
    const char* inspectorSetting() const;
    void dividerWasDoubleClicked(const WsLayoutSubview* region);

    ToolBar* m_toolBar;
    PatchListPane* m_patchListPane = nullptr;
    WsMixerViewController* m_mixerViewController = nullptr;
    WsFocusController m_focusController;
    const std::unique_ptr<WsBrowserController> m_browserController;
    const std::unique_ptr<WsLearnController> m_learnController;
    std::unique_ptr<WsStandardWorkspaceController> m_standardWorkspaceController;
    std::unique_ptr<WsLayoutController> m_layoutController;
    std::unique_ptr<WsPaletteController> m_paletteController;
    WsWindowMode m_windowMode = WsWindowMode::None;
    std::optional<bool> m_pluginsWereHidden;
    int m_metronomeRetainCount = 0;
    WsWindowMode m_oldWindowMode = WsWindowMode::None;
    std::optional<WsKeyboardViewMode> m_keyboardWindowMode;  // set while layout mode hides the keyboard window
    QTimer m_screenSaverPreventionTimer {this};
    QDeadlineTimer m_playedUntil;  // renewed while sound is heard: who plays does not touch the computer
    std::unique_ptr<IdleInhibition> m_idleInhibition;  // while performing, playing or recording
    bool m_isTempoLit = false;
    std::vector<Observation> m_observations;
};

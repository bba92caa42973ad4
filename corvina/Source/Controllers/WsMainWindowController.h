// Runs the main window of a concert: places its panes, switches it between its modes, and carries out the commands that
// concern the whole concert. The document makes it. Main thread only.
#pragma once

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
    // With the document as sender.
    static constexpr NotificationName<> documentNameChangedNotification {"Document Name Changed Notification"};

    WsMainWindowController();
    ~WsMainWindowController() override;

    // Builds the window's content for the document, which is a WsDocument.
    void setDocument(Document* document) override;
    bool shouldCloseDocument() const override { return true; }

    // None before the window has its content. Posts windowModeChangedNotification. What is played goes on, but for the
    // layout, which is edited in silence.
    WsWindowMode windowMode() const { return m_windowMode; }
    WsWindowMode oldWindowMode() const { return m_oldWindowMode; }
    // When screen controls overlap, the user is asked on the way from the layout, and can refuse; but not in the middle
    // of something that has to be done in the new mode.
    enum class ModeChange { CanBeRefused, IsNeeded };
    void setWindowMode(WsWindowMode mode, ModeChange change = ModeChange::CanBeRefused);
    // Back to the mode before, if the stage is alone on the screen.
    void leaveFullScreenMode();
    // Makes room for what the user has to see: an alert above the stage would be all that is left of the window.
    void leaveFullScreenForAlert();
    // Hides the plug-in windows, and brings them back unless the user had hidden them before.
    void showPlugins(bool shows);
    // The same for the keyboard window.
    void showKeyboardWindow(bool shows);

    // Lays a picture of the window over it until the caller has it fade out. Null while the preference
    // "showTransitions" is off.
    WsTransitionController* showTransition();

    // While another concert is played, the stage rests behind a picture of itself.
    void replaceContextWithImage();
    void replaceImageWithContext();

    WsStandardWorkspaceController* standardWorkspaceController() const { return m_standardWorkspaceController.get(); }
    WsLayoutController* layoutController() const { return m_layoutController.get(); }
    WsPaletteController* paletteController() const { return m_paletteController.get(); }
    WsFocusController& focusController() { return m_focusController; }
    WsLearnController& learnController() const { return *m_learnController; }
    // What the inspectors offer to load and to drive.
    WsBrowserController& browserController() const { return *m_browserController; }
    // Null before the window has its content.
    WsPatchListController* outlineController() const;
    WsMixerViewController* mixerViewController() const { return m_mixerViewController; }
    // Those that the commands for tabs are for; null while performing.
    WsPaneTabView* currentTabView() const;
    ToolBar& toolBar() const { return *m_toolBar; }

    // Asked for the items of menus and tool bars: WsMainWindowValidation.cpp.
    bool validate(const QString& command, QAction& item) override;

    // From the mixer: the user has added channel strips, or has cancelled.
    void didCreateNewChannel();
    void didCancelCreateNewChannel();
    // The metronome is on while anybody holds it, whatever the preferences say.
    void retainMetronome();
    void releaseMetronome();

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

    // The tabs of the inspector; those of a control's mappings can be added and removed.
    void createTab(QObject* sender);
    void removeTab(QObject* sender);
    void selectNextTab(QObject* sender);
    void selectPreviousTab(QObject* sender);
    // The sender's data() is the tab's index.
    void selectSpecificTab(QObject* sender);
    void togglePlugins(QObject* sender);
    // How a second mapping of a screen control follows the first. The sender's data() is the preference's value.
    void setDefaultMappingRelationType(QObject* sender);

    // Change the patch list, wherever the keyboard is.
    void addPatch(QObject* sender);
    void addSet(QObject* sender);
    void moveAgain(QObject* sender);

    // ---- While playing: WsMainWindowPerformance.cpp ----

    // The sender's data() is 0 for the previous and 1 for the next one.
    void switchPatch(QObject* sender);
    void switchSet(QObject* sender);
    // Ends all notes that hang; while Alt or Shift is held, also on external instruments.
    void resetMIDI(QObject* sender = nullptr);
    // The click. It needs a transport that plays, and starts one.
    void toggleMetronome(QObject* sender = nullptr);
    void setMetronome(bool isOn);
    void togglePlayStop(QObject* sender = nullptr);
    // Records what is heard: see WsMixerModelController.
    void toggleRecording(QObject* sender = nullptr);
    // Each tap sets the tempo anew, and lights the button.
    void tapTempo(QObject* sender = nullptr);
    void toggleMasterMute(QObject* sender = nullptr);
    // Compares the current patch with how it was saved.
    void resetPatch(QObject* sender = nullptr);
    // The tuner takes the place of the layout, until another patch is chosen.
    void toggleTunerMode(QObject* sender = nullptr);
    void setTunerMode(QObject* sender = nullptr);
    void clearTunerMode(QObject* sender = nullptr);

    // What mappings ask for.
    void actionStart();
    void actionStop();
    void actionContinue();
    void setMetronomeMapping(const MappingCommand& command);
    void setRecordingMapping(const MappingCommand& command);
    void setTunerMapping(const MappingCommand& command);
    void setMasterMuteMapping(const MappingCommand& command);
    void resetPatchMapping(const MappingCommand& command);
    void setGlobalTuningMapping(const MappingCommand& command);
    void loadPresetThruMapping(const MappingCommand& command);
    // The first runs the mapping's script, the second asks it for its range.
    void executeKorvanScriptMapping(const MappingCommand& command);
    void computeKorvanScriptMinMax(const MappingCommand& command);

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    WsDocument* concertDocument() const;
    WsWindow* mainWindow() const;
    // Commands for playing are for the concert that is played.
    bool isCurrentDocument() const;
    void windowDidLoad();
    void observeDocument();
    void enterWindowMode();
    void fillScreen(bool isAlone);
    void returnFocus();
    void deactivateScreenSaver();
    bool validateForToolBar(const QString& command) const;
    bool validateTabCommand(const QString& command) const;
    void audioEngineReset();
    void setRecordingToStateFromMapping(bool isOn, const std::shared_ptr<WsParameterMapping>& mapping);
    void learnActionMappingWithIndex(WsAction action);
    void showChannelStrips(bool isShown);
    // Layout mode and edit mode each have a setting of their own.
    void showInspector(bool isShown);
    void selectTabBeside(int distance);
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
    std::optional<WsKeyboardViewMode> m_keyboardWindowMode;  // while the layout has hidden that window
    QTimer m_screenSaverPreventionTimer;
    std::unique_ptr<IdleInhibition> m_idleInhibition;  // while performing
    bool m_isTempoLit = false;
    std::vector<Observation> m_observations;
};

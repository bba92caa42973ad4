// The palette of the main window: every kind of screen control and every grouped control, in tabs, to be dragged onto
// the stage. It follows the folders of grouped controls on the disk. Main thread only.
#pragma once

#include <QImage>
#include <QObject>
#include <QPointer>

#include "corvina/Source/Controllers/Focus/WsInspectorOwner.h"
#include "corvina/Source/Controllers/Focus/WsTabDelegate.h"
#include "corvina/Source/Foundation/WsFSEventController.h"
#include "platform/ui/Commands.h"

class Form;
struct GroupedControl;
class WsDocument;
class WsMainWindowController;
class WsPaletteCollectionView;
class WsPaletteCollectionViewItem;
class WsPaneTabView;
class WsPluginTheme;

class WsPaletteController : public QObject,
                            public CommandValidator,
                            public WsInspectorOwner,
                            public WsTabDelegate,
                            public WsFSEventDelegate {
    Q_OBJECT
public:
    using Item = std::shared_ptr<WsPaletteCollectionViewItem>;
    using Items = QList<Item>;

    explicit WsPaletteController(WsMainWindowController& mainWindowController);
    ~WsPaletteController() override;

    // To be placed by the window.
    QWidget* paletteView() const { return m_paletteView; }
    // Its tabs, for the window's commands.
    WsPaneTabView* tabView() const;

    // Reads the folders of grouped controls again.
    void update();
    // The same after the user has created a grouped control: also selects it and starts to edit its name.
    void showNewGroupedControl(const QString& name);

    // The icons that grouped controls can have. New ones get the first.
    const QList<QImage>& paletteIcons();

    // The picture and the class of a kind of control, by its name in the palette's list and in the theme.
    static QString classNameForName(const QString& name);
    static QImage imageForObjectInTheme(const QString& name, const WsPluginTheme* theme);

    bool validate(const QString& command, QAction& item) override;
    bool eventFilter(QObject* receiver, QEvent* event) override;

    qsizetype numberOfSelectedObjects() const override;
    QString headerTitle() const override { return tr("Screen Control Inspector"); }
    Tabs inspectors() override;
    void inspectorWillLoseFocus() override;

    void tabWasSelectedAtIndex(WsTabbedViewObject& tab, int index) override;
    void fsPathsWereUpdated() override { update(); }

public slots:
    // Moves the selected grouped control to the trash.
    void removeSelectedObject(QObject* sender = nullptr);
    void delete_(QObject* sender) { removeSelectedObject(sender); }

private:
    WsDocument* document() const;
    void readPalette();
    QList<GroupedControl> groupedControlsInFolder(const QString& folder, bool isFactory);
    void makePaletteView();
    void loadTabs(int selectedIndex);
    Items contentForTabIndex(int index) const;
    void updateContent();
    void tellOfDamagedObjects() const;
    std::unique_ptr<QWidget> newInspector(const Item& item);
    void addIconRow(Form& form, const Item& item);
    void selectImage(WsPaletteCollectionViewItem& item);

    WsMainWindowController& m_mainWindowController;
    QPointer<QWidget> m_paletteView;
    QPointer<WsPaneTabView> m_tabView;
    std::shared_ptr<QWidget> m_panelView;  // of all tabs
    QPointer<WsPaletteCollectionView> m_collectionView;
    std::shared_ptr<WsFSEventController> m_fsEventController;

    Items m_panelDefaultObjects;
    Items m_shelfDefaultObjects;
    Items m_sortedDynamicObjects;      // grouped controls that come with the program
    Items m_sortedUserDynamicObjects;  // and the user's
    QStringList m_damagedObjects;      // paths
    QList<QImage> m_paletteIcons;
};

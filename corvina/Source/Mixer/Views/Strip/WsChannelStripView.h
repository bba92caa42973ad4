// The view of a channel strip: settings, plug-in slots, sends, input and output, meter, pan, fader, switches and name,
// as far as they are visible. Sections that this type of channel lacks are left blank, so that the sections of all
// strips are aligned.
//
// The mixer calls the update functions, which read the data source. User actions go to the data source's editor. Clicks
// that no part of the strip handles are left to the mixer, which selects the strip. Main thread only.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "corvina/Source/Mixer/Views/Strip/ChannelStripVisibility.h"
#include "corvina/Source/Mixer/Views/Strip/WsChannelStripDataSource.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/ui/CellView.h"

class DrawnCell;
class NameCell;
class PlugInDragData;
class WsChannelStripSliderCell;
class WsClipIndicatorCell;
class WsEQThumbnailCell;
class WsLevelIndicatorCell;
class WsMixerButtonCell;
class WsMixerPopUpButtonCell;

class WsChannelStripView : public CellView {
    Q_OBJECT
public:
    explicit WsChannelStripView(const std::shared_ptr<WsChannelStripDataSource>& dataSource, QWidget* parent = nullptr);
    ~WsChannelStripView() override;

    const std::shared_ptr<WsChannelStripDataSource>& dataSource() const { return m_dataSource; }

    // ---- Set by the mixer for all strips alike ----

    // See ChannelStripVisible. The strip reserves space for all of these sections.
    void setVisibleMask(quint32 mask);
    quint32 effectiveVisibleMaskForMask(quint32 mask) const { return ::effectiveVisibleMask(mask, m_dataSource->type()); }
    // At least two of each are shown.
    void setNumShownPlugInSlots(int count);
    void setNumShownSendSlots(int count);

    // ---- Selection ----

    bool isSelected() const { return m_isSelected; }
    void setSelected(bool isSelected);
    // Where files dragged over the mixer would go: next to the strip, or into it. PlugIn is for dragged plug-ins.
    enum class DropGuide { None, Before, After, Setting, Instrument, PlugIn };
    void setDropGuide(DropGuide guide);
    // The library indicator is a frame around what the library shows. Moving it selects the next possible item up or
    // down; false if there is none.
    void setShowsLibraryIndicator(bool shows);
    bool moveLibraryIndicatorUp() { return moveLibraryIndicator(-1); }
    bool moveLibraryIndicatorDown() { return moveLibraryIndicator(1); }

    // ---- Its controls by keys: WsChannelStripViewKeys.cpp ----
    //
    // The mixer has the keyboard focus, and passes the keys on to one control of the selected strip, or to none.

    // Null if the strip itself has the keys.
    std::shared_ptr<Cell> cellWithKeys() const { return m_cellWithKeys.lock(); }
    void setCellWithKeys(const std::shared_ptr<Cell>& cell);
    // Moves the keys to the next or previous control, and before the first one to the strip. Returns false at the ends.
    bool stepThroughCells(bool isForwards);
    // The same control as that of another strip, or null.
    std::shared_ptr<Cell> cellLike(const Cell& other);
    // Returns false if the control does not use the key.
    bool performKey(int key);
    // Call when the mixer has got or lost the keyboard focus.
    void updateKeyRing() { setNeedsLayout(); }

    // ---- Plug-ins that the user drags from slot to slot: WsChannelStripViewDragging.cpp ----
    //
    // A slot whose plug-in is about to be moved away looks empty meanwhile. If a copy or move is not possible here,
    // these return IgnoreAction and false.

    Qt::DropAction plugInDraggingUpdated(const PlugInDragData& dragged, QPointF point, Qt::KeyboardModifiers keys);
    bool performPlugInDrop(const PlugInDragData& dragged, QPointF point, Qt::KeyboardModifiers keys);
    void plugInDraggingEnded(const PlugInDragData& dragged);

    // ---- Update from the data source: everything but the meter, or one part ----

    void reloadData();
    void updateBadges();
    void updateIcon();
    void updateMIDIOutput();
    void updateExpression();
    void updateSetting();
    void updateSettingButton();
    void updateEQ();
    void updateInserts();
    void updateInsertForSlot(int slot);
    void updateInsertStatuses();
    void updateSends();
    void updateSendForSlot(int slot);
    void updateInput();
    void updateOutput();
    void updateOutputs();
    void updateLabel();
    // The latency of the plug-ins. It is read a moment later, as changes usually come in groups.
    void updateLatency();
    void updateChannels();
    void updateAuxButtons();
    void updatePan();
    void updateVolume();
    void updateMute();
    void updateSolo();
    void updateName();
    void updateGroupingPart();
    void updateLibraryIndicator() { setNeedsLayout(); }
    void updateNumLevels();
    void updateLevels();

    // ---- Geometry ----

    // The position of the meter, for the scale next to the strips.
    QRectF levelMeterFrame();
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

    // ---- Offered: Corvina does not call these ----

    quint32 visibleMask() const { return m_visibleMask; }

signals:
    // The strip should be selected.
    void selectionWanted();
    // The mouse was pressed on one of its parts, which does not always select the strip.
    void wasUsed();
    // The strips behind this output or bus should be shown.
    void jumpWanted(int outputIndex, bool isBus);
    void visibilityMenuWanted(QPoint globalPosition);

protected:
    void layoutCells() override;
    void drawBackground(QPainter& painter) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void moveEvent(QMoveEvent* event) override;

private:
    struct Send {
        std::shared_ptr<WsMixerPopUpButtonCell> output;
        std::shared_ptr<WsChannelStripSliderCell> volume;
    };

    quint32 effectiveVisibleMask() const { return effectiveVisibleMaskForMask(m_visibleMask); }
    WsChannelStripEditor& editor() const { return m_dataSource->currentEditor(); }
    bool hasInstrumentSlot() const { return m_dataSource->plugInSlotBase() > 0; }
    bool isMaster() const { return m_dataSource->type() == WsChannelType::Master; }

    // Computes the frames of all parts from top to bottom, and returns the lower end.
    using Place = std::function<void(Cell& cell, const QRectF& frame, bool isShown)>;
    double layOut(double y, const Place& place) const;
    double layOutFader(double y, const Place& place) const;
    double layOutName(double y, const Place& place) const;
    void layOutLibraryIndicator();
    void layOutDropGuide();
    void layOutKeyRing();
    std::vector<std::shared_ptr<Cell>> cellsForKeys();
    QRectF plugInDropFrame() const;

    // Where a dragged plug-in would go: it replaces the one in the slot, or is inserted before it.
    struct PlugInPlace {
        int slot = -1;  // -1 for nowhere
        bool isReplacing = false;
        friend bool operator==(const PlugInPlace&, const PlugInPlace&) = default;
    };
    PlugInPlace placeForPlugIn(const PlugInDragData& dragged, QPointF point) const;
    void showPlugInPlace(PlugInPlace place);
    void startDraggingInsertForSlot(int slot);
    void setDraggedSlotLooksEmpty(int slot, bool looksEmpty);
    // Call when other sections are visible, or the number of slots has changed.
    void partsDidChange();

    // Its parts: WsChannelStripViewParts.cpp.
    template <typename T>
    std::shared_ptr<T> addPart(const QString& name, std::shared_ptr<T> part);
    std::shared_ptr<DrawnCell> addText(std::function<QString()> text);
    void addLabels();
    void addSlots();
    void addSliders();
    void addSwitches();
    std::shared_ptr<WsMixerButtonCell> newInsert(int slot, const QString& name);
    Send newSend(int slot);
    void editName();

    int numShownPlugInSlots() const;
    // Null if the slot is not shown.
    std::shared_ptr<WsMixerButtonCell> insertForSlot(int slot) const;
    void updateInsert(WsMixerButtonCell& insert, int slot);

    void selectForLibrary(LibraryIndicator indicator);
    bool canShowInLibrary(LibraryIndicator indicator) const;
    bool moveLibraryIndicator(int direction);

    const std::shared_ptr<WsChannelStripDataSource> m_dataSource;
    quint32 m_visibleMask = ChannelStripVisible::All;
    mutable int m_height = 0;  // 0 until it was computed
    int m_numShownPlugInSlots = 2;
    int m_numShownSendSlots = 2;
    bool m_isSelected = false;
    bool m_wasSelectedBefore = true;  // when the mouse was last pressed
    bool m_showsLibraryIndicator = false;
    quint32 m_sendShowsVolumeMask = 0;  // a bit for each send that shows its volume instead of its name
    std::optional<float> m_msecLatency;
    DelayedCalls m_delayed;

    // From top to bottom.
    std::shared_ptr<DrawnCell> m_badges;
    std::shared_ptr<DrawnCell> m_icon;
    std::shared_ptr<DrawnCell> m_MIDIOutputLabel;
    std::shared_ptr<WsMixerPopUpButtonCell> m_MIDIOutputPort;
    std::shared_ptr<WsMixerPopUpButtonCell> m_MIDIOutputChannel;
    std::shared_ptr<DrawnCell> m_expressionLabel;
    std::shared_ptr<WsChannelStripSliderCell> m_expression;
    std::shared_ptr<WsMixerButtonCell> m_setting;
    std::shared_ptr<WsEQThumbnailCell> m_eq;
    std::shared_ptr<DrawnCell> m_insertsLabel;
    std::vector<std::shared_ptr<WsMixerButtonCell>> m_inserts;
    std::shared_ptr<DrawnCell> m_sendsLabel;
    std::vector<Send> m_sends;
    std::shared_ptr<DrawnCell> m_ioLabel;
    std::shared_ptr<WsMixerButtonCell> m_instrument;  // only one of these two is shown
    std::shared_ptr<WsMixerPopUpButtonCell> m_input;
    std::shared_ptr<WsMixerPopUpButtonCell> m_output;
    std::shared_ptr<DrawnCell> m_label;
    std::shared_ptr<WsClipIndicatorCell> m_clip;
    std::shared_ptr<WsLevelIndicatorCell> m_levels;
    std::shared_ptr<WsChannelStripSliderCell> m_pan;
    std::shared_ptr<WsChannelStripSliderCell> m_volume;
    std::shared_ptr<WsMixerButtonCell> m_mute;
    std::shared_ptr<WsMixerButtonCell> m_solo;
    std::shared_ptr<WsMixerButtonCell> m_format;
    std::shared_ptr<WsMixerButtonCell> m_addAux;
    std::shared_ptr<WsMixerButtonCell> m_removeAux;
    std::shared_ptr<DrawnCell> m_latency;
    std::shared_ptr<NameCell> m_name;
    std::shared_ptr<DrawnCell> m_libraryIndicator;
    std::shared_ptr<DrawnCell> m_dropGuide;
    std::shared_ptr<DrawnCell> m_keyRing;  // around the control that has the keys
    std::weak_ptr<Cell> m_cellWithKeys;
    DropGuide m_shownDropGuide = DropGuide::None;
    PlugInPlace m_plugInPlace;
};

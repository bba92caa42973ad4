// The visible parts of a keyboard on the stage: its keys, the case around them, and the zones above. In layout mode
// grey placeholders replace the zones. On the calculate thread, or while no tick runs.
#pragma once

#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBBoardModel.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBKeyFactory.h"
#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBZoneCoordinator.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRKeyboardItem.h"

class WsPKBDrawKeyboard final : WsPKBBoardModel::Listener {
public:
    using Keys = std::vector<std::shared_ptr<WsPKBKeyFactory>>;

    // Both arguments must outlive this object.
    WsPKBDrawKeyboard(WsPKBBoardModel& board, WsPKBPlugin& keyboard);
    ~WsPKBDrawKeyboard();
    // Removes all its items from the stage.
    void teardown();

    // Recreates the keys for the board's range.
    void updateBoardKeys();

    // The zones of the layers that are played, and those that are shown.
    WsPKBZoneCoordinator& layerZones() { return m_zoneCoordinator; }
    const WsPKBZoneCoordinator& zoneCoordinator() const;
    void setSimulateLayerCount(int count);
    void panic();

    // Queues what has changed. The rows of zones share `layerSpace` as their height; nullopt hides the zones.
    void calculate(double interval, const WsMatrix& transform, bool regenerate, std::optional<float> layerSpace);
    QRectF boundsOfCase() const;  // on the stage, without the zones

    // The nearest key under the mouse, the lower one of two equally near keys; null if there is none.
    std::shared_ptr<WsPKBKeyFactory> detectHitObject(const WsMouseEvent& event) const;
    // Any thread.
    bool isEventInCase(const WsMouseEvent& event) const;

    // ---- Offered: Corvina does not call these ----

    const Keys& boardKeys() const { return m_boardKeys; }

private:
    enum CasePiece { KeyArea, LCaseL, LCaseSizeable, LCaseR, RCaseL, RCaseSizeable, RCaseR, CasePieceCount };

    void pushKeyWithVelocity(int note, float velocity) override;
    void releaseKey(int note) override;
    void calculateCase(const WsMatrix& board);
    void calculateLayers(
        WsPKBZoneCoordinator& zones, double interval, const WsMatrix& frame, bool regenerate, float space);
    float locationOfKey(int note) const;
    QRectF boundsOfKeys() const;

    WsPKBBoardModel& m_keyboardModel;
    WsPKBPlugin& m_keyboardPlugin;
    Keys m_boardKeys;
    WsPKBZoneCoordinator m_zoneCoordinator;
    WsPKBZoneCoordinator m_simulatedZoneCoordinator;
    WsRKeyboardItem m_keyboardItem;
    std::array<std::shared_ptr<WsGLMeshInstance>, CasePieceCount> m_caseMeshes;
};

// One key of a keyboard on the stage: its shape, its place, and what a click on it plays. Its note decides its kind.
// On the calculate thread.
#pragma once

#include <optional>

#include "corvina/Source/Mappings/WsController.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRKeyTypeItem.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsGLMeshInstance.h"

class WsPKBBoardModel;
class WsPKBPlugin;

class WsPKBKeyFactory {
public:
    // `offset` is the left edge of a white key; for a black key, the left edge of the white key after it. Both
    // references must outlive the key.
    WsPKBKeyFactory(int note, float offset, WsPKBBoardModel& board, WsPKBPlugin& keyboard);
    // Removes the key from the stage. If the mouse holds the key, it can still be released afterwards.
    void teardown();

    int keyID() const { return m_keyID; }
    bool isBlack() const { return m_keyTypeItem.isBlack; }
    bool isWhite() const { return !isBlack(); }
    // At either end of the board a white key has no notch for the black key that is missing.
    const QString& meshName() const { return m_keyTypeItem.meshName; }
    // The left edge of a zone that begins with this key.
    float totalOffset() const;

    // Queues the key if it has moved. `row` is the coordinate system of all keys.
    void updateCalc(const WsMatrix& row, bool regenerate);

    // For the key in its rest position. The distance is WsGLMesh::noHit if the event is not on the key.
    float hitDepthForEvent(const WsMouseEvent& event) const { return m_meshKey->detectHitForEvent(event); }
    QRectF viewBoundsRect() const;

    // Plays the note as if the keyboard's controller had sent it. The release goes to the same port and channel.
    void mouseDownWithHitEvent(const WsMouseEvent& event);
    void mouseUp();

    // ---- Offered: Corvina does not call these ----

    const WsRKeyTypeItem& keyTypeItem() const { return m_keyTypeItem; }

private:
    WsPKBBoardModel& m_keyboardModel;
    WsPKBPlugin& m_keyboardPlugin;
    const int m_keyID;
    const float m_offset;
    WsRKeyTypeItem m_keyTypeItem;
    const std::shared_ptr<WsGLMeshInstance> m_meshKey;
    std::optional<WsController> m_playedNote;
};

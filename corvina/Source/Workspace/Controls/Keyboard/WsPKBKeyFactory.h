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
    // `offset` is the left edge of a white key, and for a black one that of the white key after it. Both references
    // outlive the key.
    WsPKBKeyFactory(int note, float offset, WsPKBBoardModel& board, WsPKBPlugin& keyboard);
    // Takes it off the stage. A key that the mouse holds can still be released afterwards.
    void teardown();

    int keyID() const { return m_keyID; }
    bool isBlack() const { return m_keyTypeItem.isBlack; }
    bool isWhite() const { return !isBlack(); }
    // At either end of the board a white key has no notch for the black key that is missing.
    const QString& meshName() const { return m_keyTypeItem.meshName; }
    // Where a zone that begins with this key begins.
    float totalOffset() const;

    // Queues the key if it has moved. `row` is the frame of all keys.
    void updateCalc(const WsMatrix& row, bool regenerate);
    const WsRKeyTypeItem& keyTypeItem() const { return m_keyTypeItem; }

    // Of the key at rest. The distance is WsGLMesh::noHit beside it.
    float hitDepthForEvent(const WsMouseEvent& event) const { return m_meshKey->detectHitForEvent(event); }
    QRectF viewBoundsRect() const;

    // Plays the note as though the keyboard's controller had sent it, and ends it on that same port and channel.
    void mouseDownWithHitEvent(const WsMouseEvent& event);
    void mouseUp();

private:
    WsPKBBoardModel& m_keyboardModel;
    WsPKBPlugin& m_keyboardPlugin;
    const int m_keyID;
    const float m_offset;
    WsRKeyTypeItem m_keyTypeItem;
    const std::shared_ptr<WsGLMeshInstance> m_meshKey;
    std::optional<WsController> m_playedNote;
};

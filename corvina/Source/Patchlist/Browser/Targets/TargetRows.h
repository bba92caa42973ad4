// Which mapping a row of the target browser stands for, and which row a mapping has. Main thread only.
#pragma once

#include <QVariantMap>
#include <memory>
#include <optional>

#include "platform/model/values/Key.h"

class WsAbstractChannel;
class WsAbstractNode;
class WsDocument;
class WsMapping;

// What kinds of targets a screen control is offered.
enum class TargetUser {
    Value,     // knobs, buttons and all others
    DrumPad,   // notes instead of controllers
    List,      // the patch selector
    Waveform,
};
// Of a control that describes itself under the keys of WsPluginObjectKeys.h.
TargetUser targetUserOf(const QVariantMap& objectType);

struct TargetRow {
    int tag = 0;
    QVariant reference = {};

    bool operator==(const TargetRow&) const = default;
};

struct TargetRows {
    WsDocument& document;
    const WsAbstractNode& node;
    Key identity;  // the screen control's
    TargetUser user = TargetUser::Value;

    // Null for folders, and when the target has gone.
    std::shared_ptr<WsMapping> mappingOf(const TargetRow& row) const;
    // None when the browser does not offer the target.
    std::optional<TargetRow> rowOf(const WsMapping& mapping) const;

private:
    std::shared_ptr<WsMapping> mappingOfChannel(const TargetRow& row) const;
    std::shared_ptr<WsMapping> mappingOfKeyboard(int tag) const;
    std::optional<TargetRow> rowOfChannel(const WsMapping& mapping) const;
    std::optional<TargetRow> rowOfKeyboard(const WsMapping& mapping) const;
};

// Whether the node stores the empty mapping for the control there, so that it does nothing. An empty slot beside such a
// mapping counts as blocked, too.
bool isMappingBlocked(const WsAbstractNode& node, const Key& identity, int slot);

// Plug-ins are listed without the empty slots between them. The first answers 0 for an empty slot, the second the number
// of slots when there are not that many plug-ins.
int findVisiblePluginForChannelInSlot(const WsAbstractChannel& channel, int slot);
int findVisiblePluginForChannelInPosition(const WsAbstractChannel& channel, int position);

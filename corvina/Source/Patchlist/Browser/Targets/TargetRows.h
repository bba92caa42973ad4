// Converts between the rows of the target browser and mappings. Main thread only.
#pragma once

#include <QVariantMap>
#include <memory>
#include <optional>

#include "corvina/Source/Mappings/WsMapping.h"
#include "platform/model/values/Key.h"

class WsAbstractChannel;
class WsAbstractNode;
class WsDocument;

// The kinds of screen controls that are offered different targets.
enum class TargetUser {
    Value,     // knobs, buttons and all others
    DrumPad,   // notes instead of controllers
    List,      // the patch selector
    Waveform,
};
// For a control that describes itself under the keys of WsPluginObjectKeys.h.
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

    // Null for folders, and if the target no longer exists.
    std::shared_ptr<WsMapping> mappingOf(const TargetRow& row) const;
    // Returns nullopt if the browser does not offer the target.
    std::optional<TargetRow> rowOf(const WsMapping& mapping) const;

private:
    std::shared_ptr<WsMapping> mappingOfChannel(const TargetRow& row) const;
    std::shared_ptr<WsMapping> mappingOfKeyboard(int tag) const;
    std::optional<TargetRow> rowOfChannel(const WsMapping& mapping) const;
    std::optional<TargetRow> rowOfKeyboard(const WsMapping& mapping) const;
};

// True if the node stores the empty mapping for the control in that slot, so that the control does nothing. An empty
// slot beside such a mapping also counts as blocked.
bool isMappingBlocked(const WsAbstractNode& node, const Key& identity, int slot);

// What the control does by itself, as the layout has it: a selector lists the patches, a wheel sends what it receives.
// None if it does nothing.
WsMapping::Kind kindInLayout(const WsAbstractNode& node, const Key& identity);
// True if that is to send on what it receives.
bool passesInputOn(const WsAbstractNode& node, const Key& identity);
// True if it does so now, because the node maps it to nothing. It stops doing so when another target is added, unless
// it is mapped to "Same as Input".
bool passesInputOnByDefault(const WsAbstractNode& node, const Key& identity);

// Stores a target in a slot. If the control sends on what it receives by default, it goes on doing so beside a further
// target.
void setTarget(WsAbstractNode& node, const std::shared_ptr<WsMapping>& target, int slot, const Key& identity);

// The browser lists plug-ins without the empty slots between them. The first function returns 0 for an empty slot, the
// second one the number of slots if there are not that many plug-ins.
int findVisiblePluginForChannelInSlot(const WsAbstractChannel& channel, int slot);
int findVisiblePluginForChannelInPosition(const WsAbstractChannel& channel, int position);

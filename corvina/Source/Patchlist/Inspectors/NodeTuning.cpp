/*
 * Reads and changes the tuning record of the selected node. Getters fetch that record anew each
 * time. Most setters hand change() two functions, one that stores the new value and one that puts
 * the old one back; it registers undo, stores, has the engine reconfigure its nodes and then
 * notifies observers of every key. The twelve offsets of an octave are not Qt properties, so
 * access by name parses their keys first and leaves other keys to Observable.
 */
#include "corvina/Source/Patchlist/Inspectors/NodeTuning.h"

#include <QMetaProperty>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Engine/WsTuningEngine.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/ui/literalTitle.h"

namespace {

// Where the octave is copied from in a table with one entry per MIDI note. It is a C, so the first
// copied offset belongs to C.
constexpr int middleC = 60;

constexpr QLatin1String labelSuffix("Label");

// "user7" is 7; -1 for other keys.
int offsetOfKey(QStringView key)
{
    bool isNumber = false;
    // Properties such as "userRootKey" also begin with "user". Their rest is no number, so
    // isNumber stays false and they are not taken for offsets; "user12" fails the range.
    const int offset = key.startsWith(QLatin1String("user")) ? key.mid(4).toInt(&isNumber) : -1;
    return isNumber && offset >= 0 && offset < NodeTuning::octave ? offset : -1;
}

// "user7Label" is 7; -1 for other keys.
int offsetOfLabel(QStringView key)
{
    return key.endsWith(labelSuffix) ? offsetOfKey(key.chopped(labelSuffix.size())) : -1;
}

std::array<float, NodeTuning::octave> offsetsOf(const WsTuningEngine& record)
{
    std::array<float, NodeTuning::octave> offsets = {};
    for (size_t key = 0; key < offsets.size(); ++key)
        offsets[key] = record.user(key);
    return offsets;
}

// Root key and offsets are written together, because an offset belongs to another note as soon as
// the root key changes.
void setOffsets(WsTuningEngine& record, int rootKey, const std::array<float, NodeTuning::octave>& offsets)
{
    record.setUserRootKey(rootKey);
    for (size_t key = 0; key < offsets.size(); ++key)
        record.setUserForKey(offsets[key], key);
}

}  // namespace

QStringList NodeTuning::keyNames() { return {"C", "C♯", "D", "D♯", "E", "F", "F♯", "G", "G♯", "A", "A♯", "B"}; }

NodeTuning::Record NodeTuning::record() const
{
    const auto node = m_selectedNode();
    // Without a node, each call makes a new record, so getters need no null check and a value
    // written to one is not read back from the next.
    return node ? node->engineNode()->tuning() : std::make_shared<WsTuningEngine>();
}

void NodeTuning::change(const Store& store, const Store& restore)
{
    // The static overload works on copies of its arguments, so an undo step does not refer to this
    // object and can outlive it.
    change(m_document, record(), store, restore);
    reloadTuningValues();
}

// The undo step keeps the record, because another node may be played when it is undone.
void NodeTuning::change(
    const QPointer<WsDocument>& document, const Record& record, const Store& store, const Store& restore)
{
    if (!document || !document->corvinaEngine())
        return;
    auto& undo = *document->undoManager();
    // Undoing runs the same function with both stores swapped, which registers the opposite step
    // in turn. After a change of the mode from 0 to 3, undo stores 0 and registers a step that
    // stores 3 again.
    undo.registerUndo([=] { change(document, record, restore, store); });
    undo.setActionName(tr("Tuning Settings"));
    store(*record);
    // Must follow the store, so that the engine reconfigures with the new values.
    document->corvinaEngine()->reconfigureNodes();
}

void NodeTuning::reloadTuningValues()
{
    for (int i = 0; i < staticMetaObject.propertyCount(); ++i)
        didChange(staticMetaObject.property(i).name());
    // The meta-object does not know these keys, so the loop above misses them.
    for (int key = 0; key < octave; ++key) {
        didChange(QStringLiteral("user%1").arg(key));
        didChange(QStringLiteral("user%1").arg(key) + labelSuffix);
    }
}

// ---- Values by name ------------------------------------------------------------------------------------------------

bool NodeTuning::hasKey(const QString& key) const
{
    return offsetOfKey(key) >= 0 || offsetOfLabel(key) >= 0 || Observable::hasKey(key);
}

QVariant NodeTuning::valueForKey(const QString& key) const
{
    // With root key 5, "user7Label" gives (7 + 5 + 12) % 12 = 0, thus "C:". Adding an octave keeps
    // the index from becoming negative if the root key is, as -1 gives 11 for offset 0.
    if (const int offset = offsetOfLabel(key); offset >= 0)
        return keyNames()[(offset + userRootKey() % octave + octave) % octave] + ':';
    const int offset = offsetOfKey(key);
    return offset >= 0 ? QVariant(user(offset)) : Observable::valueForKey(key);
}

bool NodeTuning::setValueForKey(const QVariant& value, const QString& key)
{
    const int offset = offsetOfKey(key);
    if (offset < 0)
        return Observable::setValueForKey(value, key);
    setUserForKey(value.toFloat(), offset);
    return true;
}

// ---- The values ----------------------------------------------------------------------------------------------------

int NodeTuning::tuningMode() const { return record()->tuningMode(); }

void NodeTuning::setTuningMode(int mode)
{
    // The old value is captured while the arguments are made, before anything is stored. The other
    // setters rely on this, too.
    change([=](auto& tuning) { tuning.setTuningMode(mode); },
        [old = tuningMode()](auto& tuning) { tuning.setTuningMode(old); });
}

QStringList NodeTuning::tuningModeList() const
{
    const auto node = m_selectedNode();
    // The concert's first entry is marked rather than left out, because positions count: an index
    // is the mode plus 1, so "User" must stay at 4 for mode 3.
    const auto likeParent = !node || !node->isConcert() ? tr("Use Parent") : '!' + tr("Equal Tempered");
    return {likeParent, tr("Equal Tempered"), tr("Preset"), tr("Hermode"), tr("User")};
}

QStringList NodeTuning::presetList() const
{
    const auto presets = WsTuning::availablePresets();
    QStringList titles;
    for (const auto& preset : presets)
        titles.append(literalTitle(preset));
    // Without this entry, the menu would have none for the node's current value. If there are no
    // presets at all, the list consists of the marked text "No presets found".
    if (const auto name = presetFilename(); !name.isEmpty() && !presets.contains(name))
        titles.append('!' + name);
    return titles;
}

QString NodeTuning::presetFilename() const
{
    // Checked first, because first() below needs a list that is not empty.
    if (!hasAvailblePresets())
        return tr("No presets found");
    const auto name = record()->presetFilename();
    return name.isEmpty() ? WsTuning::availablePresets().first() : name;  // which is equal temperament, too
}

void NodeTuning::setPresetFilename(const QString& name)
{
    // Undo restores the name from the record, not from presetFilename(), which would turn an empty
    // name into that of the first preset or into a message.
    change([=](auto& tuning) { tuning.setPresetFilename(name); },
        [old = record()->presetFilename()](auto& tuning) { tuning.setPresetFilename(old); });
}

int NodeTuning::presetRootKey() const { return record()->presetRootKey(); }

void NodeTuning::setPresetRootKey(int key)
{
    change([=](auto& tuning) { tuning.setPresetRootKey(key); },
        [old = presetRootKey()](auto& tuning) { tuning.setPresetRootKey(old); });
}

int NodeTuning::userRootKey() const { return record()->userRootKey(); }

void NodeTuning::setUserRootKey(int key)
{
    change([=](auto& tuning) { tuning.setUserRootKey(key); },
        [old = userRootKey()](auto& tuning) { tuning.setUserRootKey(old); });
}

float NodeTuning::userStretchUpper() const { return record()->userStretchUpper(); }

void NodeTuning::setUserStretchUpper(float stretch)
{
    change([=](auto& tuning) { tuning.setUserStretchUpper(stretch); },
        [old = userStretchUpper()](auto& tuning) { tuning.setUserStretchUpper(old); });
}

float NodeTuning::userStretchLower() const { return record()->userStretchLower(); }

void NodeTuning::setUserStretchLower(float stretch)
{
    change([=](auto& tuning) { tuning.setUserStretchLower(stretch); },
        [old = userStretchLower()](auto& tuning) { tuning.setUserStretchLower(old); });
}

void NodeTuning::setUserStretchLowerInverted(float stretch)
{
    if (!m_document || !m_document->corvinaEngine())
        return;
    // Bypasses change(), so marking the document, reconfiguring and notifying are done here. A
    // control at 150 stores 50.
    record()->setUserStretchLower(200 - stretch);
    m_document->setDirty(true);
    m_document->corvinaEngine()->reconfigureNodes();
    reloadTuningValues();
}

float NodeTuning::user(int key) const { return record()->user(size_t(key)); }

void NodeTuning::setUserForKey(float offset, int key)
{
    change([=](auto& tuning) { tuning.setUserForKey(offset, size_t(key)); },
        [=, old = user(key)](auto& tuning) { tuning.setUserForKey(old, size_t(key)); });
}

int NodeTuning::hermodeType() const { return record()->hermodeType(); }

void NodeTuning::setHermodeType(int type)
{
    change([=](auto& tuning) { tuning.setHermodeType(type); },
        [old = hermodeType()](auto& tuning) { tuning.setHermodeType(old); });
}

float NodeTuning::hermodeDepth() const { return float(record()->hermodeDepth()); }

void NodeTuning::setHermodeDepth(float depth)
{
    // The record holds whole numbers, so a fraction is cut off: 42.9 becomes 42.
    change([=](auto& tuning) { tuning.setHermodeDepth(int(depth)); },
        [old = int(hermodeDepth())](auto& tuning) { tuning.setHermodeDepth(old); });
}

// ---- All offsets at once -------------------------------------------------------------------------------------------

void NodeTuning::resetUserTuning()
{
    const int rootKey = userRootKey();
    // The root key stays as it is. All twelve offsets form a single undo step.
    change([=](auto& tuning) { setOffsets(tuning, rootKey, {}); },
        [=, old = offsetsOf(*record())](auto& tuning) { setOffsets(tuning, rootKey, old); });
}

void NodeTuning::copyPresetTuningToUserTuning()
{
    const auto table = m_tuning.appliedTuning();
    // The table describes the tuning being played, so it is copied only if the selected node is
    // the current one. Otherwise this node would get the offsets of another.
    if (!table || m_document->currentNode() != m_selectedNode())
        return;
    std::array<float, octave> offsets = {};
    // Takes the entries 60 to 71, so the table must reach at least that far.
    std::copy_n(table->begin() + middleC, octave, offsets.begin());
    // The copied offsets start at C, hence root key 0. Undo brings back the former root key along
    // with the former offsets, which were counted from it.
    change([=](auto& tuning) { setOffsets(tuning, 0, offsets); },
        [old = offsetsOf(*record()), rootKey = userRootKey()](auto& tuning) { setOffsets(tuning, rootKey, old); });
}

/*
 * Presents the inspectors of several controls as one object with keys. The constructor sorts them
 * into panels, texts and other joined controls, and works out from their descriptions which groups
 * of settings they have in common. Most reads and all writes of a key then go through
 * inspectorsWithKey(), which picks the inspectors that answer for it and caches them. Changes in
 * an inspector are announced again under the same key, so that the form from newView() follows.
 * clear() drops observations, inspectors and cache together, after which no key is found.
 */
#include "corvina/Source/Workspace/Controls/Inspectors/WsMultipleSelectionLayoutController.h"

#include <QHash>
#include <algorithm>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Mappings/WsHardwareSetup.h"
#include "corvina/Source/UI/Menus/WsColorPopUp.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginObjectKeys.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundController.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextController.h"
#include "corvina/Source/Workspace/Controls/Inspectors/MIDIPortChoices.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/model/values/NoteFormatter.h"
#include "platform/ui/Form.h"
#include "platform/ui/Multiple.h"

namespace {

constexpr unsigned messageGroups = WsMultipleSelectionLayoutController::MessageType
    | WsMultipleSelectionLayoutController::MessageNumber | WsMultipleSelectionLayoutController::PassThrough
    | WsMultipleSelectionLayoutController::HardwareOutput;
constexpr unsigned settingGroups = messageGroups | WsMultipleSelectionLayoutController::TextLabel;

// What a control removes from the features that the whole selection has in common.
struct Share {
    // If this stays false, the control takes nothing from the common groups, and its inspector is
    // kept only if it is a panel or a text.
    bool isJoined = false;
    unsigned cleared = 0;
    // Unlike the cleared groups, a colour is offered as soon as one control has it.
    bool hasColor = false;
    bool standsOnPanel = false;
    bool standsOnShelf = false;
};

Share shareOf(const QVariantMap& control)
{
    using enum WsMultipleSelectionLayoutController::Group;
    // The order of the checks matters. A keyboard on a shelf still clears its groups, and any
    // other control on a shelf, except a background, is treated like a mixer control whatever its
    // class. A class that is not listed, or a missing key, gives an empty share.
    const auto inspector = control[WsPluginObjectControllerClassKey].toString();
    const bool isOnShelf = control[WsPluginObjectSitsOnShelfKey].toBool();
    if (inspector == "WsPKBController")
        return {.isJoined = true, .cleared = settingGroups | ControlType};
    if (inspector == "WsPBackgroundController")
        return {};
    if (isOnShelf || inspector == "WsPMixerController")
        return {.isJoined = true,
            .hasColor = control[WsPluginObjectPrototypeClassKey] != "WsPMSVUMeter",
            .standsOnPanel = !isOnShelf,
            .standsOnShelf = isOnShelf};
    if (inspector == "WsPMSLevelMeterController")
        return {.isJoined = true, .standsOnPanel = true};
    if (inspector == "WsPMSTextParamController")
        return {.isJoined = true, .cleared = HardwareOutput, .standsOnPanel = true};
    // The place is left out here and in the next case: it only serves to decide about ControlType,
    // which these controls clear anyway.
    if (inspector == "WsPMSDrumPadController")
        return {.isJoined = true, .cleared = messageGroups | ControlType, .hasColor = true};
    if (inspector == "WsPSSController" || inspector == "WsPLooperController" || inspector == "WsPActivityController")
        return {.isJoined = true, .cleared = settingGroups | ControlType, .hasColor = true};
    return {};
}

bool isOfNote(const WsPluginController& inspector)
{
    const auto* assigned = dynamic_cast<const WsPAssignmentController*>(&inspector);
    return assigned && assigned->isAssignedToNote();
}

// Keys that contain the titles of a menu. For several controls, the titles of the first one are used.
bool isListOfTitles(const QString& key)
{
    return key == "deviceList" || key == "hardwareTypeList" || key == "midiNumberList" || key == "passThroughOptions"
        || key == "pluginTypes" || key == "outputChannelList";
}

}  // namespace

unsigned WsMultipleSelectionLayoutController::groupsOfSelection(const QList<QVariantMap>& selection)
{
    // Starts with every group except Color and takes away what any control clears. A mixer fader
    // on the panel together with a drum pad leaves TextLabel, and Color is added at the end,
    // because both have one.
    unsigned groups = settingGroups | ControlType;
    bool isAnyJoined = false, hasColor = false, standsOnPanel = false, standsOnShelf = false;
    for (const auto& control : selection) {
        const auto share = shareOf(control);
        isAnyJoined |= share.isJoined;
        groups &= ~share.cleared;
        hasColor |= share.hasColor;
        standsOnPanel |= share.standsOnPanel;
        standsOnShelf |= share.standsOnShelf;
    }
    // Also the result for an empty selection, and for one of panels and texts alone. Their keys do
    // not depend on the groups.
    if (!isAnyJoined)
        return 0;
    // Controls on shelves have types of their own.
    if (standsOnPanel && standsOnShelf)
        groups &= ~ControlType;
    return groups | (hasColor ? Color : 0);
}

WsMultipleSelectionLayoutController::WsMultipleSelectionLayoutController(
    WsDocument& document, const QList<QVariantMap>& selection)
    : m_groups(groupsOfSelection(selection))
{
    for (const auto& control : selection) {
        const auto inspector = objectIn<WsPluginController>(control[WsPluginObjectControllerKey]);
        if (!inspector)
            continue;
        // Done before the sorting, so it also applies to inspectors that are not kept.
        inspector->setMode(WsPluginController::Mode::None);
        // Panels and texts are recognised by their type first, because shareOf() does not report
        // them as joined.
        if (const auto plate = std::dynamic_pointer_cast<WsPBackgroundController>(inspector))
            m_plates.push_back(plate);
        else if (const auto text = std::dynamic_pointer_cast<WsPTextController>(inspector))
            m_texts.push_back(text);
        else if (shareOf(control).isJoined)
            m_inspectors.push_back(inspector);
    }
    // Comes last, because it walks through the finished lists.
    observe(document);
}

void WsMultipleSelectionLayoutController::observe(WsDocument& document)
{
    // Keys that are not offered for this selection are not announced either.
    const auto announce = [this](const QString& key) {
        if (hasKey(key))
            didChange(key);
    };
    const auto follow = [&](WsPluginController& inspector) {
        m_observations.push_back(inspector.observeKeys(announce));
    };
    for (const auto& inspector : m_inspectors)
        follow(*inspector);
    for (const auto& plate : m_plates)
        follow(*plate);
    for (const auto& text : m_texts)
        follow(*text);
    auto& center = NotificationCenter::defaultCenter();
    m_observations.push_back(center.addObserver(
        WsHardwareSetup::assignmentChangedNotification, document.hardwareSetup(), [this](const auto& change) {
            // Loops over a copy: the update changes the document, which can lead to clear() while
            // the loop is running. Each inspector gets each change and ignores those of other
            // controls.
            for (const auto& inspector : Inspectors(m_inspectors))
                if (auto* assigned = dynamic_cast<WsPAssignmentController*>(inspector.get()))
                    assigned->controllerAssignmentChanged(change);
        }));
    const auto reload = [this] {
        for (const auto& inspector : m_inspectors)
            inspector->reloadValues();
    };
    m_observations.push_back(center.addObserver(middleCNotification, reload));
    m_observations.push_back(center.addObserver(MIDIConfChangedNotification, reload));
}

void WsMultipleSelectionLayoutController::clear()
{
    // The observations go first, so that nothing is announced from here while the inspectors are
    // released. The cache has to be emptied too, because it shares ownership of them.
    m_observations.clear();
    m_inspectors.clear();
    m_plates.clear();
    m_texts.clear();
    m_inspectorsByKey.clear();
}

// ---- The values ----

// Only a single control learns, and says how.
bool WsMultipleSelectionLayoutController::isOffered(const QString& key) const
{
    if (key == "isLearning" || key == "hardwareNote")
        return false;
    static const QHash<QString, unsigned> groups {{"objectName", TextLabel}, {"showObjectName", TextLabel},
        {"hardwareTypeRow", MessageType}, {"hardwareAssignNumber", MessageNumber}, {"passThroughObject", PassThrough},
        {"outputDeviceIndex", HardwareOutput}, {"outputChannelIndex", HardwareOutput}, {"objectColor", Color},
        {"labelColor", Color}, {"pluginType", ControlType}};
    // A key that is not in the table is offered for every selection. With a drum pad selected,
    // "hardwareTypeRow" is refused, but "deviceIndex" is not. A new setting that suits only some
    // controls needs an entry here.
    const auto group = groups.find(key);
    return group == groups.end() || (m_groups & *group);
}

// Cached, because each change of a control announces all its keys, and each key is looked up here.
const WsMultipleSelectionLayoutController::Inspectors& WsMultipleSelectionLayoutController::inspectorsWithKey(
    const QString& key) const
{
    // Empty results are cached as well. Only clear() empties the cache, so which keys an inspector
    // has must not change while it is in use here. The reference that is returned points into the
    // cache, and looking up another key can move it: use it before that, or take a copy.
    const auto known = m_inspectorsByKey.find(key);
    if (known != m_inspectorsByKey.end())
        return *known;
    Inspectors found;
    // The first list with a match answers alone, in the order of joined controls, panels, texts. A
    // key that the joined controls and the panels both have thus reads and changes the joined
    // controls, unless it is not offered for them.
    const auto lookAmong = [&](const auto& inspectors) {
        if (found.empty())
            std::ranges::copy_if(
                inspectors, std::back_inserter(found), [&](const auto& inspector) { return inspector->hasKey(key); });
    };
    if (isOffered(key))
        lookAmong(m_inspectors);
    lookAmong(m_plates);
    lookAmong(m_texts);
    return *m_inspectorsByKey.insert(key, found);
}

bool WsMultipleSelectionLayoutController::hasKey(const QString& key) const { return !inspectorsWithKey(key).empty(); }

QVariant WsMultipleSelectionLayoutController::mostFrequentColor(const QString& key) const
{
    // Colours never read as Multiple. In a tie, the colour that reached the highest count first
    // wins: red, blue, blue, red gives blue. Without inspectors the result is invalid.
    QHash<QRgb, int> counts;
    QVariant frequent;
    for (const auto& inspector : inspectorsWithKey(key)) {
        const auto color = inspector->valueForKey(key);
        const int count = ++counts[color.value<QColor>().rgba()];
        if (!frequent.isValid() || count > counts[frequent.value<QColor>().rgba()])
            frequent = color;
    }
    return frequent;
}

// The channel menus of these controls can start at different channels, so channels are compared, not menu indexes.
QVariant WsMultipleSelectionLayoutController::valueForKey(const QString& key) const
{
    if (key == "objectColor" || key == "labelColor" || key == "textColor" || key == "backgroundColor")
        return mostFrequentColor(key);
    // Fixed answers for conditions of the assignment rows: the message menus can be shown, the
    // note field is not.
    if (key == "isDisplayOnly" || key == "hasNoteField")
        return false;
    if (key == "hasMessageMenus" || key == "hasPluginType")
        return true;
    // If the device menus differ, the same index would mean different devices, so none can be
    // chosen.
    if (key == "isOutputAvailable" && isMultiple(valueForKey("outputDeviceList")))
        return false;
    if (key == "channelList")
        return channelTitles(firstChannel(), midiPort());
    if (key == "channelIndex") {
        // Differing channels stay Multiple. Otherwise the common channel is turned into an index:
        // with a menu that starts at 0, channel 3 has index 3. A channel below the start of the
        // menu shows the first entry.
        const auto channel = valueForKey("midiChannel");
        return isMultiple(channel) ? channel : std::max(channel.toInt() - firstChannel(), 0);
    }
    const auto& inspectors = inspectorsWithKey(key);
    if (inspectors.empty())
        return {};
    // The first inspector sets the standard. For "hardwareAssignNumber" the same index is not
    // enough, because it means something else in a menu of notes than in one of controllers.
    const auto first = inspectors.front()->valueForKey(key);
    const bool isCommon = isListOfTitles(key) || std::ranges::all_of(inspectors, [&](const auto& inspector) {
        return inspector == inspectors.front()
            || (inspector->valueForKey(key) == first
                && (key != "hardwareAssignNumber" || isOfNote(*inspector) == isOfNote(*inspectors.front())));
    });
    // The first value travels along inside Multiple.
    return isCommon ? first : QVariant::fromValue(Multiple {first});
}

bool WsMultipleSelectionLayoutController::setValueForKey(const QVariant& value, const QString& key)
{
    auto inspectors = inspectorsWithKey(key);  // a change can clear them
    if (key == "hardwareAssignNumber" && !inspectors.empty()) {
        // The menu has the titles of the first control, so the chosen number is meaningful only
        // for controls that are of a note, or not, like that one.
        const bool isNote = isOfNote(*inspectors.front());
        std::erase_if(inspectors, [&](const auto& inspector) { return isOfNote(*inspector) != isNote; });
    }
    // Calculated before the loop, because the start of the menu depends on the controls that are
    // about to change. Used for "channelIndex" alone.
    const int channel = value.toInt() + firstChannel();
    for (const auto& inspector : inspectors) {
        // The channel itself is passed on, not the index, because the menu of the single inspector
        // can start elsewhere.
        if (auto* assigned = dynamic_cast<WsPAssignmentController*>(inspector.get()); assigned && key == "channelIndex")
            assigned->setMidiChannel(channel);
        else if (auto* keyboard = dynamic_cast<WsPMIDIChannelController*>(inspector.get());
                 keyboard && key == "channelIndex")
            keyboard->setMidiChannel(channel);
        else
            inspector->setValueForKey(value, key);
    }
    // Tells whether the key was found, not whether the value was accepted.
    return !inspectors.empty();
}

// "Unassigned" is offered only if the inspector of each control offers it. Keyboards and drum pads always listen.
int WsMultipleSelectionLayoutController::firstChannel() const
{
    // A single inspector of another class makes the menu start at 0. Without any inspector,
    // std::ranges::all_of is true and it starts at unassignedChannel.
    const auto canBeUnassigned = [](const auto& inspector) {
        const auto* assigned = dynamic_cast<const WsPAssignmentController*>(inspector.get());
        return assigned && assigned->firstChannel() == WsPAssignmentController::unassignedChannel;
    };
    return std::ranges::all_of(inspectorsWithKey("channelIndex"), canBeUnassigned)
        ? WsPAssignmentController::unassignedChannel
        : 0;
}

WsMIDIPortReference WsMultipleSelectionLayoutController::midiPort() const
{
    // The first control with a device stands for all of them.
    const auto& inspectors = inspectorsWithKey("deviceIndex");
    return inspectors.empty() ? WsMIDIPortReference::all() : inspectors.front()->midiPort();
}

// ---- The view ----

std::unique_ptr<QWidget> WsMultipleSelectionLayoutController::newView()
{
    // Counts the inspectors that were kept, so the title can give a smaller number than are
    // selected.
    const auto count = m_inspectors.size() + m_plates.size() + m_texts.size();
    if (count == 0)
        return nullptr;
    auto form = std::make_unique<Form>();
    form->title(tr("%n Screen Controls", nullptr, int(count)));
    form->popUp(tr("Control Type:"), "pluginType", "pluginTypes").shown("hasPluginType");
    WsColorPopUp::addTo(*form, tr("Color:"), "objectColor", WsColorSource::objectColors);
    WsColorPopUp::addTo(*form, tr("Text Color:"), "labelColor", WsColorSource::labelColors);
    WsPMixerController::addHardwareLabelRows(*form);
    WsPAssignmentController::addAssignmentRows(*form);
    if (!m_plates.empty()) {
        form->title(tr("Panels"));
        // The last panel only builds the rows. Their keys are looked up in this object, and so
        // across the selection.
        m_plates.back()->addPanelRows(*form);
    }
    if (!m_texts.empty()) {
        form->title(tr("Texts"));
        WsPTextController::addStyleRows(*form);
    }
    // The form gets this object, not one of the inspectors, so that reads and changes reach the
    // whole selection.
    form->setObject(std::shared_ptr<Observable>(self(this)));
    return form;
}

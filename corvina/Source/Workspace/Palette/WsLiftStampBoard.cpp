/*
 * Keeps lifted values in one map, keyed as the controllers and object descriptions name them, and
 * writes them to other controls. Both lift() and stamp() work on the list from setPluginObjects(),
 * so it has to hold the current selection before either is called. What is missing from the map is
 * not stamped, which is how a lift from a text leaves sizes alone. Sizes come last, gathered for
 * all controls and applied in one call.
 */
#include "corvina/Source/Workspace/Palette/WsLiftStampBoard.h"

#include <QCoreApplication>
#include <algorithm>

#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextController.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"
#include "platform/base/Log.h"
#include "platform/model/values/GeometryText.h"

namespace {

// The inspector's key, and the one that switches the value on.
struct Attribute {
    const char* key;
    // Null for a value without a switch; stamp() then sets the value alone.
    const char* overrideKey = nullptr;
};

constexpr Attribute attributes[] = {{"objectColor", "overrideObjectColor"}, {"labelColor", "overrideLabelColor"},
    {"textAlignment"}, {"textOptionsPopup"}, {"hideBackground"}};

// Only for texts, which also use it for their placeholder.
constexpr const char* textAttributesKey = "textAttributes";
constexpr const char* backgroundColorKey = "backgroundColor";

std::shared_ptr<WsPluginController> controllerOf(const QVariantMap& object)
{
    return objectIn<WsPluginController>(object[WsPluginObjectControllerKey]);
}

// Null for a control that is not a text, and also when there is no controller, since the cast
// passes null through.
std::shared_ptr<WsPTextController> textControllerOf(const QVariantMap& object)
{
    return std::dynamic_pointer_cast<WsPTextController>(controllerOf(object));
}

}  // namespace

void WsLiftStampBoard::lift()
{
    // Cleared before anything can fail, so an unsuccessful lift leaves nothing to stamp.
    m_attributes.clear();
    // Objects without a live control sort behind those with one. From a list of no control, B, A,
    // where A stands before B, the search moves to B and then to A.
    const auto comesFirst = [](const QVariantMap& a, const QVariantMap& b) {
        const auto first = controllerOf(a), second = controllerOf(b);
        return first && first->plugin()
            && (!second || !second->plugin() || first->plugin()->sortByRenderLocation(*second->plugin()) < 0);
    };
    const auto object = std::ranges::min_element(m_pluginObjects, comesFirst);
    // An empty list gives the end iterator, which must not be dereferenced.
    const auto controller = object == m_pluginObjects.end() ? nullptr : controllerOf(*object);
    if (!controller)
        return logText("No plugin selected when trying to lift.");
    // An invalid value is left out of the map, so stamping keeps what the target has.
    for (const auto& attribute : attributes)
        if (const auto value = controller->valueForKey(attribute.key); value.isValid())
            m_attributes[attribute.key] = value;
    if (const auto text = textControllerOf(*object)) {
        m_attributes[textAttributesKey] = QVariant::fromValue(text->textAttributes());
        m_attributes[backgroundColorKey] = text->backgroundColor();
        // Leaving here keeps the size and label height of a text out of the map, and stamp() then
        // skips stampSize().
        return;
    }
    // These come from the object's description, not from its controller, and stay in the form they
    // have there.
    for (const auto* key : {WsPluginObjectUnitRectKey, WsPluginObjectMixerLabelHeightKey})
        if (object->contains(key))
            m_attributes[key] = object->value(key);
}

void WsLiftStampBoard::stamp()
{
    for (const auto& object : m_pluginObjects) {
        const auto controller = controllerOf(object);
        for (const auto& [key, overrideKey] : attributes) {
            // A target can be of another kind than the source, so it gets a value only if it knows
            // the key.
            if (!controller || !m_attributes.contains(key) || !controller->hasKey(key))
                continue;
            if (overrideKey)
                controller->setValueForKey(true, overrideKey);
            controller->setValueForKey(m_attributes[key], key);
        }
        // Both values are lifted together, so testing for one key is enough. Texts still receive
        // the general attributes above when the source was another kind of control.
        if (const auto text = textControllerOf(object); text && m_attributes.contains(textAttributesKey)) {
            text->setTextAttributes(m_attributes[textAttributesKey].value<TextAttributes>());
            text->setBackgroundColor(m_attributes[backgroundColorKey].value<QColor>());
        }
    }
    if (m_attributes.contains(WsPluginObjectUnitRectKey))
        stampSize();
}

void WsLiftStampBoard::stampSize() const
{
    const auto size = rectFromText(m_attributes[WsPluginObjectUnitRectKey].toString()).size();
    const auto labelHeight = m_attributes.value(WsPluginObjectMixerLabelHeightKey);
    WsPluginPlaces places;
    for (const auto& object : m_pluginObjects) {
        const auto controller = controllerOf(object);
        // Texts are passed over here, just as no size is lifted from them.
        auto* control = controller && !textControllerOf(object) ? controller->plugin() : nullptr;
        // The top left corner stays and only the size changes: a control at (4, 2) that gets a
        // size of 3 by 1 is tested as (4, 2, 3, 1).
        const QRectF rect(control ? control->renderLocation() : QPointF(), size);
        if (!control || !control->shelf() || !control->shelf()->isRectInBounds(rect))
            continue;
        // A control without a label location does not gain one; the others keep theirs if no
        // height was lifted.
        auto labelLocation = control->labelLocation();
        if (labelLocation && labelHeight.isValid())
            labelLocation = labelHeight.toFloat();
        places.push_back({control->pluginModel(), rect, control->isSelectedPlugin(), labelLocation});
    }
    // The call goes through the first model but carries the places of all controls. The list must
    // not be empty, or there would be no first model.
    if (!places.empty())
        places.front().model->revertPluginsToPointsAndSizes(
            places, QCoreApplication::translate("WsLiftStampBoard", "Stamp"));
}

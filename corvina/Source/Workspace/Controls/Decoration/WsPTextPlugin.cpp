/*
 * Shows a styled text from the current node's settings, or a placeholder when there is none. Edits
 * go through setText() and setBackgroundColor(), which write to the settings and then request a
 * calculation. That calculation reads the effective text and its background back and hands them to
 * a renderer. The own text decides which background counts: a stored colour is ignored while the
 * node has no text of its own. The model remembers the style used last, from which the placeholder
 * is made.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextPlugin.h"

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Patchlist/Models/WsConcert.h"
#include "corvina/Source/Workspace/Controls/Decoration/NodeSettings.h"
#include "corvina/Source/Workspace/Controls/Decoration/TextDefaults.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextController.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPTextModel.h"
#include "corvina/Source/Workspace/Standard/Render/Renderers/WsRenderSimple.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextBlockRenderer.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsViewState.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsWorkspaceManager.h"

using namespace settingKeys;

std::unique_ptr<WsRenderNode> WsPTextPlugin::newRenderNodeInWorkspace(WsRenderHost& workspace)
{
    return std::make_unique<WsRenderText>(workspace);
}

std::shared_ptr<WsPluginModel> WsPTextPlugin::newModel() const { return make<WsPTextModel>(); }

std::shared_ptr<WsPluginController> WsPTextPlugin::newController() { return make<WsPTextController>(*this); }

// The cast holds because newModel() creates nothing but a WsPTextModel.
WsPTextModel& WsPTextPlugin::model() const { return static_cast<WsPTextModel&>(*pluginModel()); }

WsStageLayer WsPTextPlugin::layer() const { return WsRenderText::layer; }

QVariantMap WsPTextPlugin::objectType() const
{
    auto type = WsPSDPlugin::objectType();
    type[WsPluginObjectNameKey] = "Text";
    type[WsPluginImageNameKey] = "Text";
    type[WsPluginObjectPrimaryLookupKey] = textKey;
    return type;
}

QVariantMap WsPTextPlugin::extendedObjectType() const
{
    auto type = WsPSDPlugin::extendedObjectType();
    // The effective text, so a node that inherits its text is described by the inherited one.
    if (const auto text = NodeSettings(performanceDict()).effective(textKey); text.isValid())
        type[WsPluginObjectDescriptionKey] = text;
    return type;
}

// ---- The text ------------------------------------------------------------------------------------------------------

AttributedString WsPTextPlugin::text() const
{
    return NodeSettings(performanceDict()).own(textKey).value<AttributedString>();
}

void WsPTextPlugin::setText(const AttributedString& text, const QString& undoString)
{
    const NodeSettings settings(performanceDict());
    // An empty string and the untouched placeholder both count as no text, so the node goes back
    // to inheriting.
    const auto own = text.string().isEmpty() || text == defaultAttributedString() ? AttributedString() : text;
    if (!settings || own == this->text())
        return;
    model().setText(undoString);
    // The node's stored colour is left in place here and only its companion is cleared. A text set
    // later finds that colour again as `earlier`.
    if (own.empty()) {
        settings.override({}, textKey);
        settings.setCompanion({}, backgroundColorKey);
    } else {
        const auto earlier = settings.own(backgroundColorKey).value<QColor>();
        // Must come before the text is stored. Without an earlier colour, backgroundColor() looks
        // at the node whose text is effective, and that has to be the one inherited from so far.
        // The new text thus starts on the background already seen.
        storeBackgroundColor(earlier.isValid() ? earlier : backgroundColor());
        settings.override(QVariant::fromValue(own), textKey);
        // The placeholder takes on this style from now on.
        model().setCurrentTextAttributes(own.front().attributes());
    }
    setNeedsCalculate();
}

AttributedString WsPTextPlugin::defaultAttributedString() const
{
    // Until a style has been set or loaded, the model has none and the general defaults apply.
    const auto current = model().currentTextAttributes();
    return AttributedString::styled(defaultString(), current ? *current : textDefaults::attributes());
}

void WsPTextPlugin::setTextAttributes(const TextAttributes& attributes)
{
    model().setCurrentTextAttributes(attributes);
    setNeedsCalculate();
}

TextAttributes WsPTextPlugin::textAttributes() const
{
    const auto own = text();
    // front() needs a text that is not empty, hence the placeholder as a substitute.
    return (own.empty() ? defaultAttributedString() : own).front().attributes();
}

AttributedString WsPTextPlugin::shownText() const
{
    // Unlike text(), this includes an inherited text. The placeholder replaces only a missing
    // effective text.
    const auto text = NodeSettings(performanceDict()).effective(textKey).value<AttributedString>();
    return text.empty() && !viewState()->isPerforming() ? defaultAttributedString() : text;
}

bool WsPTextPlugin::hasRoomForText() const
{
    // Measures the own text only, not an inherited one or the placeholder.
    return WsTextBlockRenderer::hasRoomFor(text(), roomInFrame().size() * viewState()->scaling());
}

// ---- Background ----------------------------------------------------------------------------------------------------

QColor WsPTextPlugin::backgroundColor() const
{
    const auto own = NodeSettings(performanceDict()).own(backgroundColorKey).value<QColor>();
    // Without an own text, a colour kept from an earlier one must not separate the background from
    // the inherited text.
    return own.isValid() && !text().empty() ? own : inheritedBackgroundColor();
}

// Searches in this order: the own colour of the node that supplies the text, the effective
// companion colour, then a default that depends on whether there is a text at all.
QColor WsPTextPlugin::inheritedBackgroundColor() const
{
    const NodeSettings settings(performanceDict());
    // That of the node whose text is shown: a concert can have a colour, but no text.
    if (const auto node = settings ? performanceDict()->ownerForEffectiveObjectForKey(textKey) : nullptr) {
        // The settings of this same plug-in, but in the node that owns the text.
        const NodeSettings shown(node->dictForIdentity(identity()));
        if (const auto color = shown.own(backgroundColorKey).value<QColor>(); color.isValid())
            return color;
    }
    if (const auto color = settings.effectiveCompanion(backgroundColorKey).value<QColor>(); color.isValid())
        return color;
    return settings.effective(textKey).isValid() ? WsColorSource::defaultTextObjectBackgroundColor()
                                                 : textDefaults::backgroundColor();
}

void WsPTextPlugin::setBackgroundColor(const QColor& color)
{
    // QColor's comparison also takes the colour model into account, so an HSV colour is converted
    // first. Otherwise the same shade would count as a change.
    if (!performanceDict() || !color.isValid() || color.toRgb() == backgroundColor())
        return;
    model().setBackgroundColor();
    storeBackgroundColor(color);
    setNeedsCalculate();
}

// Writes the colour twice: as the node's own value, which backgroundColor() reads, and as the
// companion, to which inheritedBackgroundColor() falls back.
void WsPTextPlugin::storeBackgroundColor(const QColor& color)
{
    const NodeSettings settings(performanceDict());
    settings.store(color.toRgb(), backgroundColorKey);
    settings.setCompanion(color.toRgb(), backgroundColorKey);
}

AttributedString WsPTextPlugin::firstTextOfConcert()
{
    const auto nodes = workspaceManager().document()->concert()->allNodes();
    // With one node the flag stays false and the next load searches again. With two or more it
    // becomes true even if no text is found, so the concert is not searched on each load.
    m_hasLookedForTexts = nodes.size() > 1;  // at first, the concert itself is all there is
    for (const auto& node : nodes) {
        const auto settings = node->engineNode()->uiPluginDataDictionary().value(identity());
        const auto text = NodeSettings(objectIn<WsMaskedDictionary>(settings)).own(textKey).value<AttributedString>();
        if (!text.empty())
            return text;
    }
    return {};
}

void WsPTextPlugin::loadPerformanceDataDict(WsMaskedDictionary& settings)
{
    constexpr char olderKey[] = "backgroundColor";
    if (const auto color = settings.objectForKey(olderKey).value<QColor>(); color.isValid()) {
        storeBackgroundColor(color);
        // Once moved, the older entry has to go, or the next load would put it over a colour
        // chosen since.
        settings.removeObjectForKey(olderKey);
    }
    // In a concert that was just opened, a patch's first text gets the style of the others.
    if (!model().currentTextAttributes()) {
        // The node's own text takes precedence. The search through the concert happens only if
        // there is none.
        const auto own = text();
        const auto first = own.empty() && !m_hasLookedForTexts ? firstTextOfConcert() : own;
        if (!first.empty())
            model().setCurrentTextAttributes(first.front().attributes());
    }
    WsPSDPlugin::loadPerformanceDataDict(settings);
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

// The renderer draws only when what it is given has changed.
void WsPTextPlugin::calculateWithIntervalTransformMatrixRegenerate(double, const WsMatrix& drawMatrix, bool)
{
    // Created on the first calculation. The size of 1 by 1 is provisional, as the real one is set
    // below on each pass.
    if (!m_textItem.textRenderer)
        m_textItem.setTextRenderer(std::make_shared<WsTextBlockRenderer>(TextureTarget::Rectangle, QSizeF(1, 1)));
    auto& workspace = *standardWorkspace();
    auto& renderer = *m_textItem.textRenderer;
    const QRectF room = calculateFrame(drawMatrix);
    renderer.setTargetRectTextureSizeScalingFactor(
        room, workspace.projectSizeToWindowWithSizeWithMatrix(room.size(), drawMatrix), viewState()->scaling());
    // This also serves a node with its own text: that node is then the owner of the effective
    // text, so its own colour is found first.
    renderer.setBackgroundColor(hideBackground() ? Qt::transparent : inheritedBackgroundColor());
    renderer.setAttributedString(shownText());
    queueRenderItem(m_textItem, WsRenderClass::of<WsPTextPlugin>());
}

// A styled text on the stage: a title, lyrics, notes for the performer. Each node can have its own; one that inherits
// the text inherits its background too. Without a text, a placeholder is shown, except while the user performs.
#pragma once

#include "corvina/Source/Workspace/Controls/Decoration/WsPSDPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTTextItem.h"
#include "corvina/Source/Workspace/Standard/Render/Text/AttributedString.h"

class WsPTextModel;
class WsRenderHost;
class WsRenderNode;

class WsPTextPlugin : public WsPSDPlugin {
    Q_DECLARE_TR_FUNCTIONS(WsPTextPlugin)
public:
    static std::unique_ptr<WsRenderNode> newRenderNodeInWorkspace(WsRenderHost& workspace);
    static QString defaultString() { return tr("Your Text or Lyrics"); }

    // The current node's own text; empty if there is none. Setting the text to the placeholder also removes the own
    // text.
    AttributedString text() const;
    void setText(const AttributedString& text, const QString& undoString = {});
    QColor backgroundColor() const;
    void setBackgroundColor(const QColor& color);

    // The placeholder, in the style of the text that was set last or in the style set here.
    AttributedString defaultAttributedString() const;
    void setTextAttributes(const TextAttributes& attributes);
    // The style at the beginning of the node's own text, or else that of the placeholder.
    TextAttributes textAttributes() const;
    // The text that the stage shows. Any thread.
    AttributedString shownText() const;

    // Whether the frame is large enough for all lines of the node's own text.
    bool hasRoomForText() const;

    QSizeF prototypeUnitSize() const override { return {24, 6}; }
    QVariantMap objectType() const override;
    WsStageLayer layer() const override;
    QVariantMap extendedObjectType() const override;

protected:
    std::shared_ptr<WsPluginModel> newModel() const override;
    std::shared_ptr<WsPluginController> newController() override;
    WsRTSimpleItem& simpleItem() override { return m_textItem; }
    void loadPerformanceDataDict(WsMaskedDictionary& settings) override;
    void calculateWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& drawMatrix, bool regenerate) override;

private:
    WsPTextModel& model() const;
    AttributedString firstTextOfConcert();
    QColor inheritedBackgroundColor() const;
    void storeBackgroundColor(const QColor& color);

    WsRTTextItem m_textItem;  // used only by the calculate thread
    bool m_hasLookedForTexts = false;
};

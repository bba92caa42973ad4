// The model of a text. The text and its background are stored by the nodes. These functions register undo before they
// change.
#pragma once

#include "corvina/Source/Workspace/Controls/Decoration/WsPSDPluginModel.h"
#include "corvina/Source/Workspace/Standard/Render/Text/AttributedString.h"

class WsPTextModel : public WsPSDPluginModel {
    Q_DECLARE_TR_FUNCTIONS(WsPTextModel)
public:
    // The undo step is called "Set Text", unless another name is given.
    void setText(const QString& undoString = {});
    void setBackgroundColor();

    // The style of the text that was set last, for the placeholder and the next text. Not stored. Any thread.
    std::optional<TextAttributes> currentTextAttributes() const { return m_currentTextAttributes; }
    void setCurrentTextAttributes(const TextAttributes& attributes)
    {
        m_currentTextAttributes = std::optional(attributes);
    }

private:
    Guarded<std::optional<TextAttributes>> m_currentTextAttributes;
};

// The model of a text. The nodes store the text and its background; these register the way back before they change.
#pragma once

#include "corvina/Source/Workspace/Controls/Decoration/WsPSDPluginModel.h"
#include "corvina/Source/Workspace/Standard/Render/Text/AttributedString.h"

class WsPTextModel : public WsPSDPluginModel {
    Q_DECLARE_TR_FUNCTIONS(WsPTextModel)
public:
    // The step is called "Set Text" unless it is given a name.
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

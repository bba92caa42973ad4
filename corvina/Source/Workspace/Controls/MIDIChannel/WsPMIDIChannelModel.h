// The stored settings of a screen control that listens to a keyboard. Setters register undo.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginModel.h"

class WsPMIDIChannelModel : public WsPluginModel {
    Q_DECLARE_TR_FUNCTIONS(WsPMIDIChannelModel)
public:
    static constexpr int defaultSensitivity = 64;

    // The name given by the user. While it is empty, the name is made of port and channel.
    QString name() const { return m_name; }
    void setName(const QString& name);
    // The velocity sensitivity, from 0 to 127.
    int keyboardSensitivity() const { return m_keyboardSensitivity; }
    void setKeyboardSensitivity(int sensitivity);

    void copyAttributesTo(WsPluginModel& other) const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    Guarded<QString> m_name;
    std::atomic<int> m_keyboardSensitivity = defaultSensitivity;
};

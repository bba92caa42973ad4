// What is stored of a screen control that listens to a keyboard. Setters can be undone.
#pragma once

#include <QCoreApplication>

#include "corvina/Source/Workspace/Controls/Base/WsPluginModel.h"

class WsPMIDIChannelModel : public WsPluginModel {
    Q_DECLARE_TR_FUNCTIONS(WsPMIDIChannelModel)
public:
    // What the user calls it. Null at first: then it is named after its port and channel.
    const QString& name() const { return m_name; }
    void setName(const QString& name);
    // How easily the keyboard's velocities rise, from 0 to 127.
    int keyboardSensitivity() const { return m_keyboardSensitivity; }
    void setKeyboardSensitivity(int sensitivity);

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

private:
    QString m_name;
    int m_keyboardSensitivity = 64;
};

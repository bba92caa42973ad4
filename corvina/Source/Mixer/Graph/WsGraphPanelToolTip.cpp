/*
 * Formats an input and an output as two lines of rich text and shows them in a small window near
 * the mouse. The text should be set before showToolTipAt(), which moves and shows the window but
 * does not change its contents or size.
 */
#include "corvina/Source/Mixer/Graph/WsGraphPanelToolTip.h"

#include <QToolTip>

#include "frameworks/Tessel/theme.h"
#include "platform/base/Log.h"

WsGraphPanelToolTip::WsGraphPanelToolTip(QWidget* owner)
    : QLabel(owner, Qt::ToolTip | Qt::FramelessWindowHint | Qt::WindowTransparentForInput)
{
    constexpr int margin = 4;
    setAttribute(Qt::WA_ShowWithoutActivating);
    setAttribute(Qt::WA_TransparentForMouseEvents);
    setTextFormat(Qt::RichText);
    setPalette(QToolTip::palette());
    setBackgroundRole(QPalette::ToolTipBase);
    setForegroundRole(QPalette::ToolTipText);
    setAutoFillBackground(true);
    setFont(theme::font(11));
    setMargin(margin);
}

void WsGraphPanelToolTip::setInputLabelInputValueOutputLabelOutputValue(
    const QString& inputLabel, const QString& inputValue, const QString& outputLabel, const QString& outputValue)
{
    // If one of the four texts is empty, the previous text and size stay.
    if (inputLabel.isEmpty() || inputValue.isEmpty() || outputLabel.isEmpty() || outputValue.isEmpty()) {
        logText("Graph sent empty help tag");
        return;
    }
    const auto line = [](const QString& label, const QString& value) {
        // Escaping keeps a "<" in a label from being read as markup. Both texts go into one arg()
        // call, so a "%2" inside a label is not replaced by the value.
        return QStringLiteral("<b>%1: </b>%2").arg(label.toHtmlEscaped(), value.toHtmlEscaped());
    };
    setText(line(inputLabel, inputValue) + "<br>" + line(outputLabel, outputValue));
    adjustSize();
}

void WsGraphPanelToolTip::showToolTipAt(QPoint mouse)
{
    constexpr QPoint distance(5, 20);
    move(mouse + distance);
    show();
}

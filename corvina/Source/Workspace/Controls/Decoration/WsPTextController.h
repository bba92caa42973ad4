// The inspector of a text. A burst of typing is one step of undo, and the styles that were used last become those of
// new texts.
#pragma once

#include <QPointer>

#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Standard/Render/Text/AttributedString.h"
#include "platform/model/application/DelayedCalls.h"

class WsMonoFontTextView;
class WsPTextPlugin;

class WsPTextController : public WsPluginController {
    Q_GADGET
    Q_PROPERTY(AttributedString text READ text WRITE setTextAndRefresh)
    Q_PROPERTY(bool usingDefaultString READ usingDefaultString)
    Q_PROPERTY(int alignmentSegment READ alignmentSegment WRITE setAlignmentSegment)
    Q_PROPERTY(QFont font READ font WRITE setFont)
    Q_PROPERTY(QColor textColor READ textColor WRITE setTextColor)
    Q_PROPERTY(QColor backgroundColor READ backgroundColor WRITE backgroundColorDidChange)
    Q_PROPERTY(bool hideBackground READ hideBackground WRITE setHideBackground)
    Q_DECLARE_TR_FUNCTIONS(WsPTextController)
public:
    explicit WsPTextController(WsPluginFactory& plugin);
    ~WsPTextController() override;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // What the text view shows: the node's own text, or in the layout inspector the placeholder until the user begins.
    AttributedString text() const;
    void setTextAndRefresh(const AttributedString& text);
    bool usingDefaultString() const;
    // Of the whole text, or of the placeholder.
    TextAttributes textAttributes() const;
    void setTextAttributes(const TextAttributes& attributes);

    QColor backgroundColor() const;
    void setBackgroundColor(const QColor& color);

    // What the user chooses for the part that is selected in the text view, and for the background. The segments are
    // left, centre, right and justified; they do nothing to the placeholder, and neither does the last.
    int alignmentSegment() const;
    void setAlignmentSegment(int segment);
    QFont font() const { return textAttributes().font; }
    void setFont(const QFont& font);
    QColor textColor() const { return textAttributes().color; }
    void setTextColor(const QColor& color);
    void backgroundColorDidChange(const QColor& color);
    bool hideBackground() const;
    void setHideBackground(bool hides);

    // Font and colours, also of several texts.
    static void addStyleRows(Form& form);

    bool isTextViewFirstResponder() const;
    // What is typed next is another step of undo. So it is after any other edit, after undo, and after a pause.
    void endUndoGrouping();

protected:
    std::unique_ptr<QWidget> newLayoutView() override;
    Views newEditViews() override;
    void awakeLayoutInspector() override;
    void destroyLayoutInspector() override;
    void destroyEditInspector() override;
    void startingNodeChange() override { endUndoGrouping(); }

private:
    WsPTextPlugin& control() const;
    void addTextRows(Form& form);
    void addTextView(Form& form);
    void showText(bool isBeingEdited);
    void setText(const AttributedString& text, const QString& undoString = {});
    void restyle(const std::function<void(WsMonoFontTextView&)>& inView, const TextAttributes& otherwise,
        const QString& undoString = {});
    void textDidChange();

    QPointer<WsMonoFontTextView> m_textView;
    // While the user types: the undo manager's state after the burst's first key, which alone has registered a step.
    std::optional<qint64> m_typingState;
    DelayedCalls m_delayed;
};

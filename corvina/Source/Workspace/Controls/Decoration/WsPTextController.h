// The inspector of a text. Continuous typing is one undo step, and the styles that were used last become the defaults
// of new texts.
#pragma once

#include <QPointer>

#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Standard/Render/Text/AttributedString.h"
#include "platform/model/application/DelayedCalls.h"

class WsMonoFontTextView;
class WsPTextPlugin;

class WsPTextController : public WsPluginController {
    Q_GADGET
    Q_PROPERTY(QString layoutNote READ layoutNote)
    Q_PROPERTY(QString editNote READ editNote)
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
    static QString layoutNote();
    QString editNote() const;
    // The attributes of the whole text, or of the placeholder.
    TextAttributes textAttributes() const;
    void setTextAttributes(const TextAttributes& attributes);

    QColor backgroundColor() const;
    void setBackgroundColor(const QColor& color);

    // Styles for the part that is selected in the text view, and the background colour. The alignment segments are
    // left, centre, right and justified. Alignment and background do not apply to the placeholder.
    int alignmentSegment() const;
    void setAlignmentSegment(int segment);
    QFont font() const { return textAttributes().font; }
    void setFont(const QFont& font);
    QColor textColor() const { return textAttributes().color; }
    void setTextColor(const QColor& color);
    void backgroundColorDidChange(const QColor& color);
    bool hideBackground() const;
    void setHideBackground(bool hides);

    // Adds the rows for font and colours, which can also edit several texts at once.
    static void addStyleRows(Form& form);

    bool isTextViewFirstResponder() const;
    // Ends the current undo step: what is typed next starts a new one. Any other edit, undo and a pause have the same
    // effect.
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
    static void addColorRows(Form& form);
    void addTextView(Form& form);
    void showText(bool isBeingEdited);
    void setText(const AttributedString& text, const QString& undoString = {});
    void restyle(const std::function<void(WsMonoFontTextView&)>& inView,
        const std::function<void(TextAttributes&)>& change, const QString& undoString = {});
    void textDidChange();

    QPointer<WsMonoFontTextView> m_textView;
    // Set while the user types: the undo manager's state after the first key, which is the only one that registered
    // undo.
    std::optional<qint64> m_typingState;
    DelayedCalls m_delayed;
};

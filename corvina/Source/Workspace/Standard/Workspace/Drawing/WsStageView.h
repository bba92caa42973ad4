// Shows the stage of a document, stretched over the whole widget, and follows when the document gets another layout. It
// gives the stage its OpenGL context when it is first seen; on a machine without one it shows a sentence that says so.
// It handles no input. Main thread.
#pragma once

#include <QPointer>
#include <memory>

#include "corvina/Source/UI/Transitions/WsSnapshot.h"
#include "platform/model/application/DelayedCalls.h"
#include "platform/model/observing/Observation.h"
#include "platform/ui/GLView.h"

class WsDocument;
class WsStandardWorkspace;

class WsStageView : public GLView, public WsSnapshotSource {
    Q_OBJECT
public:
    explicit WsStageView(WsDocument* document, QWidget* parent = nullptr);
    ~WsStageView() override;

    // Null before the document has a layout, and when it has closed.
    std::shared_ptr<WsStandardWorkspace> standardWorkspace() const;
    // Gives the stage its context and starts its drawing, if that has not happened. False without OpenGL.
    bool prepareOpenGL();
    // Has the stage follow the view's size, and draws a frame.
    void reshape() override;
    // The picture without editing aids, also of a stage that has not been seen yet.
    QImage snapshot() override;

protected:
    void releaseWindow() override;
    void showEvent(QShowEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void sayThereIsNoOpenGL();

    QPointer<WsDocument> m_document;
    std::weak_ptr<WsStandardWorkspace> m_shown;  // draws into the window
    bool m_hasNoOpenGL = false;
    Observation m_layoutObservation;
    DelayedCalls m_redraws;  // after the last change of the window
};

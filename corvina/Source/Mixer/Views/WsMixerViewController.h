// The mixer pane of the main window: the channel strips of the node that is played, and the commands for them. Main
// thread only.
#pragma once

#include <QPointer>
#include <QWidget>
#include <vector>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "platform/model/Observation.h"
#include "platform/ui/Commands.h"

class QScrollArea;
class SegmentedProjectHeader;
class WsDocument;
class WsMixerView;

class WsMixerViewController : public QWidget, public CommandValidator {
    Q_OBJECT
public:
    explicit WsMixerViewController(WsDocument* document, QWidget* parent = nullptr);

    SegmentedProjectHeader* header() const { return m_header; }
    WsMixerView* view() const { return m_view; }

    bool validate(const QString& command, QAction& item) override;

public slots:
    // Adds an instrument behind the selected strips.
    void addInstrumentChannelStrip(QObject* sender = nullptr);
    // Deletes the selected channels. Asks first when mappings or aliases go with them.
    void delete_(QObject* sender = nullptr);
    void selectAll(QObject* sender = nullptr);

private:
    void setSelectedNode(const std::shared_ptr<WsAbstractNode>& node);
    void nodeChannelsChanged(
        const NotificationSender& node, const WsAbstractNode::ChannelsChange& change, bool wereAdded);
    void selectionDidChange();
    void openSlavedPlugins();
    void linkButtonPressed(qint32 instID);
    bool confirmCreateChannels() const;
    void deleteChannels(const WsChannels& channels);
    // Where new strips go.
    qsizetype insertionIndex() const;

    QPointer<WsDocument> m_document;
    std::shared_ptr<WsAbstractNode> m_selectedNode;
    SegmentedProjectHeader* m_header;
    QScrollArea* m_scrollView;
    WsMixerView* m_view;
    std::vector<Observation> m_observations;
};

// The one form for all plug-ins: their controls, grouped by their paths, below a curve, a sampler's choice of
// instruments or that of files. A plug-in with many controls shows one group at a time. It is made for one kind of plug-in.
#pragma once

#include <QWidget>

#include "pelionpro/ui/PlugInPlace.h"

class PlugInControlRow;
class PlugInCurveView;
class QComboBox;

class PlugInForm : public QWidget {
    Q_OBJECT
public:
    // The place must have an editor now.
    explicit PlugInForm(const PlugInPlace& place, QWidget* parent = nullptr);

    // Shows what has changed in the plug-in.
    void refresh();

    // Has the sampler play a new instrument of these audio files.
    void makeInstrument(const QStringList& audioFiles);

signals:
    // The receiver has the sampler play it, or gives it to the plug-in: see PnPlugInFiles.
    void instrumentChosen(const QString& path);
    void fileChosen(int index, const QString& path);
    void failed(const QString& message);

private:
    struct Group {
        QString name;
        std::vector<std::pair<int32_t, PnParamRecord>> controls;
    };
    std::vector<Group> groups() const;
    QWidget* makeGroup(const Group& group);
    QLayout* makeGrid(const std::vector<Group>& groups);
    QLayout* makePages(std::vector<Group> groups);
    QLayout* makeFileChoosers(const std::vector<PnPlugInFile>& files);
    QLayout* makeInstrumentChooser();
    void listInstruments();
    void showInstrument();
    void playInstrument(const QString& path);
    void askForAudioFiles();

    const PlugInPlace m_place;
    std::vector<PlugInControlRow*> m_rows;
    PlugInCurveView* m_curve = nullptr;
    QComboBox* m_instruments = nullptr;
    std::optional<std::string> m_shownInstrument;
};

// The generic form for plug-ins: controls grouped by their paths, below a curve, a sampler's instrument menu or file
// choices. Plug-ins with many controls show one group at a time. Each form is built for one type of plug-in.
#pragma once

#include <QWidget>

#include "pelionpro/ui/PlugInPlace.h"

// The folder of the sound that was last chosen for a plug-in or imported. Empty if it is not there, as after a disk was
// unplugged.
QString lastSoundFolder();
void rememberFolderOfSound(const QString& path);

class PlugInControlRow;
class PlugInCurveView;
class QComboBox;
class QPushButton;

class PlugInForm : public QWidget {
    Q_OBJECT
public:
    // `place` must have an editor.
    explicit PlugInForm(const PlugInPlace& place, QWidget* parent = nullptr);

    // Updates the display after changes in the plug-in.
    void refresh();

    // Creates an instrument from these audio files and loads it into the sampler.
    void makeInstrument(const QStringList& audioFiles);

signals:
    // The receiver must load the file into the sampler or plug-in: see PnPlugInFiles.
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
    QWidget* makeGrid(const std::vector<Group>& groups);
    QLayout* makePages(std::vector<Group> groups);
    QLayout* makeFileChoosers(const std::vector<PnPlugInFile>& files);
    QLayout* makeInstrumentChooser();
    void listInstruments();
    void addInstrument(const QFileInfo& file, const QString& key);
    void showInstrument();
    void playInstrument(const QString& path);
    void askForAudioFiles();

    const PlugInPlace m_place;
    std::vector<PlugInControlRow*> m_rows;
    PlugInCurveView* m_curve = nullptr;
    QComboBox* m_instruments = nullptr;
    QPushButton* m_playedBack = nullptr;  // chooses the file of Playback
    std::optional<std::string> m_shownInstrument;
};

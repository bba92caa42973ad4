// A file manager on the program's desktop. Its window shows nothing but the icons of one folder, so that drags find
// them.
#pragma once

#include <QPoint>
#include <filesystem>
#include <functional>

#include "platform/testing/BackgroundCommand.h"
#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

inline namespace corvina_tests {

class FileManager {
public:
    // Shows a folder of that name in `home`, where its settings go, too. Its window's upper left corner comes there.
    FileManager(const TemporaryFolder& home, const std::string& folder, QPoint corner)
        : m_window("xdotool search --sync --onlyvisible --name '^" + folder + "$' "),
          m_corner(corner),
          m_manager(commandFor(home, folder))
    {
        outputOf(m_window + "windowmove --sync " + std::to_string(corner.x()) + ' ' + std::to_string(corner.y())
            + " windowactivate --sync");
    }

    QPoint firstIcon() const { return m_corner + QPoint(55, 85); }
    QPoint blankPlace() const { return m_corner + QPoint(150, 120); }
    void bringToFront() const { outputOf(m_window + "windowactivate --sync"); }

    // A drag of the real pointer between any windows, with a pause after each step. `meanwhile` is called when it has
    // begun. It can fail, as two programs have to agree on it in time, so repeat it.
    static void drag(QPoint start, QPoint end, const std::function<void()>& meanwhile = {}, double seconds = 0.2)
    {
        const auto moveTo = [&](QPoint to) {
            outputOf("xdotool mousemove " + std::to_string(to.x()) + ' ' + std::to_string(to.y()) + " sleep "
                + std::to_string(seconds));
        };
        moveTo(start);
        outputOf("xdotool mousedown 1");
        moveTo(start + QPoint(20, 5));
        if (meanwhile)
            meanwhile();
        for (const auto step : {(start + end) / 2, end - QPoint(6, 0), end - QPoint(3, 0), end})
            moveTo(step);
        outputOf("xdotool mouseup 1");
    }

private:
    static std::string commandFor(const TemporaryFolder& home, const std::string& folder)
    {
        std::filesystem::create_directory(home.path() / folder);
        home.write(".config/pcmanfm/default/pcmanfm.conf",
            "[ui]\nwin_width=300\nwin_height=200\nview_mode=icon\nside_pane_mode=hidden;places\ntoolbar=hidden;\n");
        return "env -i DISPLAY=$DISPLAY XAUTHORITY=$XAUTHORITY HOME=" + home.path().string() + " pcmanfm "
            + (home.path() / folder).string();
    }

    const std::string m_window;
    const QPoint m_corner;
    const BackgroundCommand m_manager;
};

}  // namespace corvina_tests

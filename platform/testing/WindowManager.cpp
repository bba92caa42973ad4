/*
 * Runs openbox on the current display with a configuration and cache in a temporary folder, and
 * holds the constructor until its startup command has printed a line.
 */
#include "platform/testing/WindowManager.h"

#include "platform/testing/Eventually.h"

namespace {

constexpr std::string_view configuration = R"(<openbox_config xmlns="http://openbox.org/3.4/rc">
  <theme><animateIconify>no</animateIconify></theme>
  <desktops><number>1</number></desktops>
  <applications><application class="*"><focus>yes</focus></application></applications>
  <mouse><context name="Client">
    <mousebind button="Left" action="Press"><action name="Focus"/><action name="Raise"/></mousebind>
  </context></mouse>
</openbox_config>)";

}  // namespace

WindowManager::WindowManager()
{
    m_openbox.emplace("env XDG_CACHE_HOME=" + m_folder.path().string() + " openbox --sm-disable --config-file "
        + m_folder.write("rc.xml", configuration) + " --startup 'echo is managing'");
    const auto isManaging = [this] { return m_openbox->hasWritten("is managing"); };
    // An exit of openbox also ends the wait, so a failed start is reported without using up the
    // whole time limit. The second isManaging() tells the two outcomes apart.
    if (!eventually([&] { return isManaging() || !m_openbox->isRunning(); }) || !isManaging())
        throw std::runtime_error("openbox does not start: " + m_openbox->output());
}

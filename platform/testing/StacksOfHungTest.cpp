#include "platform/testing/StacksOfHungTest.h"

#include <sys/prctl.h>
#include <unistd.h>

#include <csignal>
#include <string>

namespace {

// $0 is the test program, which is also the parent of this shell.
constexpr const char* printStacks = R"sh(
    for process in $0 $(cat /proc/$0/task/*/children); do
        [ $process = $$ ] && continue
        echo "==== Still running: $(readlink /proc/$process/exe)" $process
        gdb -nx -q -batch -p $process -iex 'set debuginfod enabled off' -ex 'thread apply all backtrace' 2>/dev/null
    done)sh";

}  // namespace

void printStacksAfter(std::chrono::seconds time)
{
    const auto program = getpid();
    const auto watcher = fork();
    if (watcher != 0) {
        prctl(PR_SET_PTRACER, watcher);  // some systems let only a parent debug its children
        return;
    }
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != program)
        _exit(0);
    sleep(unsigned(time.count()));
    execlp("sh", "sh", "-c", printStacks, std::to_string(program).c_str(), nullptr);
    _exit(1);
}

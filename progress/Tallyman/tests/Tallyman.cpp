// Tallyman as a client sees it that knows nothing but the layout of the shared memory.
#include <gtest/gtest.h>

#include <QCoreApplication>

#include "platform/base/Folders.h"
#include "platform/testing/Command.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// The common start of all client scripts. It launches Tallyman before the memory exists, so each
// test also covers the waiting for it. Events take 10 slots of 20 bytes from offset 4, commands 50
// slots of 272 bytes from 208; the two indices of each ring follow directly, at 204 and at 208 +
// 50 * 272 = 13808. send() waits while the ring is full, which leaves one slot unused. ask()
// confirms the reply and waits until it is withdrawn, so that the next one cannot be mistaken for
// it.
constexpr const char* client = R"(
import ctypes, os, struct, subprocess, sys, time
libc = ctypes.CDLL(None)
libc.shmat.restype = ctypes.c_void_p
key = os.getpid() + 0x50000000
def start(): return subprocess.Popen([sys.argv[1], str(key)], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
host = start()                                             # it waits for the memory
ident = libc.shmget(key, 13828, 0o1600)
memory = (ctypes.c_char * 13828).from_address(libc.shmat(ident, None, 0))
def get(form, at): return struct.unpack_from('=' + form, memory, at)[0]
def put(form, at, value): struct.pack_into('=' + form, memory, at, value)
def wait(condition):
    end = time.time() + 60
    while not condition():
        assert host.poll() is None and time.time() < end, 'no answer'
        time.sleep(0.001)
def send(code, object=0, text=b'', number=0.0, integer=0):
    slot = get('b', 13809)
    wait(lambda: (slot + 1) % 50 != get('b', 13808))
    struct.pack_into('=B3xI256sfi', memory, 208 + 272 * slot, code, object, text, number, integer)
    put('b', 13809, (slot + 1) % 50)
def ask(code, object=0, integer=0):
    send(code, object, integer=integer)
    wait(lambda: get('B', 13811))
    answer = get('I', 13812), get('i', 13824)
    put('B', 13810, 1)
    wait(lambda: not get('B', 13811))
    put('B', 13810, 0)
    return answer
def event():
    slot = get('b', 204)
    wait(lambda: slot != get('b', 205))
    code, object, number, integer = struct.unpack_from('=B3xIdi', memory, 4 + 20 * slot)
    put('b', 204, (slot + 1) % 10)
    return code, object, number
def eventCode(): return event()[0]
def keys(keys): subprocess.check_call(['xdotool', 'search', '--onlyvisible', '--name', '^Progress$', 'windowfocus', '--sync',
    'key', keys], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL)
say = lambda *values: print(*values, flush=True)
)";

// Runs the lines after those above, and returns what they say.
std::string run(const std::string& lines)
{
    const TemporaryFolder folder;
    const auto script = folder.write("client.py", client + lines);
    const auto program = resourceFolder().parent_path().parent_path() / "lib/tallyman";
    // Errors are included in the output, so a failed assertion of the script appears in the
    // message of the failed comparison.
    return outputOf("python3 " + script + " " + program.string() + " 2>&1");
}

TEST(Tallyman, ShowsBarsForAnyClient)
{
    // The 60 progress values exceed the 50 slots, so the ring has to wrap around. "Held" appears
    // despite its time filter because the window is held, and removing that bar does not hide the
    // window before the release. "Takes long" gets no progress: at the latest the sample after 800
    // ms finds a rate of 0 and shows it, without another command. At the end, -1 means that the
    // memory is gone.
    EXPECT_EQ(run(R"(
send(1, integer=os.getpid())
first = ask(2)[0]
say('ready', eventCode(), first, ask(10, first), ask(10, 99))
for step in range(60): send(4, first, number=step / 60)
send(8, first, 'Loading Concert\u2026'.encode())
say('shown', eventCode())
keys('Escape')
say('aborted', event()[:2])
send(8, first, b'\xff')                                    # no text
say('hidden', eventCode())
send(50, integer=1)
second = ask(2, integer=1)[0]                              # a time filter
send(8, second, b'Held')
say('held', eventCode(), second)
send(3, second)
send(50)
say('released', eventCode())
send(8, ask(2, integer=1)[0], b'Takes long')
say('filtered', eventCode())                               # no other command follows
send(49, integer=1)
say('suppressed', eventCode())
send(49)
say('back', eventCode())
send(255)
say('end', host.wait(60), libc.shmget(key, 13828, 0o600))
)"),
        "ready 1 1 (1, 1) (99, 0)\nshown 16\naborted (4, 1)\nhidden 17\nheld 16 2\nreleased 17\nfiltered 16\n"
        "suppressed 17\nback 16\nend 0 -1\n");
}

TEST(Tallyman, MovesWhereTheClientWantsIt)
{
    // Event 1 is the ready signal and 16 the shown window. The equal ring indices afterwards prove
    // that moves by the client are not reported back to it. frame() returns the left and the lower
    // edge, counted upwards on a screen 1000 high.
    EXPECT_EQ(run(R"(
send(1, integer=os.getpid())
send(8, ask(2)[0], b'Here')
events = eventCode(), eventCode()
def frame():
    window = subprocess.check_output(['xdotool', 'search', '--onlyvisible', '--name', '^Progress$'], stderr=subprocess.DEVNULL)
    shell = subprocess.check_output(['xdotool', 'getwindowgeometry', '--shell', window.split()[-1]]).decode()
    values = dict(line.split('=') for line in shell.split())
    return int(values['X']), 1000 - int(values['Y']) - int(values['HEIGHT'])
def moves(number, code, place):
    send(code, number=number)
    wait(lambda: frame() == place)
x, y = frame()
moves(100, 51, (100, y))
moves(200, 52, (100, 200))
moves(9999, 51, (620, 200))                                # no such place
say(events, get('b', 204) == get('b', 205))
send(255)
host.wait(60)
)"),
        "(1, 16) True\n");
}

TEST(Tallyman, EndsWithItsClientAndWithoutOne)
{
    // The first Tallyman gets the process id of its client, which ends at once; the second one never gets any.
    for (const auto* greeting : {"send(1, integer=os.getpid()); ask(2)", "eventCode()"}) {
        // ask() returns only after the commands before it have been executed, so the process id
        // has arrived by then. eventCode() waits for the ready signal, so the memory is open and
        // only the 5 second limit can end that Tallyman. os._exit() leaves without any cleanup by
        // the script.
        const auto said = run(std::string(greeting) + "\nsay(host.pid, ident)\nos._exit(0)\n");
        int process = 0, memory = 0;
        ASSERT_EQ(std::sscanf(said.c_str(), "%d %d", &process, &memory), 2) << said;
        const auto isGone = [&] {  // or a zombie, if the container has no init process
            const auto state = outputOf("ps -o stat= -p " + std::to_string(process));
            return state.empty() || state[0] == 'Z';
        };
        EXPECT_TRUE(eventually(isGone)) << greeting;
        // grep counts 0 matching lines if ipcs no longer knows the segment: Tallyman has to remove
        // the memory that its client left behind.
        EXPECT_EQ(outputOf("ipcs -m -i " + std::to_string(memory) + " 2>/dev/null | grep -c bytes="), "0\n");
    }
}

}  // namespace

/*
 * Limits the data memory of the process, then installs a seccomp filter that lets only listed
 * system calls through. Neither can be undone by the filtered process.
 */
#include "platform/scripts/Confinement.h"

#include <linux/audit.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>

#include <cerrno>
#include <cstddef>
#include <vector>

#include "platform/base/Sanitizers.h"

void confineProcess()
{
#if !CORVINA_ADDRESS_SANITIZER && !CORVINA_THREAD_SANITIZER
#if defined(__x86_64__)
    constexpr uint32_t machine = AUDIT_ARCH_X86_64;
#elif defined(__aarch64__)
    constexpr uint32_t machine = AUDIT_ARCH_AARCH64;
#endif
    // Several times what interpreters may use: their limit does not count all that C++ functions hold meanwhile.
    constexpr rlimit memory {256 << 20, 256 << 20};
    // Must come before the filter, which does not allow setrlimit itself.
    setrlimit(RLIMIT_DATA, &memory);
    constexpr uint32_t allowed[] = {SYS_recvfrom, SYS_sendmsg, SYS_brk, SYS_mmap, SYS_munmap, SYS_mremap, SYS_madvise,
        SYS_futex, SYS_clock_gettime, SYS_setitimer, SYS_sched_setscheduler, SYS_rt_sigreturn, SYS_restart_syscall,
        SYS_getrandom, SYS_exit, SYS_exit_group};
    // The architecture is checked first because system call numbers have a meaning only within one
    // architecture; a different one ends the process.
    std::vector<sock_filter> filter = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, arch)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, machine, 1, 0),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
    };
    for (const uint32_t call : allowed) {
        // On a match, goes on to the ALLOW below; otherwise skips that one instruction to the next
        // comparison.
        filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1));
        filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
    }
    // Other calls fail with EPERM and the process goes on.
    filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM));
    const sock_fprog program {static_cast<unsigned short>(filter.size()), filter.data()};
    // Without this flag, the kernel refuses a filter from an unprivileged process.
    if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0)
        prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program);
#endif
}

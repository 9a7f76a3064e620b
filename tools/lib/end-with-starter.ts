// Ends a program when its parent process has ended. The client, for example, needs the cloud server in that process.
const end = () => process.kill(process.pid, 'SIGTERM')
process.once('disconnect', end)
process.channel?.unref()
// The process that started this one may have ended already. No event reports that any more, so check it here.
if (process.connected === false) end()
// `MALLOC_ARENA_MAX` is only for this process, which has read it already. The programs that open the user's files must
// not inherit it.
delete process.env['MALLOC_ARENA_MAX']

// Ends a program when the process that started the program has ended. For example, the client can't work without the
// process that started the client, since that process also runs the client's cloud server.
const end = () => process.kill(process.pid, 'SIGTERM')
process.once('disconnect', end)
process.channel?.unref()
// The process that started this one may have ended already. No event reports that any more, so check it here.
if (process.connected === false) end()
// `MALLOC_ARENA_MAX` is only for this process, which has read it already. The programs that open the user's files must
// not inherit it.
delete process.env['MALLOC_ARENA_MAX']

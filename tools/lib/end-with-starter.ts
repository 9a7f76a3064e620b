// Loaded into the client before its own code: a client whose starter was killed would stay, without windows or cloud.
const end = () => process.kill(process.pid, 'SIGTERM')
process.once('disconnect', end)
process.channel?.unref()
// It may have gone before anybody listened.
if (process.connected === false) end()
// Set for this process alone, and heeded by now: programs that open the user's files do without it.
delete process.env['MALLOC_ARENA_MAX']

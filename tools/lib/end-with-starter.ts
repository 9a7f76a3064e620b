// Loaded into the client before its own code: a client whose starter was killed would stay, without windows or cloud.
process.once('disconnect', () => process.kill(process.pid, 'SIGTERM'))
process.channel?.unref()

/** The parts of the shell that the client's threads need. They load without the rest of the shell. */
export { createPlaceholder, fileOperations } from './files.ts'
export { lockFile } from './lock-file.ts'
export { openThreadClients, type TakeCookies, type ThreadClients } from './network/threads.ts'
export type { Cookie, HttpClient, HttpRequest, HttpResponse, NetworkHandover } from './types.ts'

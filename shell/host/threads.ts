/** What a thread of the client needs of the shell, without loading the rest of it. */
export { fileOperations } from './files.ts'
export { lockFile } from './lock-file.ts'
export { openThreadClients, type TakeCookies, type ThreadClients } from './network/threads.ts'
export type { Cookie, HttpClient, HttpRequest, HttpResponse, NetworkHandover } from './types.ts'

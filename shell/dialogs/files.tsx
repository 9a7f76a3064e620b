import { FolderBrowser } from './folder-browser.tsx'
import type { FilesJob } from './jobs.ts'
import { locate } from './locate.ts'
import { startPage } from './start.tsx'

void startPage<FilesJob>(async job => <FolderBrowser job={job} start={await locate(job.path, job)} />)

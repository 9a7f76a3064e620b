import { lazy, Suspense, useState } from 'react'
import { useSelector } from '../../store/index.ts'
import './unzip-toasts.css'

const ArchiveDialogs = lazy(async () => ({ default: (await import('./archive-dialogs.tsx')).ArchiveDialogs }))

/** Fetched with the first archive that is opened. */
export function ZipPreviewHost() {
  const isBusy = useSelector(
    ({ unzip, unzipTask }) =>
      unzip.screen !== 'none' || unzip.passwordPrompt !== undefined || unzipTask.isBoxShown,
  )
  const [isNeeded, setNeeded] = useState(false)
  if (isBusy && !isNeeded) setNeeded(true)
  return (
    isNeeded && (
      <Suspense>
        <ArchiveDialogs />
      </Suspense>
    )
  )
}

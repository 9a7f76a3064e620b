import { useEffect, useState } from 'react'
import type { PreviewRequest } from '../../store/file-actions.ts'
import { ImageViewer } from '../image-viewer/image-viewer.tsx'
import { EPreviewHostType, registerPreviewer } from './open-preview.ts'

/** Shows the files that any part of the window opens. Mounted once, in its frame. */
export function PreviewHostGroup() {
  return <ImagePreviewHost />
}

function ImagePreviewHost() {
  const [shown, setShown] = useState<{ readonly request: PreviewRequest; readonly opening: number }>()
  useEffect(
    () =>
      registerPreviewer(EPreviewHostType.IMAGE, request =>
        setShown(before => ({ request, opening: (before?.opening ?? 0) + 1 })),
      ),
    [],
  )
  return shown && <ImageViewer key={shown.opening} {...shown.request} close={() => setShown(undefined)} />
}

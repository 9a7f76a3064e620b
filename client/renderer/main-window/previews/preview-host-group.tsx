import { type ComponentType, Suspense, useEffect, useState } from 'react'
import type { PreviewRequest } from '../../store/lists/file-actions.ts'
import { contributed, type PreviewerProps } from '../capability.ts'
import { ImageViewer } from '../image-viewer/image-viewer.tsx'
import { EPreviewHostType, registerPreviewer } from './open-preview.ts'

/** Shows the files that any part of the window opens. Mounted once, in its frame. */
export function PreviewHostGroup() {
  const previewers = Object.entries(contributed('previewers')) as [EPreviewHostType, object][]
  return (
    <>
      <PreviewHost kind={EPreviewHostType.IMAGE} View={ImageViewer} />
      {previewers.map(([kind, previewer]) => (
        <PreviewHost key={kind} kind={kind} {...previewer} />
      ))}
    </>
  )
}

interface PreviewHostProps {
  readonly kind: EPreviewHostType
  readonly View?: ComponentType<PreviewerProps>
  /** In place of a view of this window. */
  readonly open?: (request: PreviewRequest) => unknown
}

function PreviewHost({ kind, View, open }: PreviewHostProps) {
  const [shown, setShown] = useState<{ readonly request: PreviewRequest; readonly opening: number }>()
  useEffect(
    () =>
      registerPreviewer(
        kind,
        open ?? (request => setShown(before => ({ request, opening: (before?.opening ?? 0) + 1 }))),
      ),
    [kind, open],
  )
  // A dialog over it, or a notice, may lead elsewhere: that must not stay hidden below it.
  useEffect(() => {
    if (!shown) return
    const { hash } = location
    const look = () => location.hash !== hash && setShown(undefined)
    addEventListener('hashchange', look)
    return () => removeEventListener('hashchange', look)
  }, [shown])
  if (!shown || !View) return null
  return (
    <Suspense>
      <View key={shown.opening} {...shown.request} close={() => setShown(undefined)} />
    </Suspense>
  )
}

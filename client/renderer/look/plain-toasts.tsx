import { useEffect, useState } from 'react'
import { bindToast } from '../foundation/toast.ts'
import './plain-toasts.css'

const SHOWN_MS = 3000

/** Shows short messages in pages that start without the Ant Design library. Each message replaces the previous one. */
export function PlainToasts() {
  const [shown, setShown] = useState<{ readonly text: string }>()
  useEffect(() => {
    const show = (text: string) => setShown({ text })
    return bindToast({ success: show, error: show })
  }, [])
  useEffect(() => {
    if (!shown) return
    const timer = setTimeout(setShown, SHOWN_MS, undefined)
    return () => clearTimeout(timer)
  }, [shown])
  return (
    shown && (
      <div className="plain-toast" role="status">
        {shown.text}
      </div>
    )
  )
}

import { useEffect, useState } from 'react'
import { bindToast } from '../foundation/toast.ts'
import './plain-toasts.css'

const SHOWN_MS = 3000

/** Short messages in a page without the control kit; the last one counts. */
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

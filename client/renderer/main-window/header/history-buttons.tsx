import { clsx } from 'clsx'
import { useLayoutEffect, useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { appQuenta } from '#shared/tracking/index.ts'
import './history-buttons.css'
import { NavigationHistory } from './navigation-history.ts'

// Of the window: the header may be drawn anew.
const history = new NavigationHistory()

/** Back and forward among the lists of the drive. */
export function HistoryButtons() {
  const location = useLocation()
  const navigate = useNavigate()
  const [{ canGoBack, canGoForward }, setSteps] = useState(history.steps)
  const isList = location.pathname.startsWith('/list')

  useLayoutEffect(() => {
    if (!isList) return
    history.visit(location)
    setSteps(history.steps)
  }, [location, isList])

  function step(direction: 'back' | 'next') {
    const target = history.step(direction)
    if (!target) return
    appQuenta.click('function_around', { c: 'function', d: 'navi', around_type: direction })
    setSteps(history.steps)
    void navigate(target)
  }

  if (!isList) return null
  return (
    <>
      <button
        type="button"
        className={clsx('history-button', canGoBack && 'active')}
        aria-label="后退"
        disabled={!canGoBack}
        onClick={() => step('back')}
      />
      <button
        type="button"
        className={clsx('history-button', 'forward-icon', canGoForward && 'active')}
        aria-label="前进"
        disabled={!canGoForward}
        onClick={() => step('next')}
      />
    </>
  )
}

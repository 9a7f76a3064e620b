import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { throttle } from '#shared/throttle.ts'
import { type RootState, store } from './index.ts'

const CALM_MS = 400

/**
 * Like `useSelector`, but for lists that may change hundreds of times a second. A single change appears at once. Many
 * changes appear together, a few times a second.
 */
export function useCalmSelector<Value>(select: (state: RootState) => Value): Value {
  const [value, setValue] = useState(() => select(store.getState()))
  const latest = useRef(select)
  useLayoutEffect(() => {
    latest.current = select
  })
  useEffect(() => {
    const read = (state: RootState) => latest.current(state)
    let isGone = false
    const update = throttle(() => {
      if (isGone) return
      const next = read(store.getState())
      setValue(() => next)
    }, CALM_MS)
    // The value may have changed after the first drawing, so read it again.
    update()
    const end = store.subscribe((state, before) => {
      if (read(state) !== read(before)) update()
    })
    return () => {
      isGone = true
      end()
    }
  }, [])
  return value
}

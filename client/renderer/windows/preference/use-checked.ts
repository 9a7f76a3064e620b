import { useEffect, useEffectEvent, useState } from 'react'

/** Looks now, whenever `subject` changes, and when the user comes back: he may have repaired it meanwhile. */
export function useChecked<Result>(subject: unknown, look: () => Promise<Result>): Result | undefined {
  const [result, setResult] = useState<Result>()
  const latest = useEffectEvent(look)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another subject is another question.
  useEffect(() => {
    let isCurrent = true
    const ask = () => void latest().then(answer => isCurrent && setResult(answer))
    ask()
    addEventListener('focus', ask)
    return () => {
      isCurrent = false
      removeEventListener('focus', ask)
    }
  }, [subject])
  return result
}

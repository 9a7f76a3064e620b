import { useRef, useState } from 'react'

/** Loads for one place on screen. Only the latest counts: an answer for anything earlier comes too late. */
export function usePageLoads() {
  const latest = useRef(0)
  const [isLoading, setLoading] = useState(false)

  /** Undefined when another one has begun meanwhile. */
  async function load<Value>(request: () => Promise<Value>): Promise<Value | undefined> {
    const own = ++latest.current
    setLoading(true)
    try {
      const value = await request()
      return own === latest.current ? value : undefined
    } catch (error) {
      if (own !== latest.current) return undefined
      throw error
    } finally {
      if (own === latest.current) setLoading(false)
    }
  }

  return { isLoading, load }
}

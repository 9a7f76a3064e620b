import { useEffect, useState } from 'react'
import type { FloatingTasksPayload } from '#shared/floating-tasks.ts'
import { bridge } from '../../foundation/bridge.ts'
import { onStartData } from '../../foundation/start-data.ts'

/** The running transfers. The main window first sends all of them, and after that only those that have changed. */
export function useFloatingTasks(): FloatingTasksPayload {
  const [tasks, setTasks] = useState<FloatingTasksPayload>({})
  useEffect(() => {
    const merge = (part: FloatingTasksPayload) => setTasks(before => ({ ...before, ...part }))
    const offs = [onStartData(merge), bridge.on('floating:sendTasksFromMain', merge)]
    bridge.floating.getTasks()
    return () => {
      for (const off of offs) off()
    }
  }, [])
  return tasks
}

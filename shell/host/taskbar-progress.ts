import type { MessageBus } from 'dbus-native'
import type { ProgressBar } from './types.ts'

/** Sends the progress to the desktop. Many desktops remove the bar when this connection to the message bus ends. */
export function sendProgress(bus: MessageBus | null, entry: string, bar: ProgressBar | null): void {
  // Before each value stands its type: "d" for a number, "b" for true or false.
  const properties = [
    ['progress', ['d', bar?.progress ?? 0]],
    ['progress-visible', ['b', bar !== null]],
    ['urgent', ['b', bar?.hasFailed ?? false]],
  ]
  const content = [`application://${entry}`, properties]
  bus?.sendSignal('/', 'com.canonical.Unity.LauncherEntry', 'Update', 'sa{sv}', content)
}

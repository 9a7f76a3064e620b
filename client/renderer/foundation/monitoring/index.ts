import { rendererTracker } from '#shared/tracking/index.ts'
import { ombrilBlankPlugin } from './blank.ts'
import { ombrilFluencyPlugin } from './fluency.ts'
import { ombrilInterfacePlugin } from './interface.ts'
import { ombrilJSErrorPlugin } from './js-error.ts'
import { ombrilPerfPlugin } from './perf.ts'
import { type EarlySigns, guarded } from './plugin.ts'
import { ombrilResourcePlugin } from './resource.ts'

const plugins = [
  ombrilFluencyPlugin,
  ombrilJSErrorPlugin,
  ombrilInterfacePlugin,
  ombrilPerfPlugin,
  ombrilResourcePlugin,
  ombrilBlankPlugin,
]

/** Called when the page has been drawn, since monitoring must not delay the start. */
export function startPlugins(early: EarlySigns): void {
  for (const { pluginVer, init } of plugins) {
    guarded(init)({ early, report: record => rendererTracker.report({ ...record, pluginVer }) })
  }
}

import { joinModels } from '../../store/index.ts'
import { joinSteps } from '../../store/later-steps.ts'
import { allCapabilities } from './capabilities.ts'
import { install } from './capability.ts'
import { provideToFrame } from './frame-parts.ts'

/** Adds all features, with their handlers and screens. Call this before the window gets messages or is drawn. */
export function installCapabilities(): void {
  install(allCapabilities)
  for (const { models } of allCapabilities) if (models) joinModels(models)
  for (const { steps = {}, frame, start } of allCapabilities) {
    for (const [group, actions] of Object.entries(steps)) joinSteps(group, actions)
    if (frame) provideToFrame(frame)
    start?.()
  }
}

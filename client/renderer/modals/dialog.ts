import type { ComponentType } from 'react'
import { dispatch } from '../store/index.ts'

/** What each dialog gets beside the properties of its opening. */
export interface DialogProps {
  readonly visible: boolean
  readonly close: () => void
}

/**
 * A dialog of the main window, and what opens it. Prompts and other windows know it by its name. A seldom one comes by
 * `later(() => import(…))`: it is fetched, and drawn, from its first opening on.
 *
 *     export const openMoveTo = defineDialog('move_to', MoveToModal)
 *     openMoveTo({ files })
 */
export function defineDialog<Props extends DialogProps>(
  name: string,
  Modal: ComponentType<Props>,
): (...request: OpeningOf<Props>) => void {
  dispatch.modal.registerModal({ name, Modal })
  return (...request) =>
    void dispatch.modal.openModalImmediately({ name, modalProps: { ...(request[0] as object | undefined) } })
}

type Request<Props> = Omit<Props, keyof DialogProps>
/** Nothing needs to be said where all properties have defaults. */
type OpeningOf<Props> = object extends Request<Props> ? [request?: Request<Props>] : [request: Request<Props>]

import type { ComponentType } from 'react'
import { dispatch } from '../store/index.ts'

/** Properties that every dialog gets, besides those that its caller passes. */
export interface DialogProps {
  readonly visible: boolean
  readonly close: () => void
}

/**
 * Registers a dialog of the main window, and returns the function that opens it. The store can also open the dialog by
 * its `name`. Pass a rarely used dialog as `later(() => import(…))`.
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
/**
 * The arguments of the function that opens a dialog. Callers pass the dialog's properties, and may leave them out if
 * all of them are optional.
 */
type OpeningOf<Props> = object extends Request<Props> ? [request?: Request<Props>] : [request: Request<Props>]

import { appQuenta, type QuentaFields, type SpotOptions } from '#shared/tracking/index.ts'

export interface CashierSite extends QuentaFields {
  readonly page?: string | undefined
  readonly b?: string | undefined
}

let site: { readonly page: string; readonly b: string } & QuentaFields = {
  a: 'clouddrive',
  b: 'pc_clouddrive_member',
  ev_ct: 'clouddrive',
  ev_sub: '',
  page: 'page_pc_clouddrive_member',
}
let base: QuentaFields = {}

/** Adds fields to all later events of the payment dialog, but not to those of the window around it. */
export function baseParam(fields: QuentaFields): void {
  base = { ...base, ...fields }
}

/** Sets the page under which events are reported. By default, the payment dialog counts as a page of its own. */
export function initQuenta(params: CashierSite = {}): void {
  const { page = site.page, b = site.b, ...rest } = params
  site = { ...site, ...rest, page, b }
  baseParam(site)
}

/** Sends events of the payment dialog to analytics. */
export const cashierQuenta = {
  pageView(): void {
    appQuenta.pageview(site.page, { ...base, b: site.b })
  },
  click(name: string, fields: SpotOptions): void {
    appQuenta.click(name, { ...base, ...fields })
  },
  exposure(name: string, fields: SpotOptions): void {
    appQuenta.exposure(name, { ...base, ...fields })
  },
  event(name: string, fields: SpotOptions): void {
    appQuenta.event(name, { ...base, ...fields })
  },
}

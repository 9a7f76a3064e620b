import { clsx } from 'clsx'
import { useEffect } from 'react'
import { shell } from '#shell/page'
import { CLOSE_PICTURE } from '../../../icons/pictures.ts'
import { pickHeaderConfig } from './app-model.ts'
import { getConfig } from './cashier-config.ts'
import { cashierQuenta } from './cashier-quenta.ts'
import { rootStoreInstance, useCashier } from './cashier-store.ts'
import { MemberInfoCard } from './member-info-card.tsx'
import { dispatchPageClose } from './page-events.ts'
import { VIP_TYPE_CLS } from './products.ts'
import './cashier-header.css'

const TAB_LOG_NAMES: Readonly<Record<string, string>> = {
  FAST_SVIP: 'vemlotransfer_tab',
  SUPER_VIP: 'vemlodrive_tab',
  Z_VIP: 'vemlodrive_zvip_tab',
}

/**
 * The top of the payment dialog. It shows the user's membership or a title from the service, and a tab for each kind of
 * membership on sale.
 */
export function CashierHeader() {
  const activeTab = useCashier(state => state.app.activeTab)
  const configs = useCashier(state => state.app.customHeaderConfigs)
  const custom = pickHeaderConfig(configs, activeTab, getConfig().entry)

  function close() {
    cashierQuenta.click('vip_center_close', { c: 'vip_center', d: 'close', _pos: 'header_close' })
    dispatchPageClose('header_close')
  }

  return (
    <header className="cashier-header">
      {custom ? (
        <div className="custom-header">
          {custom.icon && <img src={shell.pictureUrl(custom.icon)} alt="" />}
          <div>
            <div className="custom-title">{custom.title}</div>
            <div className="custom-subtitle">{custom.subtitle}</div>
          </div>
        </div>
      ) : (
        <MemberInfoCard />
      )}
      <TierTabs />
      <button type="button" className="cashier-close" aria-label="关闭" onClick={close}>
        <img src={custom?.closeImg ? shell.pictureUrl(custom.closeImg) : CLOSE_PICTURE} alt="" />
      </button>
    </header>
  )
}

function TierTabs() {
  const { activeTab, tabList } = useCashier(state => state.app)
  const productList = useCashier(state => state.product.productList)
  const tabs = tabList.filter(({ type }) => productList.some(({ member_type }) => member_type === type))
  const first = tabs[0]?.type
  const isSold = tabs.some(({ type }) => type === activeTab)

  useEffect(() => {
    if (first && !isSold) rootStoreInstance.dispatch.app.setTab(first)
  }, [first, isSold])

  function choose(type: string) {
    const name = TAB_LOG_NAMES[type] ?? `${type.toLowerCase()}_tab`
    cashierQuenta.click(`${name}_click`, { c: name, d: 'click' })
    rootStoreInstance.dispatch.app.setTab(type)
  }

  return (
    <div className="tier-tabs" role="tablist">
      {tabs.length === 0 && [0, 1].map(place => <span key={place} className="tier-tab empty" />)}
      {tabs.map(({ type, name }) => (
        <button
          key={type}
          type="button"
          role="tab"
          aria-selected={type === activeTab}
          className={clsx('tier-tab', VIP_TYPE_CLS[type])}
          onClick={() => choose(type)}
        >
          {name}
        </button>
      ))}
    </div>
  )
}

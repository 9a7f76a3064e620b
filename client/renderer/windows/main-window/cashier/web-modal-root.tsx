import { clsx } from 'clsx'
import { useEffect } from 'react'
import { CashierHeader } from './cashier-header.tsx'
import { cashierQuenta } from './cashier-quenta.ts'
import { useCashier } from './cashier-store.ts'
import { PayModule } from './pay-module.tsx'
import { ProductList } from './product-list.tsx'
import { VIP_TYPE_CLS } from './products.ts'
import { RightsPanel } from './rights-panel.tsx'
import './cashier.css'

/** The content of the payment dialog, in the colours of the selected tier. */
export function WebModalRoot() {
  const activeTab = useCashier(state => state.app.activeTab)
  useEffect(() => () => cashierQuenta.click('exit_click', { c: 'exit', d: 'click' }), [])
  return (
    <div className={clsx('cashier', VIP_TYPE_CLS[activeTab])}>
      <CashierHeader />
      <div className="cashier-main">
        <RightsPanel />
        <div className="cashier-shop">
          <ProductList />
          <PayModule />
        </div>
      </div>
    </div>
  )
}

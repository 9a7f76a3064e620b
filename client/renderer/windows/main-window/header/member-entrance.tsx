import { Tooltip } from 'antd'
import { appQuenta } from '#shared/tracking/index.ts'
import { openPayPanel } from '../../../controls/members/open-pay-panel.ts'
import { NewUserGuide } from '../guides/new-user-guide.tsx'
import { useMemberTips } from './member-tips.ts'
import './member-entrance.css'

interface MemberEntranceProps {
  readonly width?: number
  readonly height?: number
}

const LOOKS = {
  Z_VIP: ['keep-zvip', '至臻会员'],
  SUPER_VIP: ['up-zvip', '升级至臻会员'],
  none: ['up-svip', '开通超级会员'],
} as const

/**
 * The button that opens the payment window. It has the colours of the next membership tier, and shows the price of this
 * tier.
 */
export function MemberEntrance({ width = 106, height = 32 }: MemberEntranceProps) {
  const { currentVip, getTipsText } = useMemberTips()
  const [look, text] = LOOKS[currentVip ?? 'none']

  function open() {
    appQuenta.click('member_center', { c: 'member', d: 'entrance' })
    openPayPanel({ entry: 'homepage_top' })
  }

  return (
    <NewUserGuide name="memberGuide" placement="bottomRight">
      <Tooltip title="会员中心">
        <button
          type="button"
          className={`pc-member-entrance ${look}`}
          style={{ width, height, lineHeight: `${height}px` }}
          onClick={open}
        >
          {text}
          {getTipsText && <span className="tips">{getTipsText}</span>}
        </button>
      </Tooltip>
    </NewUserGuide>
  )
}

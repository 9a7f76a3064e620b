import { Tooltip } from 'antd'
import { appQuenta } from '#shared/tracking/index.ts'
import { openPayPanel } from '../../controls/members/open-pay-panel.ts'
import { useSelector } from '../../store/index.ts'
import { NewUserGuide } from '../guides/new-user-guide.tsx'
import './member-entrance.css'

interface MemberEntranceProps {
  readonly width?: number
  readonly height?: number
}

/** The way to the next tier, in its colours. */
export function MemberEntrance({ width = 106, height = 32 }: MemberEntranceProps) {
  const { isZVip, isFastVip, isSVip } = useSelector(state => state.user.userInfo)
  const [look, text] =
    isZVip || isFastVip
      ? ['keep-zvip', '至臻会员']
      : isSVip
        ? ['up-zvip', '升级至臻会员']
        : ['up-svip', '开通超级会员']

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
        </button>
      </Tooltip>
    </NewUserGuide>
  )
}

import { clsx } from 'clsx'
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { ACTIVITY_LEFT_LIST } from '#shared/resources/groups.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { shell } from '#shell/page'
import { useIsWatched } from '../../../controls/use-is-watched.ts'
import { useSelector } from '../../../store/index.ts'
import './activities.css'
import { handleActivityAction, memberType } from './activity-action.ts'
import { activitiesOf, askForRight, mayShow } from './activity-lists.ts'
import { hasPicture } from './has-picture.ts'

const TURN_MS = 3000
let isReported = false

/** Shows promotions beside the file lists, one at a time and each for a few seconds. */
export function OperateCards() {
  const user = useSelector(state => state.user)
  const all = useMemo(() => activitiesOf({ user }, ACTIVITY_LEFT_LIST), [user])
  const award = useSelector(state => state.award)
  const [drawn, setDrawn] = useState<readonly string[]>([])
  const cards = all
    .filter(({ notice_img }) => notice_img && drawn.includes(notice_img))
    .filter(activity => mayShow(activity, { award }))
  const [turn, setTurn] = useState(0)

  const report = useEffectEvent(() => {
    askForRight(all)
    if (isReported) return
    isReported = true
    appQuenta.exposure('position_activity_show', {
      ...{ c: 'function', d: 'position', source: 'img', user_type: memberType() },
      ertitle: all.map(({ activity_key }) => activity_key).join('|'),
    })
  })
  useEffect(() => {
    for (const { notice_img = '' } of all) {
      void hasPicture(notice_img).then(
        isThere =>
          isThere && setDrawn(known => (known.includes(notice_img) ? known : [...known, notice_img])),
      )
    }
  }, [all])
  useEffect(() => {
    if (all.length > 0) report()
  }, [all.length])
  const isTurning = useIsWatched() && cards.length > 1
  useEffect(() => {
    if (!isTurning) return
    const timer = setInterval(() => setTurn(turn => turn + 1), TURN_MS)
    return () => clearInterval(timer)
  }, [isTurning])

  if (cards.length === 0) return null
  return (
    <div className="operate-box">
      <div className="operate-card-container">
        {cards.map((activity, at) => (
          <button
            type="button"
            key={activity.activity_key}
            className={clsx('card-item', at === turn % cards.length && 'shown')}
            aria-label={activity.title}
            style={{ backgroundImage: `url("${shell.pictureUrl(activity.notice_img!)}")` }}
            onClick={() => handleActivityAction(activity, 'img')}
          />
        ))}
      </div>
    </div>
  )
}

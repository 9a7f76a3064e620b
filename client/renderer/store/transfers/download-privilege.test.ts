import { expect, it, vi } from 'vitest'
import { configureRequests } from '#shared/request/index.ts'
import { createStore } from '../create-store.ts'
import { models } from '../models.ts'
import { noPrivilege, readCoupon, withFastQuota } from './download-privilege.ts'

const limited = { ...noPrivilege, fullLimitSpeed: true, showRemainDownloadTime: true }

it.each([
  { why: 'some fast downloads are left', used: 2, spl: 'on', expected: [true, false, false] },
  { why: 'no fast download is left', used: 3, spl: 'on', expected: [false, true, false] },
  {
    why: 'no fast download is left but nothing is limited',
    used: 3,
    spl: 'off',
    expected: [false, false, false],
  },
  { why: 'the speed is limited', used: 0, spl: 'full', full: true, expected: [false, true, true] },
  {
    why: 'the user has the highest membership',
    used: 3,
    spl: 'full',
    full: true,
    member: 'Z_VIP',
    expected: [true, false, false],
  },
])('sets the right privileges if $why', ({ used, spl, full, member, expected }) => {
  const news = { fastDLQuota: { quota: 3, used, spl }, fullLimitSpeed: full, member_type: member }
  const { hasFastDownloadPrivilege, needShowFastSpeedGuide, fullLimitSpeed } = withFastQuota(
    noPrivilege,
    news,
  )
  expect([hasFastDownloadPrivilege, needShowFastSpeedGuide, fullLimitSpeed]).toEqual(expected)
})

it('keeps the speed limit and other known values until the service sends new ones', () => {
  const fastDLQuota = { quota: 3, used: 0, spl: 'on' }
  expect(withFastQuota(limited, { fastDLQuota })).toMatchObject({ fullLimitSpeed: true })
  expect(withFastQuota(limited, { fastDLQuota, fullLimitSpeed: false })).toMatchObject({
    fullLimitSpeed: false,
    hasFastDownloadPrivilege: true,
    showRemainDownloadTime: true,
  })
})

it.each([
  ['QUALIFIED', { isShowEntry: true, isInPrivilege: false, duration: 600, hasTrial: true }],
  ['EFFECTIVE', { isShowEntry: false, isInPrivilege: true, duration: 90, hasTrial: true }],
  ['EXPIRED', { isEndPrivilege: true, duration: 0, hasTrial: true }],
  ['NONE', { isShowEntry: false, isInPrivilege: false, isEndPrivilege: false, hasTrial: false }],
])('reads a coupon with the status %s', (qualification_status, expected) => {
  const coupon = { product_id: 'p', product_last: 600, expired_left: 90_900 }
  expect(readCoupon({ qualification_status, coupon })).toMatchObject(expected)
})

it('asks again for a coupon if the first requests fail', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const coupon = { qualification_status: 'QUALIFIED', coupon: { product_id: 'trial', product_last: 600 } }
  const body = new TextEncoder().encode(JSON.stringify({ code: 0, data: coupon }))
  const lost = Object.assign(new Error('lost'), { code: 'ECONNRESET' })
  const request = vi.fn(async () => ({ status: 200, headers: {}, body }))
  request.mockRejectedValueOnce(lost).mockRejectedValueOnce(lost)
  configureRequests({ platform: 'linux', http: { request } })
  const { dispatch, getState } = createStore(models)
  void dispatch.downloadTask.fetchDownloadAccelCoupon()
  await vi.runAllTimersAsync()
  expect(getState().downloadTask.privilege).toMatchObject({ isShowEntry: true, duration: 600 })
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('neither requests nor shows the coupon of a user who has signed out', async () => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { dispatch, getState } = createStore(models)
  dispatch.user.SET_STATE({ uid: 'u1' })
  const lost = Object.assign(new Error('lost'), { code: 'ECONNRESET' })
  const request = vi.fn().mockRejectedValue(lost)
  configureRequests({ platform: 'linux', http: { request } })
  void dispatch.downloadTask.fetchDownloadAccelCoupon()
  await vi.advanceTimersByTimeAsync(1000)
  const before = request.mock.calls.length
  expect(before).toBeGreaterThan(0)
  dispatch.user.SET_STATE({ uid: 'u2' })
  await vi.runAllTimersAsync()
  expect(request).toHaveBeenCalledTimes(before)

  const coupon = { qualification_status: 'QUALIFIED', coupon: { product_id: 'trial', product_last: 600 } }
  const body = new TextEncoder().encode(JSON.stringify({ code: 0, data: coupon }))
  request.mockImplementation(async () => {
    dispatch.user.SET_STATE({ uid: 'u3' })
    dispatch.downloadTask.initPrivilege()
    return { status: 200, headers: {}, body }
  })
  await dispatch.downloadTask.fetchDownloadAccelCoupon()
  expect(getState().downloadTask.privilege).toEqual(noPrivilege)
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('several clicks use only one coupon', async () => {
  let used = 0
  const request = async () => {
    used++
    return { status: 200, headers: {}, body: new TextEncoder().encode('{"code":0,"data":{}}') }
  }
  configureRequests({ platform: 'linux', http: { request } })
  const { dispatch, getState } = createStore(models)
  dispatch.downloadTask.updatePrivilege({ product_id: 'trial', duration: 600, isShowEntry: true })
  const click = () => dispatch.downloadTask.consumeDownloadCoupon()
  await Promise.all([click(), click()])
  await click()
  expect(used).toBe(1)
  expect(getState().downloadTask.privilege).toMatchObject({ isInPrivilege: true, isShowEntry: false })
})

it.each(['consumeDownloadCoupon', 'fetchUserFastDLQuota', 'updateUploadTimes'] as const)(
  'a late answer to %s for the previous user does not change the privileges of the next one',
  async effect => {
    const { dispatch, getState } = createStore(models)
    const quota = { quota: 3, used: 1, spl: 'on' }
    const data = { ...quota, dlt: { vemlo_nor_dlt: quota } }
    const body = new TextEncoder().encode(JSON.stringify({ code: 0, data }))
    const request = vi.fn(async () => {
      dispatch.user.SET_STATE({ uid: 'u2' })
      dispatch.downloadTask.initPrivilege()
      return { status: 200, headers: {}, body }
    })
    configureRequests({ platform: 'linux', http: { request } })
    dispatch.user.SET_STATE({ uid: 'u1' })
    dispatch.downloadTask.updatePrivilege({ product_id: 'trial', duration: 600 })
    await dispatch.downloadTask[effect](['1'])
    expect(request).toHaveBeenCalled()
    expect(getState().downloadTask.privilege).toEqual(noPrivilege)
  },
)

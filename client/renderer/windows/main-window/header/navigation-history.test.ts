import { expect, it } from 'vitest'
import { NavigationHistory } from './navigation-history.ts'

const at = (pathname: string, search = '') => ({ pathname, search, hash: '', state: null, key: '' }) as any

it('goes back through the visited lists, and forward again unless the user has opened another one', () => {
  const history = new NavigationHistory()
  for (const path of ['/list/all', '/list/all/1-a', '/list/doc']) history.visit(at(path))
  const back = history.step('back')!
  expect(back.pathname).toBe('/list/all/1-a')
  // The user clicks again before the window has opened the previous list.
  expect(history.step('back')).toBeUndefined()
  history.visit(back)
  expect(history.steps).toEqual({ canGoBack: true, canGoForward: true })
  const forward = history.step('next')!
  expect(forward.pathname).toBe('/list/doc')
  history.visit(forward)
  history.visit(history.step('back')!)
  history.visit(at('/list/video'))
  expect(history.steps).toEqual({ canGoBack: true, canGoForward: false })
})

it('keeps the last 50 places, and ignores a visit to the same place', () => {
  const history = new NavigationHistory()
  history.visit(at('/list/all'))
  history.visit(at('/list/all', '?again'))
  expect(history.steps.canGoBack).toBe(false)
  for (let folder = 1; folder <= 60; folder++) history.visit(at(`/list/all/${folder}-x`))
  const visited: string[] = []
  for (let place = history.step('back'); place; place = history.step('back')) {
    visited.push(place.pathname)
    history.visit(place)
  }
  expect(visited).toHaveLength(50)
  expect(visited.at(-1)).toBe('/list/all/10-x')
})

import { EListType } from '#shared/navigation/lists.ts'
import { getHashPath, getHashQuery, parseListPath } from '../../../store/lists/list-route.ts'

/** What the results on screen were searched for; empty on every other screen. */
export function getAskedText(path = getHashPath()): string {
  return parseListPath(path.split('?')[0]!).type === EListType.SEARCH
    ? (getHashQuery(path).get('key') ?? '')
    : ''
}

import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { floatingCloud } from './animation.ts'
import { AVATARS, avatar, ICONS, icon, SCENES, scene } from './pictures.ts'

/** Pictures and animations that clients load by the addresses in replies. All of them are drawn here. */
export function registerStatic(cloud: Cloud): void {
  const pictures = new Map<string, string>()
  for (const [name, size] of Object.entries(SCENES)) pictures.set(`${name}.svg`, scene(...size))
  for (const [name, path] of Object.entries(ICONS)) pictures.set(`icon-${name}.svg`, icon(path))
  for (let number = 1; number <= AVATARS; number++) pictures.set(`avatar-${number}.svg`, avatar(number))
  const animations = new Map([['brand.json', JSON.stringify(floatingCloud())]])

  const serve = (route: string, type: string, files: ReadonlyMap<string, string>): void =>
    cloud.json(`GET ${route}/:name`, ({ params, response }) => {
      const text = files.get(params['name']!)
      if (!text) throw new Refusal('UNKNOWN', 'no such file', { status: 404 })
      response
        .writeHead(200, {
          'Content-Type': type,
          'Content-Length': Buffer.byteLength(text),
          'Access-Control-Allow-Origin': '*',
          'Cache-Control': 'max-age=86400',
        })
        .end(text)
    })
  serve('/static/pictures', 'image/svg+xml', pictures)
  serve('/static/animations', 'application/json', animations)
}

import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import { Refusal } from '../core/answers.ts'
import type { Cloud } from '../core/cloud.ts'
import { webPage } from '../core/web-page.ts'
import type { Files } from './files.ts'
import { isOffice, officeText } from './office-text.ts'

const LARGEST_OFFICE = 50 * 1024 * 1024

/**
 * The media types that are safe to show. The pattern rejects lists of types, since browsers may use the last type in a
 * list.
 */
const HARMLESS = /^((video|audio)\/[\w.+-]+|image\/(?!svg)[\w.+-]+|application\/pdf)$/i

/** The drive's web pages: a start page, lists by kind, and a viewer for text, PDF and video. */
export function registerViewer(cloud: Cloud, files: Files): void {
  cloud.page('GET /', () => PAGE)
  cloud.page('GET /list', () => PAGE)

  // Returns a file, or the part of it that a player requests when the user jumps to another time.
  cloud.page(
    // The name stands at the end of the address, since browsers show it as the title of a document.
    'GET /list/content/:fid/:name?',
    async ({ uid, params, raw, response }) => {
      const row = files.tree.need(uid, params['fid'] ?? '')
      if (row.file_type !== 1 || row.risk_type === 3) throw new Refusal(21001, 'nothing to show')
      if (isOffice(row.format_type)) {
        const bytes = row.size <= LARGEST_OFFICE && (await buffer(await files.contents.read(row.content)))
        const text = bytes ? await officeText(row.format_type, bytes).catch(() => undefined) : undefined
        if (text === undefined) throw new Refusal(21001, 'nothing to show', { status: 415 })
        response.writeHead(200, { 'Content-Type': 'text/plain; charset=utf-8' }).end(text)
        return
      }
      const range = /^bytes=(\d+)-(\d*)$/.exec(raw.headers.range ?? '')
      const start = range ? Number(range[1]) : 0
      const end = Math.min(row.size, range?.[2] ? Number(range[2]) + 1 : row.size)
      if (range && start >= end) throw new Refusal(21001, 'no such range', { status: 416 })
      const bytes = await files.contents.read(row.content, start, end)
      response.writeHead(range ? 206 : 200, {
        // A web page among the files must not run with the login of the user who opens it.
        'Content-Type': HARMLESS.test(row.format_type) ? row.format_type : 'text/plain; charset=utf-8',
        'X-Content-Type-Options': 'nosniff',
        'Accept-Ranges': 'bytes',
        'Content-Length': end - start,
        ...(range && { 'Content-Range': `bytes ${start}-${end - 1}/${row.size}` }),
      })
      await pipeline(bytes, response).catch(() => response.destroy())
    },
    { login: true, waits: true },
  )
}

// The part of the address after "#" says what to show: "#doc", "#docpdf/<fid>", "#/video/<fid>?width=…".
const PAGE = webPage({
  title: 'Vemlo网盘',
  style: `
  html, body { height: 100%; }
  body { display: flex; flex-direction: column; }
  header { padding: 12px 24px; border-bottom: 1px solid #edf0f5; font-weight: 600; }
  main { flex: 1; min-height: 0; overflow: auto; }
  nav, article { padding: 16px 24px; }
  nav a { display: block; padding: 8px 12px; border-radius: 8px; color: inherit; }
  nav a:hover { background: #f4f6fb; }
  pre { margin: 0; padding: 16px 24px; white-space: pre-wrap; overflow-wrap: anywhere; font: 13px/1.7 ui-monospace, monospace; }
  video, iframe { display: block; width: 100%; height: 100%; border: 0; }
  video { background: #000; }
`,
  content: '<header></header><main></main>',
  script: `
  const main = document.querySelector('main')
  const header = document.querySelector('header')
  const kinds = { video: ['视频', 'video'], doc: ['文档', 'document'], docpdf: ['文档', 'document'], richtext: ['文档', 'document'] }
  const ask = async (path, query) => {
    const answer = await (await fetch('/1/clouddrive/' + path + '?' + new URLSearchParams(query))).json()
    if (answer.code !== 0) throw new Error(answer.code === 31001 ? '请先登录' : '文件不存在')
    return answer.data
  }
  const add = (name, fields) => main.appendChild(Object.assign(document.createElement(name), fields))
  const offerFile = ({ fid, file_name }, textContent) => {
    const article = add('article', { textContent })
    article.append(Object.assign(document.createElement('a'), { href: '/list/content/' + encodeURIComponent(fid), download: file_name, textContent: '下载' }))
  }
  const cannotShow = file => offerFile(file, '此文件暂不支持在线预览，请下载后查看。 ')
  /**
   * Old Chinese texts aren't in UTF-8. If most characters outside of ASCII are broken when read as UTF-8, the text is
   * read in the old encoding.
   */
  function decode(bytes) {
    const [first, second] = new Uint8Array(bytes)
    if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes)
    if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes)
    const text = new TextDecoder().decode(bytes)
    const count = kind => (text.match(kind) ?? []).length
    const isOld = count(/\\ufffd/g) > count(/[^\\0-\\x7f\\ufffd]/g)
    return isOld ? new TextDecoder('gb18030').decode(bytes) : text
  }
  /**
   * How many bytes of a text are shown. A log of several gigabytes would fill the memory, and nobody reads that far.
   */
  const MOST = 2 * 1024 * 1024
  async function showText(file, src) {
    const answer = await fetch(src, file.size > MOST ? { headers: { Range: 'bytes=0-' + (MOST - 1) } } : {})
    if (!answer.ok) return cannotShow(file)
    // Status 206 means that only the beginning was sent. The text of an office document is always sent whole.
    const isCut = answer.status === 206
    add('pre', { textContent: decode(await answer.arrayBuffer()).replace(isCut ? /\\ufffd$/ : '', '') })
    if (isCut) offerFile(file, '文件较大，仅显示开头部分，请下载后查看全文。 ')
  }
  async function show() {
    main.replaceChildren()
    const [kind, fid] = location.hash.replace(/^#\\/?/, '').split('?')[0].split('/')
    header.textContent = 'Vemlo网盘'
    if (!Object.hasOwn(kinds, kind)) return add('article', { textContent: '在电脑客户端中查看和管理你的文件。' })
    const [title, cat] = kinds[kind]
    if (!fid) {
      header.textContent = title
      const { list } = await ask('file/category', { cat, _size: 200, _sort: 'updated_at:desc' })
      const nav = add('nav')
      for (const file of list) nav.append(Object.assign(document.createElement('a'), { href: '#' + kind + '/' + file.fid, textContent: file.file_name }))
      if (list.length === 0) nav.textContent = '还没有文件'
      return
    }
    const file = await ask('file/info', { fid })
    const src = '/list/content/' + encodeURIComponent(fid)
    header.textContent = document.title = file.file_name
    if (file.category === 1) {
      const video = add('video', { src, controls: true, autoplay: true })
      const refuse = () => { video.remove(); cannotShow(file) }
      video.addEventListener('error', refuse)
      // If the browser can't decode the pictures of a film, the film has no width. Only its sound would play, so the
      // film is offered as a download.
      video.addEventListener('loadedmetadata', () => video.videoWidth || refuse())
    } else if (file.format_type === 'application/pdf') add('iframe', { src: src + '/' + encodeURIComponent(file.file_name), title: file.file_name })
    else if (/^text\\/|json|xml/.test(file.format_type)) await showText(file, src)
    else cannotShow(file)
  }
  const start = () => show().catch(error => main.replaceChildren(Object.assign(document.createElement('article'), { textContent: error.message })))
  addEventListener('hashchange', start)
  start()
`,
})

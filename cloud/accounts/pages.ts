import { renderSVG } from 'uqr'
import { escapeMarkup } from '../core/answers.ts'
import type { User } from '../core/users.ts'
import { webPage } from '../core/web-page.ts'

interface Landing {
  token: string
  state: 'waiting' | 'done' | 'expired'
  users: readonly User[]
}

/** The page that the phone opens after it has scanned a code. */
export function landingPage({ token, state, users }: Landing): string {
  const style = `
    main { max-width: 420px; margin: 0 auto; padding: 48px 20px; }
    h1 { margin: 0 0 4px; font-size: 22px; }
    p { margin: 0 0 24px; color: #6b7485; }
    button { display: flex; justify-content: space-between; align-items: baseline; width: 100%; margin: 8px 0; padding: 14px 16px; background: #f4f6fb; color: inherit; }
    button:hover { background: #e6edff; }
    small { color: #6b7485; }
  `
  if (state !== 'waiting') {
    const [title, text] =
      state === 'done'
        ? ['登录成功', '请回到电脑继续使用。']
        : ['二维码已过期', '请在电脑上刷新二维码后重新扫描。']
    return webPage({ title, style, content: `<main><h1>${title}</h1><p>${text}</p></main>` })
  }
  if (users.length === 0) {
    const text = '启动客户端时会显示一个网址，请打开它并选择要登录的账号。'
    return webPage({ title: '确认登录', style, content: `<main><h1>确认登录</h1><p>${text}</p></main>` })
  }
  const buttons = users.map(
    ({ uid, nickname, mobile }) =>
      `<button name="uid" value="${escapeMarkup(uid)}"><span>${escapeMarkup(nickname)}</span><small>${escapeMarkup(mobile || uid)}</small></button>`,
  )
  return webPage({
    title: '确认登录',
    style,
    content: `<main><h1>确认登录 Vemlo网盘</h1><p>选择要在电脑上登录的账号</p>
    <form method="post"><input type="hidden" name="token" value="${escapeMarkup(token)}">${buttons.join('')}</form></main>`,
  })
}

/**
 * The page for signing in with an SMS code, shown at 400 × 330 px. Only the ticket may go to `window.postMessage`,
 * since the client could treat any other text as a ticket.
 */
export function smsPage(site: string): string {
  return webPage({
    title: '手机号登录',
    style: `
    body { overflow: hidden; }
    form { width: 320px; margin: 0 auto; padding-top: 16px; }
    .field { display: flex; height: 48px; margin-bottom: 14px; border-radius: 10px; background: #f4f6fb; }
    .field:focus-within { outline: 1.5px solid #3a6bff; }
    input[type=tel] { flex: 1; min-width: 0; padding: 0 16px; border: 0; outline: 0; background: none; }
    .field button { padding: 0 16px; background: none; color: #3a6bff; }
    #enter { width: 100%; height: 48px; border-radius: 10px; background: #3a6bff; color: #fff; font-weight: 600; }
    #note { height: 22px; margin: -6px 0 8px; color: #e5484d; font-size: 12px; }
    label { display: flex; gap: 6px; align-items: center; margin-top: 16px; color: #6b7485; font-size: 12px; }
    `,
    content: `<form>
      <div class="field"><input id="mobile" type="tel" data-digits="11" placeholder="请输入手机号" autocomplete="off" autofocus></div>
      <div class="field"><input id="code" type="tel" data-digits="4" placeholder="请输入验证码" autocomplete="off"><button id="send" type="button">获取验证码</button></div>
      <div id="note" role="alert"></div>
      <button id="enter">登录</button>
      <label><input id="agree" type="checkbox" checked><span>已阅读并同意 <a href="${site}/pages/agreement" target="_blank">用户协议</a> 和 <a href="${site}/pages/privacy" target="_blank">隐私政策</a></span></label>
    </form>`,
    script: `
    const [mobile, code, send, note, enter, agree] = ['mobile', 'code', 'send', 'note', 'enter', 'agree'].map(id => document.getElementById(id))
    let wait = 0
    // Each code from a text message works only once. But if the connection breaks before the answer comes, the browser
    // sends the request again, with the same code. By this id, the service recognises the repetition and accepts it.
    let request = crypto.randomUUID()

    async function ask(path, body) {
      note.textContent = ''
      try {
        const reply = await (await fetch(path, {
          method: 'POST',
          headers: { 'x-biz-retry': '1' },
          body: JSON.stringify({ ...body, request }),
        })).json()
        if (reply.success) return reply
        note.textContent = reply.msg ?? '服务异常，请稍后重试'
      } catch {
        note.textContent = '网络异常，请稍后重试'
      }
    }

    function refresh() {
      send.disabled = wait > 0 || mobile.value.length < 11
      send.textContent = wait > 0 ? '重新获取(' + wait + ')' : '获取验证码'
      enter.disabled = mobile.value.length < 11 || code.value.length < 4 || !agree.checked
    }

    for (const input of [mobile, code]) {
      input.addEventListener('input', () => {
        input.value = input.value.replace(/\\D/g, '').slice(0, input.dataset.digits)
        refresh()
      })
    }
    agree.addEventListener('change', refresh)

    send.addEventListener('click', async () => {
      request = crypto.randomUUID()
      if (!(await ask('/cas/custom/sms', { mobile: mobile.value }))) return
      code.focus()
      wait = 59
      refresh()
      const timer = setInterval(() => {
        if (--wait === 0) clearInterval(timer)
        refresh()
      }, 1000)
    })

    document.forms[0].addEventListener('submit', async event => {
      event.preventDefault()
      enter.disabled = true
      const reply = await ask('/cas/custom/verify', { mobile: mobile.value, code: code.value })
      if (reply) window.postMessage(reply.ticket, location.origin, [])
      refresh()
    })
    refresh()
    `,
  })
}

/** Shown in the login window, at 200 × 200 px. The page reports to the client by writing into the browser's console. */
export function messengerPage(token: string, address: string): string {
  return webPage({
    title: '微信登录',
    style: `
    body { width: 200px; height: 200px; overflow: hidden; }
    svg { display: block; width: 200px; height: 200px; }
    button { position: absolute; inset: 0; width: 200px; border-radius: 0; background: rgb(255 255 255 / .92); color: #1c2330; }
    `,
    content: `${renderSVG(address, { border: 2 })}<button id="renew" hidden>二维码已过期<br>点击刷新</button>`,
    script: `
    console.log('VemloAPI@Show')
    addEventListener('load', () => console.log('VemloAPI@Loaded'))
    const renew = document.getElementById('renew')
    renew.addEventListener('click', () => {
      console.log('VemloAPI@Reload')
      location.reload()
    })

    async function look() {
      const reply = await fetch('/cas/ajax/getServiceTicketByQrcodeToken?token=${token}').then(answer => answer.json(), () => ({}))
      if (reply.status === 2000000) console.log('VemloAPI@Ticket' + reply.data.members.service_ticket)
      else if (reply.status === 50004002) renew.hidden = false
      else setTimeout(look, 1000)
    }
    look()
    `,
  })
}

const TEXTS = {
  app: ['下载手机客户端', '用手机扫码安装 Vemlo网盘，照片与文件随身带。'],
  help: [
    '帮助与反馈',
    '登录、上传、下载、备份或会员遇到问题时，请先检查网络，再重新打开客户端。仍未解决，请联系客服。',
  ],
  privacy: ['隐私政策', '您的文件只保存在您自己的网盘中。本服务在这台电脑上运行，不向外发送任何内容。'],
  agreement: ['用户协议', '请妥善保管账号，并只保存您有权使用的内容。'],
} as const

export function textPage(name: keyof typeof TEXTS): string {
  const [title, text] = TEXTS[name]
  return webPage({
    title,
    style: 'main { max-width: 640px; margin: 0 auto; padding: 56px 24px; } h1 { font-size: 24px; }',
    content: `<main><h1>${title}</h1><p>${text}</p></main>`,
  })
}

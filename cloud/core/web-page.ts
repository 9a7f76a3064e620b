import { escapeMarkup } from './answers.ts'

const LOOK = `
  * { box-sizing: border-box; }
  body { margin: 0; color: #1c2330; background: #fff; font: 14px/1.6 "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", system-ui, sans-serif; }
  a { color: #3a6bff; text-decoration: none; }
  input, button { font: inherit; }
  button { border: 0; border-radius: 8px; cursor: pointer; }
  button:disabled { cursor: default; opacity: .45; }
`

interface WebPage {
  title: string
  style: string
  /** HTML. The caller must escape texts that come from outside. */
  content: string
  script?: string
}

/** Returns a small page that looks like all others of the cloud. It needs no further files. */
export function webPage({ title, style, content, script }: WebPage): string {
  return `<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<link rel="icon" href="data:,">
<title>${escapeMarkup(title)}</title>
<style>${LOOK}${style}</style>
<body>${content}
${script ? `<script type="module">${script}</script>` : ''}
</body>
</html>`
}

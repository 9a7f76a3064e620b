import { createRoot } from 'react-dom/client'
import { shell } from '#shell/page'
import './index.css'

const ABILITIES: Readonly<Record<string, string>> = {
  visibleWindows: '窗口可见',
  alwaysOnTop: '窗口置顶',
  skipTaskBar: '隐藏时离开任务栏',
  powerEvents: '感知休眠与锁屏',
  fileManager: '在文件管理器中显示',
  transparentWindows: '透明窗口',
  trayIcon: '托盘图标',
  taskBarProgress: '任务栏进度',
}

function App() {
  const { version, abilities } = shell.startRecord
  return (
    <main>
      <header>
        <button type="button" title="最小化" onClick={() => shell.call('app.minimize')}>
          <Line d="M3 8h10" />
        </button>
        <button type="button" title="关闭" className="close" onClick={() => shell.call('app.close')}>
          <Line d="M4 4l8 8M12 4l-8 8" />
        </button>
      </header>
      <section>
        <svg className="logo" viewBox="0 0 64 64" aria-hidden="true">
          <path d="M19 48a13 13 0 0 1-2-25.8 17 17 0 0 1 32.5 4.3A11 11 0 0 1 48 48z" />
          <path className="mark" d="M24 32l8 9 8-9" />
        </svg>
        <h1>Vemlo网盘</h1>
        <p>版本 {version}</p>
      </section>
      <ul aria-label="这台电脑上可用的功能">
        {Object.entries(ABILITIES).map(([name, text]) => (
          <li key={name} className={abilities[name] ? 'on' : undefined}>
            <Line d={abilities[name] ? 'M3.5 8.5l3 3 6-7' : 'M5 8h6'} />
            {text}
          </li>
        ))}
      </ul>
    </main>
  )
}

function Line({ d }: { d: string }) {
  return (
    <svg viewBox="0 0 16 16" width="16" height="16" aria-hidden="true">
      <path d={d} fill="none" stroke="currentColor" strokeWidth="1.5" strokeLinecap="round" />
    </svg>
  )
}

createRoot(document.getElementById('page')!).render(<App />)

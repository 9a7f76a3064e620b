import { bridge } from '../../foundation/bridge.ts'
import { CLOSE_PICTURE } from '../../icons/pictures.ts'
import { useEscape } from '../../look/use-escape.ts'
import { useOutline } from '../../look/use-outline.ts'
import './bookmark-guide.css'
import phonePicture from './phone.svg'

const close = () => void bridge.invoke('private:close')

/** Bookmarks are changed on the phone. */
export function BookmarkGuide() {
  useOutline()
  useEscape(close)
  return (
    <main data-seen className="bookmark-guide">
      <header>
        <h1>管理书签</h1>
        <button type="button" aria-label="关闭" onClick={close}>
          <img src={CLOSE_PICTURE} width={16} height={16} alt="" />
        </button>
      </header>
      <p>
        PC端暂不支持书签管理，你可以在手机Vemlo上的「个人中心 &gt; 书签」页面中，点击「编辑」对书签进行管理
      </p>
      <img src={phonePicture} width={360} height={180} alt="" />
    </main>
  )
}

import type { FormEvent } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { Glyph } from '../../pictures/glyph.tsx'
import { refreshList } from '../refresh-current-view.ts'
import './search-box.css'

const SEARCH = '/list/search'

/** Searches the drive. While the results are on screen it shows what was asked. */
export function SearchBox() {
  const { pathname, search } = useLocation()
  const navigate = useNavigate()
  const asked = pathname === SEARCH ? (new URLSearchParams(search).get('key') ?? '') : ''

  function find(event: FormEvent<HTMLFormElement>) {
    event.preventDefault()
    const key = String(new FormData(event.currentTarget).get('key')).trim()
    // The drive may hold more by now, or the first answer was none.
    if (key && key === asked) void refreshList()
    else if (key) void navigate(`${SEARCH}?${new URLSearchParams({ key, from: 'enter' })}`)
  }

  return (
    <form className="search-main-input-container" onSubmit={find}>
      <Glyph name="search" className="notice-icon" />
      <input
        key={asked}
        type="search"
        name="key"
        defaultValue={asked}
        placeholder="搜索网盘文件"
        aria-label="搜索网盘文件"
        autoComplete="off"
        spellCheck={false}
      />
    </form>
  )
}

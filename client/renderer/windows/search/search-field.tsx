import type { RefObject } from 'react'
import { Glyph } from '../../pictures/glyph.tsx'
import closePicture from '../../pictures/tips/close-dark.svg'

export const LONGEST_TEXT = 1000

interface SearchFieldProps {
  readonly input: RefObject<HTMLInputElement | null>
  readonly text: string
  readonly placeholder: string
  /** True if the empty field suggests a search that the user can start without typing. */
  readonly hasPreset: boolean
  readonly onText: (text: string) => void
  readonly onEnter: () => void
  readonly onClear: () => void
  readonly onPreset: () => void
}

export function SearchField({ input, text, placeholder, hasPreset, ...on }: SearchFieldProps) {
  return (
    // A click anywhere in the label puts the focus into the input. If the user has opened this field with a double
    // click, the second click lands beside the input.
    <label className="search-field">
      <Glyph name="search" />
      <input
        ref={input}
        id="search-input"
        value={text}
        maxLength={LONGEST_TEXT}
        placeholder={placeholder}
        aria-label="搜索"
        autoComplete="off"
        spellCheck={false}
        onChange={event => on.onText(event.target.value)}
        onKeyDown={({ key, nativeEvent, repeat }) => {
          // While the user composes a word with an input method, Enter only ends the word.
          if (key === 'Enter' && !nativeEvent.isComposing && !repeat) on.onEnter()
        }}
      />
      {text !== '' && (
        <button type="button" className="search-clear" aria-label="清空" onClick={on.onClear}>
          <img src={closePicture} width={14} height={14} alt="" />
        </button>
      )}
      {text === '' && hasPreset && (
        <button type="button" className="search-now" onClick={on.onPreset}>
          立即搜索
        </button>
      )}
    </label>
  )
}

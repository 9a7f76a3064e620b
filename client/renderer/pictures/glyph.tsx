import { clsx } from 'clsx'
import { createElement } from 'react'
import './glyph.css'
import { GLYPHS, type GlyphName, getGlyph } from './pictures.ts'

interface GlyphProps {
  readonly name: GlyphName
  readonly size?: 12 | 16 | 24
  readonly className?: string
}

const PARTS = Object.fromEntries(
  GLYPHS.map(name => [
    name,
    getGlyph(name).map(({ shape, attributes }, key) => createElement(shape, { ...attributes, key })),
  ]),
)

/**
 * A small sign in the colour of the text around. The page draws it itself: thirty picture files would delay the first
 * screen by 70 ms.
 */
export function Glyph({ name, size = 16, className }: GlyphProps) {
  return (
    <svg
      className={clsx('glyph', className)}
      width={size}
      height={size}
      viewBox="0 0 16 16"
      aria-hidden="true"
    >
      {PARTS[name]}
    </svg>
  )
}

import { clsx } from 'clsx'
import './glyph.css'
import { type GlyphName, getGlyph } from './pictures.ts'

interface GlyphProps {
  readonly name: GlyphName
  readonly size?: 12 | 16 | 24
  readonly className?: string
}

/** A small sign in the colour of the text around. */
export function Glyph({ name, size = 16, className }: GlyphProps) {
  return (
    <span
      className={clsx('glyph', className)}
      style={{ width: size, height: size, maskImage: `url("${getGlyph(name)}")` }}
    />
  )
}

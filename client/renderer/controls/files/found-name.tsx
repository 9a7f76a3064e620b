import { Fragment } from 'react'
import { spelledName } from '#shared/formats/texts.ts'
import type { DriveFile } from '../../api/drive-file.ts'

/** The service marks each match with these two tags. */
const MATCH = /&lt;hl&gt;(.*?)&lt;\/hl&gt;/gs

const CHARACTERS: Readonly<Record<string, string>> = {
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&#39;': "'",
}

const unescaped = (text: string) => text.replace(/&(?:amp|lt|gt|quot|#39);/g, found => CHARACTERS[found]!)

/** Splits a found name into parts. Every second part matches the search. */
export function partsOfFoundName({ hl_file_name, file_name = '' }: DriveFile): readonly string[] {
  const parts = hl_file_name?.split(MATCH) ?? [file_name]
  // If the joined parts differ from the name of the file, the service has replaced characters in the parts, for example
  // "&" by "&amp;". In this case, restore the original characters.
  return parts.join('') === file_name ? parts : parts.map(unescaped)
}

/** Shows a found name. Its class "filename-real" colours the parts that match the search. */
export function FoundName({ file }: { readonly file: DriveFile }) {
  return (
    <span className="filename-real">
      {partsOfFoundName(file)
        .map(spelledName)
        .map((part, index) =>
          // biome-ignore lint/suspicious/noArrayIndexKey: parts have nothing else, and never move.
          index % 2 ? <span key={index}>{part}</span> : <Fragment key={index}>{part}</Fragment>,
        )}
    </span>
  )
}

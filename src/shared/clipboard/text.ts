import { bytesToBase64 } from '../schema/index.ts'

/** Texts in and out of the clipboard's flavours. */

export const toBase64 = (text: string): string => bytesToBase64(new TextEncoder().encode(text))

interface Written {
  textData?: { characters?: string }
  phase?: string
}

/** What other programs get of a copy: the words in it, a paragraph a layer. */
export const wordsOf = (nodes: readonly Written[] | undefined): string =>
  (nodes ?? [])
    .flatMap(({ textData, phase }) => (phase === 'REMOVED' ? [] : textData?.characters || []))
    .join('\n')

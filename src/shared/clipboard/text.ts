import { bytesToBase64 } from '../schema/index.ts'

/** Helpers for writing text to the clipboard. */

export const textToBase64 = (text: string): string => bytesToBase64(new TextEncoder().encode(text))

interface NodeWithText {
  textData?: { characters?: string }
  phase?: string
}

/** Returns the text of copied layers, one layer per line. Other applications paste it as plain text. */
export const plainTextOf = (nodes: readonly NodeWithText[] | undefined): string =>
  (nodes ?? [])
    .flatMap(({ textData, phase }) => (phase === 'REMOVED' ? [] : textData?.characters || []))
    .join('\n')

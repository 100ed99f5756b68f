import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createEnlargedItalicFont } from '../engine/text/fixture.ts'

export const UPRIGHT = new URL('../engine/text/faces/InterVariable.ttf', import.meta.url)

/** Returns the font file with its family renamed. Both names must have the same length. */
export function renameFontFamily(
  from: string,
  to: string,
  fontBytes: Uint8Array = readFileSync(UPRIGHT),
): Uint8Array {
  const bytes = Buffer.from(fontBytes)
  const wide = (text: string) => Buffer.from([...text].flatMap((letter) => [0, letter.charCodeAt(0)]))
  for (let at = bytes.indexOf(wide(from)); at >= 0; at = bytes.indexOf(wide(from), at + 1))
    wide(to).copy(bytes, at)
  return bytes
}

/** The name of a font family with only slanted styles, which is installed on no machine. */
export const RARE_FAMILY = 'Inser Variable'

/** Installs the `RARE_FAMILY` font family for the user with this home folder, and returns the path of its file. */
export async function installRareFont(home: string): Promise<string> {
  const folder = join(home, '.local/share/fonts')
  mkdirSync(folder, { recursive: true })
  const file = join(folder, 'Inser.ttf')
  writeFileSync(file, renameFontFamily('Inter', 'Inser', await createEnlargedItalicFont()))
  return file
}

import type { FontFaceEntry } from '../../../shared/fonts/face.ts'
import { BUNDLED_FAMILY } from '../../../shared/fonts/match.ts'

/** The font family that ships with the application. It consists of two variable fonts, one upright and one italic. */

const UPRIGHT_ID = 'inter'
const ITALIC_ID = 'inter-italic'

/** The URLs of the bundled font files, by the id of their faces. */
export const BUNDLED_URLS: Readonly<Record<string, string>> = {
  [UPRIGHT_ID]: new URL('../../../../engine/text/faces/InterVariable.ttf', import.meta.url).href,
  [ITALIC_ID]: new URL('../../../../engine/text/faces/InterVariable-Italic.ttf', import.meta.url).href,
}

const STYLES = [
  ['Thin', 100],
  ['Extra Light', 200],
  ['Light', 300],
  ['Regular', 400],
  ['Medium', 500],
  ['Semi Bold', 600],
  ['Bold', 700],
  ['Extra Bold', 800],
  ['Black', 900],
] as const

const bundledFace = (id: string, style: string, weight: number, italic: boolean): FontFaceEntry => ({
  id,
  family: BUNDLED_FAMILY,
  style,
  weight,
  italic,
  source: 'bundled',
  collectionIndex: 0,
  variable: true,
})

export const BUNDLED_FACES: readonly FontFaceEntry[] = STYLES.flatMap(([style, weight]) => [
  bundledFace(UPRIGHT_ID, style, weight, false),
  bundledFace(ITALIC_ID, weight === 400 ? 'Italic' : `${style} Italic`, weight, true),
])

/** Fonts for characters that a text's own font lacks. The engine itself adds fonts for individual scripts. */
export const FALLBACK_FAMILIES: readonly string[] = [
  'Noto Sans',
  'DejaVu Sans',
  'Segoe UI',
  'Arial Unicode MS',
]

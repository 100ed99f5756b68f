import type { FontFaceEntry } from '../../../shared/fonts/face.ts'
import { BUNDLED_FAMILY } from '../../../shared/fonts/match.ts'

/** The application's own family: two variable files, which ship beside the engine. */

const UPRIGHT = 'inter'
const SLANTED = 'inter-italic'

/** The address of each built-in face's file, by its id. */
export const BUNDLED_URLS: Readonly<Record<string, string>> = {
  [UPRIGHT]: new URL('../../../../engine/text/faces/InterVariable.ttf', import.meta.url).href,
  [SLANTED]: new URL('../../../../engine/text/faces/InterVariable-Italic.ttf', import.meta.url).href,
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

const face = (id: string, style: string, weight: number, italic: boolean): FontFaceEntry => ({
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
  face(UPRIGHT, style, weight, false),
  face(SLANTED, weight === 400 ? 'Italic' : `${style} Italic`, weight, true),
])

/**
 * What stands in for characters that a text's own font lacks; the engine names families of single scripts by
 * itself.
 */
export const FALLBACK_FAMILIES: readonly string[] = [
  'Noto Sans',
  'DejaVu Sans',
  'Segoe UI',
  'Arial Unicode MS',
]

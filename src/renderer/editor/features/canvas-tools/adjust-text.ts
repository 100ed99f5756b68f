import { closestStyleName, parseStyleName } from '../../../../shared/fonts/match.ts'
import { fontStyleNameFor } from '../../../../shared/text/styles.ts'
import type { EditorController } from '../../controller/controller.ts'
import { fonts } from '../../fonts/index.ts'
import { editSelectedTextRuns } from '../../panel/type/text-runs.ts'

export type TextProperty = 'size' | 'weight' | 'lineHeight' | 'letterSpacing'

const LABELS: Readonly<Record<TextProperty, string>> = {
  size: 'Font size',
  weight: 'Font weight',
  lineHeight: 'Line height',
  letterSpacing: 'Letter spacing',
}
const DEFAULT_FONT_SIZE = 12
/** Line height relative to the font size, for texts without computed lines. */
const AUTO_LINE_HEIGHT = 1.2

/**
 * Returns the actual height of the line that contains a character, in px. This also works if the line height is set to
 * "Auto".
 */
function lineHeightAt(
  { engine }: EditorController,
  layerId: string,
  characterIndex: number,
  fontSize: number,
): number {
  const lines = engine.textLayout(layerId)?.lines ?? []
  const line = lines.find(({ to }) => to > characterIndex) ?? lines.at(-1)
  return line?.height ?? fontSize * AUTO_LINE_HEIGHT
}

/**
 * Returns the next heavier style of the font family if `step` is 1, or the next lighter one if it is -1. Returns the
 * same style if there is none.
 */
function stepFontWeight(styleName: string, step: number, availableStyles: readonly string[]): string {
  const { weight, italic } = parseStyleName(styleName)
  const alike = availableStyles.filter((each) => parseStyleName(each).italic === italic)
  const weights = [...new Set(alike.map((each) => parseStyleName(each).weight))].sort((a, b) => a - b)
  if (weights.length === 0) return styleName
  const own = parseStyleName(closestStyleName(alike, styleName)).weight
  const next = weights[Math.min(weights.length - 1, Math.max(0, weights.indexOf(own) + step))] ?? weight
  return next === weight ? styleName : fontStyleNameFor(next, italic, alike)
}

/** Changes the size, weight, line height or letter spacing of texts by `step`, as one undo step. */
export async function adjustTextProperty(
  ed: EditorController,
  layerIds: readonly string[],
  property: TextProperty,
  step: number,
): Promise<void> {
  const faces = property === 'weight' ? await fonts.list() : []
  if (ed.engine.destroyed) return
  editSelectedTextRuns(ed, LABELS[property], { final: true }, layerIds, (letters, { ref, from }) => {
    const { fontName, fontSize = DEFAULT_FONT_SIZE, letterSpacing } = letters
    switch (property) {
      case 'size':
        return { fontSize: Math.max(1, fontSize + step) }
      case 'lineHeight': {
        const height = lineHeightAt(ed, ref, from, fontSize)
        return { lineHeight: { value: Math.max(0, Math.round(height + step)), units: 'PIXELS' } }
      }
      case 'letterSpacing':
        return {
          letterSpacing: {
            value: (letterSpacing?.value ?? 0) + step,
            units: letterSpacing?.units ?? 'PERCENT',
          },
        }
      case 'weight': {
        const { family = '', style = 'Regular' } = fontName ?? {}
        const styles = faces.filter((face) => face.family === family).map((face) => face.style)
        const next = stepFontWeight(style, step, styles)
        return { fontName: next === style ? fontName : { family, style: next, postscript: '' } }
      }
    }
  })
}

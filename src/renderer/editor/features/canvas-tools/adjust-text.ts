import { closestStyle, styleWeight } from '../../../../shared/fonts/match.ts'
import { styleFor } from '../../../../shared/text/styles.ts'
import type { EditorController } from '../../controller/controller.ts'
import { changeRuns, type TextRun, textRuns } from '../../controller/text-runs.ts'
import { fonts } from '../../fonts/index.ts'

export type Adjusted = 'size' | 'weight' | 'lineHeight' | 'letterSpacing'

const LABELS: Readonly<Record<Adjusted, string>> = {
  size: 'Font size',
  weight: 'Font weight',
  lineHeight: 'Line height',
  letterSpacing: 'Letter spacing',
}
const USUAL_SIZE = 12
/** Of the font size, where nothing is laid out. */
const AUTO_HEIGHT = 1.2

/** The height in px of the run's line as it is drawn now, whoever decides it. */
function lineHeightOf({ engine }: EditorController, { ref, from, look }: TextRun): number {
  const lines = engine.textLayout(ref)?.lines ?? []
  const line = lines.find(({ to }) => to > from) ?? lines.at(-1)
  return line?.height ?? (look.fontSize ?? USUAL_SIZE) * AUTO_HEIGHT
}

/** The next heavier or lighter style that the family has; the same one at the ends. */
export function steppedStyle(style: string, step: number, available: readonly string[]): string {
  const { weight, italic } = styleWeight(style)
  const alike = available.filter((each) => styleWeight(each).italic === italic)
  const weights = [...new Set(alike.map((each) => styleWeight(each).weight))].sort((a, b) => a - b)
  if (weights.length === 0) return style
  const own = styleWeight(closestStyle(alike, style)).weight
  const next = weights[Math.min(weights.length - 1, Math.max(0, weights.indexOf(own) + step))] ?? weight
  return next === weight ? style : styleFor(next, italic, alike)
}

/** One step on size, weight, line height or letter spacing of texts, as one step of undo. */
export async function adjustText(
  ed: EditorController,
  refs: readonly string[],
  what: Adjusted,
  step: number,
): Promise<void> {
  const faces = what === 'weight' ? await fonts.list() : []
  if (ed.engine.destroyed) return
  const texts = textRuns(ed, refs)
  if (texts.length === 0) return
  changeRuns(ed, LABELS[what], texts, (run) => {
    const { fontName, fontSize = USUAL_SIZE, letterSpacing } = run.look
    switch (what) {
      case 'size':
        return { fontSize: Math.max(1, fontSize + step) }
      case 'lineHeight':
        return {
          lineHeight: { value: Math.max(0, Math.round(lineHeightOf(ed, run) + step)), units: 'PIXELS' },
        }
      case 'letterSpacing':
        return {
          letterSpacing: {
            value: (letterSpacing?.value ?? 0) + step,
            units: letterSpacing?.units ?? 'PERCENT',
          },
        }
      case 'weight': {
        if (!fontName?.family) return null
        const styles = faces.filter(({ family }) => family === fontName.family).map(({ style }) => style)
        const style = steppedStyle(fontName.style ?? 'Regular', step, styles)
        return style === fontName.style
          ? null
          : { fontName: { family: fontName.family, style, postscript: '' } }
      }
    }
  })
}

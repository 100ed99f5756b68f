import { codeSections, sectionsText } from '../../../../shared/dev/code.ts'
import { isVectorClass } from '../../../../shared/dev/css-layer.ts'
import type { CodeLanguage, InspectInput } from '../../../../shared/dev/inspection.ts'
import { formatPixels } from '../../../../shared/dev/numbers.ts'
import { convertCssLineUnits, DEFAULT_UNITS, type UnitSettings } from '../../../../shared/dev/units.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { copyTextWithToast, dismissToast, showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { readCodeUnits } from '../../inspect/code-units.ts'
import { ViewerDoc, type ViewerEngine } from '../../inspect/viewer-doc.ts'
import { createYielder } from '../../session/scheduling.ts'
import { canCopySelection } from './copy-as.ts'

export type CodeFormat = 'css' | 'css-all' | 'ios' | 'android'

const LANGUAGES: Readonly<Record<CodeFormat, CodeLanguage>> = {
  css: 'css',
  'css-all': 'css',
  ios: 'swiftui',
  android: 'compose',
}

/** After this time, in ms, a message shows that copying is still in progress. */
const PROGRESS_DELAY_MS = 400

/**
 * Returns the code of layers, one after the other. The format `css-all` also includes the visible layers inside them,
 * each below a comment with its name.
 */
export async function generateCodeForLayers(
  engine: ViewerEngine,
  layerIds: readonly string[],
  format: CodeFormat,
  units: UnitSettings = DEFAULT_UNITS,
  isCancelled = () => false,
): Promise<string> {
  const doc = new ViewerDoc(engine)
  const all = format === 'css-all'
  const pause = createYielder()
  const found: string[] = []
  // The layers that still have to be processed, in reverse order: the next one is at the end.
  const left = [...layerIds].reverse()
  for (let layer = left.pop(); layer !== undefined; layer = left.pop()) {
    await pause()
    if (isCancelled()) return ''
    const input = doc.readInspectInput(layer)
    const own = input && sectionsText(codeSections(input, LANGUAGES[format], units))
    const text = all && input && own ? `${extraCssForNesting(doc, input, own, units)}${own}` : own
    // A layer's name may contain the characters that end a CSS comment.
    if (input && text)
      found.push(all ? `/* ${(input.node.name ?? '').replaceAll('*/', '* /')} */\n${text}` : text)
    if (!all) continue
    // A vector graphic is written as one shape, without the layers it consists of.
    const inner = input && isVectorClass(input.node) ? [] : (doc.readAssetNode(layer)?.children ?? [])
    for (const id of inner.toReversed()) if (doc.readAssetNode(id)?.visible) left.push(id)
  }
  return found.join('\n\n')
}

/** Returns the CSS properties that a layer only needs because its parent or children are copied, too. */
function extraCssForNesting(
  doc: ViewerDoc,
  { node }: InspectInput,
  layerCss: string,
  units: UnitSettings,
): string {
  const lines: string[] = []
  // `position: relative` is needed in two cases:
  // - Absolutely positioned children, or a pseudo-element that draws the border, must be positioned relative to this
  //   layer.
  // - This layer is in front of an absolutely positioned sibling. Browsers would otherwise draw the sibling over it.
  const id = String(node.guid)
  const isHeld =
    doc.hasAbsoluteChildren(id) ||
    layerCss.includes('\n  position: absolute;') ||
    doc.isAboveAbsoluteSibling(id)
  if (isHeld && !/^position: absolute;/m.test(layerCss)) lines.push('position: relative;')
  // The canvas rounds the width of a text with automatic width up to whole pixels. Without this minimum, each text in a
  // row would shift the next one slightly.
  if (node.type === 'TEXT' && node.textAutoResize === 'WIDTH_AND_HEIGHT' && node.size)
    lines.push(convertCssLineUnits(`min-width: ${formatPixels(node.size.x)};`, units))
  return lines.map((line) => `${line}\n`).join('')
}

export async function copyAsCode(ed: EditorController, format: CodeFormat): Promise<void> {
  if (!canCopySelection(ed)) return
  let stopped = false
  const toast = showToast({
    message: t('Copying code…'),
    spinner: true,
    delay: PROGRESS_DELAY_MS,
    duration: 0,
    action: { label: t('Cancel'), onAction: () => (stopped = true) },
  })
  try {
    const text = await generateCodeForLayers(
      ed.engine,
      ed.selection,
      format,
      readCodeUnits(),
      () => stopped || ed.engine.destroyed,
    )
    if (text) await copyTextWithToast(text)
  } finally {
    dismissToast(toast)
  }
}

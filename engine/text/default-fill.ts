import { DEFAULT_STORED_PAGE_COLOR, isDefaultPageColor } from '../../src/shared/design/page-color.ts'
import { isText } from '../../src/shared/document/layer-kinds.ts'
import type { Color, Paint } from '../../src/shared/schema/index.ts'
import { isBright } from '../chrome/frame-names.ts'
import { withAncestors } from '../doc/layer-tree.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Vector } from '../layer.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'

const BLACK = 0
const WHITE = 1
/** Medium grey, which is readable on the default page colour of both the light and the dark theme. */
const GREY = 128 / 255

/**
 * Returns the fill of a new text or line: white on dark backgrounds, otherwise black. The default page colour depends
 * on each user's theme, so text created directly on it in the dark theme is grey, which is readable in both.
 */
export function contrastingFillAt(engine: EngineInstance, pagePoint: Vector, ignoredLayer?: Layer): Paint[] {
  const page = engine.shownPage
  const stored = page?.get('backgroundColor') ?? DEFAULT_STORED_PAGE_COLOR
  let ground: Color | undefined
  for (const layer of page ? pageSceneOf(engine, page).layersAtPoint(pagePoint.x, pagePoint.y, 0) : []) {
    if (layer !== ignoredLayer) ground = withAncestors(layer).map(backgroundColorOf).find(Boolean)
    if (ground) break
  }
  const themed = !ground && engine.theme === 'DARK' && isDefaultPageColor(stored)
  const tone = themed ? GREY : isBright(ground ?? stored) ? BLACK : WHITE
  return [{ type: 'SOLID', color: { r: tone, g: tone, b: tone, a: 1 }, opacity: 1, visible: true }]
}

/** Returns the background colour of a layer, if it has one. Images and gradients count as light. */
function backgroundColorOf(layer: Layer): Color | undefined {
  if (isText(layer.get('type'))) return undefined
  const paint = layer
    .get('fillPaints')
    .findLast(({ visible, opacity = 1 }) => visible !== false && opacity > 0.5)
  return paint && ((paint.type === 'SOLID' && paint.color) || DEFAULT_STORED_PAGE_COLOR)
}

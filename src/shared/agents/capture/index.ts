import { type Point, rotation, transformPoint } from '../../geometry/matrix.ts'
import { type FlexLayout, inferAutoLayout } from './auto-layout.ts'
import { areAllZero, type CaptureBox, isImageBox, type Sides } from './box.ts'
import { parseCssLinearGradients } from './gradients.ts'
import { collapseTextWrappers, simplifyBoxTree, toPlainLayerName } from './simplify.ts'
import {
  convertTextBox,
  type LayerSpec,
  resolveCssFontFamily,
  roundToHundredths,
  shadowEffects,
} from './text-spec.ts'

export type { CaptureBox } from './box.ts'

export interface Rect {
  x: number
  y: number
  w: number
  h: number
}
export interface CaptureOptions {
  name: string
  /**
   * Captures an area of the page, or only the image with the number `pic`, as base64. Returns null if there is nothing
   * to capture.
   */
  crop?(rect: Rect, pic?: number): Promise<string | null>
  mostPictures: number
}
export interface WebDesign {
  /** The layers, as an argument for the `create_nodes` tool. */
  spec: LayerSpec
  layers: number
  pictures: number
  /** Number of images that weren't captured. Their layers are empty. */
  skipped: number
  fonts: string[]
}

const MOST_ROOT_NAME = 120
const NAMES: Readonly<Record<string, string>> = {
  a: 'Link',
  button: 'Button',
  footer: 'Footer',
  form: 'Form',
  header: 'Header',
  html: 'Page',
  img: 'Picture',
  input: 'Field',
  li: 'Item',
  main: 'Main',
  nav: 'Navigation',
  ol: 'List',
  section: 'Section',
  svg: 'Icon',
  ul: 'List',
}

/** Position of a box's parent on the page, and its auto layout, if any. */
interface ParentBox {
  x: number
  y: number
  layout: FlexLayout | null
}

/**
 * Converts a part of a web page to layers. Texts stay editable, and rows and columns get auto layout where that
 * reproduces the page.
 */
export async function convertCaptureToLayers(
  rootBox: CaptureBox,
  options: CaptureOptions,
): Promise<WebDesign> {
  const fonts = new Set<string>()
  const font = (list?: string) => {
    const family = resolveCssFontFamily(list)
    fonts.add(family)
    return family
  }
  const sources = new Map<LayerSpec, CaptureBox>()
  const root = collapseTextWrappers(simplifyBoxTree(rootBox))
  const spec = convertBoxToLayer(root, { x: root.x, y: root.y, layout: null }, font, sources)
  let [pictures, skipped] = [0, 0]
  for (const [made, node] of sources) {
    const isShown = isImageBox(node) || node.pic !== undefined || node.bgi?.includes('url(')
    if (!isShown || Math.min(node.w, node.h) < 1) continue
    if (!options.crop || pictures >= options.mostPictures) {
      skipped++
      continue
    }
    const data = await options.crop({ x: node.x, y: node.y, w: node.w, h: node.h }, node.pic)
    if (data === null) continue
    made.image = { data, scaleMode: 'FILL' }
    pictures++
  }
  const { x: _, y: __, rotation: ___, ...placed } = spec
  const name = options.name.trim().slice(0, MOST_ROOT_NAME) || 'Web page'
  return { spec: { ...placed, name }, layers: sources.size, pictures, skipped, fonts: [...fonts] }
}

/**
 * Converts a box and its children to a layer. `boxByLayer` receives the box of each layer, parents before their
 * children.
 */
function convertBoxToLayer(
  box: CaptureBox,
  parent: ParentBox,
  resolveFont: typeof resolveCssFontFamily,
  boxByLayer: Map<LayerSpec, CaptureBox>,
): LayerSpec {
  const index = parent.layout?.flow.indexOf(box) ?? -1
  const isRow = parent.layout?.mode === 'HORIZONTAL'
  const isPlaced = index < 0
  const corner = topLeftAfterRotation(box)
  const at = isPlaced
    ? {
        x: roundToHundredths(corner.x - parent.x),
        y: roundToHundredths(corner.y - parent.y),
        ...(box.turn && { rotation: roundToHundredths(-box.turn.by) }),
        ...(parent.layout && { layoutPositioning: 'ABSOLUTE' }),
      }
    : {}
  const grows = !isPlaced && parent.layout!.grows[index]!
  const fills = !isPlaced && parent.layout!.fill[index]!
  const [fillsWidth, fillsHeight] = isRow ? [grows, fills] : [fills, grows]
  if (box.kind === 'text') {
    const spec = convertTextBox(box, { at, fillsWidth, fillsHeight }, resolveFont)
    boxByLayer.set(spec, box)
    return spec
  }

  const children = isImageBox(box) ? [] : (box.children ?? [])
  const layout = children.length > 0 ? inferAutoLayout(box) : null
  const isAcross = layout?.mode === 'VERTICAL'
  // a frame can't adapt its size to children that themselves fill the frame
  const sides = layout?.flow.map((child) => (isAcross ? child.w : child.h)) ?? []
  const hugC = layout?.hugC && sides.some((side, i) => !layout.fill[i] && side > Math.max(...sides) - 1)
  const [hugsWidth, hugsHeight] = isAcross ? [hugC, layout.hugP] : [layout?.hugP, hugC]
  const sizing = (isFilling: boolean, hugs = false) => (isFilling ? 'FILL' : hugs ? 'HUG' : 'FIXED')
  const [across, down] = [sizing(fillsWidth, hugsWidth), sizing(fillsHeight, hugsHeight)]
  const spec: LayerSpec = {
    type: children.length > 0 || box.clip ? 'FRAME' : 'RECTANGLE',
    name: layerNameOf(box),
    ...at,
    ...(layout && {
      layoutMode: layout.mode,
      padding: layout.pad.map(roundToHundredths),
      itemSpacing: roundToHundredths(layout.gap),
      primaryAxisAlignItems: layout.pAlign,
      counterAxisAlignItems: layout.cAlign,
    }),
    width: roundToHundredths(box.w),
    height: roundToHundredths(box.h),
    ...(across !== 'FIXED' && { layoutSizingHorizontal: across }),
    ...(down !== 'FIXED' && { layoutSizingVertical: down }),
    ...appearanceOf(box, children.length > 0 || box.clip === true),
  }
  boxByLayer.set(spec, box)
  if (children.length > 0)
    spec.children = children.map((child) =>
      convertBoxToLayer(child, { x: box.x, y: box.y, layout }, resolveFont, boxByLayer),
    )
  return spec
}

/** Returns where the top left corner of a box is after its rotation. */
function topLeftAfterRotation({ x, y, turn }: CaptureBox): Point {
  return turn ? transformPoint(rotation((turn.by * Math.PI) / 180, turn.x, turn.y), x, y) : { x, y }
}

const layerNameOf = ({ cls = [], tag }: CaptureBox): string =>
  NAMES[tag] ?? (cls[0] || toPlainLayerName(tag.replace(/^(?:div|span)$/, '')) || 'Box')

function appearanceOf(box: CaptureBox, isFrame: boolean): Record<string, unknown> {
  const { c = {}, bgi, bs, radius, sh = [], blur = 0, opacity = 1, clip } = box
  const sides = [c.bt, c.br, c.bb, c.bl]
  // a layer has one border colour for all sides, so use the first visible one
  const border = sides.find((color, at) => color && (box.bw?.[at] ?? 0) > 0)
  // a side without a colour has no border; its width is only part of the padding
  const [top, right, bottom, left] = sides.map((color, at) => (color ? (box.bw?.[at] ?? 0) : 0)) as Sides
  const isEven = top === right && right === bottom && bottom === left
  const widest = Math.max(top, right, bottom, left)
  const effects = [
    ...shadowEffects(sh),
    // a layer blur's radius is twice that of the CSS filter
    ...(blur > 0 ? [{ type: 'LAYER_BLUR', radius: blur * 2 }] : []),
  ]
  return {
    fills: [...(c.bg ? [{ type: 'SOLID', color: c.bg }] : []), ...parseCssLinearGradients(bgi, box)],
    ...(border && {
      strokes: [{ type: 'SOLID', color: border }],
      strokeAlign: 'INSIDE',
      ...(bs && { dashPattern: bs === 'dashed' ? [widest * 2, widest] : [widest, widest] }),
      ...(isEven
        ? { strokeWeight: top }
        : {
            strokeTopWeight: top,
            strokeRightWeight: right,
            strokeBottomWeight: bottom,
            strokeLeftWeight: left,
          }),
    }),
    ...(!areAllZero(radius) && {
      cornerRadius: radius!.every((one) => one === radius![0]) ? radius![0] : radius,
    }),
    ...(effects.length > 0 && { effects }),
    ...(opacity < 1 && { opacity: roundToHundredths(opacity) }),
    ...(isFrame && { clipsContent: clip === true }),
  }
}

/*
 * Generates a phone screen as a flat list of layers in which each layer comes after its parent. A
 * recursive walk draws the kind, appearance and place of one layer, pushes it and goes on to its
 * children while the depth allows. A second pass over the finished list lets some layers fill
 * their auto-layout parent. All choices are drawn from the one `Dice` passed along, so adding or
 * moving a draw shifts what the later draws are used for.
 */
import { layer } from '../../engine/fixture.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import { setTrackCount, trackFields, tracksOf } from '../../src/shared/geometry/grid-tracks.ts'
import { isInFlow, sizingChanges } from '../../src/shared/geometry/sizing.ts'
import type { EngineNodeChange, EnginePaint } from '../../src/shared/schema/index.ts'

type Fields = Partial<EngineNodeChange>

const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
const TIES = ['MIN', 'MIN', 'MAX', 'CENTER', 'STRETCH', 'SCALE'] as const
const WORDS = [
  '9 €',
  'Add to basket',
  'Free delivery from 50 €',
  'New\nand good',
  'A tent for three that stands in any wind, with room for boots',
]
const PALETTE = [
  [0.1, 0.1, 0.2],
  [1, 1, 1],
  [0.2, 0.5, 1],
  [0.9, 0.4, 0],
  [0.1, 0.6, 0.3],
  [0.95, 0.93, 0.8],
] as const
const interFont = (style: string) => ({ family: 'Inter', style, postscript: '' })

const randomColor = (d: Dice, a = 1) => {
  const [r, g, b] = d.of(PALETTE)
  return { r, g, b, a }
}

function randomPaint(d: Dice): EnginePaint {
  const opacity = d.is(0.85) ? 1 : d.of([0.2, 0.5])
  if (d.is(0.75)) return { type: 'SOLID', color: randomColor(d), opacity }
  // Turns the gradient about the middle of the unit square: `m02` and `m12` are chosen so that
  // (0.5, 0.5) maps to itself. At 90°, c = 0 and s = 1 give the offsets 0 and 1, so (x, y) maps to
  // (y, 1 - x).
  const turn = (d.of([0, 90, 180, 45]) * Math.PI) / 180
  const [c, s] = [Math.cos(turn), Math.sin(turn)]
  return {
    type: d.of(['GRADIENT_LINEAR', 'GRADIENT_LINEAR', 'GRADIENT_RADIAL', 'GRADIENT_ANGULAR']),
    stops: [0, 1].map((position) => ({ position, color: randomColor(d, d.is(0.8) ? 1 : 0.2) })),
    transform: { m00: c, m01: s, m02: 0.5 - (c + s) / 2, m10: -s, m11: c, m12: 0.5 - (c - s) / 2 },
    opacity,
  }
}

const randomAppearance = (d: Dice): Fields => ({
  fillPaints: d.is(0.1) ? [] : [randomPaint(d)],
  ...(d.is(0.25) && {
    strokePaints: [{ type: 'SOLID', color: randomColor(d) }],
    strokeWeight: d.of([1, 2, 4, 8]),
    strokeAlign: d.of(['INSIDE', 'INSIDE', 'OUTSIDE', 'CENTER']),
  }),
  ...(d.is(0.3) && { cornerRadius: d.of([4, 12, 40]) }),
  ...(d.is(0.1) && { opacity: d.of([0.3, 0.8]) }),
})

function randomText(d: Dice): Fields {
  const characters = d.of(WORDS)
  // Number of leading characters that get style 1. 'New\nand good' gives 3 + 1 = 4, so the line
  // break is styled too. Without a line break the sum is -1 + 1 = 0 and the first space counts:
  // 'Add to basket' gives 3.
  const ends = characters.indexOf('\n') + 1 || characters.indexOf(' ')
  return {
    type: 'TEXT',
    textData: d.is(0.8)
      ? { characters }
      : {
          characters,
          characterStyleIDs: [...characters].map((_, i) => (i < ends ? 1 : 0)),
          styleOverrideTable: [
            { styleID: 1, ...d.of<Fields>([{ fontSize: 24 }, { fontName: interFont('Bold') }]) },
          ],
        },
    fontName: interFont(d.of(['Regular', 'Regular', 'Bold'])),
    fontSize: d.of([12, 14, 16, 24]),
    fillPaints: [{ type: 'SOLID', color: randomColor(d) }],
    textAutoResize: d.of(['WIDTH_AND_HEIGHT', 'WIDTH_AND_HEIGHT', 'HEIGHT', 'NONE']),
    textAlignHorizontal: d.of(['LEFT', 'LEFT', 'CENTER', 'RIGHT']),
    textAlignVertical: d.of(['TOP', 'TOP', 'CENTER', 'BOTTOM']),
    ...(d.is(0.3) && { lineHeight: { value: 150, units: 'PERCENT' } }),
  }
}

const paddingFields = (padding: number): Fields => ({
  stackHorizontalPadding: padding,
  stackPaddingRight: padding,
  stackVerticalPadding: padding,
  stackPaddingBottom: padding,
})

const randomAutoLayout = (d: Dice, stackMode: 'HORIZONTAL' | 'VERTICAL'): Fields => ({
  type: 'FRAME',
  stackMode,
  stackSpacing: d.of([0, 8, 20]),
  ...paddingFields(d.of([0, 8, 16])),
  stackPrimarySizing: d.of(['FIXED', HUG]),
  stackCounterSizing: d.of(['FIXED', HUG]),
  stackPrimaryAlignItems: d.of(['MIN', 'MIN', 'CENTER', 'MAX', 'SPACE_BETWEEN']),
  stackCounterAlignItems: d.of(['MIN', 'CENTER', 'MAX']),
})

function randomGrid(d: Dice): Fields {
  let frame: Fields = { stackMode: 'GRID' }
  for (const [i, axis] of (['columns', 'rows'] as const).entries()) {
    // The count has to be set before the sizings, because `tracksOf` reads the tracks from the
    // fields that `setTrackCount` has just added. The second round starts from the frame that the
    // first one returned.
    frame = { ...frame, ...setTrackCount(frame, axis, d.int(2, 3), 77 + i).frame }
    const sizings = [
      { type: 'FLEX', value: 1 },
      { type: 'FLEX', value: 2 },
      { type: 'FIXED', value: 60 },
      { type: 'HUG', value: 1 },
      { type: 'HUG', value: 1 },
    ] as const
    frame = {
      ...frame,
      ...trackFields(
        axis,
        tracksOf(frame, axis).map((track) => ({ ...track, sizing: d.of(sizings) })),
      ),
    }
  }
  return {
    type: 'FRAME',
    ...frame,
    gridReflowEnabled: true,
    ...(d.is(0.5) && { gridAutoTracks: 'ROWS' }),
    gridColumnGap: d.of([0, 8]),
    gridRowGap: d.of([0, 12]),
    ...paddingFields(d.of([0, 8])),
    stackPrimarySizing: 'FIXED',
    stackCounterSizing: d.of(['FIXED', HUG]),
  }
}

const FRAMES = {
  FRAME: () => ({ type: 'FRAME' }),
  GROUP: () => ({ type: 'FRAME', resizeToFit: true }),
  ROW: (d) => randomAutoLayout(d, 'HORIZONTAL'),
  COLUMN: (d) => randomAutoLayout(d, 'VERTICAL'),
  GRID: randomGrid,
} satisfies Record<string, (d: Dice) => Fields>
type FrameKind = keyof typeof FRAMES
const FRAME_KINDS = Object.keys(FRAMES) as FrameKind[]

/** Returns the layers of a random phone screen: nested frames, groups, auto layout, grids, texts and shapes. */
export function randomPhoneScreen(d: Dice): EngineNodeChange[] {
  const layers: EngineNodeChange[] = []
  // `around` is the kind of the parent. It is null for the screen, which has to be a frame but not
  // a group. Layers at depths 1 to 3 become frames with a chance of one half; layers at depth 4
  // are leaves, which ends the recursion.
  const add = (parent: string, around: FrameKind | null, nth: number, deep: number) => {
    // A layer is pushed before its children are added, so the length of the list yields the unique
    // ids 1:1, 1:2 and so on.
    const guid = `1:${layers.length + 1}`
    const frame =
      !around || (deep < 4 && d.is(0.5))
        ? d.of(FRAME_KINDS.filter((kind) => around || kind !== 'GROUP'))
        : null
    const own: Fields = frame
      ? { ...(frame !== 'GROUP' && randomAppearance(d)), ...FRAMES[frame](d) }
      : d.is(0.6)
        ? randomText(d)
        : { ...randomAppearance(d), ...(d.is(0.3) && { type: 'ELLIPSE' }) }
    const place = {
      m00: 1,
      m01: 0,
      m02: around ? d.int(0, 200) : 0,
      m10: 0,
      m11: 1,
      m12: around ? d.int(0, 300) : 0,
    }
    // The order of the spreads matters. `own` may bring a hugging size or a reduced opacity, and
    // the fields after it reset both for the screen. Only children of rows, columns and grids can
    // get `ABSOLUTE`.
    layers.push(
      layer(guid, parent, String.fromCharCode(33 + nth), {
        name: `${frame ?? own.type ?? 'SHAPE'} ${guid}`,
        size: !around
          ? SCREEN_SIZE
          : frame
            ? { x: d.int(100, 340), y: d.int(80, 300) }
            : { x: d.int(20, 90), y: d.int(16, 60) },
        transform: place,
        ...own,
        ...(around
          ? { horizontalConstraint: d.of(TIES), verticalConstraint: d.of(TIES) }
          : { stackPrimarySizing: 'FIXED', stackCounterSizing: 'FIXED', opacity: 1 }),
        ...(around &&
          around !== 'FRAME' &&
          around !== 'GROUP' &&
          d.is(0.08) && { stackPositioning: 'ABSOLUTE' }),
      }),
    )
    if (frame) for (let i = 0, count = d.int(1, 4); i < count; i++) add(guid, frame, i, deep + 1)
  }
  add('0:1', null, 0, 0)
  for (const each of layers) randomlyFillParent(d, layers, each)
  return layers
}

/** Size of the screen in px. */
export const SCREEN_SIZE = { x: 400, y: 600 }

/**
 * Lets a layer fill its auto-layout parent on random axes. If the parent hugs its content, it gets a fixed size, as in
 * the design panel.
 */
function randomlyFillParent(d: Dice, layers: readonly EngineNodeChange[], child: EngineNodeChange) {
  // The screen's parent is the page, which isn't in the list, so the screen returns early. So do
  // children of frames and groups without a `stackMode`.
  const home = layers.find(({ guid }) => guid === child.parentIndex!.guid)
  if (!home?.stackMode || child.resizeToFit || !isInFlow(child, home)) return
  for (const axis of ['x', 'y'] as const) {
    if (!d.is(axis === 'x' ? 0.35 : 0.15)) continue
    const { node, parent } = sizingChanges(child, home, axis, 'FILL')
    // Both layers are changed in place, so the second axis and later siblings already see the
    // sizing that this step gave the parent.
    Object.assign(child, node)
    if (parent) Object.assign(home, parent)
  }
}

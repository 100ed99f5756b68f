/*
 * Describes sample designs as nested shapes and turns each list of them into two things: the nodes
 * of a document and a small SVG preview. Seeding creates the folders first, since files refer to
 * their ids, then adds each file with both results and moves its dates into the past. The file
 * keys collected on the way serve the last steps, which add a version, stars, a trashed file and
 * the recently viewed list. Both conversions walk the same tree, and child positions are relative
 * to the parent in each.
 */
import { createDocumentNodes } from '../../shared/document/index.ts'
import {
  composeSessionId,
  encodeMessage,
  FIRST_PAGE_GUID,
  type GUID,
  IDENTITY_MATRIX,
  type NodeChange,
} from '../../shared/schema/index.ts'
import type { StoreInPage } from './store.ts'

/**
 * Channels go from 0 to 1, as in the document's paints. The thumbnail converts them to 0 to 255.
 */
type Rgb = [red: number, green: number, blue: number]

export interface DemoShape {
  kind: 'frame' | 'ellipse' | 'rect'
  name: string
  /** Position relative to the parent, in px. */
  x: number
  y: number
  w: number
  h: number
  /** Red, green and blue, each from 0 to 1. */
  fill: Rgb
  radius?: number
  children?: DemoShape[]
}

/** The characters that position keys consist of, in ascending order. */
const POSITION_CHARACTERS = Array.from({ length: 95 }, (_, i) => String.fromCharCode(32 + i))

/**
 * Returns `keyCount` position keys in ascending order. They are evenly spread, so that other layers can be inserted
 * between them.
 */
export function evenPositionKeys(keyCount: number): string[] {
  let length = 1
  // Finds the shortest length with room for all keys plus one more gap. One character is enough
  // for 94 keys, since 95 < 95 is false, while 95 keys need two.
  while (95 ** length < keyCount + 1) length++
  const space = 95 ** length
  return Array.from({ length: keyCount }, (_, i) => {
    // The space is at least keyCount + 1, so neighbouring values differ by at least 1 and the
    // first isn't 0. Three keys get the values 23, 47 and 71, which become "7", "O" and "g".
    let value = Math.floor(((i + 1) * space) / (keyCount + 1))
    let key = ''
    for (let digit = 0; digit < length; digit++) {
      // Takes the lowest digit first and puts it in front, so the key ends up with its highest
      // digit at the left and string order equals number order.
      key = POSITION_CHARACTERS[value % 95]! + key
      value = Math.floor(value / 95)
    }
    // A space is the digit zero, so trailing ones add nothing to the order: a shorter key still
    // sorts before its extensions. Something remains, because the value is at least 1.
    return key.replace(/ +$/, '')
  })
}

/**
 * The literal types are kept, so that the values fit the node type field, which a plain string
 * wouldn't.
 */
const TYPES = { frame: 'FRAME', ellipse: 'ELLIPSE', rect: 'ROUNDED_RECTANGLE' } as const

/** Returns the nodes of a new document with these shapes on its first page. */
export function createDemoNodes(
  shapes: readonly DemoShape[],
  sessionID = composeSessionId(1, 1),
): NodeChange[] {
  const nodes = createDocumentNodes()
  // One counter runs through all levels of the recursion, so an id isn't given twice within the
  // session. The first shape gets 1.
  let localID = 0
  const add = (children: readonly DemoShape[], parent: GUID) => {
    // Keys order siblings, so each parent's list starts its own sequence.
    const positions = evenPositionKeys(children.length)
    for (const [i, shape] of children.entries()) {
      const guid = { sessionID, localID: ++localID }
      const [r, g, b] = shape.fill
      // A radius of 0 is treated like a missing one: both leave cornerRadius out of the node.
      nodes.push({
        guid,
        phase: 'CREATED',
        type: TYPES[shape.kind],
        name: shape.name,
        parentIndex: { guid: parent, position: positions[i]! },
        visible: true,
        opacity: 1,
        size: { x: shape.w, y: shape.h },
        transform: { ...IDENTITY_MATRIX, m02: shape.x, m12: shape.y },
        fillPaints: [
          { type: 'SOLID', color: { r, g, b, a: 1 }, opacity: 1, visible: true, blendMode: 'NORMAL' },
        ],
        ...(shape.radius ? { cornerRadius: shape.radius } : {}),
      })
      // The parent has been pushed before its children, so a node's parent precedes it in the
      // list.
      add(shape.children ?? [], guid)
    }
  }
  add(shapes, FIRST_PAGE_GUID)
  return nodes
}

/**
 * The smallest margin around the shapes, in px of the finished image.
 */
const PADDING = 28
const PAGE_COLOR = 'rgb(245,245,245)'

/** Draws the shapes as an SVG image. */
export function createDemoThumbnailSvg(shapes: readonly DemoShape[], width = 400, height = 300): Uint8Array {
  // The bounds come from the top-level shapes alone, so children that stick out of their frame
  // don't shrink the drawing. At least one shape is required, since Math.min of nothing is
  // Infinity.
  const left = Math.min(...shapes.map((shape) => shape.x))
  const top = Math.min(...shapes.map((shape) => shape.y))
  const across = Math.max(...shapes.map((shape) => shape.x + shape.w)) - left
  const down = Math.max(...shapes.map((shape) => shape.y + shape.h)) - top
  // The smaller ratio makes both directions fit. The three phone screens of "Mobile app" span 1245
  // by 812 px, so the scale is min(344 / 1245, 244 / 812), about 0.276. The fallback to 1 avoids
  // dividing by zero when the shapes have no extent.
  const scale = Math.min((width - 2 * PADDING) / (across || 1), (height - 2 * PADDING) / (down || 1))
  // Centres the scaled content and cancels the offset of its leftmost shape. The phone screens
  // fill the width up to the padding and are about 224 px high, which leaves about 38 px above and
  // below.
  const originX = (width - across * scale) / 2 - left * scale
  const originY = (height - down * scale) / 2 - top * scale
  const n = (value: number) => value.toFixed(1)
  // dx and dy add up the positions of all ancestors in unscaled px. Scaling happens once, when the
  // final position is calculated.
  const draw = (shape: DemoShape, dx: number, dy: number): string => {
    const x = originX + (dx + shape.x) * scale
    const y = originY + (dy + shape.y) * scale
    const [w, h] = [shape.w * scale, shape.h * scale]
    // Violet, [0.4, 0.28, 0.93], becomes rgb(102,71,237).
    const fill = `fill="rgb(${shape.fill.map((channel) => Math.round(channel * 255)).join(',')})"`
    const own =
      shape.kind === 'ellipse'
        ? `<ellipse cx="${n(x + w / 2)}" cy="${n(y + h / 2)}" rx="${n(w / 2)}" ry="${n(h / 2)}" ${fill}/>`
        : `<rect x="${n(x)}" y="${n(y)}" width="${n(w)}" height="${n(h)}" rx="${n((shape.radius ?? 0) * scale)}" ${fill}/>`
    // SVG paints later elements on top, so children must follow their parent to be visible. They
    // aren't clipped to it.
    return own + (shape.children ?? []).map((child) => draw(child, dx + shape.x, dy + shape.y)).join('')
  }
  const size = `width="${width}" height="${height}" viewBox="0 0 ${width} ${height}"`
  const page = `<rect width="100%" height="100%" fill="${PAGE_COLOR}"/>`
  const body = shapes.map((shape) => draw(shape, 0, 0)).join('')
  // Shape names don't go into the image, just numbers and fixed text, so nothing has to be
  // escaped.
  return new TextEncoder().encode(`<svg xmlns="http://www.w3.org/2000/svg" ${size}>${page}${body}</svg>`)
}

/**
 * Takes the kind first and returns a builder for that kind, which keeps the sample data below
 * compact. Position and size come as one tuple: x, y, width, height.
 */
const shape =
  (kind: DemoShape['kind']) =>
  (
    name: string,
    [x, y, w, h]: [number, number, number, number],
    fill: Rgb,
    rest: { radius?: number; children?: DemoShape[] } = {},
  ): DemoShape => ({ kind, name, x, y, w, h, fill, ...rest })
const frame = shape('frame')
const ellipse = shape('ellipse')
const rect = shape('rect')

const WHITE: Rgb = [1, 1, 1]
const INK: Rgb = [0.1, 0.11, 0.16]
const MIST: Rgb = [0.93, 0.94, 0.97]
const LINE: Rgb = [0.82, 0.84, 0.89]
const VIOLET: Rgb = [0.4, 0.28, 0.93]
const CORAL: Rgb = [1, 0.42, 0.34]
const MINT: Rgb = [0.26, 0.78, 0.6]
const SUN: Rgb = [1, 0.77, 0.26]

/**
 * The position is relative to the surrounding frame. With x at 40, 460 and 880, the 360 px wide
 * cards have gaps of 60 px and end 40 px before the right edge of the 1280 px frame.
 */
const createDemoCard = (name: string, x: number, pictureColor: Rgb) =>
  frame(name, [x, 560, 360, 220], WHITE, {
    radius: 16,
    children: [
      rect('Picture', [16, 16, 328, 110], pictureColor, { radius: 10 }),
      rect('Title', [16, 146, 180, 16], INK, { radius: 8 }),
      rect('Text', [16, 176, 280, 10], LINE, { radius: 5 }),
    ],
  })

/**
 * The rows start at 368, 464 and 560, so the last one ends at 640, above the tab bar at 720.
 * Callers place screens 435 px apart, which leaves 60 px between them.
 */
const createDemoScreen = (name: string, x: number, accentColor: Rgb) =>
  frame(name, [x, 0, 375, 812], WHITE, {
    radius: 40,
    children: [
      rect('Header', [24, 64, 200, 28], INK, { radius: 8 }),
      ellipse('Avatar', [303, 56, 48, 48], accentColor),
      rect('Feature', [24, 136, 327, 200], accentColor, { radius: 24 }),
      ...[0, 1, 2].map((i) => rect(`Row ${i + 1}`, [24, 368 + i * 96, 327, 80], MIST, { radius: 20 })),
      rect('Tab bar', [24, 720, 327, 64], INK, { radius: 32 }),
    ],
  })

/**
 * Each line is 60 px shorter than the one above: 416, 356, 296 and 236 px.
 */
const createDemoWireframe = (name: string, x: number) =>
  frame(name, [x, 0, 480, 640], WHITE, {
    children: [
      rect('Navigation', [0, 0, 480, 56], MIST),
      rect('Picture', [32, 88, 416, 220], LINE),
      ...[0, 1, 2, 3].map((i) => rect(`Line ${i + 1}`, [32, 340 + i * 36, 416 - i * 60, 14], LINE)),
      rect('Button', [32, 520, 160, 48], INK),
    ],
  })

interface DemoFile {
  name: string
  /**
   * Must be the name of a folder that the seeding creates, or null for a file outside of folders.
   */
  folder: string | null
  /** How many days ago the file was created. */
  age: number
  /** How many days ago the file was last edited. */
  edited: number
  shapes: DemoShape[]
}

/**
 * Names have to be unique, because seeding finds the files again by name. Ages may be fractions of
 * a day: 0.02 is about 29 minutes.
 */
const FILES: DemoFile[] = [
  {
    name: 'Landing page',
    folder: null,
    age: 12,
    edited: 0.02,
    shapes: [
      frame('Desktop', [0, 0, 1280, 860], MIST, {
        children: [
          frame('Hero', [40, 40, 1200, 460], VIOLET, {
            radius: 24,
            children: [
              rect('Heading', [64, 96, 520, 48], WHITE, { radius: 10 }),
              rect('Subheading', [64, 168, 420, 20], [0.78, 0.74, 1], { radius: 8 }),
              rect('Button', [64, 240, 200, 60], SUN, { radius: 30 }),
              ellipse('Sun', [760, 60, 340, 340], CORAL),
            ],
          }),
          createDemoCard('Card 1', 40, MINT),
          createDemoCard('Card 2', 460, SUN),
          createDemoCard('Card 3', 880, CORAL),
        ],
      }),
    ],
  },
  {
    name: 'Mobile app',
    folder: 'Client work',
    age: 30,
    edited: 1,
    shapes: [
      createDemoScreen('Home', 0, VIOLET),
      createDemoScreen('Profile', 435, MINT),
      createDemoScreen('Search', 870, CORAL),
    ],
  },
  {
    name: 'Logo explorations',
    folder: 'Personal',
    age: 45,
    edited: 3,
    shapes: [
      ellipse('Mark 1', [0, 0, 200, 200], VIOLET),
      ellipse('Mark 1 inner', [50, 50, 100, 100], WHITE),
      rect('Mark 2', [260, 0, 200, 200], CORAL, { radius: 56 }),
      ellipse('Mark 2 inner', [310, 50, 100, 100], SUN),
      rect('Mark 3', [520, 0, 92, 200], MINT, { radius: 46 }),
      rect('Mark 3 side', [628, 0, 92, 200], INK, { radius: 46 }),
    ],
  },
  {
    name: 'Old poster',
    folder: 'Archive',
    age: 200,
    edited: 150,
    shapes: [
      frame('Poster', [0, 0, 594, 841], SUN, {
        children: [
          ellipse('Moon', [147, 120, 300, 300], CORAL),
          rect('Title', [60, 540, 474, 72], INK),
          rect('Date', [60, 640, 260, 28], INK),
          rect('Place', [60, 690, 320, 28], INK),
        ],
      }),
    ],
  },
  {
    name: 'Wireframes',
    folder: null,
    age: 8,
    edited: 6,
    shapes: [
      createDemoWireframe('Start', 0),
      createDemoWireframe('Article', 540),
      createDemoWireframe('Contact', 1080),
    ],
  },
  {
    name: 'Scratch',
    folder: null,
    age: 2,
    edited: 2,
    shapes: [
      rect('Rectangle', [0, 0, 240, 160], MINT, { radius: 12 }),
      ellipse('Ellipse', [180, 90, 180, 180], VIOLET),
    ],
  },
]

const DAY = 86_400_000

/** Fills a new workspace with sample folders and files, one of them in Trash. */
export async function seedDemoWorkspace(store: StoreInPage): Promise<void> {
  const { workspace } = store.api()
  // Read once, so that all dates of the workspace are relative to the same moment.
  const now = store.ws.clock.now()
  const work = await workspace.createFolder({ name: 'Client work', color: 'blue' })
  const archive = await workspace.createFolder({ name: 'Archive', parentId: work.id, color: 'gray' })
  const personal = await workspace.createFolder({ name: 'Personal', color: 'green' })
  const folders = new Map([work, archive, personal].map((folder) => [folder.name, folder.id]))

  const keys = new Map<string, string>()
  for (const { name, folder, age, edited, shapes } of FILES) {
    const { fileKey } = await store.addFile({
      name,
      folderId: folder && folders.get(folder)!,
      snapshot: encodeMessage({
        type: 'NODE_CHANGES',
        sessionID: 0,
        ackID: 0,
        nodeChanges: createDemoNodes(shapes),
        blobs: [],
      }),
      nextLocal: 2,
      thumbnail: { bytes: createDemoThumbnailSvg(shapes), mime: 'image/svg+xml' },
      thumbSize: { width: 400, height: 300 },
    })
    keys.set(name, fileKey)
    // The dates are set in a second step, after addFile has returned the key that the patch needs.
    const times = { createdAt: now - age * DAY, updatedAt: now - edited * DAY }
    await store.ws.queue.run(() => store.ws.patchFile(fileKey, times, { silent: true }))
  }

  const landing = keys.get('Landing page')!
  await store.documents.addVersion(landing, {
    kind: 'named',
    title: 'First draft',
    description: 'Hero, button and three cards',
  })
  await workspace.setStarred({ fileKey: landing }, true)
  await workspace.setStarred({ folderId: work.id }, true)
  await workspace.trash({ files: [keys.get('Scratch')!] })
  // The numbers are days again, so the first entry means ten minutes ago. "Scratch" is left out,
  // as it was just moved to Trash.
  const viewed: [string, number][] = [
    ['Landing page', 10 / (24 * 60)],
    ['Mobile app', 1],
    ['Logo explorations', 3],
    ['Wireframes', 6],
  ]
  const recents = viewed.map(([name, days]) => ({ fileKey: keys.get(name)!, viewedAt: now - days * DAY }))
  const viewedAt = Object.fromEntries(recents.map((entry) => [entry.fileKey, entry.viewedAt]))
  // Saves the same times twice, as a list with the latest view first and as a lookup by file key.
  await store.ws.queue.run(() => store.ws.savePrefs({ recents, viewedAt }))
}

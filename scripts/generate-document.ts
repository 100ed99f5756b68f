// Generates the document for benchmarks and stress tests: screens of an invented application, as designers draw them.
// Doesn't need Node.js, so that pages can use it too.
import { encodeNetwork } from '../src/shared/look/network.ts'
import {
  type Color,
  type Effect,
  type GUID,
  IDENTITY_MATRIX,
  keyAfter,
  type Matrix,
  type Message,
  type NodeChange,
  type NodeType,
  type Paint,
  type TextData,
} from '../src/shared/schema/index.ts'

/**
 * Layers are split over the pages by rounded running totals, so their sum stays exact: 10 layers
 * on 3 pages end at 3, 7 and 10.
 */
export interface DocumentOptions {
  /** Number of layers, not counting pages. */
  layers?: number
  /** The same seed always gives the same document. */
  seed?: number
  pages?: number
}

/**
 * Session of the layers and of every page but the first. The document, the internal page and the
 * first page use session 0, so their IDs can't clash with these.
 */
const SESSION = 2 ** 20 + 1
const SCREEN = { x: 390, y: 844 }
/**
 * Space between neighbouring screens in both directions: columns start every 500 pixels, rows
 * every 954.
 */
const GAP = 110
/**
 * The first 12 words also name the main components. Adding or removing words changes what every
 * seed produces.
 */
const WORDS =
  'plan trip north light coffee river paper cloud garden stone music window travel friend open early market blue small train winter harbour letter number quiet field morning second road island'.split(
    ' ',
  )
/**
 * Code below picks some colours by index, so the order matters: 0 and 8 are for text, 1 is the
 * screen's background, 2 to 6 are for buttons and 7 is for borders and lines.
 */
const COLORS = [
  '#1F2937',
  '#F9FAFB',
  '#3B27D9',
  '#0C8CE9',
  '#14C46A',
  '#F5A524',
  '#FF4F7B',
  '#E5E7EB',
  '#6B7280',
].map(parseColor)

/** Generates a document with many kinds of layers: frames, texts, vectors, components and instances. */
export function generateDocument({ layers = 50_000, seed = 1, pages = 1 }: DocumentOptions = {}): Message {
  const drawing = new DocumentGenerator(seed)
  drawing.addRoot()
  // Each entry is the total number of layers that must exist once that page is finished, not the
  // page's own share.
  const ends = Array.from({ length: pages }, (_, i) => Math.round((layers * (i + 1)) / pages))
  for (const [i, end] of ends.entries()) {
    const page = drawing.addPage(i)
    // Only the first page gets main components. They must exist before the screens, because
    // toolbars on all pages place instances of them.
    if (i === 0) drawing.addComponents(page, end)
    // Every call adds at least the screen's frame, so the loop ends, and `addScreen` stops exactly
    // at `end`.
    for (let screen = 0; drawing.layers < end; screen++) drawing.addScreen(page, screen, end)
  }
  return {
    type: 'NODE_CHANGES',
    sessionID: 0,
    ackID: 0,
    nodeChanges: drawing.nodes,
    blobs: drawing.blobs.map((bytes) => ({ bytes })),
  }
}

/** A parent for new layers. `last` is the position key of its last child. */
interface Parent {
  guid: GUID
  /**
   * An empty string means that there are no children yet. `addLayer` updates this in place, so
   * siblings must be added through the same object; a copy would hand out the same keys again.
   */
  last: string
}

interface Component {
  guid: GUID
  size: { x: number; y: number }
  /**
   * The text layer inside the component, which instances name when they replace the text.
   */
  label: GUID
}

/**
 * Collects the nodes and blobs of one document. A parent is added before its children. All methods
 * draw from one sequence of random numbers, so an additional, missing or reordered draw changes
 * everything generated after it.
 */
class DocumentGenerator {
  readonly nodes: NodeChange[] = []
  /**
   * Encoded vector shapes. Icons refer to them by index, so entries must not be moved or removed.
   */
  readonly blobs: Uint8Array[] = []
  /**
   * Counts layers without pages, and also serves as the local ID of the newest layer.
   */
  layers = 0
  private mains: Component[] = []
  private readonly random: () => number

  constructor(seed: number) {
    this.random = createSeededRandom(seed)
  }

  /**
   * Adds the document as 0:0 and a hidden internal page as 0:2, leaving 0:1 to the first page. The
   * position "~" sorts behind those of the other pages.
   */
  addRoot() {
    this.nodes.push(
      createdNode({ guid: guid(0, 0), type: 'DOCUMENT', name: 'Document', documentColorProfile: 'SRGB' }),
      createdNode({
        guid: guid(0, 2),
        type: 'CANVAS',
        name: 'Internal Only Canvas',
        parentIndex: { guid: guid(0, 0), position: '~' },
        internalOnly: true,
        visible: false,
      }),
    )
  }

  addPage(index: number): Parent {
    // Later pages share a session with the layers. Their numbers start above 4,000,000, so a
    // document with several pages must not have more layers than that.
    const id = index === 0 ? guid(0, 1) : guid(SESSION, 4_000_000 + index)
    this.nodes.push(
      createdNode({
        guid: id,
        type: 'CANVAS',
        name: `Page ${index + 1}`,
        parentIndex: { guid: guid(0, 0), position: index === 0 ? '!' : `"${pageKey(index)}` },
        backgroundColor: parseColor('#F5F5F5'),
        backgroundOpacity: 1,
        backgroundEnabled: true,
      }),
    )
    return { guid: id, last: '' }
  }

  /** Adds main components in a column to the left of the screens. */
  addComponents(page: Parent, maxLayers: number) {
    // A component takes three layers: the symbol, its icon and its label. The check asks for room
    // for four, so the limit is never passed: with a limit of 10, three components use 9 layers.
    for (let i = 0; i < 12 && this.layers + 4 <= maxLayers; i++) {
      const size = { x: 96 + i * 16, y: i % 3 === 0 ? 32 : 44 }
      const main = this.addLayer(page, 'SYMBOL', `Button/${WORDS[i]}`, translation(-400, i * 80), size, {
        fillPaints: [solid(COLORS[2 + (i % 5)])],
        strokePaints: [],
        cornerRadius: 8,
        stackMode: 'HORIZONTAL',
        stackSpacing: 8,
        stackHorizontalPadding: 16,
        stackPaddingRight: 16,
        stackPrimarySizing: 'FIXED',
        stackCounterAlignItems: 'CENTER',
        stackPrimaryAlignItems: 'CENTER',
      })
      this.addIcon(main, translation(16, (size.y - 16) / 2), 16)
      // The label starts at 40, after 16 of padding, the icon's 16 and 8 of spacing. Taking 56 off
      // the width leaves 16 free on the right.
      const label = this.addText(
        main,
        'Label',
        translation(40, (size.y - 16) / 2),
        { x: size.x - 56, y: 16 },
        13,
        WORDS[i],
      )
      this.mains.push({ guid: main.guid, size, label })
    }
  }

  /**
   * Adds one screen to a grid of 40 columns. Index 41 lands in column 1 of row 1, at x 500 and y
   * 954. A complete screen has 41 layers, and fewer are drawn when `maxLayers` is near.
   */
  addScreen(page: Parent, index: number, maxLayers: number) {
    const columns = 40
    const origin = translation(
      (index % columns) * (SCREEN.x + GAP),
      Math.floor(index / columns) * (SCREEN.y + GAP),
    )
    const frame = this.addLayer(page, 'FRAME', `Screen ${index + 1}`, origin, SCREEN, {
      fillPaints: [solid(COLORS[1])],
      frameMaskDisabled: false,
      cornerRadius: 24,
      exportSettings: index % 10 === 0 ? [{ suffix: '', imageType: 'PNG', contentsOnly: true }] : undefined,
    })
    // The steps are functions so that the remaining room can be checked right before each one
    // runs.
    const steps = [() => this.addHeader(frame), () => this.addPicture(frame)]
    // Cards start at 300, 416, 532 and 648. Each is 104 high, which leaves 12 between them and
    // ends the last one at 752, above the toolbar at 772.
    for (let row = 0; row < 4; row++) steps.push(() => this.addCard(frame, 300 + row * 116))
    steps.push(() => this.addToolbar(frame))
    // a step adds up to 12 layers, so the last ones are added one by one to get the exact number
    for (const step of steps) if (this.layers + 12 <= maxLayers) step()
    // With 30 layers left, the frame, header, picture and two cards take 23, and 7 dots fill the
    // rest. If more than 12 are left after the toolbar, nothing is added here and the caller
    // starts another screen.
    while (this.layers < maxLayers && maxLayers - this.layers <= 12) this.addDot(frame)
  }

  private addHeader(frame: Parent) {
    const bar = this.addLayer(
      frame,
      'FRAME',
      'Header',
      translation(0, 0),
      { x: 390, y: 96 },
      {
        ...autoLayout('HORIZONTAL', 12, 20),
        fillPaints: [gradient(this.pickRandom(COLORS), this.pickRandom(COLORS))],
        effects: [shadow(4)],
      },
    )
    this.addIcon(bar, translation(20, 36), 24)
    this.addText(bar, 'Title', translation(56, 32), { x: 220, y: 32 }, 24, this.randomWords(2))
    this.addLayer(
      bar,
      'ELLIPSE',
      'Avatar',
      translation(334, 30),
      { x: 36, y: 36 },
      {
        fillPaints: [this.image()],
        strokePaints: [solid(COLORS[1])],
        strokeWeight: 2,
        strokeAlign: 'OUTSIDE',
      },
    )
  }

  private addPicture(frame: Parent) {
    this.addLayer(
      frame,
      'ROUNDED_RECTANGLE',
      'Picture',
      translation(20, 116),
      { x: 350, y: 164 },
      {
        fillPaints: [this.image(), { ...solid(COLORS[0]), opacity: 0.2, blendMode: 'MULTIPLY' }],
        cornerRadius: 16,
      },
    )
    // The badge is turned by 0.12 radians, about 7 degrees, so that the document also has rotated
    // layers with children.
    const badge = this.addLayer(
      frame,
      'FRAME',
      'Badge',
      rotatedAt(300, 130, 0.12),
      { x: 56, y: 24 },
      {
        resizeToFit: true,
        frameMaskDisabled: true,
      },
    )
    this.addLayer(
      badge,
      'STAR',
      'Star',
      translation(0, 0),
      { x: 24, y: 24 },
      {
        fillPaints: [solid(COLORS[5])],
        count: 5,
        starInnerScale: 0.382,
      },
    )
    // Gives ratings from 3.0 to 5.0. The upper end is reached by rounding, since the random number
    // stays below 1.
    this.addText(
      badge,
      'Rating',
      translation(28, 4),
      { x: 28, y: 16 },
      13,
      (3 + this.random() * 2).toFixed(1),
    )
  }

  /**
   * Adds seven layers: the card, a row with icon, heading and dot, the body text, and a bar or
   * line at the bottom. About half of the cards have two shadows.
   */
  private addCard(frame: Parent, y: number) {
    const card = this.addLayer(
      frame,
      'FRAME',
      'Card',
      translation(20, y),
      { x: 350, y: 104 },
      {
        ...autoLayout('VERTICAL', 8, 16),
        fillPaints: [solid({ r: 1, g: 1, b: 1, a: 1 })],
        strokePaints: [solid(COLORS[7])],
        strokeWeight: 1,
        strokeAlign: 'INSIDE',
        cornerRadius: 12,
        effects: this.random() < 0.5 ? [shadow(12), shadow(2)] : undefined,
      },
    )
    const row = this.addLayer(
      card,
      'FRAME',
      'Row',
      translation(16, 16),
      { x: 318, y: 24 },
      {
        ...autoLayout('HORIZONTAL', 8, 0),
        stackChildAlignSelf: 'STRETCH',
      },
    )
    this.addIcon(row, translation(0, 0), 24)
    this.addText(row, 'Heading', translation(32, 2), { x: 200, y: 20 }, 16, this.randomWords(3))
    this.addLayer(
      row,
      'ELLIPSE',
      'Dot',
      translation(240, 8),
      { x: 8, y: 8 },
      { fillPaints: [solid(this.pickRandom(COLORS))] },
    )
    this.addText(card, 'Body', translation(16, 48), { x: 318, y: 32 }, 13, this.randomWords(14))
    // About three in ten cards end in a filled bar 4 pixels high. The others get a line, which has
    // no height and is therefore painted by its stroke instead of a fill.
    const fresh = this.random() < 0.3
    this.addLayer(
      card,
      fresh ? 'RECTANGLE' : 'LINE',
      fresh ? 'Progress' : 'Line',
      translation(16, 88),
      { x: 318, y: fresh ? 4 : 0 },
      {
        [fresh ? 'fillPaints' : 'strokePaints']: [solid(COLORS[7])],
        strokeWeight: 1,
      },
    )
  }

  private addToolbar(frame: Parent) {
    const bar = this.addLayer(
      frame,
      'FRAME',
      'Toolbar',
      translation(0, 772),
      { x: 390, y: 72 },
      {
        ...autoLayout('HORIZONTAL', 12, 16),
        fillPaints: [{ ...solid(COLORS[1]), opacity: 0.8 }],
        effects: [{ type: 'BACKGROUND_BLUR', radius: 20, visible: true }],
      },
    )
    // `x` moves on by the width of the chosen component plus 12, because the components differ in
    // width.
    for (let i = 0, x = 16; i < 3; i++) {
      const main = this.pickRandom(this.mains)
      // An empty list makes `pickRandom` return undefined, and a single dot then replaces the
      // remaining buttons.
      if (!main) return this.addDot(bar)
      // Replaces the text of the component's label within one instance. About 60 % of the
      // instances use it, and the others keep the component's own text.
      const renamed: NodeChange = {
        guidPath: { guids: [main.label] },
        textData: { characters: this.randomWords(1) },
      }
      this.addLayer(bar, 'INSTANCE', 'Button', translation(x, 14), main.size, {
        symbolData: {
          symbolID: main.guid,
          symbolOverrides: this.random() < 0.6 ? [renamed] : [],
          uniformScaleFactor: 1,
        },
      })
      x += main.size.x + 12
    }
  }

  /**
   * Adds exactly one layer, which makes it suitable for filling up to an exact count. In a
   * screen's frame, the ranges keep the dot within the edges.
   */
  private addDot(parent: Parent) {
    const place = translation(Math.round(this.random() * 340), Math.round(this.random() * 800))
    this.addLayer(
      parent,
      'ELLIPSE',
      'Dot',
      place,
      { x: 8, y: 8 },
      { fillPaints: [solid(this.pickRandom(COLORS))] },
    )
  }

  /**
   * Font sizes above 14 count as headings, with a darker colour, heavier font and relative line
   * height. The returned ID lets `addComponents` remember its label.
   */
  private addText(
    parent: Parent,
    name: string,
    place: Matrix,
    size: { x: number; y: number },
    fontSize: number,
    characters: string,
  ): GUID {
    const textData: TextData = { characters }
    // Only the 14 words of a card's body are longer than 40 characters; titles and headings stay
    // shorter. A quarter of the bodies get a bold first word.
    if (characters.length > 40 && this.random() < 0.25) {
      const bold = characters.indexOf(' ')
      // One entry for each character of the first word, so "Coffee river" would give six. The 1
      // refers to the entry with `styleID` 1 in the table below.
      textData.characterStyleIDs = Array.from({ length: bold }, () => 1)
      textData.styleOverrideTable = [{ styleID: 1, fontName: font('Bold'), fillPaints: [solid(COLORS[0])] }]
    }
    return this.addLayer(parent, 'TEXT', name, place, size, {
      fillPaints: [solid(fontSize > 14 ? COLORS[0] : COLORS[8])],
      textData,
      fontName: font(fontSize > 14 ? 'Semi Bold' : 'Regular'),
      fontSize,
      lineHeight: { value: fontSize > 14 ? 120 : 16, units: fontSize > 14 ? 'PERCENT' : 'PIXELS' },
      textAutoResize: 'NONE',
      textAlignVertical: 'CENTER',
      autoRename: false,
    }).guid
  }

  private addIcon(parent: Parent, place: Matrix, size: number) {
    // most icons use one of 60 shapes, others get a new shape
    const fresh = this.blobs.length < 60 || this.random() < 0.2
    if (fresh) this.blobs.push(this.randomShape(size))
    // A new shape was just pushed, so it is the last blob. Otherwise one of the first 60 is
    // reused; shapes after those belong to a single icon.
    const vectorNetworkBlob = fresh ? this.blobs.length - 1 : Math.floor(this.random() * 60)
    this.addLayer(
      parent,
      'VECTOR',
      'Icon',
      place,
      { x: size, y: size },
      {
        strokePaints: [solid(COLORS[0])],
        fillPaints: [solid(this.pickRandom(COLORS))],
        strokeWeight: 1.5,
        strokeCap: 'ROUND',
        strokeJoin: 'ROUND',
        vectorData: { vectorNetworkBlob, normalizedSize: { x: size, y: size } },
      },
    )
  }

  /** Returns a closed vector shape of curves and straight lines around the centre. */
  private randomShape(size: number): Uint8Array {
    // Gives 4 to 12 corners. They lie between a quarter and half of the size away from the centre,
    // so they stay within the icon's box.
    const corners = 4 + Math.floor(this.random() * 9)
    const vertices = Array.from({ length: corners }, (_, i) => {
      const angle = (i / corners) * Math.PI * 2
      const reach = size * (0.25 + this.random() * 0.25)
      return { x: size / 2 + Math.cos(angle) * reach, y: size / 2 + Math.sin(angle) * reach, style: 0 }
    })
    // Half of the offsets are 0, the others lie within 15 % of the size in either direction. A
    // segment whose four offsets are all 0 is straight.
    const bend = () => (this.random() < 0.5 ? 0 : (this.random() - 0.5) * size * 0.3)
    const segments = vertices.map((_, a) => {
      // The remainder connects the last corner to the first, which closes the outline that the
      // region below fills.
      const [ax, ay, bx, by] = [bend(), bend(), bend(), bend()]
      return { a, b: (a + 1) % corners, ax, ay, bx, by, style: 0 }
    })
    return encodeNetwork({
      vertices,
      segments,
      regions: [{ evenOdd: false, style: 0, loops: [segments.map((_, i) => i)] }],
    })
  }

  /**
   * Every layer except pages is created here. This keeps the count, the IDs and the order among
   * siblings in step.
   */
  private addLayer(
    parent: Parent,
    type: NodeType,
    name: string,
    transform: Matrix,
    size: { x: number; y: number },
    fields: NodeChange,
  ): Parent {
    this.layers++
    // Must happen before the node is built, which takes its position from `parent.last`.
    parent.last = keyAfter(parent.last)
    const node = createdNode({
      guid: guid(SESSION, this.layers),
      type,
      name: name === 'Icon' ? `Vector ${this.layers}` : name,
      parentIndex: { guid: parent.guid, position: parent.last },
      transform,
      size,
    })
    for (const [key, value] of Object.entries(fields)) {
      // Callers pass undefined for options that don't apply. Skipping those leaves the field out
      // of the node entirely.
      if (value !== undefined) (node as Record<string, unknown>)[key] = value
    }
    this.nodes.push(node)
    return { guid: node.guid!, last: '' }
  }

  private pickRandom<T>(from: readonly T[]): T {
    return from[Math.floor(this.random() * from.length)]
  }

  /**
   * `count` must be at least 1, because an empty text has no first letter to capitalise.
   */
  private randomWords(count: number): string {
    const text = Array.from({ length: count }, () => this.pickRandom(WORDS)).join(' ')
    return text[0].toUpperCase() + text.slice(1)
  }

  private image(): Paint {
    // Storing in bytes drops the fractions, which gives whole numbers from 0 to 255.
    const hash = Uint8Array.from({ length: 20 }, () => this.random() * 256)
    return {
      type: 'IMAGE',
      image: { hash, name: this.pickRandom(WORDS) },
      imageScaleMode: 'FILL',
      originalImageWidth: 1600,
      originalImageHeight: 1200,
      opacity: 1,
      visible: true,
      blendMode: 'NORMAL',
    }
  }
}

/**
 * The node is spread last, so its own fields win over the default phase.
 */
const createdNode = (node: NodeChange): NodeChange => ({ guid: node.guid, phase: 'CREATED', ...node })
const guid = (sessionID: number, localID: number): GUID => ({ sessionID, localID })
const translation = (x: number, y: number): Matrix => ({ ...IDENTITY_MATRIX, m02: x, m12: y })
/**
 * Writes the index as two characters in base 90, starting at "!", so that keys sort in page order:
 * index 1 gives `!"` and index 90 gives `"!`.
 */
const pageKey = (index: number) => String.fromCharCode(33 + Math.floor(index / 90), 33 + (index % 90))
const font = (style: string) => ({ family: 'Inter', style, postscript: '' })

/**
 * The layer's top left corner lands on `x` and `y`. As y points down, a positive angle turns it
 * clockwise.
 */
function rotatedAt(x: number, y: number, angle: number): Matrix {
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  return { m00: cos, m01: -sin, m02: x, m10: sin, m11: cos, m12: y }
}

const autoLayout = (
  stackMode: 'HORIZONTAL' | 'VERTICAL',
  stackSpacing: number,
  padding: number,
): NodeChange => ({
  stackMode,
  stackSpacing,
  stackHorizontalPadding: padding,
  stackVerticalPadding: padding,
  stackPaddingRight: padding,
  stackPaddingBottom: padding,
  stackPrimarySizing: 'FIXED',
  stackCounterSizing: 'FIXED',
  stackCounterAlignItems: stackMode === 'HORIZONTAL' ? 'CENTER' : 'MIN',
})

const solid = (color: Color): Paint => ({
  type: 'SOLID',
  color,
  opacity: 1,
  visible: true,
  blendMode: 'NORMAL',
})

const gradient = (from: Color, to: Color): Paint => ({
  type: 'GRADIENT_LINEAR',
  opacity: 1,
  visible: true,
  blendMode: 'NORMAL',
  stops: [
    { color: from, position: 0 },
    { color: to, position: 1 },
  ],
  transform: { m00: 0.5, m01: 0.5, m02: 0, m10: -0.5, m11: 0.5, m12: 0.5 },
})

const shadow = (radius: number): Effect => ({
  type: 'DROP_SHADOW',
  color: { r: 0, g: 0, b: 0, a: 0.1 },
  offset: { x: 0, y: radius / 2 },
  radius,
  spread: 0,
  visible: true,
  blendMode: 'NORMAL',
  showShadowBehindNode: false,
})

/**
 * Expects "#" and six hexadecimal digits: "F5" becomes 245 / 255, about 0.96, rounded to 32-bit
 * precision. `COLORS` calls this while the module loads, which works only because a function
 * declaration is available before its line.
 */
function parseColor(hex: string): Color {
  const channel = (i: number) => Math.fround(Number.parseInt(hex.slice(i, i + 2), 16) / 255)
  return { r: channel(1), g: channel(3), b: channel(5), a: 1 }
}

/**
 * Returns a generator of pseudo-random numbers between 0 and 1. The same seed gives the same numbers on every device.
 */
function createSeededRandom(seed: number): () => number {
  // Keeps 32 bits without a sign, so seeds that differ by a multiple of 2 ** 32 give the same
  // numbers.
  let state = seed >>> 0
  return () => {
    state = (state + 0x6d2b79f5) >>> 0
    // `Math.imul` keeps the exact low 32 bits, which an ordinary product of large numbers would
    // lose to rounding.
    let t = Math.imul(state ^ (state >>> 15), state | 1)
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61)
    // Removing the sign and dividing by 2 ** 32 gives results from 0 up to but not including 1, so
    // an index made by multiplying and rounding down stays within its list.
    return ((t ^ (t >>> 14)) >>> 0) / 4294967296
  }
}

/*
 * Builds the sample document for tests of components, and provides helpers that turn a refused
 * command or a missing layer into an error. `createTestCards` makes everything through calls of
 * the engine, from the icons to the button, its variants and the cards that contain it. Each part
 * needs the ids of those before it, so the order of its steps matters.
 */
import type { CommandName, EngineCalls, NodeRecord } from '../engine.ts'
import type { TestEngine } from '../fixture.ts'

export interface CardsScene {
  star: string
  dot: string
  /** The component set "Button", with two sizes in three colours. */
  set: string
  /**
   * The keys consist of size and tone, such as "Small Blue".
   */
  variants: Record<`${'Small' | 'Large'} ${'Blue' | 'Green' | 'Red'}`, string>
  card: string
  /** Five instances of the card component. */
  cards: string[]
}

/**
 * Creates a component set of buttons with one property of each type, a card component that contains a button, and five
 * instances of the card. The function doesn't use anything outside its body, so that it can also be sent to a browser
 * page and run there.
 */
export function createTestCards(engine: EngineCalls): CardsScene {
  // Does the same as `runCommandOrThrow`, which can't be used here because the function must work
  // without anything outside it. The result is the first created layer, so it is useful only for
  // commands that create one.
  const run = (name: CommandName, args: Record<string, unknown>) => {
    const { status, created, error } = engine.runCommand(name, args)
    if (status) throw new Error(`${name}: ${error?.code ?? status}`)
    return created[0]!
  }
  // Splits a number into channels from 0 to 1: 0x0d99ff gives 13/255, 153/255 and 255/255.
  const solid = (rgb: number) => {
    const [r, g, b] = [16, 8, 0].map((shift) => ((rgb >> shift) & 255) / 255)
    return [{ type: 'SOLID' as const, color: { r, g, b, a: 1 }, opacity: 1, visible: true }]
  }
  const at = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
  const padded = (stackMode: 'HORIZONTAL' | 'VERTICAL', x: number, y: number) => ({
    stackMode,
    stackSpacing: 8,
    stackHorizontalPadding: x,
    stackPaddingRight: x,
    stackVerticalPadding: y,
    stackPaddingBottom: y,
    stackPrimarySizing: 'RESIZE_TO_FIT' as const,
  })
  // Shared by all calls of `add`, so that each layer is placed after those added before it. The
  // ten calls get the positions "0" to "9".
  let count = 0
  // `more` is spread last, so it can replace defaults such as the transform.
  const add = (parent: string, type: string, name: string, [x, y]: number[], more: object = {}) => {
    const guid = engine.newGuid()
    const parentIndex = { guid: parent, position: String.fromCharCode(48 + count++) }
    const layer = { guid, phase: 'CREATED', type, name, parentIndex, size: { x, y }, transform: at(0, 0) }
    engine.applyChanges({ nodeChanges: [{ ...layer, ...more }] } as never, 'user')
    return guid
  }
  const text = (parent: string, name: string, characters: string, rgb: number) =>
    add(parent, 'TEXT', name, [40, 17], {
      textData: { characters },
      textAutoResize: 'WIDTH_AND_HEIGHT',
      fontName: { family: 'Inter', style: 'Medium', postscript: '' },
      fontSize: 14,
      fillPaints: solid(rgb),
    })
  const page = engine.pages()[0]!.guid

  const [star, dot] = ['STAR', 'ELLIPSE'].map((type, i) => {
    const frame = add(page, 'FRAME', i ? 'Dot' : 'Star', [16, 16], { transform: at(i * 90, -60) })
    add(frame, type, 'Shape', [16, 16], { fillPaints: solid(0xffffff), count: 5, starInnerScale: 0.5 })
    return run('CREATE_COMPONENT', { refs: [frame] })
  }) as [string, string]

  const button = add(page, 'FRAME', 'Size=Small, Tone=Blue', [160, 32], {
    ...padded('HORIZONTAL', 12, 6),
    stackCounterSizing: 'RESIZE_TO_FIT',
    stackCounterAlignItems: 'CENTER',
    cornerRadius: 8,
    fillPaints: solid(0x0d99ff),
  })
  const label = text(button, 'Label', 'Button', 0xffffff)
  add(button, 'ROUNDED_RECTANGLE', 'Badge', [16, 16], { cornerRadius: 4, fillPaints: solid(0xffc700) })
  const more = add(button, 'FRAME', 'More', [40, 20], { cornerRadius: 4, fillPaints: solid(0xe5f4ff) })
  run('CREATE_COMPONENT', { refs: [button] })
  // The icon is inserted when the button is already a component, and then moved to index 0, in
  // front of the label.
  const icon = run('INSERT_INSTANCE', { main: star, parent: button })
  engine.moveNodes([icon], button, 0)
  run('ADD_COMPONENT_PROPERTY', { ref: button, type: 'TEXT', name: 'Words', bind: [label] })
  // The icon is bound twice: this property controls whether it is visible, the next one which
  // component it shows.
  run('ADD_COMPONENT_PROPERTY', { ref: button, type: 'BOOL', name: 'With icon', bind: [icon] })
  run('ADD_COMPONENT_PROPERTY', { ref: button, type: 'INSTANCE_SWAP', name: 'Icon', bind: [icon] })
  run('CONVERT_TO_SLOT', { refs: [more] })
  // The set starts with the button as its single variant. The loop below adds the other five.
  const set = run('COMBINE_AS_VARIANTS', { refs: [button] })
  engine.setProps([set], { name: 'Button' })
  const variants: Record<string, string> = {}
  for (const Size of ['Small', 'Large'])
    for (const [Tone, rgb] of Object.entries({ Blue: 0x0d99ff, Green: 0x14ae5c, Red: 0xf24822 })) {
      // In the first round "Small Blue" isn't stored yet, so the button itself becomes that
      // variant. This relies on Small and Blue being the first values of the two loops.
      const variant = variants['Small Blue'] ? run('ADD_VARIANT', { ref: button }) : button
      run('SET_VARIANT_PROPERTIES', { ref: variant, values: { Size, Tone } })
      engine.setProps([variant], {
        fillPaints: solid(rgb),
        ...padded('HORIZONTAL', 12, Size === 'Large' ? 12 : 6),
      })
      variants[`${Size} ${Tone}`] = variant
    }
  engine.setProps([set], { size: { x: 220, y: 400 } })

  const card = add(page, 'FRAME', 'Card', [220, 100], {
    ...padded('VERTICAL', 16, 16),
    transform: at(240, -20),
    cornerRadius: 12,
    fillPaints: solid(0xffffff),
  })
  text(card, 'Title', 'A card', 0x1e1e1e)
  run('CREATE_COMPONENT', { refs: [card] })
  run('INSERT_INSTANCE', { main: button, parent: card })
  // Places the cards in two columns, at x 480 for odd and 240 for even numbers: the first at 480,
  // -20, the second at 240, 120 and the fifth at 480, 260. The place at 240, -20 is taken by the
  // component.
  const cards = [1, 2, 3, 4, 5].map((n) =>
    run('INSERT_INSTANCE', { main: card, x: 240 + (n % 2) * 240, y: -20 + (n >> 1) * 140 }),
  )
  // The caller starts without a selection, whatever the commands above have selected.
  engine.setSelection([])
  return { star, dot, set, variants: variants as CardsScene['variants'], card, cards }
}

/** Runs a command and returns the ids of the created layers. Throws an error if the command is refused. */
export function runCommandOrThrow(engine: TestEngine, name: CommandName, args = {}): string[] {
  const { status, created, error } = engine.runCommand(name, args)
  if (status) throw new Error(`${name}: ${error?.code ?? status}`)
  return created
}

/**
 * Finds the first layer with this name inside another layer, and returns its visible values. Throws an error if there
 * is none.
 */
export function requireLayerByName(
  engine: Pick<EngineCalls, 'readNodes'>,
  rootId: string,
  name: string,
): NodeRecord {
  // The names of all rows are listed in the error, which shows what the layer contains instead.
  const rows = engine.readNodes([rootId], { subtree: true, childIds: true })
  const row = rows.find((each) => each.name === name)
  if (!row) throw new Error(`no ${name} in ${rows.map((each) => each.name).join(', ')}`)
  return row
}

/**
 * Takes channels from 0 to 1 and returns a list with one paint, as the paint fields expect.
 */
export const solidFill = (r: number, g: number, b: number) => [
  { type: 'SOLID' as const, color: { r, g, b, a: 1 }, opacity: 1, visible: true },
]

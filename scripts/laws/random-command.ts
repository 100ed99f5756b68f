/*
 * Picks a random command and builds arguments that follow its schema, without running it. It first
 * gathers ids from the open document into a table keyed by argument name. Then `value` and
 * `members` call each other down through the schema and draw from that table. The result is a
 * plain `runCommand` call, whose ids reflect the document at the moment the call was made.
 */
import type { CommandName } from '../../engine/engine.ts'
import { hooks } from '../../engine/hooks.ts'
import type { Dice } from '../../engine/paint/random-tests/layers.ts'
import type { Call } from '../../engine/paint/random-tests/play.ts'
import type { TestStage } from '../../engine/paint/random-tests/stage.ts'
import { type GUID, guidKey } from '../../src/shared/schema/index.ts'

/** The JSON schema of a command's arguments, as written in `src/shared/calls/arguments.ts`. */
interface ArgumentSchema {
  type?: string
  enum?: readonly unknown[]
  anyOf?: readonly ArgumentSchema[]
  items?: ArgumentSchema
  required?: readonly string[]
  properties?: Readonly<Record<string, ArgumentSchema>>
}

const FIELDS = ['OPACITY', 'WIDTH', 'TRANSLATION_X', 'ROTATION', 'CORNER_RADIUS', 'VISIBLE', 'TEXT_DATA']
const NAMES = ['A', 'B', 'A/B', 'ink', 'TAPER', 'FADE_IN', 'EASE_OUT', '']

const LAYERS = ['refs', 'ref', 'from', 'to', 'parent', 'bind', 'node', 'nodes', 'root', 'frame']

/**
 * Collects the values of all `id` fields nested in a record, for example those of keyframes, measurements and
 * animations.
 */
function collectIds(value: unknown): string[] {
  // Typed arrays are skipped, because `Object.entries` would list every element of them. An `id`
  // that is set is taken whole and not searched further.
  if (typeof value !== 'object' || value === null || ArrayBuffer.isView(value)) return []
  return Object.entries(value).flatMap(([name, each]) =>
    name === 'id' && each ? [idText(each)] : collectIds(each),
  )
}
const idText = (id: unknown) => (typeof id === 'string' ? id : guidKey(id as GUID))

/**
 * Returns a call of a random command that changes the document. The arguments are random, too, but fit the command's
 * schema: ids from the document, names, numbers and colours.
 */
export function randomCommand(d: Dice, { it }: TestStage): Call {
  const name = d.of(
    Object.keys(hooks.commands).filter((each) => hooks.commands[each as CommandName]!.label !== undefined),
  ) as CommandName
  const nodes = [...it.doc.all()]
  const of = (...types: string[]) => nodes.filter(({ type }) => types.includes(type)).map(({ key }) => key)
  // Layer arguments draw only from the page that is shown, while the other id lists cover the
  // whole document.
  const layers = nodes.filter(({ page }) => page && page === it.shownPage).map(({ key }) => key)
  const sets = nodes.filter(({ type }) => type === 'VARIABLE_SET')
  const modes = sets.flatMap(({ rec }) => rec.variableSetModes?.map(({ id }) => idText(id)) ?? [])
  const props = nodes.flatMap(({ rec }) => rec.componentPropDefs?.map(({ id }) => idText(id)) ?? [])
  const styles = nodes.filter(({ rec }) => rec.styleType).map(({ key }) => key)
  const items = nodes.flatMap(({ rec }) => collectIds(rec))
  const texts: Record<string, readonly string[]> = {
    collection: sets.map(({ key }) => key),
    mode: modes,
    variable: of('VARIABLE'),
    variables: of('VARIABLE'),
    style: styles,
    styles,
    prop: props,
    main: of('SYMBOL'),
    page: of('CANVAS'),
    brush: [...of('BRUSH'), 'ink', 'charcoal'],
    target: [...FIELDS, 'FILL', 'fillPaints[0].color'],
    field: FIELDS,
    fields: FIELDS,
    id: items,
    ids: items,
  }
  for (const called of LAYERS) texts[called] = layers
  // The order of the checks matters: an enum wins over the type, and for strings the argument's
  // name selects the list to draw from. Arrays pass that name on, so the items of `refs` are layer
  // ids as well.
  const value = (rules: ArgumentSchema, called: string): unknown => {
    if (rules.enum) return d.of(rules.enum)
    // Only the first alternative is ever built; the other outcome is null.
    if (rules.anyOf) return d.is(0.3) ? null : value(rules.anyOf[0]!, called)
    if (rules.type === 'string') return d.of(texts[called] ?? NAMES) ?? ''
    // Names ending in `Us` get multiples of 100,000: a draw of 5 gives 500,000, which is half a
    // second.
    if (rules.type === 'number') return /Us$/.test(called) ? d.int(0, 20) * 100_000 : d.of([0, 0.5, 1, 2, 20])
    if (rules.type === 'boolean') return d.is(0.5)
    if (rules.type === 'array')
      return Array.from({ length: d.int(1, 3) }, () => value(rules.items ?? {}, called))
    if (rules.type === 'object') return members(rules)
    if (texts[called]) return d.of(texts[called])
    return d.of<unknown>([d.int(0, 40), 'Word', d.is(0.5), { r: 1, g: 0, b: 0.5, a: 1 }, null])
  }
  // `refs` is filled in even where the schema makes it optional. Other optional arguments appear
  // with a chance of 0.4 each.
  const members = ({ properties = {}, required = [] }: ArgumentSchema) =>
    Object.fromEntries(
      Object.entries(properties)
        .filter(([called]) => required.includes(called) || called === 'refs' || d.is(0.4))
        .map(([called, rules]) => [called, value(rules, called)]),
    )
  return ['runCommand', name, members(hooks.commands[name]!.args as ArgumentSchema)]
}

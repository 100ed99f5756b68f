/*
 * Makes random edits to a sample document and checks that the engine's cached views never go
 * stale. Each seed starts a generator that drives all choices, so a failing run can be repeated.
 * After every fourth step, the live engine is compared with a new one that loaded the same
 * document, and each layer that looks different than at the previous check must have been
 * announced by an event. Some edits come from a peer and arrive as encoded changes.
 */
import { expect, test } from 'vitest'
import { designSystemDocument } from '../../src/renderer/editor/samples/designSystem.ts'
import type { CommandName, NodeRecord } from '../engine.ts'
import { random, type TestEngine, testEngine } from '../fixture.ts'

/** Records keep numbers of 32 bits, layout counts with 64. */
const rounded = (_: string, value: unknown) =>
  typeof value === 'number' ? Math.round(value * 1e4) / 1e4 : value

/** Everything a person could see or read of the document. */
function seen(engine: TestEngine): NodeRecord[] {
  const pages = engine.pages().map(({ guid }) => guid)
  // The round trip through JSON drops undefined fields, so a field that is absent equals one that
  // is set to undefined. Numbers are rounded to four decimals: 0.1 stored with 32 bits reads as
  // 0.10000000149 and becomes 0.1 again.
  return engine
    .readNodes(pages, { subtree: true, childIds: true })
    .map(({ editInfo, ...row }) => JSON.parse(JSON.stringify(row, rounded)) as NodeRecord)
}

/** A fresh engine knows nothing of what happened before. */
function reopened(engine: TestEngine, session = 1): TestEngine {
  const other = testEngine(undefined, session)
  other.loadKiwi(engine.encodeDocumentKiwi())
  return other
}

/**
 * Returns undefined for an empty list, but still draws a number, so the sequence advances either
 * way.
 */
const pick = <T>(list: readonly T[], next: () => number): T | undefined =>
  list[Math.floor(next() * list.length)]
const color = (next: () => number) => ({ r: next(), g: next(), b: next(), a: 1 })

/** One thing that somebody might do, anywhere in the document. */
function act(engine: TestEngine, next: () => number): string {
  const rows = seen(engine)
  const layers = rows.filter(({ type }) => type !== 'CANVAS').map(({ guid }) => guid)
  // Ids that start with "I" belong to layers inside instances, which have no record of their own
  // in the document. Actions such as moving, resizing or duplicating take their target from this
  // shorter list.
  const stored = layers.filter((id) => !id.startsWith('I'))
  const of = (...types: string[]) => rows.filter(({ type }) => types.includes(type)).map(({ guid }) => guid)
  const layer = pick(layers, next)!
  const own = pick(stored, next)!
  const instance = pick(of('INSTANCE'), next)
  const main = pick(of('SYMBOL'), next)
  const slots = rows.filter(({ isSlot }) => isSlot).map(({ guid }) => guid)
  const variables = engine.variables()
  const variable = pick(variables, next)
  const collection = pick(engine.variableCollections(), next)
  const mode = collection && pick(collection.modes, next)?.modeId
  const style = pick(engine.styles(), next)
  const fills = [{ type: 'SOLID', color: color(next), opacity: 1, visible: true }]
  // The command's result is ignored, because a random target is often missing or unsuitable. The
  // returned text describes the attempt for the failure message.
  const run = (name: CommandName, args: Record<string, unknown>) => {
    engine.runCommand(name, args)
    return `${name} ${JSON.stringify(args)}`
  }
  const set = (ref: string, fields: Record<string, unknown>) => {
    engine.setProps([ref], fields)
    return `${ref} ${JSON.stringify(fields)}`
  }
  // These are functions, so that just the chosen one runs and draws its remaining random values.
  // Targets aren't matched to actions: text may be set on any layer, and a variable may get a
  // number or a color regardless of its type.
  const actions: (() => string)[] = [
    () => set(layer, { fillPaints: fills }),
    () => set(layer, { opacity: Math.fround(next()) }),
    () => set(layer, { visible: next() < 0.5 }),
    () => set(layer, { cornerRadius: Math.round(next() * 20) }),
    () => set(layer, { textData: { characters: `Text ${Math.round(next() * 99)}` } }),
    () => set(own, { size: { x: 20 + Math.round(next() * 200), y: 20 + Math.round(next() * 200) } }),
    () => run('BIND_VARIABLE', { refs: [layer], target: 'fillPaints[0].color', variable: variable?.id }),
    () => run('BIND_VARIABLE', { refs: [layer], target: 'CORNER_RADIUS', variable: variable?.id }),
    () => run('DETACH_VARIABLE', { refs: [layer], target: 'CORNER_RADIUS' }),
    () => run('SET_VARIABLE_MODE', { refs: [layer], collection: collection?.id, mode }),
    () =>
      run('SET_VARIABLE_MODE', { page: '0:1', collection: collection?.id, mode: next() < 0.3 ? '' : mode }),
    () => run('SET_VARIABLE_VALUE', { variable: variable?.id, mode, value: Math.round(next() * 30) }),
    () => run('SET_VARIABLE_VALUE', { variable: variable?.id, mode, value: color(next) }),
    () => run('DELETE_VARIABLES', { variables: [variable?.id] }),
    () => run('EXTEND_VARIABLE_COLLECTION', { collection: collection?.id }),
    () => run('MOVE_VARIABLE_MODE', { collection: collection?.id, mode, index: 0 }),
    () => run('APPLY_STYLE', { refs: [layer], style: style?.id }),
    () => run('DETACH_STYLE', { refs: [layer], target: 'FILL' }),
    () => run('DELETE_STYLE', { style: style?.id }),
    () => (style ? set(style.id, { fillPaints: fills }) : ''),
    () => run('CREATE_COMPONENT', { refs: [own] }),
    () =>
      run('INSERT_INSTANCE', {
        main,
        x: next() * 500,
        y: next() * 500,
        ...(next() < 0.5 && { parent: layer }),
      }),
    () => run('SWAP_INSTANCE', { ref: instance, main }),
    () => run('ADD_VARIANT', { ref: main }),
    () => run('RESET_OVERRIDES', { ref: instance }),
    () => run('PUSH_CHANGES_TO_MAIN', { ref: instance }),
    () => run('DETACH_INSTANCE', { refs: [instance] }),
    () => run('ADD_COMPONENT_PROPERTY', { ref: main, type: 'BOOL', bind: [own] }),
    () => run('EDIT_COMPONENT_PROPERTY', { ref: main, prop: 'Label', defaultValue: `New ${next()}` }),
    () => run('EDIT_COMPONENT_PROPERTY', { ref: main, prop: 'Icon', defaultValue: next() < 0.5 }),
    () => run('DELETE_COMPONENT_PROPERTY', { ref: main, prop: pick(['Label', 'Icon', 'Size'], next) }),
    () => run('CONVERT_TO_SLOT', { refs: [own] }),
    () => run('INSERT_INSTANCE', { main, parent: pick(slots, next) }),
    () => set(pick(slots, next) ?? layer, { fillPaints: fills, stackMode: 'VERTICAL' }),
    () => run('CLEAR_SLOT', { ref: pick(slots, next) }),
    () => run('RESET_SLOT', { ref: pick(slots, next) }),
    () =>
      run('SET_COMPONENT_PROPERTY', { ref: instance, prop: 'Size', value: next() < 0.5 ? 'Small' : 'Large' }),
    () =>
      run('SET_COMPONENT_PROPERTY', {
        ref: instance,
        prop: 'Label',
        value: `Word ${Math.round(next() * 9)}`,
      }),
    () => run('SET_COMPONENT_PROPERTY', { ref: instance, prop: 'Icon', value: next() < 0.5 }),
    () => run('FRAME_SELECTION', { refs: [own] }),
    () => run('DELETE', { refs: [layer] }),
    () => run('DUPLICATE', { refs: [own] }),
    () => {
      engine.moveNodes([own], pick(stored, next)!, 0)
      return `move ${own}`
    },
    () => `undo ${engine.undo()}`,
    () => `redo ${engine.redo()}`,
  ]
  return pick(actions, next)!()
}

test.each([1, 2, 3, 4, 5, 6])(
  'after anything people do, every layer shows what a fresh engine shows (%i)',
  (seed) => {
    const next = random(seed)
    const engine = reopened(testEngine(designSystemDocument()))
    const done: string[] = []
    let known = new Map(seen(engine).map((row) => [row.guid, JSON.stringify(row)]))
    // Takes away the events from loading, so that the first check sees those of the edits.
    engine.events()
    for (let step = 0; step < 120; step++) {
      if (next() < 0.1) {
        // somebody else does something meanwhile
        const other = reopened(engine, 100 + step)
        // The peer starts from the current document, so its changes fit the state they are applied
        // to. Its session number, 100 + step, differs from the default and from that of earlier
        // peers.
        done.push(`peer ${act(other, next)}`)
        for (const event of other.events())
          if (event.type === 'DOCUMENT_CHANGED') engine.applyChangesKiwi(event.bytes, 'peer')
      } else done.push(act(engine, next))
      // Checks run at steps 3, 7, 11 and so on. Each step adds one entry to `done`, so the last
      // four entries in a message are the edits since the previous check.
      if (step % 4 !== 3) continue
      const [live, fresh] = [seen(engine), seen(reopened(engine))]
      // whoever looked at a layer hears when it looks different
      const told = new Set(
        engine.events().flatMap((event) => {
          if (event.type === 'NODES_CHANGED') return event.refs
          // A structure event without `parents` can concern the whole document, so it counts as an
          // announcement for every layer.
          return event.type === 'STRUCTURE_CHANGED' ? (event.parents ?? live.map(({ guid }) => guid)) : []
        }),
      )
      const rows = new Map(live.map((row) => [row.guid, JSON.stringify(row)]))
      // Layers that were added or removed since the last check are skipped, as there is nothing to
      // compare. A layer that changed and changed back in between needs no event either.
      const unheard = [...rows].filter(([id, row]) => known.has(id) && known.get(id) !== row && !told.has(id))
      expect(unheard, `unheard, after ${done.slice(-4).join('\n')}`).toEqual([])
      known = rows
      // Rows are compared by position, so the order of layers must match too. Comparing strings
      // first limits the slower `toEqual` to rows that differ, and it tolerates another order of
      // fields. Surplus live rows are caught by the length check.
      for (const [i, row] of fresh.entries())
        if (JSON.stringify(live[i]) !== JSON.stringify(row))
          expect(live[i], `step ${step}, after ${done.slice(-4).join('\n')}`).toEqual(row)
      expect(live.length).toBe(fresh.length)
    }
  },
)

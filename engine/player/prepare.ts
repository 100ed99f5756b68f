import { guidKey } from '../../src/shared/schema/index.ts'
import { withChosenMode } from '../../src/shared/variables/records.ts'
import { instanceFields } from '../components/commands/instances.ts'
import { chain } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import { hooks } from '../hooks.ts'
import { Cell } from '../layout/cell.ts'
import { shelfOf } from '../variables/shelf.ts'
import { fittedSize } from './area.ts'
import type { Run } from './run.ts'
import { designAround, GUEST_SESSION } from './screens.ts'
import { surveyOf } from './survey.ts'

/** Prepares designs before a prototype shows them. */

/**
 * Prepares the designs that the next click may lead to, until the given time, so that the click doesn't have to wait.
 * Returns whether more is left to do.
 */
export function prepareNext(run: Run, until: number): boolean {
  const { doc } = run.it
  if (!hooks.index(doc, until)) return true
  for (const { node } of run.shown)
    for (const target of surveyOf(node).targets) {
      const next = doc.node(target)
      const design = next?.page === run.page ? designAround(next) : null
      if (!design || !doc.owed.has(design)) continue
      if (performance.now() >= until) return true
      run.it.layOutAround(design)
    }
  return false
}

/** Prepares a design: lays it out, applies the chosen variable modes and fits its size to the available area. */
export function prepareDesign(run: Run, id: string, isScreen: boolean) {
  const { it } = run
  const node = it.doc.node(id)
  if (!node) return
  it.layOutAround(node)
  if (node.type === 'SYMBOL') createTemporaryInstance(run, node)
  chooseModes(run, id)
  fitToArea(run, id, isScreen)
}

/**
 * Creates a temporary instance to show instead of a main component. Otherwise text typed into the component would
 * appear in all of its instances.
 */
function createTemporaryInstance(run: Run, main: DocNode) {
  const { doc } = run.it
  if (doc.node(run.guests.get(main.key))) return
  const home = chain(main.parent).find(({ type }) => type === 'CANVAS' || type === 'SECTION')
  if (!home) return
  const guid = { sessionID: GUEST_SESSION, localID: main.guid.localID }
  while (doc.node(guid)) guid.localID += 1 << 20
  run.writes.write({ what: 'guest', design: main.key }, (write) => {
    write.create(home, { ...instanceFields(main), guid, transform: main.transform, visible: true })
  })
  run.guests.set(main.key, guidKey(guid))
}

/** Applies the chosen variable modes to a single design. Applying them to the page would lay out all of its designs. */
export function chooseModes(run: Run, id: string) {
  const node = run.designNode(id)
  const wanted = JSON.stringify(run.state.modes)
  if (!node || (run.modesOf.get(id) ?? '{}') === wanted) return
  run.writes.takeBackWhere(({ what, design }) => what === 'mode' && design === id)
  run.modesOf.set(id, wanted)
  const shelf = shelfOf(run.it.doc)
  let choice = node.rec.variableModeBySetMap ?? {}
  for (const [collection, mode] of Object.entries(run.state.modes)) {
    const base = shelf.lineage(collection).at(-1)?.id
    choice = withChosenMode(
      { variableModeBySetMap: choice },
      collection,
      mode,
      base === collection ? undefined : base,
    )
  }
  if (!Object.keys(run.state.modes).length) return
  run.writes.write({ what: 'mode', design: id }, (write) => write.set(node, { variableModeBySetMap: choice }))
}

/**
 * Resizes a screen or overlay that adapts to the available area, with the same effect on its layers as a resize by the
 * user.
 */
function fitToArea(run: Run, id: string, isScreen: boolean) {
  const node = run.designNode(id)
  if (!node) return
  const { area } = run
  const room = { x: area.box.width / area.scale, y: area.box.height / area.scale }
  const fits = node.get('overlayFitWindow') ?? 'NONE'
  const wanted = isScreen
    ? area.fit && `${area.fit.x} ${area.fit.y}`
    : fits !== 'NONE' && `${fits} ${room.x} ${room.y}`
  if ((run.fitted.get(id) ?? '') === (wanted || '')) return
  run.writes.takeBackWhere(({ what, design }) => what === 'size' && design === id)
  run.fitted.set(id, wanted || '')
  if (!wanted) return
  const drawn = node.laid.size
  const hugs = new Cell(node).hugsHeight
  const size = isScreen
    ? fittedSize(drawn, area.fit!, hugs, !!run.device && drawn.y === run.device.y)
    : { x: fits === 'HEIGHT' ? drawn.x : room.x, y: fits === 'WIDTH' ? drawn.y : room.y }
  const axes = { x: size.x !== drawn.x, y: size.y !== drawn.y }
  if (!axes.x && !axes.y) return
  run.writes.write({ what: 'size', design: id }, (write) => write.set(node, hooks.resized(node, size, axes)))
}

import { OK } from '../engine.ts'
import type { NodeTrace } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Doc, Node } from '../kernel.ts'
import { settingOf, textStarted } from '../text/texts.ts'

/**
 * Texts written here while their font was still on its way: their boxes are those of a stand-in. Once the font is
 * there the right ones are stored, by the engine that wrote the text and no other.
 */
const debts = new WeakMap<Doc, Set<Node>>()

export function noteDebts(doc: Doc, written: ReadonlyMap<Node, NodeTrace>) {
  if (!textStarted()) return
  for (const node of written.keys()) {
    if (node.type !== 'TEXT' || !node.page || !settingOf(node).lacksFont) continue
    const owed = debts.get(doc)
    if (owed) owed.add(node)
    else debts.set(doc, new Set([node]))
  }
}

export function payDebts(it: EngineInstance) {
  const owed = debts.get(it.doc)
  if (!owed?.size || it.steps.open || it.readOnly) return
  const ready = [...owed].filter((node) => !node.page || !settingOf(node).lacksFont)
  for (const node of ready) owed.delete(node)
  const texts = ready.filter((node) => node.page)
  it.settle()
  const wrong = texts.filter((node) => {
    const recorded = node.get('size')
    return node.laid.size.x !== recorded.x || node.laid.size.y !== recorded.y
  })
  if (!wrong.length) return
  const store = (write: { set(node: Node, fields: object): void }) => {
    for (const node of wrong) write.set(node, { size: node.laid.size })
  }
  const { steps } = it
  const newest = steps.history().at(-1)
  const isNewest = newest !== undefined && wrong.every((node) => newest.edits.has(node.key))
  if (isNewest && steps.txnBeginAmend(newest.label) === OK) {
    if (steps.write) store(steps.write)
    steps.txnCommit()
  } else it.writeSystem(store)
}

import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { OK } from '../engine.ts'
import type { ChangeLog } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Write } from '../steps/write.ts'
import { isTextStarted, layerTextOf } from '../text/texts.ts'

/**
 * Texts that were written here before their font had loaded, so their boxes were measured with a fallback font. Once
 * the font has loaded, the correct boxes are stored. Only the engine that wrote a text does this; otherwise every open
 * editor would store them.
 */
const textsWithoutFont = new WeakMap<Doc, Set<DocNode>>()

export function rememberTextsWithoutFont(doc: Doc, written: ChangeLog) {
  if (!isTextStarted()) return
  written.forEach((_, node) => {
    if (node.type !== 'TEXT' || !node.page || !layerTextOf(node).lacksFont) return
    const owed = textsWithoutFont.get(doc)
    if (owed) owed.add(node)
    else textsWithoutFont.set(doc, new Set([node]))
  })
}

export function storeRemeasuredTextBoxes(engine: EngineInstance) {
  const owed = textsWithoutFont.get(engine.doc)
  if (!owed?.size || engine.steps.open || engine.readOnly) return
  const ready = [...owed].filter((node) => !node.page || !layerTextOf(node).lacksFont)
  for (const node of ready) owed.delete(node)
  const texts = ready.filter((node) => node.page)
  for (const node of texts) engine.completeLayoutAround(node)
  engine.updateDerivedState()
  const wrong = texts.filter((node) => {
    const recorded = node.get('size')
    return node.laid.size.x !== recorded.x || node.laid.size.y !== recorded.y
  })
  const { steps } = engine
  const store = (write: Write | null, nodes: readonly DocNode[]) => {
    for (const node of nodes) write?.set(node, { size: node.laid.size, transform: node.laid.transform })
  }
  const newest = steps.history().at(-1)
  const edited = wrong.length ? newest?.edits.unpack() : undefined
  const recent = wrong.filter((node) => edited?.has(node.key))
  const amends = newest && recent.length > 0 && steps.txnBeginAmend(newest.label) === OK
  if (amends) {
    store(steps.write, recent)
    steps.txnCommit()
  }
  const rest = amends ? wrong.filter((node) => !recent.includes(node)) : wrong
  if (rest.length) engine.writeSystem((write) => store(write, rest))
}

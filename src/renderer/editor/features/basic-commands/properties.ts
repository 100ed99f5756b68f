import type { NodeRecord } from '../../../../../engine/index.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { SHAPE_PROPERTIES, TEXT_PROPERTIES } from '../../../../shared/schema/index.ts'
import { showToast } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'

/** How a layer looks, without what it is and where it lies. */
interface Copied {
  shape: Record<string, unknown>
  /** Only from a text layer. */
  text: Record<string, unknown> | null
}

const copied = new WeakMap<EditorController, Copied>()

/** Null takes a field off: the target ends up looking like the source, not like a blend of both. */
const pick = (node: NodeRecord, fields: readonly string[]) =>
  Object.fromEntries(
    fields.map((field) => [field, (node as unknown as Record<string, unknown>)[field] ?? null]),
  )

export function copyProperties(ed: EditorController): void {
  const [ref, ...others] = ed.selection
  if (!ref || others.length > 0) return
  const node = ed.engine.readNode(ref, { fields: [...SHAPE_PROPERTIES, ...TEXT_PROPERTIES] })
  if (!node) return
  copied.set(ed, {
    shape: pick(node, SHAPE_PROPERTIES),
    text: node.type === 'TEXT' ? pick(node, TEXT_PROPERTIES) : null,
  })
  showToast({ message: t('Properties copied') })
}

export function pasteProperties(ed: EditorController): void {
  const copy = copied.get(ed)
  const refs = ed.selection
  if (!copy || refs.length === 0) return
  const texts = ed.engine
    .readNodes(refs, { fields: [] })
    .filter(({ type }) => type === 'TEXT')
    .map(({ guid }) => guid)
  ed.batch('Paste properties', () => {
    ed.engine.setProps(refs, copy.shape)
    if (copy.text && texts.length > 0) ed.engine.setProps(texts, copy.text)
  })
}

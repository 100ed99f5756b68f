import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  type CopiedProperties,
  decodePropertiesClipboard,
  encodePropertiesClipboard,
  plainLook,
} from '../../../../shared/clipboard/index.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { type EngineNodeChange, SHAPE_PROPERTIES, TEXT_PROPERTIES } from '../../../../shared/schema/index.ts'
import { showToast } from '../../../design/index.ts'
import { clipboardOf } from '../../clipboard.ts'
import type { EditorController } from '../../controller/controller.ts'
import { fileKeyOf } from '../../links/follow.ts'

/** How a layer looks, without what it is and where it lies. */
type Look = Partial<EngineNodeChange> & Pick<EngineNodeChange, 'type'>

const copied = new WeakMap<EditorController, Look>()

export function copyProperties(ed: EditorController): void {
  const [ref, ...others] = ed.selection
  if (!ref || others.length > 0) return
  const node = ed.engine.readNode(ref, { fields: [...SHAPE_PROPERTIES, ...TEXT_PROPERTIES] })
  if (!node) return
  const { guid: _, derived: __, ...look } = node
  copied.set(ed, look)
  const formats = encodePropertiesClipboard(look as EngineNodeChange, fileKeyOf(ed))
  clipboardOf(ed).lastCopy = formats
  // where the system refuses, the copy still serves this editor
  writeFormats(formats).catch(() => {})
  showToast({ message: t('Properties copied') })
}

async function writeFormats(formats: Readonly<Record<string, string>>) {
  const items = ['text/html', 'text/plain'].map((type) => [type, new Blob([formats[type] ?? ''], { type })])
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(items))])
}

/** Null when the clipboard holds something else, nothing when it can't be read. */
async function readProperties(): Promise<CopiedProperties | null | undefined> {
  try {
    // cleaned markup would lose what holds the properties; nothing of it ever becomes part of the page
    const read = navigator.clipboard.read as (options: object) => Promise<ClipboardItem[]>
    for (const item of await read.call(navigator.clipboard, { unsanitized: ['text/html'] })) {
      if (!item.types.includes('text/html')) continue
      const html = await (await item.getType('text/html')).text()
      const found = decodePropertiesClipboard((type) => (type === 'text/html' ? html : null))
      if (found) return found
    }
    return null
  } catch {
    return undefined
  }
}

/** Null takes a field off: the layer ends up looking like the source, not like a blend of both. */
const pick = (look: Look, fields: readonly (keyof EngineNodeChange)[]) =>
  Object.fromEntries(fields.map((field) => [field, look[field] ?? null]))

const lookFor = (ed: EditorController, { node, fileKey }: CopiedProperties): Look =>
  (fileKey ?? null) === fileKeyOf(ed) ? node : plainLook(node)

export async function pasteProperties(ed: EditorController): Promise<void> {
  if (ed.selection.length === 0) return
  const found = await readProperties()
  const look = found === undefined ? copied.get(ed) : found && lookFor(ed, found)
  if (!look || ed.engine.destroyed) return
  const layers: NodeRecord[] = ed.engine.readNodes(ed.selection, { fields: [] })
  if (layers.length === 0) return
  const refs = layers.map(({ guid }) => guid)
  const texts = layers.filter(({ type }) => type === 'TEXT').map(({ guid }) => guid)
  ed.batch('Paste properties', () => {
    ed.engine.setProps(refs, pick(look, SHAPE_PROPERTIES))
    if (look.type === 'TEXT' && texts.length > 0) ed.engine.setProps(texts, pick(look, TEXT_PROPERTIES))
  })
}

import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  type CopiedProperties,
  decodePropertiesClipboard,
  encodePropertiesClipboard,
  plainLook,
  type ReadFlavour,
  readClipboard,
  type VuzirPasteReport,
} from '../../../../shared/clipboard/index.ts'
import { t } from '../../../../shared/i18n/index.ts'
import {
  decodeMessage,
  type EngineNodeChange,
  nodeToEngine,
  SHAPE_PROPERTIES,
  TEXT_PROPERTIES,
} from '../../../../shared/schema/index.ts'
import { asSeen } from '../../../../shared/text/seen.ts'
import { showToast } from '../../../design/index.ts'
import { clipboardOf } from '../../clipboard/clipboard.ts'
import type { EditorController } from '../../controller/controller.ts'
import { originKeyOf } from '../../links/follow.ts'
import { bytesOf } from '../clipboard/payload.ts'
import { afterVuzirPaste } from '../vuzir-images/bring.ts'

/** How a layer looks, without what it is and where it lies. */
type Look = Partial<EngineNodeChange> & Pick<EngineNodeChange, 'type'>

const copied = new WeakMap<EditorController, Look>()

export function copyProperties(ed: EditorController): void {
  const [ref, ...others] = ed.selection
  if (!ref || others.length > 0) return
  const node = ed.engine.readNode(ref, { fields: [...SHAPE_PROPERTIES, ...TEXT_PROPERTIES, 'textData'] })
  if (!node) return
  const { guid: _, derived: __, textData: ___, ...look } = asSeen(node)
  copied.set(ed, look)
  const formats = encodePropertiesClipboard(look as EngineNodeChange, originKeyOf(ed))
  clipboardOf(ed).lastCopy = formats
  // where the system refuses, the copy still serves this editor
  writeFormats(formats).catch(() => {})
  showToast({ message: t('Properties copied') })
}

async function writeFormats(formats: Readonly<Record<string, string>>) {
  const items = ['text/html', 'text/plain'].map((type) => [type, new Blob([formats[type] ?? ''], { type })])
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(items))])
}

interface FoundProperties extends CopiedProperties {
  /** What they paint with, when they come from the other program */
  report?: VuzirPasteReport
}

/** Copied properties in whatever schema they were written; null when there are none. */
export async function propertiesOnClipboard(read: ReadFlavour): Promise<FoundProperties | null> {
  const own = decodePropertiesClipboard(read)
  if (own) return own
  const payload = readClipboard(read, { properties: true })
  if (payload?.kind !== 'archive') return null
  const from: { report?: VuzirPasteReport } = {}
  const bytes = await bytesOf(payload, (report) => {
    from.report = report
  })
  const message = bytes && decodeMessage(bytes)
  const node = message?.type === 'STYLE' ? message.nodeChanges?.[0] : undefined
  return node ? { node: nodeToEngine(node), fileKey: message?.pasteFileKey, ...from } : null
}

/** Null when the clipboard holds something else, nothing when it can't be read. */
async function readProperties(): Promise<FoundProperties | null | undefined> {
  try {
    // cleaned markup would lose what holds the properties; nothing of it ever becomes part of the page
    const read = navigator.clipboard.read as (options: object) => Promise<ClipboardItem[]>
    for (const item of await read.call(navigator.clipboard, { unsanitized: ['text/html'] })) {
      if (!item.types.includes('text/html')) continue
      const html = await (await item.getType('text/html')).text()
      const found = await propertiesOnClipboard((type) => (type === 'text/html' ? html : null))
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
  (fileKey ?? null) === originKeyOf(ed) ? node : plainLook(node)

export async function pasteProperties(ed: EditorController): Promise<void> {
  const chosen = ed.selection
  if (chosen.length === 0) return
  const found = await readProperties()
  const look = found === undefined ? copied.get(ed) : found && lookFor(ed, found)
  if (!look || !(await ed.whenFree())) return
  // whoever styles one layer after another has clicked on by now
  const layers: NodeRecord[] = ed.engine.readNodes(chosen, { fields: [] })
  if (layers.length === 0) return
  const refs = layers.map(({ guid }) => guid)
  const texts = layers.filter(({ type }) => type === 'TEXT').map(({ guid }) => guid)
  ed.batch('Paste properties', () => {
    ed.engine.setProps(refs, pick(look, SHAPE_PROPERTIES))
    if (look.type === 'TEXT' && texts.length > 0) ed.engine.setProps(texts, pick(look, TEXT_PROPERTIES))
  })
  if (found?.report) void afterVuzirPaste(ed, { ...found.report, detached: 0 }).catch(reportError)
}

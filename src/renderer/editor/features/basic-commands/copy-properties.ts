import type { NodeRecord } from '../../../../../engine/index.ts'
import {
  type CopiedProperties,
  decodePropertiesClipboard,
  encodePropertiesClipboard,
  type ReadClipboardType,
  readClipboard,
  stripReferences,
  type VuzirPasteReport,
} from '../../../../shared/clipboard/index.ts'
import { t } from '../../../../shared/i18n/index.ts'
import {
  decodeMessage,
  type EngineNodeChange,
  nodeToEngineForm,
  SHAPE_PROPERTIES,
  TEXT_PROPERTIES,
} from '../../../../shared/schema/index.ts'
import { withVisibleStyle } from '../../../../shared/text/visible-styles.ts'
import { showToast } from '../../../design/index.ts'
import { clipboardOf } from '../../clipboard/clipboard-state.ts'
import type { EditorController } from '../../controller/controller.ts'
import { originKeyOf } from '../../links/follow-link.ts'
import { encodePayload } from '../clipboard/payload.ts'
import { handleVuzirPasteReport } from '../vuzir-images/pasted-images.ts'

/** The appearance of a layer, without its content and position. */
type Appearance = Partial<EngineNodeChange> & Pick<EngineNodeChange, 'type'>

const copiedAppearances = new WeakMap<EditorController, Appearance>()

export function copyProperties(ed: EditorController): void {
  const [ref, ...others] = ed.selection
  if (!ref || others.length > 0) return
  const node = ed.engine.readNode(ref, { fields: [...SHAPE_PROPERTIES, ...TEXT_PROPERTIES, 'textData'] })
  if (!node) return
  const { guid: _, derived: __, textData: ___, ...look } = withVisibleStyle(node)
  copiedAppearances.set(ed, look)
  const formats = encodePropertiesClipboard(look as EngineNodeChange, originKeyOf(ed))
  clipboardOf(ed).lastCopy = formats
  // if the system's clipboard can't be written, the properties can still be pasted in this editor
  writeToClipboard(formats).catch(() => {})
  showToast({ message: t('Properties copied') })
}

async function writeToClipboard(formats: Readonly<Record<string, string>>) {
  const items = ['text/html', 'text/plain'].map((type) => [type, new Blob([formats[type] ?? ''], { type })])
  await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(items))])
}

interface FoundProperties extends CopiedProperties {
  /**
   * The images that the properties use. Only set if the properties were copied in another design application, because
   * the clipboard doesn't contain the images then, and they have to be fetched.
   */
  report?: VuzirPasteReport
}

/**
 * Reads copied properties from the clipboard, in this application's own format or in that of another design
 * application. Returns null if there are none.
 */
export async function readCopiedProperties(readType: ReadClipboardType): Promise<FoundProperties | null> {
  const own = decodePropertiesClipboard(readType)
  if (own) return own
  const payload = readClipboard(readType, { properties: true })
  if (payload?.kind !== 'archive') return null
  const from: { report?: VuzirPasteReport } = {}
  const bytes = await encodePayload(payload, (report) => {
    from.report = report
  })
  const message = bytes && decodeMessage(bytes)
  const node = message?.type === 'STYLE' ? message.nodeChanges?.[0] : undefined
  return node ? { node: nodeToEngineForm(node), fileKey: message?.pasteFileKey, ...from } : null
}

/**
 * Reads copied properties from the system's clipboard. Returns null if it contains something else, and undefined if it
 * can't be read.
 */
async function readPropertiesFromClipboard(): Promise<FoundProperties | null | undefined> {
  try {
    // request unsanitised HTML, because sanitising removes the attribute that contains the properties; this is safe, as
    // the HTML is never added to the page
    const read = navigator.clipboard.read as (options: object) => Promise<ClipboardItem[]>
    for (const item of await read.call(navigator.clipboard, { unsanitized: ['text/html'] })) {
      if (!item.types.includes('text/html')) continue
      const html = await (await item.getType('text/html')).text()
      const found = await readCopiedProperties((type) => (type === 'text/html' ? html : null))
      if (found) return found
    }
    return null
  } catch {
    return undefined
  }
}

/**
 * Returns the given fields of a copied appearance, with null for missing ones. Null removes the field from the target
 * layer, so that it looks exactly like the copied layer.
 */
const pickOrNull = (look: Appearance, fields: readonly (keyof EngineNodeChange)[]) =>
  Object.fromEntries(fields.map((field) => [field, look[field] ?? null]))

const appearanceForFile = (ed: EditorController, { node, fileKey }: CopiedProperties): Appearance =>
  (fileKey ?? null) === originKeyOf(ed) ? node : stripReferences(node)

export async function pasteProperties(ed: EditorController): Promise<void> {
  const chosen = ed.selection
  if (chosen.length === 0) return
  const found = await readPropertiesFromClipboard()
  const look = found === undefined ? copiedAppearances.get(ed) : found && appearanceForFile(ed, found)
  if (!look || !(await ed.whenFree())) return
  // use `chosen` instead of the current selection, because the user may have selected another layer since then
  const layers: NodeRecord[] = ed.engine.readNodes(chosen, { fields: [] })
  if (layers.length === 0) return
  const refs = layers.map(({ guid }) => guid)
  const texts = layers.filter(({ type }) => type === 'TEXT').map(({ guid }) => guid)
  ed.batch('Paste properties', () => {
    ed.engine.setProps(refs, pickOrNull(look, SHAPE_PROPERTIES))
    if (look.type === 'TEXT' && texts.length > 0) ed.engine.setProps(texts, pickOrNull(look, TEXT_PROPERTIES))
  })
  if (found?.report) void handleVuzirPasteReport(ed, { ...found.report, detached: 0 }).catch(reportError)
}

import type { NodeRecord } from '../../../../../engine/index.ts'
import { t } from '../../../../shared/i18n/index.ts'
import {
  isTextRole,
  parseSlot,
  ROLE_LABEL,
  readSocialRecord,
  type SlotData,
  type SlotRole,
} from '../../../../shared/social/index.ts'
import { withVisibleStyle } from '../../../../shared/text/visible-styles.ts'
import { colorVariableId } from '../../../../shared/variables/records.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isImageLike } from '../../images/paints.ts'
import { localAssets } from '../../variables/variable-index.ts'
import { BRAND_COLLECTION } from '../brand-library/brand-modes.ts'
import { BRAND_PROPERTY, LOGO_SET } from '../brand-library/logos.ts'

/**
 * Finds the slots of a post. These are the layers that show its texts, its image and its brand. Each has a role, for
 * example "headline".
 */

const FIELDS = ['name', 'pluginData', 'fillPaints', 'fontSize', 'transform', 'size', 'textData']

/**
 * Calls a function for all layers of a post, from back to front. Instances inside the post are included, but not their
 * layers.
 */
function visitLayers({ engine }: EditorController, rootId: string, visit: (node: NodeRecord) => void): void {
  const enter = (node: NodeRecord | null) => {
    if (!node) return
    visit(node)
    if (node.type === 'INSTANCE' && node.guid !== rootId) return
    for (const child of engine.readNodes(node.childIds ?? [], { fields: FIELDS, childIds: true }))
      enter(child)
  }
  enter(engine.readNode(rootId, { fields: FIELDS, childIds: true }))
}

export interface SlotLayer {
  nodeId: string
  data: SlotData
  characters: string
}

/** Returns the layers of a post that have a role, with their texts. */
export function slotsOf(ed: EditorController, rootId: string): SlotLayer[] {
  const found: SlotLayer[] = []
  visitLayers(ed, rootId, ({ guid, pluginData, textData }) => {
    const data = parseSlot(readSocialRecord(pluginData, 'slot'))
    if (data) found.push({ nodeId: guid, data, characters: textData?.characters ?? '' })
  })
  return found
}

const isPaintVisible = ({ visible }: { visible?: boolean }) => visible !== false
export const hasImageFill = ({ fillPaints }: NodeRecord): boolean =>
  fillPaints?.some((paint) => isPaintVisible(paint) && isImageLike(paint)) === true

/** Whether a layer's fill uses a colour variable of the brand library. */
function hasBrandColorFill(ed: EditorController, { fillPaints }: NodeRecord): boolean {
  const { lookup } = localAssets(ed)
  return (fillPaints ?? []).some((paint) => {
    const variable = isPaintVisible(paint) && lookup.variable(colorVariableId(paint) ?? '')
    return (
      variable &&
      variable.type === 'COLOR' &&
      lookup.collection(variable.collection)?.name === BRAND_COLLECTION
    )
  })
}

/** Whether a layer is an instance of the logo component in the brand library. */
export function isBrandLogo({ engine }: EditorController, { type, guid }: NodeRecord): boolean {
  if (type !== 'INSTANCE') return false
  const info = engine.componentInfo(guid)
  return (
    info?.main?.name === LOGO_SET &&
    info.properties.some((property) => property.type === 'VARIANT' && property.name === BRAND_PROPERTY)
  )
}

/**
 * Returns the logos of a post: the layers with that role, or if there are none, all instances of the brand library's
 * logo.
 */
export function findLogos(ed: EditorController, rootId: string): string[] {
  const tagged = slotsOf(ed, rootId).flatMap(({ nodeId, data }) => (data.role === 'logo' ? [nodeId] : []))
  if (tagged.length) return tagged
  const found: string[] = []
  visitLayers(ed, rootId, (node) => {
    if (node.guid !== rootId && isBrandLogo(ed, node)) found.push(node.guid)
  })
  return found
}

const CTA_NAME = /cta|button|buton/i
const LABEL_NAME = /label|badge|etiket/i

export interface ProposedSlot {
  nodeId: string
  role: SlotRole
}

/** Guesses the roles of a design's layers, if the user hasn't assigned any. */
export function guessSlots(ed: EditorController, rootId: string): ProposedSlot[] {
  const found: ProposedSlot[] = []
  const texts: { nodeId: string; size: number; top: number; name: string }[] = []
  const has = (role: SlotRole) => found.some((slot) => slot.role === role)
  let whole: NodeRecord['size']
  visitLayers(ed, rootId, (node) => {
    const { guid: nodeId, type, name = '', size } = node
    const isRoot = nodeId === rootId
    if (isRoot) whole = size
    if (type === 'INSTANCE' && !isRoot) {
      if (!has('logo') && isBrandLogo(ed, node)) found.push({ nodeId, role: 'logo' })
    } else if (type === 'TEXT')
      texts.push({ nodeId, size: withVisibleStyle(node).fontSize ?? 12, top: node.transform?.m12 ?? 0, name })
    else if (!isRoot && !has('picture') && hasImageFill(node)) found.push({ nodeId, role: 'picture' })
    else if (hasBrandColorFill(ed, node)) {
      const covers = isRoot || (size?.x === whole?.x && size?.y === whole?.y)
      found.push({ nodeId, role: covers ? 'background' : 'accent' })
    }
  })
  const take = (role: SlotRole, pattern: RegExp) => {
    const at = texts.findIndex(({ name }) => pattern.test(name))
    if (at >= 0) found.push({ nodeId: texts.splice(at, 1)[0]!.nodeId, role })
  }
  take('cta', CTA_NAME)
  take('label', LABEL_NAME)
  texts.sort((a, b) => b.size - a.size || a.top - b.top)
  for (const [at, role] of (['headline', 'body'] as const).entries())
    if (texts[at]) found.push({ nodeId: texts[at].nodeId, role })
  return found
}

/** Returns the text layers that aren't slots. Their text is the same in all posts of the template. */
export function findUnassignedTexts(
  ed: EditorController,
  rootId: string,
  slots: readonly ProposedSlot[],
): string[] {
  const taken = new Set(slots.map(({ nodeId }) => nodeId))
  const others: string[] = []
  visitLayers(ed, rootId, ({ guid, type }) => {
    if (type === 'TEXT' && !taken.has(guid)) others.push(guid)
  })
  return others
}

export function countImageLayers(ed: EditorController, rootId: string): number {
  let count = 0
  visitLayers(ed, rootId, (node) => {
    if (node.guid !== rootId && node.type !== 'INSTANCE' && hasImageFill(node)) count++
  })
  return count
}

/** Returns why a layer can't have a role, or null if it can. */
export function validateSlot(ed: EditorController, nodeId: string, role: SlotRole): string | null {
  const node = ed.engine.readNode(nodeId, { fields: FIELDS })
  if (!node) return t('No layer {id}', { id: nodeId })
  const label = t(ROLE_LABEL[role])
  if (isTextRole(role)) return node.type === 'TEXT' ? null : t('{role} needs a text layer', { role: label })
  if (role === 'logo')
    return isBrandLogo(ed, node)
      ? null
      : t("The logo needs an instance of the Brands library's Logo component")
  if (role === 'picture') return hasImageFill(node) ? null : t('The picture needs an image fill')
  return hasBrandColorFill(ed, node)
    ? null
    : t('{role} needs a fill bound to a Color variable of the Brand collection', { role: label })
}

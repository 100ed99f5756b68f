import { mapNestedValues } from '../../src/shared/document/index.ts'
import { createFileLink, type LinkTarget, parseLinkTarget } from '../../src/shared/links.ts'
import {
  type Annotation,
  type GUID,
  guidKey,
  type Hyperlink,
  type InstanceSwapPreferredValue,
  MODEL,
  type NodeChange,
  type PrototypeAction,
} from '../../src/shared/schema/index.ts'
import { computeAssetKey, isOwnFileKey } from '../assets/keys.ts'
import type { Doc } from '../doc/doc.ts'
import { type FileKeys, isKeyOfFile } from '../doc/file-keys.ts'
import { parseGuidToKeep } from '../doc/record-values.ts'

/** Types of values that can refer to a layer, an asset or an annotation category of the same file. */
const REFERRING_TYPES: ReadonlySet<string> = new Set([
  'Hyperlink',
  'PrototypeAction',
  'Annotation',
  'InstanceSwapPreferredValue',
  'Paint',
  'NodeChange',
])
const LINK_TYPES: ReadonlySet<string> = new Set(['Hyperlink', 'PrototypeAction'])

interface LinkDestination {
  guid?: GUID | undefined
  url?: string | undefined
}

/**
 * Returns a link or prototype action with the destination that `mapDestination` returns. If the new destination isn't
 * in this file, a prototype action keeps its URL but does nothing.
 */
function mapLinkDestination(
  typeName: string,
  value: object,
  mapDestination: (lead: LinkDestination) => LinkDestination,
): object | undefined {
  if (typeName === 'Hyperlink') {
    const { guid, url, ...link } = value as Hyperlink
    const lead = mapDestination({ guid, url })
    return lead.guid || lead.url ? { ...link, ...lead } : undefined
  }
  const { transitionNodeID, connectionURL, ...action } = value as PrototypeAction
  if (action.connectionType === 'URL' || !(transitionNodeID || connectionURL)) return value
  const { guid, url } = mapDestination({ guid: transitionNodeID, url: connectionURL })
  return { ...action, ...(guid && { transitionNodeID: guid }), ...(url && { connectionURL: url }) }
}

const parseLayerUrl = (url: string | undefined): (LinkTarget & { kind: 'node' }) | null => {
  const target = url ? parseLinkTarget(url) : null
  return target?.kind === 'node' ? target : null
}

/**
 * Returns a function that adapts the references in records pasted from another file, because the ids there may belong
 * to unrelated layers here. `isPasted` tells whether the layer with an id was pasted too. Links to other layers get a
 * URL that leads to the original file. If they are pasted back into that file, they refer to the layers directly again.
 */
export function createReferenceAdapter(
  doc: Doc,
  sourceFileKey: string | undefined,
  isPasted: (id: string) => boolean,
): (rec: NodeChange) => NodeChange {
  const isKin = sourceFileKey ? isKeyOfFile(doc.file, sourceFileKey) : !doc.file.key
  const file = isOwnFileKey(sourceFileKey) ? sourceFileKey : undefined
  const change = ({ guid, url }: LinkDestination, isLink: boolean): LinkDestination => {
    const id = guid && guidKey(guid)
    if (id && isPasted(id)) return { guid }
    // a layer may exist only in a branch of this file: a prototype action keeps the layer's id, which becomes valid
    // when the branch is merged, while a link points to the branch
    if (id && isKin && (doc.node(id) || !url || !isLink)) return { guid }
    const address = id && parseLayerUrl(url)?.nodeId !== id ? file && createFileLink(file, id) : url
    const { fileKey, nodeId } = parseLayerUrl(address) ?? {}
    // keep the reference even if the layer was deleted here, as undo can restore it
    const isHere =
      fileKey && isKeyOfFile(doc.file, fileKey) && (doc.node(nodeId) || fileKey === doc.file.address)
    return isHere ? { guid: parseGuidToKeep(nodeId!) } : { url: address }
  }
  const translate = (def: string, value: object): unknown => {
    if (LINK_TYPES.has(def))
      return mapLinkDestination(def, value, (lead) => change(lead, def === 'Hyperlink'))
    if (isKin) return value
    if (def === 'Paint' || def === 'NodeChange') {
      // remove the reference if the brush or pattern layer wasn't pasted
      const field = def === 'Paint' ? 'sourceNodeId' : 'strokeBrush'
      const source = (value as Record<string, GUID | undefined>)[field]
      return source && !isPasted(guidKey(source)) ? { ...value, [field]: undefined } : value
    }
    if (def === 'Annotation') {
      const { categoryId, ...note } = value as Annotation
      return categoryId ? note : value
    }
    // components without a key are listed by their id, so compute the key that they will get
    const { key } = value as InstanceSwapPreferredValue
    if (!key?.includes(':')) return value
    return file && { ...value, key: computeAssetKey(file, key) }
  }
  const targets = isKin ? LINK_TYPES : REFERRING_TYPES
  return (rec) => mapNestedValues(MODEL, 'NodeChange', rec, targets, translate) as NodeChange
}

/**
 * Adds a URL to each link whose destination isn't among the copied layers. Only needed in a branch: its layers have the
 * same ids as those of the main file, so an id alone could lead to the wrong file.
 */
export function addLinkUrls({ address, key }: FileKeys, copied: readonly NodeChange[]): NodeChange[] {
  if (address === key) return [...copied]
  const ids = new Set(copied.map(({ guid }) => guid && guidKey(guid)))
  const tell = ({ guid, url }: LinkDestination): LinkDestination => {
    const id = guid && guidKey(guid)
    return id && !ids.has(id) ? { guid, url: createFileLink(address, id) } : { guid, url }
  }
  return copied.map(
    (rec) =>
      mapNestedValues(MODEL, 'NodeChange', rec, LINK_TYPES, (def, value) =>
        mapLinkDestination(def, value, tell),
      ) as NodeChange,
  )
}

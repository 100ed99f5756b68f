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
 * Returns a link or prototype action with a changed destination. If the destination isn't in this file, an action keeps
 * its URL and does nothing.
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
 * Returns a function that adapts references in pasted records. Ids of another file (`sourceFileKey`, if known) may
 * belong to unrelated layers here; `isPasted` says which ids were pasted too. Links to layers that weren't pasted
 * become links to the original file, where possible. Pasted back into that file, they refer to the layers again.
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
    // the layer may exist only in a branch of this file: an action keeps the id, which is valid after merging, and a
    // link points to the branch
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
      // the brush or pattern layer wasn't pasted
      const field = def === 'Paint' ? 'sourceNodeId' : 'strokeBrush'
      const source = (value as Record<string, GUID | undefined>)[field]
      return source && !isPasted(guidKey(source)) ? { ...value, [field]: undefined } : value
    }
    if (def === 'Annotation') {
      const { categoryId, ...note } = value as Annotation
      return categoryId ? note : value
    }
    // components that have no key yet are listed by their id
    const { key } = value as InstanceSwapPreferredValue
    if (!key?.includes(':')) return value
    return file && { ...value, key: computeAssetKey(file, key) }
  }
  const targets = isKin ? LINK_TYPES : REFERRING_TYPES
  return (rec) => mapNestedValues(MODEL, 'NodeChange', rec, targets, translate) as NodeChange
}

/**
 * Adds the URL of the destination to links whose layers aren't in `copied`. Only needed for branches, which use the ids
 * of their main file but have their own URL.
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

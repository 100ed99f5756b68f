import { mapValue } from '../../src/shared/document/index.ts'
import { fileLink, type LinkTarget, parseLinkTarget } from '../../src/shared/links.ts'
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
import { assetKey, isOurFile } from '../assets/keys.ts'
import type { Doc } from '../doc/doc.ts'
import { type FileNames, isCalled } from '../doc/names.ts'
import { idHere } from '../doc/walk.ts'

/** What names a layer, an asset or a category of its own file. */
const LINKS: ReadonlySet<string> = new Set([
  'Hyperlink',
  'PrototypeAction',
  'Annotation',
  'InstanceSwapPreferredValue',
  'Paint',
  'NodeChange',
])
const LEADING: ReadonlySet<string> = new Set(['Hyperlink', 'PrototypeAction'])

interface Lead {
  guid?: GUID | undefined
  url?: string | undefined
}

/** A link or an action with another end. One that leads nowhere just now keeps the address, and does nothing. */
function withLead(def: string, value: object, change: (lead: Lead) => Lead): object | undefined {
  if (def === 'Hyperlink') {
    const { guid, url, ...link } = value as Hyperlink
    const lead = change({ guid, url })
    return lead.guid || lead.url ? { ...link, ...lead } : undefined
  }
  const { transitionNodeID, connectionURL, ...action } = value as PrototypeAction
  if (action.connectionType === 'URL' || !(transitionNodeID || connectionURL)) return value
  const { guid, url } = change({ guid: transitionNodeID, url: connectionURL })
  return { ...action, ...(guid && { transitionNodeID: guid }), ...(url && { connectionURL: url }) }
}

const layerAt = (url: string | undefined): (LinkTarget & { kind: 'node' }) | null => {
  const target = url ? parseLinkTarget(url) : null
  return target?.kind === 'node' ? target : null
}

/**
 * Reads records of another file, whose ids may be anything's here. `comes` says which layers have places here by now.
 * Links to those that stayed become links to that file, where such links are possible; back in their file, they lead to
 * the layers again. `from` is the file, where that is known.
 */
export function linksHere(
  doc: Doc,
  from: string | undefined,
  comes: (id: string) => boolean,
): (rec: NodeChange) => NodeChange {
  const isKin = from ? isCalled(doc.file, from) : !doc.file.key
  const file = isOurFile(from) ? from : undefined
  const change = ({ guid, url }: Lead, isLink: boolean): Lead => {
    const id = guid && guidKey(guid)
    if (id && comes(id)) return { guid }
    // a screen that only the branch has is here once that is merged; until then a link can lead to the branch
    if (id && isKin && (doc.node(id) || !url || !isLink)) return { guid }
    const address = id && layerAt(url)?.nodeId !== id ? file && fileLink(file, id) : url
    const { fileKey, nodeId } = layerAt(address) ?? {}
    // a layer that was deleted here may come back
    const isHere =
      fileKey && isCalled(doc.file, fileKey) && (doc.node(nodeId) || fileKey === doc.file.address)
    return isHere ? { guid: idHere(nodeId!) } : { url: address }
  }
  const translate = (def: string, value: object): unknown => {
    if (LEADING.has(def)) return withLead(def, value, (lead) => change(lead, def === 'Hyperlink'))
    if (isKin) return value
    if (def === 'Paint' || def === 'NodeChange') {
      // what it was painted with didn't come
      const field = def === 'Paint' ? 'sourceNodeId' : 'strokeBrush'
      const source = (value as Record<string, GUID | undefined>)[field]
      return source && !comes(guidKey(source)) ? { ...value, [field]: undefined } : value
    }
    if (def === 'Annotation') {
      const { categoryId, ...note } = value as Annotation
      return categoryId ? note : value
    }
    // components that have no keys yet go by their ids
    const { key } = value as InstanceSwapPreferredValue
    if (!key?.includes(':')) return value
    return file && { ...value, key: assetKey(file, key) }
  }
  const targets = isKin ? LEADING : LINKS
  return (rec) => mapValue(MODEL, 'NodeChange', rec, targets, translate) as NodeChange
}

/** Says in links to layers that aren't `copied` where those lie, for a file whose ids go by another one's name. */
export function withAddresses({ address, key }: FileNames, copied: readonly NodeChange[]): NodeChange[] {
  if (address === key) return [...copied]
  const ids = new Set(copied.map(({ guid }) => guid && guidKey(guid)))
  const tell = ({ guid, url }: Lead): Lead => {
    const id = guid && guidKey(guid)
    return id && !ids.has(id) ? { guid, url: fileLink(address, id) } : { guid, url }
  }
  return copied.map(
    (rec) =>
      mapValue(MODEL, 'NodeChange', rec, LEADING, (def, value) => withLead(def, value, tell)) as NodeChange,
  )
}

import { mapValue } from '../../src/shared/document/index.ts'
import { fileLink } from '../../src/shared/links.ts'
import { type GUID, guidKey, type Message, MODEL, type NodeChange } from '../../src/shared/schema/index.ts'

const LINKS = new Set(['Hyperlink'])

/**
 * What was copied from another file, with its links to layers that stayed there: their ids mean something else here, so
 * they become links to that file, or end where nobody knows which it was.
 */
export function withLinksBack(message: Message): Message {
  const { pasteFileKey, nodeChanges = [] } = message
  const copied = new Set(nodeChanges.map(({ guid }) => guid && guidKey(guid)))
  const linkBack = (_def: string, link: { guid?: GUID }) => {
    const key = link.guid && guidKey(link.guid)
    if (!key || copied.has(key)) return link
    return pasteFileKey ? { ...link, guid: undefined, url: fileLink(pasteFileKey, key) } : undefined
  }
  const changes = nodeChanges.map(
    (change) => mapValue(MODEL, 'NodeChange', change, LINKS, linkBack) as NodeChange,
  )
  return changes.every((change, i) => change === nodeChanges[i])
    ? message
    : { ...message, nodeChanges: changes }
}

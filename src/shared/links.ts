import { type GUID, guidKey } from './schema/index.ts'

/** Where links lead: to a layer of a file, or out of the application. */
export type LinkTarget =
  | {
      kind: 'node'
      /** Null for the file the link stands in. */
      fileKey: string | null
      nodeId: string
    }
  | { kind: 'url'; url: string }

/** What a stretch of text stores. */
export interface StoredLink {
  url?: string
  guid?: string | GUID
}

const LAYER = /^(\d+)[:-](\d+)$/
const NODE_ID = /[?&#/]node-id=(\d+)(?:[:-]|%3A)(\d+)/i
export const FILE_LINK = 'quorix://file/'

/** What a link may open outside: a document can't start programs of its reader's computer. */
const OUTSIDE = new Set(['http:', 'https:', 'mailto:', 'tel:'])

/** The address, completed where a person left the first part out; null for what isn't one. */
export function normalizeLink(text: string): string | null {
  const link = text.trim()
  if (!link || /[\s<>"]/.test(link)) return null
  if (/^[^@/:?#]+@[^@/:?#]+\.[^@/:?#.]+$/.test(link)) return `mailto:${link}`
  // "localhost:3000" and "example.com:80" name a port, not a scheme
  const bare =
    /^(?:[\p{L}\p{N}-]+\.)+[\p{L}\p{N}-]{2,}(?::\d+)?(?:[/?#]|$)/u.test(link) ||
    /^localhost(?::\d+)?(?:[/?#]|$)/i.test(link)
  const whole = bare ? `https://${link}` : link
  if (!URL.canParse(whole)) return null
  const { protocol, href } = new URL(whole)
  return OUTSIDE.has(protocol) ? href : null
}

const isHost = (text: string, parts: number): boolean => {
  const names = text.split('.')
  return names.length >= parts && names.every((name) => /^[\w-]+$/.test(name))
}

/** The address in a pasted text that is plainly one. Stricter than a link field: "notes.txt" stays words. */
export function pastedLink(text: string): string | null {
  const link = text.trim()
  if (!link || /\s/.test(link)) return null
  if (/^https?:\/\//i.test(link)) return link.split('/', 3)[2].includes('.') ? link : null
  if (link.startsWith('www.') && isHost(link.split(/[/?#]/, 1)[0], 3)) return `https://${link}`
  const [name, host = '', more] = link.split('@', 3)
  if (more !== undefined || !isHost(host, 2)) return null
  if (/^mailto:./i.test(name)) return link
  return name && !/[:/]/.test(name) ? `mailto:${link}` : null
}

const decoded = (text: string): string | null => {
  try {
    return decodeURIComponent(text) || null
  } catch {
    return null
  }
}

/** The file a link names, by one of the application's two forms. */
function fileOf(link: string): string | null {
  if (link.startsWith(FILE_LINK)) return decoded(link.slice(FILE_LINK.length).split(/[/?#]/, 1)[0] ?? '')
  if (!/[?&]editor(?![\w-])/.test(link)) return null
  const file = /[?&]file=([^&#]+)/.exec(link)?.[1]
  return file ? decoded(file) : null
}

/** Reads what a person typed or pasted; `here` are the names of the file being edited. */
export function parseLinkTarget(text: string, here: readonly string[] = []): LinkTarget | null {
  const link = text.trim()
  const layer = LAYER.exec(link)
  if (layer) return { kind: 'node', fileKey: null, nodeId: `${layer[1]}:${layer[2]}` }
  const [file, node] = [fileOf(link), NODE_ID.exec(link)]
  if (file && node)
    return { kind: 'node', fileKey: here.includes(file) ? null : file, nodeId: `${node[1]}:${node[2]}` }
  const url = normalizeLink(link)
  return url ? { kind: 'url', url } : null
}

/** Where a stored link leads; null when that is nowhere a reader may be sent. */
export function hyperlinkTarget(
  link: StoredLink | null | undefined,
  here?: readonly string[],
): LinkTarget | null {
  if (!link) return null
  const { guid, url } = link
  const text =
    typeof guid === 'object' && guid && typeof guid.sessionID === 'number' && typeof guid.localID === 'number'
      ? guidKey(guid)
      : guid
  if (typeof text === 'string' && /^\d+:\d+$/.test(text)) return { kind: 'node', fileKey: null, nodeId: text }
  return url ? parseLinkTarget(url, here) : null
}

/** What a stretch of text keeps of a target. */
export const hyperlinkOf = (target: LinkTarget): { url: string } | { guid: string } => {
  if (target.kind === 'url') return { url: target.url }
  return target.fileKey === null ? { guid: target.nodeId } : { url: fileLink(target.fileKey, target.nodeId) }
}

/** `place`: the name of the layer's frame, for whoever can't look into the file. */
export function fileLink(fileKey: string, nodeId?: string, place?: string | null): string {
  const file = FILE_LINK + encodeURIComponent(fileKey)
  if (!nodeId) return file
  return `${file}?node-id=${nodeId.replace(':', '-')}${place ? `&place=${encodeURIComponent(place)}` : ''}`
}

/** The target as the field of a link shows it. */
export const linkText = (target: LinkTarget): string => {
  if (target.kind === 'url') return target.url
  return target.fileKey === null ? target.nodeId : fileLink(target.fileKey, target.nodeId)
}

import { type GUID, guidKey } from './schema/index.ts'

/** The target of a link: a layer in a file, or a URL outside the application. */
export type LinkTarget =
  | {
      kind: 'node'
      /** Null for a layer of the file that contains the link. */
      fileKey: string | null
      nodeId: string
    }
  | { kind: 'url'; url: string }

/** A link as stored with a range of text. `guid` is the id of a layer in the same file. */
export interface StoredLink {
  url?: string
  guid?: string | GUID
}

const LAYER = /^(\d+)[:-](\d+)$/
const NODE_ID = /[?&#/]node-id=(\d+)(?:[:-]|%3A)(\d+)/i
export const FILE_LINK_PREFIX = 'quorix://file/'

/** URL schemes that a link may open outside the application. Others could start programs on the reader's device. */
const ALLOWED_SCHEMES = new Set(['http:', 'https:', 'mailto:', 'tel:'])

/**
 * Returns the URL for a text that the user typed, adding a missing "https://" or "mailto:". Returns null if it isn't a
 * URL or its scheme isn't allowed.
 */
export function normalizeTypedUrl(text: string): string | null {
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
  return ALLOWED_SCHEMES.has(protocol) ? href : null
}

const isHostName = (text: string, minParts: number): boolean => {
  const names = text.split('.')
  return names.length >= minParts && names.every((name) => /^[\w-]+$/.test(name))
}

/**
 * Returns the URL if a pasted text is clearly one, otherwise null. Stricter than `normalizeTypedUrl`, so that
 * "notes.txt" stays plain text.
 */
export function parsePastedUrl(text: string): string | null {
  const link = text.trim()
  if (!link || /\s/.test(link)) return null
  if (/^https?:\/\//i.test(link)) return link.split('/', 3)[2].includes('.') ? link : null
  if (link.startsWith('www.') && isHostName(link.split(/[/?#]/, 1)[0], 3)) return `https://${link}`
  const [name, host = '', more] = link.split('@', 3)
  if (more !== undefined || !isHostName(host, 2)) return null
  if (/^mailto:./i.test(name)) return link
  return name && !/[:/]/.test(name) ? `mailto:${link}` : null
}

const decodeUriComponentOrNull = (text: string): string | null => {
  try {
    return decodeURIComponent(text) || null
  } catch {
    return null
  }
}

/**
 * Returns the key of the file that a link names, or null. Recognises "quorix://file/KEY" and web links with
 * "?editor&file=KEY".
 */
function extractFileKey(link: string): string | null {
  if (link.startsWith(FILE_LINK_PREFIX))
    return decodeUriComponentOrNull(link.slice(FILE_LINK_PREFIX.length).split(/[/?#]/, 1)[0] ?? '')
  if (!/[?&]editor(?![\w-])/.test(link)) return null
  const file = /[?&]file=([^&#]+)/.exec(link)?.[1]
  return file ? decodeUriComponentOrNull(file) : null
}

/**
 * Parses a layer id or link that the user typed or pasted. `currentFileKeys` lists the keys of the current file, so
 * that links to layers in this file are recognised.
 */
export function parseLinkTarget(text: string, currentFileKeys: readonly string[] = []): LinkTarget | null {
  const link = text.trim()
  const layer = LAYER.exec(link)
  if (layer) return { kind: 'node', fileKey: null, nodeId: `${layer[1]}:${layer[2]}` }
  const [file, node] = [extractFileKey(link), NODE_ID.exec(link)]
  if (file && node)
    return {
      kind: 'node',
      fileKey: currentFileKeys.includes(file) ? null : file,
      nodeId: `${node[1]}:${node[2]}`,
    }
  const url = normalizeTypedUrl(link)
  return url ? { kind: 'url', url } : null
}

/** Returns the target of a stored link. Returns null if the link has no target or may not be opened. */
export function readStoredLink(
  link: StoredLink | null | undefined,
  currentFileKeys?: readonly string[],
): LinkTarget | null {
  if (!link) return null
  const { guid, url } = link
  const text =
    typeof guid === 'object' && guid && typeof guid.sessionID === 'number' && typeof guid.localID === 'number'
      ? guidKey(guid)
      : guid
  if (typeof text === 'string' && /^\d+:\d+$/.test(text)) return { kind: 'node', fileKey: null, nodeId: text }
  return url ? parseLinkTarget(url, currentFileKeys) : null
}

/** Converts a link target to the form in which texts store it. */
export const toStoredLink = (target: LinkTarget): { url: string } | { guid: string } => {
  if (target.kind === 'url') return { url: target.url }
  return target.fileKey === null
    ? { guid: target.nodeId }
    : { url: createFileLink(target.fileKey, target.nodeId) }
}

/**
 * Returns a link to a file or to one of its layers. `frameName` is the name of the frame around the layer, for
 * recipients who can't open the file.
 */
export function createFileLink(fileKey: string, nodeId?: string, frameName?: string | null): string {
  const file = FILE_LINK_PREFIX + encodeURIComponent(fileKey)
  if (!nodeId) return file
  return `${file}?node-id=${nodeId.replace(':', '-')}${frameName ? `&place=${encodeURIComponent(frameName)}` : ''}`
}

/** Returns a link target as text for an input field. */
export const linkInputText = (target: LinkTarget): string => {
  if (target.kind === 'url') return target.url
  return target.fileKey === null ? target.nodeId : createFileLink(target.fileKey, target.nodeId)
}

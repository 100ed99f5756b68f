import {
  CLIP_DIM,
  isFileKey,
  SEARCH_KINDS,
  type SearchDoc,
  type SearchKind,
  type SearchQuery,
  TEXT_DIM,
} from '../../shared/store/index.ts'
import { invalidInputError } from '../workspace/rules.ts'
import { createIndexEntry, type IndexEntry } from './entries.ts'

const MAX_TEXT = 2000
const MAX_THUMB = 1024 * 1024
const LONGEST_NAME = 1000
const LONGEST_ID = 200

export function checkFileKey(value: unknown): string {
  if (!isFileKey(value)) throw invalidInputError('bad file key')
  return value
}

const isKind = (value: unknown): value is SearchKind => SEARCH_KINDS.includes(value as SearchKind)

function checkText(value: unknown, maxLength: number, what: string): string {
  if (typeof value !== 'string' || value.length > maxLength) throw invalidInputError(`bad ${what}`)
  return value
}

const finiteOrZero = (value: unknown) => (Number.isFinite(value) ? (value as number) : 0)

/** Checks a layer's search data, which comes from a page. Returns its fields in the order in which they are stored. */
function parseSearchDoc(value: unknown): SearchDoc {
  if (typeof value !== 'object' || value === null) throw invalidInputError('missing doc')
  const doc = value as Record<keyof SearchDoc, unknown>
  if (!isKind(doc.kind)) throw invalidInputError('bad kind')
  return {
    fileKey: checkFileKey(doc.fileKey),
    fileName: checkText(doc.fileName, LONGEST_NAME, 'file name'),
    nodeId: checkText(doc.nodeId, LONGEST_ID, 'node id'),
    kind: doc.kind,
    name: checkText(doc.name, LONGEST_NAME, 'name'),
    pageId: checkText(doc.pageId, LONGEST_ID, 'page id'),
    pageName: checkText(doc.pageName, LONGEST_NAME, 'page name'),
    version: checkText(doc.version, LONGEST_ID, 'version'),
    text: typeof doc.text === 'string' ? doc.text.slice(0, MAX_TEXT) : '',
    width: finiteOrZero(doc.width),
    height: finiteOrZero(doc.height),
    modifiedAt: finiteOrZero(doc.modifiedAt),
  }
}

const isList = (value: unknown): value is ArrayLike<number> =>
  Array.isArray(value) || (ArrayBuffer.isView(value) && !(value instanceof DataView))

function requireVectorLength(value: unknown, expectedLength: number, vectorName: string): ArrayLike<number> {
  const length = isList(value) ? value.length : 0
  if (length !== expectedLength)
    throw invalidInputError(`${vectorName} vector has ${length} values, not ${expectedLength}`)
  return value as ArrayLike<number>
}

export function parseIndexEntry(value: unknown): IndexEntry {
  const { doc, thumb, vectors } = (value ?? {}) as Record<string, unknown>
  const cleaned = parseSearchDoc(doc)
  if (!(thumb instanceof Uint8Array) || thumb.length > MAX_THUMB) throw invalidInputError('bad thumbnail')
  const { clip, text } = (vectors ?? {}) as Record<string, unknown>
  return createIndexEntry(cleaned, thumb.slice(), {
    clip: requireVectorLength(clip, CLIP_DIM, 'clip'),
    text: requireVectorLength(text, TEXT_DIM, 'text'),
  })
}

export function checkNodeIds(value: unknown): string[] {
  if (!Array.isArray(value) || !value.every((id) => typeof id === 'string'))
    throw invalidInputError('bad node ids')
  return value
}

export function parseSearchQuery(value: unknown): SearchQuery {
  if (typeof value !== 'object' || value === null) throw invalidInputError('missing query')
  const { kinds, sort, fileKey, libraryKey, clip, textVec, text, limit } = value as SearchQuery
  if (kinds !== undefined && !(Array.isArray(kinds) && kinds.every(isKind)))
    throw invalidInputError('bad kinds')
  if (sort !== 'relevance' && sort !== 'modified') throw invalidInputError('bad sort')
  return {
    sort,
    ...(kinds?.length ? { kinds } : {}),
    ...(fileKey === undefined ? {} : { fileKey: checkFileKey(fileKey) }),
    ...(libraryKey === undefined ? {} : { libraryKey: checkText(libraryKey, LONGEST_ID, 'library key') }),
    ...(typeof text === 'string' ? { text } : {}),
    ...(clip === undefined ? {} : { clip: requireVectorLength(clip, CLIP_DIM, 'clip') }),
    ...(textVec === undefined ? {} : { textVec: requireVectorLength(textVec, TEXT_DIM, 'text') }),
    ...(typeof limit === 'number' ? { limit } : {}),
  }
}

import { isObject } from '../json.ts'
/** What writers and readers of design-token files agree on beyond the common standard. */

export const ID = 'com.vuzir.variableId'
export const SCOPES = 'com.vuzir.scopes'
export const CODE_SYNTAX = 'com.vuzir.codeSyntax'
export const ALIAS = 'com.vuzir.aliasData'
export const KIND = 'com.vuzir.type'
export const MODE_NAME = 'com.vuzir.modeName'

export const FIRST_MODE = 'Mode 1'

/** A group's own token: beside "primary/hover" there may be a "primary". */
export const ROOT = '$root'

/** Ids of this document as other files carry them. */
export const vuzirVariableId = (id: string) => `variable:${id}`
export const vuzirCollectionId = (id: string) => `collection:${id}`
/** Null for ids of another form. */
export const localIdOf = (text: string): string | null =>
  /^(?:variable|collection):(\d+:\d+)$/.exec(text)?.[1] ?? null

/** A name's groups and leaf, without blanks and empty parts. */
export const segmentsOf = (name: string): string[] =>
  name
    .split('/')
    .map((part) => part.trim())
    .filter(Boolean)

/** A member of outside JSON, never what every object inherits. */
export const member = (object: unknown, key: string): unknown =>
  isObject(object) && Object.hasOwn(object, key) ? object[key] : undefined

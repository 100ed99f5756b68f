import { isObject } from '../json.ts'
/**
 * The application's own names and rules for design token files, in addition to the common standard. Both writing and
 * reading use them.
 */

export const ID = 'com.vuzir.variableId'
export const SCOPES = 'com.vuzir.scopes'
export const CODE_SYNTAX = 'com.vuzir.codeSyntax'
export const ALIAS = 'com.vuzir.aliasData'
export const KIND = 'com.vuzir.type'
export const MODE_NAME = 'com.vuzir.modeName'

export const FIRST_MODE = 'Mode 1'

/**
 * Name of the token for a variable that has the same name as a group. If there is both "primary" and "primary/hover",
 * the token of "primary" has this name inside the group.
 */
export const ROOT_TOKEN = '$root'

/** Returns the id of a variable in the form that token files contain. */
export const vuzirVariableId = (id: string) => `variable:${id}`
/** Returns the id of a collection in the form that token files contain. */
export const vuzirCollectionId = (id: string) => `collection:${id}`
/**
 * Returns the id that a variable or collection has in the document, from its id in a token file. Returns null if the
 * text isn't such an id.
 */
export const parseVuzirId = (text: string): string | null =>
  /^(?:variable|collection):(\d+:\d+)$/.exec(text)?.[1] ?? null

/** Splits a variable's name into its groups and its last part, without empty parts and surrounding spaces. */
export const splitVariableName = (name: string): string[] =>
  name
    .split('/')
    .map((part) => part.trim())
    .filter(Boolean)

/** Returns a property of an object that comes from outside. Inherited properties such as `constructor` are ignored. */
export const ownProperty = (object: unknown, key: string): unknown =>
  isObject(object) && Object.hasOwn(object, key) ? object[key] : undefined

import { isObject } from '../json.ts'
/** Names and rules for design token files that go beyond the common standard. Both writing and reading use them. */

export const ID = 'com.vuzir.variableId'
export const SCOPES = 'com.vuzir.scopes'
export const CODE_SYNTAX = 'com.vuzir.codeSyntax'
export const ALIAS = 'com.vuzir.aliasData'
export const KIND = 'com.vuzir.type'
export const MODE_NAME = 'com.vuzir.modeName'

export const FIRST_MODE = 'Mode 1'

/** The name of a group's own token, which is needed if there is both "primary" and "primary/hover". */
export const ROOT_TOKEN = '$root'

/** Returns the id of a variable in the form that token files contain. */
export const vuzirVariableId = (id: string) => `variable:${id}`
/** Returns the id of a collection in the form that token files contain. */
export const vuzirCollectionId = (id: string) => `collection:${id}`
/**
 * Returns the document's id of a variable or collection from its form in token files. Null if the text has another
 * form.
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

import { clamp01, hexDigitsToRgba, hslToRgb } from '../design/color.ts'
import { isObject } from '../json.ts'
import type { Color } from '../schema/index.ts'
import { cleanVariableName } from '../variables/names.ts'
import type { Literal, VarType } from '../variables/values.ts'
import { ALIAS, KIND, MODE_NAME, ownProperty, ROOT_TOKEN, SCOPES } from './format.ts'

/**
 * Reads design token files, including those of other programs. Tokens that can't be read are left out, and their names
 * are listed.
 */

export type TokenValue =
  | { kind: 'literal'; value: Literal }
  /** A reference to another token in the same file, by its name. */
  | { kind: 'reference'; name: string }
  /** A reference to a variable that the file doesn't contain. */
  | { kind: 'alias'; target: AliasData; fallback: Literal | null }

export interface AliasData {
  id?: string
  name?: string
  collectionId?: string
  collection?: string
}

type TokenType = Extract<VarType, 'COLOR' | 'FLOAT' | 'BOOLEAN' | 'STRING'>

export interface ParsedToken {
  /** The name including its groups, in the form of a variable's name. */
  name: string
  type: TokenType
  value: TokenValue
  /** The properties for which a variable created from the token is offered. Null if the file doesn't say. */
  scopes: readonly string[] | null
}

export interface ParsedTokenFile {
  modeName: string | null
  tokens: ParsedToken[]
  /** The names of tokens whose type or value isn't supported. */
  unread: string[]
}

const stringOrUndefined = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined

/** Parses a design token file. Throws an error if the text isn't one. */
export function parseTokens(text: string): ParsedTokenFile {
  const root: unknown = JSON.parse(text)
  if (!isObject(root)) throw new Error("The file isn't a design tokens JSON object")
  const tokens = new Map<string, ParsedToken>()
  const unread = new Set<string>()
  const read = (name: string, value: Record<string, unknown>, type: string | null) => {
    if (!name || tokens.has(name)) return
    const token = parseToken(name, value, type)
    if (token) tokens.set(name, token)
    else unread.add(name)
  }
  const walk = (group: Record<string, unknown>, path: string, inherited: string | null) => {
    const type = stringOrUndefined(ownProperty(group, '$type')) ?? inherited
    for (const [key, value] of Object.entries(group)) {
      if (!isObject(value)) continue
      const isToken = Object.hasOwn(value, '$value')
      if (key === ROOT_TOKEN && isToken) read(path, value, type)
      if (key.startsWith('$')) continue
      const name = cleanVariableName(`${path}/${key}`)
      if (isToken) read(name, value, type)
      else walk(value, name, type)
    }
  }
  walk(root, '', null)
  const modeName = stringOrUndefined(ownProperty(ownProperty(root, '$extensions'), MODE_NAME)) ?? null
  return {
    modeName,
    tokens: [...tokens.values()],
    unread: [...unread].filter((name) => !tokens.has(name)),
  }
}

function tokenTypeOf(declaredType: string | null, valueKind: unknown): TokenType | null {
  switch (declaredType) {
    case 'color':
      return 'COLOR'
    case 'number':
    case 'dimension':
    case 'duration':
      return valueKind === 'boolean' ? 'BOOLEAN' : 'FLOAT'
    case 'boolean':
      return 'BOOLEAN'
    case 'string':
    case 'fontFamily':
      return 'STRING'
    default:
      return null
  }
}

function parseToken(
  name: string,
  token: Record<string, unknown>,
  inheritedType: string | null,
): ParsedToken | null {
  const named = stringOrUndefined(ownProperty(token, '$type')) ?? inheritedType
  const extensions = ownProperty(token, '$extensions')
  const type = tokenTypeOf(named, ownProperty(extensions, KIND))
  if (!type) return null
  const json = ownProperty(token, '$value')
  const listed = ownProperty(extensions, SCOPES)
  const scopes = Array.isArray(listed) ? listed.filter((each) => typeof each === 'string') : null
  const reference = typeof json === 'string' && /^\{([^{}]+)\}$/.exec(json.trim())?.[1]
  if (reference) {
    const target = reference.replace(`.${ROOT_TOKEN}`, '').replaceAll('.', '/')
    return { name, type, scopes, value: { kind: 'reference', name: target } }
  }
  const literal = parseLiteral(type, named!, json)
  const alias = ownProperty(extensions, ALIAS)
  if (isObject(alias)) {
    const target = {
      id: stringOrUndefined(ownProperty(alias, 'targetVariableId')),
      name: stringOrUndefined(ownProperty(alias, 'targetVariableName')),
      collectionId: stringOrUndefined(ownProperty(alias, 'targetVariableSetId')),
      collection: stringOrUndefined(ownProperty(alias, 'targetVariableSetName')),
    }
    return { name, type, scopes, value: { kind: 'alias', target, fallback: literal } }
  }
  return literal === null ? null : { name, type, scopes, value: { kind: 'literal', value: literal } }
}

function parseLiteral(type: TokenType, declaredType: string, json: unknown): Literal | null {
  switch (type) {
    case 'COLOR':
      return parseColor(json)
    case 'BOOLEAN':
      if (typeof json === 'number') return json !== 0
      return typeof json === 'boolean' ? json : json === 'true' ? true : json === 'false' ? false : null
    case 'STRING':
      return typeof json === 'number' ? String(json) : (stringOrUndefined(json) ?? null)
    default:
      return parseNumberWithUnit(declaredType, json)
  }
}

/**
 * Reads a number. Lengths must be in pixels and durations in seconds, while plain numbers may have either unit. Returns
 * null for other units.
 */
function parseNumberWithUnit(declaredType: string, json: unknown): number | null {
  if (typeof json === 'number') return json
  const fits = (unit: unknown) =>
    declaredType === 'dimension' ? unit === 'px' : declaredType === 'duration' ? unit === 's' : true
  if (isObject(json)) {
    const value = ownProperty(json, 'value')
    return typeof value === 'number' && fits(ownProperty(json, 'unit')) ? value : null
  }
  const [, number, unit] = /^(-?(?:\d+|\d*\.\d+))(px|s)?$/.exec(stringOrUndefined(json)?.trim() ?? '') ?? []
  return number !== undefined && fits(unit) ? Number(number) : null
}

const HEX = /^#([0-9a-f]{3,4}|[0-9a-f]{6}|[0-9a-f]{8})$/i

export function parseColor(value: unknown): Color | null {
  if (typeof value === 'string') {
    const digits = HEX.exec(value.trim())?.[1]
    return digits ? hexDigitsToRgba(digits) : null
  }
  if (!isObject(value)) return null
  const given = ownProperty(value, 'alpha')
  const a = typeof given === 'number' ? clamp01(given) : 1
  const list = ownProperty(value, 'components')
  const components = Array.isArray(list) ? list.map((each) => (typeof each === 'number' ? each : 0)) : []
  const space = ownProperty(value, 'colorSpace')
  if (components.length >= 3 && (space === 'srgb' || space === 'hsl')) {
    const [x, y, z] = components as [number, number, number]
    const { r, g, b } = space === 'srgb' ? { r: x, g: y, b: z } : hslToRgb({ h: x, s: y / 100, l: z / 100 })
    return { r: clamp01(r), g: clamp01(g), b: clamp01(b), a }
  }
  const hex = parseColor(stringOrUndefined(ownProperty(value, 'hex')))
  return hex && { ...hex, a }
}

/** Parses a colour that a user typed, such as "#fff" or "a1b2c3 50%". */
export function parseColorInput(text: string, defaultAlpha = 1): Color | null {
  const [, digits, percent] = /^\s*#?([0-9a-f]{3}|[0-9a-f]{6})(?:\s*(\d{1,3})\s*%)?\s*$/i.exec(text) ?? []
  const color = digits && hexDigitsToRgba(digits)
  if (!color) return null
  return { ...color, a: percent === undefined ? defaultAlpha : Math.min(100, Number(percent)) / 100 }
}

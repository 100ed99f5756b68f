import { isObject } from '../json.ts'
import { findDomainEntryError } from './allowed-domains.ts'

export interface PluginParameter {
  name: string
  key: string
  description?: string
  /** Whether users may enter any text, not only one of the plugin's suggestions. */
  allowFreeform?: boolean
  optional?: boolean
}
export interface PluginCommand {
  name: string
  command: string
  parameters?: readonly PluginParameter[]
  /** Whether the command can only run with its parameters. */
  parameterOnly?: boolean
}
export type PluginMenuItem =
  { separator: true } | PluginCommand | { name: string; menu: readonly PluginMenuItem[] }

export type PluginEditor = 'vuzir' | 'dev'

/** The content of a plugin's `manifest.json` after it was checked. */
export interface PluginManifest {
  id: string
  name: string
  api: string
  /** Path of the file with the plugin's code, relative to the manifest. */
  main: string
  /** Path of the HTML file for the plugin's window, or several paths by key. */
  ui?: string | Readonly<Record<string, string>>
  editorType?: readonly PluginEditor[]
  capabilities?: readonly string[]
  codegenLanguages?: readonly { label: string; value: string }[]
  documentAccess?: 'dynamic-page'
  networkAccess?: {
    allowedDomains?: readonly string[]
    devAllowedDomains?: readonly string[]
    reasoning?: string
  }
  menu?: readonly PluginMenuItem[]
  parameters?: readonly PluginParameter[]
  relaunchButtons?: readonly { command: string; name: string; multipleSelection?: boolean }[]
  permissions?: readonly string[]
}

/** A plugin's manifest together with the content of its files. */
export interface PluginBundle {
  manifest: PluginManifest
  code: string
  /** HTML of the plugin's windows by key. If there is only one, its key is empty. */
  ui: Record<string, string>
}

export type ManifestResult = { manifest: PluginManifest; warnings: string[] } | { errors: string[] }

type Fields = Record<string, unknown>
const isNonEmptyString = (value: unknown): value is string => typeof value === 'string' && value !== ''

const MAX_KEY_LENGTH = 200
const MAX_MENU_DEPTH = 8

/** Returns the fields in `names` whose values have the given type. */
const pickFieldsOfType = (item: Fields, type: 'string' | 'boolean', ...names: string[]): Fields =>
  Object.fromEntries(names.filter((name) => typeof item[name] === type).map((name) => [name, item[name]]))

function parseParameters(value: unknown, fieldPath: string, errors: string[]): PluginParameter[] | undefined {
  if (value === undefined) return undefined
  if (!Array.isArray(value)) return void errors.push(`${fieldPath}.parameters must be a list`)
  if (value.length === 0)
    return void errors.push(`Expected "${fieldPath}.parameters" to have non-empty parameter list.`)
  const keys = new Set<string>()
  let optional = false
  return value.flatMap((item: unknown, i) => {
    if (
      !isObject(item) ||
      !isNonEmptyString(item.name) ||
      !isNonEmptyString(item.key) ||
      item.key.length > MAX_KEY_LENGTH
    ) {
      errors.push(`${fieldPath}.parameters[${i}] needs a name and a key`)
      return []
    }
    const { name, key } = item
    if (keys.has(key))
      errors.push(
        `Expected "${fieldPath}.parameters" to have unique keys, but got more than one parameter with key: "${key}"`,
      )
    keys.add(key)
    if (item.optional === true) optional = true
    else if (optional)
      errors.push(
        `Optional parameters must be listed last in the parameter list. ${key} not marked as optional.`,
      )
    const rest = {
      ...pickFieldsOfType(item, 'string', 'description'),
      ...pickFieldsOfType(item, 'boolean', 'allowFreeform', 'optional'),
    }
    return [{ name, key, ...rest }]
  })
}

function parseMenuItems(
  value: unknown,
  fieldPath: string,
  errors: string[],
  depth = 0,
): PluginMenuItem[] | undefined {
  if (value === undefined) return undefined
  if (!Array.isArray(value) || depth > MAX_MENU_DEPTH) return void errors.push(`${fieldPath} must be a list`)
  return value.flatMap((item: unknown, i): PluginMenuItem[] => {
    const here = `${fieldPath}[${i}]`
    const refuse = (reason: string) => {
      errors.push(`${here} ${reason}`)
      return []
    }
    if (!isObject(item)) return refuse("isn't a menu item")
    if (item.separator === true) return [{ separator: true }]
    const { name, command } = item
    if (!isNonEmptyString(name)) return refuse('needs a name')
    if (item.menu !== undefined)
      return [{ name, menu: parseMenuItems(item.menu, `${here}.menu`, errors, depth + 1) ?? [] }]
    if (typeof command !== 'string' || command.length > MAX_KEY_LENGTH)
      return refuse('needs a command or a menu')
    const given = parseParameters(item.parameters, here, errors)
    if (item.parameterOnly === true && !given?.length)
      errors.push(`Expected parameters to be defined for "${here}" marked as parameterOnly.`)
    return [
      {
        name,
        command,
        ...(given && { parameters: given }),
        ...pickFieldsOfType(item, 'boolean', 'parameterOnly'),
      },
    ]
  })
}

function parseDomains(
  value: unknown,
  field: 'allowedDomains' | 'devAllowedDomains',
  errors: string[],
): string[] | undefined {
  if (value === undefined) return undefined
  if (!Array.isArray(value)) return void errors.push(`Invalid value for ${field}. It must be a list.`)
  const accepted: string[] = []
  for (const element of value as unknown[]) {
    const entry = typeof element === 'string' ? element.trim() : String(element).slice(0, 200)
    const refuse = (reason: string) => errors.push(`Invalid value for ${field}. '${entry}' ${reason}`)
    const none = entry === 'none' && field === 'allowedDomains'
    const fault = none ? null : findDomainEntryError(element)
    if (accepted.includes(entry)) refuse('is duplicated.')
    else if (fault === 'scheme' && field === 'allowedDomains')
      refuse('must include a scheme, such as https://.')
    else if (fault) refuse('must be a valid URL.')
    else accepted.push(entry)
  }
  return accepted
}

const EDITORS: readonly unknown[] = ['vuzir', 'dev']

/** Checks the paths of the HTML files for a plugin's windows. */
function parseUiFiles(value: unknown, errors: string[]): PluginManifest['ui'] {
  if (value === undefined || isNonEmptyString(value)) return value
  const named = isObject(value) ? Object.entries(value) : []
  if (named.length > 0 && named.every(([key, file]) => key && isNonEmptyString(file)))
    return value as Record<string, string>
  return void errors.push('ui must be a file, or files by name')
}

function parseStringList(value: unknown, field: string, errors: string[]): string[] | undefined {
  if (value === undefined) return undefined
  if (Array.isArray(value) && value.every(isNonEmptyString)) return value
  return void errors.push(`${field} must be a list of texts`)
}

/** Returns `value` if it is a list in which every item has texts for all `requiredKeys`. Otherwise adds an error. */
function parseRecordList<Item>(
  value: unknown,
  field: string,
  requiredKeys: string[],
  errors: string[],
): Item[] | undefined {
  if (value === undefined) return undefined
  const good =
    Array.isArray(value) &&
    value.every((item) => isObject(item) && requiredKeys.every((name) => isNonEmptyString(item[name])))
  if (good) return value as Item[]
  return void errors.push(`${field} must be a list of {${requiredKeys.join(', ')}}`)
}

/**
 * Checks a manifest and reports all errors together. During development it needs no id, because
 * `createDevelopmentPluginId` creates one.
 */
export function parseManifest(raw: unknown, { development = false } = {}): ManifestResult {
  if (!isObject(raw)) return { errors: ['The manifest must be an object'] }
  const errors: string[] = []
  const warnings: string[] = []
  for (const field of development ? ['name', 'api', 'main'] : ['id', 'name', 'api', 'main'])
    if (!isNonEmptyString(raw[field])) errors.push(`The manifest needs a "${field}"`)
  // the application uses such ids to store data in documents, so plugins can't have them
  if (isNonEmptyString(raw.id) && /^quorix\b/i.test(raw.id)) errors.push('The id belongs to the application')
  const { networkAccess: network, editorType, documentAccess } = raw
  if (network !== undefined && !isObject(network)) errors.push('networkAccess must be an object')
  const access = isObject(network) ? network : null
  const editors = parseStringList(editorType, 'editorType', errors)
  const unknown = editors?.filter((each) => !EDITORS.includes(each)) ?? []
  if (unknown.length > 0) warnings.push(`Unknown editorType: ${unknown.join(', ')}`)
  if (!development && access?.devAllowedDomains !== undefined)
    warnings.push('devAllowedDomains counts only while a plugin is in development')

  const manifest: Record<keyof PluginManifest, unknown> = {
    id: isNonEmptyString(raw.id) ? raw.id : '',
    name: raw.name,
    api: raw.api,
    main: raw.main,
    ui: parseUiFiles(raw.ui, errors),
    editorType: editors,
    capabilities: parseStringList(raw.capabilities, 'capabilities', errors),
    codegenLanguages: parseRecordList(raw.codegenLanguages, 'codegenLanguages', ['label', 'value'], errors),
    documentAccess: documentAccess === 'dynamic-page' ? documentAccess : undefined,
    networkAccess: access && {
      allowedDomains: parseDomains(access.allowedDomains, 'allowedDomains', errors),
      devAllowedDomains: parseDomains(access.devAllowedDomains, 'devAllowedDomains', errors),
      ...pickFieldsOfType(access, 'string', 'reasoning'),
    },
    menu: parseMenuItems(raw.menu, 'menu', errors),
    parameters: parseParameters(raw.parameters, 'manifest', errors),
    relaunchButtons: parseRecordList(raw.relaunchButtons, 'relaunchButtons', ['command', 'name'], errors),
    permissions: parseStringList(raw.permissions, 'permissions', errors),
  }
  if (errors.length > 0) return { errors }
  const given = Object.entries(manifest).filter(([, value]) => value != null)
  return { manifest: Object.fromEntries(given) as unknown as PluginManifest, warnings }
}

/** Returns the editors of this application in which a plugin can run. */
export function supportedEditorsOf({
  editorType = ['vuzir'],
}: Pick<PluginManifest, 'editorType'>): PluginEditor[] {
  return editorType.filter((each) => EDITORS.includes(each))
}

/** Returns in English why a plugin can't run in this application, or null if it can. */
export const reasonPluginCannotRun = (manifest: PluginManifest): string | null =>
  supportedEditorsOf(manifest).length > 0 ? null : 'This plugin is made for another editor'

/** Creates an id for a plugin in development from the path of its manifest. */
export function createDevelopmentPluginId(manifestPath: string): string {
  const hash = (start: number, factor: number) => {
    let value = start
    for (let i = 0; i < manifestPath.length; i++)
      value = Math.imul(value ^ manifestPath.charCodeAt(i), factor) >>> 0
    return value.toString(16).padStart(8, '0')
  }
  return `dev:${hash(2166136261, 16777619)}${hash(16777619, 2166136261)}`
}

/**
 * Parses and formats messages of SCIM 2.0, the protocol with which identity providers manage an organisation's people
 * and groups.
 */

const CORE = 'urn:ietf:params:scim:schemas:core:2.0'
export const USER_SCHEMA = `${CORE}:User`
export const GROUP_SCHEMA = `${CORE}:Group`
export const ENTERPRISE_SCHEMA = 'urn:ietf:params:scim:schemas:extension:enterprise:2.0:User'
const MESSAGES = 'urn:ietf:params:scim:api:messages:2.0'

export class ScimError extends Error {
  readonly status: number
  readonly type: string | undefined
  constructor(status: number, detail: string, type?: string) {
    super(detail)
    this.status = status
    this.type = type
  }
  get body() {
    const scimType = this.type && { scimType: this.type }
    return {
      schemas: [`${MESSAGES}:Error`],
      status: String(this.status),
      detail: this.message,
      ...scimType,
    }
  }
}

const invalidRequestError = (detail: string, type = 'invalidValue') => new ScimError(400, detail, type)

type Json = unknown
export type ScimFields = { [name: string]: Json }

/**
 * SCIM attributes that this service reads. Upper and lower case are ignored, because some providers write "DisplayName"
 * instead of "displayName".
 */
const SUPPORTED_ATTRIBUTES = [
  ...['id', 'externalId', 'userName', 'name', 'givenName', 'familyName', 'formatted', 'displayName', 'title'],
  ...['active', 'emails', 'members', 'value', 'display', 'type', 'primary'],
  ...['employeeNumber', 'costCenter', 'organization', 'division', 'department', 'manager', 'managerId'],
  ENTERPRISE_SCHEMA,
]
const ATTRIBUTES_BY_LOWER_CASE = new Map(SUPPORTED_ATTRIBUTES.map((name) => [name.toLowerCase(), name]))

const isFields = (value: Json): value is ScimFields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const toList = (value: Json): Json[] => (Array.isArray(value) ? value : value === undefined ? [] : [value])

interface AttributePath {
  names: string[]
  /** Selects entries of a list, as in `emails[type eq "work"]`. If undefined, all entries are meant. */
  where?: (entry: Json) => boolean
}

/**
 * Parses the path of a SCIM attribute, such as `emails[type eq "work"].value`. Returns null if this service doesn't
 * read the attribute.
 */
function parseAttributePath(text: string): AttributePath | null {
  const lower = text.toLowerCase()
  for (const [start, first] of [
    [ENTERPRISE_SCHEMA, [ENTERPRISE_SCHEMA]],
    [USER_SCHEMA, []],
    [GROUP_SCHEMA, []],
  ] as const)
    if (lower === start.toLowerCase()) return first.length > 0 ? { names: [...first] } : null
    else if (lower.startsWith(`${start.toLowerCase()}:`)) {
      const rest = parseAttributePath(text.slice(start.length + 1))
      return rest && { ...rest, names: [...first, ...rest.names] }
    }
  const [, first = '', filter, last] = /^([\w$-]+)(?:\[(.*)\])?(?:\.([\w$-]+))?$/.exec(text.trim()) ?? []
  const names = [first, ...(last ? [last] : [])].map((name) =>
    ATTRIBUTES_BY_LOWER_CASE.get(name.toLowerCase()),
  )
  if (!first) throw invalidRequestError(`“${text}” isn't a path`, 'invalidPath')
  if (names.includes(undefined)) return null
  return { names: names as string[], ...(filter && { where: createScimFilter(filter) }) }
}

/** Maximum length of a SCIM filter, in characters */
const MAX_FILTER_LENGTH = 1000
const CLAUSE = /^([\w$:.-]+(?:\[[^\]]*\])?(?:\.[\w$-]+)?)\s+eq\s+("(?:[^"\\]|\\.)*"|true|false)$/i

/**
 * Parses a SCIM filter into its conditions. Only `eq` and `and` are supported, because identity providers use nothing
 * else.
 */
function parseFilterConditions(text: string): { path: AttributePath | null; wanted: string }[] {
  if (text.length > MAX_FILTER_LENGTH) throw invalidRequestError('That filter is too long', 'invalidFilter')
  return text.split(/\s+and\s+(?=[^"]*(?:"[^"]*"[^"]*)*$)/i).map((part) => {
    const [, name, value] = CLAUSE.exec(part.trim().replace(/^\((.*)\)$/, '$1')) ?? []
    if (!name || !value)
      throw invalidRequestError(
        'Only filters such as userName eq "ada@example.com" work here',
        'invalidFilter',
      )
    const path = parseAttributePath(name)
    const wanted = String(JSON.parse(value.startsWith('"') ? value : value.toLowerCase())).toLowerCase()
    return { path, wanted }
  })
}

export function createScimFilter(text: string): (entry: Json) => boolean {
  const clauses = parseFilterConditions(text)
  return (entry) =>
    clauses.every(
      ({ path, wanted }) =>
        path !== null && valuesAtPath(entry, path).some((found) => String(found).toLowerCase() === wanted),
    )
}

/** Returns the `userName` that a SCIM filter searches for, in lower case; undefined if the filter has none. */
export const userNameOfFilter = (filter: string): string | undefined =>
  parseFilterConditions(filter).find(({ path }) => path?.names.join() === 'userName')?.wanted

function valuesAtPath(value: Json, { names: [name, ...rest], where }: AttributePath): Json[] {
  if (name === undefined) return toList(value)
  if (!isFields(value)) return []
  const found = toList(value[name])
  const meant = where ? found.filter(where) : found
  return rest.length > 0
    ? meant.flatMap((one) => valuesAtPath(one, { names: rest }))
    : // for an object, such as an email address, take its `value`
      meant.map((one) => (isFields(one) && 'value' in one ? one.value : one))
}

interface PatchOperation {
  op: string
  path?: string
  value?: Json
}

/** Parses the operations in the body of a SCIM PATCH request. */
export function parsePatchOperations(body: Json): PatchOperation[] {
  const operations = isFields(body)
    ? Object.entries(body).find(([key]) => key.toLowerCase() === 'operations')
    : null
  const list = toList(operations?.[1])
  if (list.length === 0 || !list.every(isFields))
    throw invalidRequestError('There are no Operations', 'invalidSyntax')
  return list.map(({ op, path, value }) => {
    const name = String(op).toLowerCase()
    if (!['add', 'replace', 'remove'].includes(name))
      throw invalidRequestError(`“${op}” isn't an operation`, 'invalidSyntax')
    if (path !== undefined && typeof path !== 'string')
      throw invalidRequestError('That path isn’t right', 'invalidPath')
    return { op: name, path, value }
  })
}

/**
 * Applies the operations of a PATCH request to a copy of a person or group, and returns the copy. Ignores attributes
 * that this service doesn't read.
 */
export function applyPatch(resource: ScimFields, operations: readonly PatchOperation[]): ScimFields {
  const next = structuredClone(resource)
  for (const { op, path, value } of operations) {
    if (path !== undefined) {
      const at = parseAttributePath(path)
      if (at) applyOperation(next, op, at, value)
      continue
    }
    if (!isFields(value))
      throw invalidRequestError('An operation without a path needs attributes', 'noTarget')
    for (const [name, one] of Object.entries(value)) {
      const at = /^schemas$|^meta$/i.test(name) ? null : parseAttributePath(name)
      if (at) applyOperation(next, op, at, one)
    }
  }
  return next
}

/** Parses the body of a request that replaces or creates a person or group, and so contains all their attributes. */
export function parseScimResource(body: Json): ScimFields {
  if (!isFields(body)) throw invalidRequestError('There is no resource', 'invalidSyntax')
  return applyPatch({}, [{ op: 'add', value: body }])
}

const LIST_ATTRIBUTES = ['emails', 'members']

function applyOperation(
  fields: ScimFields,
  op: string,
  { names: [name = '', ...rest], where }: AttributePath,
  value: Json,
) {
  const isList = LIST_ATTRIBUTES.includes(name)
  if (isList && (where || rest.length > 0)) {
    const all = toList(fields[name])
    const meant = all.filter((one) => isFields(one) && (!where || where(one))) as ScimFields[]
    if (rest.length > 0) for (const one of meant) applyOperation(one, op, { names: rest }, value)
    else if (op === 'remove') fields[name] = all.filter((one) => !meant.includes(one as ScimFields))
    else for (const one of meant) Object.assign(one, keepSupportedAttributes(value))
    // If no entry matches a path such as `emails[type eq "work"].value`, add the value as a new entry.
    if (meant.length === 0 && rest[0] === 'value' && op !== 'remove') fields[name] = [...all, { value }]
    return
  }
  if (rest.length > 0) {
    const inner = isFields(fields[name]) ? (fields[name] as ScimFields) : {}
    fields[name] = inner
    return applyOperation(inner, op, { names: rest }, value)
  }
  if (isList) {
    const given = toList(value).map((one) => keepSupportedAttributes(isFields(one) ? one : { value: one }))
    const keys = new Set(given.map((one) => one.value))
    const others = toList(fields[name]).filter((one) => !(isFields(one) && keys.has(one.value)))
    if (op === 'remove') fields[name] = value === undefined ? [] : others
    else fields[name] = op === 'add' ? [...others, ...given] : given
  } else if (op === 'remove') delete fields[name]
  else if (isFields(value))
    fields[name] = {
      ...(isFields(fields[name]) && op === 'add' ? fields[name] : {}),
      ...keepSupportedAttributes(value),
    }
  else fields[name] = value
}

/**
 * Removes attributes that this service doesn't read from an object, and corrects upper and lower case in the names of
 * the others. Throws if the value isn't an object.
 */
function keepSupportedAttributes(value: Json): ScimFields {
  if (!isFields(value)) throw invalidRequestError('That value isn’t right')
  const known = Object.entries(value).flatMap(([key, one]) => {
    const name = ATTRIBUTES_BY_LOWER_CASE.get(key.toLowerCase())
    return name && one !== null ? [[name, isFields(one) ? keepSupportedAttributes(one) : one]] : []
  })
  return Object.fromEntries(known)
}

/** Returns an attribute as text, cut off after 400 characters; undefined if it is empty or has another type. */
export const attributeAsText = (value: Json): string | undefined =>
  typeof value === 'string' || typeof value === 'number'
    ? String(value).trim().slice(0, 400) || undefined
    : undefined

/** Parses a boolean attribute. Also accepts text, because some identity providers send "False" instead of `false`. */
export const attributeAsBoolean = (value: Json, defaultValue: boolean): boolean =>
  value === undefined ? defaultValue : String(value).toLowerCase() === 'true'

export const createListResponse = (
  all: readonly ScimFields[],
  query: { startIndex?: string; count?: string },
) => {
  const start = Math.max(1, Math.trunc(Number(query.startIndex ?? 1)) || 1)
  const count = Math.min(MAX_RESULTS, Math.max(0, Math.trunc(Number(query.count ?? MAX_RESULTS)) || 0))
  const Resources = all.slice(start - 1, start - 1 + count)
  return {
    schemas: [`${MESSAGES}:ListResponse`],
    totalResults: all.length,
    startIndex: start,
    itemsPerPage: Resources.length,
    Resources,
  }
}
/** Maximum number of people or groups in one response */
const MAX_RESULTS = 200

const attribute = (name: string, more: ScimFields = {}) => ({
  name,
  type: 'string',
  multiValued: false,
  required: false,
  caseExact: false,
  mutability: 'readWrite',
  returned: 'default',
  uniqueness: 'none',
  ...more,
})
const complex = (name: string, parts: string[], more: ScimFields = {}) =>
  attribute(name, { type: 'complex', subAttributes: parts.map((part) => attribute(part)), ...more })

export const SCHEMAS = [
  {
    id: USER_SCHEMA,
    name: 'User',
    attributes: [
      attribute('userName', { required: true, uniqueness: 'server' }),
      complex('name', ['formatted', 'givenName', 'familyName']),
      attribute('displayName'),
      attribute('title'),
      attribute('active', { type: 'boolean' }),
      complex('emails', ['value', 'type'], { multiValued: true }),
    ],
  },
  {
    id: ENTERPRISE_SCHEMA,
    name: 'Enterprise User',
    attributes: [
      ...['employeeNumber', 'costCenter', 'organization', 'division', 'department'].map((name) =>
        attribute(name),
      ),
      complex('manager', ['value', 'displayName']),
    ],
  },
  {
    id: GROUP_SCHEMA,
    name: 'Group',
    attributes: [
      attribute('displayName', { required: true }),
      complex('members', ['value', 'display'], { multiValued: true }),
    ],
  },
]

export const RESOURCE_TYPES = [
  {
    id: 'User',
    name: 'User',
    endpoint: '/Users',
    schema: USER_SCHEMA,
    schemaExtensions: [{ schema: ENTERPRISE_SCHEMA, required: false }],
  },
  { id: 'Group', name: 'Group', endpoint: '/Groups', schema: GROUP_SCHEMA },
]

export const SERVICE_PROVIDER_CONFIG = {
  schemas: ['urn:ietf:params:scim:schemas:core:2.0:ServiceProviderConfig'],
  patch: { supported: true },
  bulk: { supported: false, maxOperations: 0, maxPayloadSize: 0 },
  filter: { supported: true, maxResults: MAX_RESULTS },
  changePassword: { supported: false },
  sort: { supported: false },
  etag: { supported: false },
  authenticationSchemes: [
    {
      type: 'oauthbearertoken',
      name: 'API token',
      description: 'The token from the organization’s settings',
    },
  ],
}

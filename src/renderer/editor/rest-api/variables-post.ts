import { E_READONLY, type Engine, OK } from '../../../../engine/index.ts'
import { isObject } from '../../../shared/json.ts'
import { restIdOf } from './ids.ts'

/**
 * The number that identifies the REST API as the author of changes. The engine thus keeps them apart from the edits of
 * the user and of agents.
 */
const REST_ACTOR = 2900
const UNDO_LABEL = 'Change variables'
/** How long to wait for the end of a drag that the user is in the middle of, in ms. */
const MAX_DRAG_WAIT_MS = 5000
/** How often to check whether the drag has ended, in ms. */
const DRAG_CHECK_MS = 50
const TYPES = ['BOOLEAN', 'FLOAT', 'STRING', 'COLOR']
/** The largest number of changes in each list of a request. */
const MAX_CHANGES = 10_000

type Fields = Record<string, unknown>
type Action = 'CREATE' | 'UPDATE' | 'DELETE'

export type PostAnswer = { ok: true; answer: Fields } | { ok: false; status: number; message: string }

class RefusedRequest extends Error {}
const refuse = (message: string): never => {
  throw new RefusedRequest(message)
}

interface VariableIndex {
  /** The ids in the document, by the ids in the REST API. */
  ids: Map<string, string>
  /** The ids of collections and variables from libraries. These can only be changed in their own files. */
  remote: Set<string>
  /** For each variable, the ids of the variables to which its values refer. */
  leads: Map<string, string[]>
}

/** Returns information about all variables and collections of the document, for checking a request. */
export function createVariableIndex(engine: Engine): VariableIndex {
  const variables = engine.variables(null, { includeRemote: true })
  const all = [...engine.variableCollections({ includeRemote: true }), ...variables]
  return {
    ids: new Map(all.map((each) => [restIdOf(each), each.id])),
    remote: new Set(all.flatMap(({ id, remote }) => (remote === true ? [id] : []))),
    leads: new Map(
      variables.map(({ id, valuesByMode }) => [
        id,
        Object.values(valuesByMode as Fields).flatMap((value) =>
          isObject(value) && typeof value.alias === 'string' ? [value.alias] : [],
        ),
      ]),
    ),
  }
}

const LISTS = ['variableCollections', 'variableModes', 'variables', 'variableModeValues'] as const
type Body = Record<(typeof LISTS)[number], Fields[]>

function parseRequestBody(given: unknown): Body {
  const body = isObject(given) ? given : refuse('The request needs a JSON object')
  for (const name of Object.keys(body))
    if (!LISTS.includes(name as never)) refuse(`“${name}” isn’t part of the request`)
  const lists = LISTS.map((name): [string, Fields[]] => {
    const list = body[name] ?? []
    if (!Array.isArray(list) || list.length > MAX_CHANGES || !list.every(isObject))
      return refuse(`${name} needs a list of at most ${MAX_CHANGES} changes`)
    return [name, list]
  })
  const result = Object.fromEntries(lists) as Body
  for (const name of LISTS.slice(0, 3))
    for (const [at, change] of result[name].entries()) {
      const isKnown = ['CREATE', 'UPDATE', 'DELETE'].includes(change.action as Action)
      if (!isKnown) refuse(`${name}[${at}].action is CREATE, UPDATE or DELETE`)
      if (change.action !== 'CREATE' && typeof change.id !== 'string') refuse(`${name}[${at}].id is missing`)
      if (change.action === 'CREATE' && typeof change.name !== 'string')
        refuse(`${name}[${at}].name is missing`)
    }
  for (const [at, change] of result.variableModeValues.entries()) {
    const { variableId, modeId, value } = change
    if (typeof variableId !== 'string' || typeof modeId !== 'string')
      refuse(`variableModeValues[${at}] needs variableId and modeId`)
    if (!isVariableValue(value)) refuse(`variableModeValues[${at}].value isn’t a value of a variable`)
  }
  return result
}

const isPart = (part: unknown) => typeof part === 'number' && part >= 0 && part <= 1

function isVariableValue(value: unknown): boolean {
  if (value === null || ['boolean', 'string'].includes(typeof value)) return true
  if (typeof value === 'number') return Number.isFinite(value)
  if (!isObject(value)) return false
  if (value.type === 'VARIABLE_ALIAS') return typeof value.id === 'string'
  const { r, g, b, a = 1 } = value
  return [r, g, b, a].every(isPart)
}

const VALUE_CHECKS: Readonly<Record<string, (value: unknown) => boolean>> = {
  BOOLEAN: (value) => typeof value === 'boolean',
  FLOAT: (value) => typeof value === 'number',
  STRING: (value) => typeof value === 'string',
  COLOR: (value) => isObject(value),
}

/**
 * Applies the changes of a request one by one. A request can give each new item a temporary id, and refer to the item
 * by this id in later changes.
 */
class VariableWriter {
  /** The ids of created items, by the temporary ids in the request. */
  readonly createdIds = new Map<string, string>()
  /** The variables that have been changed to refer to another variable. */
  readonly aliasedVariables = new Set<string>()
  /**
   * The ids of modes, by their temporary ids in the request. A new collection already has one mode, whose temporary id
   * is `initialModeId`.
   */
  readonly #modes = new Map<string, string>()

  constructor(
    readonly engine: Engine,
    readonly model: VariableIndex,
  ) {}

  id(given: unknown, what: string): string {
    const id = String(given ?? '')
    return this.createdIds.get(id) ?? this.model.ids.get(id) ?? refuse(`There is no ${what} ${id}`)
  }

  mode = (given: unknown) => this.#modes.get(String(given)) ?? String(given)

  run(
    command: Parameters<Engine['runCommand']>[0],
    args: Fields,
    changeDescription: string,
  ): string | undefined {
    const { status, created, error } = this.engine.runCommand(command, args)
    if (status !== OK) refuse(`${changeDescription} was refused${error?.code ? ` (${error.code})` : ''}`)
    return created[0]
  }

  storeCreatedId(change: Fields, id: string | undefined): string {
    if (!id) return refuse('Nothing was made')
    if (typeof change.id === 'string') this.createdIds.set(change.id, id)
    return id
  }

  applyCollectionChange(change: Fields): void {
    const { action, name, initialModeId } = change
    if (action === 'CREATE') {
      const id = this.storeCreatedId(
        change,
        this.run('CREATE_VARIABLE_COLLECTION', { name }, `The collection ${name}`),
      )
      const [first] = this.engine.variableCollections().find((each) => each.id === id)?.modes ?? []
      if (first && typeof initialModeId === 'string') {
        this.#modes.set(initialModeId, first.modeId)
        this.createdIds.set(initialModeId, first.modeId)
      }
      return
    }
    const collection = this.id(change.id, 'collection')
    if (this.model.remote.has(collection)) refuse(`${change.id} belongs to a library`)
    if (action === 'DELETE') this.run('DELETE_VARIABLE_COLLECTION', { collection }, `Deleting ${change.id}`)
    else if (name !== undefined)
      this.run('RENAME_VARIABLE_COLLECTION', { collection, name: String(name) }, `Renaming ${change.id}`)
  }

  applyModeChange(change: Fields): void {
    const { action, name } = change
    const known = this.mode(change.id)
    const collection =
      change.variableCollectionId === undefined
        ? this.engine.variableCollections().find(({ modes }) => modes.some(({ modeId }) => modeId === known))
            ?.id
        : this.id(change.variableCollectionId, 'collection')
    if (!collection) refuse(`There is no mode ${change.id}`)
    if (action === 'CREATE') {
      const mode = this.run('ADD_VARIABLE_MODE', { collection, name }, `The mode ${name}`)
      if (mode && typeof change.id === 'string') this.#modes.set(change.id, mode)
      this.storeCreatedId(change, mode)
    } else if (action === 'DELETE')
      this.run('DELETE_VARIABLE_MODE', { collection, mode: known }, `Deleting ${change.id}`)
    else if (name !== undefined)
      this.run(
        'RENAME_VARIABLE_MODE',
        { collection, mode: known, name: String(name) },
        `Renaming ${change.id}`,
      )
  }

  applyVariableChange(change: Fields): void {
    const { action, name, resolvedType: type } = change
    if (action === 'CREATE') {
      if (!TYPES.includes(type as string)) refuse(`The type of ${name} is one of ${TYPES.join(', ')}`)
      const collection = this.id(change.variableCollectionId, 'collection')
      this.setVariableMetadata(
        this.storeCreatedId(
          change,
          this.run('CREATE_VARIABLE', { collection, type, name }, `The variable ${name}`),
        ),
        change,
      )
      return
    }
    const variable = this.id(change.id, 'variable')
    if (this.model.remote.has(variable)) refuse(`${change.id} belongs to a library`)
    if (action === 'DELETE')
      return void this.run('DELETE_VARIABLES', { variables: [variable] }, `Deleting ${change.id}`)
    if (name !== undefined)
      this.run('RENAME_VARIABLE', { variable, name: String(name) }, `Renaming ${change.id}`)
    this.setVariableMetadata(variable, change)
  }

  setVariableMetadata(variableId: string, change: Fields): void {
    const { description, hiddenFromPublishing: hidden, scopes, codeSyntax } = change
    const what = `Changing ${change.id ?? change.name}`
    if (description !== undefined)
      this.run('SET_VARIABLE_DESCRIPTION', { variable: variableId, description: String(description) }, what)
    if (hidden !== undefined)
      this.run('SET_VARIABLE_HIDDEN', { variables: [variableId], hidden: hidden === true }, what)
    if (scopes !== undefined) this.run('SET_VARIABLE_SCOPES', { variables: [variableId], scopes }, what)
    if (isObject(codeSyntax))
      for (const [platform, value] of Object.entries(codeSyntax))
        this.run(
          'SET_VARIABLE_CODE_SYNTAX',
          { variable: variableId, platform, value: String(value ?? '') },
          what,
        )
  }

  applyValueChange({ variableId, modeId, value: given }: Fields): void {
    const variable = this.id(variableId, 'variable')
    const alias =
      isObject(given) && given.type === 'VARIABLE_ALIAS' ? this.id(given.id, 'variable') : undefined
    const type = String(this.engine.variable(variable)?.resolvedType)
    if (given !== null && !alias && !VALUE_CHECKS[type]?.(given))
      refuse(`The value for ${variableId} isn’t a ${type}`)
    const value = alias ? { alias } : isObject(given) ? { a: 1, ...given } : given
    if (alias) this.aliasedVariables.add(variable)
    const mode = this.mode(modeId)
    this.run('SET_VARIABLE_VALUE', { variable, mode, value }, `The value of ${variableId}`)
  }
}

/** Refuses the request if a variable would refer back to itself, because it would then have no value. */
function throwOnAliasCycle({ engine, aliasedVariables }: VariableWriter): void {
  const { leads } = createVariableIndex(engine)
  for (const start of aliasedVariables) {
    const seen = new Set<string>()
    const open = [...(leads.get(start) ?? [])]
    for (let id = open.pop(); id !== undefined; id = open.pop()) {
      if (id === start) refuse(`${engine.variable(start)?.name} would lead back to itself`)
      if (seen.has(id)) continue
      seen.add(id)
      open.push(...(leads.get(id) ?? []))
    }
  }
}

/**
 * Changes variables as a REST API request demands. Either all changes are made, as one undo step, or none.
 * `onEarlyResponse` receives the response just before the changes take effect.
 */
export async function applyVariablesRequest(
  engine: Engine,
  requestBody: unknown,
  onEarlyResponse: (answer: Fields) => void = () => {},
): Promise<PostAnswer> {
  const fail = (status: number, message: string): PostAnswer => ({ ok: false, status, message })
  let body: Body
  try {
    body = parseRequestBody(requestBody)
  } catch (error) {
    return fail(400, (error as Error).message)
  }
  // Wait until the user has finished dragging, so that the drag doesn't become part of this undo step.
  for (const end = performance.now() + MAX_DRAG_WAIT_MS; !engine.idle(); ) {
    if (performance.now() > end || engine.destroyed) return fail(503, 'The file is busy. Try again.')
    await new Promise((done) => setTimeout(done, DRAG_CHECK_MS))
  }
  const status = engine.actorBegin(REST_ACTOR, { label: UNDO_LABEL, undoTo: 0 })
  if (status === E_READONLY) return fail(403, 'This file is read-only')
  if (status !== OK) return fail(503, 'The file is busy. Try again.')
  let isDone = false
  try {
    const writer = new VariableWriter(engine, createVariableIndex(engine))
    for (const change of body.variableCollections) writer.applyCollectionChange(change)
    for (const change of body.variableModes) writer.applyModeChange(change)
    for (const change of body.variables) writer.applyVariableChange(change)
    for (const change of body.variableModeValues) writer.applyValueChange(change)
    throwOnAliasCycle(writer)
    const answer = {
      status: 200,
      error: false,
      meta: { tempIdToRealId: Object.fromEntries(writer.createdIds) },
    }
    onEarlyResponse(answer)
    isDone = true
    return { ok: true, answer }
  } catch (error) {
    const { message } = error as Error
    return fail(
      400,
      error instanceof RefusedRequest ? message : `The variables couldn't be changed: ${message}`,
    )
  } finally {
    engine.actorEnd(!isDone)
  }
}

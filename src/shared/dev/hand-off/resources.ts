/*
 * Checks, sorts and changes lists of links that are attached to layers. Adding, editing and
 * removing leave the given list as it is and return a new one, so the caller has to keep the
 * result. Input is validated before it gets into a record, and a failed check throws a StoreError.
 * The time and the id generator come from the caller.
 */
import { t } from '../../i18n/index.ts'
import { isObject } from '../../json.ts'
import { StoreError } from '../../store/index.ts'
import { DEV_RESOURCE_LIMIT, DEV_RESOURCE_URL_LENGTH, type DevResourceRecord } from '../resource.ts'
import { toSingleLine, validateNodeId } from './validate.ts'

/** The user who makes a change, the time of the change, and a function that generates ids. */
export interface WriteContext {
  userId: string
  now: number
  newId: () => string
}
type Resources = readonly DevResourceRecord[]

const TEXTS = ['id', 'nodeId', 'name', 'url'] as const
export const isDevResource = (value: unknown): value is DevResourceRecord =>
  isObject(value) && TEXTS.every((field) => typeof value[field] === 'string')

/**
 * Returns the trimmed text as entered, not the form that URL would normalize it to. Duplicates are
 * therefore compared by this text.
 */
export function validateLinkUrl(value: unknown): string {
  const url = typeof value === 'string' ? value.trim() : ''
  if (!URL.canParse(url)) throw new StoreError('invalid', 'url is a link (https://…)')
  // The protocol of a parsed URL includes the colon and is in lower case.
  if (!/^https?:$/.test(new URL(url).protocol) || url.length > DEV_RESOURCE_URL_LENGTH)
    throw new StoreError('invalid', `url is an http(s) link of at most ${DEV_RESOURCE_URL_LENGTH} characters`)
  return url
}

/** Returns the name that a user entered for a link, or else the link's host and path. */
function linkNameOrUrl(name: unknown, url: string): string {
  const { hostname, pathname } = new URL(url)
  const place = pathname.replace(/\/+$/, '')
  return toSingleLine(name, 200) ?? (hostname.replace(/^www\./, '') + place).slice(0, 200)
}

const compare = (a: string, b: string) => a.localeCompare(b)

export function filterAndSortResources(
  resources: Resources,
  nodeIds: readonly string[] | null,
): DevResourceRecord[] {
  // A record without a creation time counts as 0. Equal times are ordered by id, so that the order
  // doesn't depend on the input.
  const byAge = (a: DevResourceRecord, b: DevResourceRecord) =>
    (a.createdAt ?? 0) - (b.createdAt ?? 0) || compare(a.id, b.id)
  // The filter has already made a new array, so sorting in place doesn't touch the caller's list.
  if (nodeIds) return resources.filter(({ nodeId }) => nodeIds.includes(nodeId)).sort(byAge)
  return resources.toSorted((a, b) => compare(a.nodeId, b.nodeId) || byAge(a, b))
}

/**
 * When a link is edited, `id` excludes the link itself from the comparison. A new link has no id
 * yet and is compared with the whole list.
 */
const refuseDuplicateLink = (list: Resources, nodeId: string, url: string, id?: string) => {
  if (list.some((each) => each.nodeId === nodeId && each.url === url && each.id !== id))
    throw new StoreError('conflict', t('This layer already has that link'))
}

export function addResource(
  resources: Resources,
  fileKey: string,
  input: { nodeId: unknown; name?: unknown; url: unknown },
  { userId, now, newId }: WriteContext,
): { list: DevResourceRecord[]; added: DevResourceRecord } {
  const nodeId = validateNodeId(input.nodeId)
  const url = validateLinkUrl(input.url)
  // The limit applies per layer, so links of other layers in the list don't count.
  if (resources.filter((each) => each.nodeId === nodeId).length >= DEV_RESOURCE_LIMIT)
    throw new StoreError('invalid', t('You can add up to {n} links to a layer.', { n: DEV_RESOURCE_LIMIT }))
  refuseDuplicateLink(resources, nodeId, url)
  const name = linkNameOrUrl(input.name, url)
  const times = { createdAt: now, updatedAt: now }
  const added = { id: newId(), fileKey, nodeId, name, url, createdBy: userId, ...times }
  return { list: [...resources, added], added }
}

const noResource = () => new StoreError('not-found', 'no such dev resource')

export function editResource(
  resources: Resources,
  id: string,
  patch: { name?: unknown; url?: unknown },
  { now }: Pick<WriteContext, 'now'>,
): { list: DevResourceRecord[]; edited: DevResourceRecord } {
  const old = resources.find((each) => each.id === id)
  if (!old) throw noResource()
  // An undefined field means that it stays as it is. A name that is given but blank is replaced by
  // one derived from the link, using the new URL if there is one.
  const url = patch.url === undefined ? old.url : validateLinkUrl(patch.url)
  if (url !== old.url) refuseDuplicateLink(resources, old.nodeId, url, id)
  const name = patch.name === undefined ? old.name : linkNameOrUrl(patch.name, url)
  const edited = { ...old, url, name, updatedAt: now }
  return { list: resources.map((each) => (each === old ? edited : each)), edited }
}

export function removeResource(list: Resources, id: string): DevResourceRecord[] {
  // An unknown id is an error rather than a removal without effect.
  if (!list.some((each) => each.id === id)) throw noResource()
  return list.filter((each) => each.id !== id)
}

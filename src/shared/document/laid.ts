// Much of what a change says nobody decided: layout worked it out from the rest. Where a colleague did decide it at the same
// moment, that has to count, so changes tell which fields these are.
import {
  type GUID,
  type GuidText,
  guidKey,
  type ItemChange,
  type Message,
  type Vector,
} from '../schema/index.ts'

/** No layer has such a field: what is said of it goes along with a change, and into no record. */
const LAID = 'laid'
const [FROM, PUT, ALONG] = ['from=', 'put=', 'along=']

/** What layout did to a layer, but for its place in a flow: that follows from the order there. */
export interface Laid {
  fields: readonly string[]
  /** How far a group begins from where it did, in its own space, as what lies at its edge has moved. */
  fit?: Vector | undefined
  /** The layers in it that somebody moved, though their places in it are the same as before. */
  put?: readonly GuidText[]
  /** Those of which that is true since they went along with what they are tied to. */
  along?: readonly GuidText[]
}

export function laidBy(guid: GUID, { fields, fit, put = [], along = [] }: Laid): ItemChange {
  const keys = [...fields]
  if (fit) keys.push(`${FROM}${fit.x},${fit.y}`)
  for (const key of put) keys.push(PUT + key)
  for (const key of along) keys.push(ALONG + key)
  return { guid, field: LAID, keys }
}

/** The same for many layers at once: a step may have thousands. */
export const allLaidBy = (fields: readonly string[], layers: readonly GuidText[]): ItemChange => ({
  field: LAID,
  keys: [...fields, ...layers],
})

const isField = (key: string) => !key.includes(':')

/** As much of what is said so as concerns some layers. */
export const laidAmong = (laid: ItemChange, layers: ReadonlySet<GuidText | undefined>): ItemChange => ({
  ...laid,
  keys: laid.keys?.filter((key) => isField(key) || layers.has(key)),
})

export const isLaid = ({ field }: ItemChange): boolean => field === LAID

const NOTHING: ReadonlyMap<GuidText, Laid> = new Map()

/** By layer, what of a message only layout did. */
export function laidIn({ itemChanges }: Message): ReadonlyMap<GuidText, Laid> {
  if (!itemChanges?.some(isLaid)) return NOTHING
  const found = new Map<GuidText, Laid>()
  for (const each of itemChanges) {
    const { guid, keys = [] } = each
    if (!isLaid(each)) continue
    if (!guid) {
      const all: Laid = { fields: keys.filter(isField) }
      for (const key of keys) if (!isField(key)) found.set(key, all)
      continue
    }
    const said = (what: string) => keys.flatMap((key) => (key.startsWith(what) ? key.slice(what.length) : []))
    const [x = 0, y = 0] = (said(FROM)[0]?.split(',') ?? []).map(Number)
    const fit = x || y ? { x, y } : undefined
    found.set(guidKey(guid), { fields: keys, fit, put: said(PUT), along: said(ALONG) })
  }
  return found
}

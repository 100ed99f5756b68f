import { FIELDS_BY_STYLE_SLOT, STYLE_SLOT } from '../styles/styles.ts'

interface TextLayer {
  readonly textData?: {
    readonly characters?: string
    readonly characterStyleIDs?: readonly number[]
    readonly styleOverrideTable?: readonly { readonly styleID?: number }[]
  }
}
type StyleOverride = Readonly<Record<string, unknown>>

/**
 * Returns the styles that the visible characters of a text use. The style of the first character comes first. Returns
 * null if some characters have no style of their own.
 */
function findVisibleStyleOverrides({ textData }: TextLayer): StyleOverride[] | null {
  const { characters = '', characterStyleIDs: ids = [], styleOverrideTable: table = [] } = textData ?? {}
  if (!table.length) return null
  const used = new Set<number>()
  for (let at = 0; at < characters.length; at++) {
    if (/\s/.test(characters[at]!)) continue
    if (!ids[at]) return null
    used.add(ids[at]!)
  }
  const runs = [...used].map((id) => table.find(({ styleID }) => styleID === id))
  return runs.length > 0 && runs.every((run) => run !== undefined) ? (runs as StyleOverride[]) : null
}

/**
 * Returns a text layer with the properties that users see. For example, if a size is set for every single character,
 * the layer's size isn't visible anywhere and is replaced by the size of the first character. Other layers are returned
 * unchanged.
 */
export function withVisibleStyle<Node extends TextLayer>(node: Node): Node {
  const runs = findVisibleStyleOverrides(node)
  const [first] = runs ?? []
  if (!runs || !first) return node
  const own = Object.keys(first).filter(
    (field) => field !== 'styleID' && field !== 'guid' && runs.every((run) => run[field] !== undefined),
  )
  const seen: Record<string, unknown> = Object.fromEntries(own.map((field) => [field, first[field]]))
  // characters with their own properties don't follow a style of the whole text
  for (const slot of ['text', 'fill'] as const) {
    const { field } = STYLE_SLOT[slot]
    if (FIELDS_BY_STYLE_SLOT[slot].some((each) => each in seen)) seen[field] ??= undefined
  }
  return { ...node, ...seen }
}

/** Returns a copy of a text layer for each style that its characters have, in the order of the text. */
export function layerCopiesByStyle<Node extends TextLayer>(node: Node): Node[] {
  const { characters = '', characterStyleIDs: ids = [], styleOverrideTable: table = [] } = node.textData ?? {}
  if (!table.length) return [node]
  const used = new Set<number>()
  for (let at = 0; at < characters.length; at++) if (/\S/.test(characters[at]!)) used.add(ids[at] ?? 0)
  const looks = [...used].map((id) => {
    const {
      styleID: _,
      guid: __,
      ...look
    }: StyleOverride = (id && table.find(({ styleID }) => styleID === id)) || {}
    return { ...node, ...look }
  })
  return looks.length ? looks : [node]
}

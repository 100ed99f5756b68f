import type { NodeTable } from '../../../shared/document/index.ts'
import { type GuidText, guidKey, type NodeChange } from '../../../shared/schema/index.ts'
import type { DocumentFacts, Font } from './document.ts'

/** Fonts by their family and style, without duplicates. */
type FontsByName = Map<string, Font>

/**
 * Matches text that consists only of characters in the application's own font. Other characters may need a fallback
 * font.
 */
const BUNDLED_FONT_CHARACTERS =
  /^[\0-\u{58f}\u{1e00}-\u{22ff}\u{2500}-\u{25ff}\u{fb00}-\u{fb06}\u{fe0f}\u{feff}]*$/u

export function collectDocumentFacts(table: NodeTable): DocumentFacts {
  const types = new Set<string>()
  const fonts: FontsByName = new Map()
  let needsFallbackFont = false
  for (const node of table.nodes.values()) {
    if (node.type) types.add(node.type)
    if (node.fontName || node.textData || node.symbolData) addFontsOfNode(fonts, node)
    if (!needsFallbackFont && node.textData?.characters)
      needsFallbackFont = !BUNDLED_FONT_CHARACTERS.test(node.textData.characters)
  }
  return {
    nodeCount: table.size,
    types: [...types],
    fonts: [...fonts.values()],
    fontsByPage: collectFontsByPage(table),
    needsFallbackFont,
    derivedDataVersion: table.derivedDataVersion,
  }
}

function addFont(fontsByName: FontsByName, font: NodeChange['fontName']) {
  const family = font?.family
  if (typeof family !== 'string' || !family) return
  const style = font?.style || 'Regular'
  const key = `${family}\n${style}`
  if (!fontsByName.has(key)) fontsByName.set(key, { family, style })
}

/**
 * Adds all fonts of a node: the node's font, the fonts of parts of its text, and the fonts in the overrides of an
 * instance.
 */
function addFontsOfNode(fontsByName: FontsByName, node: NodeChange) {
  addFont(fontsByName, node.fontName)
  for (const run of node.textData?.styleOverrideTable ?? []) addFont(fontsByName, run.fontName)
  for (const override of node.symbolData?.symbolOverrides ?? []) addFontsOfNode(fontsByName, override)
}

/** Returns the fonts that each page shows, including those in the main components of its instances. */
function collectFontsByPage({ nodes }: Pick<NodeTable, 'nodes'>): Map<GuidText, Font[]> {
  const children = new Map<GuidText, GuidText[]>()
  for (const [key, node] of nodes) {
    const parent = node.parentIndex && guidKey(node.parentIndex.guid)
    if (!parent || parent === key) continue
    const list = children.get(parent)
    if (list) list.push(key)
    else children.set(parent, [key])
  }

  const pages = new Map<GuidText, GuidText | null>()
  const pageOf = (key: GuidText): GuidText | null => {
    const chain: GuidText[] = []
    let at: GuidText | undefined = key
    let page: GuidText | null = null
    while (at !== undefined) {
      const known = pages.get(at)
      if (known !== undefined) {
        page = known
        break
      }
      const node = nodes.get(at)
      if (!node) break
      chain.push(at)
      if (node.type === 'CANVAS') {
        page = at
        break
      }
      // Mark the layer as having no page before continuing with its parent. If the parents form a cycle, the search
      // then ends here.
      pages.set(at, null)
      at = node.parentIndex && guidKey(node.parentIndex.guid)
    }
    for (const each of chain) pages.set(each, page)
    return page
  }

  const mainOf = (node: NodeChange): GuidText | undefined => {
    const id = node.type === 'INSTANCE' ? node.symbolData?.symbolID : undefined
    const key = id && guidKey(id)
    return key && nodes.has(key) ? key : undefined
  }
  const fontsUnder = new Map<GuidText, FontsByName>()
  const under = (main: GuidText): FontsByName => {
    const known = fontsUnder.get(main)
    if (known) return known
    const seen: FontsByName = new Map()
    // Store the list before it is complete. If a component contains itself, the search then ends instead of running
    // forever.
    fontsUnder.set(main, seen)
    const open = [main]
    const visited = new Set(open)
    for (let key = open.pop(); key !== undefined; key = open.pop()) {
      const node = nodes.get(key)
      if (!node) continue
      addFontsOfNode(seen, node)
      const inner = mainOf(node)
      if (inner) for (const [name, font] of under(inner)) if (!seen.has(name)) seen.set(name, font)
      for (const child of children.get(key) ?? []) {
        if (visited.has(child)) continue
        visited.add(child)
        open.push(child)
      }
    }
    return seen
  }

  const byPage = new Map<GuidText, FontsByName>()
  for (const [key, node] of nodes) {
    const main = mainOf(node)
    if (!node.fontName && !node.textData && !main && !node.symbolData?.symbolOverrides?.length) continue
    const page = pageOf(key)
    if (!page) continue
    let seen = byPage.get(page)
    if (!seen) byPage.set(page, (seen = new Map()))
    addFontsOfNode(seen, node)
    if (main) for (const [name, font] of under(main)) if (!seen.has(name)) seen.set(name, font)
  }
  return new Map(
    [...byPage].filter(([, seen]) => seen.size > 0).map(([page, seen]) => [page, [...seen.values()]]),
  )
}

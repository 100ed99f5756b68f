import { deepEqual } from '../../src/shared/document/index.ts'
import { isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import { parseValuesByMode, toCollectionRecord } from '../../src/shared/variables/records.ts'
import { closestComponent, variantsIn } from '../components/main-components.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { serializeContent } from './content-hash.ts'

type AssetSnapshot = ReadonlyMap<string, unknown>

/**
 * Returns everything that determines how an asset looks, in separate parts. For a variable or collection, each mode is
 * a part. Adding a mode then counts as no change, as no layer uses it yet.
 */
function snapshotAsset(asset: DocNode): AssetSnapshot {
  const { rec, parent } = asset
  if (rec.type === 'VARIABLE') return parseValuesByMode(rec.variableDataValues)
  if (rec.type === 'VARIABLE_SET') {
    const { modes, defaultMode } = toCollectionRecord(rec)
    return new Map([['', defaultMode], ...modes.map(({ id, parentMode = '' }) => [id, parentMode] as const)])
  }
  return new Map<string, unknown>([
    ['content', serializeContent(asset)],
    ['properties', isComponentSet(parent) ? parent!.rec.componentPropDefs : undefined],
  ])
}

const isSnapshotChanged = (before: AssetSnapshot, now: AssetSnapshot) =>
  [...before].some(([part, value]) => !deepEqual(value, now.get(part)))

/** Tracks how assets look before an update, and then finds all layers in the document that look different after it. */
export class AssetChangeTracker {
  readonly #before = new Map<DocNode, AssetSnapshot>()

  constructor(private readonly doc: Doc) {}

  /** Remembers the current look of an asset before it changes. For a component set, remembers each variant. */
  snapshotBeforeUpdate(asset: DocNode) {
    const registry = assetRegistryOf(this.doc)
    // most library assets aren't used, so skip them
    for (const each of isComponentSet(asset) ? variantsIn(asset) : [asset])
      if (!this.#before.has(each) && registry.nodesUsing(each.key).length)
        this.#before.set(each, snapshotAsset(each))
  }

  /** Returns the layers that show a changed asset, directly or through other assets. */
  findAffectedLayers(): Set<DocNode> {
    const registry = assetRegistryOf(this.doc)
    const found = new Set<DocNode>()
    const assets = new Set<DocNode>()
    for (const [asset, before] of this.#before)
      if (asset.page && isSnapshotChanged(before, snapshotAsset(asset))) assets.add(asset)
    for (const asset of assets)
      for (const user of registry.nodesUsing(asset.key)) {
        found.add(user)
        // the user of the asset may be part of a component, or be a style or variable itself; then the layers that use
        // this component, style or variable change too
        assets.add(closestComponent(user) ?? user)
      }
    return found
  }
}

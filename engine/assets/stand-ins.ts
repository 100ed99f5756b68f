import { isMain } from '../../src/shared/document/kinds.ts'
import { isStandIn as isStandInRecord } from '../../src/shared/document/versions.ts'
import { guidKey } from '../../src/shared/schema/index.ts'
import { effectiveKey } from '../components/mains.ts'
import type { DocNode } from '../doc/node.ts'
import type { NodeChange } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { versionHash } from './content.ts'
import { formerKey } from './keys.ts'

/** What stands in for another file's asset here; its `version` is the state of that one's content when it was copied. */
export const isStandIn = ({ rec, parent }: DocNode): boolean => isStandInRecord(rec, parent?.rec)

/** This file's own component that only its instances still show: where it was cut to, it may have changed since. */
export const isCutAway = (node: DocNode): boolean =>
  isMain(node.rec) && !!node.rec.isSoftDeleted && !isStandIn(node)

/** What an asset is called in its own file: of two states of one, a file can call only the first by it. */
export const originKey = ({
  componentKey,
  key,
  sourceLibraryKey,
}: Readonly<NodeChange>): string | undefined => (!sourceLibraryKey && componentKey) || key

/** The state in which an asset leaves this file. What only stands in here stays in the state that its own file gave it. */
export function stateOf(asset: DocNode): string | undefined {
  if (asset.rec.sourceLibraryKey) return asset.rec.version
  return (isMain(asset.rec) && isStandIn(asset) && asset.rec.version) || versionHash(asset)
}

/** Whether an asset here stands in for one of a library, as this build or an earlier one named it. */
export function standsFor(node: DocNode, library: string, { guid, key }: Readonly<NodeChange>): boolean {
  if (!isStandIn(node)) return false
  if (originKey(node.rec) === key) return true
  const id = guidKey(guid!)
  return effectiveKey(node.rec) === id && formerKey(library, id, node.rec.name) === node.rec.key
}

/** Its file has published it by now: from here on updates reach it, as any copy from that library. */
export function adopt(write: Write, standIn: DocNode, library: string, key: string) {
  write.set(standIn, {
    key,
    componentKey: undefined,
    sourceLibraryKey: library,
    version: standIn.rec.version ?? versionHash(standIn),
  })
}

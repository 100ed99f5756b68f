import { statusSince } from '../../../../../shared/dev/statuses.ts'
import type { EditorController } from '../../../controller/controller.ts'
import type { VersionInfo } from '../../../source/contract.ts'

/** A version is saved right after its design was marked; clocks of two machines may differ a little. */
const BEFORE_MS = 5000
const AFTER_MS = 120_000

export function versionAt(versions: readonly VersionInfo[], since: number): VersionInfo | null {
  const marked = since * 1000
  const near = versions.filter(
    ({ createdAt }) => createdAt >= marked - BEFORE_MS && createdAt <= marked + AFTER_MS,
  )
  const distance = ({ createdAt }: VersionInfo) => Math.abs(createdAt - marked)
  return near.sort((a, b) => distance(a) - distance(b))[0] ?? null
}

/** The version that shows a design as it was when it got its status. */
export async function markedVersion(ed: EditorController, design: string): Promise<string | null> {
  const node = ed.engine.readNode(design, { fields: ['pluginData', 'sectionStatusInfo'] })
  const since = node && statusSince(node.pluginData, node.sectionStatusInfo)
  if (!since || !ed.source.listVersions) return null
  return versionAt(await ed.source.listVersions(), since)?.id ?? null
}

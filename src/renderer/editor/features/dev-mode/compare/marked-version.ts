import { versionTitle } from '../../../../../shared/dev/review/mark.ts'
import { devStatusOf, statusIn, statusSince, versionIn } from '../../../../../shared/dev/statuses.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import type { VersionInfo } from '../../../source/contract.ts'

/** A version is saved right after its design was marked. */
const BEFORE_MS = 5000
const AFTER_MS = 120_000

/**
 * The version of designs that were marked before it was noted with them: the one that bears the title which marking gave
 * it, nearest in time; clocks of two machines differ, by minutes too. One that somebody renamed is known by its time.
 */
function versionAt(
  versions: readonly VersionInfo[],
  since: number,
  isMarks: (title: string) => boolean,
): VersionInfo | null {
  const marked = since * 1000
  const distance = ({ createdAt }: VersionInfo) => Math.abs(createdAt - marked)
  const nearest = (among: readonly VersionInfo[]) =>
    [...among].sort((a, b) => distance(a) - distance(b))[0] ?? null
  return (
    nearest(versions.filter(({ title }) => title && isMarks(title))) ??
    nearest(
      versions.filter(({ createdAt }) => createdAt >= marked - BEFORE_MS && createdAt <= marked + AFTER_MS),
    )
  )
}

/** Whether a version's title says that a design of this name, alone or with others, got the status. */
function titlesOf(name: string, status: string | null): (title: string) => boolean {
  const alone = versionTitle([{ name }], status, t)
  // two lists that differ in their length only
  const [some, more] = [2, 3].map((length) => versionTitle(Array(length).fill({ name }), status, t) ?? '')
  const parts = some.split('2')
  const isMany = (title: string) =>
    parts.length === 2 &&
    more === parts.join('3') &&
    title.startsWith(parts[0]) &&
    title.endsWith(parts[1]) &&
    /^\d+$/.test(title.slice(parts[0].length, title.length - parts[1].length))
  return (title) => title === alone || isMany(title)
}

/** The version that shows a design as it was when it got its status. */
export async function markedVersion(ed: EditorController, design: string): Promise<string | null> {
  const node = ed.engine.readNode(design, { fields: ['name', 'pluginData', 'sectionStatusInfo'] })
  const since = node && statusSince(node.pluginData, node.sectionStatusInfo)
  if (!since || !ed.source.listVersions) return null
  const versions = await ed.source.listVersions()
  const noted = versionIn(node.pluginData)
  if (versions.some(({ id }) => id === noted)) return noted
  const status = statusIn(node.pluginData, devStatusOf(node.sectionStatusInfo?.status))
  return versionAt(versions, since, titlesOf(node.name ?? '', status))?.id ?? null
}

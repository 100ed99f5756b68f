import { statusVersionTitle } from '../../../../../shared/dev/review/mark.ts'
import {
  readDevStatus,
  statusIn,
  statusTimestamp,
  statusVersionId,
} from '../../../../../shared/dev/statuses.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import type { VersionInfo } from '../../../source/document-source.ts'

/**
 * When a design gets a status, a version of the file is saved right afterwards. Because clocks differ, the version's
 * time may be earlier than that of the status, by up to this many ms.
 */
const MAX_BEFORE_MS = 5000
/** By how many ms the version's time may be later than that of the status. */
const MAX_AFTER_MS = 120_000

/**
 * Finds the version that was saved when a design got its status, for older designs that don't store the version's id.
 * The version is recognised by its automatic title, because the clocks of two devices can differ by minutes. If it was
 * renamed, its time decides.
 */
function findVersionOfStatus(
  versions: readonly VersionInfo[],
  statusSetAtSeconds: number,
  isStatusTitle: (title: string) => boolean,
): VersionInfo | null {
  const marked = statusSetAtSeconds * 1000
  const distance = ({ createdAt }: VersionInfo) => Math.abs(createdAt - marked)
  const nearest = (among: readonly VersionInfo[]) =>
    [...among].sort((a, b) => distance(a) - distance(b))[0] ?? null
  return (
    nearest(versions.filter(({ title }) => title && isStatusTitle(title))) ??
    nearest(
      versions.filter(
        ({ createdAt }) => createdAt >= marked - MAX_BEFORE_MS && createdAt <= marked + MAX_AFTER_MS,
      ),
    )
  )
}

/**
 * Returns a function that checks whether a version has the automatic title for this status. The title either contains
 * the design's name or says how many designs got the status together.
 */
function createStatusTitleMatcher(designName: string, status: string | null): (title: string) => boolean {
  const alone = statusVersionTitle([{ name: designName }], status, t)
  // The titles for 2 and for 3 designs. Comparing them shows where the number is in the translated text.
  const [some, more] = [2, 3].map(
    (length) => statusVersionTitle(Array(length).fill({ name: designName }), status, t) ?? '',
  )
  const parts = some.split('2')
  const isMany = (title: string) =>
    parts.length === 2 &&
    more === parts.join('3') &&
    title.startsWith(parts[0]) &&
    title.endsWith(parts[1]) &&
    /^\d+$/.test(title.slice(parts[0].length, title.length - parts[1].length))
  return (title) => title === alone || isMany(title)
}

/** Returns the id of the version that shows a design as it was when it got its status, or null if there is none. */
export async function findVersionIdOfStatus(ed: EditorController, designId: string): Promise<string | null> {
  const node = ed.engine.readNode(designId, { fields: ['name', 'pluginData', 'sectionStatusInfo'] })
  const since = node && statusTimestamp(node.pluginData, node.sectionStatusInfo)
  if (!since || !ed.source.listVersions) return null
  const versions = await ed.source.listVersions()
  const noted = statusVersionId(node.pluginData)
  if (versions.some(({ id }) => id === noted)) return noted
  const status = statusIn(node.pluginData, readDevStatus(node.sectionStatusInfo?.status))
  return findVersionOfStatus(versions, since, createStatusTitleMatcher(node.name ?? '', status))?.id ?? null
}

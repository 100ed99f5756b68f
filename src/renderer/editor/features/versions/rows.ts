import { t } from '../../../../shared/i18n/index.ts'
import type { VersionInfo } from '../../source/document-source.ts'

/** The number of versions that the list shows at first. "Show older versions" adds as many again. */
export const VERSIONS_PER_PAGE = 100

export interface VersionFilter {
  showAutosaves: boolean
  /** The user's id. If set, the list contains only versions that this user has edited. */
  onlyYours?: string
}

export type HistoryRow =
  | { type: 'version'; version: VersionInfo }
  | { type: 'group'; id: string; versions: VersionInfo[]; open: boolean }

/**
 * Returns the rows of the version history. Consecutive autosaves are combined into a group that can be expanded.
 * `versions` must be sorted from newest to oldest.
 */
export function buildHistoryRows(
  versions: readonly VersionInfo[],
  { showAutosaves, onlyYours }: VersionFilter,
  openedGroupIds: ReadonlySet<string>,
  selectedVersionId: string | null,
  limit = VERSIONS_PER_PAGE,
): HistoryRow[] {
  const kept = versions
    .slice(0, limit)
    // Old versions have no list of editors, so always include them.
    .filter(({ editors }) => !onlyYours || !editors || editors.includes(onlyYours))
  const onlyAutosaves = kept.every(({ kind }) => kind === 'autosave')
  const rows: HistoryRow[] = []
  let run: VersionInfo[] = []
  const endRun = () => {
    const [first] = run
    if (first && run.length === 1) rows.push({ type: 'version', version: first })
    else if (first) {
      const id = `group-${first.id}`
      const open =
        onlyAutosaves || openedGroupIds.has(id) || run.some((version) => version.id === selectedVersionId)
      rows.push({ type: 'group', id, versions: run, open })
    }
    run = []
  }
  for (const version of kept) {
    if (version.kind === 'autosave') {
      if (showAutosaves) run.push(version)
      continue
    }
    endRun()
    rows.push({ type: 'version', version })
  }
  endRun()
  return rows
}

/**
 * Returns the versions that the list shows, without those in collapsed groups. The arrow keys go through them in this
 * order.
 */
export const visibleVersions = (rows: readonly HistoryRow[]): VersionInfo[] =>
  rows.flatMap((row) => (row.type === 'version' ? [row.version] : row.open ? row.versions : []))

/** Whether the version was created automatically when a branch was created, merged or updated. */
export const isCreatedByBranch = ({ kind }: VersionInfo) =>
  kind === 'branch' || kind === 'merge' || kind === 'update'

const DEFAULT_TITLES: Readonly<Record<VersionInfo['kind'], string>> = {
  autosave: 'Autosaved',
  named: 'Saved version',
  restore: 'Version restored',
  import: 'Imported',
  publish: 'Library published',
  branch: 'Branch created',
  merge: 'Branch merged',
  update: 'Updated from the main file',
}

export function versionTitle({ kind, title }: VersionInfo): string {
  if (!title) return t(DEFAULT_TITLES[kind])
  if (kind === 'branch') return t('Branch “{name}” created', { name: title })
  return kind === 'merge' ? t('Merged “{name}”', { name: title }) : title
}

import { t } from '../../../../shared/i18n/index.ts'
import type { VersionInfo } from '../../source/contract.ts'

/** The list shows this many, and as many more each time somebody asks. */
export const VERSIONS_PAGE = 100

export interface VersionFilter {
  showAutosaves: boolean
  /** A person's id. */
  onlyYours?: string
}

export type HistoryRow =
  | { type: 'version'; version: VersionInfo }
  | { type: 'group'; id: string; versions: VersionInfo[]; open: boolean }

/** Versions, the newest first, as the list shows them: autosaves that follow each other are one row. */
export function historyRows(
  versions: readonly VersionInfo[],
  { showAutosaves, onlyYours }: VersionFilter,
  opened: ReadonlySet<string>,
  selected: string | null,
  shown = VERSIONS_PAGE,
): HistoryRow[] {
  const kept = versions
    .slice(0, shown)
    // of old versions nobody knows who made them
    .filter(({ editors }) => !onlyYours || !editors || editors.includes(onlyYours))
  const onlyAutosaves = kept.every(({ kind }) => kind === 'autosave')
  const rows: HistoryRow[] = []
  let run: VersionInfo[] = []
  const endRun = () => {
    const [first] = run
    if (first && run.length === 1) rows.push({ type: 'version', version: first })
    else if (first) {
      const id = `group-${first.id}`
      const open = onlyAutosaves || opened.has(id) || run.some((version) => version.id === selected)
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

/** The versions in the order in which the arrow keys reach them. */
export const shownVersions = (rows: readonly HistoryRow[]): VersionInfo[] =>
  rows.flatMap((row) => (row.type === 'version' ? [row.version] : row.open ? row.versions : []))

/** Written by what happened to a branch. */
export const isBranching = ({ kind }: VersionInfo) =>
  kind === 'branch' || kind === 'merge' || kind === 'update'

const UNTITLED: Readonly<Record<VersionInfo['kind'], string>> = {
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
  if (!title) return t(UNTITLED[kind])
  if (kind === 'branch') return t('Branch “{name}” created', { name: title })
  return kind === 'merge' ? t('Merged “{name}”', { name: title }) : title
}

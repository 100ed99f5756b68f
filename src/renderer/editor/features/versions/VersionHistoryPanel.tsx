/*
 * Shows the version history and carries out what the user picks in it. The selection is
 * `ui.historyVersion`, which the version preview reads as well; null stands for the current
 * version. `buildHistoryRows` derives the rows from the loaded versions, the filters, the opened
 * groups and the number to show. Actions from a row's menu go through `choose`, which leaves
 * naming to the dialog behind `ui.savepoint` and the undoing of merges to `UndoMergeDialog`. The
 * user's rights and the methods that `source` has decide which actions are offered.
 */
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react'
import { t as say } from '../../../../shared/i18n/index.ts'
import { versionTime } from '../../../../shared/i18n/times.ts'
import type { BranchRecord } from '../../../../shared/store/index.ts'
import { useAccount } from '../../../account/use-account.ts'
import {
  Button,
  ContextMenu,
  EmptyState,
  Icon,
  IconButton,
  MenuButton,
  type MenuEntry,
  ScrollArea,
  Spinner,
  showToast,
  useT,
} from '../../../design/index.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { mayManageFile } from '../../controller/permissions.ts'
import { warnUnlessExportAllowed } from '../../export/permission.ts'
import { createLinkToPosition } from '../../links/link-to-place.ts'
import { openFile } from '../../links/open-file.ts'
import type { VersionInfo } from '../../source/document-source.ts'
import { closeHistory, reloadVersions, restoreVersion, useUndoableMerges, useVersions } from './history.ts'
import {
  buildHistoryRows,
  type HistoryRow,
  isCreatedByBranch,
  VERSIONS_PER_PAGE,
  visibleVersions,
} from './rows.ts'
import { UndoMergeDialog } from './UndoMergeDialog.tsx'
import { VersionRow } from './VersionRow.tsx'
import './versions.css'

/**
 * The version that the open context menu acts on, and the point where the menu appears.
 */
interface RowMenu {
  version: VersionInfo
  x: number
  y: number
}

/** Lists the saved versions of the open file. The user can view, name, duplicate and restore them. */
export function VersionHistoryPanel() {
  const t = useT()
  const ed = useEditor()
  const { source } = ed
  const me = useAccount().state?.user?.id
  const versions = useVersions(ed)
  const merges = useUndoableMerges(ed, versions)
  const selected = useUi((ui) => ui.historyVersion ?? null)
  // Needs both the right and the method. `clear` relies on this when it calls `updateVersion!`,
  // because its menu entry exists only if `canName` is true.
  const canName = useUi(() => mayManageFile(ed)) && source.updateVersion !== undefined
  const canRestore = !useUi((ui) => ui.viewOnly === true) && source.restoreVersion !== undefined
  const [showAutosaves, setShowAutosaves] = useState(true)
  const [onlyYours, setOnlyYours] = useState(false)
  const [opened, setOpened] = useState<ReadonlySet<string>>(new Set())
  const [shown, setShown] = useState(VERSIONS_PER_PAGE)
  const [menu, setMenu] = useState<RowMenu | null>(null)
  const [undoing, setUndoing] = useState<BranchRecord | null>(null)
  const panel = useRef<HTMLElement>(null)
  // Without the focus in the panel, the arrow keys and Escape wouldn't reach `onKeyDown`. The
  // section can take it because of its `tabIndex` of -1.
  useEffect(() => panel.current?.focus(), [])

  const rows = useMemo(
    () =>
      buildHistoryRows(
        versions ?? [],
        { showAutosaves, ...(onlyYours && me && { onlyYours: me }) },
        opened,
        selected,
        shown,
      ),
    [versions, showAutosaves, onlyYours, me, opened, selected, shown],
  )
  const select = (id: string | null) => ed.ui.set({ historyVersion: id })
  const onKeyDown = (event: KeyboardEvent) => {
    // Keys pressed here must not reach the document behind the panel.
    event.stopPropagation()
    // While a row's menu is open, Escape doesn't close the history. The next line then ends the
    // handler.
    if (event.key === 'Escape' && !menu) return closeHistory(ed)
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return
    event.preventDefault()
    const list = visibleVersions(rows)
    // This is -1 when the current version is selected or the selected one isn't among the visible
    // rows. Down then goes to index 0. Down on the last row stays there. Up on index 0 reads
    // `list[-1]`, which is undefined, and so selects the current version. An empty list gives null
    // for both keys.
    const at = list.findIndex(({ id }) => id === selected)
    if (event.key === 'ArrowDown') select(list[Math.min(at + 1, list.length - 1)]?.id ?? null)
    else select(list[at - 1]?.id ?? null)
  }

  // The selection goes back to the current version only if `restoreVersion` reports success.
  // Otherwise the chosen version stays selected.
  const restore = async (version: VersionInfo) => {
    if (await restoreVersion(ed, version)) select(null)
  }
  const duplicate = async ({ id }: VersionInfo) => {
    if (!warnUnlessExportAllowed(ed)) return
    try {
      // The method exists here, since the menu entry is disabled when `source` has no
      // `duplicateVersion`. The toast's action opens the copy by the key that the call returns.
      const { fileKey, name } = await source.duplicateVersion!(id)
      showToast({
        message: say('Duplicated to Drafts'),
        action: { label: say('Open'), onAction: () => void openFile(fileKey, { title: name }) },
      })
    } catch {
      showToast({ kind: 'error', message: say("The version couldn't be duplicated") })
    }
  }
  // Overwrites both texts with empty ones and keeps the version itself. The list is loaded again
  // only after the update succeeded.
  const clear = ({ id }: VersionInfo) =>
    source.updateVersion!(id, { title: '', description: '' }).then(reloadVersions, () =>
      showToast({ kind: 'error', message: say("The version couldn't be saved") }),
    )
  // Creating the link and writing it to the clipboard share one `try`, so a failure of either
  // shows the same message.
  const copyLink = async ({ id }: VersionInfo) => {
    try {
      await navigator.clipboard.writeText(await createLinkToPosition(source.fileKey!, { versionId: id }))
      showToast({ message: say('Copied link to clipboard') })
    } catch {
      showToast({ kind: 'error', message: say('Failed to copy link') })
    }
  }
  // Versions that a branch created can't be named or cleared, whatever rights the user has.
  // Undoing a merge needs an entry in `merges` and also `canRestore`, because it restores an
  // earlier version of the file.
  const entriesOf = (version: VersionInfo): MenuEntry[] => {
    const isNamed = !isCreatedByBranch(version) && canName
    const { title, description } = version
    return [
      ...(isNamed ? [{ id: 'name', label: title ? t('Edit version info') : t('Name this version') }] : []),
      {
        id: 'restore',
        label: isCreatedByBranch(version) ? t('Restore') : t('Restore this version'),
        disabled: !canRestore,
      },
      { id: 'duplicate', label: t('Duplicate'), disabled: !source.duplicateVersion },
      ...(isNamed
        ? [{ id: 'clear', label: t('Delete version info'), disabled: !title && !description }]
        : []),
      { id: 'link', label: t('Copy link') },
      ...(merges.has(version.id) && canRestore
        ? (['-', { id: 'undo-merge', label: t('Undo merge') }] as const)
        : []),
    ]
  }
  // Takes the ids that `entriesOf` gives out; a double click on a row passes `name` directly. An
  // id without a test of its own ends in the last branch, which is meant for `undo-merge`, so a
  // new menu entry needs its test above that.
  const choose = (version: VersionInfo, id: string) => {
    setMenu(null)
    if (id === 'name') ed.ui.set({ savepoint: { version } })
    else if (id === 'restore') void restore(version)
    else if (id === 'duplicate') void duplicate(version)
    else if (id === 'clear') void clear(version)
    else if (id === 'link') void copyLink(version)
    else setUndoing(merges.get(version.id) ?? null)
  }
  const row = (version: VersionInfo) => (
    <VersionRow
      key={version.id}
      version={version}
      selected={version.id === selected}
      onClick={() => select(version.id)}
      onDoubleClick={() => canName && !isCreatedByBranch(version) && choose(version, 'name')}
      onMenu={(x, y) => setMenu({ version, x, y })}
    />
  )
  // The filter for the user's own versions is offered only when the account's id is known, as
  // `buildHistoryRows` gets no `onlyYours` without it.
  const filters: MenuEntry[] = [
    { id: 'autosaves', label: t('Show autosaved versions'), checked: showAutosaves },
    ...(me ? [{ id: 'yours', label: t('Only your versions'), checked: onlyYours }] : []),
  ]
  return (
    <section
      ref={panel}
      className="versions"
      aria-label={t('Version history')}
      tabIndex={-1}
      onKeyDown={onKeyDown}
    >
      <header>
        <h2>{t('Version history')}</h2>
        <MenuButton
          label={t('Filter')}
          tooltip
          align="end"
          entries={filters}
          onSelect={(id) => (id === 'yours' ? setOnlyYours(!onlyYours) : setShowAutosaves(!showAutosaves))}
        >
          <Icon name="24.filter" />
        </MenuButton>
        {canName && source.saveVersion && (
          <IconButton
            icon="24.plus"
            label={t('Add to version history')}
            onClick={() => ed.ui.set({ savepoint: { version: null } })}
          />
        )}
        <IconButton icon="24.close.small" label={t('Close')} onClick={() => closeHistory(ed)} />
      </header>
      {versions === undefined ? (
        <div className="versions-wait">
          <Spinner />
        </div>
      ) : versions === null ? (
        <EmptyState icon="24.warning" title={t("The versions couldn't be read")} />
      ) : (
        <ScrollArea role="listbox" aria-label={t('Versions')}>
          <button
            type="button"
            role="option"
            tabIndex={-1}
            aria-selected={selected === null}
            className="version-row"
            onClick={() => select(null)}
          >
            <i />
            <b>{t('Current version')}</b>
          </button>
          {rows.map((each) =>
            each.type === 'version' ? (
              row(each.version)
            ) : (
              <AutosaveGroup
                key={each.id}
                group={each}
                onToggle={() => setOpened(toggleInSet(opened, each.id))}
              >
                {each.versions.map(row)}
              </AutosaveGroup>
            ),
          )}
          {versions.length > shown && (
            <Button variant="ghost" fullWidth onClick={() => setShown(shown + VERSIONS_PER_PAGE)}>
              {t('Show older versions')}
            </Button>
          )}
        </ScrollArea>
      )}
      {selected && canRestore && (
        <footer>
          <Button onClick={() => select(null)}>{t('Cancel')}</Button>
          <Button
            variant="primary"
            onClick={() => {
              // Searches all loaded versions and not the rows, so a selected version can be
              // restored even if the filters hide it.
              const version = versions?.find(({ id }) => id === selected)
              if (version) void restore(version)
            }}
          >
            {t('Restore this version')}
          </Button>
        </footer>
      )}
      {menu && (
        <ContextMenu
          at={menu}
          entries={entriesOf(menu.version)}
          onSelect={(id) => choose(menu.version, id)}
          onClose={() => setMenu(null)}
        />
      )}
      {undoing && (
        <UndoMergeDialog
          ed={ed}
          branch={undoing}
          versions={versions ?? []}
          merges={merges}
          onDone={() => setUndoing(null)}
        />
      )}
    </section>
  )
}

/**
 * Returns a copy, because React and the `useMemo` for the rows notice only a new object. `delete`
 * returns false when the id was absent, and then it is added: a set with `a` becomes empty, and an
 * empty one gets `a`.
 */
function toggleInSet(set: ReadonlySet<string>, id: string): ReadonlySet<string> {
  const next = new Set(set)
  if (!next.delete(id)) next.add(id)
  return next
}

interface GroupProps {
  group: Extract<HistoryRow, { type: 'group' }>
  onToggle: () => void
  children: React.ReactNode
}

function AutosaveGroup({ group: { versions, open }, onToggle, children }: GroupProps) {
  const t = useT()
  // The first version counts as the newest and the last as the oldest, so a group must be in that
  // order and can't be empty. The row shows the newest time, and its tooltip the span between
  // both.
  const [newest, oldest] = [versions[0]!, versions.at(-1)!]
  return (
    <div role="group" aria-label={t('Autosaved versions')}>
      <button type="button" className="version-group" aria-expanded={open} onClick={onToggle}>
        <Icon name={open ? '16.chevron.down' : '16.chevron.right'} />
        <span>{t('{n} autosaved versions', { n: versions.length })}</span>
        <time title={`${versionTime(oldest.createdAt)} – ${versionTime(newest.createdAt)}`}>
          {versionTime(newest.createdAt)}
        </time>
      </button>
      {open && children}
    </div>
  )
}

/*
 * Shows a main file's branches by tab and runs commands on them. An effect reads the list for the
 * current tab and reads it again after store events. Commands don't touch the list themselves, so
 * their results appear through such a reread. Apart from starting a rename, they get the key of
 * the branch's file from `ensureBranchFile`, which may have to download it. A failed read replaces
 * the list with a message, while a failed command shows a toast.
 */
import { useEffect, useState } from 'react'
import { t as say } from '../../../shared/i18n/index.ts'
import { steppedTimeAgo } from '../../../shared/i18n/times.ts'
import {
  type BranchRecord,
  type BranchTab,
  errorMessageForUsers,
  type StoreClient,
} from '../../../shared/store/index.ts'
import {
  Button,
  Dialog,
  EmptyState,
  Icon,
  MenuButton,
  type MenuEntry,
  RenameField,
  ScrollArea,
  SegmentedControl,
  Spinner,
  showToast,
  useT,
} from '../../design/index.ts'
import { BranchBadge } from './BranchBadge.tsx'
import { ensureBranchFile } from './branch-file.ts'
import './branches.css'

const TABS: readonly { value: BranchTab; label: string }[] = [
  { value: 'active', label: 'Active' },
  { value: 'archived', label: 'Archived' },
  { value: 'yours', label: 'Yours' },
]

/**
 * Returns a key that identifies a branch in the list. A branch from another device may have no local file yet, only the
 * key of its shared file.
 */
const branchRowKey = ({ branchFileKey, branchKey }: BranchRecord) => branchFileKey || (branchKey ?? '')

interface BranchesDialogProps {
  branches: StoreClient['branches']
  mainFileKey: string
  /** Whether the user may create, rename and archive branches. Users with view access to the main file may not. */
  canManage: boolean
  /** Opens a branch, or the main file if `branch` is null. */
  onOpen: (branch: BranchRecord | null) => void
  /** Starts creating a branch. Without this function the dialog has no "Create branch" button. */
  onCreate?: () => void
  /** Opens the review of a branch's changes. Without this function the menus have no command for it. */
  onReview?: (branchFileKey: string) => void
  onClose: () => void
}

/** Lists the branches of a main file, and lets the user open, rename, archive and restore them. */
export function BranchesDialog(props: BranchesDialogProps) {
  const { branches, mainFileKey, canManage, onOpen, onCreate, onReview, onClose } = props
  const t = useT()
  const [tab, setTab] = useState<BranchTab>('active')
  // Null means that the tab hasn't been read yet and shows the spinner, while an empty array shows
  // "No branches here".
  const [list, setList] = useState<readonly BranchRecord[] | null>(null)
  // An empty string is still a failure, one without a text for users, so the rendering compares
  // with null.
  const [failure, setFailure] = useState<string | null>(null)
  // Holds a row key and not a file key, because a branch from another device may have no local
  // file yet.
  const [renaming, setRenaming] = useState<string | null>(null)
  useEffect(() => {
    // Cleared on cleanup, so that a late answer for the previous tab can't replace the new tab's
    // list.
    let open = true
    const read = () =>
      branches.list(mainFileKey, tab).then(
        (found) => {
          if (!open) return
          setList(found)
          setFailure(null)
        },
        (error) => open && setFailure(errorMessageForUsers(error) ?? ''),
      )
    // The old tab's rows are dropped before the first read. Rereads after an event skip this, so
    // the visible list stays until the new one arrives.
    setList(null)
    setFailure(null)
    void read()
    const stop = branches.watch((event) => event.type !== 'branch.main-changed' && void read())
    return () => {
      open = false
      stop()
    }
  }, [branches, mainFileKey, tab])
  // Starts a command without waiting for it. Failures end in the toast here, so callers need no
  // error handling of their own.
  const change = (work: Promise<unknown>) =>
    void work.catch((error) =>
      showToast({
        kind: 'error',
        message: say('Couldn’t change the branch: {error}', { error: errorMessageForUsers(error) ?? '' }),
      }),
    )
  // A null key means that the user cancelled, and the command is then dropped without a message.
  // `run` is awaited so that its failure reaches `change`.
  const runWithBranchFile = async (branch: BranchRecord, run: (branchFileKey: string) => unknown) => {
    const fileKey = await ensureBranchFile(branches, branch)
    if (fileKey) await run(fileKey)
  }
  // The ids come from `entries`. Any id not named here restores the branch, so a new menu entry
  // needs its own case before the last one.
  const runCommand = (branch: BranchRecord, id: string) => {
    if (id === 'rename') setRenaming(branchRowKey(branch))
    else if (id === 'review') change(runWithBranchFile(branch, (key) => onReview?.(key)))
    else if (id === 'archive') change(runWithBranchFile(branch, (key) => branches.archive(key)))
    else change(runWithBranchFile(branch, (key) => branches.restore(key)))
  }
  // With `canManage`, an archived branch gets Rename and Restore, but a merged one gets only
  // Rename. If nothing applies, the array is empty and the row has no menu button.
  const entries = ({ status }: BranchRecord): MenuEntry[] => [
    ...(onReview && status === 'active' ? [{ id: 'review', label: t('Review and merge changes…') }] : []),
    ...(canManage ? [{ id: 'rename', label: t('Rename') }] : []),
    ...(canManage && status === 'active' ? [{ id: 'archive', label: t('Archive') }] : []),
    ...(canManage && status === 'archived' ? [{ id: 'restore', label: t('Restore') }] : []),
  ]
  return (
    <Dialog
      open
      size="medium"
      title={t('Branches')}
      onClose={onClose}
      className="branch-list"
      footer={
        <>
          <Button onClick={() => onOpen(null)}>{t('Go to main file')}</Button>
          {canManage && onCreate && (
            <Button variant="primary" onClick={onCreate}>
              {t('Create branch…')}
            </Button>
          )}
        </>
      }
    >
      <SegmentedControl
        label={t('Branches')}
        value={tab}
        options={TABS.map(({ value, label }) => ({ value, label: t(label) }))}
        onChange={setTab}
      />
      {failure !== null ? (
        <EmptyState icon="24.branch" title={failure} />
      ) : !list ? (
        <div className="branch-wait">
          <Spinner />
        </div>
      ) : list.length === 0 ? (
        <EmptyState icon="24.branch" title={t('No branches here')} />
      ) : (
        <ScrollArea>
          {list.map((branch) => (
            <div key={branchRowKey(branch)} className="branch-row">
              {renaming === branchRowKey(branch) ? (
                <RenameField
                  label={t('Branch name')}
                  value={branch.name}
                  onDone={(name) => {
                    // Editing ends before the rename is sent, and also when there is no name, in
                    // which case the branch keeps its old one.
                    setRenaming(null)
                    if (name) change(runWithBranchFile(branch, (key) => branches.rename(key, name)))
                  }}
                />
              ) : (
                <button type="button" onClick={() => onOpen(branch)}>
                  <span>{branch.name}</span>
                  <small>{steppedTimeAgo(branch.createdAt)}</small>
                </button>
              )}
              <BranchBadge branch={branch} />
              {entries(branch).length > 0 && (
                <MenuButton
                  label={t('More options')}
                  align="end"
                  entries={() => entries(branch)}
                  onSelect={(id) => runCommand(branch, id)}
                >
                  <Icon name="24.more" />
                </MenuButton>
              )}
            </div>
          ))}
        </ScrollArea>
      )}
    </Dialog>
  )
}

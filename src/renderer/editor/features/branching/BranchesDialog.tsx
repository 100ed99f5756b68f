import { useEffect, useState } from 'react'
import { t as say } from '../../../../shared/i18n/index.ts'
import { type BranchRecord, type BranchTab, failureText } from '../../../../shared/store/index.ts'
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
} from '../../../design/index.ts'
import { openFile } from '../../links/open-file.ts'
import { ago } from './ago.ts'
import { BranchBadge } from './BranchTitle.tsx'
import type { Branching } from './state.ts'

const TABS: readonly { value: BranchTab; label: string }[] = [
  { value: 'active', label: 'Active' },
  { value: 'archived', label: 'Archived' },
  { value: 'yours', label: 'Yours' },
]

/** The branches of the open file, or of the main file of an open branch. */
export function BranchesDialog({ branching, tab }: { branching: Branching; tab: BranchTab }) {
  const t = useT()
  const { branches, mainFileKey, fileKey } = branching
  const [list, setList] = useState<readonly BranchRecord[] | null>(null)
  const [renaming, setRenaming] = useState<string | null>(null)
  useEffect(() => {
    let open = true
    const read = () =>
      branches.list(mainFileKey, tab).then(
        (found) => open && setList(found),
        () => open && setList([]),
      )
    setList(null)
    void read()
    const stop = branches.watch((event) => event.type !== 'branch.main-changed' && void read())
    return () => {
      open = false
      stop()
    }
  }, [branches, mainFileKey, tab])
  const close = () => branching.open(null)
  const show = (key: string, title: string) => {
    close()
    if (key !== fileKey) void openFile(key, { title })
  }
  const change = (work: Promise<unknown>) =>
    void work.catch((error) =>
      showToast({
        kind: 'error',
        message: say('Couldn’t change the branch: {error}', { error: failureText(error) ?? '' }),
      }),
    )
  const act = (branch: BranchRecord, id: string) => {
    const { branchFileKey } = branch
    if (id === 'review') branching.open({ kind: 'review', branchFileKey })
    else if (id === 'rename') setRenaming(branchFileKey)
    else if (id === 'archive') change(branches.archive(branchFileKey))
    else change(branches.restore(branchFileKey))
  }
  const entries = ({ status }: BranchRecord): MenuEntry[] => [
    ...(status === 'active' ? [{ id: 'review', label: t('Review and merge changes…') }] : []),
    { id: 'rename', label: t('Rename') },
    ...(status === 'active' ? [{ id: 'archive', label: t('Archive') }] : []),
    ...(status === 'archived' ? [{ id: 'restore', label: t('Restore') }] : []),
  ]
  return (
    <Dialog
      open
      size="medium"
      title={t('Branches')}
      onClose={close}
      className="branch-list"
      footer={
        <>
          <Button onClick={() => show(mainFileKey, '')}>{t('Go to main file')}</Button>
          {mainFileKey === fileKey && (
            <Button variant="primary" onClick={() => branching.open({ kind: 'create' })}>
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
        onChange={(next) => branching.open({ kind: 'branches', tab: next })}
      />
      {!list ? (
        <div className="branch-wait">
          <Spinner />
        </div>
      ) : list.length === 0 ? (
        <EmptyState icon="24.branch" title={t('No branches here')} />
      ) : (
        <ScrollArea>
          {list.map((branch) => (
            <div key={branch.branchFileKey} className="branch-row">
              {renaming === branch.branchFileKey ? (
                <RenameField
                  label={t('Branch name')}
                  value={branch.name}
                  onDone={(name) => {
                    setRenaming(null)
                    if (name) change(branches.rename(branch.branchFileKey, name))
                  }}
                />
              ) : (
                <button type="button" onClick={() => show(branch.branchFileKey, branch.name)}>
                  <span>{branch.name}</span>
                  <small>{ago(branch.createdAt)}</small>
                </button>
              )}
              <BranchBadge branch={branch} />
              <MenuButton
                label={t('More options')}
                align="end"
                entries={() => entries(branch)}
                onSelect={(id) => act(branch, id)}
              >
                <Icon name="24.more" />
              </MenuButton>
            </div>
          ))}
        </ScrollArea>
      )}
    </Dialog>
  )
}

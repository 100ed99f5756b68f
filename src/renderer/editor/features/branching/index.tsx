import { t } from '../../../../shared/i18n/index.ts'
import { type BranchRecord, errorMessageForUsers } from '../../../../shared/store/index.ts'
import { showToast } from '../../../design/index.ts'
import { BranchesDialog } from '../../../files/branches/BranchesDialog.tsx'
import { ensureBranchFile } from '../../../files/branches/branch-file.ts'
import { runEditorCommand } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { mayManageFile } from '../../controller/permissions.ts'
import { openFile } from '../../links/open-file.ts'
import type { Feature } from '../../registry.ts'
import { isPageVisible } from '../../session/scheduling.ts'
import { undoLimitOf } from '../../session/undo-limit.ts'
import { BranchTitle } from './BranchTitle.tsx'
import { CreateBranchDialog } from './CreateBranchDialog.tsx'
import { MainChangedNotice } from './MainChangedNotice.tsx'
import { MergedNotice } from './MergedNotice.tsx'
import { BranchReview } from './review/BranchReview.tsx'
import { UpdateFromMainDialog } from './review/UpdateFromMainDialog.tsx'
import { type Branching as BranchingService, branchingOf, useBranching } from './state.ts'

function BranchNoticesAndDialogs() {
  const branching = branchingOf(useEditor())
  const window = useBranching((state) => state.window)
  if (!branching) return null
  return (
    <>
      <MainChangedNotice />
      <MergedNotice />
      {window?.kind === 'create' && <CreateBranchDialog branching={branching} />}
      {window?.kind === 'branches' && <AllBranchesDialog branching={branching} />}
      {window?.kind === 'review' && (
        <BranchReview branching={branching} branchFileKey={window.branchFileKey} />
      )}
      {window?.kind === 'update' && (
        <UpdateFromMainDialog branching={branching} branchFileKey={window.branchFileKey} />
      )}
    </>
  )
}

function AllBranchesDialog({ branching }: { branching: BranchingService }) {
  const { branches, mainFileKey, fileKey } = branching
  const ed = useEditor()
  const canManage = useUi(() => mayManageFile(ed))
  const show = async (branch: BranchRecord | null) => {
    branching.open(null)
    try {
      const key = branch ? await ensureBranchFile(branches, branch) : mainFileKey
      if (key && key !== fileKey) await openFile(key, { title: branch?.name })
    } catch (error) {
      const said = { name: branch?.name ?? '', error: errorMessageForUsers(error) ?? '' }
      showToast({ kind: 'error', message: t('Couldn’t open “{name}”: {error}', said) })
    }
  }
  return (
    <BranchesDialog
      branches={branches}
      mainFileKey={mainFileKey}
      onOpen={(branch) => void show(branch)}
      canManage={canManage}
      {...(mainFileKey === fileKey && { onCreate: () => branching.open({ kind: 'create' }) })}
      onReview={(branchFileKey) => branching.open({ kind: 'review', branchFileKey })}
      onClose={() => branching.open(null)}
    />
  )
}

/**
 * Clears the undo history when a branch is merged into the open file. Undoing older steps would silently change merged
 * content. A user who tries gets a message that points to the version history.
 */
function clearUndoHistoryAtMerge(ed: EditorController) {
  ed.engine.forgetUndoHistory()
  undoLimitOf(ed).tell = () =>
    showToast({
      message: t('Undo doesn’t reach behind a merge. You can restore the version before it.'),
      action: {
        label: t('Version history'),
        onAction: () => void runEditorCommand(ed, 'file.version-history'),
      },
    })
}

const branchRecordOf = (ed: EditorController) => branchingOf(ed)?.state.get().record ?? null
const isActiveBranch = (ed: EditorController) => branchRecordOf(ed)?.status === 'active'

/** Branches: copies of a file in which changes can be tried out, reviewed and merged back. */
export const feature: Feature = {
  tools: async () => (await import('./tools.ts')).tools,
  places: { 'over.branching': BranchNoticesAndDialogs, 'file.title': BranchTitle },
  commands: [
    {
      id: 'file.create-branch',
      label: 'Create branch…',
      enabled: (ed) => branchingOf(ed) !== null && branchRecordOf(ed) === null && mayManageFile(ed),
      run: (ed) => branchingOf(ed)?.open({ kind: 'create' }),
    },
    {
      id: 'file.branches',
      label: 'See all branches',
      enabled: (ed) => branchingOf(ed) !== null,
      run: (ed) => branchingOf(ed)?.open({ kind: 'branches' }),
    },
    {
      id: 'file.main-file',
      label: 'Go to main file',
      enabled: (ed) => branchRecordOf(ed) !== null,
      run: (ed) => void openFile(branchingOf(ed)!.mainFileKey),
    },
    {
      id: 'file.update-branch',
      label: 'Update from main file…',
      enabled: isActiveBranch,
      run: (ed) =>
        branchingOf(ed)!.open({ kind: 'update', branchFileKey: branchRecordOf(ed)!.branchFileKey }),
    },
    {
      id: 'file.review-branch',
      label: 'Review and merge changes…',
      enabled: isActiveBranch,
      run: (ed) =>
        branchingOf(ed)!.open({ kind: 'review', branchFileKey: branchRecordOf(ed)!.branchFileKey }),
    },
  ],
  attach(ed) {
    const branching = branchingOf(ed)
    if (!branching) return
    branching.mergeStarted.on(() => clearUndoHistoryAtMerge(ed))
    let wasOpen = false
    return branching.state.subscribe(() => {
      const isOpen = branching.state.get().window !== null
      // When a branch window closes, it returns the focus to the menu that opened it. Move the focus on to the canvas,
      // except in a background tab, where this would take the keyboard from the visible tab.
      if (wasOpen && !isOpen) setTimeout(() => ed.engine.destroyed || !isPageVisible() || ed.focusCanvas())
      wasOpen = isOpen
    })
  },
}

/*
 * Builds the menu for giving designs a status and carries out the chosen entry. A request in
 * `ui.statusMenu` makes the menu appear, and setting it to null closes it. The entry functions
 * accept several designs, while the menu rendered here passes just the one in its request. Status
 * entries end in `setWorkflowStatus`; the others change the view, the mode or the selection.
 */
import { createStatusMenu, statusOfMenuEntry } from '../../../../../shared/dev/review/ready.ts'
import { readDevStatus, statusIn, statusOf } from '../../../../../shared/dev/statuses.ts'
import { ContextMenu, type MenuEntry, useT } from '../../../../design/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { useEditor, useUi } from '../../../controller/hooks.ts'
import { modeOf, setMode } from '../../../controller/modes.ts'
import type { EditorUiState } from '../../../controller/ui-state.ts'
import { canAnnotate, openFocusView } from '../state.ts'
import { setWorkflowStatus } from './design-status.ts'

/** Distance between the menu and the element that opened it, in px. */
const GAP = 4

/**
 * A missing node gives null for both values, the same as a design without a status.
 */
export function designStatusOf({ engine }: EditorController, id: string) {
  const node = engine.readNode(id, { fields: ['pluginData', 'sectionStatusInfo', 'editInfo'] })
  if (!node) return { workflow: null, status: null }
  const workflow = statusIn(node.pluginData, readDevStatus(node.sectionStatusInfo?.status))
  return { workflow, status: statusOf(node) }
}

/**
 * Returns the menu entries for choosing the status of designs. The current status has a check mark, unless the designs
 * have different ones.
 */
export function statusMenuEntries(
  ed: EditorController,
  designIds: readonly string[],
  t: (text: string) => string,
): MenuEntry[] {
  const statuses = designIds.map((id) => designStatusOf(ed, id))
  const [first] = statuses
  // Designs with 'a' and 'a' give 'a', and 'a' and 'b' give undefined. Null is a shared value too:
  // none of them has a status. An empty list also counts as shared and gives null.
  const isShared = statuses.every(({ workflow }) => workflow === first?.workflow)
  return createStatusMenu({
    workflow: isShared ? (first?.workflow ?? null) : undefined,
    status: designIds.length === 1 ? (first?.status ?? null) : null,
    devMode: modeOf(ed) === 'dev',
    maySet: canAnnotate(ed),
  }).map((entry) => (entry === '-' ? entry : { ...entry, label: t(entry.label) }))
}

export function runStatusMenuEntry(
  ed: EditorController,
  designIds: readonly string[],
  entryId: string,
): void {
  const workflow = statusOfMenuEntry(entryId)
  // Compared with undefined because null is a valid choice, which removes the status. A truthiness
  // test would let it run on to the mode switch below.
  if (workflow !== undefined) return setWorkflowStatus(ed, designIds, workflow)
  const [ref = ''] = designIds
  if (entryId === 'focus') return openFocusView(ed, ref)
  if (entryId === 'compare') return ed.ui.set({ compare: { ref } })
  // Reached by each entry that is neither a status, 'focus' nor 'compare'.
  setMode(ed, 'dev')
  ed.engine.setSelection([...designIds])
}

/** Menu in which the status of a design is chosen. */
export function StatusMenu() {
  const asked = useUi((ui) => ui.statusMenu)
  return asked ? <StatusContextMenu key={asked.ref} asked={asked} /> : null
}

function StatusContextMenu({ asked: request }: { asked: NonNullable<EditorUiState['statusMenu']> }) {
  const t = useT()
  const ed = useEditor()
  const { ref, x, y, height } = request
  const choose = (id: string) => {
    // The request is cleared first, so the menu is already closing when the entry changes the UI
    // state or the mode.
    ed.ui.set({ statusMenu: null })
    runStatusMenuEntry(ed, [ref], id)
  }
  return (
    <ContextMenu
      label={t('Status')}
      at={{ x, y: y + height + GAP }}
      entries={statusMenuEntries(ed, [ref], t)}
      onSelect={choose}
      onClose={() => {
        // Compared by identity, so that a late close of this menu doesn't remove a newer request
        // that has replaced it.
        if (ed.ui.get().statusMenu === request) ed.ui.set({ statusMenu: null })
      }}
    />
  )
}

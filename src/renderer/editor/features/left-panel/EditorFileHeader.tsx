/*
 * Shows the file's name at the top of the left panel and lets the user change it in place. The
 * `renaming` entry in the UI state picks one of two forms: while its kind is 'file', a text field
 * takes the place of the title, the menu and the minimize button. Committing the field hands its
 * text to `renameFile`, which updates the UI state first and then asks the file's source to store
 * the name. Double-clicks and menu choices run editor commands instead of changing anything here.
 */
import { Icon, IconButton, MenuButton, showToast, TextInput, useT } from '../../../design/index.ts'
import { COMMANDS_BY_ID, runEditorCommand, shortcutOf } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { BRANCH_COMMANDS, buildMenu, type MenuSpec } from '../../menus/index.ts'
import { FILE_TITLE } from '../../screen-slots.ts'
import { renderSlot, useFilledSlots } from '../../shell/Slots.tsx'

const FILE_MENU: readonly MenuSpec[] = [
  'file.version-history',
  'file.save-version',
  '-',
  ...BRANCH_COMMANDS,
  '-',
  'file.publish-library',
  'file.library-analytics',
  'file.export',
  'file.export-frames-to-pdf',
  '-',
  'file.color-profile',
  '-',
  'file.duplicate',
  'file.rename',
  'file.move',
]

/** Renames the file. If that fails, restores the old name and shows the message `failureMessage`. */
async function renameFile(ed: EditorController, newName: string, failureMessage: string) {
  const name = newName.trim()
  const before = ed.ui.get().fileName
  if (!name || name === before) return
  // Show the new name at once, because the source's answer may take a while.
  ed.ui.set({ fileName: name })
  try {
    // Throwing inside the `try` sends a source without `rename` down the same path as a failed
    // call, so the name is put back and the message appears.
    if (!ed.source.rename) throw new Error('this file has no name to change')
    await ed.source.rename(name)
  } catch (error) {
    console.warn('editor: the file keeps its name', error)
    // Restore the old name only if this call's name is still shown. If the user changes A to B and
    // then to C while B is pending, a failure of B leaves C in place.
    if (ed.ui.get().fileName === name) ed.ui.set({ fileName: before })
    showToast({ kind: 'error', message: failureMessage })
  }
}

function FileNameField({ name }: { name: string }) {
  const t = useT()
  const ed = useEditor()
  return (
    <TextInput
      autoFocus
      variant="outlined"
      label={t('File name')}
      className="file-name-field"
      value={name}
      onCommit={(text) => void renameFile(ed, text, t("The file couldn't be renamed"))}
      onExit={(exit) => {
        ed.ui.set({ renaming: null })
        // After other exits, the focus stays where the user moved it.
        if (exit === 'enter' || exit === 'escape') ed.focusCanvas()
      }}
    />
  )
}

/** The top of the left panel, with the file's name and menu. */
export function EditorFileHeader() {
  const t = useT()
  const ed = useEditor()
  const name = useUi((ui) => ui.fileName)
  const renaming = useUi((ui) => ui.renaming?.kind === 'file')
  const [title] = useFilledSlots(FILE_TITLE)
  const minimize = COMMANDS_BY_ID.get('view.minimize-ui')
  return (
    <header className="file-header">
      {renaming ? (
        <FileNameField name={name} />
      ) : (
        <>
          <button
            type="button"
            className="file-title"
            title={name}
            onDoubleClick={() => runEditorCommand(ed, 'file.rename')}
          >
            {title ? renderSlot(...title) : name}
          </button>
          <MenuButton
            label={t('Edit file menu')}
            className="file-menu"
            tooltip
            entries={() => buildMenu(ed, FILE_MENU, 'file.')}
            onSelect={(id) => void runEditorCommand(ed, id)}
          >
            <Icon name="16.chevron.down" />
          </MenuButton>
          <IconButton
            icon="24.minimize-ui"
            label={t('Minimize UI')}
            shortcut={minimize && shortcutOf(minimize)}
            onClick={() => runEditorCommand(ed, 'view.minimize-ui')}
          />
        </>
      )}
    </header>
  )
}

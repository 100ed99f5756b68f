/*
 * Defines the menu-style commands for the open file, the theme and the language. Each command
 * pairs an id and label with callbacks that read the editor when called, and the longer file
 * operations are handed on to file-actions.
 */
import { getLocale, LOCALES } from '../../../../shared/i18n/index.ts'
import { setLocalePreference } from '../../../boot/locale.ts'
import { setThemePreference } from '../../../design/index.ts'
import { currentTheme } from '../../../design/theme.ts'
import type { EditorCommand } from '../../commands/types.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isExportAllowed, mayManageFile } from '../../controller/permissions.ts'
import { editorBridge } from '../../route/spare-page.ts'
import { runSaveCommand } from '../../save-status/reminder.ts'
import { duplicateAndOpenFile, saveLocalCopy } from './file-actions.ts'

const hasFileOperations = (ed: EditorController) => ed.source.fileOps !== undefined
/**
 * Duplicating and saving a copy share this check, and both actions test the same two conditions
 * again before they start.
 */
const canCopyFile = (ed: EditorController) => hasFileOperations(ed) && isExportAllowed(ed)

const themeCommand = (preference: 'light' | 'dark' | 'system', label: string): EditorCommand => ({
  id: `theme.${preference}`,
  label,
  // Compares the stored preference, not the resulting look, so Light stays unchecked while the
  // preference is 'system'.
  checked: () => currentTheme().preference === preference,
  run: () => setThemePreference(preference),
})

const languageCommand = ({ id, label }: (typeof LOCALES)[number]): EditorCommand => ({
  id: `language.${id}`,
  label,
  checked: () => getLocale() === id,
  run: () => void setLocalePreference(id),
})

export const fileCommands: readonly EditorCommand[] = [
  { id: 'file.save', label: 'Save', run: (ed) => void runSaveCommand(ed) },
  {
    id: 'file.back-to-files',
    label: 'Back to files',
    enabled: (ed) => ed.backToFiles !== null || editorBridge() !== null,
    // The editor's own way back wins over the bridge, which is told which file to reveal.
    run: (ed) =>
      ed.backToFiles ? ed.backToFiles() : editorBridge()?.nav.goHome({ revealFileKey: ed.source.fileKey }),
  },
  {
    id: 'file.duplicate',
    label: 'Duplicate',
    enabled: canCopyFile,
    run: (ed) => void duplicateAndOpenFile(ed),
  },
  {
    id: 'file.save-local-copy',
    label: 'Save local copy…',
    enabled: canCopyFile,
    run: (ed) => void saveLocalCopy(ed),
  },
  {
    id: 'file.rename',
    label: 'Rename',
    enabled: (ed) => ed.source.rename !== undefined && mayManageFile(ed),
    // One update starts the renaming and also brings the file tab and the UI into view, so the
    // rename isn't started out of sight.
    run: (ed) =>
      ed.ui.set({ renaming: { kind: 'file' }, railTab: 'file', uiHidden: false, uiMinimized: false }),
  },
  themeCommand('light', 'Light'),
  themeCommand('dark', 'Dark'),
  themeCommand('system', 'System theme'),
  ...LOCALES.map(languageCommand),
]

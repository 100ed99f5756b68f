import { FieldGroup, MOD_CTRL, MOD_META, MOD_PRIMARY, MOD_SHIFT } from '../../../../../engine/index.ts'
import type { EditorBridge, MenuCommand, MenuStatePatch } from '../../../../shared/bridge.ts'
import { COMMANDS as MENU_BAR } from '../../../../shared/commands/menu.ts'
import { IS_MAC } from '../../../../shared/design/keys.ts'
import { isUneditedField, undoOrRedoInField } from '../../../boot/text-field-keys.ts'
import {
  COMMANDS_BY_ID,
  type EditorCommand,
  isCanvasCommand,
  isEnabled,
  runEditorCommand,
  shortcutPrefs,
} from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { preferenceValue } from '../../controller/preferences.ts'
import { isCanvasOutOfUse, isCanvasTextField, isEditable, isInPopover } from '../../input/key-targets.ts'

/** Commands that text fields handle themselves, and their names for `document.execCommand`. */
const TEXT_FIELD_COMMANDS: ReadonlyMap<string, string> = new Map([
  ['edit.undo', 'undo'],
  ['edit.redo', 'redo'],
  ['edit.select-all', 'selectAll'],
  ['edit.delete', 'delete'],
])

/**
 * Decides what a command from the menu bar does while a text has the focus. "native" leaves it to the text, "run" runs
 * it in the editor, and "drop" ignores it.
 */
export function commandHandlingInTextField(
  commandId: string,
  source: MenuCommand['source'],
  field: 'dom' | 'canvas-text' = 'dom',
  shortcutsBlocked = false,
): 'native' | 'run' | 'drop' {
  if (TEXT_FIELD_COMMANDS.has(commandId)) return 'native'
  if (source !== 'accelerator') return 'run'
  if (field === 'dom' || shortcutsBlocked) return 'drop'
  const combo = COMMANDS_BY_ID.get(commandId)?.keys?.[0]
  return combo && !combo.mod && !combo.ctrl ? 'drop' : 'run'
}

/** Edits a text on the canvas by sending the engine the keys for this action. */
function sendEditActionToCanvasText(ed: EditorController, action: string) {
  if (action === 'delete') return ed.engine.textInput('')
  const primary = MOD_PRIMARY | (IS_MAC ? MOD_META : MOD_CTRL)
  const [code, key] = action === 'selectAll' ? ['KeyA', 'a'] : ['KeyZ', 'z']
  ed.engine.key('down', code, key, action === 'redo' ? primary | MOD_SHIFT : primary)
}

/** The only commands that a new undo step enables or disables. */
const UNDO_COMMANDS = ['edit.undo', 'edit.redo']
const isUndoOrRedo = (id: string) => UNDO_COMMANDS.includes(id)

function runMenuCommand(ed: EditorController, { id, source }: MenuCommand) {
  const target = document.activeElement
  const accelerator = source === 'accelerator'
  // Saving also works from a text field and during a presentation.
  if (id === 'file.save') return void runEditorCommand(ed, id)
  if (accelerator && ed.ui.get().presenting !== null) return
  // Commands for the canvas must not run behind a dialog.
  const isBehindDialog =
    (accelerator || isCanvasCommand(id)) && document.querySelector('[aria-modal="true"]') !== null
  // Undo and redo also work from a popover, because its changes are part of the document.
  const canTravel = isUneditedField(target) || isInPopover(target)
  const isElsewhere =
    accelerator && isCanvasCommand(id) && isCanvasOutOfUse(ed, target) && !(canTravel && isUndoOrRedo(id))
  if (isEditable(target)) {
    const onCanvas = isCanvasTextField(target)
    const blocked = preferenceValue(ed.ui.get(), 'textInputShortcutBlocking')
    const who = commandHandlingInTextField(id, source, onCanvas ? 'canvas-text' : 'dom', blocked)
    if (who === 'drop') return
    const action = TEXT_FIELD_COMMANDS.get(id)
    const isStep = isUneditedField(target) && isUndoOrRedo(id)
    if (who === 'native' && action && !isStep) {
      if (onCanvas) sendEditActionToCanvasText(ed, action)
      else if (action === 'undo' || action === 'redo') undoOrRedoInField(target as HTMLElement, action)
      else document.execCommand(action)
      return
    }
  }
  if (isBehindDialog || isElsewhere) return
  if (runEditorCommand(ed, id) && accelerator) shortcutPrefs.markUsed(id)
}

interface MenuState {
  enabled: Record<string, boolean>
  checked: Record<string, boolean>
}

const MENU_COMMAND_IDS = MENU_BAR.filter(({ scope }) => scope === 'view' || scope === 'editor').map(
  ({ id }) => id,
)

function readMenuState(ed: EditorController, commandIds: readonly string[]): MenuState {
  const commands = commandIds.map((id) => COMMANDS_BY_ID.get(id)).filter((command) => command !== undefined)
  const state = (of: (command: EditorCommand) => boolean, list: readonly EditorCommand[]) =>
    Object.fromEntries(list.map((command) => [command.id, of(command)]))
  return {
    enabled: state((command) => isEnabled(ed, command), commands),
    checked: state(
      (command) => command.checked?.(ed) === true,
      commands.filter(({ checked }) => checked),
    ),
  }
}

/** Returns the entries that have changed since the last state, or null if there are none. */
export function diffMenuState(previous: MenuState | null, current: MenuState): MenuStatePatch | null {
  const changed = (key: keyof MenuState) => {
    const entries = Object.entries(current[key]).filter(([id, value]) => previous?.[key][id] !== value)
    return entries.length > 0 ? { [key]: Object.fromEntries(entries) } : {}
  }
  const patch = { ...changed('enabled'), ...changed('checked') }
  return Object.keys(patch).length > 0 ? patch : null
}

/**
 * Minimum time between two updates of the menu bar, in ms. Checking all commands is slow if many layers are selected,
 * and nobody opens the menu so soon after a change.
 */
const MIN_UPDATE_INTERVAL_MS = 250

/** Runs the commands that the user chooses in the application's menu bar, and keeps its entries up to date. */
export function attachMenuBar(ed: EditorController, menu: EditorBridge['menu']): () => void {
  let last: MenuState | null = null
  let whole = true
  let publishedAt = 0
  let frame = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let dequeue = () => {}
  const soon = (all: boolean) => {
    whole ||= all
    if (timer !== undefined) return
    const wait = publishedAt + MIN_UPDATE_INTERVAL_MS - performance.now()
    if (wait > 0) {
      timer = setTimeout(() => {
        timer = undefined
        soon(false)
      }, wait)
      return
    }
    frame ||= requestAnimationFrame(() => {
      frame = 0
      // Wait until a drag has ended, because nobody opens the menu bar before.
      if (ed.isUserDragging) soon(false)
      else dequeue = ed.frameQueue.add(publish)
    })
  }
  const publish = () => {
    if (ed.engine.destroyed) return
    publishedAt = performance.now()
    const next = readMenuState(ed, whole ? MENU_COMMAND_IDS : UNDO_COMMANDS)
    whole = false
    const patch = diffMenuState(last, next)
    last = { enabled: { ...last?.enabled, ...next.enabled }, checked: { ...last?.checked, ...next.checked } }
    if (patch) menu.setState(patch)
  }
  publish()
  let changedAt = 0
  let settling: ReturnType<typeof setTimeout> | undefined
  /**
   * Updates the menu bar once layers have stopped changing. Few entries depend on how layers look, and changes often
   * follow each other quickly.
   */
  const onceQuiet = () => {
    changedAt = performance.now()
    settling ??= setTimeout(() => {
      settling = undefined
      if (performance.now() - changedAt < MIN_UPDATE_INTERVAL_MS - 1) onceQuiet()
      else soon(true)
    }, MIN_UPDATE_INTERVAL_MS)
  }
  const topics = ['selection', 'tool', 'pages', 'page', 'structure'] as const
  const offs = [
    menu.onCommand((command) => runMenuCommand(ed, command)),
    ...topics.map((topic) => ed.store.subscribe(topic, () => soon(true))),
    ed.store.subscribe('undo', () => soon(false)),
    // No entry depends on the position of layers, their gaps or their size limits.
    ed.engine.on('NODES_CHANGED', ({ fieldGroupMask }) => {
      if (fieldGroupMask.some((mask) => mask & ~(FieldGroup.GEOMETRY | FieldGroup.LAYOUT))) onceQuiet()
    }),
    ed.ui.subscribe(() => soon(true)),
  ]
  return () => {
    cancelAnimationFrame(frame)
    clearTimeout(timer)
    clearTimeout(settling)
    dequeue()
    for (const off of offs) off?.()
    // Disable all entries. The page that replaces the editor, for example with a message that the file is closed, can't
    // run them.
    menu.setState({ enabled: Object.fromEntries(MENU_COMMAND_IDS.map((id) => [id, false])) })
  }
}

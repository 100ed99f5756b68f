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
 * Decides what a command from the menu bar does while the user is editing a text. "native" lets the text field handle
 * it, "run" runs it in the editor, and "drop" ignores it.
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

/**
 * Undoes, redoes, deletes or selects text that is being edited on the canvas, by sending the matching keys to the
 * engine.
 */
function sendEditActionToCanvasText(ed: EditorController, action: string) {
  if (action === 'delete') return ed.engine.textInput('')
  const primary = MOD_PRIMARY | (IS_MAC ? MOD_META : MOD_CTRL)
  const [code, key] = action === 'selectAll' ? ['KeyA', 'a'] : ['KeyZ', 'z']
  ed.engine.key('down', code, key, action === 'redo' ? primary | MOD_SHIFT : primary)
}

/** The commands to update after a new undo step. It can't enable or disable any others. */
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
  // Undo and redo also work while a popover has the focus, because changes made in popovers are part of the document.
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

/** Returns the menu entries that have changed since the previous state, or null if there are none. */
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
 * and users don't open the menu so soon after a change.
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
      // During a drag, wait until it has ended, because the user can't open the menu bar before.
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
   * Updates the menu bar once layers have stopped changing. Changes often follow each other quickly, and few menu
   * entries depend on them, so an update after each change would be wasteful.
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
    // Ignore changes that only affect the position or layout of layers, because no menu entry depends on them.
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
    // Disable all menu entries, because the page that replaces the editor can't run them. It may only show a message
    // that the file is closed.
    menu.setState({ enabled: Object.fromEntries(MENU_COMMAND_IDS.map((id) => [id, false])) })
  }
}

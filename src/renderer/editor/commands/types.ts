import type { KeyCombo } from '../../../shared/shortcuts/combos.ts'
import type { EditorController } from '../controller/controller.ts'

export type { KeyCombo }

/**
 * Something that the user can do with a shortcut, a menu, a button or the menu bar. Agents can run some commands, too.
 */
export interface EditorCommand {
  /** Id of the form "family.name". Menus, the menu bar and saved shortcuts refer to the command by this id. */
  readonly id: string
  /** English label, translated by `t` when it is shown. */
  readonly label: string
  /** The command's shortcuts, which the shortcut settings determine. Menus show the first one. */
  keys?: KeyCombo[]
  run(ed: EditorController): void
  /** Whether the command can be run now. Without this function, it always can. */
  enabled?(ed: EditorController): boolean
  /** For commands that turn something on or off: whether it is on now. */
  checked?(ed: EditorController): boolean
  /**
   * How agents may run the command:
   * - `write` is for commands that change or select layers. The changes count as the agent's own.
   * - `view` is for commands that change how the canvas is displayed, as if the user had run them.
   * - Commands without this field are only for the user. They open a window, use the clipboard, undo, publish or share.
   */
  readonly agents?: 'write' | 'view'
  /**
   * Whether the browser itself carries out the command when its shortcut is pressed, as with copying text. `run` isn't
   * called then.
   */
  native?: boolean
  /** Called before the browser handles the key of a `native` command. */
  prepare?(ed: EditorController): void
  /** Called when the user presses the shortcut while the command is disabled. */
  whenDisabled?(ed: EditorController): void
}

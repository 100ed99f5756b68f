import type { KeyCombo } from '../../../shared/shortcuts/combos.ts'
import type { EditorController } from '../controller/controller.ts'

export type { KeyCombo }

/** One thing that can be asked of the editor: from a key, a menu, a button, the menu bar or an agent. */
export interface EditorCommand {
  /** "family.name", the same everywhere: in menus, in the menu bar and in the kept shortcuts. */
  readonly id: string
  /** English, shown through `t`. */
  readonly label: string
  /** Set by the shortcut settings; the first is the one that menus show. */
  keys?: KeyCombo[]
  run(ed: EditorController): void
  /** Whether it applies now; always, when absent. */
  enabled?(ed: EditorController): boolean
  /** The state of a command that switches something. */
  checked?(ed: EditorController): boolean
  /**
   * How agents may run it: what changes or selects layers in a write of their own, what switches how the canvas is
   * shown as the person would. What opens a window, uses the clipboard, undoes, publishes or shares isn't theirs.
   */
  readonly agents?: 'write' | 'view'
  /** The page's own default action for the key carries it out. */
  native?: boolean
  /** Runs before a native command's key is left to the page. */
  prepare?(ed: EditorController): void
  /** Runs when the key of the disabled command is pressed. */
  whenDisabled?(ed: EditorController): void
}

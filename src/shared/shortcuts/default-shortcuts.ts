/*
 * Builds the table of default shortcuts from a compact notation. Each command lists its keys
 * through `always` or `exceptInVectorMode`, which choose the edit modes and pass the keys to
 * `expandModShortcuts`. That function turns each "Mod" shortcut into one for Macs and one for
 * other systems, and leaves the rest as written. All of this happens once, when the module is
 * loaded, so preferences aren't looked up here: they stay in the table as conditions.
 */
import type { TableEntry } from './shortcut-table.ts'

/**
 * The default shortcuts of commands, by command id. "Mod" means Command on a Mac and Control on other systems. Menus
 * show the first shortcut of a command.
 */

type Shortcut = TableEntry['shortcuts'][number]
/**
 * Either the keys alone, or the keys followed by conditions and the text to display. A condition
 * is a name such as "mac", and a leading "!" negates it.
 */
type Keys = string | [keys: string, ...more: (string | { display: string })[]]

/**
 * Keeps the order of the list, so the shortcut written first for a command also comes first on
 * each system. For example, "Mod+Shift+G" and "Mod+Backspace" become four shortcuts, with both
 * forms of "Mod+Shift+G" ahead.
 */
function expandModShortcuts(shortcuts: readonly Keys[]): Shortcut[] {
  return shortcuts.flatMap((item): Shortcut[] => {
    const [keys, ...more] = typeof item === 'string' ? [item] : item
    // Only a "Mod+" at the very start is expanded, so "Mod" has to be the first key. The outer
    // brackets are needed because `flatMap` removes one level of arrays: without them,
    // `['Control+C', 'mac']` would become two separate shortcuts.
    if (!keys.startsWith('Mod+')) return [more.length > 0 ? [keys, ...more] : keys]
    // Puts the system's condition before the existing ones and replaces "Mod" in the displayed
    // text, too. On a Mac, `['Mod+=', { display: 'Mod++' }]` becomes `['Meta+=', 'mac', { display:
    // 'Meta++' }]`.
    const on = (mod: string, system: string): Shortcut => [
      keys.replace('Mod', mod),
      system,
      ...more.map((one) => (typeof one === 'string' ? one : { display: one.display.replace('Mod', mod) })),
    ]
    // The two conditions exclude each other, so a system gets just one of the pair.
    return [on('Meta', 'mac'), on('Control', '!mac')]
  })
}

/**
 * Returns a single entry that holds all the shortcuts. They aren't disabled while a vector path is
 * edited, as with `vector.join`.
 */
const always = (...keys: Keys[]): TableEntry[] => [
  { editModes: ['GLOBAL'], shortcuts: expandModShortcuts(keys) },
]
/**
 * Shortcuts that are disabled while a vector path is edited, because the key has another function there or the command
 * would end the editing.
 */
const exceptInVectorMode = (...keys: Keys[]): TableEntry[] => [
  { editModes: ['GLOBAL', '!VECTOR'], shortcuts: expandModShortcuts(keys) },
]

/**
 * Used both plain and with "!", so that a command has one shortcut for each state of the
 * preference. `vector.outline-stroke` and `view.outlines` both depend on it.
 */
const OLD_OUTLINES = 'pref:use-old-outline-shortcuts'
/**
 * Returns the shortcuts for a zoom command with a digit. Zooming needs Shift if the user prefers to set the opacity
 * with digits alone.
 */
const zoomShortcuts = (number: number): Keys[] => {
  const forOpacity = 'pref:use-numbers-for-opacity'
  // For 1, this gives "Shift+1" with the preference and "1" without it. The result is a list to
  // spread into `always`, where other shortcuts can come before it, as "Mod+0" does for
  // `view.zoom-100`.
  return [
    [`Shift+${number}`, forOpacity],
    [`${number}`, `!${forOpacity}`],
  ]
}

/**
 * Where systems differ in more than "Mod", a command spells out both shortcuts with "mac" and
 * "!mac", as `object.use-as-mask` does. "Control" is never expanded and means that key on a Mac,
 * too. `edit.pick-color` limits "Control+C" to Macs because on other systems "Mod+C" already
 * becomes "Control+C", which copies. Keys don't identify a command: "Mod+K" belongs to both
 * `text.create-link` and `tool.actions`. When adding a shortcut, put the one that menus should
 * show first, and look for the same keys in their expanded form.
 */
export const DEFAULT_SHORTCUTS: Readonly<Record<string, TableEntry[]>> = {
  // edit
  'edit.cut': always('Mod+X'),
  'edit.copy': always('Mod+C'),
  'edit.paste': always('Mod+V'),
  'edit.paste-over': always('Mod+Shift+V'),
  'edit.paste-to-replace': always('Mod+Shift+R'),
  'edit.copy-as-png': always('Mod+Shift+C'),
  'edit.copy-link': always('Mod+L'),
  'edit.copy-properties': always('Mod+Alt+C'),
  'edit.paste-properties': always('Mod+Alt+V'),
  'edit.duplicate': exceptInVectorMode('Mod+D'),
  'edit.delete': always('Backspace', 'Delete'),
  'edit.find': always('Mod+F'),
  'edit.pick-color': always('I', ['Control+C', 'mac']),
  'edit.select-all': always('Mod+A'),
  'edit.select-inverse': always('Mod+Shift+A'),
  'edit.select-matching': always('Mod+Alt+A'),

  // file
  'file.save': always('Mod+S'),
  'file.save-local-copy': always('Mod+Shift+S'),
  'file.save-version': always('Mod+Alt+S'),
  'file.export': always('Mod+Shift+E'),

  // object
  'object.group': exceptInVectorMode('Mod+G'),
  'object.ungroup': exceptInVectorMode('Mod+Shift+G', 'Mod+Backspace'),
  'object.frame-selection': exceptInVectorMode('Mod+Alt+G'),
  'object.add-auto-layout': exceptInVectorMode('Shift+A'),
  'object.remove-auto-layout': exceptInVectorMode('Alt+Shift+A'),
  'object.create-component': exceptInVectorMode('Mod+Alt+K'),
  'object.detach-instance': exceptInVectorMode('Mod+Alt+B'),
  'object.use-as-mask': exceptInVectorMode(['Control+Meta+M', 'mac'], ['Control+Alt+M', '!mac']),
  'object.bring-forward': always('Mod+]'),
  'object.send-backward': always('Mod+['),
  'object.bring-to-front': always(']', 'Mod+Alt+]'),
  'object.send-to-back': always('[', 'Mod+Alt+['),
  'object.flip-horizontal': exceptInVectorMode('Shift+H'),
  'object.flip-vertical': exceptInVectorMode('Shift+V'),
  'object.rename': always('Mod+R'),
  'object.toggle-visible': always('Mod+Shift+H'),
  'object.toggle-lock': always('Mod+Shift+L'),

  // arrange
  'arrange.align-left': always('Alt+A'),
  'arrange.align-horizontal-centers': always('Alt+H'),
  'arrange.align-right': always('Alt+D'),
  'arrange.align-top': always('Alt+W'),
  'arrange.align-vertical-centers': always('Alt+V'),
  'arrange.align-bottom': always('Alt+S'),
  'arrange.tidy-up': always(['Control+Alt+T', 'mac'], ['Control+Alt+Shift+T', '!mac']),
  // On other systems, Control+Alt+V already pastes properties.
  'arrange.distribute-horizontal': always(['Control+Alt+H', 'mac'], ['Alt+Shift+H', '!mac']),
  'arrange.distribute-vertical': always(['Control+Alt+V', 'mac'], ['Alt+Shift+V', '!mac']),

  // vectors
  'vector.union': exceptInVectorMode('Alt+Shift+U'),
  'vector.subtract': exceptInVectorMode('Alt+Shift+S'),
  'vector.intersect': exceptInVectorMode('Alt+Shift+I'),
  'vector.exclude': exceptInVectorMode('Alt+Shift+E'),
  'vector.flatten': exceptInVectorMode('Mod+E', 'Alt+Shift+F'),
  'vector.outline-stroke': exceptInVectorMode(
    ['Mod+Alt+O', `!${OLD_OUTLINES}`],
    ['Mod+Shift+O', OLD_OUTLINES],
  ),
  'vector.join': always('Mod+J'),

  // text
  'text.bold': always('Mod+B'),
  'text.italic': always('Mod+I'),
  'text.underline': always('Mod+U'),
  'text.strikethrough': always('Mod+Shift+X'),
  'text.create-link': always('Mod+K'),
  'text.align-left': always('Mod+Alt+L'),
  'text.align-center': always('Mod+Alt+T'),
  'text.align-right': always('Mod+Alt+R'),
  'text.align-justified': always('Mod+Alt+J'),
  'text.numbered-list': always('Mod+Shift+7'),
  'text.bulleted-list': always('Mod+Shift+8'),
  'text.larger': always('Mod+Shift+.'),
  'text.smaller': always('Mod+Shift+,'),
  'text.bolder': always('Mod+Alt+.'),
  'text.lighter': always('Mod+Alt+,'),
  'text.more-line-height': always('Alt+Shift+.'),
  'text.less-line-height': always('Alt+Shift+,'),
  'text.more-letter-spacing': always('Alt+.'),
  'text.less-letter-spacing': always('Alt+,'),

  // view
  'view.zoom-in': always(['Mod+=', { display: 'Mod++' }], 'Mod++', '+', '='),
  'view.zoom-out': always('Mod+-', '-'),
  'view.zoom-100': always('Mod+0', ...zoomShortcuts(0)),
  'view.zoom-fit': always(...zoomShortcuts(1)),
  'view.zoom-selection': always(...zoomShortcuts(2)),
  'view.next-frame': always('N'),
  'view.previous-frame': always('Shift+N'),
  'view.next-page': always('PageDown'),
  'view.previous-page': always('PageUp'),
  'view.pixel-grid': always("Shift+'"),
  'view.snap-pixel-grid': always("Mod+Shift+'"),
  'view.layout-guides': always('Shift+G', ['Control+G', 'mac']),
  'view.rulers': always('Shift+R'),
  'view.outlines': always(['Shift+O', `!${OLD_OUTLINES}`], ['Mod+Alt+Y', OLD_OUTLINES]),
  'view.comments': always('Shift+C'),
  'view.multiplayer-cursors': always('Mod+Alt+\\'),
  'view.toggle-ui': always('Mod+\\', 'Mod+.'),
  'view.minimize-ui': always('Shift+\\'),
  'view.present': always('Mod+Alt+Enter'),
  'view.preview': always('Shift+Space'),
  'view.dev-mode': always('Shift+D'),
  'view.layers-panel': always('Alt+1'),
  'view.assets-panel': always('Alt+2'),

  // tools
  'tool.move': always('V'),
  'tool.hand': always('H'),
  'tool.scale': always('K'),
  'tool.frame': always('F', 'A'),
  'tool.section': always('Shift+S'),
  'tool.slice': always('S'),
  'tool.rectangle': always('R'),
  'tool.line': always('L'),
  'tool.arrow': always('Shift+L'),
  'tool.ellipse': always('O'),
  'tool.pen': always('P'),
  'tool.pencil': always('Shift+P'),
  'tool.brush': always('B'),
  'tool.text': always('T'),
  'tool.comment': always('C'),
  'tool.annotation': always('Y', 'Shift+T'),
  'tool.measurement': always('Shift+M'),
  'tool.actions': always('Mod+K', 'Mod+/'),

  'canvas.cursor-chat': always('/'),
  'plugins.run-last': always('Mod+Alt+P'),
  'help.shortcuts': always('Control+Shift+?'),
}

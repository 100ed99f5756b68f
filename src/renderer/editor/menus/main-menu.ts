/*
 * Describes the main menu as one static tree of specs and derives two things from it: the entries
 * to show and the flat list of commands that can be searched for. createMainMenu passes the tree
 * to buildMenu, after cutting it down for Dev Mode and for files that are open for viewing only.
 * listSearchableActions walks the uncut tree instead, then adds commands that have no place in the
 * menu. Both read the editor's state when they are called, so their results are snapshots and must
 * be fetched again after a change.
 */
import { LOCALES } from '../../../shared/i18n/index.ts'
import type { MenuEntry } from '../../design/index.ts'
import { COMMANDS_BY_ID, createCommandMenuItem, requireCommand } from '../commands/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { isViewOnly, modeOf } from '../controller/modes.ts'
import { PREFERENCES } from '../controller/preferences.ts'
import { pluginsMenu } from '../plugins/menus.ts'
import { buildMenu, type MenuSpec, type SubmenuSpec } from './build-menu.ts'
import { COPY_AS_CODE, MAIN_ACTIONS, MORE_LAYOUT } from './canvas-menu.ts'

/** The width of the main menu in px. */
export const MAIN_MENU_WIDTH = 194.4

/** Commands for branches. Some apply only to main files, others only to branches. */
const BRANCH_IDS = [
  'file.create-branch',
  'file.branches',
  'file.update-branch',
  'file.review-branch',
  'file.main-file',
]
/**
 * Each id becomes a function, so whether the command applies is decided when a menu is built, not
 * when the module loads. A command that is unknown or disabled gives null instead of a greyed
 * entry. listSearchableActions can't read an id from a function, which is why ONLY_IN_SEARCH
 * repeats BRANCH_IDS.
 */
export const BRANCH_COMMANDS: readonly MenuSpec[] = BRANCH_IDS.map((id) => (ed) => {
  // The lookup comes first, so createCommandMenuItem is called only for ids that are registered.
  const item = COMMANDS_BY_ID.has(id) ? createCommandMenuItem(ed, id) : null
  return item && !item.disabled ? item : null
})

/**
 * Belongs to the full Edit menu. EDIT_DEV_MODE has its own shorter list without COPY_AS_CODE, so a
 * new format must be added in both places if it is to show in Dev Mode too.
 */
const COPY_AS_SUBMENU: SubmenuSpec = {
  label: 'Copy as',
  items: ['edit.copy-as-text', 'edit.copy-as-svg', 'edit.copy-as-png', COPY_AS_CODE],
}

/**
 * Shared by the full Edit menu and EDIT_VIEW_ONLY, so a change here reaches both.
 */
const SELECT_ALL_WITH: SubmenuSpec = {
  label: 'Select all with',
  items: [
    'edit.select-same-properties',
    'edit.select-same-fill',
    'edit.select-same-stroke',
    'edit.select-same-effect',
    'edit.select-same-text',
    'edit.select-same-font',
    'edit.select-same-instance',
  ],
}

/**
 * The order counts twice: it is the order on screen, and it decides the order and the section of
 * search results, where the first mention of an id wins. createMainMenu finds some menus by their
 * label ('Edit', 'Object' and those in EDITING_MENUS), so renaming one here means renaming it
 * there as well. The entries for languages and preferences are generated from LOCALES and
 * PREFERENCES once, when the module loads.
 */
const MAIN_MENU: readonly MenuSpec[] = [
  'file.back-to-files',
  'tool.actions',
  '-',
  {
    label: 'File',
    items: [
      'file.save',
      'file.save-version',
      'file.version-history',
      'file.save-local-copy',
      'file.export',
      'file.export-frames-to-pdf',
      '-',
      ...BRANCH_COMMANDS,
      '-',
      'file.duplicate',
      'file.rename',
      'file.move',
      'file.convert-to-social',
      '-',
      'file.publish-library',
      'file.library-analytics',
      'file.color-profile',
    ],
  },
  {
    label: 'Edit',
    items: [
      'edit.undo',
      'edit.redo',
      '-',
      'edit.cut',
      'edit.copy',
      COPY_AS_SUBMENU,
      'edit.paste',
      'edit.paste-over',
      'edit.paste-to-replace',
      'edit.duplicate',
      'edit.delete',
      '-',
      'edit.find',
      'edit.find-next',
      'edit.find-previous',
      '-',
      'edit.copy-properties',
      'edit.paste-properties',
      'edit.pick-color',
      '-',
      'edit.select-all',
      'edit.select-none',
      'edit.select-inverse',
      'edit.select-matching',
      SELECT_ALL_WITH,
    ],
  },
  {
    label: 'View',
    checks: true,
    items: [
      'view.pixel-grid',
      'view.snap-pixel-grid',
      'view.layout-guides',
      'view.rulers',
      {
        label: 'Outlines',
        checks: true,
        items: ['view.outlines', '-', 'view.outline-hidden-layers', 'view.outline-object-bounds'],
      },
      'view.comments',
      'view.annotations',
      'view.multiplayer-cursors',
      '-',
      'view.toggle-ui',
      'view.minimize-ui',
      'view.minimize-navigation',
      '-',
      'view.zoom-in',
      'view.zoom-out',
      'view.zoom-100',
      'view.zoom-fit',
      'view.zoom-selection',
      '-',
      'view.previous-page',
      'view.next-page',
      'view.previous-frame',
      'view.next-frame',
    ],
  },
  {
    label: 'Object',
    items: [
      'object.group',
      'object.ungroup',
      'object.frame-selection',
      'object.wrap-in-section',
      'object.convert-to-section',
      '-',
      'object.add-auto-layout',
      'object.remove-auto-layout',
      MORE_LAYOUT,
      'object.resize-to-fit',
      'object.use-as-mask',
      'object.set-as-thumbnail',
      '-',
      'object.create-component',
      'object.combine-as-variants',
      'object.reset-all-changes',
      'object.detach-instance',
      { label: 'Main component', items: MAIN_ACTIONS },
      '-',
      'object.bring-to-front',
      'object.bring-forward',
      'object.send-backward',
      'object.send-to-back',
      '-',
      'object.flip-horizontal',
      'object.flip-vertical',
      '-',
      'object.toggle-visible',
      'object.hide-others',
      'object.toggle-lock',
    ],
  },
  {
    label: 'Text',
    checks: true,
    items: [
      'text.bold',
      'text.italic',
      'text.underline',
      'text.strikethrough',
      'text.create-link',
      '-',
      'text.align-left',
      'text.align-center',
      'text.align-right',
      'text.align-justified',
      '-',
      'text.bulleted-list',
      'text.numbered-list',
      '-',
      'text.larger',
      'text.smaller',
      'text.bolder',
      'text.lighter',
      '-',
      'text.more-line-height',
      'text.less-line-height',
      'text.more-letter-spacing',
      'text.less-letter-spacing',
      '-',
      'text.flip-path',
      '-',
      'text.spell-check',
    ],
  },
  {
    label: 'Arrange',
    items: [
      'arrange.align-left',
      'arrange.align-horizontal-centers',
      'arrange.align-right',
      'arrange.align-top',
      'arrange.align-vertical-centers',
      'arrange.align-bottom',
      '-',
      'arrange.tidy-up',
      'arrange.distribute-horizontal',
      'arrange.distribute-vertical',
      'arrange.pack-horizontal',
      'arrange.pack-vertical',
      '-',
      'arrange.round-to-pixel',
    ],
  },
  {
    label: 'Vector',
    items: [
      'vector.union',
      'vector.subtract',
      'vector.intersect',
      'vector.exclude',
      {
        label: 'Pathfinder',
        items: [
          'vector.pathfinder-divide',
          'vector.pathfinder-trim',
          'vector.pathfinder-merge',
          'vector.pathfinder-crop',
          'vector.pathfinder-outline',
          'vector.pathfinder-minus-back',
          '-',
          'vector.pathfinder-options',
        ],
      },
      '-',
      'vector.flatten',
      'vector.outline-stroke',
      '-',
      'vector.join',
      'vector.split',
      'vector.simplify',
      'vector.offset',
      'vector.update-boolean',
    ],
  },
  pluginsMenu,
  { label: 'Widgets', items: ['widgets.manage', 'widgets.select-all'] },
  '-',
  {
    label: 'Preferences',
    checks: true,
    items: [
      { label: 'Theme', checks: true, items: ['theme.light', 'theme.dark', 'theme.system'] },
      { label: 'Language', checks: true, items: LOCALES.map(({ id }) => `language.${id}`) },
      '-',
      ...PREFERENCES.map(({ id }) => id),
      '-',
      'prefs.nudge',
      'prefs.accessibility',
      '-',
      'prefs.settings',
    ],
  },
  'help.shortcuts',
]

/**
 * Takes the place of the Edit menu's items when the file is view-only and the editor isn't in Dev
 * Mode. Undo, cut, paste and delete are gone; finding, selecting, copying properties and picking a
 * colour stay.
 */
const EDIT_VIEW_ONLY: readonly MenuSpec[] = [
  'edit.find',
  'edit.find-next',
  'edit.find-previous',
  '-',
  'edit.copy-properties',
  '-',
  'edit.pick-color',
  '-',
  'edit.select-all',
  'edit.select-matching',
  'edit.select-none',
  'edit.select-inverse',
  SELECT_ALL_WITH,
]
/**
 * Takes the place of the Edit menu's items in Dev Mode, whether or not the file is view-only.
 */
const EDIT_DEV_MODE: readonly MenuSpec[] = [
  { label: 'Copy as', items: ['edit.copy-as-text', 'edit.copy-as-svg', 'edit.copy-as-png'] },
  '-',
  'edit.find',
  'edit.find-next',
  'edit.find-previous',
  '-',
  'edit.select-all',
  'edit.select-none',
]
/** Menus that contain only editing commands. They are left out if the user can't edit the file. */
const EDITING_MENUS = ['Text', 'Arrange', 'Vector']

/**
 * Tells submenus from the other kinds of spec: strings (command ids and '-'), functions, and
 * objects that describe a single entry and have no items.
 */
const isSubmenu = (spec: MenuSpec): spec is SubmenuSpec => typeof spec === 'object' && 'items' in spec

/** Returns the entries of the main menu. Commands that don't apply are shown disabled. */
export function createMainMenu(ed: EditorController): MenuEntry[] {
  // Dev Mode is checked before view-only below, so a file that is both gets the Dev Mode variant.
  const dev = modeOf(ed) === 'dev'
  if (!dev && !isViewOnly(ed)) return buildMenu(ed, MAIN_MENU, 'main.')
  // Only submenus are filtered; strings and functions pass through as they are. View-only drops
  // Text, Arrange and Vector but keeps Object, whereas Dev Mode drops all four. The Edit menu is
  // copied with other items, because MAIN_MENU is shared by every call and must not be changed.
  const specs = MAIN_MENU.filter(
    (spec) => !isSubmenu(spec) || !(EDITING_MENUS.includes(spec.label) || (dev && spec.label === 'Object')),
  ).map((spec) =>
    isSubmenu(spec) && spec.label === 'Edit'
      ? { ...spec, items: dev ? EDIT_DEV_MODE : EDIT_VIEW_ONLY }
      : spec,
  )
  return buildMenu(ed, specs, 'main.')
}

/** A command that users can search for in the Actions menu. */
export interface ActionItem {
  /**
   * The command's id, unique within the list.
   */
  id: string
  /** The command's name in English, like the name of its section. */
  label: string
  /**
   * The label of the top-level menu, also for commands in nested submenus: 'view.outlines' has the
   * section 'View', not 'Outlines'. Tools have the section 'Tools'.
   */
  section: string
  shortcut?: string
  /**
   * Disabled commands stay in the list, so whoever shows it has to take this into account.
   */
  disabled?: boolean
  checked?: boolean
}

/** Commands that can be searched for, but aren't in the main menu. */
const ONLY_IN_SEARCH: readonly [id: string, section: string][] = [
  ['object.rename', 'Object'],
  ['object.create-multiple-components', 'Object'],
  ['object.convert-to-frame', 'Object'],
  ['object.convert-to-slot', 'Object'],
  ['object.wrap-in-new-slot', 'Object'],
  ['object.reset-variable-modes', 'Object'],
  ['view.component-search', 'View'],
  ['view.visual-search', 'View'],
  ['view.team-library', 'View'],
  ['file.publish-library', 'File'],
  ...BRANCH_IDS.map((id): [string, string] => [id, 'File']),
]
/**
 * Only the last part of each id is written out: 'text-on-path' becomes 'tool.text-on-path'.
 */
const TOOL_ACTIONS = [
  ...['move', 'hand', 'scale', 'frame', 'section', 'slice', 'rectangle', 'line', 'arrow', 'ellipse'],
  ...['polygon', 'star', 'image', 'pen', 'pencil', 'brush', 'text', 'text-on-path', 'comment'],
  ...['annotation', 'measurement'],
].map((tool) => `tool.${tool}`)

/** Returns all commands that can be searched for, without duplicates. */
export function listSearchableActions(ed: EditorController): ActionItem[] {
  // A Map keeps the order of insertion, so the results follow the menu, then the extra commands,
  // the tools and ONLY_IN_SEARCH.
  const items = new Map<string, ActionItem>()
  const add = (id: string, section: string, label?: string) => {
    // The first mention of an id wins, and later ones can't change its section or label. The last
    // check turns away strings that aren't registered commands, such as the '-' separators, so
    // addAll needn't treat them specially.
    if (items.has(id) || id === 'tool.actions' || !COMMANDS_BY_ID.has(id)) return
    // Only the state is taken from the menu item. The label comes from the command itself, unless
    // the caller gives one.
    const { shortcut, disabled, checked } = createCommandMenuItem(ed, id)
    items.set(id, { id, label: label ?? requireCommand(id).label, section, shortcut, disabled, checked })
  }
  // Calls itself for submenus and hands the section down unchanged: 'edit.copy-as-svg' is two
  // levels deep under 'Copy as' and still ends up in 'Edit'.
  const addAll = (specs: readonly MenuSpec[], section: string) => {
    for (const spec of specs) {
      if (typeof spec === 'string') add(spec, section)
      else if (typeof spec === 'function') continue
      else if (isSubmenu(spec)) addAll(spec.items, section)
      else add(spec.id, section, spec.label)
    }
  }
  // Entries that stand directly in the main menu have no menu to name their section, so they count
  // as 'File', for example 'help.shortcuts'.
  for (const spec of MAIN_MENU) {
    if (isSubmenu(spec)) addAll(spec.items, spec.label)
    else addAll([spec], 'File')
  }
  add('view.switch-to-draw', 'View')
  add('view.switch-to-motion', 'View')
  add('view.dev-mode', 'View', 'Switch to Dev Mode')
  for (const id of TOOL_ACTIONS) add(id, 'Tools')
  // Comes last, so an id that the menu has already supplied, such as 'file.publish-library', keeps
  // its earlier entry.
  for (const [id, section] of ONLY_IN_SEARCH) add(id, section)
  return [...items.values()]
}

/*
 * Assembles the context menu of the canvas and of the layer list from the selection, the editor's
 * mode and the user's permissions. `createCanvasMenu` first derives conditions from the selected
 * layers and uses them to choose menu specs. `buildMenu` turns these into entries, calling the
 * functions among them, and `removeDisabledEntries` then drops what doesn't apply. Submenus made
 * by `completeSubmenu` are exempt from that last step. Entries that aren't commands carry their
 * target in the id, after one of the exported prefixes.
 */
import {
  isComponent,
  isComponentSet,
  isFrame,
  isInstance,
  isInstantiable,
  isPlainFrame,
} from '../../../shared/document/layer-kinds.ts'
import { getLocale, t } from '../../../shared/i18n/index.ts'
import { ANIMATION_STYLES } from '../../../shared/motion/animation-styles.ts'
import type { IconName, MenuEntry, MenuItem } from '../../design/index.ts'
import {
  COMMANDS_BY_ID,
  createCommandMenuItem,
  firstSelectedLayers,
  isEnabled,
  requireCommand,
} from '../commands/index.ts'
import { overriddenProperties, overrideKindsOf } from '../components/actions.ts'
import { PROPERTY_ICON } from '../components/labels.ts'
import type { EditorController } from '../controller/controller.ts'
import { isViewOnly, modeOf } from '../controller/modes.ts'
import { isDividerPage } from '../controller/page-names.ts'
import { canvasPluginsMenu } from '../plugins/menus.ts'
import { postEntriesForCanvasMenu } from '../social/post-menu.ts'
import {
  alwaysShowAll,
  buildMenu,
  type MenuSpec,
  removeCheckMark,
  removeDisabledEntries,
  type SubmenuSpec,
} from './build-menu.ts'

/**
 * Prefixes for the ids of menu entries that aren't commands. No prefix may be the beginning of another prefix or of a
 * command's id.
 */
export const SELECT_LAYER_PREFIX = 'select-layer:'
export const MOVE_TO_PAGE_PREFIX = 'move-to-page:'
export const ADD_BUTTON_PREFIX = 'add-button:'
export const RESET_PREFIX = 'reset-changes:'
/**
 * Followed by the id of a component property, whereas `RESET_PREFIX` is followed by a kind of
 * change. The two differ after "reset-", so a test for the start of an id can tell them apart.
 */
export const RESET_PROPERTY_PREFIX = 'reset-property:'

/**
 * The name may be empty, in which case the menu shows the id instead.
 */
export interface LayerUnderPointer {
  id: string
  name: string
  locked?: boolean
  icon?: IconName
}

/** Lists the layers under the pointer, so that the user can also select layers that are covered by others. */
function createSelectLayerSubmenu(ed: EditorController, layers: readonly LayerUnderPointer[]): MenuItem {
  // These check marks appear although the canvas menu is built without them, because `buildMenu`
  // removes marks only from entries that it creates from command ids.
  const selected = new Set(ed.selection)
  return {
    id: 'submenu:select-layer',
    label: t('Select layer'),
    items: layers.map(({ id, name, locked, icon }) => ({
      id: `${SELECT_LAYER_PREFIX}${id}`,
      label: name || id,
      checked: selected.has(id),
      ...(icon ? { icon } : {}),
      ...(locked ? { trailingIcon: '16.lock.locked' as const } : {}),
    })),
  }
}

/** Whether Dev Mode is active. Layers can't be changed there, whatever permissions the user has. */
const isDevMode = (ed: EditorController) => ed.ui.get().mode === 'dev'

/**
 * The current page and divider pages aren't offered as targets. The submenu isn't marked with
 * `alwaysShowAll`, so when it is disabled, `removeDisabledEntries` drops it entirely. A single
 * selected layer that isn't derived is enough to keep it enabled.
 */
function createMoveToPageSubmenu(ed: EditorController): MenuItem {
  const { pages, page } = ed.store
  const others = pages.filter((each) => each.guid !== page && !isDividerPage(ed, each))
  return {
    id: 'submenu:move-to-page',
    label: t('Move to page'),
    disabled:
      isViewOnly(ed) ||
      isDevMode(ed) ||
      others.length === 0 ||
      firstSelectedLayers(ed).every(({ derived }) => derived),
    items: others.map(({ guid, name }) => ({ id: `${MOVE_TO_PAGE_PREFIX}${guid}`, label: name })),
  }
}

const ADD_MOTION_ITEMS: readonly MenuSpec[] = [
  'motion.add.position',
  'motion.add.scale',
  'motion.add.rotation',
  'motion.add.opacity',
  {
    label: 'More',
    items: [
      'motion.add.corner-radius',
      'motion.add.fill',
      'motion.add.stroke-paint',
      'motion.add.stroke-weight',
      'motion.add.drop-shadow',
    ],
  },
  '-',
  { label: 'Apply animation style', items: ANIMATION_STYLES.map(({ key }) => `motion.add-style.${key}`) },
]

/** Creates a submenu in which disabled entries stay visible. Returns null if no feature provides any of the entries. */
function completeSubmenu(ed: EditorController, name: string, label: string, specs: readonly MenuSpec[]) {
  // The label is translated here because `buildMenu` takes over entries returned by functions as
  // they are.
  const items = buildMenu(ed, specs, `${name}.`)
  return items.length > 0 ? alwaysShowAll({ id: `submenu:${name}`, label: t(label), items }) : null
}

const widgetsSubmenu = (ed: EditorController) =>
  completeSubmenu(ed, 'widgets', 'Widgets', ['widgets.manage', 'widgets.select-all'])
/**
 * These entries aren't commands and have no enabled state of their own, so the permission check
 * sits on the submenu. In view-only mode and Dev Mode, the whole submenu disappears.
 */
const buttonsSubmenu = (ed: EditorController) => ({
  id: 'submenu:buttons',
  label: t('Buttons'),
  disabled: isViewOnly(ed) || isDevMode(ed),
  items: [
    { id: `${ADD_BUTTON_PREFIX}primary`, label: t('Primary button') },
    { id: `${ADD_BUTTON_PREFIX}secondary`, label: t('Secondary button') },
  ],
})

/**
 * The id of such a submenu comes from its position among the specs. Opened on the canvas,
 * "Copy/Paste as" is at index 3 and this is its item 2, which gives `submenu:canvas.3.2`. In the
 * layer list, "Paste here" is missing and the id becomes `submenu:canvas.2.2`.
 */
export const COPY_AS_CODE: SubmenuSpec = {
  label: 'Copy as code',
  items: ['edit.copy-as-css', 'edit.copy-as-css-all', 'edit.copy-as-ios', 'edit.copy-as-android'],
}

export const MORE_LAYOUT: SubmenuSpec = {
  label: 'More layout options',
  items: [
    'object.layout-horizontal',
    'object.layout-vertical',
    'object.layout-grid',
    '-',
    'object.suggest-auto-layout',
    'object.remove-all-auto-layout',
  ],
}

export const MAIN_ACTIONS: readonly string[] = [
  'object.go-to-main-component',
  'object.push-changes',
  'object.add-variant',
  'object.multi-edit-variants',
  'file.publish-library',
]

/**
 * Kinds of changes that have no single entry in the menu. Changed component properties are listed one by one, and
 * changes to the instance layer itself can't be reset separately.
 */
const WITHOUT_OWN_ENTRY = ['PROPERTY_ASSIGNMENTS', 'LAYER']

/**
 * If several layers are selected, this is the first instance among them, and the reset submenu
 * covers only that one.
 */
export const selectedInstance = (ed: EditorController): string | undefined =>
  firstSelectedLayers(ed).find(isInstance)?.id

/** Lists the changes to the selected instance. The user can reset all of them at once, or each one separately. */
export function createResetSubmenu(ed: EditorController, label = 'Reset'): MenuItem | null {
  const instance = selectedInstance(ed)
  if (!instance) return null
  const changes = overrideKindsOf(ed, instance)
  const reset = (prefix: string, id: string, what: string, icon?: IconName): MenuItem => ({
    id: `${prefix}${id}`,
    label: t('Reset {what}', { what }),
    ...(icon && { icon }),
  })
  // The group's name is put in lower case by the rules of the current language because it follows
  // "Reset" within the label. Names of properties are kept as written.
  const parts = [
    ...changes
      .filter(({ kind }) => !WITHOUT_OWN_ENTRY.includes(kind))
      .map(({ kind, label: group }) => reset(RESET_PREFIX, kind, t(group).toLocaleLowerCase(getLocale()))),
    ...overriddenProperties(ed, instance).map(({ id, name, type }) =>
      reset(RESET_PROPERTY_PREFIX, id, name, PROPERTY_ICON[type]),
    ),
  ]
  // `disabled` depends on all changes, including the kinds without their own entry. If the only
  // change is of kind `LAYER`, the submenu is enabled but contains just the command that resets
  // everything, without a separator. That command's check mark is removed here because `buildMenu`
  // doesn't do so for entries returned by functions.
  return {
    id: 'submenu:reset',
    label: t(label),
    disabled: changes.length === 0,
    items: [
      removeCheckMark(createCommandMenuItem(ed, 'object.reset-all-changes')),
      ...(parts.length > 0 ? ['-' as const] : []),
      ...parts,
    ],
  }
}

/**
 * An id that no feature has registered counts as disabled, and `requireCommand` isn't called for
 * it.
 */
const isCommandEnabled = (ed: EditorController, id: string) =>
  COMMANDS_BY_ID.has(id) && isEnabled(ed, requireCommand(id))

function mainComponentMenuSpecs(ed: EditorController): MenuSpec[] {
  const layers = firstSelectedLayers(ed)
  // The length is checked because `every` is also true for an empty list.
  const mains = layers.length > 0 && layers.every(isInstantiable)
  if (mains) return [() => completeSubmenu(ed, 'main-component', 'Main component', MAIN_ACTIONS)]
  // For other layers, a submenu is worthwhile only for two or more enabled actions. If only
  // `object.push-changes` is enabled, it stands directly in the menu. With two, the submenu
  // receives the full list, and `removeDisabledEntries` later takes out the disabled ones.
  // Publishing doesn't count towards the two, but it can appear in the submenu.
  const apply = MAIN_ACTIONS.filter((id) => id !== 'file.publish-library' && isCommandEnabled(ed, id))
  return apply.length < 2 ? apply : [{ label: 'Main component', items: MAIN_ACTIONS }]
}

function componentMenuSpecs(ed: EditorController): MenuSpec[] {
  const layers = firstSelectedLayers(ed)
  // One instance in the selection is enough for this branch, even if the other layers are of
  // different kinds.
  if (layers.some(isInstance)) {
    return [
      'object.create-component',
      (controller) => createResetSubmenu(controller, 'Reset instance'),
      'object.detach-instance',
      ...mainComponentMenuSpecs(ed),
    ]
  }
  // Two components can be combined as variants, while a single one gets no entry here. As soon as
  // one layer isn't instantiable, creating a component is offered instead.
  const create: MenuSpec[] = layers.every(isInstantiable)
    ? layers.length > 1 && layers.every(isComponent)
      ? ['object.combine-as-variants']
      : []
    : ['object.create-component']
  // Only one of the two slot commands is listed. Wrapping is the fallback, and it is pruned later
  // if it is disabled as well.
  const slot = isCommandEnabled(ed, 'object.convert-to-slot')
    ? 'object.convert-to-slot'
    : 'object.wrap-in-new-slot'
  return [...create, ...mainComponentMenuSpecs(ed), slot]
}

const NOTHING_SELECTED: readonly MenuSpec[] = [
  'edit.paste-here',
  '-',
  'view.toggle-ui',
  { id: 'view.comments', label: 'Show/Hide comments' },
  '-',
  'canvas.cursor-chat',
  'tool.actions',
  canvasPluginsMenu,
  widgetsSubmenu,
  buttonsSubmenu,
]

/** Returns the entries of the canvas's context menu. `row` means that the menu was opened in the list of layers. */
export function createCanvasMenu(
  ed: EditorController,
  layersUnderPointer: readonly LayerUnderPointer[] = [],
  { row = false } = {},
): MenuEntry[] {
  const nodes = firstSelectedLayers(ed)
  // Without a selection, the layers under the pointer and the post entries are not used.
  if (nodes.length === 0) return removeDisabledEntries(ed, buildMenu(ed, NOTHING_SELECTED, 'canvas.'))
  const single = nodes.length === 1 ? nodes[0] : undefined
  const multi = nodes.length > 1
  // True only for a single frame that lies directly on the current page, not for a frame nested in
  // another layer.
  const topFrame = single !== undefined && isFrame(single) && single.parent === ed.store.page
  const instance = nodes.some(isInstance)
  const allComponents = nodes.every(isInstantiable)
  // One layer with auto layout that isn't an instance is enough for the menu to offer removing
  // auto layout instead of adding it.
  const autoLayout = nodes.some((node) => node.autoLayout && !isInstance(node))
  const plainFrame = topFrame && isPlainFrame(single) && !isComponentSet(single)
  const mode = modeOf(ed)
  // Needed for entries that `removeDisabledEntries` would keep even when disabled: the "Add
  // motion" submenu and `vector.outline-stroke`. Without this check, they would stay visible to
  // users who can't edit.
  const edits = !isViewOnly(ed) && !isDevMode(ed)
  // Spreading the result adds nothing if the condition is false. Submenus passed as functions are
  // then never built.
  const when = (condition: boolean, ...specs: MenuSpec[]) => (condition ? specs : [])

  // Separators can be placed without regard to what is left out around them, since leading,
  // trailing and repeated ones are removed afterwards.
  const specs: MenuSpec[] = [
    'edit.copy',
    ...when(!row, 'edit.paste-here'),
    'edit.paste-to-replace',
    {
      label: 'Copy/Paste as',
      items: [
        'edit.copy-link',
        'edit.copy-as-text',
        COPY_AS_CODE,
        'edit.copy-as-svg',
        'edit.copy-as-png',
        '-',
        'edit.copy-properties',
        'edit.paste-properties',
      ],
    },
    'canvas.send-to-make',
    ...when(!multi, 'canvas.find-similar'),
    ...when(!allComponents && edits, (controller) =>
      completeSubmenu(controller, 'add-motion', 'Add motion', ADD_MOTION_ITEMS),
    ),
    ...when(mode === 'motion' && isCommandEnabled(ed, 'motion.mute-audio'), 'motion.mute-audio'),
    '-',
    ...when(layersUnderPointer.length > 1 && !row, () => createSelectLayerSubmenu(ed, layersUnderPointer)),
    createMoveToPageSubmenu,
    'object.bring-to-front',
    'object.send-to-back',
    '-',
    ...when(plainFrame && !row, 'object.convert-to-section'),
    'object.group',
    'object.frame-selection',
    ...when(multi && isCommandEnabled(ed, 'object.wrap-in-section'), 'object.wrap-in-section'),
    ...when(!allComponents, { id: 'object.ungroup', label: 'Ungroup' }),
    ...when(row, 'object.rename', { id: 'canvas.rename-layers-ai', badge: 'AI' }),
    'vector.flatten',
    ...when(edits, 'vector.outline-stroke'),
    ...when(mode === 'draw' && single !== undefined, {
      label: 'Create brush',
      items: ['object.create-brush.stretch', 'object.create-brush.scatter'],
    }),
    ...when(
      nodes.some(({ type }) => type === 'TRANSFORM'),
      'object.apply-transforms',
    ),
    ...when(
      nodes.some(({ type }) => type === 'TEXT_PATH'),
      { id: 'text.flip-path', label: 'Flip text orientation' },
    ),
    ...when(topFrame && !instance && !row, 'object.set-as-thumbnail'),
    'object.use-as-mask',
    '-',
    autoLayout ? 'object.remove-auto-layout' : 'object.add-auto-layout',
    ...when((topFrame || multi || (single !== undefined && isFrame(single))) && !instance, MORE_LAYOUT),
    ...componentMenuSpecs(ed),
    canvasPluginsMenu,
    widgetsSubmenu,
    buttonsSubmenu,
    '-',
    { id: 'object.toggle-visible', label: 'Show/Hide' },
    { id: 'object.toggle-lock', label: 'Lock/Unlock' },
    '-',
    'object.flip-horizontal',
    'object.flip-vertical',
  ]
  // The post entries are put in front after pruning, so disabled entries and separators among them
  // stay exactly as they were returned.
  return [
    ...(row ? [] : postEntriesForCanvasMenu(ed)),
    ...removeDisabledEntries(ed, buildMenu(ed, specs, 'canvas.')),
  ]
}

/** Returns the menu's width in px, or undefined for the usual width. */
export const canvasMenuWidth = (entries: readonly MenuEntry[]): number | undefined =>
  entries.some((entry) => typeof entry === 'object' && 'id' in entry && entry.id === 'object.detach-instance')
    ? 203
    : undefined

import { IS_MAC } from '../../../shared/design/keys.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { MenuEntry, MenuItem } from '../../design/index.ts'
import { COMMANDS_BY_ID, createCommandMenuItem } from '../commands/index.ts'
import type { EditorController } from '../controller/controller.ts'
import {
  type PluginEntry,
  type PluginMenuItem,
  type PluginReference,
  type PluginService,
  pluginsOf,
} from './service.ts'

/** Prefix for the ids of menu items that run a plugin. */
const PLUGIN_ITEM = 'plugin-item:'
/** Width of the submenu for plugins, in px. It is wider on systems that write the keys of shortcuts as words. */
const PLUGINS_WIDTH = IS_MAC ? 181 : 212
/** Number of recently used plugins that the menu lists. */
const MAX_RECENT = 5

const pluginItemId = ({ id, source }: PluginReference, command: string) =>
  `${PLUGIN_ITEM}${source.type}:${encodeURIComponent(id)}:${encodeURIComponent(command)}`

/**
 * Returns the menu item for a plugin: a submenu if the plugin defines menu items, otherwise an item that runs the
 * plugin. If there is a `disabledReason`, the item is disabled and shows the reason.
 */
export function createPluginMenuItem(
  service: PluginService,
  ref: PluginReference,
  disabledReason: string | null = null,
): MenuItem {
  const menu = service.manifestOf(ref.id)?.menu
  if (!menu?.length || disabledReason !== null) {
    const item = { id: pluginItemId(ref, ''), label: ref.name }
    return disabledReason === null ? item : { ...item, disabled: true, hint: t(disabledReason) }
  }
  const id = `submenu:plugin:${ref.id}`
  const entries = (items: readonly PluginMenuItem[], path: string): MenuEntry[] =>
    items.map((item, i) => {
      if ('separator' in item) return '-'
      const here = path ? `${path}.${i}` : `${i}`
      return 'menu' in item
        ? { id: `${id}:${here}`, label: item.name, items: entries(item.menu, here) }
        : { id: pluginItemId(ref, item.command), label: item.name }
    })
  return { id, label: ref.name, items: entries(menu, '') }
}

type CreateCommandItems = (id: string) => MenuItem[]

const pluginEntries = (service: PluginService, entries: readonly PluginEntry[]) =>
  entries.map(({ ref, disabled }) => createPluginMenuItem(service, ref, disabled))

function createDevelopmentMenu(service: PluginService, createItems: CreateCommandItems): MenuItem {
  const { development } = service.get()
  const some = development.length > 0
  const runnable = development.some(({ disabled }) => disabled === null)
  return {
    id: 'submenu:plugins.development',
    label: t('Development'),
    items: [
      ...pluginEntries(service, development),
      ...(runnable ? createItems('plugins.manage-development') : []),
      ...(some ? ['-' as const] : []),
      ...createItems('plugins.new'),
      ...createItems('plugins.import'),
      '-',
      ...createItems('plugins.api-docs'),
      ...createItems('plugins.open-console'),
      ...createItems('plugins.developer-vm'),
      ...createItems('plugins.hot-reload'),
    ],
  }
}

function createRecentPluginEntries(service: PluginService): MenuEntry[] {
  const recents = service.get().recents.slice(0, MAX_RECENT)
  if (recents.length === 0) return []
  return [{ header: t('Recents') }, ...recents.map((ref) => createPluginMenuItem(service, ref)), '-']
}

function createSavedPluginsMenu(service: PluginService, createItems: CreateCommandItems): MenuItem {
  const { saved } = service.get()
  const items =
    saved.length > 0 ? saved.map((ref) => createPluginMenuItem(service, ref)) : createItems('plugins.none')
  return { id: 'submenu:plugins.saved', label: t('Saved plugins'), items }
}

function createOrganizationMenu(service: PluginService): MenuItem[] {
  const { organization, orgName } = service.get()
  if (organization.length === 0) return []
  const label = orgName ?? t('Your organization')
  return [{ id: 'submenu:plugins.organization', label, items: pluginEntries(service, organization) }]
}

function createPluginsMenu(ed: EditorController, id: string, showsCheckmarks: boolean): MenuItem | null {
  const service = pluginsOf(ed)
  if (!service) return null
  const line: CreateCommandItems = (command) => {
    if (!COMMANDS_BY_ID.has(command)) return []
    const { checked, ...item } = createCommandMenuItem(ed, command)
    return [showsCheckmarks && checked !== undefined ? { ...item, checked } : item]
  }
  return {
    id,
    label: t('Plugins'),
    items: [
      ...createRecentPluginEntries(service),
      ...line('plugins.run-last'),
      ...line('plugins.stop-all'),
      '-',
      createSavedPluginsMenu(service, line),
      ...createOrganizationMenu(service),
      createDevelopmentMenu(service, line),
      '-',
      ...line('plugins.manage'),
    ],
  }
}

/** Returns the submenu for plugins in the main menu. Returns null if no plugin service is provided. */
export function pluginsMenu(ed: EditorController): MenuItem | null {
  const menu = createPluginsMenu(ed, 'submenu:plugins', true)
  return menu && { ...menu, width: PLUGINS_WIDTH }
}

export const canvasPluginsMenu = (ed: EditorController): MenuItem | null =>
  createPluginsMenu(ed, 'submenu:canvas.plugins', false)

/**
 * Runs the plugin that a menu item belongs to. Returns false for items of other menus, and for plugins that aren't in
 * any list any more.
 */
export function runPluginMenuItem(ed: EditorController, itemId: string): boolean {
  const service = itemId.startsWith(PLUGIN_ITEM) ? pluginsOf(ed) : null
  if (!service) return false
  const [type, id = '', command = ''] = itemId.slice(PLUGIN_ITEM.length).split(':').map(decodeURIComponent)
  const { development, organization, saved, recents } = service.get()
  const ref = [...[...development, ...organization].map((entry) => entry.ref), ...saved, ...recents].find(
    (each) => each.id === id && each.source.type === type,
  )
  if (ref) void service.run(ref, command)
  return ref !== undefined
}

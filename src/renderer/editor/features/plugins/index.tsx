/*
 * Connects plugins to the editor: their windows and dialogs, the relaunch buttons, the tools and
 * the menu commands. The commands hold no state of their own. Each one looks up the plugin service
 * of the editor it is given, reads that service to decide whether it is enabled or checked, and
 * calls it to act.
 */
import { registerPluginServiceLookup } from '../../plugins/service.ts'
import type { Feature } from '../../registry.ts'
import { PluginWindowsAndDialogs } from './PluginWindowsAndDialogs.tsx'
import { editorPluginsOf } from './plugins.ts'
import { PageRelaunchButtons, RelaunchButtons } from './RelaunchButtons.tsx'

// Runs when this module is loaded, before `attach` is called for an editor.
registerPluginServiceLookup(editorPluginsOf)

export const feature: Feature = {
  places: { 'over.plugins': PluginWindowsAndDialogs },
  panel: { relaunch: RelaunchButtons, 'page.relaunch': PageRelaunchButtons },
  // Looks the service up for its effect alone; `void` discards it, so `attach` returns nothing.
  attach: (ed) => void editorPluginsOf(ed),
  // Imported only when the tools are asked for, which keeps them out of the initial load.
  tools: async () => (await import('./tools.ts')).tools,
  commands: [
    {
      id: 'plugins.run-last',
      label: 'Run last plugin',
      enabled: (ed) => editorPluginsOf(ed).get().last !== null,
      run: (ed) => editorPluginsOf(ed).runLast(),
    },
    {
      id: 'plugins.stop-all',
      label: 'Stop all plugins',
      enabled: (ed) => editorPluginsOf(ed).get().running.length > 0,
      run: (ed) => editorPluginsOf(ed).stopAll(),
    },
    { id: 'plugins.none', label: 'None saved', enabled: () => false, run() {} },
    {
      id: 'plugins.manage',
      label: 'Find plugins…',
      // Opens the actions panel on its plugins tab and closes the context menu in the same update.
      run: (ed) => ed.ui.set({ actionsOpen: true, actionsTab: 'plugins', contextMenu: null }),
    },
    {
      id: 'plugins.manage-development',
      label: 'Manage plugins in development…',
      run: (ed) => editorPluginsOf(ed).open('managing'),
    },
    {
      id: 'plugins.new',
      label: 'New plugin…',
      // The commands for creating, importing, the API and the console all depend on `canDevelop`;
      // managing the list doesn't.
      enabled: (ed) => editorPluginsOf(ed).canDevelop,
      run: (ed) => editorPluginsOf(ed).open('creating'),
    },
    {
      id: 'plugins.import',
      label: 'Import plugin from manifest…',
      enabled: (ed) => editorPluginsOf(ed).canDevelop,
      run: (ed) => void editorPluginsOf(ed).importDevelopmentPlugin(),
    },
    {
      id: 'plugins.api-docs',
      label: 'Plugin API…',
      enabled: (ed) => editorPluginsOf(ed).canDevelop,
      run: (ed) => editorPluginsOf(ed).open('documented'),
    },
    {
      id: 'plugins.open-console',
      label: 'Open console',
      enabled: (ed) => editorPluginsOf(ed).canDevelop,
      run: (ed) => editorPluginsOf(ed).openConsole(),
    },
    {
      id: 'plugins.developer-vm',
      label: 'Use developer VM',
      checked: (ed) => editorPluginsOf(ed).get().developerVm,
      run: (ed) => editorPluginsOf(ed).toggle('developerVm'),
    },
    {
      id: 'plugins.hot-reload',
      label: 'Restart when files change',
      checked: (ed) => editorPluginsOf(ed).get().hotReload,
      run: (ed) => editorPluginsOf(ed).toggle('hotReload'),
    },
  ],
}

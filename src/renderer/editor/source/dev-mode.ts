import type { DevResourceRecord } from '../../../shared/dev/resource.ts'
import type { StoreClient } from '../../../shared/store/index.ts'
import type { DevModeAccess } from './document-source.ts'

/**
 * Creates the functions with which an open file reads and changes its information for developers, such as links on
 * layers.
 */
export const createDevModeAccess = ({ devMode }: StoreClient, fileKey: string): DevModeAccess => ({
  ...createLinkCache(devMode),
  addLink: (nodeId, link) => devMode.addDevResource(fileKey, { nodeId, ...link }),
  editLink: (id, patch) => devMode.editDevResource(fileKey, id, patch),
  removeLink: (id) => devMode.removeDevResource(fileKey, id),
  mappings: (file) => devMode.codeConnect(file),
  setMapping: (mapping) => devMode.setCodeConnect(fileKey, mapping),
  removeMapping: (component, label) => devMode.removeCodeConnect(fileKey, component, label),
  reportStatus: (report) => devMode.reportStatus(fileKey, report),
  viewed: () => devMode.viewed(fileKey),
})

/**
 * Caches the links of whole files, so that selecting a layer doesn't need a request. The cache is cleared when links
 * change.
 */
function createLinkCache(devMode: StoreClient['devMode']): Pick<DevModeAccess, 'links' | 'onChange'> {
  const files = new Map<string, Promise<DevResourceRecord[]>>()
  const listeners = new Set<Parameters<DevModeAccess['onChange']>[0]>()
  let watching = false
  const watch = () => {
    if (watching) return
    watching = true
    devMode.watch(({ what }) => {
      if (what === 'resources') files.clear()
      for (const listener of [...listeners]) listener(what)
    })
  }
  const read = (file: string) => {
    const links = devMode.devResources(file)
    files.set(file, links)
    links.catch(() => files.get(file) === links && files.delete(file))
    return links
  }
  return {
    async links(file, layers) {
      watch()
      const links = await (files.get(file) ?? read(file))
      return links.filter(({ nodeId }) => layers.includes(nodeId))
    },
    onChange(listener) {
      watch()
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

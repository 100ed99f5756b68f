import type { StoreClient } from '../../../shared/store/index.ts'
import type { DevModeAccess } from './contract.ts'

/** The store's records for developers as one open file uses them. */
export const devModeAccess = ({ devMode }: StoreClient, fileKey: string): DevModeAccess => ({
  links: (file, layers) => devMode.devResources(file, layers),
  addLink: (nodeId, link) => devMode.addDevResource(fileKey, { nodeId, ...link }),
  editLink: (id, patch) => devMode.editDevResource(fileKey, id, patch),
  removeLink: (id) => devMode.removeDevResource(fileKey, id),
  mappings: (file) => devMode.codeConnect(file),
  setMapping: (mapping) => devMode.setCodeConnect(fileKey, mapping),
  removeMapping: (component, label) => devMode.removeCodeConnect(fileKey, component, label),
  reportStatus: (report) => devMode.reportStatus(fileKey, report),
  onChange: (listener) => devMode.watch(({ what }) => listener(what)),
})

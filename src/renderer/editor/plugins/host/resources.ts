import { parseHttpLink } from '../../../../shared/dev/panel/links.ts'
import type { DevResourceRecord } from '../../../../shared/dev/resource.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isViewOnly } from '../../controller/modes.ts'
import { isObject, type PluginContext, refuse } from './context.ts'
import { requireNode } from './nodes.ts'
import { findDescendantsAsJson } from './tree.ts'

/**
 * Returns the store interface and the file key, which are needed to read and change the file's dev resources. Throws an
 * error if the file can't have any. Dev resources are links from layers to code, tickets and stories. They are stored
 * separately from the document.
 */
function requireDevResources(context: PluginContext, call: string) {
  const { devMode, fileKey } = context.ed.source
  return devMode && fileKey ? { devMode, fileKey } : refuse(`in ${call}: This file has no dev resources`)
}

/** Returns the dev resources of a layer. If `includeChildren` is true, those of all layers inside it follow. */
export async function getDevResources(context: PluginContext, id: string, includeChildren: unknown) {
  const { devMode, fileKey } = requireDevResources(context, 'getDevResourcesAsync')
  requireNode(context, id, [])
  const inside =
    includeChildren === true
      ? (JSON.parse(findDescendantsAsJson(context, id, null)) as { ids: string[] }).ids
      : []
  const order = new Map([id, ...inside].map((layer, i) => [layer, i]))
  const links = await devMode.links(fileKey, [...order.keys()])
  return links
    .toSorted((a, b) => order.get(a.nodeId)! - order.get(b.nodeId)!)
    .map(({ name, url, nodeId }) => ({ name, url, nodeId }))
}

export async function editDevResource(
  context: PluginContext,
  id: string,
  currentUrl: unknown,
  changes: unknown,
): Promise<void> {
  const call = 'editDevResourceAsync'
  const { devMode, fileKey } = requireDevResources(context, call)
  if (isViewOnly(context.ed as EditorController)) refuse(`in ${call}: This file is view-only`)
  requireNode(context, id, [])
  const found = (await devMode.links(fileKey, [id])).find(
    (each: DevResourceRecord) => each.url === currentUrl,
  )
  if (!found) return refuse(`in ${call}: The node has no dev resource ${String(currentUrl)}`)
  const given = isObject(changes) ? changes : {}
  const link = given.url == null ? null : parseHttpLink(String(given.url))
  if (given.url != null && !link) refuse(`in ${call}: Expected a url that starts with http:// or https://`)
  const patch = { ...(given.name != null && { name: String(given.name) }), ...(link && { url: link }) }
  if (Object.keys(patch).length > 0) await devMode.editLink(found.id, patch)
}

import { editorBridge } from '../route/adoption.ts'

/** Shows another file in its tab; in a browser in a new window, which can't reach this page. */
export async function openFile(
  fileKey: string,
  options: { title?: string; pageId?: string; nodeId?: string } = {},
): Promise<void> {
  const bridge = editorBridge()
  if (bridge) return void (await bridge.nav.openFile({ fileKey, ...options }))
  const node = options.nodeId ? `&node-id=${options.nodeId.replace(':', '-')}` : ''
  const query = `?editor&file=${encodeURIComponent(fileKey)}${node}`
  window.open(`${location.pathname}${query}`, '_blank', 'noopener')
}

import { editorBridge } from '../route/spare-page.ts'

/** Opens another file in a separate tab. In a browser, this is a new window that can't access this page. */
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

import { isBrowserShortcut } from '../../shared/browser-keys.ts'

/**
 * Open preview windows, by the id of the view that contains the editor. They are opened here because in some browsers,
 * an editor can't open such a window itself.
 */
const previews = new Map<string, Window>()

/**
 * Opens a window that contains only a frame. The frame loads its page from the editor's host name, so that the editor
 * can access it and draw the preview in it.
 */
export function openPreviewWindow(id: string, url: string, windowFeatures: string) {
  closePreviewWindow(id)
  const preview = window.open('about:blank', '_blank', windowFeatures)
  if (!preview) return
  previews.set(id, preview)
  preview.addEventListener('keydown', (event) => isBrowserShortcut(event) && event.preventDefault())
  const frame = preview.document.createElement('iframe')
  frame.allow = 'cross-origin-isolated; fullscreen; autoplay'
  frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%; border: 0'
  frame.src = url
  preview.document.body.append(frame)
}

export function closePreviewWindow(id: string) {
  previews.get(id)?.close()
  previews.delete(id)
}

addEventListener('pagehide', () => {
  for (const id of previews.keys()) closePreviewWindow(id)
})

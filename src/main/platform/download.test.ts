import { expect, test } from 'vitest'
import { trackDownload } from './download.ts'

/** Simulates a download with the events that the browser sends after it has opened its save dialog. */
function download(...events: { state: string; filePath?: string }[]) {
  const listeners = new Map<string, (params: object) => void>()
  const browser = {
    on(event: string, listener: (params: object) => void) {
      listeners.set(event, listener)
      return () => void listeners.delete(event)
    },
  }
  const { path, placed } = trackDownload(browser, '/_save?id=1')
  listeners.get('Browser.downloadWillBegin')?.({ guid: 'a', url: 'http://app/_save?id=1' })
  for (const event of [{ state: 'inProgress' }, ...events])
    listeners.get('Browser.downloadProgress')?.({ guid: 'a', ...event })
  return { path, placed }
}

test('returns null if the user cancels the dialog, and reports a full disk', async () => {
  const [going, canceled] = [{ state: 'inProgress' }, { state: 'canceled' }]
  expect(await download(canceled).path).toBeNull()
  const saved = download(going, going, { state: 'completed', filePath: '/home/a.fig' })
  await saved.placed
  expect(await saved.path).toBe('/home/a.fig')
  await expect(download(going, going, canceled).path).rejects.toThrow('The disk may be full.')
})

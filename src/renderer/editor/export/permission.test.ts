/*
 * Tests how the permission to export is loaded, refreshed and enforced on clipboard events. The
 * simulated store leaves each request for the file's state open until a test answers it, so the
 * time before an answer and answers in the wrong order can be checked. Timers are simulated, which
 * makes the age of a permission controllable.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { currentToast } from '../../design/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { isExportAllowed } from '../controller/permissions.ts'
import { PERMISSION_MAX_AGE_MS, syncExportPermission } from './permission.ts'

interface State {
  role: string
  viewersCanCopy?: boolean
}

const store = vi.hoisted(() => ({
  space: null as string | null,
  answers: [] as ((state: unknown) => void)[],
  canExport: false,
  listeners: new Set<(event: unknown) => void>(),
}))
vi.mock('../../../store/page/index.ts', () => ({
  getStoreClient: () => ({
    workspace: { getFile: async () => ({ space: store.space }) },
    multiplayer: {
      // Requests queue up oldest first; `answer` takes the first, while a test can pop the last to
      // answer a newer one early.
      fileState: () => new Promise((answer) => store.answers.push(answer)),
      fileInfo: async () => ({ access: { canExport: store.canExport } }),
      watch: (listener: (event: unknown) => void) => {
        store.listeners.add(listener)
        return () => store.listeners.delete(listener)
      },
    },
  }),
}))

const soon = () => vi.advanceTimersByTimeAsync(1)
const answer = async (state: State) => {
  // Set before the request is answered, so that a `fileInfo` call made afterwards already finds
  // the matching value.
  store.canExport = state.viewersCanCopy === true
  store.answers.shift()!(state)
  await soon()
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('Element', class {})
  store.answers.length = 0
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

async function open(space: string | null) {
  store.space = space
  let ui: object = {}
  const ed = {
    source: { fileKey: 'key' },
    engine: { destroyed: false },
    selection: ['1:1'],
    ui: { get: () => ui, set: (next: object) => void (ui = { ...ui, ...next }) },
  } as unknown as EditorController
  const detach = syncExportPermission(ed)!
  await soon()
  return { ed, detach }
}

/** Returns whether a clipboard event reaches the editor. */
function copies(type = 'copy') {
  // `syncExportPermission` listens in the capture phase and stops the event when copying is
  // blocked, so this later listener runs only if copying is allowed.
  let reached = false
  const listen = () => (reached = true)
  window.addEventListener(type, listen)
  window.dispatchEvent(new Event(type, { cancelable: true }))
  window.removeEventListener(type, listen)
  return reached
}

test('the user’s own file can be copied; a shared one only after its permissions are known', async () => {
  const own = await open(null)
  expect([isExportAllowed(own.ed), copies()]).toEqual([true, true])
  own.detach()
  // The first editor's request was never answered; left in the queue, it would get the answer
  // meant for the next one.
  store.answers.length = 0
  // a file that was opened through a link from another user is listed among the user's own files
  const linked = await open(null)
  await answer({ role: 'viewer', viewersCanCopy: false })
  expect([isExportAllowed(linked.ed), copies()]).toEqual([false, false])
  linked.detach()

  const { ed, detach } = await open('team')
  expect([isExportAllowed(ed), copies(), copies('cut')]).toEqual([false, false, false])
  expect(currentToast()?.message).toContain('doesn’t allow viewers')
  await answer({ role: 'viewer', viewersCanCopy: true })
  expect([isExportAllowed(ed), copies()]).toEqual([true, true])

  // the owner changes the permission: the old one applies until the new one has been loaded
  const tell = (state: State) => store.listeners.forEach((listen) => listen({ fileKey: 'key', state }))
  tell({ role: 'viewer', viewersCanCopy: false })
  tell({ role: 'viewer', viewersCanCopy: false })
  await soon()
  // The two equal events led to one request, and until it is answered the known permission stays
  // in force.
  expect([store.answers.length, isExportAllowed(ed)]).toEqual([1, true])
  await answer({ role: 'viewer', viewersCanCopy: false })
  expect(isExportAllowed(ed)).toBe(false)

  // focusing the window loads the permission again, but not every time; a late response to an earlier request is
  // ignored
  window.dispatchEvent(new Event('focus'))
  // The first focus came a few milliseconds after the last load and requested nothing; after 30
  // seconds the second one does, and the changed role adds another, which makes two.
  await vi.advanceTimersByTimeAsync(PERMISSION_MAX_AGE_MS)
  window.dispatchEvent(new Event('focus'))
  tell({ role: 'editor' })
  await soon()
  expect(store.answers).toHaveLength(2)
  store.answers.pop()!({ role: 'editor' })
  await soon()
  // This answers the older request, from the focus. Were it applied, the viewer's state would
  // replace the editor's.
  await answer({ role: 'viewer' })
  expect(isExportAllowed(ed)).toBe(true)

  detach()
  expect(store.listeners.size).toBe(0)
})

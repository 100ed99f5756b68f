/*
 * Checks with stubbed globals that repeated requests for a new file share one result, and that the
 * browser leaves its page only when the server answers.
 */
import { expect, test, vi } from 'vitest'
import { createDesignFileOnce, openFile } from './open-file.ts'

vi.stubGlobal('window', globalThis)

test('a double click creates only one file, but another folder or file type gets its own', async () => {
  let made = 0
  const createFile = async () => ({ fileKey: `file${++made}`, name: 'Untitled' }) as never
  const workspace = { createFile, recordViewed: async () => {} } as never
  const make = (folder: string, type?: 'buzz') =>
    createDesignFileOnce(folder, workspace, { navigate: () => {} }, type)
  // The calls start together, well within the repeat time. Only the second matches the request
  // before it, so four calls create three files.
  const keys = await Promise.all([make('a'), make('a'), make('b'), make('b', 'buzz')])
  expect(keys).toEqual(['file1', 'file1', 'file2', 'file3'])
})

test('a browser stays on its page while the server can’t be reached', async () => {
  const assign = vi.fn()
  vi.stubGlobal('location', { pathname: '/', assign })
  vi.stubGlobal('fetch', async () => Promise.reject(new TypeError('Failed to fetch')))
  await expect(openFile('file1')).rejects.toMatchObject({ code: 'offline' })
  expect(assign).not.toHaveBeenCalled()
  // Even a 404 shows that the server can be reached, so navigation goes ahead.
  vi.stubGlobal('fetch', async () => new Response(null, { status: 404 }))
  await openFile('file1')
  expect(assign).toHaveBeenCalledWith('?editor&file=file1')
})

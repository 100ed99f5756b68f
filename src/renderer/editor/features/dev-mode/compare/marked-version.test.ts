/*
 * Tests how the version that belongs to a design's status is found, using a real test engine and a
 * simulated version list. The first test sets the status through `setStatusAndSaveVersion` while
 * the clocks of device and service differ. The second writes the status directly, so that the
 * version has to be found by its time.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, testEngine } from '../../../../../../engine/fixture.ts'
import { WORKFLOW_KEY, WORKFLOW_PLUGIN_ID } from '../../../../../shared/dev/statuses.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { setStatusAndSaveVersion } from '../review/design-status.ts'
import { findVersionIdOfStatus } from './marked-version.ts'

const MINUTE = 60_000

/** Creates an editor. The clock of its service is `ahead` ms ahead of this device's. */
function editorOf(ahead: number, keeps = true) {
  const engine = testEngine(documentOf(layer('1:1', '0:1', '!', { type: 'FRAME', name: 'Home' })))
  const versions: { id: string; title: string; createdAt: number }[] = []
  // Ids follow the order of adding, starting at v0. Without an explicit time, a version gets the
  // time of the service's clock.
  const add = (title: string, createdAt = Date.now() + ahead) => {
    const version = { id: `v${versions.length}`, title, createdAt }
    versions.push(version)
    return version
  }
  const ed = {
    engine,
    batch: (label: string, write: () => void) => {
      engine.txnBegin(label)
      write()
      engine.txnCommit()
    },
    source: {
      listVersions: async () => versions,
      // If `keeps` is false, the version is listed under its usual id, but the caller is told
      // 'gone', which matches no entry in the list.
      saveVersion: async ({ title }: { title: string }) => ({ ...add(title), ...(!keeps && { id: 'gone' }) }),
    },
  } as unknown as EditorController
  return { ed, engine, add }
}

test.each([
  ['two minutes behind', -2 * MINUTE, true],
  ['two minutes ahead', 2 * MINUTE, true],
  ['ahead, where the version was not noted', 4 * MINUTE, false],
])('finds the version saved with a status if the clock of the service is %s', async (_, ahead, noted) => {
  const { ed, engine, add } = editorOf(ahead, noted)
  add('“Other” marked Ready for dev', Date.now())
  setStatusAndSaveVersion(ed, ['1:1'], 'BUILD')
  // Lets waiting promise callbacks run before the next version is added.
  await Promise.resolve()
  add('A tea break', Date.now())
  // v0 names another design and v2 is unrelated, although both were created at almost the same
  // time by the device's clock.
  expect(await findVersionIdOfStatus(ed, '1:1')).toBe('v1')
  // storing the version's id doesn't create a separate undo step
  engine.undo()
  // A single undo must remove the stored data along with the status, and leave nothing else to
  // undo.
  expect(engine.readNode('1:1')).not.toHaveProperty('pluginData.0')
  expect(engine.undoState().canUndo).toBe(false)
})

test('recognises a renamed version by its time', async () => {
  const { ed, engine, add } = editorOf(0)
  const value = 'ready-to-dev'
  engine.setProps(['1:1'], {
    pluginData: [{ pluginID: WORKFLOW_PLUGIN_ID, key: WORKFLOW_KEY, value }],
    sectionStatusInfo: { status: 'BUILD', lastUpdateUnixTimestamp: Math.floor(Date.now() / 1000) },
  })
  // Ten minutes before the status is too early to match, so the result is null.
  add('First', Date.now() - 10 * MINUTE)
  expect(await findVersionIdOfStatus(ed, '1:1')).toBeNull()
  add('Called otherwise since')
  // This title looks like that of a status version, but it is 30 minutes late. The renamed v1 must
  // be preferred.
  add('2 designs marked Completed', Date.now() + 30 * MINUTE)
  expect(await findVersionIdOfStatus(ed, '1:1')).toBe('v1')
})

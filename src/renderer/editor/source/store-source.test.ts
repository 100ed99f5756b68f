/*
 * Checks the store-backed document source against an in-memory store: which changes get saved,
 * what remains of other people's changes, and when snapshots, versions and undo history count as
 * valid. A shared `open` helper builds a store, a file and a source for each test, plus functions
 * that write as this session or straight into the store as somebody else. Own changes go in
 * through `onChanges`; remote ones come back through `onExternalChanges`, and the test hands them
 * to `withoutLocal`. No engine runs here, so a test that saves a snapshot or reads the document
 * again keeps its own node table and has to call `noteApplied` or `noteLoaded` when an engine
 * would have caught up. Failures are simulated by making a single `append` reject.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { NodeTable } from '../../../shared/document/index.ts'
import {
  decodeMessage,
  encodeMessage,
  type Message,
  MODEL,
  type NodeChange,
} from '../../../shared/schema/index.ts'
import { StoreError } from '../../../shared/store/index.ts'
import { createDevStore, type InPageStore } from '../../../store/page/dev-store.ts'
import { readNodeTable } from '../load/engine-document.ts'
import type { ExternalChange } from './document-source.ts'
import { openStoreDocument, type SourceOptions } from './store-source.ts'

const stores: InPageStore[] = []
afterEach(() => {
  // `splice(0)` empties the list while handing over its stores, so no store is closed a second
  // time after the next test.
  for (const store of stores.splice(0)) store.close()
})

const PAGE = { sessionID: 0, localID: 1 }
/**
 * Called without arguments, it gives bytes that aren't empty but contain no node changes. The
 * source has to decode those before it can tell that there is nothing to save.
 */
const encode = (...nodeChanges: NodeChange[]) =>
  encodeMessage({ type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges } as Message)
/**
 * The source reads the engine message only if `info.bytes` is missing or empty, so this is enough
 * wherever a test passes the real change as bytes.
 */
const EMPTY = { type: 'NODE_CHANGES', sessionID: 0, nodeChanges: [] } as const

/** Opens a new file. `edit` changes it in this session, `remote` stores a change of another person. */
async function open(options: SourceOptions = {}) {
  const store = createDevStore({ storage: 'memory', seed: false })
  stores.push(store)
  const { fileKey } = await store.client.workspace.createFile({ name: 'Poster' })
  const source = await openStoreDocument(store.client, fileKey, { prepareEagerly: false, ...options })
  const { files } = await store.ready
  // Reads the file from the store each time, so assertions see what was really saved and not what
  // the source remembers.
  const stored = async () => readNodeTable(await store.client.files.open(fileKey, { mode: 'view' }))
  return {
    store,
    source,
    fileKey,
    stored,
    edit: (fields: NodeChange, kind: 'USER' | 'UNDO' = 'USER') =>
      source.onChanges({ ...EMPTY, nodeChanges: [] }, { kind, bytes: encode({ guid: PAGE, ...fields }) }),
    // Goes past the source and its client, so the source learns of the change only through its
    // subscription or by reading the file again.
    remote: (fields: NodeChange) =>
      files.appendSystem(fileKey, encode({ guid: PAGE, ...fields }), { kind: 'remote' }),
  }
}

/** Encodes a document as an editor's engine does. */
const snapshotOf = (table: NodeTable) => encodeMessage(table.toMessage())

test('numbers all changes except empty ones, and saves everything when it closes', async () => {
  const { source, store, fileKey, edit, stored } = await open({ uiStateDelayMs: 5000 })
  const append = vi.spyOn(store.client.files, 'append')
  edit({ name: 'One' })
  // Neither this call nor the next may use up a number: the first has no bytes and no node
  // changes, the second has bytes that decode to none. Both return before the batch number is
  // increased.
  source.onChanges({ ...EMPTY, nodeChanges: [] }, { kind: 'USER' })
  source.onChanges({ ...EMPTY, nodeChanges: [] }, { kind: 'USER', bytes: encode() })
  edit({ name: 'Two' }, 'UNDO')
  source.onChanges(
    { ...EMPTY, nodeChanges: [{ guid: '0:1', name: 'Three' }] },
    { kind: 'USER', label: 'Rename' },
  )
  // `onChanges` calls `append` before it returns, so nothing has to be awaited here. Five calls
  // give three batches, numbered 1, 2 and 3 without a gap. The last one came without bytes, so the
  // source encoded the engine message itself.
  expect(append.mock.calls.map(([, batch]) => [batch.batchSeq, batch.kind, batch.label])).toEqual([
    [1, 'edit', undefined],
    [2, 'undo', undefined],
    [3, 'edit', 'Rename'],
  ])
  expect(source.saveState().pendingSince).not.toBeNull()
  // The two patches are merged while the 5000 ms timer runs, and closing writes them without
  // waiting for it.
  source.setUiState({ rulers: true })
  source.setUiState({ currentPageId: '0:1' })
  source.keepUndoHistory(new Uint8Array([1, 2, 3]))
  // Both calls get the same promise, so the session ends once.
  await Promise.all([source.close(), source.close()])
  expect(source.saveState()).toMatchObject({ pendingSince: null, failed: null })
  expect((await stored()).get(PAGE)?.name).toBe('Three')

  const again = await store.client.files.open(fileKey, { mode: 'edit' })
  expect(again.ui).toMatchObject({ rulers: true, currentPageId: '0:1' })
  expect(again.undoHistory).toEqual(new Uint8Array([1, 2, 3]))
  // A late change doesn't throw at the caller. It is reported as an error and isn't sent to the
  // store.
  source.onChanges({ ...EMPTY, nodeChanges: [{ guid: '0:1', name: 'Late' }] }, { kind: 'USER' })
  await expect(source.load()).rejects.toThrow('closed')
  await expect(source.prepare().document).rejects.toThrow('closed')
})

test('removes fields with unacknowledged values from another person’s change', async () => {
  const { source, edit, remote } = await open()
  const heard: ExternalChange[] = []
  source.onExternalChanges((change) => heard.push(change))
  await remote({ name: 'Theirs', backgroundOpacity: 0.5 })
  await vi.waitFor(() => expect(heard).toHaveLength(1))
  const [theirs] = heard as [ExternalChange]
  // With no local changes there is nothing to remove, so the very same array comes back without
  // being encoded again.
  expect(source.withoutLocal(theirs.bytes, theirs.seq)).toBe(theirs.bytes)
  edit({ name: 'Mine' })
  // Nothing is awaited after the edit, so it has no store number yet and counts as newer than
  // their change. It touches `name`, which is therefore removed from theirs, while
  // `backgroundOpacity` stays.
  const left = source.withoutLocal(theirs.bytes, theirs.seq) as Uint8Array
  expect(decodeMessage(left).nodeChanges).toEqual([{ guid: PAGE, backgroundOpacity: 0.5 }])
  // if they create the node again, the unacknowledged change is applied to the new node, as it will be in the store
  const remade = encodeMessage({ nodeChanges: [{ guid: PAGE, phase: 'CREATED', name: 'Theirs' }] })
  expect(decodeMessage(source.withoutLocal(remade, theirs.seq)!).nodeChanges).toMatchObject([
    { name: 'Mine' },
  ])
  await source.flush()
  // the store has put this session's change first, so all of their later change applies
  await remote({ name: 'Theirs again' })
  await vi.waitFor(() => expect(heard).toHaveLength(2))
  const [, later] = heard as [ExternalChange, ExternalChange]
  expect(source.withoutLocal(later.bytes, later.seq)).toBe(later.bytes)
})

test('applies another person’s change to a deleted layer, so that undo restores it with the change', async () => {
  const { source } = await open()
  const guid = { sessionID: 1, localID: 1 }
  source.onChanges({ ...EMPTY, nodeChanges: [{ guid: '1:1', phase: 'REMOVED' }] }, { kind: 'USER' })
  const named = encodeMessage({ nodeChanges: [{ guid, name: 'Theirs' }] })
  expect(source.withoutLocal(named, 1)).toBe(named)
  const made = encodeMessage({ nodeChanges: [{ guid, phase: 'CREATED', name: 'Theirs' }] })
  // Because this change has a phase for the deleted layer, the layer no longer counts as merely
  // removed here. The pending deletion then wins over the creation, and nothing of the change is
  // left.
  expect(source.withoutLocal(made, 1)).toBeUndefined()
  await source.close()
})

test('merges text that two people type at once, with the same result as in the store', async () => {
  const { source, stored, store, fileKey } = await open()
  const { files } = await store.ready
  const heard: ExternalChange[] = []
  source.onExternalChanges((change) => heard.push(change))
  // A text change carries the whole new text in `nodeChanges` and the text it started from in
  // `itemChanges`. Merging needs both to work out what was typed.
  const typing = (before: string, after: string) =>
    encodeMessage({
      nodeChanges: [{ guid: PAGE, textData: { characters: after } }],
      itemChanges: [
        { guid: PAGE, field: 'textData', keys: [''], texts: [{ key: '', data: { characters: before } }] },
      ],
    })
  let [mine, theirs] = ['one two', 'one two']
  const type = (letter: string) => {
    const before = mine
    mine = `${letter}${before}`
    source.onChanges({ ...EMPTY, nodeChanges: [] }, { kind: 'USER', bytes: typing(before, mine) })
  }
  // Does the engine's part: it merges each change that has arrived, applies it to the present text
  // and only then reports it as applied. `splice(0)` also empties `heard`, which is why each round
  // can wait for a length of 1.
  const take = () => {
    for (const { bytes, seq } of heard.splice(0)) {
      const message = decodeMessage(source.withoutLocal(bytes, seq)!)
      const page = NodeTable.fromMessage({
        nodeChanges: [{ guid: PAGE, phase: 'CREATED', textData: { characters: mine } }],
      })
      page.apply(message)
      mine = page.get(PAGE)!.textData!.characters!
      source.noteApplied(seq)
    }
  }
  source.onChanges({ ...EMPTY, nodeChanges: [] }, { kind: 'USER', bytes: typing('', mine) })
  await source.flush()
  for (const letter of 'xyz') {
    // The other person's text never receives this session's letters. Their second change goes from
    // `one twox` to `one twoxy`, although the store already has `+-Xone twox`.
    const before = theirs
    theirs += letter
    await files.appendSystem(fileKey, typing(before, theirs), { kind: 'remote' })
    await vi.waitFor(() => expect(heard).toHaveLength(1))
    // these changes are being sent while the other person's change arrives
    type(letter.toUpperCase())
    type('-')
    take()
    // Typed after the merge, so its starting text already contains their letter, unlike the two
    // changes before it.
    type('+')
    await source.flush()
  }
  // After the first round the text is `+-Xone twox`, after the second `+-Y+-Xone twoxy`. Own
  // letters are put in front and theirs at the end, so a lost or doubled letter would show.
  expect(mine).toBe('+-Z+-Y+-Xone twoxyz')
  expect((await stored()).get(PAGE)!.textData!.characters).toBe(mine)
})

test('applies all of a later change by another person, even if the own one isn’t acknowledged yet', async () => {
  const { store, source, edit, remote } = await open()
  const heard: ExternalChange[] = []
  source.onExternalChanges((change) => heard.push(change))
  const { files } = store.client
  const append = files.append.bind(files)
  let answer = () => {}
  const taken = vi.fn()
  // The first `append` really stores the change, but its answer is held back until `answer` is
  // called. The store thus has the change while the source still waits for the acknowledgement.
  vi.spyOn(files, 'append').mockImplementationOnce(async (...args) => {
    taken(await append(...args))
    await new Promise<void>((done) => {
      answer = done
    })
    return taken.mock.calls[0]?.[0]
  })
  edit({ name: 'Mine' })
  await vi.waitFor(() => expect(taken).toHaveBeenCalled())
  await remote({ name: 'Theirs' })
  await vi.waitFor(() => expect(heard).toHaveLength(1))
  const [theirs] = heard as [ExternalChange]
  expect(source.saveState().pendingSince).not.toBeNull()
  // The subscription has delivered this session's own change with its number, ahead of theirs. The
  // source therefore knows that its change is older, even without the acknowledgement.
  expect(source.withoutLocal(theirs.bytes, theirs.seq)).toBe(theirs.bytes)
  // Without this, `flush` would wait forever for the open `append`.
  answer()
  await source.flush()
})

test('a snapshot never overwrites another person’s change that it doesn’t contain', async () => {
  const { source, edit, remote, stored } = await open()
  const mine = await stored()
  source.onExternalChanges(() => {})
  // the store has this change and has reported it, but the editor's document doesn't contain it yet
  const { seq } = await remote({ name: 'Theirs' })
  edit({ backgroundOpacity: 0.25 })
  mine.apply({ type: 'NODE_CHANGES', nodeChanges: [{ guid: PAGE, backgroundOpacity: 0.25 }] })
  // `noteApplied` hasn't been called for their change, so the snapshot can't claim to contain it,
  // even though the later own edit is saved.
  expect(await source.saveSnapshot(snapshotOf(mine))).toBe(false)
  expect((await stored()).get(PAGE)).toMatchObject({ name: 'Theirs', backgroundOpacity: 0.25 })

  mine.apply({ type: 'NODE_CHANGES', nodeChanges: [{ guid: PAGE, name: 'Theirs' }] })
  // The table and the source must agree: the line before adds the content, this one adds the
  // number that the next snapshot may claim.
  source.noteApplied(seq)
  expect(await source.saveSnapshot(snapshotOf(mine))).toBe(true)
  expect((await stored()).get(PAGE)).toMatchObject({ name: 'Theirs', backgroundOpacity: 0.25 })
})

test('reports a refused change until a snapshot has saved it', async () => {
  const errors: unknown[] = []
  const { source, store, edit, stored } = await open({ onError: (error) => errors.push(error) })
  const document = await stored()
  const refuse = vi.spyOn(store.client.files, 'append')
  refuse.mockRejectedValueOnce(new StoreError('too-large', 'This change is too large to save'))
  edit({ name: 'Huge' })
  document.apply({ type: 'NODE_CHANGES', nodeChanges: [{ guid: PAGE, name: 'Huge' }] })
  await expect(source.flush()).rejects.toThrow('too large')
  // `flush` throws an error once and then forgets it, so this call succeeds. `saveState().failed`
  // stays set.
  await source.flush()
  edit({ backgroundOpacity: 0.5 })
  document.apply({ type: 'NODE_CHANGES', nodeChanges: [{ guid: PAGE, backgroundOpacity: 0.5 }] })
  await source.flush()
  expect(errors).toHaveLength(1)
  // Saving the later opacity change neither clears the failure nor counts as a complete save, so
  // `lastSavedAt` keeps its initial 0.
  expect(source.saveState()).toMatchObject({ failed: { code: 'too-large' }, lastSavedAt: 0 })
  expect((await stored()).get(PAGE)?.name).not.toBe('Huge')

  expect(await source.saveSnapshot(snapshotOf(document))).toBe(true)
  expect(source.saveState().failed).toBeNull()
  expect(source.saveState().lastSavedAt).toBeGreaterThan(0)
  expect((await stored()).get(PAGE)).toMatchObject({ name: 'Huge', backgroundOpacity: 0.5 })
})

test('a snapshot saves a refused deletion, but may lack nothing else', async () => {
  const { source, store, edit, stored } = await open()
  const guid = (localID: number) => ({ sessionID: 9, localID })
  const layers = [1, 2].map((n) => ({ guid: guid(n), phase: 'CREATED' as const, type: 'FRAME' as const }))
  const send = (...nodeChanges: NodeChange[]) =>
    source.onChanges(EMPTY as never, {
      kind: 'USER',
      bytes: encode(...nodeChanges),
    })
  send(...layers)
  edit({ name: 'Named' })
  await source.flush()
  const refuse = vi.spyOn(store.client.files, 'append')
  refuse.mockRejectedValueOnce(new StoreError('too-large', 'This change is too large to save'))
  // `clearedFields` lists fields by the `value` from their definition in the schema, not by name.
  const cleared = MODEL.definition('NodeChange').byName.get('name')!.value
  const refused: NodeChange[] = [
    { guid: guid(1), phase: 'REMOVED' },
    { guid: PAGE, clearedFields: [cleared] },
  ]
  send(...refused)
  await source.flush().catch(() => {})
  const document = await stored()
  document.apply({ type: 'NODE_CHANGES', nodeChanges: refused })
  // This copy also lacks layer 9:2, which no refused change mentions, so the store has to treat
  // that as lost data.
  const poorer = document.clone()
  poorer.apply({ type: 'NODE_CHANGES', nodeChanges: [{ guid: guid(2), phase: 'REMOVED' }] })
  expect(await source.saveSnapshot(snapshotOf(poorer))).toBe('refused')
  // The rejected attempt left the refused changes in the source's list. They are sent along again
  // and explain why 9:1 and the page's name are missing.
  expect(await source.saveSnapshot(snapshotOf(document))).toBe(true)
  expect(source.saveState().failed).toBeNull()
  const { nodes } = await stored()
  expect([nodes.has('9:1'), nodes.has('9:2'), nodes.get('0:1')!.name]).toEqual([false, true, undefined])
})

test('keeps refused changes when the document is read again', async () => {
  const { source, store, edit, remote, stored } = await open()
  source.onExternalChanges(() => {})
  const astray = await stored()
  await remote({ backgroundOpacity: 0.5 })
  const append = vi.spyOn(store.client.files, 'append')
  append.mockRejectedValueOnce(new StoreError('invalid', 'No'))
  edit({ name: 'Refused', locked: true })
  await source.flush().catch(() => {})
  edit({ name: 'Taken' })
  // The refused change is put back where it was made, before "Taken". The later name therefore
  // wins, while `locked` survives from the refused change.
  await source.renew(true)
  // the engine still has the old document, which lacks the other person's change
  expect(await source.saveSnapshot(snapshotOf(astray))).toBe(false)

  const raw = source.prepare('kiwi').raw!
  const read = readNodeTable({ snapshot: raw.snapshot, journal: raw.frames.map((message) => ({ message })) })
  expect(read.get(PAGE)).toMatchObject({ name: 'Taken', locked: true, backgroundOpacity: 0.5 })
  // From here on the source assumes that the engine has the newly read document, so a snapshot may
  // claim its number. Before this call, snapshots were still measured against the old one.
  source.noteLoaded()
  expect(await source.saveSnapshot(snapshotOf(read))).toBe(true)
  expect(source.saveState().failed).toBeNull()
  expect((await stored()).get(PAGE)).toMatchObject({
    name: 'Taken',
    locked: true,
    backgroundOpacity: 0.5,
  })
})

test('keeps text that arrives while the document is being read again', async () => {
  const { source, remote } = await open()
  source.onExternalChanges(() => {})
  const [guid, field] = [{ sessionID: 9, localID: 1 }, 'textData']
  const typed = (before: string, characters: string) =>
    encodeMessage({
      nodeChanges: [{ guid, textData: { characters } }],
      itemChanges: [{ guid, field, keys: [''], texts: [{ key: '', data: { characters: before } }] }],
    })
  const type = (before: string, after: string) =>
    source.onChanges(EMPTY as never, { kind: 'USER', bytes: typed(before, after) })
  // a change that never reaches the engine
  await remote({ name: 'Missed' })
  type('()', '(A)')
  // The result doesn't matter. The call makes the source start tracking this text, so there is
  // something outdated to forget later.
  source.withoutLocal(typed('()', '(x)'), 9)
  await source.flush()
  await source.renew(true)
  source.noteLoaded()
  // The `y` is new: it was in the text when the document was read again, but never passed through
  // `withoutLocal`. If the text tracked before were still used, the merge would start without it.
  type('(xyA)', '(xyAB)')
  const left = decodeMessage(source.withoutLocal(typed('(xyA)', '(zxyA)'), 10)!)
  expect(left.nodeChanges).toEqual([{ guid, textData: { characters: '(zxyAB)' } }])
})

test('reports a full disk while it prevents saving', async () => {
  const { source, store, edit, stored } = await open()
  const { files } = await store.ready
  // Spies on the store's own `files` and not on the client's, so the client keeps the change and
  // reports it as held instead of refused.
  const write = vi.spyOn(files, 'append')
  write.mockRejectedValueOnce(new StoreError('disk-full', 'The disk is full'))
  const told: unknown[] = []
  source.onSaveState(() => told.push(source.saveState().held?.message))
  edit({ name: 'Held' })
  await expect(source.flush()).rejects.toThrow('The disk is full')
  // flushing again tries at once, without waiting for the next automatic attempt
  await source.flush()
  // Compared as a set, because the state may be reported several times with the same message.
  expect(new Set(told)).toEqual(new Set([undefined, 'The disk is full']))
  expect(source.saveState()).toMatchObject({ held: null, failed: null })
  expect((await stored()).get(PAGE)?.name).toBe('Held')
})

test('the next editor of a source starts with the present document', async () => {
  const { source, edit, remote } = await open()
  const names = async () => (await source.load()).nodeChanges.find((node) => node.guid === '0:1')
  const before = await names()
  await source.renew()
  // Nothing has changed since opening, so `renew` returns early and `load` gives the same message,
  // down to the same node object.
  expect(await names()).toBe(before)
  edit({ name: 'Mine' })
  await source.flush()
  await remote({ backgroundOpacity: 0.5 })
  await source.renew()
  expect(await names()).toMatchObject({ name: 'Mine', backgroundOpacity: 0.5 })
  // An empty document must not replace the stored one. Both `false` and `'refused'` are acceptable
  // answers.
  expect(await source.saveSnapshot(encode())).not.toBe(true)
})

test('the next editor of a source continues with the view and undo history of the last one', async () => {
  const { source, edit, remote } = await open()
  const [first, last] = [new Uint8Array([1]), new Uint8Array([2])]
  source.undoHistory = first
  source.setUiState({ currentPageId: '0:3' })
  edit({ name: 'Mine' })
  // Has to come after the edit, because the history is tied to the document's state at this
  // moment, including the edit that is still being saved.
  source.keepUndoHistory(last)
  await source.renew()
  expect([source.uiState?.currentPageId, source.undoHistory]).toEqual(['0:3', last])
  source.noteLoaded()
  // after another person's change, the history would undo the wrong things
  await remote({ backgroundOpacity: 0.5 })
  // Needs `force`: this test has no subscription, so the source hasn't noticed the remote change
  // and would skip reading. The file's number is now higher than the one kept with the history, so
  // the history is dropped.
  await source.renew(true)
  expect(source.undoHistory).toBeNull()
})

test('stores a restored version as one change and as a new version', async () => {
  const { source, store, edit, stored } = await open()
  edit({ name: 'Then' })
  const version = await source.saveVersion({ title: 'First' })
  edit({ name: 'Now' })
  const append = vi.spyOn(store.client.files, 'append')
  // The source marks changes as a restore only while this callback runs, so the callback has to
  // pass the bytes on before it finishes.
  const restored = await source.restoreVersion(version.id, (_, bytes) =>
    source.onChanges(EMPTY as never, { kind: 'USER', bytes }),
  )
  expect(append.mock.calls.map(([, batch]) => [batch.kind, batch.label])).toEqual([
    ['restore', 'Restore version'],
  ])
  expect(restored).toMatchObject({ kind: 'restore', restoredFrom: version.id })
  expect((await stored()).get(PAGE)?.name).toBe('Then')
  // A callback that fails must end the restoring state too. Otherwise the edit below would be
  // stored as `restore`.
  await expect(source.restoreVersion(version.id, () => Promise.reject(new Error('busy')))).rejects.toThrow(
    'busy',
  )
  edit({ name: 'After' })
  expect(append.mock.lastCall?.[1].kind).toBe('edit')
})

test('reports when the file is renamed, moved or put into the trash', async () => {
  const { source, store, fileKey } = await open()
  const heard: string[] = []
  source.onMetaChanged((meta) =>
    heard.push(`${meta.fileName} in ${meta.location}${meta.trashed ? ', trashed' : ''}`),
  )
  const { workspace } = store.client
  await workspace.renameFile(fileKey, 'Flyer')
  await source.rename('Flyer')
  const folder = await workspace.createFolder({ name: 'Print' })
  await workspace.moveFiles([fileKey], folder.id)
  await workspace.updateFolder(folder.id, { name: 'Press' })
  await workspace.trash({ files: [fileKey] })
  await vi.waitFor(() => expect(heard.at(-1)).toContain('trashed'))
  // Repeated reports are dropped, but a `Set` keeps the order of first appearance, so the sequence
  // is still checked. Renaming the folder counts as well, because the location shows its name.
  expect([...new Set(heard)]).toEqual([
    'Flyer in Drafts',
    'Flyer in Print',
    'Flyer in Press',
    'Flyer in Press, trashed',
  ])
})

/*
 * Writes layers, JSON and layer properties with the encoders and reads them back with the matching
 * decoders. An encoder returns one text per MIME type, and `only` hides the types that a check
 * leaves out, so that each fallback of the reader is tested by itself. Layers take two steps:
 * `readClipboard` finds the archive synchronously, then `readArchiveMessage` unpacks it to message
 * bytes. Other tests cover stripped references, paste offsets and damaged input.
 */
import { deflateSync, inflateSync } from 'fflate'
import { expect, test } from 'vitest'
import { encodeOwnCanvas } from '../container/index.ts'
import {
  decodeMessage,
  encodeMessage,
  IDENTITY_MATRIX,
  type Message,
  type NodeChange,
  SCHEMA_BINARY,
} from '../schema/index.ts'
import {
  CLIPBOARD_TYPE,
  type ClipboardFormats,
  decodePropertiesClipboard,
  encodeClipboardJson,
  encodeClipboardMessage,
  encodePropertiesClipboard,
  readArchiveMessage,
  readClipboard,
  STORED,
  setPastePosition,
  stripReferences,
  vuzirMetaOf,
} from './index.ts'

const guid = (localID: number) => ({ sessionID: 7, localID })
/**
 * The default parent 7:900 is not part of the copied layers, so a node counts as top-level unless
 * `more` gives it another parent.
 */
const node = (localID: number, more: Partial<NodeChange> = {}): NodeChange => ({
  guid: guid(localID),
  phase: 'CREATED',
  type: 'RECTANGLE',
  parentIndex: { guid: guid(900), position: '!' },
  size: { x: 10, y: 10 },
  transform: IDENTITY_MATRIX,
  ...more,
})
const message = (...nodeChanges: NodeChange[]): Message => ({
  type: 'NODE_CHANGES',
  sessionID: 7,
  ackID: 0,
  nodeChanges,
})
/**
 * The `<` shows whether text is escaped for HTML but left as it is in plain text.
 */
const text = node(1, { type: 'TEXT', textData: { characters: 'a < b' } })

/** Reads the clipboard as if it only offered data of these types. */
const only =
  (formats: ClipboardFormats, ...types: string[]) =>
  (type: string) =>
    types.includes(type) ? formats[type] : null
const ALL = [CLIPBOARD_TYPE, 'text/html', 'text/plain']

test('reads copied layers from the private type and from HTML, and offers their text to other applications', async () => {
  const bytes = encodeMessage(message(text))
  const formats = encodeClipboardMessage(bytes)
  expect(formats['text/plain']).toBe('a < b')
  expect(formats['text/html']).toContain('a &lt; b</span>')
  expect(vuzirMetaOf(formats['text/html']!)).toEqual({
    fileKey: '',
    pasteID: 0,
    dataType: 'scene',
    app: 'quorixv2',
  })
  // Each type is offered alone, because `readClipboard` tries the private type first and would
  // otherwise not get to the HTML. No `inflate` is passed, so this also requires that copies are
  // stored uncompressed.
  for (const type of [CLIPBOARD_TYPE, 'text/html']) {
    const payload = readClipboard(only(formats, type))
    expect(payload?.kind).toBe('archive')
    if (payload?.kind === 'archive') expect(await readArchiveMessage(payload.archive)).toEqual(bytes)
  }
  expect(readClipboard(only(formats, 'text/plain'))).toBeNull()
  // some applications paste the HTML source as plain text
  expect(readClipboard((type) => (type === 'text/plain' ? formats['text/html'] : null))?.kind).toBe('archive')
})

test('reads a JSON copy from every format, also from HTML source in plain text', () => {
  // "Ä" takes two bytes in UTF-8 but one in Latin-1. The reader decodes strict UTF-8, so a copy
  // written as Latin-1 would be rejected.
  const json = { type: 'NODE_CHANGES' as const, sessionID: 0, nodeChanges: [{ guid: '1:2', name: 'Ä' }] }
  const formats = encodeClipboardJson(json)
  for (const type of [CLIPBOARD_TYPE, 'text/html'])
    expect(readClipboard(only(formats, type))).toEqual({ kind: 'json', message: json })
  expect(readClipboard((type) => (type === 'text/plain' ? formats['text/html'] : null))?.kind).toBe('json')
})

test('reads copied properties as properties only, not as layers', () => {
  const formats = encodePropertiesClipboard({ guid: '5:6', type: 'RECTANGLE', opacity: 0.5 }, 'abc')
  // Without the `properties` option, the reader skips messages of the type `STYLE`, both in an
  // archive and as JSON. Otherwise copied properties would be pasted as a layer.
  expect(readClipboard(only(formats, ...ALL))).toBeNull()
  expect(decodePropertiesClipboard(only(formats, 'text/html'))).toMatchObject({
    node: { guid: '0:0', opacity: 0.5 },
    fileKey: 'abc',
  })
  // The reverse case: a layer copy is found as an archive, but its message isn't of the type
  // `STYLE`, so it gives no properties.
  expect(
    decodePropertiesClipboard(only(encodeClipboardMessage(encodeMessage(message(text))), ...ALL)),
  ).toBeNull()
})

test('properties for another file keep their values but no references', () => {
  const solid = { type: 'SOLID' as const, color: { r: 1, g: 0, b: 0, a: 1 } }
  // An alias counts as bound to a variable, so it is removed, while the plain `color` next to it
  // stays as the value.
  const colorVar = { dataType: 'ALIAS' as const, value: { alias: { guid: '3:1' } } }
  const look = {
    styleIdForFill: { guid: '2:1' },
    fillPaints: [
      { ...solid, colorVar },
      { type: 'PATTERN' as const, sourceNodeId: '4:1' },
    ],
    strokeBrush: '5:1',
    strokeWeight: 3,
  }
  expect(stripReferences(look)).toEqual({ fillPaints: [solid], strokeWeight: 3 })
})

test('other applications get no prototype trigger that only this application supports', () => {
  const interaction = (interactionType: 'ON_CLICK' | 'ON_DOUBLE_CLICK') => ({ event: { interactionType } })
  const bytes = encodeMessage(
    message(
      node(1, { prototypeInteractions: [interaction('ON_DOUBLE_CLICK'), interaction('ON_CLICK')] }),
      node(2, {
        symbolData: {
          symbolOverrides: [
            { guidPath: { guids: [guid(5)] }, prototypeInteractions: [interaction('ON_DOUBLE_CLICK')] },
            { guidPath: { guids: [guid(6)] }, opacity: 0.5 },
          ],
        },
      }),
    ),
  )
  // The private type keeps the full message, whereas the HTML gets a reduced one. Of the first
  // layer's two triggers `ON_CLICK` stays, and the override that held just a double click
  // disappears.
  const formats = encodeClipboardMessage(bytes)
  const [own, offered] = [CLIPBOARD_TYPE, 'text/html'].map((type) => {
    const payload = readClipboard(only(formats, type))
    if (payload?.kind !== 'archive') throw new Error('no archive')
    return payload.archive
  })
  expect(own).not.toEqual(offered)
  // The promise is returned so that the test waits for the checks inside it.
  return readArchiveMessage(offered!).then((kept) => {
    const [first, second] = decodeMessage(kept!).nodeChanges!
    expect(first!.prototypeInteractions).toHaveLength(1)
    expect(second!.symbolData!.symbolOverrides).toMatchObject([{ opacity: 0.5 }])
  })
})

test('returns null for damaged or foreign clipboard data instead of throwing', async () => {
  // The last text has 18 bytes and starts with `fig-`, so it passes the check for more than 12
  // bytes and comes back as an archive. It has to fail later, in `readArchiveMessage`. The others
  // are refused earlier: no base64, too short, and JSON whose `nodeChanges` isn't an array.
  for (const broken of ['%%%', btoa('fig-mrlo'), btoa('{"nodeChanges":1}'), btoa('fig-mrlo1234567890')]) {
    const payload = readClipboard((type) => (type === CLIPBOARD_TYPE ? broken : null))
    if (payload?.kind === 'archive') expect(await readArchiveMessage(payload.archive)).toBeNull()
    else expect(payload).toBeNull()
  }
  const bytes = encodeMessage(message(text))
  const deflated = encodeOwnCanvas(SCHEMA_BINARY, bytes, 1, { ...STORED, deflateRaw: (b) => deflateSync(b) })
  // A compressed archive can't be read without `inflate`, and a rejected `inflate` also ends in
  // null instead of a rejected promise.
  expect(await readArchiveMessage(deflated)).toBeNull()
  expect(
    await readArchiveMessage(deflated, { inflate: () => Promise.reject(new Error('cut off')) }),
  ).toBeNull()
  expect(await readArchiveMessage(deflated, { inflate: async (b) => inflateSync(b) })).toEqual(bytes)
  // Over a million bytes, almost all zero, compress to a small archive. Because its schema is the
  // current one, the unpacked message is decoded once as a check, and the error thrown there
  // becomes null.
  const crowd = new Uint8Array(2 ** 20 + 6)
  crowd.set([4, 0x81, 0x80, 0x40])
  const small = encodeOwnCanvas(SCHEMA_BINARY, crowd, 1, { deflateRaw: deflateSync, inflateRaw: inflateSync })
  expect(await readArchiveMessage(small, { inflate: async (b) => inflateSync(b) })).toBeNull()
})

test('places the top-left corner of a copy at the rounded point, whatever its layers’ parents', () => {
  const move = (x: number, y: number) => ({ ...IDENTITY_MATRIX, m02: x, m12: y })
  // Layer 3 lies inside layer 1, so its x of -500 must not count. Layer 2 is at 5 + 100 = 105
  // because of its region's offset. The box therefore starts at 10.4 and 0, and the shift is
  // round(20 - 10.4) = 10 and 7 - 0 = 7, which is added to the offset of each parent.
  const copy: Message = {
    ...message(
      node(1, { transform: move(10.4, 0) }),
      node(2, { transform: move(5, 5), parentIndex: { guid: guid(901), position: '!' } }),
      node(3, { transform: move(-500, 0), parentIndex: { guid: guid(1), position: '!' } }),
    ),
    clipboardSelectionRegions: [
      { parent: guid(901), nodes: [guid(2)], enclosingFrameOffset: { x: 100, y: 100 } },
    ],
  }
  const { clipboardSelectionRegions: regions } = setPastePosition(copy, { x: 20, y: 7 })
  expect(regions).toEqual([
    { parent: guid(900), nodes: [guid(1)], enclosingFrameOffset: { x: 10, y: 7 } },
    { parent: guid(901), nodes: [guid(2)], enclosingFrameOffset: { x: 110, y: 107 } },
  ])
  // Removed layers have no bounds, so there is nothing to place and the same message object comes
  // back.
  const removed = message(node(1, { phase: 'REMOVED' }))
  expect(setPastePosition(removed, { x: 1, y: 1 })).toBe(removed)
})

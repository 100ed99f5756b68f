/*
 * Tests the export by a round trip: a small document is encoded, written as a local copy and read
 * again in two ways. One way decodes the canvas with the schema stored in the file, which shows
 * the fields exactly as exported. The other runs the whole import, which shows what comes back
 * into this application. The import gives layers new ids, so the tests find layers by name and
 * compare imported ids with each other instead of with the constants used to build the document.
 */
import { expect, test } from 'vitest'
import { decodeCanvas } from '../container/index.ts'
import { newDocumentMessage } from '../document/index.ts'
import {
  decodeMessage,
  encodeMessage,
  type GUID,
  guidKey,
  IDENTITY_MATRIX,
  type NodeChange,
  SchemaCodec,
} from '../schema/index.ts'
import { deriveVariantPropertyId } from './export-components.ts'
import { convertDeviceIdForExport } from './export-devices.ts'
import { exportSchema } from './export-schema.ts'
import { readFigFile } from './fig-file.ts'
import { prepareFigImport } from './import-fig.ts'
import { createSizeLimitedCodecs } from './limited-decompression.ts'
import { createLocalFigCopy } from './local-copy.ts'

const SESSION = 2 ** 20 + 1
const id = (localID: number): GUID => ({ sessionID: SESSION, localID })
const PAGE = { sessionID: 0, localID: 1 }
const INTERNAL = { sessionID: 0, localID: 2 }

/**
 * Must return lowercase hexadecimal digits, because the import uses the result as the key of an
 * image and compares it with hashes that it converts to text in the same form.
 */
const sha1 = async (bytes: Uint8Array) =>
  Buffer.from(await crypto.subtle.digest('SHA-1', bytes as Uint8Array<ArrayBuffer>)).toString('hex')

/**
 * Shared by all tests and never reset, so layers are ordered as they are created. The 17 layers of
 * a full run get the keys from `"` (34) to `2` (50), which are all single printable characters.
 */
let position = 0
/**
 * The fields of `node` come last, so a test can replace a default such as the size or the
 * transform.
 */
const layer = (localID: number, parent: GUID, node: NodeChange): NodeChange => ({
  guid: id(localID),
  phase: 'CREATED',
  parentIndex: { guid: parent, position: String.fromCharCode(34 + position++) },
  size: { x: 10, y: 10 },
  transform: IDENTITY_MATRIX,
  ...node,
})
/**
 * Makes the visibility of a layer depend on the component property `defId`. The export turns this
 * into `componentPropRefs`, and the import has to restore the same structure.
 */
const bound = (defId: GUID): NodeChange => ({
  parameterConsumptionMap: {
    entries: [
      {
        variableField: 'VISIBLE',
        variableData: {
          value: { propRefValue: { defId } },
          dataType: 'PROP_REF',
          resolvedDataType: 'BOOLEAN',
        },
      },
    ],
  },
})

/**
 * `refs` can name more images than `images` contains. Those give null in `blob` and are counted as
 * missing instead of making the copy fail.
 */
async function copyOf(
  nodes: NodeChange[],
  images = new Map<string, Uint8Array>(),
  refs = [...images.keys()],
) {
  const start = newDocumentMessage()
  const message = encodeMessage({ ...start, nodeChanges: [...start.nodeChanges!, ...nodes] })
  const { bytes, ...counts } = await createLocalFigCopy({
    message,
    meta: { name: 'Poster', thumbnail: null },
    thumbnail: null,
    blobRefs: refs,
    blob: async (ref) => images.get(ref) ?? null,
    now: 0,
  })
  const codecs = createSizeLimitedCodecs()
  const canvas = decodeCanvas(readFigFile(bytes, codecs).canvas, codecs)
  // `written` keeps the ids of the test document, so it can be compared with `id(…)` directly.
  const written = SchemaCodec.fromBinary(canvas.schema).decode('Message', canvas.message)
  const prepared = await prepareFigImport(bytes, { name: 'x', sessionID: 2 ** 21 + 1 }, sha1)
  const read = decodeMessage(prepared.message).nodeChanges!
  const byName = (name: string) => read.find((node) => node.name === name)!
  return { counts, canvas, written: written.nodeChanges as NodeChange[], prepared, read, byName }
}

test('an exported copy contains all layers, texts, variables, styles and images when it is read again', async () => {
  const picture = new Uint8Array([1, 2, 3])
  const hash = await sha1(picture)
  // A paint holds the hash as 20 raw bytes, while the maps and `blobRefs` use its 40 digits as
  // text.
  const fill = { type: 'IMAGE', image: { hash: Buffer.from(hash, 'hex') } } as const
  const { counts, canvas, prepared, written, byName } = await copyOf(
    [
      layer(1, PAGE, {
        type: 'FRAME',
        name: 'Frame',
        fillPaints: [fill],
        placeholder544: new Uint8Array([1]),
      }),
      layer(2, id(1), {
        type: 'TEXT',
        name: 'Words',
        textData: { characters: 'a\nb\n' },
        styleIdForFill: { guid: id(5) },
        prototypeInteractions: [{ event: { interactionType: 'ON_DOUBLE_CLICK' }, actions: [] }],
      }),
      layer(3, id(1), {
        type: 'ROUNDED_RECTANGLE',
        name: 'Line',
        strokePaints: [{ type: 'SOLID', color: { r: 1, g: 0, b: 0, a: 1 } }],
      }),
      layer(4, INTERNAL, {
        type: 'VARIABLE',
        name: 'Gap',
        key: 'gone',
        variableResolvedType: 'FLOAT',
        variableDataValues: {
          entries: [
            {
              modeID: id(9),
              variableData: { value: { floatValue: 8 }, dataType: 'FLOAT', resolvedDataType: 'FLOAT' },
            },
          ],
        },
      }),
      layer(5, INTERNAL, {
        type: 'ROUNDED_RECTANGLE',
        name: 'Brand',
        styleType: 'FILL',
        key: 'brand',
        sourceLibraryKey: 'library',
      }),
    ],
    new Map([[hash, picture]]),
    [hash, 'f'.repeat(40)],
  )
  // The second reference, 40 times `f`, has no bytes, so one image is written and one is missing.
  expect(counts).toEqual({ images: 1, missing: 1 })
  expect([canvas.prelude, canvas.schema]).toEqual(['fig-dsgn', exportSchema()])
  expect(prepared.report!.isLossless).toBe(true)
  expect(prepared.images.get(hash)).toEqual(picture)
  // The list is collected from the layers that were read, so the missing hash, which no layer
  // uses, isn't in it.
  expect(prepared.blobRefs).toEqual([hash])

  const words = written.find(({ name }) => name === 'Words')!
  // The text `a\nb\n` has three lines, because the last line break starts an empty one.
  expect(words.textData!.lines).toHaveLength(3)
  expect(words).not.toHaveProperty('prototypeInteractions')
  // The copy refers to the style by its key instead of its id. The import has to find the style
  // again and return to an id, which is checked below.
  expect(words.styleIdForFill).toEqual({ assetRef: { key: 'brand', version: '' } })
  expect(written.find(({ name }) => name === 'Gap')).toMatchObject({ isPublishable: true })
  expect(written.find(({ name }) => name === 'Gap')).not.toHaveProperty('key')
  // a missing stroke weight means 1 and must still do so after the conversion
  expect(byName('Line')).toMatchObject({ strokeWeight: 1, strokeAlign: 'INSIDE' })
  expect(byName('Words').styleIdForFill).toEqual({ guid: byName('Brand').guid })
  expect(byName('Words').parentIndex!.guid).toEqual(byName('Frame').guid)
  expect(byName('Gap').variableDataValues!.entries![0]!.variableData!.value).toEqual({ floatValue: 8 })
})

test('properties of a component set are copied to each variant, and are only on the set when the copy is read', async () => {
  const [size, shown] = [id(20), id(21)]
  // `variant(11, 'S')` creates component 11 with dot 12, and `variant(13, 'L')` creates component
  // 13 with dot 14. Both dots have the layer key 90, so that key alone doesn't tell which dot an
  // override changes.
  const variant = (localID: number, value: string) => [
    layer(localID, id(10), {
      type: 'SYMBOL',
      name: value,
      key: value,
      variantPropSpecs: [{ propDefId: size, value }],
    }),
    layer(localID + 1, id(localID), {
      type: 'ELLIPSE',
      name: `Dot ${value}`,
      layerKey: id(90),
      ...bound(shown),
    }),
  ]
  const { written, byName } = await copyOf([
    layer(10, PAGE, {
      type: 'FRAME',
      name: 'Button',
      isStateGroup: true,
      componentPropDefs: [
        { id: size, name: 'Size', type: 'VARIANT' },
        { id: shown, name: 'Shown', type: 'BOOL', initialValue: { boolValue: true } },
      ],
    }),
    ...variant(11, 'S'),
    ...variant(13, 'L'),
    layer(15, PAGE, {
      type: 'INSTANCE',
      name: 'Instance',
      symbolData: {
        symbolID: id(13),
        symbolOverrides: [{ guidPath: { guids: [id(90)] }, opacity: 0.5 }, { opacity: 0.25 }],
      },
      componentPropAssignments: [{ defID: shown, value: { boolValue: false } }],
    }),
  ])
  const there = (name: string) => written.find((node) => node.name === name)!
  const [implicit] = there('S').componentPropDefs!
  expect(there('L').componentPropDefs).toEqual([implicit])
  // Both variants get the same definition, which points to the property of the set. Its number 22
  // follows 21, the highest one among the layers and properties here; the layer key 90 has no
  // influence.
  expect(implicit).toEqual({ id: id(22), parentPropDefId: shown })
  expect(there('Button').componentPropDefs![0]!.id).toEqual(await deriveVariantPropertyId('Size'))
  expect(there('Button').componentPropDefs![1]!.varValue).toMatchObject({ dataType: 'BOOLEAN' })
  expect(there('Dot S').componentPropRefs).toEqual([
    { defID: implicit!.id, componentPropNodeField: 'VISIBLE' },
  ])
  // The instance assigned a value to property 21 of the set. In the copy, the assignment has to
  // use 22, as the dots now refer to that definition.
  expect(there('Instance').componentPropAssignments![0]!.defID).toEqual(implicit!.id)
  // The instance shows component 13, so layer key 90 becomes dot 14 and not dot 12. The override
  // without a path applies to the component itself and gets the path 13.
  expect(there('Instance').symbolData!.symbolOverrides!.map(({ guidPath }) => guidPath!.guids)).toEqual([
    [id(14)],
    [id(13)],
  ])
  expect(there('S')).toMatchObject({ componentKey: 'S' })
  expect(there('S')).not.toHaveProperty('key')

  // The import has to undo the copying: the definitions are back on the set alone, and bindings
  // and assignments refer to them again.
  const [sizeAgain, shownAgain] = byName('Button').componentPropDefs!
  expect(byName('S').componentPropDefs).toBeUndefined()
  expect(byName('S')).toMatchObject({
    key: 'S',
    variantPropSpecs: [{ propDefId: sizeAgain!.id, value: 'S' }],
  })
  expect(byName('Dot L').parameterConsumptionMap).toEqual(bound(shownAgain!.id!).parameterConsumptionMap)
  const instance = byName('Instance')
  expect(instance.componentPropAssignments![0]).toMatchObject({
    defID: shownAgain!.id,
    value: { boolValue: false },
  })
  expect(instance.symbolData!.symbolID).toEqual(byName('L').guid)
  expect(guidKey(instance.symbolData!.symbolOverrides![0]!.guidPath!.guids![0]!)).toBe(
    guidKey(byName('Dot L').guid!),
  )
})

test('variant properties and devices get the ids that other programs use', async () => {
  // A fixed result is needed here, because the test above calls the same function for its expected
  // value and would still pass if the derivation changed. The session number exceeds 2 ** 31, so
  // it also shows that the value is treated as unsigned.
  expect(await deriveVariantPropertyId('abc')).toEqual({ sessionID: 3934324295, localID: 910072232 })
  // An id that already has the exported form stays the same, and a device without a counterpart
  // gives undefined.
  const devices = {
    IPHONE_16_PRO_DESERT_TITANIUM: 'APPLE_IPHONE_16_PRO_DESERTTITANIUM',
    IPHONE_16_PLUS: 'APPLE_IPHONE_16_PLUS_BLACK',
    IPAD_PRO_13_SILVER: 'APPLE_IPAD_PRO_129_SILVER',
    APPLE_IPAD_PRO_129_SILVER: 'APPLE_IPAD_PRO_129_SILVER',
    GOOGLE_PIXEL_8: undefined,
  }
  for (const [ours, theirs] of Object.entries(devices)) expect(convertDeviceIdForExport(ours)).toBe(theirs)
})

// On the page, Dot is at x = 100 - 40 + 10 = 70 and y = 0 + 5 - 5 = 0, and Last is at (120, 0).
// Both groups therefore start at (70, 0), which puts Inner and Dot at (0, 0) and Last at 120 - 70
// = 50. Inner has to be corrected before Outer is measured: with its old origin at x = 60, Outer
// would start at 60. No layer may move on the page.
test('the origin of a group is at the corner of its contents in the copy', async () => {
  const at = (x: number, y: number) => ({ transform: { ...IDENTITY_MATRIX, m02: x, m12: y } })
  const group = { type: 'FRAME', resizeToFit: true } as const
  const { written } = await copyOf([
    layer(1, PAGE, { ...group, name: 'Outer', ...at(100, 0), size: { x: 60, y: 10 } }),
    layer(2, id(1), { ...group, name: 'Inner', ...at(-40, 5), size: { x: 10, y: 10 } }),
    layer(3, id(2), { type: 'ELLIPSE', name: 'Dot', ...at(10, -5) }),
    layer(4, id(1), { type: 'ELLIPSE', name: 'Last', ...at(20, 0) }),
  ])
  const placeOf = (name: string) => {
    const { m02, m12 } = written.find((node) => node.name === name)!.transform!
    return [m02, m12]
  }
  expect(['Outer', 'Inner', 'Dot', 'Last'].map(placeOf)).toEqual([
    [70, 0],
    [0, 0],
    [0, 0],
    [50, 0],
  ])
})

test('restores a page that a damaged file has put into a layer', async () => {
  const { byName } = await copyOf([
    layer(1, PAGE, { type: 'FRAME', name: 'Frame' }),
    layer(2, id(1), { type: 'CANVAS', name: 'Lost' }),
  ])
  // The document keeps its reserved id `0:0` in the import. Without the repair, the parent would
  // be the new id of Frame.
  expect(guidKey(byName('Lost').parentIndex!.guid)).toBe('0:0')
})

/*
 * Builds one synthetic document in memory and encodes it to bytes. The node changes of the empty
 * sample come first, then the generated screens, then whole samples in turn until the list is long
 * enough. All parts hang under the same page, so each screen and each copy gets a session ID of
 * its own to keep its layers' IDs unique.
 */
import {
  encodeMessage,
  type GUID,
  messageToStoredForm,
  type NodeChange,
  type Paint,
} from '../../../shared/schema/index.ts'
import { builtInSample } from '../samples/index.ts'

/** Minimum number of layers in the generated document. The engine treats documents of this size as large ones. */
const LAYER_COUNT = 6000
/**
 * A screen has 7 layers, so the screens give 2800 and copies of the samples fill the rest.
 */
const SCREEN_COUNT = 400
/**
 * `createScreenLayers` compares parents with this object by reference, so pass the constant
 * itself, not an equal GUID.
 */
const PAGE = { sessionID: 0, localID: 1 }

const translateBy = (m02: number, m12: number) => ({ m00: 1, m01: 0, m02, m10: 0, m11: 1, m12 })
const grey = (level: number) => ({ r: level, g: level, b: level, a: 1 })
const solid = (level: number): Paint[] => [{ type: 'SOLID', color: grey(level), opacity: 1, visible: true }]

/**
 * Returns an encoded document that resembles a typical large file, for warming up the engine. It contains rows of
 * screens, and below them many copies of the sample documents.
 */
export function generateLargeDocument(): Uint8Array {
  const nodeChanges: NodeChange[] = messageToStoredForm(builtInSample('empty').document).nodeChanges ?? []
  for (let i = 0; i < SCREEN_COUNT; i++) nodeChanges.push(...createScreenLayers(i))
  const samples = ['sample', 'types', 'text'].map((name) => messageToStoredForm(builtInSample(name).document))
  // The last copy is added whole, so the total can exceed `LAYER_COUNT`. Each copy adds at least
  // its frame, so the loop ends even if a sample is empty.
  for (let copy = 0; nodeChanges.length < LAYER_COUNT; copy++)
    nodeChanges.push(...copySampleIntoFrame(samples[copy % samples.length]?.nodeChanges ?? [], copy))
  return encodeMessage({ type: 'NODE_CHANGES', nodeChanges, blobs: [{ bytes: new Uint8Array(16) }] })
}

function createScreenLayers(index: number): NodeChange[] {
  const own = (localID: number) => ({ sessionID: 10_000 + index, localID })
  // `fields` comes last so that a text layer can replace the default type. Positions of screens
  // run from 1000 to 1399: with equal length, they sort the same as strings and as numbers.
  const layer = (id: number, parent: GUID, fields: NodeChange): NodeChange => ({
    guid: own(id),
    phase: 'CREATED',
    type: 'FRAME',
    name: 'Screen',
    parentIndex: { guid: parent, position: String(parent === PAGE ? 1000 + index : id) },
    ...fields,
  })
  const card = (id: number) => [
    layer(id, own(0), {
      transform: translateBy(20.5, id * 120),
      size: { x: 350, y: 104 },
      cornerRadius: 12,
      fillPaints: solid(1),
      strokePaints: solid(0.9),
      effects: [
        { type: 'DROP_SHADOW', radius: 8, offset: { x: 0, y: 2 }, color: grey(0.8), visible: true },
        { type: 'BACKGROUND_BLUR', radius: 8, visible: true },
      ],
    }),
    layer(id + 1, own(id), {
      type: 'TEXT',
      transform: translateBy(16, 16),
      size: { x: 318, y: 32 },
      fillPaints: solid(0.1),
      fontSize: 13,
      textData: { characters: `Line ${index}` },
    }),
  ]
  // Rows of 40 screens stack upwards from y = -1000, clear of the copies, which start at y = 0.
  // Screen 41 is at x = 500, y = -1950.
  const frame = layer(0, PAGE, {
    transform: translateBy((index % 40) * 500, -1000 - Math.floor(index / 40) * 950),
    size: { x: 390, y: 844 },
    fillPaints: solid(index % 2 ? 1 : 0.97),
  })
  return [frame, ...[1, 3, 5].flatMap(card)]
}

function copySampleIntoFrame(sample: NodeChange[], copyIndex: number): NodeChange[] {
  // Only `localID` survives, so it must be unique within a sample. In copy 3, layer 1:2 becomes
  // 103:2, and the frame takes 103:0.
  const own = ({ localID }: GUID) => ({ sessionID: 100 + copyIndex, localID })
  const frame = own({ sessionID: 0, localID: 0 })
  const nodes: NodeChange[] = [
    {
      guid: frame,
      type: 'FRAME',
      parentIndex: { guid: PAGE, position: String(2000 + copyIndex) },
      transform: translateBy((copyIndex % 12) * 2000, Math.floor(copyIndex / 12) * 2000),
      size: { x: 1800, y: 1800 },
    },
  ]
  for (const { guid, parentIndex, ...fields } of sample) {
    if (!guid?.sessionID || !parentIndex || fields.type === 'CANVAS') continue
    // Layers whose parent is in session 0, such as a page, move into the new frame, because the
    // loop skips those parents.
    const parent = parentIndex.guid.sessionID ? own(parentIndex.guid) : frame
    nodes.push({ guid: own(guid), ...fields, parentIndex: { ...parentIndex, guid: parent } })
  }
  return nodes
}

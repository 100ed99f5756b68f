// Program of a simulated computer in `outages.ts`: the application's local store with its connection to the service. It
// runs in a separate process, which can be killed.
import { encodeMessage, type GUID, type NodeChange } from '../../src/shared/schema/index.ts'
import { connectCloud } from '../../src/store/cloud/connect.ts'
import { LocalStore } from '../../src/store/root.ts'

// Ends this process when its parent goes away, so that no simulated computer is left running.
process.on('disconnect', () => process.exit())
const [workspaceDir = '', server = '', token = '', userId = ''] = process.argv.slice(2)
const store = await LocalStore.open({ workspaceDir, gcDelayMs: null, log: () => {} })
const cloud = await connectCloud(store)
// Not awaited: the computer must be usable even while the service can’t be reached.
void cloud.setSession({ server, token, userId })
const api = store.api({})

/**
 * The editing session of each file. The two counters hold the last batch number and the last layer
 * number used in it, so both start at 0 and are raised before use.
 */
const opened = new Map<string, { sessionID: number; batches: number; layers: number }>()
const keyOf = ({ sessionID, localID }: GUID) => `${sessionID}:${localID}`
const nodesOf = async (fileKey: string) => [
  ...(await store.documents.snapshots.readCurrentTable(fileKey)).table.nodes.values(),
]
type Layer = NodeChange & { guid: GUID }
const layersOf = async (fileKey: string) =>
  (await nodesOf(fileKey)).filter((node): node is Layer => node.type === 'FRAME' && node.guid !== undefined)
/**
 * The page that new layers are put on, and the fallback parent for moves.
 */
const PAGE = { sessionID: 0, localID: 1 }
/**
 * Turns a number into a one-character position with a code from 34 to 123. For example, 1 gives
 * 35, “#”, and 90 starts again at 34.
 */
const placeAt = (value: number) => String.fromCharCode(34 + (value % 90))

/**
 * Appends one batch of changes to a file. The first call opens a session, which later calls reuse.
 * The changes come from a function because new layers need the session’s ID and counter.
 */
async function write(
  fileKey: string,
  change: (session: { sessionID: number; layers: number }) => NodeChange[],
) {
  let session = opened.get(fileKey)
  if (!session) {
    const { sessionID } = await api.files.open(fileKey, { mode: 'edit' })
    session = { sessionID, batches: 0, layers: 0 }
    opened.set(fileKey, session)
  }
  const { sessionID } = session
  const message = encodeMessage({ type: 'NODE_CHANGES', sessionID, ackID: 0, nodeChanges: change(session) })
  await api.files.append(fileKey, { sessionID, batchSeq: ++session.batches, kind: 'edit', message })
}

const calls = {
  create: async (name: string) => (await api.workspace.createFile({ name })).fileKey,
  async find(name: string) {
    // Fetches the list of drafts first, so that files created on other computers can be found.
    await cloud.drafts.sync()
    return [...store.ws.files.values()].find((file) => file.name === name)?.fileKey ?? null
  },
  draw: (fileKey: string, name: string) =>
    write(fileKey, (session) => {
      const guid = { sessionID: session.sessionID, localID: ++session.layers }
      const parentIndex = { guid: PAGE, position: placeAt(session.layers) }
      return [{ guid, phase: 'CREATED', type: 'FRAME', name, parentIndex }]
    }),
  /** Changes, moves or removes a layer. Returns the names of all layers that were removed. */
  async change(fileKey: string, editKind: 'fade' | 'move' | 'remove', layerIndex: number, value: number) {
    const layers = await layersOf(fileKey)
    // The remainder maps any index to an existing layer: 7 with 3 layers picks index 1. Without
    // layers, it is NaN, nothing is found, and the change is skipped.
    const layer = layers[layerIndex % layers.length]
    if (!layer) return []
    const { guid } = layer
    // Collects a layer and everything nested in it, with each parent before its children.
    const within = (top: Layer): Layer[] => [
      top,
      ...layers
        .filter(({ parentIndex }) => parentIndex?.guid && keyOf(parentIndex.guid) === keyOf(top.guid))
        .flatMap(within),
    ]
    const all = within(layer)
    const target = layers[value % layers.length]!
    // A layer can’t move into itself or its own descendants, since that would make a cycle. If A
    // contains B and the target for A is B, A goes to the page instead.
    const parent = all.includes(target) ? PAGE : target.guid
    await write(fileKey, () => {
      if (editKind === 'fade') return [{ guid, opacity: value / 1000 }]
      if (editKind === 'move') return [{ guid, parentIndex: { guid: parent, position: placeAt(value) } }]
      // Reversed, so that children are removed before their parents.
      return all.reverse().map((each) => ({ guid: each.guid, phase: 'REMOVED' }))
    })
    return editKind === 'remove' ? all.map(({ name }) => name) : []
  },
  /** Returns all layers as text with sorted keys, so that the layers of several computers can be compared. */
  async layers(fileKey: string) {
    // Sorts the keys of each object but leaves the order of arrays alone: {b: 1, a: 2} becomes
    // {"a":2,"b":1}.
    const sorted = (_: string, value: unknown) =>
      value && typeof value === 'object' && !Array.isArray(value)
        ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1)))
        : value
    const layers = await layersOf(fileKey)
    return layers.map((layer) => ({ name: layer.name, text: JSON.stringify(layer, sorted) }))
  },
}
export type ComputerCalls = typeof calls

// Runs a call for the parent process. The answer carries the request’s ID, because calls can
// overlap and finish in another order. Errors are sent as text instead of ending the process.
process.on(
  'message',
  async ({ id, call, given }: { id: number; call: keyof ComputerCalls; given: never[] }) => {
    const run = calls[call] as (...given: never[]) => Promise<unknown>
    const answer = await run(...given).then(
      (value) => ({ id, value }),
      (error) => ({ id, error: String(error) }),
    )
    process.send!(answer)
  },
)
// Tells the parent that the store is open and that messages are now handled.
process.send!({ id: 0 })

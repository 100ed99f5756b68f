import type { TestEngine } from '../../engine/fixture.ts'
import type { ServerChange } from '../../src/shared/cloud/room.ts'
import { diffTables, type NodeTable } from '../../src/shared/document/index.ts'
import {
  decodeMessage,
  type EngineNodeChange,
  guidKey,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { describeFirstDifference, recordsAsJson } from './compare-records.ts'
import { Fault, type PropertyTest } from './law.ts'
import { INDEPENDENT_EDITS, openPage, RESTRUCTURING_EDITS, randomPage } from './random-edits.ts'
import { type DeviceFolder, SimulatedDevice, SimulatedService, settlePromises } from './simulated-devices.ts'

const PAGE = '0:1'
const DEEDS = { ...INDEPENDENT_EDITS, ...RESTRUCTURING_EDITS }

/**
 * Events that can happen to devices and to the service, apart from edits of the design. Each name completes a sentence
 * about a device, such as "loses the connection".
 */
const EVENTS = {
  async sends({ computer }: Moment) {
    await computer.deliverNextMessage('up')
  },
  async hears({ computer }: Moment) {
    await computer.deliverNextMessage('down')
  },
  async 'loses the connection'({ computer }: Moment) {
    computer.isAway = true
  },
  async 'gets a new connection'({ computer }: Moment) {
    await computer.reconnect()
  },
  async 'has nobody do anything for a while'({ day }: Moment) {
    for (const each of day.computers) await each.waitWithoutMessages()
  },
  async 'notes how far it has the room'({ computer }: Moment) {
    computer.saveLinkRecord()
  },
  async 'starts its program again'({ computer }: Moment) {
    computer.startWithFolder(computer.folder)
  },
  async 'makes a backup'({ day, who, computer }: Moment) {
    day.backups.push({ who, folder: computer.folder, isSent: !computer.isAway })
  },
  async 'is set back to a backup'({ day, who, computer, which }: Moment) {
    const own = day.backups.filter((each) => each.who === who)
    // In calm runs, skip offline devices. Their unsent changes would be lost here, but survive in the run without
    // backups that the result is compared with.
    if (!own.length || (day.isCalm && computer.isAway)) return
    if (!day.hasBackups) return computer.startWithFolder(computer.folder)
    computer.startWithFolder(own[which % own.length]!.folder, true)
    day.markRemovals(computer)
    day.forgetLostLayers()
  },
  async 'goes on beside its backup'({ day, which }: Moment) {
    // In calm runs, skip backups with unsent changes. The device that uses the backup would send these changes before
    // the original device does.
    const backup = day.backups.filter(({ isSent }) => isSent || !day.isCalm)[which % day.backups.length]
    if (backup && day.computers.length < MAX_DEVICES)
      day.addDevice(day.computers[backup.who]!.isOwners, day.hasBackups ? backup.folder : undefined)
  },
  async 'makes a backup of the service'({ day }: Moment) {
    day.serviceBackups.push([...day.service.frames])
  },
  async 'sets the service back'({ day, which }: Moment) {
    const frames = day.serviceBackups[which % day.serviceBackups.length]
    if (!frames || day.isCalm) return
    day.service.restoreBackup(frames)
    for (const each of day.computers) if (!each.isAway) await each.reconnect()
    day.forgetLostLayers()
  },
  async undoes({ computer }: Moment) {
    computer.engine.undo()
  },
  async redoes({ computer }: Moment) {
    computer.engine.redo()
  },
} satisfies Record<string, (moment: Moment) => Promise<void>>

const MAX_DEVICES = 4

interface Step {
  who: number
  does: string
  /** Random number that picks a layer or a backup, independently of how many others exist. */
  which: number
  other: number
  value: number
}

interface Case {
  layers: EngineNodeChange[]
  steps: Step[]
  /**
   * Whether connected devices receive each step before the next one. The result must then equal that of a run without
   * backups.
   */
  isCalm: boolean
}

interface Moment extends Step {
  day: SyncSimulation
  computer: SimulatedDevice
}

/** Picks an item by hashing its id with `seed`. The pick stays the same when other items are missing. */
function pickByHash<T extends { guid: string }>(list: readonly T[], seed: number): T | undefined {
  const rank = ({ guid }: T) => {
    let hash = seed | 0
    for (const letter of guid) hash = Math.imul(hash ^ letter.charCodeAt(0), 0x01000193)
    return (hash ^ (hash >>> 15)) >>> 0
  }
  return [...list].sort((a, b) => rank(a) - rank(b))[0]
}

/**
 * Maximum number of further messages until all devices are synchronised. With more messages, the devices are probably
 * answering each other forever.
 */
const MAX_SYNC_MESSAGES = 250

class SyncSimulation {
  readonly service = new SimulatedService()
  readonly computers: SimulatedDevice[] = []
  /** Backups of device folders. `isSent`: whether the device was connected when the backup was made. */
  readonly backups: { who: number; folder: DeviceFolder; isSent: boolean }[] = []
  readonly serviceBackups: ServerChange[][] = []
  /** For each layer that was created or removed: the devices that have removed it and not restored it since. */
  readonly removers = new Map<string, Set<SimulatedDevice>>()
  #pages = 50

  constructor(
    readonly start: Uint8Array,
    readonly isCalm: boolean,
    readonly hasBackups = true,
  ) {}

  addDevice(isOwners: boolean, folder?: DeviceFolder) {
    this.computers.push(new SimulatedDevice(this.service, this.start, () => this.#pages++, isOwners, folder))
  }

  async runStep(step: Step) {
    const who = step.who % this.computers.length
    const computer = this.computers[who]!
    if (step.does in EVENTS)
      await EVENTS[step.does as keyof typeof EVENTS]({ ...step, who, day: this, computer })
    else this.#editLayer(computer.engine, step)
    await settlePromises()
    await this.syncEditor(computer)
    if (this.isCalm) await this.#deliverAllMessages()
  }

  #editLayer(engine: TestEngine, { does, which, other, value }: Step) {
    const { isFor, second, does: run } = DEEDS[does]!
    const layers = engine
      .readNodes([PAGE], { subtree: true })
      .filter(({ guid }) => guid !== PAGE && !guid.startsWith('I'))
    const first = pickByHash(
      layers.filter((layer) => !isFor || isFor(engine, layer)),
      which,
    )
    if (!first) return
    const beside = layers.filter(({ guid, type, parentIndex }) =>
      second === 'around'
        ? type === 'FRAME'
        : parentIndex!.guid === first.parentIndex!.guid && guid !== first.guid,
    )
    const two = second && pickByHash(beside, other)
    if (second && !two) return
    let made = 0
    const sessionID = 1000 + value
    engine.it.doc.newGuid = () => ({ sessionID, localID: ++made })
    run(engine, [first.guid, ...(two ? [two.guid] : [])], value)
  }

  async syncEditor(computer: SimulatedDevice) {
    for (const { guid, phase } of await computer.syncEditorWithJournal()) {
      if (!phase) continue
      const key = guidKey(guid!)
      const by = this.removers.get(key) ?? new Set()
      this.removers.set(key, by)
      if (phase === 'REMOVED') by.add(computer)
      else by.delete(computer)
    }
  }

  /**
   * Counts every removal in the room and in this device's journal as one by this device. If the device had undone a
   * removal, its restored backup may not know that, and the layer may then disappear again.
   */
  markRemovals(computer: SimulatedDevice) {
    for (const { message } of [...this.service.frames, ...computer.disk.journal])
      for (const { guid, phase } of decodeMessage(message).nodeChanges ?? [])
        if (phase === 'REMOVED') this.removers.get(guidKey(guid!))?.add(computer)
  }

  /**
   * Forgets layers that neither the service nor any device has any more. Restoring a backup is expected to lose later
   * work.
   */
  forgetLostLayers() {
    const tables = [
      this.service.buildNodeTable(this.start),
      ...this.computers.flatMap(({ disk, kept }) => [disk.table, ...kept]),
    ]
    for (const [key, { size }] of this.removers)
      if (size === 0 && !tables.some((table) => table.get(key as never))) this.removers.delete(key)
  }

  async reconnectAndSyncAll() {
    for (const computer of this.computers) if (computer.isAway) await computer.reconnect()
    await this.#deliverAllMessages()
    for (let i = 0; i < 2; i++) {
      for (const computer of this.computers) await computer.waitWithoutMessages()
      await this.#deliverAllMessages()
    }
  }

  async #deliverAllMessages() {
    const most = this.service.frames.length + MAX_SYNC_MESSAGES
    while (this.computers.some(({ isBusy, isAway }) => isBusy && !isAway)) {
      if (this.service.frames.length > most) throw new Fault('the copies answer each other on and on')
      for (const computer of this.computers) {
        await computer.deliverNextMessage('up')
        await computer.deliverNextMessage('down')
        await this.syncEditor(computer)
      }
    }
  }

  expectNothingLost() {
    const table = this.service.buildNodeTable(this.start)
    for (const [i, { disk }] of this.computers.entries()) {
      const [different] = diffTables(table, disk.table).nodeChanges!
      if (different)
        throw new Fault(`a copy differs from the room: ${i} in ${JSON.stringify(different)}`.slice(0, 500))
    }
    const first = [...this.computers[0]!.engine.readNodes([PAGE], { subtree: true })].map(({ guid }) => guid)
    // A deleted component stays in the document while instances use it.
    const isDeleted = (layer: NodeChange | undefined): boolean =>
      !!layer?.isSoftDeleted || (!!layer?.parentIndex && isDeleted(table.get(layer.parentIndex.guid)))
    const kept = this.computers.flatMap((each) => each.kept)
    for (const [key, { size }] of this.removers) {
      const layer = table.get(key as never)
      if (layer && !first.includes(key as never) && !isDeleted(layer)) throw new Fault(`out of sight: ${key}`)
      if (!layer && size === 0 && !kept.some((each: NodeTable) => each.get(key as never)))
        throw new Fault(`it vanished: ${key}`)
    }
    for (const { guid, textData } of table.nodes.values())
      for (const [word] of textData?.characters?.matchAll(/([a-z])\1{4}/g) ?? [])
        if (textData!.characters!.split(word).length > 2)
          throw new Fault(`a word stands there twice: ${guidKey(guid!)} ${textData!.characters}`)
  }
}

async function runSimulation(
  simulation: SyncSimulation,
  steps: readonly Step[],
): Promise<Map<string, string>> {
  try {
    for (const isOwners of [true, false]) simulation.addDevice(isOwners)
    await settlePromises()
    for (let i = 0; i < 4; i++)
      for (const each of simulation.computers) {
        await each.deliverNextMessage('up')
        await each.deliverNextMessage('down')
      }
    for (const step of steps) await simulation.runStep(step)
    await simulation.reconnectAndSyncAll()
    simulation.expectNothingLost()
    return recordsAsJson(simulation.service.buildNodeTable(simulation.start).toMessage())
  } finally {
    for (const each of simulation.computers) each.close()
  }
}

/**
 * Restores backups of devices and of the service at random while several people edit a file. In the end all copies must
 * agree, no layer that a device still has may vanish, and no typed text may appear twice.
 */
export const backups: PropertyTest<Case> = {
  generateCase(d) {
    const steps: Step[] = []
    const add = (does: string) =>
      steps.push({ who: d.int(0, 2), does, which: d.int(1, 1e9), other: d.int(1, 1e9), value: 0 })
    for (let i = 0; i < 20; i++) {
      add(d.of(Object.keys(d.is(0.5) ? INDEPENDENT_EDITS : RESTRUCTURING_EDITS)))
      steps.at(-1)!.value = i
      if (d.is(0.1)) add(d.is(0.7) ? 'undoes' : 'redoes')
      if (d.is(0.12)) add(d.is(0.5) ? 'loses the connection' : 'gets a new connection')
      if (d.is(0.1)) add('notes how far it has the room')
      if (d.is(0.08)) add('starts its program again')
      if (d.is(0.03)) add('has nobody do anything for a while')
      if (d.is(0.15)) add(d.is(0.6) ? 'makes a backup' : 'makes a backup of the service')
      if (d.is(0.08))
        add(
          d.of([
            'is set back to a backup',
            'is set back to a backup',
            'goes on beside its backup',
            'sets the service back',
          ]),
        )
      for (let passing = d.int(0, 12); passing > 0; passing--) add(d.is(0.4) ? 'sends' : 'hears')
    }
    return { layers: randomPage(d), steps, isCalm: d.is(0.3) }
  },
  async checkCase({ layers, steps, isCalm }) {
    const start = openPage(layers).encodeDocumentKiwi()!
    const after = await runSimulation(new SyncSimulation(start, isCalm), steps)
    const unlike =
      isCalm &&
      describeFirstDifference(await runSimulation(new SyncSimulation(start, true, false), steps), after)
    if (unlike) throw new Fault(`otherwise than without backups: ${unlike}`)
  },
}
